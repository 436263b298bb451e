#include "bridge/chains/bundle_pairing.h"

#include <algorithm>
#include <compare>
#include <map>
#include <optional>
#include <set>

#include "core/base/quoting.h"
#include "core/base/text.h"
#include "lbr/bundle.h"

namespace {

/// Shorter names begin too many others.
constexpr std::size_t kShortestPrefix = 4;

/// A component on one of its footprints.
struct Part {
  std::string deviceset, device, package;
  bool has_only_this_package = true;

  std::string name() const { return deviceset + device; }
  const std::string& package_or_deviceset() const { return package.empty() ? deviceset : package; }
};

/// One for each footprint of each component, and one for a component that has none.
std::vector<Part> parts_of(const std::vector<lbr::LbrPartsDeviceset>& devicesets) {
  std::vector<Part> parts;
  for (const lbr::LbrPartsDeviceset& deviceset : devicesets) {
    std::vector<Part> own;
    for (const lbr::LbrVariant& variant : deviceset.variants)
      if (!variant.package.empty() && std::ranges::find(own, variant.package, &Part::package) == own.end())
        own.push_back({deviceset.name, variant.device, variant.package});
    if (own.empty()) own.push_back({deviceset.name, "", ""});
    for (Part& part : own) part.has_only_this_package = own.size() == 1;
    parts.insert(parts.end(), own.begin(), own.end());
  }
  return parts;
}

/// "SOT-23-5" has the letters "sot235".
struct Name {
  std::string text, letters;

  explicit Name(std::string name) : text(std::move(name)), letters(lower(text)) {
    std::erase_if(letters, [](char c) { return !(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9'); });
  }
};
using Names = std::vector<Name>;

/// With its device, as "LM358D", and without it where that can't mean another footprint.
Names own_names(const Part& part) {
  Names names = {Name(part.name())};
  if (!part.device.empty() && part.has_only_this_package) names.emplace_back(part.deviceset);
  return names;
}

/// The footprint's first: several components may share one, and its body.
Names all_names(const Part& part) {
  Names names = own_names(part);
  if (!part.package.empty()) names.emplace(names.begin(), part.package);
  return names;
}

/// How well a model's name fits a part's, the best first.
enum class Fit { exact, same_letters, same_beginning, none };

Fit fit_of(const Name& model, const Name& part) {
  if (model.text == part.text) return Fit::exact;
  if (model.letters.empty()) return Fit::none;  // it would be the beginning of every name
  if (model.letters == part.letters) return Fit::same_letters;
  const bool same_beginning = model.letters.starts_with(part.letters) || part.letters.starts_with(model.letters);
  return same_beginning && part.letters.size() >= kShortestPrefix ? Fit::same_beginning : Fit::none;
}

/// How well a model fits a part, and by which of the part's names: the smaller, the better.
struct Rank {
  Fit fit = Fit::none;
  std::size_t name = 0;

  auto operator<=>(const Rank&) const = default;
};

Rank rank_of(const Name& model, const Names& part) {
  Rank best;
  for (std::size_t i = 0; i < part.size(); ++i) best = std::min(best, Rank{fit_of(model, part[i]), i});
  return best;
}

struct Model {
  std::string path;
  Name name;                 // the file's, without its extension
  Fit best_fit = Fit::none;  // with any part of the library
};

struct Choice {
  std::string model;
  std::vector<std::string> others;  // that fit as well
  bool begins_many_names = false;   // "R.step" is no "RES0603" for certain
};

/// The bundle's models, in its order. Each is taken once.
class Models {
 public:
  Models(const std::vector<std::string>& paths, const std::vector<Part>& parts) {
    for (const std::string& path : paths) models_.push_back({path, Name(lbr::lbr_file_stem(path))});
    for (const Part& part : parts) {
      const Names names = all_names(part);
      for (Model& model : models_) model.best_fit = std::min(model.best_fit, rank_of(model.name, names).fit);
    }
  }

  /// The one that fits one of the names best, and not worse than `worst`.
  std::optional<Choice> take(const Names& names, Fit worst) {
    std::map<Rank, std::vector<const Model*>> fitting;
    for (const Model& model : models_) {
      const Rank rank = rank_of(model.name, names);
      // "SOT-23-5.step" is no body for "SOT-23" in a library that has both footprints, whichever comes first.
      const bool fits_another_better = model.best_fit < rank.fit;
      if (rank.fit <= worst && !fits_another_better && !taken_.contains(model.name.text))
        fitting[rank].push_back(&model);
    }
    if (fitting.empty()) return std::nullopt;
    const auto& [best, models] = *fitting.begin();
    Choice choice = choose(models);
    choice.begins_many_names = best.fit == Fit::same_beginning && models.front()->name.letters.size() < kShortestPrefix;
    return choice;
  }

 private:
  /// The first. Where several have its letters and digits, the last of those: models of one name, from different
  /// folders, become one file when they are installed, and that is the one that stays.
  Choice choose(const std::vector<const Model*>& models) {
    const Model* chosen = models.front();
    for (const Model* model : models)
      if (model->name.letters == chosen->name.letters) chosen = model;
    taken_.insert(chosen->name.text);
    Choice choice{chosen->path, {}};
    for (const Model* model : models)
      if (model != chosen) choice.others.push_back(model->path);
    return choice;
  }

  std::vector<Model> models_;
  std::set<std::string> taken_;  // by their names
};

UnboundPart without_model(const Part& part) {
  return {part.deviceset, part.device, part.package_or_deviceset(),
          fill("no STEP in the bundle named like the package {} or the device {}",
               {py_str_literal(part.package), py_str_literal(part.name())})};
}

/// The folder that holds them all, with a "/" at its end; empty without one.
std::string common_folder(const std::vector<std::string>& paths) {
  std::string folder = paths.front().substr(0, paths.front().rfind('/') + 1);
  for (const std::string& path : paths)
    while (!path.starts_with(folder)) {
      folder.pop_back();
      folder.erase(folder.rfind('/') + 1);
    }
  return folder;
}

std::string doubt_about(const Choice& choice) {
  if (choice.others.empty() && !choice.begins_many_names) return {};
  std::vector<std::string> all = choice.others, others;
  all.push_back(choice.model);
  const std::size_t in_folder = common_folder(all).size();
  if (choice.others.empty())
    return fill("its model is {}, a name with which many others begin", {choice.model.substr(in_folder)});
  for (const std::string& other : choice.others) others.push_back(other.substr(in_folder));
  return fill("its model is {}, and the bundle has others that are named like it: {}",
              {choice.model.substr(in_folder), join(others, ", ")});
}

}  // namespace

ModelPairing pair_devicesets_with_steps(const std::vector<lbr::LbrPartsDeviceset>& devicesets,
                                        const std::vector<std::string>& models) {
  const std::vector<Part> parts = parts_of(devicesets);
  ModelPairing result;
  const auto pair = [&](const Part& part, const Choice& choice, bool is_own) {
    result.paired.push_back(
        {part.deviceset, part.device, part.package_or_deviceset(), choice.model, is_own, doubt_about(choice)});
  };
  Models free_models(models, parts);
  std::map<std::string, std::string> bound_by;  // footprint to the component whose model it has
  for (const Part& part : parts) {
    if (const auto first = bound_by.find(part.package); first != bound_by.end()) {
      if (const auto own = free_models.take(own_names(part), Fit::same_letters))
        pair(part, *own, true);
      else
        result.shared.push_back({part.deviceset, part.package, first->second});
    } else if (const auto choice = free_models.take(all_names(part), Fit::same_beginning)) {
      pair(part, *choice, false);
      if (!part.package.empty()) bound_by.emplace(part.package, part.deviceset);
    } else {
      result.unbound.push_back(without_model(part));
    }
  }
  if (result.paired.empty() && parts.size() == 1 && models.size() == 1) {
    result.unbound.clear();
    pair(parts.front(), {models.front(), {}}, false);
  }
  std::ranges::copy_if(models, std::back_inserter(result.models_left), [&](const std::string& model) {
    return std::ranges::find(result.paired, model, &PartPairing::model_path) == result.paired.end();
  });
  return result;
}
