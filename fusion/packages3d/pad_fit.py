"""Whether a 3D model stands on the pads of its footprint, and how it has to be turned or moved to do so.

Boxes are (low, high), two points in mm: round each face of the model. Quarter turns keep boxes boxes, so the model
itself isn't moved to try one. A pad is {"box": [x1, y1, x2, y2], "drilled", "isHole"}; a hole without copper takes a
peg, or nothing.
"""

from typing import NamedTuple

_TOUCHING = 0.15  # mm; models stand a little above or below the board
_LEVEL = 0.03  # mm between contacts; the body is higher than its leads
_AROUND = 0.1  # mm that a lead may be wider than its pad
_TIPS = ((0, 0), (0, 1), (0, 3), (1, 1), (1, 3), (0, 2))  # about x or y: each brings another side to the top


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
    """How a model comes to stand on the pads: `shift` follows the turn."""

    turn: Turn
    shift: tuple = (0.0, 0.0)


def fits(boxes, pads):
    """All of them, the least change first. Moves are only tried when no turn will do."""
    if not boxes or not pads:
        return []
    widest_hole = max((max(x2 - x1, y2 - y1) for x1, y1, x2, y2 in _holes(pads)), default=0)
    turned = [pose for tip in _TIPS for pose in _poses(boxes, tip, widest_hole)]
    found = [Fit(turn) for turn, boxes in turned if stands(boxes, pads)]
    if found or sum(not pad["isHole"] for pad in pads) == 1:  # anything can be moved onto one pad
        return found
    return [
        Fit(turn, shift)
        for turn, boxes in turned
        if (shift := _onto_pads(boxes, pads)) and stands([_shifted(box, shift) for box in boxes], pads)
    ]


def _holes(pads):
    return [pad["box"] for pad in pads if pad["drilled"]]


def _poses(boxes, tip, widest_hole):
    """(turn, boxes) for each spin after that tip; of the boxes only those that touch or enter the board.

    None when something sinks into the board that no hole takes: so for most tips of most models, which can be large.
    """
    tipped = [low for low in map(Turn(*tip).box, boxes) if low[0][2] <= _TOUCHING]
    widest_lead = max((_width(box) for box in tipped if box[0][2] < -_TOUCHING), default=0)
    if widest_lead > widest_hole + 2 * _AROUND:
        return []
    return [(Turn(*tip, spin), [Turn(spin=spin).box(box) for box in tipped]) for spin in range(4)]


def stands(low, pads):
    """Whether every pad has its lead or its contact, and nothing but leads reaches into the board.

    `low` are the boxes that touch or enter it.
    """
    holes = _holes(pads)
    leads = [box for box in low if box[0][2] < -_TOUCHING]
    if not all(any(_is_within(lead, hole) for hole in holes) for lead in leads):
        return False
    above = [box for box in low if box[0][2] >= -_TOUCHING]
    level = min((low[2] for low, _ in above), default=0) + _LEVEL
    contacts = [box for box in above if box[0][2] <= level]

    def is_met(pad):
        if pad["drilled"]:
            return any(_is_within(lead, pad["box"]) for lead in leads)
        # Makers leave out the metal below a body, as that can't be seen.
        return any(_overlap(one, pad["box"]) for one in contacts) or any(_covers(one, pad["box"]) for one in above)

    return all(is_met(pad) for pad in pads if not pad["isHole"])


def _width(box):
    low, high = box
    return max(high[0] - low[0], high[1] - low[1])


def _onto_pads(boxes, pads):
    """From the middle of what touches or enters the board to the middle of the pads; None when nothing does."""
    lowest = -_TOUCHING if any(pad["drilled"] for pad in pads) else _TOUCHING
    low = [(*low[:2], *high[:2]) for low, high in boxes if low[2] <= lowest]
    if not low:
        return None
    from_middle, to_middle = _middle(low), _middle([pad["box"] for pad in pads if not pad["isHole"]])
    return tuple(to - start for start, to in zip(from_middle, to_middle))


def _middle(flat_boxes):
    x1, y1, x2, y2 = zip(*flat_boxes)
    return (min(x1) + max(x2)) / 2, (min(y1) + max(y2)) / 2


def _shifted(box, shift):
    return [(x + shift[0], y + shift[1], z) for x, y, z in box]


def _is_within(box, pad):
    (x1, y1, _), (x2, y2, _) = box
    return pad[0] - _AROUND <= x1 and pad[1] - _AROUND <= y1 and x2 <= pad[2] + _AROUND and y2 <= pad[3] + _AROUND


def _overlap(box, pad):
    (x1, y1, _), (x2, y2, _) = box
    return x1 <= pad[2] and pad[0] <= x2 and y1 <= pad[3] and pad[1] <= y2


def _covers(box, pad):
    (x1, y1, _), (x2, y2, _) = box
    return x1 <= pad[0] and y1 <= pad[1] and pad[2] <= x2 and pad[3] <= y2
