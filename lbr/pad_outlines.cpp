/*
 * Turns pads into polygons in the coordinates of their package and measures how far apart they
 * are, to tell which ones touch and whether two footprints have the same pattern. A shape is
 * worked out for an unturned pad at the origin, then turned and moved to its place. Distances
 * compare bounding boxes first and the sides of the polygons after. Outlines and pairs point at
 * the pad elements without owning them, so the package must stay unchanged in memory while they
 * are in use.
 */
#include "lbr/pad_outlines.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/json_pad.h"
#include "lbr/pin_pads.h"

namespace lbr {

namespace {

// Chords of 11.25 degrees stand for the arc, so an outline runs inside the true one by at most
// half a percent of the radius.
constexpr int kStepsOfACorner = 8;
constexpr double kFarMm = 1;

/// What an unturned pad at the origin covers: a rectangle with cut or round corners.
struct Land {
  double half_width = 0, half_height = 0;
  double corner = 0;  // its radius
  int steps = kStepsOfACorner;
  double middle = 0;  // x of its middle: the hole of an offset pad lies off it
};

Land land_of(const LbrElement& pad) {
  if (pad.tag == "smd") {
    const double width = lbr_attr_f64(pad.attributes, "dx"), height = lbr_attr_f64(pad.attributes, "dy");
    const double roundness = std::clamp(lbr_attr_f64(pad.attributes, "roundness"), 0.0, 100.0);
    // The roundness is a percentage of half the shorter side: 1 by 0.5 mm with 50 gives a radius
    // of 0.125 mm, and with 100 the short ends are half circles.
    return {width / 2, height / 2, std::min(width, height) / 2 * roundness / 100};
  }
  const LbrThroughLand through = lbr_read_through_land(pad);
  const double radius = through.diameter / 2;
  Land land{through.width() / 2, radius, radius};
  // The hole stays at the origin: with a diameter of 1 mm the copper reaches from -0.5 to 1.5 mm.
  if (through.shape == "offset") land.middle = radius;
  if (through.shape == "square") land.corner = 0;
  if (through.shape == "octagon") {
    // This cut makes all eight sides equal: with a radius of 1 mm each is 0.828 mm long.
    land.corner = radius * (2 - std::sqrt(2.0));  // cut straight, from side to side
    land.steps = 1;
  }
  return land;
}

/// The distance of the boxes along the axis on which they are farther apart.
double box_gap(const LbrBox& a, const LbrBox& b) {
  // Negative when the boxes overlap on both axes.
  return std::max({a.low().x - b.high().x, b.low().x - a.high().x, a.low().y - b.high().y, b.low().y - a.high().y});
}

/// How far `other` lies beyond the side of `outline` from which it is farthest.
double beyond_sides(const std::vector<LbrPoint>& outline, const std::vector<LbrPoint>& other) {
  double farthest = -std::numeric_limits<double>::infinity();
  for (std::size_t i = 0; i < outline.size(); ++i) {
    const LbrPoint from = outline[i], to = outline[(i + 1) % outline.size()];
    const double length = std::hypot(to.x - from.x, to.y - from.y);
    // Where round corners meet without a straight part between them, two points coincide and give
    // no direction.
    if (length < 1e-9) continue;
    const auto outside = [&](LbrPoint p) {
      // Positive on the outer side, because the points run counterclockwise.
      return ((p.x - from.x) * (to.y - from.y) - (p.y - from.y) * (to.x - from.x)) / length;
    };
    double nearest = outside(other.front());
    for (const LbrPoint p : other) nearest = std::min(nearest, outside(p));
    farthest = std::max(farthest, nearest);
  }
  return farthest;
}

std::string_view without_leading(std::string_view text, char c) {
  return text.substr(std::min(text.find_first_not_of(c), text.size()));
}

}  // namespace

double lbr_read_turn(const LbrElement& element) {
  const std::string& rot = lbr_attr_text(element.attributes, "rot");
  // "SMR90" gives 90, and so does "R90"; that a pad is mirrored isn't told. Without a readable
  // number the turn is 0.
  return parse_float(without_leading(without_leading(without_leading(rot, 'S'), 'M'), 'R')).value_or(0);
}

LbrPadOutline::LbrPadOutline(const LbrElement& of) : pad(&of) {
  const Land land = land_of(of);
  const double turn = lbr_read_turn(of) * kRadiansPerDegree, cosine = std::cos(turn), sine = std::sin(turn);
  const double x = lbr_attr_f64(of.attributes, "x"), y = lbr_attr_f64(of.attributes, "y");
  const std::pair<int, int> corners[] = {{1, 1}, {-1, 1}, {-1, -1}, {1, -1}};
  for (int quarter = 0; quarter < 4; ++quarter) {
    const double center_x = land.middle + corners[quarter].first * (land.half_width - land.corner);
    const double center_y = corners[quarter].second * (land.half_height - land.corner);
    // Both ends of the arc are included: a round corner gives 9 points, a cut one 2 and a sharp
    // one a single point.
    for (int step = 0; step <= (land.corner > 0 ? land.steps : 0); ++step) {
      const double angle = 90 * (quarter + static_cast<double>(step) / land.steps) * kRadiansPerDegree;
      const double along = center_x + land.corner * std::cos(angle), across = center_y + land.corner * std::sin(angle);
      // Turns around the pad's own origin, which for an offset pad is its hole, and then moves it.
      points.push_back({x + cosine * along - sine * across, y + sine * along + cosine * across});
      box.add(points.back());
    }
  }
}

// A point on the edge counts as covered.
bool LbrPadOutline::covers(LbrPoint point) const { return beyond_sides(points, {point}) <= 0; }

double lbr_gap(const LbrPadOutline& a, const LbrPadOutline& b) {
  // Neither measure exceeds the true distance, but corner to corner both fall short: squares that
  // are 0.3 mm apart on each axis give 0.3, not 0.42.
  const double gap = box_gap(a.box, b.box);
  if (gap > kFarMm) return gap;  // most pairs are far apart
  // 0.7 - 0.5 is a little below 0.2 otherwise, and many footprints keep exactly that distance. Never -0.
  return round_to(std::max({gap, beyond_sides(a.points, b.points), beyond_sides(b.points, a.points)}), 6) + 0.0;
}

bool lbr_share_a_side(const LbrElement& a, const LbrElement& b) {
  // A `pad` goes through the board and so meets the copper of both sides.
  return a.tag == "pad" || b.tag == "pad" ||
         lbr_attr_text(a.attributes, "layer") == lbr_attr_text(b.attributes, "layer");
}

std::vector<LbrPadOutline> lbr_pad_outlines(const LbrElement& package) {
  std::vector<LbrPadOutline> outlines;
  for (const LbrElement& child : package.children)
    if (lbr_is_pad_tag(child.tag)) outlines.emplace_back(child);
  return outlines;
}

std::vector<LbrPadPair> lbr_touching_pads(const LbrElement& package) {
  const std::vector<LbrPadOutline> outlines = lbr_pad_outlines(package);
  std::vector<LbrPadPair> touching;
  for (auto a = outlines.begin(); a != outlines.end(); ++a)
    for (auto b = a + 1; b != outlines.end(); ++b)
      if (lbr_share_a_side(*a->pad, *b->pad) && lbr_gap(*a, *b) <= 0) touching.emplace_back(a->pad, b->pad);
  return touching;
}

bool lbr_have_one_number(const LbrPadPair& pads) {
  return lbr_pad_base(lbr_name(*pads.first)) == lbr_pad_base(lbr_name(*pads.second));
}

std::vector<std::string> lbr_touching_warnings(const LbrElement& package, const std::vector<LbrPadPair>& known) {
  std::vector<std::string> warnings;
  // Known pairs are recognized by the addresses of their pads, so they must come from this same
  // package, in document order.
  for (const LbrPadPair& pair : lbr_touching_pads(package))
    if (!lbr_have_one_number(pair) && std::ranges::find(known, pair) == known.end())
      warnings.push_back(fill(
          "pads {} and {} of {} touch each other, which joins their nets. Pads of one pin have one number, such as "
          "9 and 9@2",
          {lbr_name(*pair.first), lbr_name(*pair.second), lbr_name(package)}));
  return warnings;
}

bool lbr_is_same_pattern(const LbrElement& package, const LbrElement& old) {
  const std::vector<LbrPadOutline> pads = lbr_pad_outlines(package);
  // Each old pad needs a new one with its number, on its side, that overlaps it; touching at the
  // edge isn't enough. Additional new pads don't matter, and an old footprint without pads matches
  // any other.
  return std::ranges::all_of(lbr_pad_outlines(old), [&](const LbrPadOutline& was) {
    return std::ranges::any_of(pads, [&](const LbrPadOutline& is) {
      return lbr_have_one_number({is.pad, was.pad}) && lbr_share_a_side(*is.pad, *was.pad) && lbr_gap(is, was) < 0;
    });
  });
}

}  // namespace lbr
