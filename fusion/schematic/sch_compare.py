"""What is the same on a sheet before and after an edit."""

import math

from board_geometry import fill_line
from sch_geometry import NEAR, shifted

_ROUNDING = 2 * NEAR  # a slanted wire that was split doesn't meet quite on its old line

_ASPECTS = {
    "wires": lambda before, after: same_cover(before.wires, after.wires),
    "junctions": lambda before, after: junction_rows(before) == junction_rows(after),
    "texts": lambda before, after: text_rows(before) == text_rows(after),
    "labels": lambda before, after: label_rows(before) == label_rows(after),
    "parts": lambda before, after: part_rows(before) == part_rows(after),
    "buses": lambda before, after: same_cover(before.buses, after.buses),
}


def changed_aspects(before, after, except_for=()):
    """The names of what differs between two readings of a sheet, without those in `except_for`."""
    return [name for name, same in _ASPECTS.items() if name not in except_for and not same(before, after)]


def _place(point):
    return tuple(round(value, 3) + 0.0 for value in point)


def junction_rows(sheet):
    return sorted(_place(point) for _, point in sheet.junctions)


def text_rows(sheet):
    return sorted((*_place(text.at), text.text) for text in sheet.texts)


def label_rows(sheet):
    return sorted((label.net, *_place(label.at), label.rotation, label.xref) for label in sheet.labels)


def part_rows(sheet):
    return sorted(
        (
            instance.get("part"),
            instance.get("gate"),
            *_place((float(instance.get("x")), float(instance.get("y")))),
            instance.get("rot", "R0"),
        )
        for instance in sheet.instances
    )


def same_cover(wires, others, by_net=True):
    """Whether both draw the same lines. A junction splits a wire in two, which draw what the one drew."""
    return covers(wires, others, by_net) and covers(others, wires, by_net)


def covers(wires, others, by_net=True):
    """Whether `wires` draw all that `others` draw, on the same nets unless told otherwise."""
    by_name = {}

    def key(wire):  # the editor may write a net's name in capitals
        return wire.net.upper() if by_net and wire.net else None

    for wire in wires:
        by_name.setdefault(key(wire), []).append(wire)
    return all(_is_covered(other, by_name.get(key(other), [])) for other in others)


def _is_covered(line, wires):
    length = math.dist(line.start, line.end)
    pieces = [_common_piece(line, wire, length) for wire in wires]
    return fill_line(filter(None, pieces), length, _ROUNDING)


def _common_piece(line, wire, length):
    """From where to where, along the line, the wire runs on it; None when it doesn't."""
    if length <= NEAR:
        return None
    direction = [(b - a) / length for a, b in zip(line.start, line.end)]

    def along(point):
        return sum((p - s) * d for p, s, d in zip(point, line.start, direction))

    ends = sorted((along(wire.start), along(wire.end)))
    start, end = max(ends[0], 0.0), min(ends[1], length)
    if end - start <= NEAR:
        return None
    points = [shifted(line.start, direction, distance) for distance in (start, end)]
    return (start, end) if all(wire.distance(point) <= _ROUNDING for point in points) else None
