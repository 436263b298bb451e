// The edge of a board.
#pragma once

#include <string>

#include "core/base/json.h"

/// Width and height in mm of an outline [[x, y], ...], with so many decimals; null without points.
Json outline_size(const Json& outline, int decimals);

/// The arguments of fusion_electron_run that draw an edge of 50 x 30 mm: no verb of its own does.
Json edge_command(const Json& board_id);
/// For callers whose board has none.
std::string how_to_draw_edge(const Json& board_id);
