"""A plain autorouter: connects what the design rules leave room for, net by net, on the two outer layers."""

import heapq
import math
from collections import defaultdict

from editor import layers, polygons
from editor.copper import Copper, board_edges, connected_groups, copper, spot
from editor.design_rules import Rules
from editor.shapes import Disc, Line

_MOST_CELLS = 60_000  # of one layer
_SMALLEST_CELL = 0.2  # mm
_VIA_COST = 12  # a via costs as much as so many cells of track


def route(board, names):
    """Routes the signals of these names, all when there are none.

    Answers (signal, [(layer, points)], [via]) for each new connection, and how many connections found no way.
    """
    field = _Field(board)
    routes, failed = [], 0
    for signal in _signals_to_route(board, names):
        name = signal.get("name")
        groups = connected_groups([item for item in field.items if item.signal == name])
        while len(groups) > 1:
            start = groups.pop(0)
            found = field.connect(name, start, groups)
            if found is None:
                failed += 1
                continue
            reached, tracks, vias = found
            routes.append((signal, tracks, vias))
            groups[reached] = start + groups[reached] + field.add(name, tracks, vias)
    return routes, failed


def _signals_to_route(board, names):
    """Without names all but those with a pour, which RATSNEST connects."""
    signals = board.findall("signals/signal")
    if names:
        return [signal for signal in signals if signal.get("name") in names]
    return [signal for signal in signals if signal.find(polygons.POUR) is None]


class _Field:
    """The board as a grid of cells, with the signals that each cell is too near to."""

    def __init__(self, board):
        rules = Rules(board)
        self._layers = {layers.TOP, layers.bottom(board)}
        self.items = copper(board)
        self.width = rules.mm("msWidth")
        self.drill = rules.mm("msDrill")
        self.via = rules.copper_round_hole("Via", self.drill, False)
        self._gap = max(rules.mm(name) for name in ("mdWireWire", "mdWirePad", "mdWireVia"))
        edge = rules.mm("mdCopperDimension") + self.width
        outline = board_edges(board)
        corners = [end for line in outline for end in line.points]
        xs, ys = zip(*(corners or [item.middle for item in self.items]))
        self._low = min(xs) + edge, min(ys) + edge
        size = max(max(xs) - edge - self._low[0], 0), max(max(ys) - edge - self._low[1], 0)
        self._cell = max(_SMALLEST_CELL, math.sqrt(size[0] * size[1] / _MOST_CELLS))
        self._count = int(size[0] / self._cell) + 1, int(size[1] / self._cell) + 1
        # For a track and for a via: {(layer, column, row): signals}
        self._near = [defaultdict(set), defaultdict(set)]
        for item in self.items:
            self._mark(item, self._gap)
        for line in outline:
            self._mark(line, rules.mm("mdCopperDimension"))

    def _mark(self, item, gap):
        for near, half in zip(self._near, (self.width / 2, self.via / 2)):
            # A track also cuts the corner between two cells that are both far enough away.
            reach = math.hypot(item.radius + gap + half, self._cell / math.sqrt(2))
            for column, row in self._cells_round(item, reach):
                if spot(self._middle(column, row)).gap(item) + item.radius < reach:
                    for layer in item.layers & self._layers:
                        near[layer, column, row].add(item.signal)

    def _cells_round(self, item, reach):
        xs, ys = zip(*item.points)
        first = self._cell_at((min(xs) - reach, min(ys) - reach))
        last = self._cell_at((max(xs) + reach, max(ys) + reach))
        for column in range(first[0], last[0] + 1):
            yield from ((column, row) for row in range(first[1], last[1] + 1))

    def _middle(self, column, row):
        return self._low[0] + column * self._cell, self._low[1] + row * self._cell

    def _cell_at(self, point):
        """The nearest one on the board."""
        places = (round((value - low) / self._cell) for value, low in zip(point, self._low))
        return tuple(min(max(place, 0), count - 1) for place, count in zip(places, self._count))

    def _free(self, signal, place, via=False):
        return not self._near[via].get(place, set()) - {signal}

    def connect(self, signal, start, groups):
        """The cheapest way from one group to any other: (which, tracks, vias), or None."""
        goals = {}
        for number, group in enumerate(groups):
            for item in group:
                for place in self._places(signal, item):
                    goals.setdefault(place, (number, item.middle))
        costs, before = {}, {}  # by cell: what it costs to get there, and from which cell
        starts = {}  # {a cell at the group: the middle of the copper there}
        waiting = []
        for item in start:
            for place in self._places(signal, item):
                costs[place], starts[place] = 0, item.middle
                waiting.append((0, place))
        heapq.heapify(waiting)
        while waiting:
            cost, place = heapq.heappop(waiting)
            if place in goals:
                number, end = goals[place]
                return (number, *self._trace(place, before, starts, end))
            if cost > costs[place]:
                continue
            for step, price in self._steps(signal, place):
                if cost + price < costs.get(step, math.inf):
                    costs[step], before[step] = cost + price, place
                    heapq.heappush(waiting, (cost + price, step))
        return None

    def _places(self, signal, item):
        """The cells from which a track can start at this piece of copper."""
        places = [(layer, *self._cell_at(item.middle)) for layer in item.layers if layer in self._layers]
        near = [place for place in places if math.dist(self._middle(*place[1:]), item.middle) < self._cell]
        return [place for place in near if self._free(signal, place)]

    def _steps(self, signal, place):
        layer, column, row = place
        for dx, dy in ((1, 0), (-1, 0), (0, 1), (0, -1), (1, 1), (1, -1), (-1, 1), (-1, -1)):
            step = layer, column + dx, row + dy
            inside = 0 <= step[1] < self._count[0] and 0 <= step[2] < self._count[1]
            if inside and self._free(signal, step):
                yield step, math.hypot(dx, dy)
        other = sum(self._layers) - layer, column, row
        if self._free(signal, place, via=True) and self._free(signal, other, via=True):
            yield other, _VIA_COST

    def _trace(self, place, before, starts, end):
        """The way back as tracks from corner to corner, with a via wherever the layer changes."""
        tracks, vias, points = [], [], [end]
        while place:
            layer, column, row = place
            points.append(self._middle(column, row))
            previous = before.get(place)
            if previous is None:
                points.append(starts[place])
                tracks.append((layer, _corners(points)))
            elif previous[0] != layer:
                tracks.append((layer, _corners(points)))
                vias.append(points[-1])
                points = points[-1:]
            place = previous
        return [track for track in tracks if len(track[1]) > 1], vias

    def add(self, signal, tracks, vias):
        """The new copper keeps later tracks away."""
        new = [
            Copper("wire", signal, Line(start, end, self.width, layer), frozenset([layer]))
            for layer, points in tracks
            for start, end in zip(points, points[1:])
        ]
        new += [Copper("via", signal, Disc(point, self.via / 2, layers.VIAS), layers.COPPER) for point in vias]
        for item in new:
            self._mark(item, self._gap)
        return new


def _corners(points):
    """Without the points in the middle of a straight line."""
    kept = []
    for point in points:
        if kept and math.dist(kept[-1], point) < 1e-6:
            continue
        if len(kept) > 1 and _straight(kept[-2], kept[-1], point):
            kept.pop()
        kept.append(point)
    return kept


def _straight(a, b, c):
    return abs((b[0] - a[0]) * (c[1] - b[1]) - (b[1] - a[1]) * (c[0] - b[0])) < 1e-9
