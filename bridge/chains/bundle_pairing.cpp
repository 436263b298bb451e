#include "bridge/chains/bundle_pairing.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>

#include "core/base/quoting.h"
#include "core/base/text.h"
#include "lbr/bundle.h"

namespace {

/// Shorter names begin too many others.
constexpr std::size_t kShortestPrefix = 4;

struct DevicesetCandidate {
  std::string deviceset, device, package;
  bool is_only = true;  // of its component

  std::string part_name() const { return deviceset + device; }
  const std::string& package_or_deviceset() const { return package.empty() ? deviceset : package; }
};

/// One for each footprint of each component, and one for a component that has none.
std::vector<DevicesetCandidate> candidates_of(const std::vector<lbr::LbrPartsDeviceset>& devicesets) {
  std::vector<DevicesetCandidate> candidates;
  for (const lbr::LbrPartsDeviceset& deviceset : devicesets) {
    const std::size_t before = candidates.size();
    std::set<std::string> packages;
    for (const lbr::LbrVariant& variant : deviceset.variants)
      if (!variant.package.empty() && packages.insert(variant.package).second)
        candidates.push_back({deviceset.name, variant.device, variant.package});
    if (packages.empty()) candidates.push_back({deviceset.name, "", ""});
    for (std::size_t i = before; i < candidates.size(); ++i) candidates[i].is_only = packages.size() < 2;
  }
  return candidates;
}

/// "SOT-23-5" gives "sot235".
std::string normalise_model_name(std::string_view name) {
  std::string letters = lower(name);
  std::erase_if(letters, [](char c) { return !(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9'); });
  return letters;
}

/// With its variant, and without it where that can't mean another footprint.
std::vector<std::string> own_names(const DevicesetCandidate& part) {
  if (part.device.empty() || !part.is_only) return {part.part_name()};
  return {part.part_name(), part.deviceset};
}

/// The footprint's first: several components may share one, and its body.
std::vector<std::string> names_to_look_for(const DevicesetCandidate& part) {
  std::vector<std::string> names = own_names(part);
  if (!part.package.empty()) names.insert(names.begin(), part.package);
  return names;
}

/// How well a model's name fits a part's, the best first.
enum class Fit { exact, same_letters, same_beginning };

struct Model {
  std::string path, stem, letters;
};

bool fits(const Model& model, const std::string& name, const std::string& letters, Fit fit) {
  if (fit == Fit::exact) return model.stem == name;
  if (model.letters.empty()) return false;  // it would be the beginning of every name
  if (fit == Fit::same_letters) return model.letters == letters;
  return letters.size() >= kShortestPrefix &&
         (model.letters.starts_with(letters) || letters.starts_with(model.letters));
}

/// The bundle's models, in its order.
class Models {
 public:
  Models(const std::vector<std::string>& paths, const std::vector<DevicesetCandidate>& parts) {
    for (const std::string& path : paths) {
      const std::string stem = lbr::lbr_file_stem(path);
      models_.push_back({path, stem, normalise_model_name(stem)});
    }
    for (const DevicesetCandidate& part : parts)
      for (const Fit fit : {Fit::exact, Fit::same_letters})
        for (const std::string& name : names_to_look_for(part))
          for (const Model* model : called(name, fit)) suitors_[model].push_back({&part, fit});
  }

  struct Found {
    std::string model;
    std::vector<std::string> others;  // that fit alike
  };

  /// The best of the models that nobody has taken yet.
  std::optional<Found> take(const DevicesetCandidate& part) {
    return take(part, names_to_look_for(part), {Fit::exact, Fit::same_letters, Fit::same_beginning});
  }
  /// The same of those that are called after the component.
  std::optional<Found> take_own(const DevicesetCandidate& part) {
    return take(part, own_names(part), {Fit::exact, Fit::same_letters});
  }

 private:
  struct Suitor {
    const DevicesetCandidate* part;
    Fit fit;
  };

  std::optional<Found> take(const DevicesetCandidate& part, const std::vector<std::string>& names,
                            std::initializer_list<Fit> fits) {
    for (const Fit fit : fits)
      for (const std::string& name : names) {
        std::vector<const Model*> models = called(name, fit);
        std::erase_if(models, [&](const Model* model) {
          return taken_.contains(model->stem) || fits_another_better(model, part, fit);
        });
        if (!models.empty()) return take_one(models);
      }
    return std::nullopt;
  }

  /// The first, in its last version: files of one name become one when they are installed.
  Found take_one(const std::vector<const Model*>& models) {
    const Model* taken = models.front();
    for (const Model* model : models)
      if (model->letters == models.front()->letters) taken = model;
    taken_.insert(taken->stem);
    Found found{taken->path, {}};
    for (const Model* model : models)
      if (model != taken) found.others.push_back(model->path);
    return found;
  }

  std::vector<const Model*> called(const std::string& name, Fit fit) const {
    const std::string letters = normalise_model_name(name);
    std::vector<const Model*> found;
    for (const Model& model : models_)
      if (fits(model, name, letters, fit)) found.push_back(&model);
    return found;
  }

  /// "SOT-23-5.step" is no body for "SOT-23" in a library that has both footprints, whichever comes first.
  bool fits_another_better(const Model* model, const DevicesetCandidate& part, Fit fit) {
    return std::ranges::any_of(suitors_[model],
                               [&](const Suitor& other) { return other.fit < fit && other.part != &part; });
  }

  std::vector<Model> models_;
  std::map<const Model*, std::vector<Suitor>> suitors_;
  std::set<std::string> taken_;  // by their names
};

UnboundPart without_model(const DevicesetCandidate& part) {
  return {part.deviceset, part.device, part.package_or_deviceset(),
          fill("no STEP in the bundle named like the package {} or the device {}",
               {py_str_literal(part.package), py_str_literal(part.part_name())})};
}

/// Tells the models by their paths from the folder that holds them all.
std::string doubt_about(const Models::Found& found) {
  if (found.others.empty()) return {};
  std::vector<std::string> models = found.others;
  models.push_back(found.model);
  const auto [low, high] = std::ranges::minmax_element(models);
  const auto differ = static_cast<std::size_t>(std::ranges::mismatch(*low, *high).in1 - low->begin());
  const std::size_t in_folder = low->rfind('/', differ) + 1;
  for (std::string& model : models) model.erase(0, in_folder);
  const std::string taken = models.back();
  models.pop_back();
  return fill("its model is {}, and the bundle has others that are named like it: {}", {taken, join(models, ", ")});
}

}  // namespace

ModelPairing pair_devicesets_with_steps(const std::vector<lbr::LbrPartsDeviceset>& devicesets,
                                        const std::vector<std::string>& models) {
  const std::vector<DevicesetCandidate> candidates = candidates_of(devicesets);
  ModelPairing result;
  const auto pair = [&](const DevicesetCandidate& part, const Models::Found& found, bool is_own) {
    result.paired.push_back(
        {part.deviceset, part.device, part.package_or_deviceset(), found.model, is_own, doubt_about(found)});
  };
  Models index(models, candidates);
  std::map<std::string, std::string> claimed_by;  // footprint to component
  for (const DevicesetCandidate& part : candidates) {
    if (const auto claim = claimed_by.find(part.package); claim != claimed_by.end()) {
      if (const auto own = index.take_own(part))
        pair(part, *own, true);
      else
        result.shared.push_back({part.deviceset, part.package, claim->second});
    } else if (const auto found = index.take(part)) {
      pair(part, *found, false);
      if (!part.package.empty()) claimed_by.emplace(part.package, part.deviceset);
    } else {
      result.unbound.push_back(without_model(part));
    }
  }
  if (result.paired.empty() && candidates.size() == 1 && models.size() == 1) {
    result.unbound.clear();
    pair(candidates.front(), {models.front(), {}}, false);
  }
  std::ranges::copy_if(models, std::back_inserter(result.models_left), [&](const std::string& model) {
    return std::ranges::find(result.paired, model, &PartPairing::model_path) == result.paired.end();
  });
  return result;
}
