"""All copper of a board as shapes, with the signal that it belongs to."""

import itertools
import math
from typing import NamedTuple

from editor.design_rules import copper_round_hole
from editor.geometry import distance_to_line, ends
from editor.shapes import Disc, Frame, Line, drawn, placed_packages

ALL_LAYERS = frozenset(range(1, 17))
_OUTER = frozenset((1, 16))


class Copper(NamedTuple):
    """A track, a via, a pad or a hole; what belongs to no signal has None there."""

    kind: str  # the element's tag: "wire", "via", "pad", "smd", "hole" ...
    signal: str
    shape: object
    layers: frozenset
    part: str = ""  # for what a package brings along
    pad: str = ""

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
            part, pad = element.get("name"), item.get("name") if item.tag in ("pad", "smd") else ""
            found += _on_copper(board, item, frame, signals.get((part, pad)), part, pad)
    for signal in board.iterfind("signals/signal"):
        for item in signal:
            if item.tag in ("wire", "via"):
                found += _on_copper(board, item, Frame(), signal.get("name"))
    for item in board.iterfind("plain/*"):
        found += _on_copper(board, item, Frame(), None)
    return found


def board_edges(board):
    """The lines round the board, as copper of no width and no signal."""
    return [
        Copper("edge", None, Line(*ends(wire), 0, 20), ALL_LAYERS)
        for wire in board.iterfind("plain/wire")
        if wire.get("layer") == "20"
    ]


def _on_copper(board, item, frame, signal, part="", pad=""):
    """A hole keeps copper away on all layers."""
    for shape in drawn(item, frame):
        if item.tag in ("pad", "via"):
            yield from _plated(board, item, shape, signal, part, pad)
        elif isinstance(shape, (Line, Disc)):
            layers = ALL_LAYERS if item.tag == "hole" else frozenset([shape.layer]) & ALL_LAYERS
            if layers:
                yield Copper(item.tag, signal, shape, layers, part, pad)


def _plated(board, item, shape, signal, part, pad):
    """A diameter in the file counts for the outer layers; inside, the rules alone decide."""
    for layers, inner in ((_OUTER, False), (ALL_LAYERS - _OUTER, True)):
        diameter = copper_round_hole(board, item.tag.capitalize(), float(item.get("drill")), inner)
        if not inner:
            diameter = max(diameter, float(item.get("diameter", 0)))
        yield Copper(item.tag, signal, shape._replace(radius=diameter / 2), layers, part, pad)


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
        columns, rows = (self._span(values, item.radius + reach) for values in zip(*item.ends))
        return itertools.product(columns, rows)

    def _span(self, values, margin):
        return range(math.floor((min(values) - margin) / self._CELL), math.floor((max(values) + margin) / self._CELL) + 1)
