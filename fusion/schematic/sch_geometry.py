"""Points and lines of a sheet: millimetres, y up."""

import math

NEAR = 1e-3  # points this close are one
MIL = 0.0254  # mm


def at(element, x="x", y="y"):
    return float(element.get(x)), float(element.get(y))


def ends(wire):
    return at(wire, "x1", "y1"), at(wire, "x2", "y2")


def same(a, b, tolerance=NEAR):
    return math.dist(a, b) <= tolerance


def shifted(point, by, times=1):
    return point[0] + by[0] * times, point[1] + by[1] * times


def middle(a, b):
    return (a[0] + b[0]) / 2, (a[1] + b[1]) / 2


def rounded(point, digits=4):
    """Never -0.0, which reads as another number than 0.0."""
    return [round(value, digits) + 0.0 for value in point]


def nearest_on_line(point, start, end):
    dx, dy = end[0] - start[0], end[1] - start[1]
    squared = dx * dx + dy * dy
    along = ((point[0] - start[0]) * dx + (point[1] - start[1]) * dy) / squared if squared else 0.0
    along = min(max(along, 0.0), 1.0)
    return start[0] + along * dx, start[1] + along * dy


def distance_to_line(point, start, end):
    return math.dist(point, nearest_on_line(point, start, end))
