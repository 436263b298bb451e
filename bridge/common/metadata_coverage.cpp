#include "bridge/common/metadata_coverage.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <vector>

#include "bridge/common/library_edit.h"
#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/lint.h"
#include "lbr/parts.h"

namespace {

struct PartNumber {
  const char* key;
  const char* gap;
  bool is_distributor;
};

constexpr PartNumber kPartNumbers[] = {
    {"MPN", "no manufacturer part number", false}, {"MANUFACTURER", "no manufacturer", false},
    {"MOUSER_PN", "no Mouser part number", true},  {"DIGIKEY_PN", "no DigiKey part number", true},
    {"LCSC_PN", "no LCSC part number", true},
};

constexpr std::size_t kDistributors = 3;  // as many of these numbers are distributors' own

constexpr std::size_t kListedComponents = 40;
constexpr const char* kOnlyOrdering = ". The library imported fine - this is about ordering, not geometry.";
constexpr const char* kAllCovered =
    "All {} component(s) carry a manufacturer part number and at least one distributor part number.";
constexpr const char* kUserAction =
    "Add the missing part numbers where the component metadata lives (upstream of this bridge), then re-export.";

struct Gaps {
  std::map<std::string, std::size_t> without;  // by key: how many components lack it
  std::size_t without_description = 0;
  std::size_t without_any_distributor = 0;
  Json::Array components;
  Json::Array only_undescribed;  // listed last
};

/// Any one variant that carries it is enough.
bool has_part_number(const lbr::LbrPartsDeviceset& component, const char* key) {
  return std::ranges::any_of(component.variants,
                             [&](const lbr::LbrVariant& variant) { return variant.on_bill(key) != nullptr; });
}

void add_component(const lbr::LbrPartsDeviceset& component, Gaps& gaps) {
  std::vector<std::string> missing, distributors;
  for (const PartNumber& number : kPartNumbers) {
    if (has_part_number(component, number.key)) continue;
    ++gaps.without[number.key];
    (number.is_distributor ? distributors : missing).emplace_back(number.key);
  }
  if (distributors.size() == kDistributors) {
    ++gaps.without_any_distributor;
    missing.emplace_back("a distributor part number");
  }
  const bool lacks_numbers = !missing.empty() || !distributors.empty();
  if (component.description.empty()) {
    ++gaps.without_description;
    missing.emplace_back("a description");
  }
  if (!lacks_numbers && missing.empty()) return;
  std::vector<std::string> variants;
  for (const lbr::LbrVariant& variant : component.variants) variants.push_back(variant.full_name);
  (lacks_numbers ? gaps.components : gaps.only_undescribed)
      .push_back(Json::object({{"component", component.name},
                               {"variants", component.variants.size()},
                               {"missing", missing},
                               {"absentDistributors", distributors},
                               {"variantNames", variants}}));
}

/// "2 of 4 components have no description"
void add_sentence(std::size_t count, std::size_t total, std::string_view gap, std::vector<std::string>& sentences) {
  if (count > 0)
    sentences.push_back(fill("{} of {} component{} ha{} {}", {std::to_string(count), std::to_string(total),
                                                              total == 1 ? "" : "s", count == 1 ? "s" : "ve", gap}));
}

Json report(const lbr::LbrLibraryParts& parts, const lbr::LbrLintReport& lint, Gaps gaps) {
  const std::size_t total = parts.devicesets.size();
  std::vector<std::string> main, distributors;
  Json coverage = Json::object();
  for (const PartNumber& number : kPartNumbers) {
    const std::size_t lacking = gaps.without[number.key];
    add_sentence(lacking, total, number.gap, number.is_distributor ? distributors : main);
    if (number.is_distributor) coverage.set(number.key, total - lacking);
  }
  add_sentence(gaps.without_description, total, "no description", main);
  add_sentence(gaps.without_any_distributor, total, "no distributor part number at all", main);

  Json missing = Json::object();
  for (const auto& [key, count] : gaps.without) missing.set(key, count);
  missing.set("DESCRIPTION", gaps.without_description);
  std::ranges::move(gaps.only_undescribed, std::back_inserter(gaps.components));
  gaps.components.resize(std::min(gaps.components.size(), kListedComponents));
  return Json::object(
      {{"ok", lint.ok},
       {"componentsTotal", total},
       {"variantsTotal", parts.totals.variants},
       {"missingCounts", missing},
       {"componentsWithoutAnyDistributor", gaps.without_any_distributor},
       {"distributorCoverage", coverage},
       {"components", gaps.components},
       {"warnings", lint.findings},
       {"summary", main.empty() ? fill(kAllCovered, {std::to_string(total)}) : join(main, "; ") + kOnlyOrdering},
       {"distributorNote", distributors.empty() ? Json() : Json(join(distributors, "; "))},
       {"userAction", main.empty() ? Json() : Json(kUserAction)}});
}

Json unavailable(std::string_view why) { return Json::object({{"ok", nullptr}, {"unavailable", why}}); }

}  // namespace

Json bom_metadata_coverage(const std::string& library_path) {
  const FileText file = read_text_file(library_path);
  if (!file) return unavailable("could not read the library");
  try {
    const lbr::LbrElement root = lbr::lbr_parse_to_read(file.text);
    const lbr::LbrLibraryParts parts = lbr::lbr_library_parts(root);
    Gaps gaps;
    for (const PartNumber& number : kPartNumbers) gaps.without[number.key] = 0;
    for (const lbr::LbrPartsDeviceset& component : parts.devicesets) add_component(component, gaps);
    return report(parts, lbr::lbr_lint(root), std::move(gaps));
  } catch (const lbr::LbrError& error) {
    return unavailable(error.what());
  }
}
