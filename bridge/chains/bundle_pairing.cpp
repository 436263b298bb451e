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

/// Its own names first: several components may share a footprint.
std::vector<std::string> names_to_look_for(const DevicesetCandidate& part) {
  std::vector<std::string> names = own_names(part);
  if (!part.package.empty()) names.push_back(part.package);
  return names;
}

/// How well a model's name fits a part's, the best first.
enum class Fit { exact, same_letters, same_beginning };

/// The bundle's models by name.
class ModelIndex {
 public:
  ModelIndex(const std::vector<std::string>& models, const std::vector<DevicesetCandidate>& parts) {
    for (const std::string& model : models) {
      const std::string stem = lbr::lbr_file_stem(model);
      exact_[stem].push_back(model);
      // Without letters it would be the beginning of every name.
      if (const std::string key = normalise_model_name(stem); !key.empty()) normalised_[key].push_back(model);
    }
    for (const DevicesetCandidate& part : parts)
      for (const Fit fit : {Fit::exact, Fit::same_letters})
        for (const std::string& name : names_to_look_for(part))
          for (const std::string& model : called(name, fit)) suitors_[model].push_back({&part, fit});
  }

  struct Found {
    std::vector<std::string> models;
    std::string name;  // of the part or its footprint, after which they are called
  };

  /// The best of the models that nobody has taken yet: the part takes it, or several that fit alike, of which it takes
  /// none. With `own_only`, those that are called after the component.
  std::optional<Found> take(const DevicesetCandidate& part, bool own_only) {
    const std::vector<std::string> names = own_only ? own_names(part) : names_to_look_for(part);
    for (const std::string& name : names)
      for (const Fit fit : {Fit::exact, Fit::same_letters})
        if (auto found = take(part, name, fit)) return found;
    for (const std::string& name : names)
      if (auto found = own_only ? std::nullopt : take(part, name, Fit::same_beginning)) return found;
    return std::nullopt;
  }

  bool is_taken(const std::string& model) const { return taken_.contains(model); }

 private:
  using Models = std::map<std::string, std::vector<std::string>>;

  struct Suitor {
    const DevicesetCandidate* part;
    Fit fit;
  };

  std::optional<Found> take(const DevicesetCandidate& part, const std::string& name, Fit fit) {
    std::vector<std::string> models = called(name, fit);
    std::erase_if(models,
                  [&](const std::string& model) { return is_taken(model) || fits_another_better(model, part, fit); });
    if (models.empty()) return std::nullopt;
    if (models.size() == 1) taken_.insert(models.front());
    return Found{std::move(models), name};
  }

  std::vector<std::string> called(const std::string& name, Fit fit) const {
    std::vector<std::string> models;
    const std::string key = fit == Fit::exact ? name : normalise_model_name(name);
    if (fit != Fit::same_beginning) {
      const Models& index = fit == Fit::exact ? exact_ : normalised_;
      if (const auto found = index.find(key); found != index.end()) models = found->second;
    } else if (key.size() >= kShortestPrefix) {
      for (const auto& [other, of_that_name] : normalised_)
        if (other.starts_with(key) || key.starts_with(other))
          models.insert(models.end(), of_that_name.begin(), of_that_name.end());
    }
    return models;
  }

  /// "SOT-23-5.step" is no body for "SOT-23" in a library that has both footprints, whichever comes first.
  bool fits_another_better(const std::string& model, const DevicesetCandidate& part, Fit fit) {
    return std::ranges::any_of(suitors_[model],
                               [&](const Suitor& other) { return other.fit < fit && other.part != &part; });
  }

  Models exact_, normalised_;
  std::map<std::string, std::vector<Suitor>> suitors_;  // by model
  std::set<std::string> taken_;
};

UnboundPart unbound(const DevicesetCandidate& part, std::string why) {
  return {part.deviceset, part.device, part.package_or_deviceset(), std::move(why)};
}

UnboundPart without_model(const DevicesetCandidate& part) {
  return unbound(part, fill("no STEP in the bundle named like the package {} or the device {}",
                            {py_str_literal(part.package), py_str_literal(part.part_name())}));
}

/// Tells the models by their paths from the folder that holds them all.
UnboundPart with_several_models(const DevicesetCandidate& part, const std::string& name,
                                std::vector<std::string> models) {
  const auto [low, high] = std::ranges::minmax_element(models);
  const auto differ = static_cast<std::size_t>(std::ranges::mismatch(*low, *high).in1 - low->begin());
  const std::size_t in_folder = low->rfind('/', differ) + 1;
  for (std::string& model : models) model.erase(0, in_folder);
  return unbound(part, fill("several STEPs in the bundle are named like {}: {}. Leave the one that is meant, or name "
                            "it {}.step and the others differently",
                            {py_str_literal(name), join(models, ", "), name}));
}

}  // namespace

ModelPairing pair_devicesets_with_steps(const std::vector<lbr::LbrPartsDeviceset>& devicesets,
                                        const std::vector<std::string>& models) {
  const std::vector<DevicesetCandidate> candidates = candidates_of(devicesets);
  ModelPairing result;
  const auto pair = [&](const DevicesetCandidate& part, const std::string& model, bool is_own = false) {
    result.paired.push_back({part.deviceset, part.device, part.package_or_deviceset(), model, is_own});
  };
  if (candidates.size() == 1 && models.size() == 1) {
    pair(candidates.front(), models.front());
    return result;
  }

  ModelIndex index(models, candidates);
  std::map<std::string, std::string> claimed_by;  // footprint to component
  for (const DevicesetCandidate& part : candidates) {
    const auto claim = claimed_by.find(part.package);
    const bool is_claimed = claim != claimed_by.end();
    if (const auto found = index.take(part, is_claimed); found && found->models.size() > 1) {
      result.unbound.push_back(with_several_models(part, found->name, found->models));
    } else if (found) {
      const auto shares = [&](const DevicesetCandidate& other) {
        return &other != &part && !part.package.empty() && other.package == part.package;
      };
      const bool is_own = found->name != part.package && std::ranges::any_of(candidates, shares);
      pair(part, found->models.front(), is_own);
      if (!is_own && !part.package.empty()) claimed_by.emplace(part.package, part.deviceset);
    } else if (is_claimed) {
      result.shared.push_back({part.deviceset, part.package, claim->second});
    } else {
      result.unbound.push_back(without_model(part));
    }
  }
  std::ranges::copy_if(models, std::back_inserter(result.models_left),
                       [&](const std::string& model) { return !index.is_taken(model); });
  return result;
}
