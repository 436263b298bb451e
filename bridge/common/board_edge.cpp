/*
 * Measures a board's outline by its bounding box, and supplies a sample command, as JSON and as a
 * sentence, for drawing an edge.
 */
#include "bridge/common/board_edge.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/drawing.h"

Json outline_size(const Json& outline, int decimals) {
  lbr::LbrBox box;
  // A point without two numbers is skipped and doesn't spoil the rest.
  for (const Json& point : outline.items())
    if (point[0].is_number() && point[1].is_number()) box.add({point[0].as_double(), point[1].as_double()});
  if (box.empty()) return {};
  const double width = box.high().x - box.low().x, height = box.high().y - box.low().y;
  return Json::array({round_to(width, decimals), round_to(height, decimals)});
}

Json edge_command(const Json& board_id) {
  // The last point repeats the first, which closes the outline. Layer 1 is made current again
  // afterwards.
  return Json::object(
      {{"documentId", board_id},
       {"command", "LAYER 20; LINE 0 (0mm 0mm) (50mm 0mm) (50mm 30mm) (0mm 30mm) (0mm 0mm); LAYER 1;"}});
}

std::string how_to_draw_edge(const Json& board_id) {
  return fill("The board's edge is drawn with fusion_electron_run {}, here one of 50 x 30 mm.",
              {json_text(edge_command(board_id))});
}
