"""Computes the copper of pours, on a grid of square cells.

Each island becomes a <fill> of its <polygon>, with one <outline> and the <hole>s in it.
"""

import math
from xml.etree.ElementTree import SubElement

from editor.copper import board_edges, copper
from editor.design_rules import rule
from editor.geometry import at, inside, put

_MOST_CELLS = 60_000  # for one pour; a large one gets larger cells
_SMALLEST_CELL = 0.1  # mm


def clear(board):
    for polygon in board.iterfind("signals/signal/polygon"):
        for fill in polygon.findall("fill"):
            polygon.remove(fill)


def fill(board):
    """The pours of a lower rank number come first, and keep the others away."""
    clear(board)
    items, edges = copper(board), board_edges(board)
    pours = [(signal, polygon) for signal in board.iterfind("signals/signal") for polygon in signal.iterfind("polygon")]
    pours.sort(key=lambda pour: int(pour[1].get("rank", 0)))
    done = []  # (signal's name, layer, what covers a point) of the pours before
    for signal, polygon in pours:
        if polygon.get("pour") == "cutout":
            continue
        layer = int(polygon.get("layer"))
        area = _Area([at(vertex) for vertex in polygon.iterfind("vertex")])
        gap = max(float(polygon.get("isolate", 0)), rule(board, "mdWireWire"))
        for item in items:
            if item.signal != signal.get("name") and layer in item.layers:
                area.take_away(item, gap)
        for line in edges:
            area.take_away(line, rule(board, "mdCopperDimension"))
        for other in pours:
            if other[1].get("pour") == "cutout" and other[1].get("layer") == polygon.get("layer"):
                area.take_polygon([at(vertex) for vertex in other[1].iterfind("vertex")])
        for name, other_layer, other_area in done:
            if name != signal.get("name") and other_layer == layer:
                area.take_area(other_area, gap)
        own = [item for item in items if item.signal == signal.get("name") and layer in item.layers]
        contacts = [item.middle for item in own if item.kind != "wire"]
        islands = list(area.islands())
        if polygon.get("orphans") != "yes":
            islands = [island for island in islands if area.touches(island, contacts)]
        area.keep(islands)
        for island in islands:
            _write(polygon, area.loops(island))
        done.append((signal.get("name"), layer, area))


def _write(polygon, loops):
    """The longest loop goes round the island, the others round its holes."""
    loops.sort(key=lambda loop: -abs(_size(loop)))
    fill = SubElement(polygon, "fill")
    for number, loop in enumerate(loops):
        ring = SubElement(fill, "hole" if number else "outline")
        for corner in loop:
            put(SubElement(ring, "vertex"), corner)


def _size(loop):
    return sum(a[0] * b[1] - b[0] * a[1] for a, b in zip(loop, loop[1:] + loop[:1])) / 2


class _Area:
    """The cells inside a polygon, as (column, row)."""

    def __init__(self, corners):
        xs, ys = zip(*corners)
        self.left, self.low = min(xs), min(ys)
        size = (max(xs) - self.left) * (max(ys) - self.low)
        self.cell = max(_SMALLEST_CELL, math.sqrt(size / _MOST_CELLS))
        self.cells = set()
        for row in range(math.ceil((max(ys) - self.low) / self.cell)):
            for start, end in _crossings(corners, self._middle(0, row)[1]):
                first = math.ceil((start - self.left) / self.cell - 0.5)
                last = math.floor((end - self.left) / self.cell - 0.5)
                self.cells.update((column, row) for column in range(first, last + 1))

    def _middle(self, column, row):
        return self.left + (column + 0.5) * self.cell, self.low + (row + 0.5) * self.cell

    def _cell_at(self, point):
        return math.floor((point[0] - self.left) / self.cell), math.floor((point[1] - self.low) / self.cell)

    def take_away(self, item, gap):
        """All cells that come too near to a piece of copper."""
        reach = item.radius + gap
        (x1, y1), (x2, y2) = item.ends
        size = math.dist(*item.ends)
        ux, uy = ((x2 - x1) / size, (y2 - y1) / size) if size else (0, 0)
        first = self._cell_at((min(x1, x2) - reach, min(y1, y2) - reach))
        last = self._cell_at((max(x1, x2) + reach, max(y1, y2) + reach))
        for row in range(first[1], last[1] + 1):
            for column in range(first[0], last[0] + 1):
                x, y = self._middle(column, row)
                along = min(max((x - x1) * ux + (y - y1) * uy, 0), size)
                if math.hypot(x - x1 - along * ux, y - y1 - along * uy) < reach:
                    self.cells.discard((column, row))

    def take_polygon(self, corners):
        self.cells = {cell for cell in self.cells if not inside(corners, self._middle(*cell))}

    def take_area(self, other, gap):
        """What another pour covers, and the gap round it."""
        steps = math.ceil(gap / self.cell)
        for column, row in other.cells:
            near = self._cell_at(other._middle(column, row))
            for dx in range(-steps, steps + 1):
                for dy in range(-steps, steps + 1):
                    self.cells.discard((near[0] + dx, near[1] + dy))

    def islands(self):
        """Groups of cells that hang together by their sides."""
        left = set(self.cells)
        while left:
            waiting = [left.pop()]
            island = set(waiting)
            while waiting:
                column, row = waiting.pop()
                for cell in ((column + 1, row), (column - 1, row), (column, row + 1), (column, row - 1)):
                    if cell in left:
                        left.remove(cell)
                        island.add(cell)
                        waiting.append(cell)
            yield island

    def touches(self, island, points):
        return any(self._cell_at(point) in island for point in points)

    def keep(self, islands):
        self.cells = set().union(*islands)

    def loops(self, island):
        """The corners of the lines round the island and its holes, with the copper on their left."""
        edges = {}
        for column, row in island:
            sides = [
                ((column, row - 1), (column, row), (column + 1, row)),
                ((column + 1, row), (column + 1, row), (column + 1, row + 1)),
                ((column, row + 1), (column + 1, row + 1), (column, row + 1)),
                ((column - 1, row), (column, row + 1), (column, row)),
            ]
            for neighbour, start, end in sides:
                if neighbour not in island:
                    edges.setdefault(start, []).append(end)
        found = []
        while edges:
            found.append([self._corner(*corner) for corner in _walk(edges)])
        return found

    def _corner(self, column, row):
        return self.left + column * self.cell, self.low + row * self.cell


def _walk(edges):
    """Takes one loop out of the edges and answers the corners where it turns."""
    start = at_corner = next(iter(edges))
    direction, corners = None, []
    while True:
        ends = edges[at_corner]
        # Where two cells only meet at a corner, the loop turns left and stays with its own cell.
        end = max(ends, key=lambda end: direction and _left_turn(direction, _step(at_corner, end)) or 0)
        ends.remove(end)
        if not ends:
            del edges[at_corner]
        if direction != _step(at_corner, end):
            corners.append(at_corner)
        direction, at_corner = _step(at_corner, end), end
        if at_corner == start:
            return corners


def _step(start, end):
    return end[0] - start[0], end[1] - start[1]


def _left_turn(before, after):
    return before[0] * after[1] - before[1] * after[0]


def _crossings(corners, y):
    """(start, end) of the parts of a level line that lie inside the polygon."""
    xs = sorted(
        x1 + (y - y1) * (x2 - x1) / (y2 - y1)
        for (x1, y1), (x2, y2) in zip(corners, corners[1:] + corners[:1])
        if (y1 > y) != (y2 > y)
    )
    return zip(xs[::2], xs[1::2])
