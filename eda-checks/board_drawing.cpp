/*
 * Builds the drawing as one SVG text. Each kind of item is collected in a string of its own, and
 * kDrawing sets the order of painting, so holes cover pads and designators lie on top of both.
 * Coordinates are millimetres of the board with y negated, and whatever is placed in the drawing
 * has to follow that.
 */
#include "eda-checks/board_drawing.h"

#include <algorithm>

#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "eda-checks/base/parts.h"

namespace eda {
namespace {

constexpr std::string_view kTop = "F.Cu";
constexpr double kLargestText = 1.5, kLetterWidth = 0.65;  // mm; of a letter's height

// Holes: viewBox, edge, pours, tracks, pads, holes, designators.
constexpr std::string_view kDrawing =
    R"svg(<svg role="img" aria-label="the board from above" viewBox="{}"><clipPath id="edge"><path clip-rule="evenodd" d="{}"/></clipPath>
<g clip-path="url(#edge)" stroke-linecap="round" stroke-linejoin="round"><rect x="-9999" y="-9999" width="19998" height="19998" fill="#14452f"/>
<g fill="#1d5c3f">{}</g><g fill="none" stroke="#35875f">{}</g><g fill="#d8b24a" stroke="#d8b24a" stroke-width="0">{}</g><g fill="#101418">{}</g>
<g fill="#fff" font-family="sans-serif" text-anchor="middle" dominant-baseline="central">{}</g></g></svg>)svg";

std::string mm(double length) { return plain_number_text(round_to(length, 3) + 0.0); }  // no "-0"

/// SVG's y points down.
std::string at(Point point) { return mm(point.x) + " " + mm(-point.y); }

// The corners (1, 2), (3, 2), (3, 4) give "M1 -2L3 -2L3 -4Z".
std::string closed_path(const Ring& ring) {
  std::string path;
  for (const Point& corner : ring) path += (path.empty() ? "M" : "L") + at(corner);
  return path + "Z";
}

// Anything but a polygon is a thick line, rounded by the template's stroke-linecap; where both
// ends coincide, that leaves a round dot. Polygons set no stroke width and take that of their
// group, which is 0 for pads.
std::string shape(const CopperShape& copper) {
  if (copper.is_polygon) return fill(R"(<path d="{}"/>)", {closed_path(copper.ring)});
  return fill(R"(<path d="M{}L{}" stroke-width="{}"/>)", {at(copper.a), at(copper.b), mm(2 * copper.half_width)});
}

std::string hole(Point center, double drill) {
  return fill(R"(<circle cx="{}" cy="{}" r="{}"/>)", {mm(center.x), mm(-center.y), mm(drill / 2)});
}

/// As large as the part has room for.
std::string designator(const std::string& ref, const Box& box) {
  // At least 1, as the next line divides by it.
  const double letters = static_cast<double>(std::max<std::size_t>(ref.size(), 1));
  // "R12" in a box 2 wide and 1 high: the height allows 0.7, the width 2 / 3 / 0.65 = 1.03, so the
  // size is 0.7.
  const double size = std::min({kLargestText, box.height() * 0.7, box.width() / letters / kLetterWidth});
  return fill(R"(<text x="{}" y="{}" font-size="{}">{}</text>)",
              {mm(box.center().x), mm(-box.center().y), mm(size), html_escape(ref)});
}

}  // namespace

std::string board_drawing(const BoardModel& board) {
  if (board.outline.size() < 3 || !board.outline_box) return {};
  std::string edge = closed_path(board.outline), pours, tracks, pads, holes, designators;
  // Cutouts join the outline's path, where the even-odd rule of the clip makes them openings.
  for (const Ring& cutout : board.cutouts) edge += closed_path(cutout);
  for (const Polygon& polygon : board.polygons)
    if (board.layer(polygon) == kTop) pours += shape(CopperShape::polygon(polygon.points));
  for (const Track& track : board.tracks)
    if (board.layer(track) == kTop) tracks += shape(CopperShape::stadium(track.start, track.end, track.width / 2));
  for (const Via& via : board.vias) {
    pads += shape(CopperShape::disc(via.at, via.size / 2));
    holes += hole(via.at, via.drill);
  }
  for (const Pad& pad : board.pads) {
    if (pad.on_top) pads += shape(pad_copper_shape(pad));
    // Outside the test for the top side, since the hole of a bottom pad is seen from above too.
    if (pad.drill > 0) holes += hole(hole_center(pad), pad.drill);
  }
  // No bodies are passed, so a designator is fitted to the footprint alone.
  for (const PartBox& part : part_boxes(board, {}))
    if (!part.bottom && part.ref > 0) designators += designator(board.refs.text(part.ref), part.box);
  const Box box = board.outline_box->grown(0.5);
  // With y negated, the upper edge is -y1: an outline from 0 to 10, grown by 0.5, starts at -10.5
  // and is 11 high.
  const std::string view = join({mm(box.x0), mm(-box.y1), mm(box.width()), mm(box.height())}, " ");
  return fill(kDrawing, {view, edge, pours, tracks, pads, holes, designators});
}

}  // namespace eda
