#include "designs/board_outline.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "designs/board_xml.h"
#include "lbr/error.h"

using namespace lbr;

namespace designs {

namespace {

LbrElement outline_wire(LbrPoint from, LbrPoint to, bool arc = false) {
  LbrElement wire = lbr_element_with_attrs("wire", {{"x1", num_text(from.x)},
                                                    {"y1", num_text(from.y)},
                                                    {"x2", num_text(to.x)},
                                                    {"y2", num_text(to.y)},
                                                    {"width", "0.1"},
                                                    {"layer", std::string(kOutlineLayer)}});
  if (arc) lbr_element_set(wire, "curve", "90");
  return wire;
}

LbrElements closed_polygon(const std::vector<LbrPoint>& points) {
  LbrElements wires;
  for (std::size_t i = 0; i < points.size(); ++i)
    wires.push_back(outline_wire(points[i], points[(i + 1) % points.size()]));
  return wires;
}

LbrElements rounded_rectangle(LbrPoint low, LbrPoint high, double r) {
  struct Side {
    LbrPoint begin, end, around_corner;
  };
  const std::array<Side, 4> sides = {{
      {{low.x + r, low.y}, {high.x - r, low.y}, {high.x, low.y + r}},
      {{high.x, low.y + r}, {high.x, high.y - r}, {high.x - r, high.y}},
      {{high.x - r, high.y}, {low.x + r, high.y}, {low.x, high.y - r}},
      {{low.x, high.y - r}, {low.x, low.y + r}, {low.x + r, low.y}},
  }};
  LbrElements wires;
  for (const Side& side : sides) {
    const double length = std::abs(side.begin.x - side.end.x) + std::abs(side.begin.y - side.end.y);
    if (length > 1e-9) wires.push_back(outline_wire(side.begin, side.end));
    wires.push_back(outline_wire(side.end, side.around_corner, true));
  }
  return wires;
}

LbrElements rectangle(const Json& rect, double corner_radius) {
  for (int i = 0; i < 4; ++i)
    if (!rect[i].is_number()) throw LbrError::refused("outline.rect is [x0, y0, w, h] in mm");
  const double width = rect[2].as_double(), height = rect[3].as_double();
  if (!(width > 0) || !(height > 0)) throw LbrError::refused("outline.rect: w and h must be above 0");
  const LbrPoint low{rect[0].as_double(), rect[1].as_double()};
  const LbrPoint high{low.x + width, low.y + height};
  const double radius = std::clamp(corner_radius, 0.0, std::min(width, height) * 0.5);
  if (radius > 0) return rounded_rectangle(low, high, radius);
  return closed_polygon({low, {high.x, low.y}, high, {low.x, high.y}});
}

LbrElements polygon(const Json& points) {
  const auto is_point = [](const Json& point) { return point[0].is_number() && point[1].is_number(); };
  if (points.size() < 3 || !std::ranges::all_of(points.items(), is_point))
    throw LbrError::refused("outline.points is [[x, y], ...] in mm, three at least");
  std::vector<LbrPoint> corners;
  for (const Json& point : points.items()) corners.push_back({point[0].as_double(), point[1].as_double()});
  return closed_polygon(corners);
}

}  // namespace

LbrElements outline_wires(const Json& outline) {
  if (outline["rect"].is_array()) return rectangle(outline["rect"], number_arg(outline, "cornerRadius"));
  if (outline["points"].is_array()) return polygon(outline["points"]);
  throw LbrError::refused("outline is {rect: [x0, y0, w, h], cornerRadius?} or {points: [[x, y], ...]} (mm)");
}

}  // namespace designs
