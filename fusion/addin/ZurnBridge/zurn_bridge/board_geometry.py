"""Plane geometry of EAGLE boards: millimetres, and degrees counter-clockwise.

For the add-in and for the modules that are sent to it, which bring this file along.
"""

import math
from dataclasses import dataclass

from .eagle_form import number


def rounded(value):
    """Six decimals, and never -0.0."""
    return round(value, 6) + 0.0


def rounded_point(point):
    return [rounded(point[0]), rounded(point[1])]


def degrees_within_turn(degrees):
    return rounded(degrees % 360) % 360


def turned(point, degrees):
    c, s = math.cos(math.radians(degrees)), math.sin(math.radians(degrees))
    return (point[0] * c - point[1] * s, point[0] * s + point[1] * c)


@dataclass(frozen=True)
class Placement:
    """Where something stands: first turned, then mirrored in x, then moved."""

    x: float = 0.0
    y: float = 0.0
    degrees: float = 0.0
    mirrored: bool = False

    @classmethod
    def of(cls, element):
        """Reads `x`, `y` and a rotation such as R90, MR180 or SR0."""
        rot = element.get("rot", "R0")
        letters = rot.rstrip("0123456789.+-")
        try:
            degrees = float(rot[len(letters):])
        except ValueError:
            degrees = 0.0
        return cls(number(element, "x"), number(element, "y"), degrees, "M" in letters)

    def point(self, point):
        x, y = turned(point, self.degrees)
        return (self.x + (-x if self.mirrored else x), self.y + y)

    @property
    def turn(self):
        """The angle at which a pad lies on the board: a mirrored one turns the other way."""
        return -self.degrees if self.mirrored else self.degrees

    @property
    def rot(self):
        """As EAGLE writes it: R90, or MR180."""
        side = "M" if self.mirrored else ""
        return f"{side}R{self.degrees % 360:g}"

    def placed(self, inner):
        """A placement inside of this one, seen from outside."""
        x, y = self.point((inner.x, inner.y))
        degrees = inner.degrees + (-self.degrees if inner.mirrored else self.degrees)
        return Placement(x, y, degrees, self.mirrored != inner.mirrored)


_ALIGNED = {"left": 0.0, "bottom": 0.0, "right": 1.0, "top": 1.0}


def anchor_in_text(text):
    """Where in its box a text's anchor is: from (0, 0), at the lower left, to (1, 1)."""
    up, _, across = text.get("align", "bottom-left").partition("-")  # "center" alone stands for both
    return _ALIGNED.get(across, 0.5), _ALIGNED.get(up, 0.5)


def line_pitch(text, size):
    """From one line of a text to the next; all its lines together are aligned at its anchor."""
    return size * (1 + number(text, "distance", 50) / 100)


@dataclass(frozen=True)
class Arc:
    """Runs counter-clockwise from `start_angle` to `end_angle`."""

    center: tuple
    radius: float
    start_angle: float
    end_angle: float

    @classmethod
    def between(cls, start, end, curve):
        """The arc from `start` to `end` that turns by `curve` degrees, to the left when positive."""
        chord = math.dist(start, end)
        half = math.radians(abs(curve)) / 2
        radius = chord / (2 * math.sin(half))
        # From the middle of the chord to the centre, along the chord's left normal.
        offset = math.copysign(radius * math.cos(half), curve) / chord
        center = (
            (start[0] + end[0]) / 2 - (end[1] - start[1]) * offset,
            (start[1] + end[1]) / 2 + (end[0] - start[0]) * offset,
        )
        if curve < 0:
            start, end = end, start
        return cls(center, radius, _angle(center, start), _angle(center, end))

    def sampled(self):
        """Points every two degrees or closer, both ends included."""
        sweep = (self.end_angle - self.start_angle) % 360 or 360.0
        steps = max(4, math.ceil(sweep / 2))
        angles = [math.radians(self.start_angle + i * sweep / steps) for i in range(steps + 1)]
        x, y = self.center
        return [(x + self.radius * math.cos(a), y + self.radius * math.sin(a)) for a in angles]


def _angle(center, point):
    return degrees_within_turn(math.degrees(math.atan2(point[1] - center[1], point[0] - center[0])))


def arc_or_none(start, end, curve):
    """None for a straight line, and for a curve without length."""
    if not 0 < abs(curve) < 360 or math.dist(start, end) < 1e-9:
        return None
    return Arc.between(start, end, curve)


def fill_line(pieces, length, tolerance):
    """Whether the pieces, which are (from, to) along a line of that length, lie all along it."""
    reached = 0.0
    for start, end in sorted(pieces):
        if start > reached + tolerance:
            break
        reached = max(reached, end)
    return reached >= length - tolerance


def grown(box, by):
    """A box such as `bounds` gives, larger on all sides."""
    return [box[0] - by, box[1] - by, box[2] + by, box[3] + by]


def bounds(points):
    """The box round them: [x0, y0, x1, y1]."""
    xs, ys = [p[0] for p in points], [p[1] for p in points]
    return [min(xs), min(ys), max(xs), max(ys)]


def area(ring):
    """Positive when the ring runs counter-clockwise."""
    return sum(a[0] * b[1] - b[0] * a[1] for a, b in zip(ring, ring[1:] + ring[:1])) / 2


def contains(ring, point):
    return is_inside(zip(ring, ring[1:] + ring[:1]), point)


def is_inside(edges, point):
    """Whether the point is in the area between these edges, which may have holes."""
    x, y = point
    inside = False
    for (x0, y0), (x1, y1) in edges:
        # Each edge that lies to the right of the point leads into the area, or out of it.
        if (y0 > y) != (y1 > y) and x < (y - y0) * (x1 - x0) / (y1 - y0) + x0:
            inside = not inside
    return inside
