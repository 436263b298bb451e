// Builds components with rectangular symbols from lists of pins.
#pragma once

#include <map>
#include <set>
#include <string>

#include "core/base/json.h"
#include "lbr/element.h"

namespace lbr {

/// Adds the components that `request` describes: `name`, `pins` and more, or
/// several under `symbols`. They have no footprint yet; their pad numbers wait in
/// the pin map attribute. Answers {symbols}. Throws LbrError; the tree may then be
/// half changed.
Json lbr_create_symbol(LbrElement& root, const Json& request);

/// Names the pins of one symbol: the second GND becomes GND@2, whatever the letter case.
class LbrPinNames {
 public:
  std::string next(const std::string& name);

 private:
  std::map<std::string, int> count_by_name_;  // in capitals, like `taken_`
  std::set<std::string> taken_;
};

}  // namespace lbr
