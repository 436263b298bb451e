"""Pins by name, and the way of a wire from one point to another."""

import math

from board_geometry import bounds, grown
from sch_arguments import pin_word, point_of
from sch_geometry import same, shifted
from sch_reading import sfail
from sch_room import GRID, OUTWARD
from sch_sheet import pin_key, pin_name
from sch_shorts import net_at

_PAST_A_TEXT = 10 * GRID  # mm that a wire goes farther so as not to cross one
_ASIDE = 15  # grid steps that a wire may go out of its way


def find_pin(sheet, name):
    """The row of a pin written with its part, as U1.VIN, or as any answer lists it."""
    return sheet.pin_called(*part_and_pin(sheet, name))


def part_and_pin(sheet, name):
    name = pin_word(name)
    if "." not in name:
        sfail("bad_args", f"A pin is Ref.Pin, for example U1.3 (got {name})")
    # A pin's name can hold dots as well, such as 3.3V, and so can a part's.
    dots = [at for at in range(1, len(name)) if name[at] == "."] or [0]
    dot = max((at for at in dots if name[:at] in sheet.lib.parts), default=dots[0])
    return name[:dot], name[dot + 1:]


def corners(start, end, first="h", via=()):
    """The corners from start to end: through `via`, then with one corner, "h" across first or "v" up first."""
    points = [start, *via]
    x, y = points[-1]
    if abs(end[0] - x) > 1e-6 and abs(end[1] - y) > 1e-6:
        points.append((end[0], y) if first == "h" else (x, end[1]))
    points.append(end)
    return [points[0]] + [point for before, point in zip(points, points[1:]) if not same(point, before, 1e-6)]


def free_way(room, start, end):
    """From pin to pin, past all symbols and what is on other nets; None when there is no simple one.

    It goes round texts where that isn't far.
    """
    net = room.net_of(start)
    near = room.within(grown(bounds([start["at"], end["at"]]), (_ASIDE + 5) * GRID))
    best, least = None, math.inf
    for way in _ways(start, end):
        if _effort(way) >= least:
            break
        if near.crossed(way) or near.grazed(way) or near.touched(way, net):  # the quick questions first
            continue
        effort = _effort(way) + _PAST_A_TEXT * near.texts_crossed(way)
        if effort < least:
            best, least = way, effort
    return best


def _ways(start, end):
    """With one corner, then with more: the short ones first, and few corners before many."""
    first, last = tuple(start["at"]), tuple(end["at"])
    leg = first_leg(start)
    yield corners(first, last, leg)
    yield corners(first, last, "v" if leg == "h" else "h")
    ways = {}  # a dict, as many are the same once needless corners are gone
    for a in _exits(start):
        for b in _exits(end):
            upright = [[first, a, (x, a[1]), (x, b[1]), b, last] for x in _lines(a[0], b[0])]
            level = [[first, a, (a[0], y), (b[0], y), b, last] for y in _lines(a[1], b[1])]
            for way in map(_without_needless_corners, upright + level):
                if way:
                    ways[tuple(way)] = None
    yield from sorted(ways, key=_effort)


def _effort(way):
    """Its length in mm; a corner is as bad as two grid steps."""
    return sum(map(math.dist, way, way[1:])) + 2 * GRID * len(way)


def _exits(pin):
    """Where the wire may turn first: near the pin, or past the labels of its neighbours."""
    return [shifted(pin["at"], OUTWARD[pin["side"]], steps * GRID) for steps in (0, 1, 2, 3, 6)]


def _lines(a, b):
    """Where a leg could run, from some way before the first to some way behind the last."""
    low, high = min(a, b), max(a, b)
    return [low + GRID * step for step in range(-_ASIDE, math.ceil((high - low) / GRID) + _ASIDE + 1)]


def _without_needless_corners(way):
    """None for a way that turns back on itself."""
    kept = []
    for point in way:
        if kept and same(point, kept[-1], 1e-6):
            continue
        if len(kept) > 1:
            (x0, y0), (x1, y1) = kept[-2:]
            last_leg, next_leg = (x1 - x0, y1 - y0), (point[0] - x1, point[1] - y1)
            is_straight_on = abs(last_leg[0] * next_leg[1] - last_leg[1] * next_leg[0]) <= 1e-6
            if is_straight_on:
                if last_leg[0] * next_leg[0] + last_leg[1] * next_leg[1] < 0:
                    return None
                kept.pop()
        kept.append(point)
    return kept


def first_leg(pin):
    """A wire leaves a pin in the pin's own direction."""
    return "h" if pin["side"] in ("left", "right") else "v"


def points_of(values, expected):
    if not isinstance(values, (list, tuple)):
        sfail("bad_args", expected)
    return [point_of(value, expected) for value in values]


def same_net(a, b):
    """The editor may write a net's name in capitals."""
    return a is not None and b is not None and a.upper() == b.upper()


def moved_pins(before, after, asked, nets):
    """Pins that are on another net now though nobody asked: neither for them nor for the net that they were on.

    `asked` are keys of pins, `nets` the names of nets. A pin that was on no net must stay on none, but for a supply
    symbol that comes to the net of its name.
    """
    return [
        pin_name(pin)
        for pin in before.pins
        if pin_key(pin) not in asked
        and pin["net"] != after.net_of(pin)
        and not any(same_net(net_at(pin), net) for net in nets)
    ]
