// Filled SVG artwork (a logo, a label) as regions of a board layer.
//
// Each region is one closed line: a hole is joined to the edge around it by a
// slit without width, since not every tool knows holes in a region.

#include <algorithm>
#include <cmath>
#include <optional>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "eda-checks/base/records.h"
#include "eda-checks/checks.h"
#include "eda-checks/writers/svg_shapes.h"

namespace eda {
namespace {

constexpr double kMeasuringTolerance = 0.5;       // in units of the document
constexpr double kUnstatedMmPerUnit = 25.4 / 96;  // a pixel
constexpr double kLargestMm = 100'000;

constexpr std::string_view kHint =
    "Each region is one closed contour in board mm; its holes are reached through zero-width slits, so a tool that "
    "fills a separate hole contour still prints them open.";
constexpr std::string_view kNothingHint =
    "Filled shapes import; stroke-only artwork and text do not (convert text and strokes to filled paths first).";

/// On which sides of the line a-b two points lie: true when on different ones, and none on the line.
bool are_apart(Point a, Point b, Point p, Point q) {
  const auto side = [&](Point r) { return (r.y - a.y) * (b.x - a.x) - (r.x - a.x) * (b.y - a.y); };
  const double at_p = side(p), at_q = side(q);
  return (at_p > 1e-12 && at_q < -1e-12) || (at_p < -1e-12 && at_q > 1e-12);
}

/// Touching doesn't count.
bool segment_crosses_polygon(Point a, Point b, const Ring& ring) {
  for (const auto& [p, q] : ring_sides(ring))
    if (are_apart(p, q, a, b) && are_apart(a, b, p, q)) return true;
  return false;
}

struct SvgRing {
  Ring points;
  Box box;
  double area;
  std::vector<std::size_t> around;  // the rings that it lies in

  std::size_t depth() const { return around.size(); }
  bool is_hole() const { return depth() % 2 == 1; }
};

/// Shapes that only overlap, such as the two bars of a cross, are no holes of each other.
bool lies_in(const SvgRing& ring, const SvgRing& outer) {
  const Box &box = ring.box, around = outer.box.grown(kGapTolerance);
  return box.x0 >= around.x0 && box.y0 >= around.y0 && box.x1 <= around.x1 && box.y1 <= around.y1 &&
         ring.area < outer.area && point_in_polygon(ring.points.front(), outer.points);
}

std::vector<SvgRing> nested(std::vector<Ring> rings) {
  std::vector<SvgRing> all;
  for (Ring& ring : rings) {
    const Box box = ring_bounds(ring);
    const double area = std::abs(signed_area(ring));
    all.push_back({std::move(ring), box, area, {}});
  }
  for (std::size_t i = 0; i < all.size(); ++i) {
    for (std::size_t j = 0; j < all.size(); ++j)
      if (lies_in(all[i], all[j])) all[i].around.push_back(j);
  }
  return all;
}

/// For each ring, the holes right inside it.
std::vector<std::vector<const SvgRing*>> holes_of(const std::vector<SvgRing>& rings) {
  std::vector<std::vector<const SvgRing*>> holes(rings.size());
  for (const SvgRing& ring : rings) {
    if (!ring.is_hole()) continue;
    // Rings that cross each other may leave a hole without a single owner.
    const bool crossed =
        std::ranges::any_of(ring.around, [&](std::size_t i) { return rings[i].depth() == ring.depth(); });
    for (const std::size_t i : ring.around)
      if (!crossed && rings[i].depth() + 1 == ring.depth()) holes[i].push_back(&ring);
  }
  return holes;
}

/// The nearest corner of the contour that `from` sees past all these rings. Mostly it is one of the first: a heap
/// gives them without sorting the others.
std::optional<std::size_t> nearest_visible(const Ring& contour, Point from, const std::vector<const SvgRing*>& rings) {
  std::vector<std::pair<double, std::size_t>> nearest_first;
  for (std::size_t i = 0; i < contour.size(); ++i) nearest_first.emplace_back(distance(contour[i], from), i);
  std::make_heap(nearest_first.begin(), nearest_first.end(), std::greater<>());
  while (!nearest_first.empty()) {
    std::pop_heap(nearest_first.begin(), nearest_first.end(), std::greater<>());
    const std::size_t i = nearest_first.back().second;
    nearest_first.pop_back();
    const Box way = segment_box(from, contour[i]);
    const bool blocked = std::ranges::any_of(rings, [&](const SvgRing* ring) {
      return rect_gap(way, ring->box) == 0 && segment_crosses_polygon(from, contour[i], ring->points);
    });
    if (!blocked && !segment_crosses_polygon(from, contour[i], contour)) return i;
  }
  return std::nullopt;
}

/// The outer ring counter-clockwise, with its holes clockwise, from the left to the right.
Ring region_of(const SvgRing& outer, std::vector<const SvgRing*> holes) {
  Ring contour = outer.points;
  if (signed_area(contour) < 0) std::ranges::reverse(contour);
  std::ranges::stable_sort(holes, [](const SvgRing* a, const SvgRing* b) { return a->box.x0 < b->box.x0; });
  while (!holes.empty()) {
    Ring hole = holes.front()->points;
    if (signed_area(hole) > 0) std::ranges::reverse(hole);
    std::rotate(hole.begin(), std::ranges::min_element(hole, [](Point a, Point b) { return a.x < b.x; }), hole.end());
    if (const auto corner = nearest_visible(contour, hole.front(), holes)) {
      hole.push_back(hole.front());
      hole.push_back(contour[*corner]);
      contour.insert(contour.begin() + static_cast<std::ptrdiff_t>(*corner) + 1, hole.begin(), hole.end());
    }
    holes.erase(holes.begin());
  }
  return contour;
}

struct Artwork {
  Box box;         // in units of the document
  double mm = 1;   // per unit
  Point top_left;  // on the board
  bool mirror = false;

  double width() const { return std::max(box.width(), 1e-9) * mm; }
  double height() const { return std::max(box.height(), 1e-9) * mm; }
  Point place(Point p) const {
    return {top_left.x + mm * (mirror ? box.x1 - p.x : p.x - box.x0), top_left.y - mm * (p.y - box.y0)};
  }
};

Artwork place_artwork(const Json& args, const SvgReading& measured, std::string_view layer) {
  Artwork artwork;
  artwork.box = kNoBox;
  for (const Ring& ring : measured.rings) artwork.box = joined(artwork.box, ring_bounds(ring));
  const double width = number_arg(args, "widthMm");
  artwork.mm = width > 0 ? width / std::max(artwork.box.width(), 1e-9)
                         : number_arg(args, "scale", 1) * measured.mm_per_unit.value_or(kUnstatedMmPerUnit);
  artwork.mirror = flag_arg(args, "mirror", layer.starts_with("B."));
  artwork.top_left = json_xy(args["at"]);
  if (text_arg(args, "anchor") == "center") {
    artwork.top_left.x -= artwork.width() / 2;
    artwork.top_left.y += artwork.height() / 2;
  }
  return artwork;
}

bool is_on_a_board(const Ring& ring) {
  return std::ranges::all_of(ring, [](Point p) { return std::abs(p.x) <= kLargestMm && std::abs(p.y) <= kLargestMm; });
}

Json nothing_to_import(const SvgReading& reading) {
  Json answer = engine_fail("nothing_to_import", "the SVG has no filled shape");
  answer.set("skipped", reading.skipped);
  answer.set("_hint", kNothingHint);
  return answer;
}

Json region_json(const Ring& region, std::string_view layer) {
  Json::Array points;
  for (const Point p : region) points.push_back(Json::array({round_to(p.x, 4), round_to(p.y, 4)}));
  return Json::object({{"layer", layer}, {"points", std::move(points)}});
}

}  // namespace

Json engine_import_svg(const CheckInput& input) {
  const Json& args = input.args();
  const Json& svg = input["svg"].is_text() ? input["svg"] : args["svg"];
  if (!svg.is_text()) return engine_fail("bad_args", "svg (the SVG text) is required");
  const Json& at = args["at"];
  if (!at.is_array() || at.size() != 2 || !at[0].is_number() || !at[1].is_number())
    return engine_fail("bad_args", "args.at [x, y] in mm is required");
  const std::string layer = text_arg(args, "layer", "F.SilkS");

  const SvgReading measured = svg_collect_shapes(svg.as_text(), kMeasuringTolerance);
  if (measured.rings.empty()) return nothing_to_import(measured);
  const Artwork artwork = place_artwork(args, measured, layer);

  const double tolerance = std::max(number_arg(args, "toleranceMm", 0.02), 0.001) / std::abs(artwork.mm);
  SvgReading reading = svg_collect_shapes(svg.as_text(), tolerance);
  for (Ring& ring : reading.rings) {
    for (Point& p : ring) p = artwork.place(p);
    if (!is_on_a_board(ring)) return engine_fail("bad_svg", "the artwork would be larger than any board");
  }

  const std::vector<SvgRing> rings = nested(std::move(reading.rings));
  const auto holes = holes_of(rings);
  Json regions = Json::array();
  std::size_t points = 0;
  for (std::size_t i = 0; i < rings.size(); ++i) {
    if (rings[i].is_hole()) continue;
    const Ring region = region_of(rings[i], holes[i]);
    regions.push_back(region_json(region, layer));
    points += region.size();
  }
  return Json::object({{"success", true},
                       {"regions", regions},
                       {"polygons", regions.size()},
                       {"holes", rings.size() - regions.size()},
                       {"points", points},
                       {"sizeMm", Json::array({round_to(artwork.width(), 4), round_to(artwork.height(), 4)})},
                       {"layer", layer},
                       {"mirror", artwork.mirror},
                       {"skipped", reading.skipped},
                       {"writtenFrom", "svg"},
                       {"_hint", kHint}});
}

}  // namespace eda
