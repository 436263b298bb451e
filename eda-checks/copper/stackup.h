// The stack-up's copper layers, from top to bottom.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

namespace eda {

/// The insulation between two copper layers.
struct Dielectric {
  double thickness_mm;  // above 0
  double dk;
};

struct StackLayer {
  std::string name;         // as the stack-up calls it; may be empty
  std::string board_layer;  // "F.Cu", "In1.Cu" ... "B.Cu"
  bool is_plane = false;
  std::string plane_net;
  double copper_mm = 0;
  std::optional<Dielectric> dielectric_above, dielectric_below;
};

/// `stack` is the stack-up companion. Empty when it has no layers.
std::vector<StackLayer> read_stack_layers(const Json& stack);

/// "F.Cu" for "Top" and for 1, the editor's name and number of that layer. Any other word stays as it is.
std::string board_layer_of(const Json& stack, std::string_view word);

/// Of the whole board, in mm; nothing where the stack-up doesn't tell it.
std::optional<double> board_thickness(const Json& stack);

}  // namespace eda
