"""What is left of the poured copper where the fab mills: Fusion pours across the lines of the milling layer."""

import math
from collections import defaultdict

from board_copper import Copper, touch

_ROW_MM = 0.05  # no copper is narrower
_EDGE_MM = 0.5


def left_by_milling(pours, lines):
    """The pours, and in place of each that the milled lines run through the pieces that they leave."""
    cuts = [(Copper("milling", "", None, line["points"], line["width"] / 2), line) for line in lines]
    left = []
    for pour in pours:
        through = [line for cut, line in cuts if touch(cut, pour)]
        left += [_Piece(pour, runs) for runs in _joined_runs(_runs(pour, through))] if through else [pour]
    return left


class _Piece(Copper):
    """A part of a pour, which lies where its `runs` are: {row: [(from x, to x), ...]}."""

    def __init__(self, pour, runs):
        row, ((x0, x1), *_) = min(runs.items())
        super().__init__(pour.kind, pour.net, pour.layers, [((x0 + x1) / 2, _height(row))])
        self._pour, self._runs = pour, runs
        xs = [x for of_row in runs.values() for run in of_row for x in run]
        self.box = min(xs), _height(min(runs) - 1), max(xs), _height(max(runs) + 1)
        short = (piece for edge in pour.edges(pour.box) for piece in _shortened(*edge))
        self._edges = [(a, b) for a, b in short if self._reaches(((a[0] + b[0]) / 2, (a[1] + b[1]) / 2))]

    def covers(self, point):
        return self._reaches(point) and self._pour.covers(point)

    def _reaches(self, point):
        row = math.floor(point[1] / _ROW_MM)
        near = (run for one in (row - 1, row, row + 1) for run in self._runs.get(one, ()))
        return any(x0 - _ROW_MM <= point[0] <= x1 + _ROW_MM for x0, x1 in near)


def _height(row):
    return (row + 0.5) * _ROW_MM


def _shortened(a, b):
    """A long edge may lie on both sides of a cut."""
    count = math.ceil(math.dist(a, b) / _EDGE_MM) or 1
    points = [tuple(p + (q - p) * i / count for p, q in zip(a, b)) for i in range(count + 1)]
    return zip(points, points[1:])


def _runs(pour, lines):
    """The copper in each row, from left to right, without what the lines take away."""
    crossings = defaultdict(list)
    for a, b in pour.edges(pour.box):
        (x0, y0), (x1, y1) = sorted((a, b), key=lambda point: point[1])
        for row in range(math.ceil(y0 / _ROW_MM - 0.5), math.ceil(y1 / _ROW_MM - 0.5)):
            crossings[row].append(x0 + (_height(row) - y0) * (x1 - x0) / (y1 - y0))
    pieces = [
        (*ends, max(line["width"] / 2, _ROW_MM)) for line in lines for ends in zip(line["points"], line["points"][1:])
    ]
    runs = {}
    for row, xs in crossings.items():
        of_row = list(zip(*[iter(sorted(xs))] * 2))
        for piece in pieces:
            x0, x1 = _cut_from_row(*piece, _height(row))
            if x0 < x1:
                of_row = [part for a, b in of_row for part in ((a, min(b, x0)), (max(a, x1), b)) if part[0] < part[1]]
        if of_row:
            runs[row] = of_row
    return runs


def _cut_from_row(a, b, half, y):
    """From where to where a line that is 2 * `half` wide covers a row; nothing when the first isn't smaller."""
    (left, right), (low, high) = sorted((a[0], b[0])), sorted((a[1], b[1]))
    if not low - half < y < high + half:
        return 0, 0
    left, right = left - half, right + half
    if high - low > _ROW_MM / 100:
        x, reach = a[0] + (y - a[1]) * (b[0] - a[0]) / (b[1] - a[1]), half * math.dist(a, b) / (high - low)
        left, right = max(left, x - reach), min(right, x + reach)
    return left, right


def _joined_runs(runs):
    """The runs in groups that hang together, each like `runs`."""
    group_of = {}
    for row in sorted(runs):
        for run in runs[row]:
            group_of[row, run] = {(row, run)}
            for below in runs.get(row - 1, ()):
                group, other = group_of[row, run], group_of[row - 1, below]
                if group is not other and below[0] < run[1] and run[0] < below[1]:
                    small, large = sorted((group, other), key=len)
                    large |= small
                    group_of.update(dict.fromkeys(small, large))
    groups = []
    for group in {id(group): group for group in group_of.values()}.values():
        by_row = defaultdict(list)
        for row, run in group:
            by_row[row].append(run)
        groups.append(by_row)
    return groups
