"""Points, turns and lines of a drawing, in mm with y up."""

import itertools
import math
import re
from typing import NamedTuple

NEAR = 1e-3  # points this close are the same
UNITS_PER_MM = 320000  # Fusion counts lengths in whole steps of this size

_LEFT_OUT = {"align": "bottom-left", "isolate": "0", "orphans": "no", "pour": "solid", "rank": "1", "thermals": "yes"}
_ROTATION = re.compile(r"([SM]*)R(-?[\d.]+)")


class Turn(NamedTuple):
    """A rotation such as MR90: first the angle, counter-clockwise, then the mirror in x."""

    angle: float = 0.0
    mirrored: bool = False
    spin: bool = False

    @staticmethod
    def read(text):
        match = _ROTATION.fullmatch(text or "R0")
        return Turn(float(match[2]) % 360, "M" in match[1], "S" in match[1]) if match else Turn()

    def __str__(self):
        return ("S" if self.spin else "") + ("M" if self.mirrored else "") + "R" + number(self.angle)

    def apply(self, x, y):
        if self.angle % 90 == 0:
            x, y = {0: (x, y), 90: (-y, x), 180: (-x, -y), 270: (y, -x)}[self.angle % 360]
        else:
            sine, cosine = math.sin(math.radians(self.angle)), math.cos(math.radians(self.angle))
            x, y = x * cosine - y * sine, x * sine + y * cosine
        return (-x if self.mirrored else x), y


def number(value):
    """As EAGLE writes it: no needless zeros."""
    text = f"{value:.6f}".rstrip("0").rstrip(".")
    return "0" if text == "-0" else text


def units(mm):
    return round(mm * UNITS_PER_MM)


def at(element, x="x", y="y"):
    return float(element.get(x)), float(element.get(y))


def put(element, point, x="x", y="y"):
    element.set(x, number(point[0]))
    element.set(y, number(point[1]))


def set_turn(element, turn):
    """EAGLE leaves out what is not turned."""
    if str(turn) == "R0":
        element.attrib.pop("rot", None)
    else:
        element.set("rot", str(turn))


def set_property(element, name, value):
    """EAGLE leaves out what everything has unless it is told otherwise."""
    if _LEFT_OUT.get(name) == value:
        element.attrib.pop(name, None)
    else:
        element.set(name, value)


def set_or_remove(element, name, value):
    """None removes it."""
    element.attrib.pop(name, None)
    if value is not None:
        element.set(name, value)


def ends(wire):
    return at(wire, "x1", "y1"), at(wire, "x2", "y2")


def same(a, b):
    return abs(a[0] - b[0]) <= NEAR and abs(a[1] - b[1]) <= NEAR


def shifted(point, by):
    return point[0] + by[0], point[1] + by[1]


def distance(a, b):
    return math.hypot(a[0] - b[0], a[1] - b[1])


def distance_to_line(point, start, end):
    """To the nearest point of the line between two points."""
    dx, dy = end[0] - start[0], end[1] - start[1]
    squared = dx * dx + dy * dy
    along = ((point[0] - start[0]) * dx + (point[1] - start[1]) * dy) / squared if squared else 0
    along = min(max(along, 0), 1)
    return distance(point, (start[0] + along * dx, start[1] + along * dy))


def on_wire(wire, point):
    return distance_to_line(point, *ends(wire)) <= NEAR


def inside(polygon, point):
    """The edge counts as inside."""
    found = False
    for start, end in zip(polygon, polygon[1:] + polygon[:1]):
        if distance_to_line(point, start, end) <= NEAR:
            return True
        if (start[1] > point[1]) != (end[1] > point[1]):
            if point[0] < (end[0] - start[0]) * (point[1] - start[1]) / (end[1] - start[1]) + start[0]:
                found = not found
    return found


def sides(points):
    """(start, end) of the sides of a polygon; a line or a point is its own only side."""
    return [(points[0], points[-1])] if len(points) < 3 else list(zip(points, [*points[1:], points[0]]))


def signed_area(ring):
    """Positive for a ring that runs counter-clockwise."""
    return sum(a[0] * b[1] - b[0] * a[1] for a, b in sides(ring)) / 2


def box_round(points, margin=0):
    """(x1, y1, x2, y2)"""
    xs, ys = zip(*points)
    return min(xs) - margin, min(ys) - margin, max(xs) + margin, max(ys) + margin


def boxes_meet(one, other):
    return one[0] <= other[2] and other[0] <= one[2] and one[1] <= other[3] and other[1] <= one[3]


def cells_under(box, size):
    """(column, row) of the squares of that size that the box touches."""
    x1, y1, x2, y2 = (math.floor(value / size) for value in box)
    return itertools.product(range(x1, x2 + 1), range(y1, y2 + 1))


def distance_of_lines(one, other):
    """Each is given by its ends."""
    if _side(one, other[0]) * _side(one, other[1]) < 0 and _side(other, one[0]) * _side(other, one[1]) < 0:
        return 0.0
    return min(
        *(distance_to_line(point, *other) for point in one),
        *(distance_to_line(point, *one) for point in other),
    )


def _side(line, point):
    (x1, y1), (x2, y2) = line
    return (x2 - x1) * (point[1] - y1) - (y2 - y1) * (point[0] - x1)


def arc(start, end, curve):
    """Points on the arc that turns by `curve` degrees, counter-clockwise, between the two."""
    if not curve:
        return [start, end]
    half = math.radians(curve) / 2
    middle = (start[0] + end[0]) / 2, (start[1] + end[1]) / 2
    to_centre = 1 / (2 * math.tan(half)) if abs(math.tan(half)) > 1e-9 else 0
    centre = middle[0] - (end[1] - start[1]) * to_centre, middle[1] + (end[0] - start[0]) * to_centre
    steps = max(int(abs(curve) / 5), 2)
    points = []
    for step in range(steps + 1):
        x, y = Turn(curve * step / steps).apply(start[0] - centre[0], start[1] - centre[1])
        points.append((centre[0] + x, centre[1] + y))
    return points


def bent(points, bend):
    """The corners of a line through the points: SET WIRE_BEND says how it goes round a corner.

    0: first across, then up; 4: first up; 2: straight; 1 and 3: with a piece at 45 degrees, at the end or at the start.
    """
    corners = [points[0][:2]]
    for x2, y2, *_ in points[1:]:
        x1, y1 = corners[-1]
        across, up = x2 - x1, y2 - y1
        slant = min(abs(across), abs(up))
        dx, dy = (slant if across > 0 else -slant), (slant if up > 0 else -slant)
        middle = {0: (x2, y1), 1: (x2 - dx, y2 - dy), 2: (x2, y2), 3: (x1 + dx, y1 + dy), 4: (x1, y2)}[bend]
        for corner in (middle, (x2, y2)):
            if not same(corner, corners[-1]):
                corners.append(corner)
    return corners
