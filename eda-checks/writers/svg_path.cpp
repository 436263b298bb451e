/*
 * Turns path data into segments with absolute coordinates. PathReader::read takes one command at a
 * time and has read_segment scan its numbers; every resulting segment goes through add(), which
 * moves the pen that relative coordinates count from. Smooth curves depend on the control point of
 * the segment just before, so add() forgets it and the curve helpers set it again afterwards. The
 * segments are moved out at the end, so they can be taken only once.
 */
#include "eda-checks/writers/svg_path.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/base/text.h"
#include "eda-checks/writers/svg_syntax.h"

namespace eda {
namespace {

Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
Point operator*(double by, Point p) { return {by * p.x, by * p.y}; }

// `counter_clockwise` holds the sweep flag and means that the angle grows, which looks clockwise
// where y points down.
struct EllipticalArc {
  double rx, ry, rotation;  // radii and the x axis's turn in degrees
  bool large, counter_clockwise;
};

class PathReader {
 public:
  explicit PathReader(std::string_view text) : scanner_(text) {}

  /// False at the first fault; `problem` then tells it.
  bool read(std::string& problem) {
    scanner_.skip_space();
    char command = 0;
    while (!scanner_.at_end()) {
      const std::size_t at = scanner_.position();
      const char next = scanner_.peek();
      // std::isalpha is undefined for negative values, hence the cast.
      const bool is_command = std::isalpha(static_cast<unsigned char>(next)) != 0;
      if (is_command) {
        command = next;
        scanner_.advance();
        scanner_.skip_space();
      } else if (command == 'M' || command == 'm') {
        command = command == 'M' ? 'L' : 'l';  // further points after a move are lines
      } else if (command == 'Z' || command == 'z') {
        // Z reads no numbers, so repeating it for text without a letter would never get any
        // further. Command 0 makes read_segment fail instead.
        command = 0;
      }
      if (segments_.empty() && command != 'M' && command != 'm') {
        problem = "it doesn't begin with a move";
        return false;
      }
      if (!read_segment(command)) {
        // Counted from 1 and pointing at the start of the failed segment: "M0 0 L5" names
        // character 6, the L.
        problem = "no path command at character " + std::to_string(at + 1);
        return false;
      }
      scanner_.skip_separator();
    }
    return true;
  }

  std::vector<SvgSegment> take_segments() { return std::move(segments_); }

 private:
  // The separator is optional, as a sign also ends a number: "10-5" gives 10 and -5.
  std::optional<double> number() {
    const auto value = scanner_.number();
    scanner_.skip_separator();
    return value;
  }

  // A flag is a single character, so "0110" in an arc reads as flag 0, flag 1 and the number 10.
  std::optional<bool> flag() {
    const auto value = scanner_.flag();
    scanner_.skip_separator();
    return value;
  }

  /// The next point, which a relative command counts from the pen.
  bool point(Point& p, bool relative) {
    const auto x = number(), y = number();
    if (!x || !y) return false;
    p = {*x, *y};
    if (relative) p = p + pen_;
    return true;
  }

  bool read_segment(char command) {
    // In ASCII the small letters come after the capitals.
    const bool relative = command >= 'a';
    Point to, first, second;
    switch (ascii_upper({&command, 1})[0]) {
      case 'M':
        if (!point(to, relative)) return false;
        // Remembered because a later close brings the pen back here.
        start_ = to;
        add({SvgSegment::move, to, {}, {}});
        return true;
      case 'Z': add({SvgSegment::close, start_, {}, {}}); return true;
      case 'L':
        if (!point(to, relative)) return false;
        add({SvgSegment::line, to, {}, {}});
        return true;
      case 'H':
      case 'V': {
        const auto value = number();
        if (!value) return false;
        // Starting from the pen keeps the other coordinate: from (3, 4), `h5` goes to (8, 4) and
        // `V5` to (3, 5).
        to = pen_;
        double& coordinate = command == 'H' || command == 'h' ? to.x : to.y;
        coordinate = relative ? coordinate + *value : *value;
        add({SvgSegment::line, to, {}, {}});
        return true;
      }
      case 'C':
        // All three points count from the same pen position, since the pen moves only in add().
        if (!point(first, relative) || !point(second, relative) || !point(to, relative)) return false;
        add_cubic(first, second, to);
        return true;
      case 'S':
        first = reflected(smooth_cubic_);
        if (!point(second, relative) || !point(to, relative)) return false;
        add_cubic(first, second, to);
        return true;
      case 'Q':
        if (!point(first, relative) || !point(to, relative)) return false;
        add_quadratic(first, to);
        return true;
      case 'T':
        first = reflected(smooth_quadratic_);
        if (!point(to, relative)) return false;
        add_quadratic(first, to);
        return true;
      case 'A': return read_arc(relative);
      default: return false;
    }
  }

  /// The control point of a smooth curve: the last one seen from the other side, if a curve of its kind came before.
  Point reflected(const std::optional<Point>& control) const { return control ? 2 * pen_ - *control : pen_; }

  // Drawing may go on after a close without a new move. A move to the old start is then put in, so
  // that after a close the next segment is a move; path_rings needs that, as it takes a curve's
  // first point from the ring begun by it.
  void add(const SvgSegment& segment) {
    const bool closed = !segments_.empty() && segments_.back().kind == SvgSegment::close;
    if (closed && segment.kind != SvgSegment::move) segments_.push_back({SvgSegment::move, start_, {}, {}});
    segments_.push_back(segment);
    pen_ = segment.to;
    smooth_cubic_.reset();
    smooth_quadratic_.reset();
  }

  void add_cubic(Point first, Point second, Point to) {
    add({SvgSegment::cubic, to, first, second});
    // Set after add(), which clears both control points.
    smooth_cubic_ = second;
  }

  void add_quadratic(Point control, Point to) {
    // The same curve as a cubic has its control points two thirds of the way from each end to the
    // quadratic one. From (0, 0) by (3, 3) to (6, 0) they are (2, 2) and (4, 2).
    add({SvgSegment::cubic, to, pen_ + 2.0 / 3 * (control - pen_), to + 2.0 / 3 * (control - to)});
    smooth_quadratic_ = control;
  }

  bool read_arc(bool relative) {
    const auto rx = number(), ry = number(), rotation = number();
    const auto large = flag(), sweep = flag();
    Point to;
    if (!rx || !ry || !rotation || !large || !sweep || !point(to, relative)) return false;
    add_arc({std::abs(*rx), std::abs(*ry), *rotation, *large, *sweep}, to);
    return true;
  }

  /// As pieces of at most a quarter turn, which cubic curves follow to a few ten-thousandths of the radius.
  void add_arc(EllipticalArc arc, Point to) {
    if (distance(pen_, to) == 0) return;
    // Keeps the divisions by the radii below from dividing by zero.
    if (arc.rx == 0 || arc.ry == 0) return add({SvgSegment::line, to, {}, {}});

    // In coordinates where the ellipse is the unit circle.
    const Point half = turned(0.5 * (pen_ - to), -arc.rotation);
    // Above 1, the ends are further apart than the ellipse is wide in that direction. From (0, 0)
    // to (10, 0) with both radii 2 it is 2.5, and the radii grow to 5.
    const double stretch = std::hypot(half.x / arc.rx, half.y / arc.ry);
    if (stretch > 1) {  // too small to reach both ends
      arc.rx *= stretch;
      arc.ry *= stretch;
    }
    const Point from_middle{half.x / arc.rx, half.y / arc.ry};
    // Rounding could leave a little more than 1, and the square root below would then get a
    // negative number.
    const double reach = std::min(std::hypot(from_middle.x, from_middle.y), 1.0);
    // The center lies square to the chord, and the two flags choose its side. From (1, 0) to (0,
    // 1) with radius 1, a small arc with growing angle has `side` 1 and its center at (-0.5, -0.5)
    // from the middle, which is the origin.
    const double side = (arc.large == arc.counter_clockwise ? -1 : 1) * std::sqrt(1 / (reach * reach) - 1);
    const Point center{side * from_middle.y, -side * from_middle.x};
    const auto angle_of = [&](Point p) { return std::atan2(p.y - center.y, p.x - center.x); };
    const double start = angle_of(from_middle);
    double sweep = angle_of({-from_middle.x, -from_middle.y}) - start;
    // The difference of two atan2 angles may go the wrong way round; a full turn gives it the sign
    // the flag asks for.
    if (arc.counter_clockwise && sweep < 0) sweep += 2 * std::numbers::pi;
    if (!arc.counter_clockwise && sweep > 0) sweep -= 2 * std::numbers::pi;

    // Extreme numbers can end up as NaN or infinity, and converting those to int below would be
    // undefined.
    if (!std::isfinite(sweep)) return add({SvgSegment::line, to, {}, {}});

    // Worked out before the loop, because add() moves the pen.
    const Point middle = 0.5 * (pen_ + to);
    const auto place = [&](Point p) {
      return middle + turned({(p.x + center.x) * arc.rx, (p.y + center.y) * arc.ry}, arc.rotation);
    };
    // The small deduction keeps a quarter turn that rounding made slightly larger from becoming
    // two pieces.
    const int pieces = std::max(1, static_cast<int>(std::ceil(std::abs(sweep) / (std::numbers::pi / 2) - 1e-9)));
    // The length of the control arms on the unit circle, about 0.552 for a quarter turn.
    const double step = sweep / pieces, reach_of_control = 4.0 / 3 * std::tan(step / 4);
    for (int i = 0; i < pieces; ++i) {
      const double a = start + i * step, b = a + step;
      const Point p{std::cos(a), std::sin(a)}, q{std::cos(b), std::sin(b)};
      // The last piece ends exactly at `to`, so rounding doesn't carry over into later relative
      // commands.
      add({SvgSegment::cubic, i + 1 == pieces ? to : place(q),
           place({p.x - reach_of_control * p.y, p.y + reach_of_control * p.x}),
           place({q.x + reach_of_control * q.y, q.y - reach_of_control * q.x})});
    }
  }

  SvgScanner scanner_;
  std::vector<SvgSegment> segments_;
  Point pen_, start_;
  std::optional<Point> smooth_cubic_, smooth_quadratic_;  // the last control point
};

}  // namespace

std::optional<std::vector<SvgSegment>> svg_path_segments(std::string_view text, std::string& problem) {
  PathReader reader(text);
  if (!reader.read(problem)) return std::nullopt;
  return reader.take_segments();
}

}  // namespace eda
