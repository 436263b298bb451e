"""The board's edge: the lines of the dimension layer, joined to closed loops."""

import itertools
import math
from collections import Counter, defaultdict
from dataclasses import dataclass, replace

from board_copper import Copper, gap
from board_geometry import arc_or_none, area, bounds, contains, rounded, rounded_point
from board_shapes import drawn_points, sampled_edge
from eagle_form import number

_DIMENSION_LAYER = "20"
MILLING_LAYER = "46"
_SAME_POINT_MM = 0.01
_SAME_DIRECTION = 0.001  # radians
_LEAST_AREA = 1  # mm2


@dataclass(frozen=True)
class Edge:
    """A drawn line, straight or curved."""

    start: tuple
    end: tuple
    curve: float = 0.0  # degrees, to the left when positive
    width: float = 0.0
    of_part: bool = False

    @classmethod
    def of(cls, wire, placement):
        """Of a wire element in a drawing that stands there."""
        start = placement.point((number(wire, "x1"), number(wire, "y1")))
        end = placement.point((number(wire, "x2"), number(wire, "y2")))
        curve = number(wire, "curve")
        return cls(start, end, -curve if placement.mirrored else curve, number(wire, "width"))

    def reversed(self):
        return Edge(self.end, self.start, -self.curve, self.width, self.of_part)

    def points(self):
        return sampled_edge(self.start, self.end, self.curve)

    def line(self):
        return {"points": [rounded_point(p) for p in (*self.points(), self.end)], "width": self.width}

    def record(self):
        record = {"kind": "line", "start": rounded_point(self.start), "end": rounded_point(self.end)}
        arc = arc_or_none(self.start, self.end, self.curve)
        if arc:
            record.update(
                kind="arc",
                center=rounded_point(arc.center),
                radius=rounded(arc.radius),
                angle1=rounded(arc.start_angle),
                angle2=rounded(arc.end_angle),
            )
        return record


def read_outline(board):
    """The outline members of the board model. The largest loop is the board's edge, the others are cut out of it.

    `outlineLines` are all lines as drawn: Fusion keeps copper away from the rim of each line, not from its middle.
    `looseLines` are those that close nothing: slots, as wide as the line, and a panel's cuts.
    """
    edges = without_repeats(
        replace(edge, of_part=bool(ref))
        for shapes, placement, ref in board.drawings
        for edge in _edges(shapes, placement)
    )
    loops, loose = loops_of(edges)
    loops.sort(key=lambda loop: abs(area(_points(loop))), reverse=True)
    problem = _why_open(loops, loose)
    if problem:
        outline, cutouts, loose = loose, [], []
    else:
        outline, *cutouts = loops
        problem = _drawn_over(edges) or _boards_beside(loops) or _board_within(loops, board.copper.pads)
    is_closed = not problem
    if is_closed and loose:
        problem = f"{len(loose)} line(s) of the dimension layer end in nothing"
    return {
        "outline": [rounded_point(p) for p in _points(outline)],
        "outlineEdges": [edge.record() for edge in outline],
        "outlineCutouts": [[rounded_point(p) for p in _points(loop)] for loop in cutouts],
        "outlineLines": [edge.line() for edge in edges],
        "looseLines": [edge.line() for edge in loose],
        "outlineClosed": is_closed,
        "outlineProblem": problem,
    }


def _why_open(loops, loose):
    """None when the largest loop is the board's edge.

    Where the edge itself has a gap, its lines are loose, and the largest loop is no more than a window in the board.
    """
    if not loops and not loose:
        return "the dimension layer is empty"
    if loops:
        # What touches the loop is no edge round it, but a V-cut, say, that reaches over it.
        inside = Copper("edge", "", None, _points(loops[0]), filled=True)
        loose = [
            edge
            for edge in _drawn_like(loops[0], loose)
            if gap(_line(edge), inside, _SAME_POINT_MM) >= _SAME_POINT_MM
        ]
        if _spread(loose) < _LEAST_AREA:
            return None
    points = Counter(tuple(rounded_point(point)) for edge in loose for point in (edge.start, edge.end))
    ends = [point for point, count in points.items() if count == 1]
    nearest = min(itertools.combinations(ends, 2), key=lambda pair: math.dist(*pair), default=ends)
    return f"the lines of the dimension layer do not close: they end at {' and '.join(map(_place, nearest))}"


def _spread(edges):
    """0 for lines in one row. Others span some mm2 with the first one's start, in whatever order they come."""
    return sum(abs(area([edges[0].start, *edge.points(), edge.end])) for edge in edges)


def _drawn_over(edges):
    """What is wrong when two straight lines leave a corner in one direction: an old edge lies under the new one. Else
    None.
    """
    graph = _Graph(edges)
    _take_dead_ends(graph)  # such as V-cuts that reach over the edge
    for leaving in graph.leaving.values():
        for one, other in itertools.combinations((edge for edge in leaving if not edge.curve), 2):
            apart = math.remainder(_direction(one) - _direction(other), math.tau)
            if abs(apart) < _SAME_DIRECTION and graph.place(one.end) != graph.place(other.end):
                ends = f"to {_place(one.end)} and to {_place(other.end)}"
                return f"the dimension layer has two lines over each other, from {_place(one.start)} {ends}"
    return None


def _boards_beside(loops):
    """What is wrong when a loop lies beside the largest one, and cuts nothing out of it; else None."""
    ring = _points(loops[0])
    edge = Copper("edge", "", None, [*ring, ring[0]])

    def is_off_edge(point):
        return gap(Copper("edge", "", None, [point]), edge, _SAME_POINT_MM) >= _SAME_POINT_MM

    def is_beside(loop):
        off_edge = list(filter(is_off_edge, _points(loop)))
        return bool(off_edge) and not any(contains(ring, point) for point in off_edge)

    beside = next((loop for loop in loops[1:] if _drawn_like(loops[0], loop) and is_beside(loop)), None)
    if beside is None:
        return None
    return f"the dimension layer has closed lines beside each other, {_extents(loops[0], beside)}"


def _board_within(loops, pads):
    """What is wrong when most pads lie in another loop than the largest, which then is no cutout; else None."""

    def holds_most(loop):
        return 2 * sum(contains(_points(loop), pad["at"]) for pad in pads) > len(pads)

    board = next((loop for loop in loops[1:] if _drawn_like(loops[0], loop) and holds_most(loop)), None)
    if board is None:
        return None
    return f"the dimension layer has two closed lines round the parts, {_extents(loops[0], board)}"


def _extents(*loops):
    boxes = [bounds(_points(loop)) for loop in loops]
    return ", ".join(f"one from {_place((x0, y0))} to {_place((x1, y1))}" for x0, y0, x1, y1 in boxes)


def _drawn_like(loop, edges):
    """Without what parts have drawn, unless one has drawn the loop.

    Some parts lie beside the board, with their slots.
    """
    return [edge for edge in edges if edge.of_part == loop[0].of_part]


def _line(edge):
    return Copper("edge", "", None, [*edge.points(), edge.end])


def _place(point):
    x, y = rounded_point(point)
    return f"({x:g}, {y:g})"


def lines_on(shapes, placement, layer, holes):
    """The lines that are drawn on the layer, as {points, width}, but for closed ones round any of the holes."""
    loops, loose = loops_of(without_repeats(_edges(shapes, placement, layer)))
    kept = [loop for loop in loops if not any(contains(_points(loop), hole) for hole in holes)]
    return [edge.line() for edge in itertools.chain(loose, *kept)]


def closed_rings(shapes, placement, layer):
    """The points of each closed line that is drawn on the layer."""
    return [_points(loop) for loop in loops_of(without_repeats(_edges(shapes, placement, layer)))[0]]


def _points(loop):
    return [point for edge in loop for point in edge.points()]


def _edges(shapes, placement, layer=_DIMENSION_LAYER):
    """What is drawn on the layer, as lines. The fab also cuts along the rim of a filled area; on other layers that is
    a mark.
    """
    is_cut = layer in (_DIMENSION_LAYER, MILLING_LAYER)
    edges = []
    for shape in shapes:
        if shape.get("layer") != layer:
            continue
        if shape.tag == "wire":
            edges.append(Edge.of(shape, placement))
        elif shape.tag == "circle":
            x, y, radius, width = (number(shape, name) for name in ("x", "y", "radius", "width"))
            left, right = placement.point((x - radius, y)), placement.point((x + radius, y))
            edges += [Edge(left, right, 180.0, width), Edge(right, left, 180.0, width)]
        elif is_cut and shape.tag in ("polygon", "rectangle"):
            ring = drawn_points(shape, placement)
            edges += [Edge(*ends, width=number(shape, "width")) for ends in zip(ring, ring[1:] + ring[:1])]
    return [edge for edge in edges if math.dist(edge.start, edge.end) > 1e-9]


def without_repeats(edges):
    """Drops lines that were drawn twice, in either direction."""
    seen, kept = set(), []
    for edge in edges:
        both_ways = {_rounded(edge), _rounded(edge.reversed())}
        if seen.isdisjoint(both_ways):
            kept.append(edge)
        seen |= both_ways
    return kept


def _rounded(edge):
    return (*(round(coordinate, 3) for coordinate in (*edge.start, *edge.end)), round(edge.curve, 1))


def loops_of(edges):
    """Joins edges end to end. Gives the closed loops, and the edges that are on none."""
    graph = _Graph(edges)
    loops, loose = [], _take_dead_ends(graph)
    for place, leaving in graph.leaving.items():
        if not leaving:
            continue
        joined = graph.joined_to(place)
        if all(len(graph.leaving[one]) == 2 for one in joined):
            loops.append(_take_loop(graph, place))
        else:
            around, inner = _around(graph, joined)
            loops += around
            loose += inner
            for one in joined:
                graph.leaving[one] = []
    return loops, loose


class _Graph:
    """The edges by the places where they end. `leaving` has each edge twice: once for either end, from which it leaves.

    Ends that all but touch are at one place. Places are numbers.
    """

    def __init__(self, edges):
        self._cells = defaultdict(list)  # (point, its place) by the square in which it lies
        self._count = 0
        self.leaving = defaultdict(list)
        for edge in edges:
            self.leaving[self.place(edge.start)].append(edge)
            self.leaving[self.place(edge.end)].append(edge.reversed())

    def place(self, point):
        column, row = (math.floor(c / _SAME_POINT_MM) for c in point)
        for cell in itertools.product((column - 1, column, column + 1), (row - 1, row, row + 1)):
            for other, place in self._cells[cell]:
                if math.dist(other, point) <= _SAME_POINT_MM:
                    return place
        self._cells[column, row].append((point, self._count))
        self._count += 1
        return self._count - 1

    def take(self, edge):
        self.leaving[self.place(edge.start)].remove(edge)
        self.leaving[self.place(edge.end)].remove(edge.reversed())

    def joined_to(self, start):
        """All places that edges lead to from there."""
        found, new = {start}, [start]
        while new:
            for edge in self.leaving[new.pop()]:
                place = self.place(edge.end)
                if place not in found:
                    found.add(place)
                    new.append(place)
        return found


def _take_dead_ends(graph):
    """Takes away the edges that end in nothing, and then those that ended at them."""
    taken = []
    ends = [place for place, leaving in graph.leaving.items() if len(leaving) == 1]
    while ends:
        leaving = graph.leaving[ends.pop()]
        if len(leaving) == 1:
            edge = leaving[0]
            graph.take(edge)
            taken.append(edge)
            ends.append(graph.place(edge.end))
    return taken


def _take_loop(graph, place):
    loop = []
    while graph.leaving[place]:
        edge = graph.leaving[place][0]
        graph.take(edge)
        # Starts where the last edge ended, so that the ring has no gap.
        loop.append(replace(edge, start=loop[-1].end) if loop else edge)
        place = graph.place(edge.end)
    return loop


def _around(graph, places):
    """Of lines that branch, such as boards side by side with a V-cut between them: what lies around all, and the rest.

    The lines divide the plane into faces. One walks round a face by turning left wherever lines branch.
    """
    edges = {edge for place in places for edge in graph.leaving[place]}
    by_direction = {place: sorted(graph.leaving[place], key=_direction) for place in places}
    faces, seen = [], set()
    for first in sorted(edges, key=lambda edge: (edge.start, edge.end)):
        face, edge = [], first
        while edge not in seen:
            seen.add(edge)
            face.append(edge)
            leaving = by_direction[graph.place(edge.end)]
            edge = leaving[leaving.index(edge.reversed()) - 1]  # the first on the left
        if face:
            faces.append(face)
    # What is enclosed runs counter-clockwise; the way round all of it runs clockwise.
    outline = min(faces, key=lambda face: area(_points(face)))
    within = without_repeats(edge for edge in edges if edge not in outline and edge.reversed() not in outline)
    loops, inner = loops_of(within)
    return [outline, *loops], inner


def _direction(edge):
    start, towards = (*edge.points(), edge.end)[:2]
    return math.atan2(towards[1] - start[1], towards[0] - start[0])
