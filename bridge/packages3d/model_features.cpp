/*
 * Finds names that begin with kPrefix, among body labels or in the text of a STEP file, and puts
 * them into words from kFeatures. Bodies are counted, so their sentence has numbers; the file
 * search learns only whether a name occurs and uses the wording without them. Both answer
 * kChipOnly when nothing was found.
 */
#include "bridge/packages3d/model_features.h"

#include <algorithm>
#include <map>
#include <vector>

#include "core/base/text.h"
#include "core/system/files.h"

namespace {

constexpr std::string_view kPrefix = "Zurn.";
constexpr const char* kChipOnly = "chip body only (the baseline model)";
// 4 MiB, or 4194304 bytes; a name that first occurs further down in the file isn't noticed.
constexpr std::size_t kSearchedBytes = 4 << 20;

struct Feature {
  std::string_view name;
  const char* counted;  // behind a number of bodies
  const char* whole;
};

constexpr Feature kFeatures[] = {
    {"Zurn.HeatsinkVias", "heatsink via barrels under the exposed pad",
     "the heatsink via barrels under the exposed pad"},
    {"Zurn.SolderBalls", "solder-ball hemispheres sitting on the pads", "solder-ball hemispheres on every pad"},
    {"Zurn.LaserEtch", "the laser-etched part number", "the laser-etched part number"},
    {"Zurn.Board", "board stock", "board stock"},
    {"Zurn.Pads", "rendered pads", "rendered pads"},
};

// A name that isn't in the table is shown without its prefix, so it must begin with kPrefix, as
// features_of_bodies makes sure.
std::string_view description(std::string_view name) {
  const auto feature = std::ranges::find(kFeatures, name, &Feature::name);
  return feature == std::end(kFeatures) ? name.substr(kPrefix.size()) : feature->counted;
}

}  // namespace

std::string features_of_bodies(const Json& body_labels) {
  std::map<std::string, int> counts;
  for (const Json& label : body_labels.items()) {
    // Only the part behind the last slash counts. Without a slash, rfind gives npos, npos + 1 is
    // 0, and the whole label stays.
    const std::string name = label.as_text().substr(label.as_text().rfind('/') + 1);
    if (name.starts_with(kPrefix) && name != "Zurn.Chip") ++counts[name];
  }
  if (counts.empty()) return kChipOnly;
  std::vector<std::string> items;
  // The map is sorted by name, so the order of the bodies doesn't change the sentence.
  for (const auto& [name, count] : counts) items.push_back(fill("{} {}", {std::to_string(count), description(name)}));
  return fill("unlike the chip-only model, this one carries {}, all left visible", {join(items, " and ")});
}

std::string step_feature_story(const std::string& path) {
  const FileText file = read_file(path);
  if (!file) return {};
  std::vector<std::string> items;
  for (const Feature& feature : kFeatures)
    if (contains(std::string_view(file.text).substr(0, kSearchedBytes), feature.name)) items.push_back(feature.whole);
  if (items.empty()) return kChipOnly;
  return fill("unlike the chip-only model this STEP carries {}, kept visible", {join(items, " and ")});
}
