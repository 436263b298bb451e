"""What is left of the poured copper where the fab mills: Fusion pours across the lines of the milling layer.

A pour that is cut is looked at in rows, each with the runs of copper in it: {row: [(from x, to x), ...]}.
"""

import math
from collections import defaultdict

from board_copper import Copper, touch
from clusters import Clusters

_ROW_MM = 0.05  # no copper is narrower
_EDGE_MM = 0.5


def left_by_milling(pours, lines):
    """The pours, and in place of each that the milled lines run through the pieces that they leave."""
    cuts = [(Copper("milling", "", None, line["points"], line["width"] / 2), line) for line in lines]
    left = []
    for pour in pours:
        through = [line for cut, line in cuts if touch(cut, pour)]
        if through:
            left += [_Piece(pour, runs) for runs in _joined_runs(_runs(pour, through))]
        else:
            left.append(pour)
    return left


class _Piece(Copper):
    """The part of a pour that lies where these runs are. It has the pour's edges there, and none along the cut."""

    def __init__(self, pour, runs):
        first_row = min(runs)
        x0, x1 = runs[first_row][0]
        super().__init__(pour.kind, pour.net, pour.layers, [((x0 + x1) / 2, _height(first_row))])
        self._pour, self._runs = pour, runs
        xs = [x for of_row in runs.values() for run in of_row for x in run]
        self.box = min(xs), _height(first_row - 1), max(xs), _height(max(runs) + 1)
        short_edges = (short for edge in pour.edges(pour.box) for short in _shortened(*edge))
        self._edges = [(a, b) for a, b in short_edges if self._reaches(((a[0] + b[0]) / 2, (a[1] + b[1]) / 2))]

    def covers(self, point):
        return self._reaches(point) and self._pour.covers(point)

    def _reaches(self, point):
        """Whether one of the runs is as near as a row is high."""
        row = math.floor(point[1] / _ROW_MM)
        near = (run for one in (row - 1, row, row + 1) for run in self._runs.get(one, ()))
        return any(x0 - _ROW_MM <= point[0] <= x1 + _ROW_MM for x0, x1 in near)


def _height(row):
    """The y of its middle."""
    return (row + 0.5) * _ROW_MM


def _shortened(a, b):
    """The edge in short pieces: a long one may lie on both sides of a cut."""
    count = math.ceil(math.dist(a, b) / _EDGE_MM) or 1
    points = [tuple(p + (q - p) * i / count for p, q in zip(a, b)) for i in range(count + 1)]
    return zip(points, points[1:])


def _runs(pour, lines):
    """The runs of the pour, without what the milled lines take away."""
    crossings = defaultdict(list)  # where the pour's edges cross the middle of each row
    for a, b in pour.edges(pour.box):
        (x0, y0), (x1, y1) = sorted((a, b), key=lambda point: point[1])
        for row in range(math.ceil(y0 / _ROW_MM - 0.5), math.ceil(y1 / _ROW_MM - 0.5)):
            crossings[row].append(x0 + (_height(row) - y0) * (x1 - x0) / (y1 - y0))
    runs = {}
    for row, xs in crossings.items():
        xs.sort()
        of_row = list(zip(xs[::2], xs[1::2]))  # copper begins at one crossing, and ends at the next
        for line in lines:
            half = max(line["width"] / 2, _ROW_MM)
            for a, b in zip(line["points"], line["points"][1:]):
                of_row = _without(of_row, *_cut_from_row(a, b, half, _height(row)))
        if of_row:
            runs[row] = of_row
    return runs


def _without(runs, start, end):
    """The runs as they are when what lies between `start` and `end` is gone."""
    if start >= end:
        return runs
    left = [(x0, min(x1, start)) for x0, x1 in runs] + [(max(x0, end), x1) for x0, x1 in runs]
    return [(x0, x1) for x0, x1 in left if x0 < x1]


def _cut_from_row(a, b, half, y):
    """From where to where a line that is 2 * `half` wide covers a row; nothing when the first isn't smaller."""
    (left, right), (low, high) = sorted((a[0], b[0])), sorted((a[1], b[1]))
    if not low - half < y < high + half:
        return 0, 0
    left, right = left - half, right + half
    if high - low > _ROW_MM / 100:  # else it is level, and covers the row with its whole length
        x = a[0] + (y - a[1]) * (b[0] - a[0]) / (b[1] - a[1])
        reach = half * math.dist(a, b) / (high - low)
        left, right = max(left, x - reach), min(right, x + reach)
    return left, right


def _joined_runs(runs):
    """The runs in groups that hang together, each like `runs`."""
    joined = Clusters()
    for row, of_row in runs.items():
        for run in of_row:
            for below in runs.get(row - 1, ()):
                if below[0] < run[1] and run[0] < below[1]:
                    joined.join((row, run), (row - 1, below))
    pieces = defaultdict(lambda: defaultdict(list))
    for row, of_row in runs.items():
        for run in of_row:
            pieces[joined.of((row, run))][row].append(run)
    return list(pieces.values())
