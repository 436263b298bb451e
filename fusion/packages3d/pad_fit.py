"""How a 3D model has to be turned and moved to stand on the pads of its footprint.

Boxes are (low, high), two points in mm: round each face of the model. Quarter turns keep boxes boxes, so the model
itself isn't moved to try one. A flat box is (x1, y1, x2, y2). A pad is {"box", "hole", both flat, "drilled", "isHole"};
a hole without copper takes a peg, or nothing.
"""

import collections
import math
import operator
import statistics
from typing import NamedTuple

_TOUCHING = 0.15  # mm; models stand a little above or below the board
_LEVEL = 0.01  # mm between contacts; the body is higher than its leads
_AROUND = 0.1  # mm that a lead may be wider than its pad
_BENT = 0.15  # mm that a lead gives way into its hole
_UNDER_BODY = 0.7  # mm to where the balls or contacts are that a maker has left out
_ASIDE = 1  # mm
_ON_PINS = 2  # mm from its lowest point to the body: a part for holes
_ALIKE = 0.02  # mm between the feet of one part
_NARROWEST = 0.1  # mm that a foot is wide; what is narrower is an edge
_TIPS = ((0, 0), (0, 1), (0, 3), (1, 1), (1, 3), (0, 2))  # about x or y: each brings another side to the top

# What holds for 300 models of KiCad's on their own footprints, and for few of them on others.
_ON_PAD = 0.1  # of the smaller one's area that pad and contact share
_MOST_BESIDE = 0.6  # contacts beside the pads for each that is on one; plastic rests on the board, too
_OFF_THE_ENDS = 0.36  # of the footprint's size, from the last contact to the end of its pad
_MOST_FEET, _ALL_FEET = 0.6, 0.95  # of those that look alike; the latter when there are more of them than pads
_OF_FOOT = 0.3  # lies on its pad
_OF_MODULE = 8  # leads, whose own board may reach far beyond them
_LARGEST, _LARGEST_BARE = (1.6, 0.6), (1.25, 0.3)  # a body's size: times that of its pads, and mm

_NEARLY, _MOSTLY = 0.9, 0.6  # as good as the best


class Turn(NamedTuple):
    """Tips the model over, then turns it on the board: quarter turns."""

    tip_axis: int = 0
    tip: int = 0
    spin: int = 0

    def box(self, box):
        for axis, quarters in ((self.tip_axis, self.tip), (2, self.spin)):
            for _ in range(quarters):
                box = _turned(box, axis)
        return box


def _turned(box, axis):
    """By a quarter, counter-clockwise as seen from the axis' head."""
    low, high = list(box[0]), list(box[1])
    a, b = (axis + 1) % 3, (axis + 2) % 3
    low[a], high[a], low[b], high[b] = -high[b], -low[b], low[a], high[a]
    return low, high


class Hold(NamedTuple):
    """What keeps a model on its pads."""

    own: float  # the share of the pads that have a lead or a contact to themselves
    on_pads: float  # the share of what rests on the board that rests on pads


class Fit(NamedTuple):
    """A way to stand on the pads: `shift` (x, y, z) follows the turn."""

    turn: Turn
    shift: tuple
    hold: Hold

    def box(self, box):
        return _shifted(self.turn.box(box), self.shift)


def fits(boxes, pads):
    """All ways that are as good as the best, the least change first."""
    holes = [pad for pad in pads if pad["drilled"]]
    copper = [pad for pad in pads if not pad["isHole"] and not _is_via(pad, pads)]
    if not boxes or not copper:
        return []
    # On a single pad, anything stands in any way.
    tips = _TIPS if len(copper) > 1 else _TIPS[:1]
    sides = [ways for tip in tips if (ways := _ways(tip, boxes, copper, holes))]
    sides = _best(sides, lambda ways: ways[0].hold.own > 0.5, _MOSTLY)
    sides = _best(sides, lambda ways: ways[0].hold.on_pads, _MOSTLY)
    # Where turning alone will do, model and footprint have one origin, and that is no accident.
    sides = [unmoved for ways in sides if (unmoved := [way for way in ways if not any(way.shift)])] or sides
    if not holes:
        sides = _best(sides, lambda ways: 1 / _height(ways[0], boxes), _MOSTLY)  # parts lie flat
    return [way for ways in sides for way in ways]


def looks_alike(boxes, one, other):
    """Whether nobody would see which of the two ways a model stands."""
    sides = [zip(*((*low, *high) for low, high in map(way.box, boxes))) for way in (one, other)]
    return all(abs(a - b) <= _TOUCHING for pair in zip(*sides) for a, b in zip(*map(sorted, pair)))


def size_of_pads(pads):
    return _size(_hull([pad["box"] for pad in pads]))


def can_belong(size, pads):
    """Whether a body of that size (x, y, z) may be meant for those pads, whichever way it lies."""
    if len(pads) == 1:
        return True
    of_pads = max(size_of_pads(pads))
    _, middle, largest = sorted(size)
    is_drilled = any(pad["drilled"] for pad in pads)  # plugs and displays reach far beyond their pins
    return largest >= of_pads / 4 and (is_drilled or middle <= _at_most(_LARGEST, of_pads))


def _is_via(pad, pads):
    """One that leads heat away from the pad round it, and takes no lead."""
    return pad["drilled"] and any(not other["drilled"] and _covers(other["box"], pad["box"]) for other in pads)


def _best(ways, merit, share):
    least = share * max(map(merit, ways), default=0)
    return [way for way in ways if merit(way) >= least]


def _height(way, boxes):
    return max(max(way.box(box)[1][2] for box in boxes), _LEVEL)


def _ways(tip, boxes, pads, holes):
    """The best of the four turns on the board."""
    tipped = [Turn(*tip).box(box) for box in boxes]
    size = max(_size(_hull(map(_flat, tipped))))
    tipped = [box for box in tipped if _area(_flat(box))]  # the side of a bent lead is wider than the lead
    widest_lead = max((max(_size(hole["box"])) + 2 * _AROUND for hole in holes), default=0)
    rests_at = min((box[0][2] for box in tipped if max(_size(_flat(box))) > widest_lead), default=0)
    top = max((box[1][2] for box in tipped), default=0)
    as_drawn = _near_board(tipped) if rests_at >= -min(_TOUCHING, top / 2) else []  # the smallest are 0.13 mm high
    on_board = _near_board(_shifted(box, (0, 0, -rests_at)) for box in tipped)
    if not holes and _bottom(tipped) - rests_at > _ON_PINS:
        on_board = []

    ways = []
    for turn in (Turn(*tip, spin) for spin in range(4)):
        drawn, resting = ([Turn(spin=turn.spin).box(box) for box in low] for low in (as_drawn, on_board))
        x, y = _onto_pads(resting, pads)
        tries = [(drawn, (0.0, 0.0, 0.0)), (resting, (0.0, 0.0, -rests_at)), (resting, (x, y, -rests_at))]
        if len(pads) == 1:
            tries = tries[:1]
        elif holes:  # What sinks into the board at its place may be a nut below it.
            tries = [one for one in tries if not one[1][2] or math.hypot(*one[1][:2]) > _ASIDE]
        ways += _best_place(turn, tries, size, pads, holes)
    ways = _best(ways, lambda way: way.hold.own, _NEARLY)
    return _best(ways, lambda way: way.hold.on_pads, _NEARLY)


def _bottom(boxes):
    """Of the body, which has the large faces."""
    least = max((_area(_flat(box)) for box in boxes), default=0) / 3
    return min((box[0][2] for box in boxes if _area(_flat(box)) >= least), default=0)


def _near_board(boxes):
    return [box for box in boxes if box[0][2] <= _UNDER_BODY]


def _best_place(turn, tries, size, pads, holes):
    """One at most: the first that is nearly as good as the best."""
    found = []
    of_pads = max(size_of_pads(pads)) if len(pads) > 1 else math.inf
    for low, (x, y, z) in tries:
        hold = _hold([_shifted(box, (x, y, 0)) for box in low], pads, holes)
        if not hold or not holes and size > _at_most(_LARGEST, of_pads):
            continue
        # Without metal on its pads, a model stands only as it was drawn, and if it has their size.
        if hold.own > 0.5 or not turn.tip and not any((x, y, z)) and size <= _at_most(_LARGEST_BARE, of_pads):
            found.append(Fit(turn, (x, y, z), hold))
    return _best(found, lambda way: way.hold.on_pads, 0.65)[:1]  # makers' origins are seldom the pads' very middle


def _at_most(limit, of_pads):
    times, mm = limit
    return times * of_pads + mm


def _hold(low, pads, holes):
    """None when a pad has neither lead nor contact, or a lead no hole. `low` are the boxes near the board."""
    leads = [_flat(box) for box in low if box[0][2] < -_TOUCHING]
    if not all(any(_covers(hole["box"], lead, _AROUND) for hole in holes) for lead in leads):
        return None
    if not all(any(_is_in_hole(lead, pad) for lead in leads) for pad in pads if pad["drilled"]):
        return None
    flat = [tuple(pad["box"]) for pad in pads if not pad["drilled"]]
    return _hold_of_contacts([box for box in low if box[0][2] >= -_TOUCHING], flat) if flat else Hold(1, 1)


def _is_in_hole(lead, pad):
    """A shoulder is wider than the hole, but each lead has an end that fits."""
    off = (abs(at - middle) for at, middle in zip(_middle([lead]), _middle([pad["hole"]])))
    room = [(hole - wide) / 2 for hole, wide in zip(_size(pad["hole"]), _size(lead))]
    return min(room) >= -_AROUND and all(one <= max(free, 0) + _BENT for one, free in zip(off, room))


def _hold_of_contacts(above, pads):
    contacts = {_flat(box) for box in above if box[0][2] <= _TOUCHING}
    met = {pad: {one for one in contacts if _shared(one, pad) > _ON_PAD * min(_area(one), _area(pad))} for pad in pads}
    serves = collections.Counter(one for ones in met.values() for one in ones)
    if serves and len(pads) > 1 and not _is_spread_like(serves, contacts, pads):
        return None
    # What serves several pads is the body: makers leave out the metal below it, as that can't be seen.
    bare = [pad for pad, ones in met.items() if not any(serves[one] == 1 for one in ones)]
    if not all(met[pad] or any(_shared(_flat(box), pad) >= _area(pad) / 2 for box in above) for pad in bare):
        return None
    if not _have_pads(_feet(above), pads, len(bare) >= len(pads) / 2):
        return None
    level = min((low[2] for low, _ in above), default=0) + _LEVEL
    resting = {_flat(box) for box in above if box[0][2] <= level}
    on_pads = sum(min(sum(_shared(one, pad) for one in resting), _area(pad)) for pad in pads)
    return Hold(1 - len(bare) / len(pads), on_pads / sum(map(_area, resting)))


def _feet(boxes):
    """The flat faces near the board, in lists of such that look alike: the leads of one part do."""
    alike = collections.defaultdict(set)
    for low, high in boxes:
        size = sorted(_size(_flat((low, high))))
        if low[2] <= _TOUCHING and high[2] - low[2] <= _ALIKE and size[0] >= _NARROWEST:
            # Nobody draws lengths that lie on a border between two.
            alike[tuple(math.floor(length / _ALIKE + 0.37) for length in (*size, low[2]))].add(_flat((low, high)))
    return [feet for feet in alike.values() if len(feet) > 1]


def _have_pads(feet, pads, is_bare):
    """Whether each kind of feet has its pads. One that has none is plastic, unless the pads are bare of other metal."""
    for alike in feet:
        on_pad = {pad: {foot for foot in alike if _shared(foot, pad) >= _OF_FOOT * _area(foot)} for pad in pads}
        share = len(set().union(*on_pad.values())) / len(alike)
        least = _MOST_FEET if len(alike) <= len(pads) else _ALL_FEET
        if share < least and (share or is_bare) or len(alike) > 2 and _are_uneven(on_pad):
            return False
    return True


def _are_uneven(on_pad):
    """Of leads with a finer pitch, two meet on a pad while one like it has a single one."""
    counts = [{len(on_pad[pad]) for pad in alike} for alike in _alike(on_pad)]
    return any(len(each) > 1 and max(each) > 1 for each in counts)


def _alike(pads):
    """The pads in lists of those that have one size."""
    alike = collections.defaultdict(list)
    for pad in pads:
        alike[tuple(sorted(round(length, 2) for length in _size(pad)))].append(pad)
    return list(alike.values())


def _is_spread_like(on_pads, contacts, pads):
    """Whether the contacts reach as far as the pads, and few that look like them lie beside."""
    usual = statistics.median(map(_area, on_pads))
    beside = sum(usual / 3 < _area(one) < usual * 3 for one in contacts if one not in on_pads)
    all_pads = _hull(pads)
    leads = [one for one in on_pads if on_pads[one] == 1]
    ends = [_hull(on_pads), *([_hull(leads)] if len(leads) >= _OF_MODULE else [])]
    off = min(max(map(abs, map(operator.sub, one, all_pads))) for one in ends)
    return beside <= _MOST_BESIDE * len(on_pads) and off <= _OFF_THE_ENDS * max(_size(all_pads))


def _onto_pads(boxes, pads):
    """From the middle of what touches or enters the board to the middle of the pads."""
    is_drilled = any(pad["drilled"] for pad in pads)
    low = [_flat(box) for box in boxes if box[0][2] <= (-_TOUCHING if is_drilled else _TOUCHING)]
    if not low:
        return 0.0, 0.0
    flat = [tuple(pad["box"]) for pad in pads]
    feet = [] if is_drilled else _feet(boxes)
    # Plastic may reach beyond the pads: then some leads and as many pads tell more.
    pairs = [(low, flat), *((some, alike) for some in feet for alike in _alike(flat) if len(some) == len(alike))]
    shifts = [tuple(to - start for start, to in zip(*map(_middle, pair))) for pair in pairs]
    feet = [foot for some in feet for foot in some]
    return max(shifts, key=lambda by: sum(_shared(_moved(foot, by), pad) for foot in feet for pad in flat))


def _moved(flat, shift):
    return flat[0] + shift[0], flat[1] + shift[1], flat[2] + shift[0], flat[3] + shift[1]


def _shifted(box, shift):
    return tuple(tuple(at + by for at, by in zip(corner, shift)) for corner in box)


# Flat boxes


def _flat(box):
    return (*box[0][:2], *box[1][:2])


def _hull(flat_boxes):
    x1, y1, x2, y2 = zip(*flat_boxes)
    return min(x1), min(y1), max(x2), max(y2)


def _middle(flat_boxes):
    x1, y1, x2, y2 = _hull(flat_boxes)
    return (x1 + x2) / 2, (y1 + y2) / 2


def _size(flat):
    return flat[2] - flat[0], flat[3] - flat[1]


def _area(flat):
    width, height = _size(flat)
    return width * height


def _shared(a, b):
    """The area that lies in both."""
    width, height = (min(a[axis + 2], b[axis + 2]) - max(a[axis], b[axis]) for axis in (0, 1))
    return max(width, 0) * max(height, 0)


def _covers(outer, inner, around=0.0):
    lows = all(outer[axis] - around <= inner[axis] for axis in (0, 1))
    return lows and all(inner[axis] <= outer[axis] + around for axis in (2, 3))
