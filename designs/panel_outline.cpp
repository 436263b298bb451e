#include "designs/panel_outline.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <numbers>
#include <set>
#include <tuple>
#include <unordered_set>
#include <utility>
#include <vector>

#include "designs/board_xml.h"
#include "lbr/fusion_form.h"

using namespace lbr;

namespace designs {

namespace {

/// As near as an edge has to be to its box.
constexpr double kOnBox = 0.05;

bool is_on_outline_layer(const LbrElement& item) { return lbr_attr_text(item.attributes, "layer") == kOutlineLayer; }

/// Lines that end in one another, or what is closed by itself.
struct Shape {
  std::vector<const LbrElement*> lines;
  LbrBox box;

  double area() const { return (box.high().x - box.low().x) * (box.high().y - box.low().y); }
  /// A slot may begin at the edge of `other`, or a bit beyond it.
  bool is_within(const Shape& other) const {
    const LbrPoint low = other.box.low(), high = other.box.high();
    const double x = (box.low().x + box.high().x) / 2, y = (box.low().y + box.high().y) / 2;
    return x > low.x && x < high.x && y > low.y && y < high.y;
  }
};

/// A point to hundredths of a millimetre, which is as near as ends have to be to meet.
using Corner = std::pair<long long, long long>;

struct Line {
  const LbrElement* element;
  LbrPoint from, to;
  Corner corners[2];
};

Line read_line(const LbrElement& wire) {
  const auto point = [&](std::string_view x, std::string_view y) {
    return LbrPoint{lbr_attr_f64(wire.attributes, x), lbr_attr_f64(wire.attributes, y)};
  };
  const auto corner = [](LbrPoint at) { return Corner{std::llround(at.x * 100), std::llround(at.y * 100)}; };
  const LbrPoint from = point("x1", "y1"), to = point("x2", "y2");
  return {&wire, from, to, {corner(from), corner(to)}};
}

/// Those of the outline layer. Of lines that were drawn twice, one: the edge would branch there.
std::vector<Line> outline_lines(const LbrElements& plain) {
  std::vector<Line> lines;
  std::set<std::tuple<Corner, Corner, long long>> known;
  for (const LbrElement& item : plain) {
    if (item.tag != "wire" || !is_on_outline_layer(item)) continue;
    const Line line = read_line(item);
    const auto& [from, to] = line.corners;
    const long long curve = std::llround(lbr_attr_f64(item.attributes, "curve"));
    if (known.emplace(from, to, curve).second && !known.contains({to, from, -curve})) lines.push_back(line);
  }
  return lines;
}

/// How far an arc swings out counts too.
void add_line(LbrBox& box, const Line& line) {
  box.add(line.from);
  box.add(line.to);
  const double swing = std::tan(lbr_attr_f64(line.element->attributes, "curve") * std::numbers::pi / 720) / 2;
  box.add({(line.from.x + line.to.x) / 2 + (line.to.y - line.from.y) * swing,
           (line.from.y + line.to.y) / 2 - (line.to.x - line.from.x) * swing});
}

using LinesByCorner = std::map<Corner, std::vector<std::size_t>>;

/// By line: whether it hangs on a closed one, or on others that do. Where nothing is closed, none does.
std::vector<bool> slots_among(const std::vector<Line>& lines, const std::vector<std::size_t>& joined) {
  std::vector<bool> is_slot(lines.size());
  std::map<Corner, int> ends;
  for (const std::size_t i : joined)
    for (const Corner& corner : lines[i].corners) ++ends[corner];
  std::size_t slots = 0;
  for (bool found = true; found;) {
    found = false;
    for (const std::size_t i : joined) {
      const auto& [from, to] = lines[i].corners;
      if (is_slot[i] || (ends[from] > 1 && ends[to] > 1)) continue;
      is_slot[i] = found = true;
      ++slots;
      --ends[from];
      --ends[to];
    }
  }
  if (slots == joined.size()) is_slot.assign(lines.size(), false);
  return is_slot;
}

std::vector<std::size_t> lines_joined_to(std::size_t first, const std::vector<Line>& lines, const LinesByCorner& at,
                                         std::vector<bool>& seen) {
  std::vector<std::size_t> joined{first};
  seen[first] = true;
  for (std::size_t k = 0; k < joined.size(); ++k)
    for (const Corner& corner : lines[joined[k]].corners)
      for (const std::size_t next : at.at(corner))
        if (!seen[next]) {
          seen[next] = true;
          joined.push_back(next);
        }
  return joined;
}

/// A slot is a shape of its own, also where it begins at a corner of the outline.
std::vector<Shape> shapes_of(const std::vector<Line>& lines) {
  LinesByCorner at;
  for (std::size_t i = 0; i < lines.size(); ++i)
    for (const Corner& corner : lines[i].corners) at[corner].push_back(i);

  std::vector<Shape> shapes;
  std::vector<bool> seen(lines.size());
  for (std::size_t first = 0; first < lines.size(); ++first) {
    if (seen[first]) continue;
    const std::vector<std::size_t> joined = lines_joined_to(first, lines, at, seen);
    const std::vector<bool> is_slot = slots_among(lines, joined);
    Shape whole;
    for (const std::size_t i : joined) {
      Shape& shape = is_slot[i] ? shapes.emplace_back() : whole;
      shape.lines.push_back(lines[i].element);
      add_line(shape.box, lines[i]);
    }
    shapes.push_back(std::move(whole));
  }
  return shapes;
}

/// A circle, a rectangle or a polygon, which are closed by themselves.
Shape closed_shape(const LbrElement& item) {
  Shape shape{{&item}, {}};
  add_places(shape.box, item);
  shape.box.widen(lbr_attr_f64(item.attributes, "radius"));
  return shape;
}

bool is_edge_of(const LbrBox& box, const LbrElement& line) {
  const auto at = [&](std::string_view key) { return lbr_attr_f64(line.attributes, key); };
  const auto runs_along = [&](std::string_view from, std::string_view to, double side) {
    return std::abs(at(from) - side) < kOnBox && std::abs(at(to) - side) < kOnBox;
  };
  return line.tag == "wire" && at("curve") == 0 &&
         (runs_along("x1", "x2", box.low().x) || runs_along("x1", "x2", box.high().x) ||
          runs_along("y1", "y2", box.low().y) || runs_along("y1", "y2", box.high().y));
}

}  // namespace

CopiedDrawing drawing_for_copies(LbrElements plain, bool are_cut) {
  std::vector<Shape> shapes = shapes_of(outline_lines(plain));
  for (const LbrElement& item : plain)
    if (is_on_outline_layer(item) && (item.tag == "circle" || item.tag == "rectangle" || lbr_is_polygon(item)))
      shapes.push_back(closed_shape(item));

  std::unordered_set<const LbrElement*> kept;
  LbrElements edges;
  bool left_out = false;
  if (const auto outline = std::ranges::max_element(shapes, {}, &Shape::area); outline != shapes.end()) {
    for (const Shape& shape : shapes)
      if (&shape != &*outline && shape.is_within(*outline)) kept.insert(shape.lines.begin(), shape.lines.end());
    const auto is_edge = [&](const LbrElement* line) { return is_edge_of(outline->box, *line); };
    left_out = std::ranges::none_of(outline->lines, is_edge);
    if (are_cut && !left_out) {
      for (const LbrElement* line : outline->lines) {
        if (is_edge(line))
          edges.push_back(*line);
        else
          kept.insert(line);
      }
    }
  }
  plain.remove_if([&](const LbrElement& item) { return is_on_outline_layer(item) && !kept.contains(&item); });
  return {std::move(plain), std::move(edges), left_out};
}

}  // namespace designs
