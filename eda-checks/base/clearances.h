// How far new copper stays from other nets, from the board's edge and from holes, as the design rules tell.
#pragma once

#include <array>
#include <vector>

#include "eda-checks/base/check_input.h"

namespace eda {

/// As the rules tell copper apart: a pad is any pad, and what is neither pad nor via counts as a wire.
enum class CopperKind { wire, pad, via };

class Clearances {
 public:
  /// The same for every pair.
  explicit Clearances(double mm);
  /// `fallback` holds where the rules tell nothing. A caller can only raise distances, as `clearanceMm` or `clearance`.
  Clearances(const CheckInput& input, const BoardModel& board, double fallback);
  /// All pairs then keep that much.
  void raise_to(double mm);

  double between(CopperKind a, CopperKind b) const {
    return by_kinds_[static_cast<std::size_t>(a)][static_cast<std::size_t>(b)];
  }
  /// Also by the classes of the two nets.
  double between(CopperKind a, NameId net_a, CopperKind b, NameId net_b) const {
    return max_number(between(a, b), by_classes_[class_of(net_a)][class_of(net_b)]);
  }
  /// No pair keeps more.
  double widest() const { return widest_; }

 private:
  std::size_t class_of(NameId net) const {
    return net > 0 && static_cast<std::size_t>(net) < class_of_net_.size()
               ? class_of_net_[static_cast<std::size_t>(net)]
               : 0;
  }
  void read_classes(const Json::Array& classes, const BoardModel& board);

  std::array<std::array<double, 3>, 3> by_kinds_;
  std::vector<std::vector<double>> by_classes_{{0.0}};  // the first is the default class
  std::vector<std::size_t> class_of_net_;               // by the net's number
  double widest_ = 0;
};

/// The least `widthMm` of the net's tracks, or `drillMm` of its vias, by its class; 0 when that asks for none.
double least_of_class(const CheckInput& input, std::string_view net, const char* size);

/// From the board's edge to new copper. A caller can only raise the rules' distance, as `edgeClearanceMm`.
double edge_clearance(const CheckInput& input, double fallback);

/// The copper of a new via: the rules may give it another ring on inner layers than outside.
struct ViaRings {
  double drill, outer, inner;  // diameters in mm; `inner` is never below `outer`
};
ViaRings via_rings(const CheckInput& input, double size, double drill);

/// The least board between two holes, in mm.
double hole_wall(const CheckInput& input);

}  // namespace eda
