"""Computes the copper of pours.

As in Fusion's files, its rings are the copper's true edge: inside the drawn outline, at the rules' distance from other
signals, with the spokes to its own pads. These are guesses: nothing but a spoke is narrower than the pour's line width,
a pad has up to four spokes along its axes, texts keep no copper away, and a hatched pour is filled whole.
"""

import math
from collections import Counter
from typing import NamedTuple

from editor import layers, polygons, regions
from editor.copper import Copper, Grid, board_edges, copper
from editor.design_rules import Clearances, Rules
from editor.geometry import Turn, box_round, boxes_meet, inside, sides, signed_area
from editor.shapes import Area, Label, board_elements, drawn

_THINNEST = 0.01  # mm, for a line width of 0


class _Pour(NamedTuple):
    """`signal` and `kind` are what Clearances.between asks for."""

    signal: str
    element: object
    kind = "pour"

    @property
    def layer(self):
        return int(self.element.get("layer"))

    def mm(self, name):
        return float(self.element.get(name, 0))


def _pours(board):
    signals = board.iterfind("signals/signal")
    return [_Pour(signal.get("name"), element) for signal in signals for element in signal.iterfind(polygons.POUR)]


def clear(board):
    for pour in _pours(board):
        polygons.set_islands(pour.element, None)


def fill(board):
    """The pours of a lower rank number come first, and keep the others away."""
    pours = sorted(_pours(board), key=lambda pour: int(pour.element.get("rank", 1)))
    if pours:
        pouring = _Pouring(board)
        for pour in pours:
            polygons.set_islands(pour.element, pouring.islands(pour))


class _Pouring:
    def __init__(self, board):
        self._rules, self._clearances = Rules(board), Clearances(board)
        edges = board_edges(board)
        self._items = [*copper(board), *edges, *_kept_free(board)]
        self._board = _enclosed(edges)
        self._done = []  # (pour, its rings, their region)

    def islands(self, pour):
        """As if a pen of the line width drew it: [outer ring, hole, hole ...] for each island."""
        outline = polygons.ring(pour.element)
        if len(outline) < 3:
            return []
        pen = max(pour.mm("width"), _THINNEST) / 2
        reach = max(self._clearances.widest, self._rules.mm("mdCopperDimension"), pour.mm("isolate")) + pen
        box = box_round(outline, reach)
        there = [item for item in self._items if pour.layer in item.layers and boxes_meet(item.box, box)]
        own = [item for item in there if item.signal == pour.signal]
        others = [item for item in there if item.signal != pour.signal]
        before = [done for done in self._done if _keeps_away(done[0], pour)]
        relieved = [item for item in own if self._has_thermals(pour, item)]
        relief = self._rules.mm("slThermalIsolate") + pen

        # Where the middle of the pen may go.
        taken = [regions.around(side, pen) for side in sides(outline)]
        taken += [regions.around(item.points, item.radius + self._gap(pour, item) + pen) for item in others]
        taken += [regions.around(item.points, item.radius + relief) for item in relieved]
        for other, rings, _ in before:
            taken += [regions.grown(ring, self._gap(pour, other) + pen, True) for ring in rings]
        whole = outline if signed_area(outline) > 0 else outline[::-1]
        middle = regions.combined([whole, *(ring[::-1] for ring in taken)])

        # What the pen covers from there, and the spokes that reach it.
        covered = [regions.grown(ring, pen, False) for ring in middle]
        allowed, grid = regions.Region(middle), Grid(others, reach)
        pad_of = {spoke: pad for pad in relieved for spoke in self._clear_spokes(pad, relief, pour, grid, before)}
        covered += [spoke.points for spoke in _arriving_spokes(pad_of, allowed, outline, pen)]
        found = [island for island in regions.islands(regions.combined(covered)) if self._stays(pour, island, own)]
        rings = [ring for island in found for ring in island]
        self._done.append((pour, rings, regions.Region(rings)))
        return found

    def _stays(self, pour, island, own):
        """What hangs on nothing stays only when the pour asks for it, and never beside the board."""
        if pour.element.get("orphans") == "yes" and (self._board is None or self._board.contains(island[0][0])):
            return True
        region = regions.Region(island)
        return any(region.reaches(item.points, item.radius) for item in own)

    def _gap(self, pour, item):
        if item.kind == "free":
            return 0
        if item.kind in ("edge", "hole"):
            return self._rules.mm("mdCopperDimension")
        return max(pour.mm("isolate"), self._clearances.between(pour, item))

    def _has_thermals(self, pour, item):
        kinds = ("pad", "smd", "via") if self._rules.text("slThermalsForVias") == "1" else ("pad", "smd")
        return item.kind in kinds and "no" not in (pour.element.get("thermals"), item.element.get("thermals"))

    def _clear_spokes(self, pad, relief, pour, grid, before):
        """Where a spoke has no room, a narrower one may. A guess: finished boards have pads that need it here."""
        widths = [pour.mm("thermalwidth") / part for part in (1, 2, 4)]
        for choices in zip(*(_spokes(pad, relief, pour, width) for width in widths)):
            widest = next((spoke for spoke in choices if self._is_clear(pour, spoke, grid, before)), None)
            if widest:
                yield widest

    def _is_clear(self, pour, spoke, grid, before):
        return all(spoke.gap(item) >= self._gap(pour, item) for item in grid.near(spoke)) and not any(
            region.reaches(spoke.points, spoke.radius + self._gap(pour, other)) for other, _, region in before
        )


def _keeps_away(done, pour):
    """Whether a pour that has its copper already takes room from another one."""
    return done.layer == pour.layer and done.signal != pour.signal


def _arriving_spokes(pad_of, allowed, outline, pen):
    """Of {spoke: its pad} those that end in the pour, or in a spoke of another pad.

    Between pads that are close together nothing is poured, and their spokes meet.
    """
    grid = Grid(pad_of, 0)
    for spoke, pad in pad_of.items():
        tip = spoke.points[1:3]
        if not all(inside(outline, corner) for corner in tip):
            continue
        others = (other for other in grid.near(spoke) if pad_of[other] is not pad)
        if allowed.reaches(tip, 0.95 * pen) or any(spoke.gap(other) <= 0 for other in others):
            yield spoke


def _enclosed(edges):
    """None when they don't close."""
    ends = Counter((round(x, 3), round(y, 3)) for edge in edges for x, y in edge.points)
    closed = ends and all(count % 2 == 0 for count in ends.values())
    return regions.Region([edge.points for edge in edges]) if closed else None


def _kept_free(board):
    """Cutouts, and what is drawn on the layers that restrict the top and the bottom."""
    restricted = {41: layers.TOP, 42: layers.bottom(board)}
    for element, frame in board_elements(board):
        layer = frame.layer(element)
        if element.tag == polygons.CUTOUT or layer in restricted:
            on = frozenset([restricted.get(layer, layer)])
            yield from (Copper("free", None, one, on) for one in drawn(element, frame) if not isinstance(one, Label))


def _spokes(pad, relief, pour, width):
    """Bars from the pad's middle to just beyond the gap round it; their second and third corners are at the tip."""
    x, y = pad.middle
    half = max(width, _THINNEST) / 2
    start, end = max(sides(pad.points), key=lambda side: math.dist(*side))
    along = math.degrees(math.atan2(end[1] - start[1], end[0] - start[0]))
    for turn in (Turn(along + angle) for angle in (0, 90, 180, 270)):
        dx, dy = turn.apply(1, 0)
        size = max((px - x) * dx + (py - y) * dy for px, py in pad.points) + pad.radius + relief
        corners = [turn.apply(*corner) for corner in ((0, -half), (size, -half), (size, half), (0, half))]
        bar = Area([(x + dx, y + dy) for dx, dy in corners], 0, pour.layer)
        yield Copper("wire", pour.signal, bar, frozenset([pour.layer]))
