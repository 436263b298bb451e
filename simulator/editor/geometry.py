"""Points, turns and lines of a drawing, in mm with y up."""

import math
import re
from typing import NamedTuple

NEAR = 1e-3  # points this close are the same
UNITS_PER_MM = 320000  # Fusion counts lengths in whole steps of this size

_LEFT_OUT = {"align": "bottom-left", "isolate": "0", "orphans": "no", "pour": "solid", "thermals": "yes"}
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


def ends(wire):
    return at(wire, "x1", "y1"), at(wire, "x2", "y2")


def same(a, b):
    return abs(a[0] - b[0]) <= NEAR and abs(a[1] - b[1]) <= NEAR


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
