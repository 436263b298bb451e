// The edge of a board: no verb draws one.
#pragma once

#include <string>

#include "core/base/json.h"
#include "core/base/text.h"

/// For callers whose board has none.
inline std::string how_to_draw_edge(const Json& board_id) {
  return fill(
      "The board's edge is drawn with fusion_electron_run {\"documentId\": \"{}\", \"command\": \"LAYER 20; LINE 0 "
      "(0mm 0mm) (50mm 0mm) (50mm 30mm) (0mm 30mm) (0mm 0mm); LAYER 1;\"}, here one of 50 x 30 mm.",
      {board_id.as_text()});
}
