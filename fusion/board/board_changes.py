"""Whether a board was changed as asked: compares two readings of it."""

import math

from board_copper import ends_of
from board_geometry import fill_line

_TOLERANCE_MM = 0.002
# The lists of the board model that are compared, as people call them.
_LISTS = {
    "components": "parts",
    "pads": "pads",
    "tracks": "tracks",
    "arcs": "arcs",
    "vias": "vias",
    "polygons": "pours",
    "outlineEdges": "the board's edge",
}


def unexpected(before, after, added=None, removed=None, free=()):
    """What of the board model is other than asked, as a text; None when only these records came and went.

    `added` and `removed` are {list: records}. Lists named in `free` may change as they like.
    """
    added, removed = added or {}, removed or {}
    wrong = [
        called
        for name, called in _LISTS.items()
        if name not in free and not _as_asked(name, before, after, added.get(name, []), removed.get(name, []))
    ]
    return f"{', '.join(wrong)} read back other than asked" if wrong else None


def _as_asked(name, before, after, added, removed):
    gone, come = _differences(_drawn(before[name]), _drawn(after[name]))
    for record in removed:
        found = next((one for one in gone if alike(one, record)), None)
        if found is None:
            return False
        gone.remove(found)
    # What is gone without being asked for must have come back, but for rounding.
    expected = gone + list(added)
    if name == "tracks":
        # Where a track lay already, Fusion adds none.
        return covers(after[name], expected) and covers(expected, come)
    return len(expected) == len(come) and all(any(alike(one, record) for one in come) for record in expected)


def _drawn(records):
    """Without Fusion's own teardrops, which come and go with their tracks. Those that verbs drew are pours."""
    return [
        {name: value for name, value in record.items() if name != "teardrop"}
        for record in records
        if "teardrop" not in record or record["kind"] == "pour"
    ]


def _differences(before, after):
    """What is in one list only."""
    rest = {}
    for record in after:
        rest.setdefault(repr(record), []).append(record)
    gone = []
    for record in before:
        same = rest.get(repr(record))
        if same:
            same.pop()
        else:
            gone.append(record)
    return gone, [record for records in rest.values() for record in records]


def alike(one, other):
    """Equal but for rounding; `other` may name fewer members."""
    if isinstance(other, dict):
        return isinstance(one, dict) and all(name in one and alike(one[name], value) for name, value in other.items())
    if isinstance(other, (list, tuple)):
        return isinstance(one, (list, tuple)) and len(one) == len(other) and all(map(alike, one, other))
    if isinstance(other, (int, float)) and not isinstance(other, bool) and isinstance(one, (int, float)):
        return abs(one - other) <= _TOLERANCE_MM
    return one == other


def covers(tracks, wanted):
    """Whether the tracks lie all along those wanted: Fusion joins tracks in one line, and splits others."""
    return all(_covered(track, tracks) for track in wanted)


def _covered(wanted, tracks):
    start, end = ends_of(wanted)
    length = math.dist(start, end)
    tracks = [track for track in tracks if _is_same_kind(track, wanted)]
    if length <= _TOLERANCE_MM:
        return any(alike(ends_of(track), (start, end)) for track in tracks)
    pieces = []  # from where to where along the wanted track others lie on it
    for track in tracks:
        along, beside = zip(*(_project(point, start, end, length) for point in ends_of(track)))
        if max(map(abs, beside)) <= _TOLERANCE_MM:
            pieces.append((min(along), max(along)))
    return fill_line(pieces, length, _TOLERANCE_MM)


def _is_same_kind(track, other):
    is_as_wide = abs(track["width"] - other["width"]) <= _TOLERANCE_MM
    return is_as_wide and track["net"] == other["net"] and track["layer"] == other["layer"]


def _project(point, start, end, length):
    """How far along the line the point is, and how far beside it."""
    ux, uy = (end[0] - start[0]) / length, (end[1] - start[1]) / length
    dx, dy = point[0] - start[0], point[1] - start[1]
    return dx * ux + dy * uy, dy * ux - dx * uy
