"""How a 3D model has to be turned and moved to stand on the pads of its footprint.

Each side of the model is tried as its top, in each quarter turn on the board: where its maker has drawn it, let down
onto the board, and moved to the middle of the pads. Ways in which a pad gets no metal are dropped (pad_contacts.py),
and the best of the others are answered.

Faces are (lowest corner, highest corner) in mm: the box round each face of the model. Quarter turns keep boxes boxes,
so the model itself isn't moved to try one. A pad is {"box", "hole", both as seen from above, "drilled", "isHole"}; a
hole without copper takes a peg, or nothing.
"""

import math
from bisect import bisect_left, bisect_right
from typing import NamedTuple

from flat_boxes import area, covers, hull, middle_of, moved, seen_from_above, shared_area, size_of
from pad_contacts import AROUND, TOUCHING, Hold, feet_of, hold_on, pads_of_one_size

_UNDER_BODY = 0.7  # mm to where the balls or contacts are that a maker has left out
_ASIDE = 1  # mm
_ON_PINS = 2  # mm from its lowest point to the body: a part for holes
_FLATTEST = 0.01  # mm
_FOR_LEADS = 0.6  # mm that a hole in a flat pad measures at least; vias are narrower
_TIPS = ((0, 0), (0, 1), (0, 3), (1, 1), (1, 3), (0, 2))  # about x or y: each brings another side to the top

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


class Fit(NamedTuple):
    """A way to stand on the pads: `shift` (x, y, z) follows the turn."""

    turn: Turn
    shift: tuple
    hold: Hold

    def box(self, box):
        return _shifted(self.turn.box(box), self.shift)


def _shifted(box, shift):
    return tuple(tuple(at + by for at, by in zip(corner, shift)) for corner in box)


def fits(faces, pads):
    """All ways that are as good as the best, the least change first."""
    holes = [pad for pad in pads if pad["drilled"]]
    copper = [pad for pad in pads if not pad["isHole"] and not _is_in_pad(pad, pads)]
    if not faces or not copper:
        return []
    # On a single pad, anything stands in any way.
    tips = _TIPS if len(copper) > 1 else _TIPS[:1]
    sides = [ways for tip in tips if (ways := _ways(tip, faces, copper, holes))]
    sides = _best(sides, lambda ways: ways[0].hold.own > 0.5, _MOSTLY)
    sides = _best(sides, lambda ways: ways[0].hold.on_pads, _MOSTLY)
    # Where turning alone will do, model and footprint have one origin, and that is no accident.
    sides = [unmoved for ways in sides if (unmoved := [way for way in ways if not any(way.shift)])] or sides
    if not holes:
        sides = _best(sides, lambda ways: 1 / _height(ways[0], faces), _MOSTLY)  # parts lie flat
    return [way for ways in sides for way in ways]


def looks_alike(faces, one, other):
    """Whether nobody would see which of the two ways a model stands: each face lies where another one lay."""
    ways = [sorted((*low, *high) for low, high in map(way.box, faces)) for way in (one, other)]
    return _are_among(*ways) and _are_among(*reversed(ways))


def _are_among(boxes, others):
    """Whether each has one of its size and place among the sorted others."""
    lows = [other[0] for other in others]

    def has_twin(box):
        near = others[bisect_left(lows, box[0] - TOUCHING):bisect_right(lows, box[0] + TOUCHING)]
        return any(all(abs(a - b) <= TOUCHING for a, b in zip(box, other)) for other in near)

    return all(map(has_twin, boxes))


def size_of_pads(pads):
    return size_of(hull([pad["box"] for pad in pads]))


def can_belong(size, pads):
    """Whether a body of that size (x, y, z) may be meant for those pads, whichever way it lies."""
    if len(pads) == 1:
        return True
    of_pads = max(size_of_pads(pads))
    _, middle, largest = sorted(size)
    is_drilled = any(pad["drilled"] for pad in pads)  # plugs and displays reach far beyond their pins
    return largest >= of_pads / 4 and (is_drilled or middle <= _at_most(_LARGEST, of_pads))


def _at_most(limit, of_pads):
    times, mm = limit
    return times * of_pads + mm


def without_vias(pads):
    """Those that lead heat away from the pad round them are too narrow for a lead."""
    return [pad for pad in pads if not _is_in_pad(pad, pads) or min(size_of(pad["hole"])) >= _FOR_LEADS]


def _is_in_pad(pad, pads):
    """A hole in a flat pad, which may stay without a lead."""
    return pad["drilled"] and any(not other["drilled"] and covers(other["box"], pad["box"]) for other in pads)


def _best(ways, merit, share):
    """Those whose merit is at least that share of the best one's."""
    least = share * max(map(merit, ways), default=0)
    return [way for way in ways if merit(way) >= least]


def _height(way, faces):
    return max(max(way.box(face)[1][2] for face in faces), _FLATTEST)


def _ways(tip, faces, pads, holes):
    """The best of the four turns on the board, for a model that is tipped so."""
    tipped = [Turn(*tip).box(face) for face in faces]
    size = max(size_of(hull(map(seen_from_above, tipped))))
    tipped = [face for face in tipped if area(seen_from_above(face))]  # the side of a bent lead is wider than the lead
    rests_at = _rests_at(tipped, holes)
    top = max((face[1][2] for face in tipped), default=0)
    as_drawn, let_down = [], []  # the faces near the board
    if rests_at >= -min(TOUCHING, top / 2):  # the smallest are 0.13 mm high
        as_drawn = _near_board(tipped)
    if holes or _bottom_of_body(tipped) - rests_at <= _ON_PINS:
        let_down = _near_board(_shifted(face, (0, 0, -rests_at)) for face in tipped)

    ways = []
    for turn in (Turn(*tip, spin) for spin in range(4)):
        drawn, resting = ([Turn(spin=turn.spin).box(face) for face in near] for near in (as_drawn, let_down))
        x, y = _onto_pads(resting, pads)
        tries = [(drawn, (0.0, 0.0, 0.0)), (resting, (0.0, 0.0, -rests_at)), (resting, (x, y, -rests_at))]
        if len(pads) == 1:
            tries = tries[:1]
        elif holes:  # What sinks into the board at its place may be a nut below it.
            tries = [one for one in tries if not one[1][2] or math.hypot(*one[1][:2]) > _ASIDE]
        ways += _best_place(turn, tries, size, pads, holes)
    ways = _best(ways, lambda way: way.hold.own, _NEARLY)
    return _best(ways, lambda way: way.hold.on_pads, _NEARLY)


def _rests_at(faces, holes):
    """The height of the lowest face that is too wide to go into a hole: the model comes to rest with it."""
    widest_lead = max((max(size_of(hole["box"])) + 2 * AROUND for hole in holes), default=0)
    return min((face[0][2] for face in faces if max(size_of(seen_from_above(face))) > widest_lead), default=0)


def _bottom_of_body(faces):
    """The body has the large faces."""
    least = max((area(seen_from_above(face)) for face in faces), default=0) / 3
    return min((face[0][2] for face in faces if area(seen_from_above(face)) >= least), default=0)


def _near_board(faces):
    return [face for face in faces if face[0][2] <= _UNDER_BODY]


def _best_place(turn, tries, size, pads, holes):
    """One at most: the first that is nearly as good as the best. `tries` are the faces near the board, and a shift."""
    found = []
    of_pads = max(size_of_pads(pads)) if len(pads) > 1 else math.inf
    if not holes and size > _at_most(_LARGEST, of_pads):
        return []
    for faces, shift in tries:
        hold = hold_on(pads, holes, [_shifted(face, (*shift[:2], 0)) for face in faces])
        is_as_drawn = not turn.tip and not any(shift)
        # Without metal on its pads, a model stands only as it was drawn, and if it has their size.
        if hold and (hold.own > 0.5 or is_as_drawn and size <= _at_most(_LARGEST_BARE, of_pads)):
            found.append(Fit(turn, shift, hold))
    return _best(found, lambda way: way.hold.on_pads, 0.65)[:1]  # makers' origins are seldom the pads' very middle


def _onto_pads(faces, pads):
    """From the middle of what touches or enters the board to the middle of the pads."""
    is_drilled = any(pad["drilled"] for pad in pads)
    low = [seen_from_above(face) for face in faces if face[0][2] <= (-TOUCHING if is_drilled else TOUCHING)]
    if not low:
        return 0.0, 0.0
    pads = [tuple(pad["box"]) for pad in pads]
    kinds_of_feet = [] if is_drilled else feet_of(faces)
    # Plastic may reach beyond the pads: then some leads and as many pads tell more.
    pairs = [(low, pads)]
    pairs += [(feet, alike) for feet in kinds_of_feet for alike in pads_of_one_size(pads) if len(feet) == len(alike)]
    shifts = [tuple(to - start for start, to in zip(*map(middle_of, pair))) for pair in pairs]
    all_feet = [foot for feet in kinds_of_feet for foot in feet]
    return max(shifts, key=lambda by: sum(shared_area(moved(foot, by), pad) for foot in all_feet for pad in pads))
