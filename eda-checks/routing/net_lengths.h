// How much routed copper each net has.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "eda-checks/base/board_model.h"

namespace eda {

/// Lengths are rounded to 0.001 mm, so that every check starts from the same numbers.
struct NetLength {
  std::string net;
  double length_mm = 0;
  std::map<std::string, double> by_layer;  // mm; "?" for copper without a layer
  std::size_t vias = 0;
  std::size_t segments = 0;  // tracks and arcs

  Json record() const;
};

/// The nets with tracks, arcs or vias, in byte order of their names.
class NetLengths {
 public:
  explicit NetLengths(std::vector<NetLength> nets);

  /// The first net of this name, ASCII letter case ignored, or null.
  const NetLength* find(std::string_view net) const;
  auto begin() const { return nets_.begin(); }
  auto end() const { return nets_.end(); }

 private:
  std::vector<NetLength> nets_;
  std::unordered_map<std::string, std::size_t> by_lower_name_;
};

NetLengths measure_net_lengths(const BoardModel& board);
std::optional<double> find_net_length(const NetLengths& lengths, std::string_view net);

}  // namespace eda
