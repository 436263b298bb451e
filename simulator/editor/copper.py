"""All copper of a board as shapes, with the signal that it belongs to."""

import math
from collections import defaultdict
from xml.etree.ElementTree import SubElement

from editor import layers, polygons
from editor.design_rules import Rules
from editor.geometry import NEAR, box_round, boxes_meet, cells_under, distance_of_lines, inside, sides
from editor.regions import Region
from editor.shapes import Disc, Frame, Label, drawn, pad_shape, placed_packages, signal_elements


class Copper:
    """A track, a via, a pad, a hole or something drawn: all that is within `radius` of a point, a line or a polygon.

    `kind` is the tag of its `element`. What belongs to no signal has None there; `part` and `pad` are names.
    """

    def __init__(self, kind, signal, shape, layers, element=None, part=""):
        self.kind, self.signal, self.shape, self.layers = kind, signal, shape, layers
        self.element, self.part = element, part
        self.pad = element.get("name") if kind in ("pad", "smd") else ""
        self.points, self.radius = shape.points, shape.radius
        self.box = box_round(self.points, self.radius)

    @property
    def middle(self):
        return tuple(sum(values) / len(self.points) for values in zip(*self.points))

    def gap(self, other):
        """The free space between the two; 0 or less where they overlap."""
        if self._holds(other.points[0]) or other._holds(self.points[0]):
            return -self.radius - other.radius
        between = min(distance_of_lines(one, two) for one in sides(self.points) for two in sides(other.points))
        return between - self.radius - other.radius

    def touches(self, other):
        return bool(self.layers & other.layers) and boxes_meet(self.box, other.box) and self.gap(other) <= 0

    def _holds(self, point):
        return len(self.points) > 2 and boxes_meet(self.box, (*point, *point)) and inside(self.points, point)


def spot(point):
    """To measure from."""
    return Copper("", None, Disc(point, 0, 0), frozenset())


def copper(board):
    """Without the computed copper of pours."""
    signals = {
        (ref.get("element"), ref.get("pad")): signal.get("name")
        for signal in board.iterfind("signals/signal")
        for ref in signal.iterfind("contactref")
    }
    reader = _Reader(board)
    found = []
    for element, package, frame in placed_packages(board):
        part = element.get("name")
        own = [one for item in package for one in reader.read(item, frame, signals.get((part, item.get("name"))), part)]
        _spread_signals(own)
        found += own
    for signal in board.iterfind("signals/signal"):
        found += reader.read_signal(signal)
    return found + [one for item in board.iterfind("plain/*") for one in reader.read(item, Frame(), None)]


def _spread_signals(items):
    """What a package draws in copper is part of the pad that it hangs on."""
    loose = [item for item in items if not item.pad and item.kind != "hole"]
    reached = [item for item in items if item.signal]
    for item in reached:
        for other in loose:
            if other.signal is None and item.touches(other):
                other.signal = item.signal
                reached.append(other)


def board_edges(board):
    """The lines round the board and its slots, as copper of no signal: Fusion's pours keep away from their rims."""
    return [
        Copper("edge", None, line, layers.COPPER)
        for element in board.iterfind(f"plain/*[@layer='{layers.OUTLINE}']")
        for line in drawn(element, Frame())
        if hasattr(line, "width")
    ]


class _Reader:
    def __init__(self, board):
        self._rules = Rules(board)
        self._outer = frozenset((layers.TOP, layers.bottom(board)))
        self._inner = frozenset(layers.stack(board)) - self._outer
        self._part_pads = {
            (part.get("name"), pad.get("name")): pad
            for part in board.iterfind("elements/element")
            for pad in part.iterfind("pad")
        }

    def read_signal(self, signal):
        """Where the rules remove unused rings, a stitch doesn't list that for its vias, as single ones do."""
        stored = set(signal)
        poured = {int(pour.get("layer")) for pour in signal.iterfind(polygons.POUR)}
        unused = self._inner - poured if self._rules.text("removeAnnularRing") == "1" else ()
        for element in signal_elements(signal):
            for layer in () if element in stored else unused:
                SubElement(SubElement(element, "annularRing"), "layer", layer=str(layer), remove="yes")
            yield from self.read(element, Frame(), signal.get("name"))

    def read(self, element, frame, signal, part=""):
        """A hole keeps copper away on all layers."""
        if element.tag in ("pad", "via"):
            placed = self._plated(element, frame, self._part_pads.get((part, element.get("name")), element))
        elif element.tag == "hole":
            placed = [(shape, layers.COPPER) for shape in drawn(element, frame)]
        elif frame.layer(element) in layers.COPPER and element.tag not in (polygons.POUR, polygons.CUTOUT):
            placed = [(one, frozenset([one.layer])) for one in drawn(element, frame) if not isinstance(one, Label)]
        else:
            placed = []
        return [Copper(element.tag, signal, shape, on, element, part) for shape, on in placed if on]

    def _plated(self, element, frame, placed):
        """A diameter and a shape in the file count for the outer layers; inside, the rules alone decide.

        `placed` may name layers on which the ring is removed.
        """
        reached = layers.span(element.get("extent", "1-64"))
        kind, drill = element.tag.capitalize(), float(element.get("drill"))
        outside = max(self._rules.copper_round_hole(kind, drill, False), float(element.get("diameter", 0)))
        bare = {int(layer.get("layer")) for layer in placed.iterfind("annularRing/layer[@remove='yes']")}
        inner = reached & self._inner
        return [
            (pad_shape(element, frame, outside, element.get("shape")), reached & self._outer),
            (pad_shape(element, frame, self._rules.copper_round_hole(kind, drill, True)), inner - bare),
            (pad_shape(element, frame, drill), inner & bare),
        ]


def open_connections(board, items):
    """(signal, from, to) for the fewest lines between pads that would make each signal whole."""
    by_signal = defaultdict(list)
    for item in items:
        by_signal[item.signal].append(item)
    for signal in board.iterfind("signals/signal"):
        groups = connected_groups(by_signal[signal.get("name")], signal.findall(polygons.POUR))
        places = [[item.middle for item in group if item.pad] for group in groups]
        reached = places.pop() if places else []
        while places:
            lines = ((math.dist(a, b), a, b, group) for group in places for b in group for a in reached)
            _, start, end, group = min(lines)
            places.remove(group)
            reached += group
            yield signal, start, end


def connected_groups(items, pours=()):
    """The copper of one signal in groups that hang together, also by the stored copper of these pours.

    Only groups that hold a pad count.
    """
    groups = _Groups()
    grid = Grid(items, 0)
    for item in items:
        for other in grid.near(item):
            # A plated hole has other rings inside than outside.
            one_hole = item.kind in ("pad", "via") and item.element is other.element and item.part == other.part
            if not groups.are_joined(item, other) and (one_hole or item.touches(other)):
                groups.join(item, other)
    _join_by_pours(groups, items, pours)
    found = defaultdict(list)
    for item in items:
        found[groups.leader(item)].append(item)
    return [group for group in found.values() if any(item.pad for item in group)]


def _join_by_pours(groups, items, pours):
    """An island joins what lies on it, and islands of other pours that it overlaps."""
    poured = []
    for pour in pours:
        layer = int(pour.get("layer"))
        for island in polygons.islands(pour):
            region = Region(island)
            for item in items:
                if layer in item.layers and region.reaches(item.points, item.radius + NEAR):
                    groups.join(region, item)
            for other_layer, other_island, other in poured:
                if other_layer == layer and (_overlaps(island, other) or _overlaps(other_island, region)):
                    groups.join(region, other)
            poured.append((layer, island, region))


class _Groups:
    """Of things that hang together, each directly or by way of others. One of each group is its leader."""

    def __init__(self):
        self._above = {}  # {thing: another one of its group}, but for the leaders

    def leader(self, thing):
        while thing in self._above:
            thing = self._above[thing]
        return thing

    def are_joined(self, one, other):
        return self.leader(one) is self.leader(other)

    def join(self, one, other):
        if not self.are_joined(one, other):
            self._above[self.leader(other)] = self.leader(one)


def _overlaps(island, region):
    return any(region.contains(corner) for corner in island[0])


class Grid:
    """Finds what is near without looking at everything."""

    _CELL = 2.0  # mm

    def __init__(self, items, reach):
        """`reach` is how far from its own edge an item should still be found."""
        self._reach = reach
        self._cells = defaultdict(list)
        for item in items:
            for cell in cells_under(item.box, self._CELL):
                self._cells[cell].append(item)

    def near(self, item):
        """Each once, without the item itself."""
        box = box_round(item.points, item.radius + self._reach)
        found = dict.fromkeys(other for cell in cells_under(box, self._CELL) for other in self._cells.get(cell, ()))
        return [other for other in found if other is not item and boxes_meet(box, other.box)]
