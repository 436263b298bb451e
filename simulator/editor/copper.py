"""All copper of a board as shapes, with the signal that it belongs to."""

import math
from typing import NamedTuple

from editor.geometry import distance_to_line
from editor.shapes import Disc, Frame, Line, drawn, placed_packages

ALL_LAYERS = frozenset(range(1, 17))


class Copper(NamedTuple):
    """A track, a via, a pad or a hole; what belongs to no signal has None there."""

    signal: str
    shape: object
    layers: frozenset
    name: str  # of a pad, such as R1.2; empty for the others

    @property
    def ends(self):
        return (self.shape.centre,) * 2 if isinstance(self.shape, Disc) else (self.shape.start, self.shape.end)

    @property
    def radius(self):
        return self.shape.radius if isinstance(self.shape, Disc) else self.shape.width / 2

    @property
    def middle(self):
        start, end = self.ends
        return (start[0] + end[0]) / 2, (start[1] + end[1]) / 2

    def gap(self, other):
        """The free space between the two; negative where they overlap."""
        return _between(self.ends, other.ends) - self.radius - other.radius


def copper(board):
    """Without the computed copper of pours."""
    signals = {
        (ref.get("element"), ref.get("pad")): signal.get("name")
        for signal in board.iterfind("signals/signal")
        for ref in signal.iterfind("contactref")
    }
    found = []
    for element, package, frame in placed_packages(board):
        for item in package:
            pad = f"{element.get('name')}.{item.get('name')}" if item.tag in ("pad", "smd") else ""
            signal = signals.get((element.get("name"), item.get("name"))) if pad else None
            found += [Copper(signal, shape, layers, pad) for shape, layers in _on_copper(item, frame)]
    for signal in board.iterfind("signals/signal"):
        for item in signal:
            if item.tag in ("wire", "via"):
                found += [Copper(signal.get("name"), shape, layers, "") for shape, layers in _on_copper(item, Frame())]
    for item in board.iterfind("plain/*"):
        found += [Copper(None, shape, layers, "") for shape, layers in _on_copper(item, Frame())]
    return found


def _on_copper(item, frame):
    """(shape, its layers); a hole keeps copper away on all of them."""
    for shape in drawn(item, frame):
        if isinstance(shape, (Line, Disc)):
            layers = ALL_LAYERS if item.tag in ("pad", "via", "hole") else frozenset([shape.layer]) & ALL_LAYERS
            if layers:
                yield shape, layers


def _between(one, other):
    """The distance between two lines, each given by its ends."""
    if _cross(one, other):
        return 0.0
    return min(
        *(distance_to_line(point, *other) for point in one),
        *(distance_to_line(point, *one) for point in other),
    )


def _cross(one, other):
    def side(line, point):
        (x1, y1), (x2, y2) = line
        return (x2 - x1) * (point[1] - y1) - (y2 - y1) * (point[0] - x1)

    return side(one, other[0]) * side(one, other[1]) < 0 and side(other, one[0]) * side(other, one[1]) < 0


class Grid:
    """Finds what is near without looking at everything."""

    _CELL = 2.0  # mm

    def __init__(self, items, reach):
        """`reach` is how far from its own edge an item should still be found."""
        self._cells = {}
        for item in items:
            for cell in self._cover(item, reach):
                self._cells.setdefault(cell, []).append(item)

    def near(self, item):
        """Each once, without the item itself."""
        found = {id(other): other for cell in self._cover(item, 0) for other in self._cells.get(cell, ())}
        found.pop(id(item), None)
        return found.values()

    def _cover(self, item, reach):
        xs, ys = zip(*item.ends)
        margin = item.radius + reach
        for column in range(math.floor((min(xs) - margin) / self._CELL), math.floor((max(xs) + margin) / self._CELL) + 1):
            for row in range(math.floor((min(ys) - margin) / self._CELL), math.floor((max(ys) + margin) / self._CELL) + 1):
                yield column, row
