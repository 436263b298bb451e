"""Areas with straight sides: growing them, adding them up and taking them from each other.

A ring is a list of corners. One that runs counter-clockwise adds to an area, one that runs clockwise takes from it.
"""

import itertools
import math
import random
from collections import defaultdict

from editor.geometry import box_round, boxes_meet, cells_under, distance_of_lines, inside, sides, signed_area

_ARC_STEP = math.pi / 8
_CELL = 0.5  # mm
_SHAKE = 1e-7  # mm; corners are moved by up to this much, so that no two sides lie on each other
_SHORTEST = 1e-5  # mm, of a side in a result


def around(points, distance):
    """A ring round a point, a line or a polygon that comes no nearer to it than that."""
    points = [point for point, following in zip(points, [*points[1:], points[0]]) if point != following] or points[:1]
    if len(points) == 1:
        return _corner(points[0], 0, 2 * math.pi, distance, True)
    return grown(points if signed_area(points) >= 0 else points[::-1], distance, True)


def grown(ring, distance, at_least):
    """Every side moved to its right. The result may cross itself; `combined` makes an area of it.

    Round corners are short lines, which lie outside the true arc with `at_least`, else inside.
    """
    edges = [(b[0] - a[0], b[1] - a[1]) for a, b in zip(ring, [*ring[1:], ring[0]])]
    found = []
    for corner, before, after in zip(ring, [edges[-1], *edges], edges):
        cross, dot = before[0] * after[1] - before[1] * after[0], before[0] * after[0] + before[1] * after[1]
        turn = math.atan2(cross, dot) if cross else (0 if dot > 0 else math.pi)
        outwards = math.atan2(-before[0], before[1])
        shorter = min(math.hypot(*before), math.hypot(*after))
        if turn >= 0:
            found += _corner(corner, outwards, turn, distance, at_least)
        elif turn > -math.pi / 2 and distance * math.tan(-turn / 2) <= shorter / 2:
            found.append(_towards(corner, outwards + turn / 2, distance / math.cos(turn / 2)))
        else:
            found += [_towards(corner, outwards, distance), corner, _towards(corner, outwards + turn, distance)]
    return found


def _corner(centre, start, turn, radius, at_least):
    steps = max(math.ceil(turn / _ARC_STEP - 1e-6), 1)
    step = turn / steps
    if at_least or turn < 1e-3:
        return [_towards(centre, start + (k + 0.5) * step, radius / math.cos(step / 2)) for k in range(steps)]
    return [_towards(centre, start + k * step, radius) for k in range(steps + 1)]


def _towards(point, angle, distance):
    return point[0] + distance * math.cos(angle), point[1] + distance * math.sin(angle)


def combined(rings):
    """The rings round all that more of these rings add than take away.

    Goes along every ring and counts the rings round the place to its left. The pieces with one ring there, and so none
    to the right, are the edge of the result.
    """
    shake = random.Random(0).random
    rings = [[(x + _SHAKE * shake(), y + _SHAKE * shake()) for x, y in ring] for ring in rings if len(ring) > 2]
    lines = [(*start, *end) for ring in rings for start, end in sides(ring)]
    crossings, rows = _crossings(lines)
    following = {}  # for each piece of the result's edge: {the node where it starts: (that point, the next node)}
    first = 0
    for ring in rings:
        own = list(range(first, first + len(ring)))
        first += len(ring)
        # It starts with its steepest side, since the first count looks along a horizontal line.
        steepest = own.index(max(own, key=lambda number: abs(lines[number][3] - lines[number][1])))
        own = own[steepest:] + own[:steepest]
        first_crossing = min((along for along, *_ in crossings.get(own[0], ())), default=1)
        count = _count_on_left(lines, rows, own[0], first_crossing / 2)
        for number, next_number in sides(own):
            node, point = number, lines[number][:2]
            for _, change, crossing, place in sorted(crossings.get(number, ())):
                if count == 1:
                    following[node] = point, crossing
                node, point, count = crossing, place, count + change
            if count == 1:
                following[node] = point, next_number
    return [ring for ring in _chains(following) if len(ring) > 2]


def _crossings(lines):
    """{line: [(how far along, how the count of rings changes, node, point)]}, and the lines in each row of cells."""
    boxes = [(min(x1, x2), min(y1, y2), max(x1, x2), max(y1, y2)) for x1, y1, x2, y2 in lines]
    cells, rows = defaultdict(list), defaultdict(set)
    for number in sorted(range(len(lines)), key=boxes.__getitem__):
        for cell in _cells_along(lines[number], boxes[number]):
            cells[cell].append(number)
            rows[cell[1]].add(number)
    found = defaultdict(list)
    for pair in _near_pairs(cells.values(), boxes):
        (x1, y1, x2, y2), (x3, y3, x4, y4) = lines[pair[0]], lines[pair[1]]
        cross = (x2 - x1) * (y4 - y3) - (y2 - y1) * (x4 - x3)
        if not cross or (x2, y2) == (x3, y3) or (x4, y4) == (x1, y1):
            continue
        along = ((x3 - x1) * (y4 - y3) - (y3 - y1) * (x4 - x3)) / cross
        along_other = ((x3 - x1) * (y2 - y1) - (y3 - y1) * (x2 - x1)) / cross
        if 0 < along < 1 and 0 < along_other < 1:
            point, change = (x1 + along * (x2 - x1), y1 + along * (y2 - y1)), -1 if cross > 0 else 1
            found[pair[0]].append((along, change, pair, point))
            found[pair[1]].append((along_other, -change, pair, point))
    return found, rows


def _near_pairs(cells, boxes):
    """The pairs of lines whose boxes meet. In each cell the lines stand in the order of their boxes, from the left."""
    pairs = set()
    for members in cells:
        for place, one in enumerate(members, 1):
            _, low, right, high = boxes[one]
            for other in itertools.islice(members, place, None):
                box = boxes[other]
                if box[0] > right:
                    break
                if box[1] <= high and low <= box[3]:
                    pairs.add((one, other))
    return pairs


def _cells_along(line, box):
    """Those that the line touches, and a few beside them."""
    x1, y1, x2, y2 = line
    steps = int(min(box[2] - box[0], box[3] - box[1]) / _CELL) + 1
    if steps == 1:
        return cells_under(box, _CELL)
    points = [(x1 + (x2 - x1) * step / steps, y1 + (y2 - y1) * step / steps) for step in range(steps + 1)]
    return {cell for piece in zip(points, points[1:]) for cell in cells_under(box_round(piece, _SHAKE), _CELL)}


def _count_on_left(lines, rows, number, along):
    """How many rings go round the place just left of a line, that far along it; clockwise ones count as -1."""
    x1, y1, x2, y2 = lines[number]
    x, y = x1 + along * (x2 - x1), y1 + along * (y2 - y1)
    count = int(y2 > y1)
    for other in rows[math.floor(y / _CELL)]:
        x1, y1, x2, y2 = lines[other]
        if (y1 > y) != (y2 > y) and other != number and x < x1 + (y - y1) * (x2 - x1) / (y2 - y1):
            count += 1 if y2 > y1 else -1
    return count


def _chains(following):
    for node in list(following):
        ring = []
        while node in following:
            point, node = following.pop(node)
            if not ring or min(math.dist(point, ring[-1]), math.dist(point, ring[0])) > _SHORTEST:
                ring.append(point)
        yield ring


def islands(rings):
    """What `combined` answers, as [outer ring, hole, hole ...] for each piece, the largest first."""
    found = [[ring] for ring in sorted(rings, key=signed_area, reverse=True) if signed_area(ring) > 0]
    smallest_first = [(island, Region(island)) for island in reversed(found)]
    for hole in (ring for ring in rings if signed_area(ring) < -(_SHORTEST**2)):
        holder = next((island for island, outer in smallest_first if outer.contains(hole[0])), None)
        if holder:
            holder.append(hole)
    return found


class Region:
    """An area with its holes, for many questions about it."""

    def __init__(self, rings):
        self._cells, self._rows = defaultdict(list), defaultdict(set)
        for side in (side for ring in rings for side in sides(ring)):
            for cell in _cells_along((*side[0], *side[1]), box_round(side)):
                self._cells[cell].append(side)
                self._rows[cell[1]].add(side)
        self._box = box_round([point for ring in rings for point in ring] or [(math.inf, math.inf)])

    def contains(self, point):
        x, y = point
        row = self._rows.get(math.floor(y / _CELL), ()) if self._box[0] <= x <= self._box[2] else ()
        passed = (x1 + (y - y1) * (x2 - x1) / (y2 - y1) for (x1, y1), (x2, y2) in row if (y1 > y) != (y2 > y))
        return sum(x < place for place in passed) % 2 == 1

    def reaches(self, points, distance):
        """Whether it comes that near to a point, a line or a polygon."""
        box = box_round(points, distance)
        if not boxes_meet(box, self._box):
            return False
        if self.contains(points[0]):
            return True
        near = {side for cell in cells_under(box, _CELL) for side in self._cells.get(cell, ())}
        return any(
            any(distance_of_lines(side, own) <= distance for own in sides(points))
            or (len(points) > 2 and inside(points, side[0]))
            for side in near
            if boxes_meet(box_round(side), box)
        )
