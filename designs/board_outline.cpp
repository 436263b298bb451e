#include "designs/board_outline.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "core/base/arguments.h"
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

LbrElements rectangle(const std::vector<double>& rect, double corner_radius) {
  const double width = rect[2], height = rect[3];
  if (!(width > 0) || !(height > 0)) throw LbrError::refused("outline.rect: w and h must be above 0");
  const LbrPoint low{rect[0], rect[1]};
  const LbrPoint high{low.x + width, low.y + height};
  const double radius = std::clamp(corner_radius, 0.0, std::min(width, height) * 0.5);
  if (radius > 0) return rounded_rectangle(low, high, radius);
  return closed_polygon({low, {high.x, low.y}, high, {low.x, high.y}});
}

/// The list's first `count` numbers; further items are ignored. `form` says how it is written.
std::vector<double> numbers_of(const Json& list, std::size_t count, std::string_view form) {
  Json first = Json::array();
  for (std::size_t i = 0; i < count; ++i) first.push_back(list[i]);
  try {
    return *arg_numbers(Json::object({{"numbers", first}}), "numbers", count);
  } catch (const BadArgument&) {
    throw LbrError::refused(std::string(form));
  }
}

LbrElements polygon(const Json& points) {
  constexpr std::string_view kForm = "outline.points is [[x, y], ...] in mm, three at least";
  if (points.size() < 3) throw LbrError::refused(std::string(kForm));
  std::vector<LbrPoint> corners;
  for (const Json& point : points.items()) {
    const std::vector<double> at = numbers_of(point, 2, kForm);
    corners.push_back({at[0], at[1]});
  }
  return closed_polygon(corners);
}

}  // namespace

LbrElements outline_wires(const Json& outline) {
  if (outline.is_array()) return polygon(outline);
  check_members(outline, {"rect", "cornerRadius", "points"});
  if (!outline["rect"].is_null())
    return rectangle(numbers_of(outline["rect"], 4, "outline.rect is [x0, y0, w, h] in mm"),
                     exact_number(outline, "cornerRadius", 0));
  if (!outline["points"].is_null()) return polygon(outline["points"]);
  throw LbrError::refused("outline is {rect: [x0, y0, w, h], cornerRadius?} or {points: [[x, y], ...]} (mm)");
}

}  // namespace designs
