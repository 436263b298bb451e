// The layers of a board as its file has them: Fusion's own stack in `layerstackup`, and EAGLE's design rules.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace designs {

/// A copper layer. A thickness that can't be read is absent.
struct StackLayer {
  std::string number;  // the board's own: the bottom may be 304
  std::optional<double> copper_mm;
  std::optional<double> dielectric_mm;  // of all that lies between it and the next copper
};

/// What a board's file writes with its unit, such as 0.3mm or 40mil.
std::optional<double> length_mm(std::string_view text);

/// From top to bottom; empty for a board without such a stack, as EAGLE writes them.
std::vector<StackLayer> layer_stack(std::string_view board_text);

/// The value of a design rule, such as "layerSetup", in the text of a board or of a file of rules. Empty when it is
/// missing.
std::string design_rule(std::string_view text, std::string_view name);

}  // namespace designs
