"""The board's edge: the lines of the dimension layer, joined to closed loops."""

import itertools
import math
from collections import Counter, defaultdict
from dataclasses import dataclass, replace

from board_copper import Copper, gap
from board_geometry import Placement, arc_or_none, area, bounds, contains, rounded, rounded_point, sampled_edge
from eagle_form import number

_DIMENSION_LAYER = "20"
_SAME_POINT_MM = 0.01
_LEAST_AREA = 1  # mm2


@dataclass(frozen=True)
class Edge:
    start: tuple
    end: tuple
    curve: float = 0.0  # degrees, to the left when positive
    width: float = 0.0
    of_part: bool = False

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


def read_outline(board, parts):
    """The outline members of the board model. The largest loop is the board's edge, the others are cut out of it.

    `outlineLines` are all lines as drawn. One that closes nothing is a slot, as wide as the line, and Fusion keeps
    copper away from the rim of each line, not from its middle.
    """
    edges = _edges(board.findall("plain/*"), Placement())
    for part in parts:
        edges += [replace(edge, of_part=True) for edge in _edges(part.package, part.placement)]
    edges = without_repeats(edges)
    loops, loose = loops_of(edges)
    loops.sort(key=lambda loop: abs(area(_points(loop))), reverse=True)
    problem = _why_open(loops, loose) if edges else "the dimension layer is empty"
    outline, cutouts = (loose, []) if problem else (loops[0], loops[1:])
    if not problem:
        problem = _boards_beside(loops) or _board_within(loops, parts)
    closed = not problem
    if closed and loose:
        problem = f"{len(loose)} line(s) of the dimension layer end in nothing"
    return {
        "outline": [rounded_point(p) for p in _points(outline)],
        "outlineEdges": [edge.record() for edge in outline],
        "outlineCutouts": [[rounded_point(p) for p in _points(loop)] for loop in cutouts],
        "outlineLines": [edge.line() for edge in edges],
        "outlineClosed": closed,
        "outlineProblem": problem,
    }


def _why_open(loops, loose):
    """None when the largest loop is the board's edge. A window in the board is not, where the edge itself is open."""
    if loops:
        loose = _drawn_like(loops[0], loose)
        # Not so what touches the edge, such as a V-cut that reaches over it.
        inside = Copper("edge", "", None, _points(loops[0]), filled=True)
        loose = [edge for edge in loose if gap(_line(edge), inside, _SAME_POINT_MM) >= _SAME_POINT_MM]
        if _spread(loose) < _LEAST_AREA:
            return None
    ends = Counter(tuple(rounded_point(point)) for edge in loose for point in (edge.start, edge.end))
    ends = [place for place, count in ends.items() if count == 1]
    nearest = min(itertools.combinations(ends, 2), key=lambda pair: math.dist(*pair), default=ends)
    return f"the lines of the dimension layer do not close: they end at {' and '.join(map(_place, nearest))}"


def _spread(edges):
    """0 for lines in one row; else some mm2, in whatever order they come."""
    return sum(abs(area([edges[0].start, *edge.points(), edge.end])) for edge in edges)


def _boards_beside(loops):
    """What is wrong when a loop lies beside the largest one, and cuts nothing out of it; else None."""
    ring = _points(loops[0])
    edge = Copper("edge", "", None, [*ring, ring[0]])

    def is_beside(loop):
        points = [Copper("edge", "", None, [point]) for point in _points(loop)]
        off_edge = [point.points[0] for point in points if gap(point, edge, _SAME_POINT_MM) >= _SAME_POINT_MM]
        return bool(off_edge) and not any(contains(ring, point) for point in off_edge)

    beside = next((loop for loop in loops[1:] if _drawn_like(loops[0], loop) and is_beside(loop)), None)
    if beside is None:
        return None
    return f"the dimension layer has closed lines beside each other, {_extents(loops[0], beside)}"


def _board_within(loops, parts):
    """What is wrong when most pads lie in another loop than the largest, which then is no cutout; else None."""
    pads = [pad for part in parts for pad in part.pad_places()]

    def holds_most(loop):
        return 2 * sum(contains(_points(loop), pad) for pad in pads) > len(pads)

    board = next((loop for loop in loops[1:] if _drawn_like(loops[0], loop) and holds_most(loop)), None)
    if board is None:
        return None
    return f"the dimension layer has two closed lines round the parts, {_extents(loops[0], board)}"


def _extents(*loops):
    boxes = [bounds(_points(loop)) for loop in loops]
    return ", ".join(f"one from {_place((x0, y0))} to {_place((x1, y1))}" for x0, y0, x1, y1 in boxes)


def _drawn_like(loop, edges):
    """Without what parts have drawn, unless one has drawn the loop: some lie beside the board with their slots."""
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
    edges = []
    for shape in shapes:
        if shape.get("layer") != layer:
            continue
        width = number(shape, "width")
        if shape.tag == "wire":
            start = placement.point((number(shape, "x1"), number(shape, "y1")))
            end = placement.point((number(shape, "x2"), number(shape, "y2")))
            curve = number(shape, "curve")
            edges.append(Edge(start, end, -curve if placement.mirrored else curve, width))
        elif shape.tag == "circle":
            x, y, radius = (number(shape, name) for name in ("x", "y", "radius"))
            left, right = placement.point((x - radius, y)), placement.point((x + radius, y))
            edges += [Edge(left, right, 180.0, width), Edge(right, left, 180.0, width)]
    return [edge for edge in edges if math.dist(edge.start, edge.end) > 1e-9]


def without_repeats(edges):
    """Drops lines that were drawn twice, in either direction."""
    seen, kept = set(), []
    for edge in edges:
        keys = {
            (*(round(c, 3) for c in (*e.start, *e.end)), round(e.curve, 1)) for e in (edge, edge.reversed())
        }
        if seen.isdisjoint(keys):
            kept.append(edge)
        seen |= keys
    return kept


def loops_of(edges):
    """Joins edges end to end. Gives the closed loops, and the edges that are on none."""
    nodes = _Nodes()
    at_node = defaultdict(list)  # node: the edges that end there, turned to start there
    for edge in edges:
        at_node[nodes.of(edge.start)].append(edge)
        at_node[nodes.of(edge.end)].append(edge.reversed())

    def take(edge):
        at_node[nodes.of(edge.start)].remove(edge)
        at_node[nodes.of(edge.end)].remove(edge.reversed())

    loose = []
    ends = [node for node, leaving in at_node.items() if len(leaving) == 1]
    while ends:
        node = ends.pop()
        if len(at_node[node]) != 1:
            continue
        edge = at_node[node][0]
        take(edge)
        loose.append(edge)
        ends.append(nodes.of(edge.end))

    loops = []
    for start, leaving in at_node.items():
        if not leaving:
            continue
        joined = _joined_nodes(start, at_node, nodes)
        if any(len(at_node[node]) > 2 for node in joined):
            around, inner = _around({edge for node in joined for edge in at_node[node]}, nodes)
            loops += around
            loose += inner
            for node in joined:
                at_node[node] = []
            continue
        loop = []
        while at_node[start if not loop else nodes.of(loop[-1].end)]:
            edge = at_node[start if not loop else nodes.of(loop[-1].end)][0]
            take(edge)
            # Starts where the last edge ended, so that the ring has no gap.
            loop.append(replace(edge, start=loop[-1].end) if loop else edge)
        loops.append(loop)
    return loops, loose


def _joined_nodes(start, at_node, nodes):
    found, new = {start}, [start]
    while new:
        for edge in at_node[new.pop()]:
            node = nodes.of(edge.end)
            if node not in found:
                found.add(node)
                new.append(node)
    return found


def _around(edges, nodes):
    """Of lines that branch, such as boards side by side with a V-cut between them: what lies around all, and the rest.

    `edges` holds each line in both directions.
    """
    leaving = defaultdict(list)  # node: the edges that leave it, by their direction
    for edge in edges:
        leaving[nodes.of(edge.start)].append(edge)
    for turns in leaving.values():
        turns.sort(key=_direction)

    faces, seen = [], set()
    for first in sorted(edges, key=lambda edge: (edge.start, edge.end)):
        face, edge = [], first
        while edge not in seen:
            seen.add(edge)
            face.append(edge)
            turns = leaving[nodes.of(edge.end)]
            edge = turns[turns.index(edge.reversed()) - 1]  # the first on the left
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


class _Nodes:
    """Numbers places; ends of lines that all but touch are at one place."""

    def __init__(self):
        self._cells = defaultdict(list)
        self._count = 0

    def of(self, point):
        column, row = (math.floor(c / _SAME_POINT_MM) for c in point)
        for cell in itertools.product((column - 1, column, column + 1), (row - 1, row, row + 1)):
            for place, node in self._cells[cell]:
                if math.dist(place, point) <= _SAME_POINT_MM:
                    return node
        self._cells[column, row].append((point, self._count))
        self._count += 1
        return self._count - 1
