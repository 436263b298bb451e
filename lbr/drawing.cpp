/*
 * Turns points, arcs and texts in millimetres into the XML elements of a drawing, and keeps the
 * box that encloses what was added to it. The drawing functions hand each coordinate and width to
 * lbr_fmt_num, so a number it refuses throws from here instead of ending up in an attribute.
 * Builders collect the extent in an LbrBox, from which the name texts are placed and the mil
 * values for answers are made.
 */
#include "lbr/drawing.h"

#include <cmath>

#include "core/base/numbers.h"

namespace lbr {

namespace {

LbrPoint point_on_arc(const LbrArc& arc, double degrees, double unit) {
  const double angle = degrees * kRadiansPerDegree;
  return {(arc.center.x + arc.radius * std::cos(angle)) * unit, (arc.center.y + arc.radius * std::sin(angle)) * unit};
}

}  // namespace

LbrElement lbr_wire(LbrPoint from, LbrPoint to, LbrPen pen) {
  return lbr_element_with_attrs("wire", {{"x1", lbr_fmt_num(from.x)},
                                         {"y1", lbr_fmt_num(from.y)},
                                         {"x2", lbr_fmt_num(to.x)},
                                         {"y2", lbr_fmt_num(to.y)},
                                         {"width", lbr_fmt_num(pen.width)},
                                         {"layer", std::string(pen.layer)}});
}

LbrElement lbr_circle(LbrPoint center, double radius, LbrPen pen) {
  return lbr_element_with_attrs("circle", {{"x", lbr_fmt_num(center.x)},
                                           {"y", lbr_fmt_num(center.y)},
                                           {"radius", lbr_fmt_num(radius)},
                                           {"width", lbr_fmt_num(pen.width)},
                                           {"layer", std::string(pen.layer)}});
}

LbrElement lbr_arc(const LbrArc& arc, LbrPen pen, double unit) {
  const double turn = arc.end - arc.start;
  // At a full turn both ends fall on the same point, so a wire could no longer show the arc; a
  // turn of 360 or -360 becomes a circle. The limit just below 360 allows for rounding in the
  // angles. `unit` scales the centre and radius, but not the pen's width.
  if (std::abs(turn) >= 359.999) return lbr_circle({arc.center.x * unit, arc.center.y * unit}, arc.radius * unit, pen);
  LbrElement wire = lbr_wire(point_on_arc(arc, arc.start, unit), point_on_arc(arc, arc.end, unit), pen);
  // The sign of the turn gives the direction: from 0 to 90 the curve is 90, from 90 to 0 it is
  // -90.
  lbr_element_set(wire, "curve", lbr_fmt_num(turn));
  return wire;
}

LbrElement lbr_text(LbrPoint at, double size, std::string_view layer, std::string_view text) {
  LbrElement element = lbr_element_with_attrs(
      "text",
      {{"x", lbr_fmt_num(at.x)}, {"y", lbr_fmt_num(at.y)}, {"size", lbr_fmt_num(size)}, {"layer", std::string(layer)}});
  element.text = text;
  return element;
}

void lbr_draw_outline(LbrElements& into, LbrPoint corner, LbrPoint opposite, LbrPen pen) {
  // The first corner is repeated at the end, so that four steps from each corner to the next close
  // the rectangle.
  const LbrPoint corners[] = {corner, {opposite.x, corner.y}, opposite, {corner.x, opposite.y}, corner};
  for (int i = 0; i < 4; ++i) into.push_back(lbr_wire(corners[i], corners[i + 1], pen));
}

void LbrBox::add(LbrPoint point) {
  // fmin and fmax return the other operand when one is NaN, so a point with only one usable
  // coordinate still extends the box along that axis.
  low_ = {std::fmin(low_.x, point.x), std::fmin(low_.y, point.y)};
  high_ = {std::fmax(high_.x, point.x), std::fmax(high_.y, point.y)};
}

void LbrBox::add_around(LbrPoint center, double half_width, double half_height) {
  add({center.x - half_width, center.y - half_height});
  add({center.x + half_width, center.y + half_height});
}

void LbrBox::widen(double by) {
  low_ = {low_.x - by, low_.y - by};
  high_ = {high_.x + by, high_.y + by};
}

// Adding 0.0 turns -0 into 0: -0.001 mm is about -0.04 mil, which rounds to -0 and would otherwise
// show its sign.
double lbr_in_mil(double mm) { return round_to(mm / kMmPerMil, 1) + 0.0; }

Json lbr_box_in_mil(const LbrBox& box) {
  if (box.empty()) return {};
  return Json::array(
      {lbr_in_mil(box.low().x), lbr_in_mil(box.low().y), lbr_in_mil(box.high().x), lbr_in_mil(box.high().y)});
}

void lbr_draw_name_texts(LbrElements& into, const LbrBox& box, const LbrNameTexts& texts) {
  // The box must not be empty: its limits would then still be the largest double, which
  // lbr_fmt_num refuses by throwing.
  const double x = box.low().x;
  into.push_back(lbr_text({x, box.high().y + texts.above}, texts.size, texts.name_layer, ">NAME"));
  into.push_back(lbr_text({x, box.low().y - texts.below}, texts.size, texts.value_layer, ">VALUE"));
}

}  // namespace lbr
