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

  std::string part_name() const { return deviceset + device; }
  const std::string& package_or_deviceset() const { return package.empty() ? deviceset : package; }
};

/// One for each footprint of each component, and one for a component that has none.
std::vector<DevicesetCandidate> candidates_of(const std::vector<lbr::LbrPartsDeviceset>& devicesets) {
  std::vector<DevicesetCandidate> candidates;
  for (const lbr::LbrPartsDeviceset& deviceset : devicesets) {
    std::set<std::string> packages;
    for (const lbr::LbrVariant& variant : deviceset.variants)
      if (!variant.package.empty() && packages.insert(variant.package).second)
        candidates.push_back({deviceset.name, variant.device, variant.package});
    if (packages.empty()) candidates.push_back({deviceset.name, "", ""});
  }
  return candidates;
}

/// "SOT-23-5" gives "sot235".
std::string normalise_model_name(std::string_view name) {
  std::string letters = lower(name);
  std::erase_if(letters, [](char c) { return !(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9'); });
  return letters;
}

std::vector<std::string> names_to_look_for(const DevicesetCandidate& part) {
  if (part.package.empty()) return {part.part_name()};
  return {part.package, part.part_name()};
}

/// How well a model's name fits a part's, the best first.
enum class Fit { exact, same_letters, same_beginning };

/// The bundle's models by name; of two with the same name the later one counts.
class ModelIndex {
 public:
  ModelIndex(const std::vector<std::string>& models, const std::vector<DevicesetCandidate>& parts) {
    for (const std::string& model : models) {
      const std::string stem = lbr::lbr_file_stem(model);
      exact_[stem] = model;
      const std::string key = normalise_model_name(stem);
      if (key.empty()) continue;  // it would be the beginning of every name
      if (normalised_.insert_or_assign(key, model).second) keys_in_order_.push_back(key);
    }
    for (const DevicesetCandidate& part : parts)
      for (const Fit fit : {Fit::exact, Fit::same_letters})
        for (const std::string& model : fitting(part, fit)) suitors_[model].push_back({part.package, fit});
  }

  /// The best of the models that nobody has taken yet.
  std::optional<std::string> take(const DevicesetCandidate& part) {
    for (const Fit fit : {Fit::exact, Fit::same_letters, Fit::same_beginning})
      for (const std::string& model : fitting(part, fit))
        if (!fits_another_better(model, part, fit) && taken_.insert(model).second) return model;
    return std::nullopt;
  }

  bool is_taken(const std::string& model) const { return taken_.contains(model); }

 private:
  using Models = std::map<std::string, std::string>;

  struct Suitor {
    std::string package;
    Fit fit;
  };

  std::vector<std::string> fitting(const DevicesetCandidate& part, Fit fit) const {
    std::vector<std::string> models;
    for (const std::string& name : names_to_look_for(part)) {
      const std::string key = fit == Fit::exact ? name : normalise_model_name(name);
      if (fit != Fit::same_beginning) {
        const Models& index = fit == Fit::exact ? exact_ : normalised_;
        if (const auto found = index.find(key); found != index.end()) models.push_back(found->second);
      } else if (key.size() >= kShortestPrefix) {
        for (const std::string& other : keys_in_order_)
          if (other.starts_with(key) || key.starts_with(other)) models.push_back(normalised_.at(other));
      }
    }
    return models;
  }

  /// "SOT-23-5.step" is no body for "SOT-23" in a library that has both footprints, whichever comes first.
  bool fits_another_better(const std::string& model, const DevicesetCandidate& part, Fit fit) {
    return std::ranges::any_of(suitors_[model],
                               [&](const Suitor& other) { return other.fit < fit && other.package != part.package; });
  }

  Models exact_, normalised_;
  std::vector<std::string> keys_in_order_;
  std::map<std::string, std::vector<Suitor>> suitors_;  // by model
  std::set<std::string> taken_;
};

UnboundPart without_model(const DevicesetCandidate& part) {
  return {part.deviceset, part.device, part.package_or_deviceset(),
          fill("no STEP in the bundle named like the package {} or the device {}",
               {py_str_literal(part.package), py_str_literal(part.part_name())})};
}

}  // namespace

ModelPairing pair_devicesets_with_steps(const std::vector<lbr::LbrPartsDeviceset>& devicesets,
                                        const std::vector<std::string>& models) {
  const std::vector<DevicesetCandidate> candidates = candidates_of(devicesets);
  ModelPairing result;
  const auto pair = [&](const DevicesetCandidate& part, const std::string& model) {
    result.paired.push_back({part.deviceset, part.device, part.package_or_deviceset(), model});
  };
  if (candidates.size() == 1 && models.size() == 1) {
    pair(candidates.front(), models.front());
    return result;
  }

  ModelIndex index(models, candidates);
  std::map<std::string, std::string> claimed_by;  // footprint to component
  for (const DevicesetCandidate& part : candidates) {
    if (const auto claim = claimed_by.find(part.package); claim != claimed_by.end()) {
      result.shared.push_back({part.deviceset, part.package, claim->second});
    } else if (const std::optional<std::string> model = index.take(part)) {
      pair(part, *model);
      if (!part.package.empty()) claimed_by.emplace(part.package, part.deviceset);
    } else {
      result.unbound.push_back(without_model(part));
    }
  }
  std::ranges::copy_if(models, std::back_inserter(result.models_left),
                       [&](const std::string& model) { return !index.is_taken(model); });
  return result;
}
