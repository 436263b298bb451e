/*
 * Sorts a part's undrilled pads into balls and exposed pads, then derives pitch, turn, centre,
 * extents and kind from the balls. The order of these steps matters, since the helpers read the
 * layout while it is being filled: in_package needs centre and turn, and distance_to_side needs
 * the extents as well. The finished layout then answers questions about single balls, such as
 * their ring or their way out. A part without a usable pitch is refused, because ball_ring divides
 * by it.
 */
#include "eda-checks/placement/fanout_package.h"

#include <algorithm>

#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/vias_in_pads.h"

namespace eda {
namespace {

constexpr std::size_t kLeastPads = 4;

std::optional<double> median_over(const std::vector<const Pad*>& pads, double (*measure)(const Pad&)) {
  std::vector<double> values;
  for (const Pad* pad : pads) values.push_back(measure(*pad));
  return median_value(std::move(values));
}

double area(const Pad& pad) { return pad.size_x * pad.size_y; }

// Takes the median of each ball's distance to its nearest neighbour, so a few odd gaps do not
// count: pads at 0, 0.5, 1 and 2 mm give 0.5, 0.5, 0.5 and 1, hence 0.5.
double measured_pitch(const std::vector<const Pad*>& balls) {
  std::vector<double> nearest(balls.size(), kFarAway);
  for (std::size_t i = 0; i < balls.size(); ++i) {
    for (std::size_t k = i + 1; k < balls.size(); ++k) {
      const double gap = distance(balls[i]->at, balls[k]->at);
      nearest[i] = min_number(nearest[i], gap);
      nearest[k] = min_number(nearest[k], gap);
    }
  }
  return round_mm(median_value(std::move(nearest)).value_or(0));
}

double distance_to_side(const PackageLayout& layout, Point ball) {
  const Box& extents = layout.extents;
  const Point p = in_package(layout, ball);
  return min_number(min_number(p.x - extents.x0, extents.x1 - p.x), min_number(p.y - extents.y0, extents.y1 - p.y));
}

}  // namespace

PackageLayout read_package_layout(const PlacedPart& part, const std::string& ref, double given_pitch) {
  PackageLayout layout;
  std::vector<const Pad*> surface = part.pads;
  std::erase_if(surface, [](const Pad* pad) { return pad->drill != 0; });
  layout.surface_pads = surface.size();
  if (surface.size() < kLeastPads)
    refuse("not_a_package",
           fill("{} has {} surface pads: fanout is for a BGA or a QFN/QFP", {ref, std::to_string(surface.size())}));
  const double largest_ball = largest_lead_area(surface);
  for (const Pad* pad : surface) (area(*pad) > largest_ball ? layout.exposed : layout.balls).push_back(pad);

  layout.pitch = given_pitch > 0 ? given_pitch : measured_pitch(layout.balls);
  // Written as a negation so that a pitch that is not a number is refused, too.
  if (!(layout.pitch > 0) || !std::isfinite(layout.pitch)) refuse("not_a_package", "no pad pitch");  // on one point
  // Brought into -45 to 45 degrees, since a quarter turn leaves the sides parallel: a board turn
  // of 100 gives -10.
  layout.turn = std::remainder(-board_turn(part, 0), 90);
  for (const Pad* ball : layout.balls) {
    layout.center.x += ball->at.x / static_cast<double>(layout.balls.size());
    layout.center.y += ball->at.y / static_cast<double>(layout.balls.size());
  }
  layout.extents = kNoBox;
  for (const Pad* ball : layout.balls) layout.extents = joined(layout.extents, in_package(layout, ball->at));
  // At a pitch of 0.8 a second ring lies 0.8 inside the extents, which is more than 0.4, while
  // leads in line with the edges lie at about 0.
  layout.is_bga = std::ranges::any_of(
      layout.balls, [&](const Pad* ball) { return distance_to_side(layout, ball->at) > layout.pitch / 2; });
  layout.ball_size = median_over(layout.balls, [](const Pad& pad) { return max_number(pad.size_x, pad.size_y); });
  return layout;
}

Point in_package(const PackageLayout& layout, Point p) {
  return turned({p.x - layout.center.x, p.y - layout.center.y}, -layout.turn);
}

Escape way_out(const PackageLayout& layout, Point ball) {
  const Escape out = escape_side(layout.extents, in_package(layout, ball));
  // A direction, not a place, so it is turned back to the board but not shifted by the centre.
  const Point on_board = turned({out.dx, out.dy}, layout.turn);
  return {on_board.x, on_board.y, out.side};
}

std::int64_t ball_ring(const PackageLayout& layout, Point ball) {
  const double ring = std::round(distance_to_side(layout, ball) / layout.pitch);
  constexpr double kMost = 1e6;  // keeps wild numbers within an integer
  // A NaN would come through the clamp unchanged, and casting it to an integer is undefined.
  return std::isnan(ring) ? 0 : static_cast<std::int64_t>(std::clamp(ring, -kMost, kMost));
}

}  // namespace eda
