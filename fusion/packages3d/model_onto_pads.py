"""Brings a 3D model onto the pads of its footprint, with its pin 1 where pad 1 is.

Only the model's own pins say how it has to stand: a header is right although it is flat, and a chip that stands on an
edge has its leads beside the pads. Where they don't tell, the model stays as its maker has drawn it.
"""

import math

from pad_fit import can_belong, fits, looks_alike, size_of_pads, without_vias
from pin1_mark import find_mark
from step_model import X, Y, Z, extents, face_boxes, in_mm, move, turn

_QUARTER = math.pi / 2


def stand_on_pads(model, pads):
    """`pads` are the rows that the program has read of the footprint -> standing, pin1.

    standing   status: stands, turned or moved; unclear, or misfit for a body that can't belong on these pads, both
               with the reason in `why`. `guessed` says why it may as well stand another way
    pin1       pad1_mm, mark_mm, rotatedDeg, status
    """
    pad1 = next((pad["at"] for pad in pads if pad["number"] == "1"), None)
    pin1 = {"pad1_mm": pad1, "mark_mm": None, "rotatedDeg": 0, "status": "unchecked"}
    faces, under_model = face_boxes(model), without_vias([_under_model(pad) for pad in pads])
    found = fits(faces, under_model)
    if not found:
        return {"standing": _why_not(model, under_model), "pin1": _note_mark(model, pin1)}

    # The mark at pin 1 is looked for on the top, so the model is tipped first.
    tip_axis, quarters, _ = found[0].turn
    turn(model, (X, Y)[tip_axis], quarters * _QUARTER)
    same_side = [fit for fit in found if fit.turn[:2] == (tip_axis, quarters)]
    fit = _towards_pad1(_note_mark(model, pin1), same_side, _middle(pads), model.boundingBox)

    is_sure_of_pin1 = pin1["status"] in ("aligned", "rotated")
    rivals = [one for one in found if one not in same_side] if is_sure_of_pin1 else found
    guessed = None
    if not all(looks_alike(faces, fit, one) for one in rivals):
        guessed = _NO_MARK
    elif fit.shift[2] and any(pad["drilled"] for pad in under_model):
        guessed = _NO_HEIGHT
    if guessed and quarters and any(fit.shift):  # Nothing would be left of what its maker has drawn.
        turn(model, (X, Y)[tip_axis], -quarters * _QUARTER)
        return {"standing": {"status": "unclear", "why": guessed}, "pin1": pin1}

    turn(model, Z, fit.turn.spin * _QUARTER)
    move(model, *fit.shift)
    pin1["rotatedDeg"] = fit.turn.spin * 90
    status = "moved" if any(fit.shift) else "turned" if quarters or fit.turn.spin else "stands"
    return {"standing": {"status": status, **({"guessed": guessed} if guessed else {})}, "pin1": pin1}


_NO_MARK = "it would stand on its pads in other ways, too, and no mark at pin 1 tells which is right"
_NO_HEIGHT = "how high its body is above the board can't be told"
_NO_PADS = "the footprint's pads aren't known"
_NO_WAY = "whichever way it is turned, some pad has no pin on it"


def _why_not(model, pads):
    if not pads:
        return {"status": "unclear", "why": _NO_PADS}
    size = in_mm(extents(model))
    if can_belong(size, pads):
        return {"status": "unclear", "why": _NO_WAY}
    body, of_pads = (" x ".join(f"{length:.4g}" for length in lengths) for lengths in (size, size_of_pads(pads)))
    return {"status": "misfit", "why": f"the body measures {body} mm, its pads lie within {of_pads} mm"}


def _under_model(pad):
    """The pad as pad_fit.py takes it."""
    (x, y), (width, height) = pad["at"], pad["sizeMm"]
    angle = math.radians(pad["rotation"])
    cos, sin = abs(math.cos(angle)), abs(math.sin(angle))
    dx, dy = (width * cos + height * sin) / 2, (width * sin + height * cos) / 2
    narrower_side = min(width, height)
    ring = (narrower_side - (pad.get("drillMm") or narrower_side)) / 2
    return {
        "box": [x - dx, y - dy, x + dx, y + dy],
        "hole": [x - dx + ring, y - dy + ring, x + dx - ring, y + dy - ring],
        "drilled": pad["type"] != "smd",
        "isHole": pad["type"] == "npth",
    }


def _middle(pads):
    places = list(zip(*(pad["at"] for pad in pads if pad["type"] != "npth")))
    return [(min(values) + max(values)) / 2 for values in places]


def _note_mark(model, pin1):
    mark = find_mark(model)
    if mark:
        pin1["mark_mm"] = in_mm(mark)
    pin1["status"] = "no_pad1_in_lbr" if not pin1["pad1_mm"] else "unchecked" if mark else "no_mark_on_chip"
    return pin1


def _towards_pad1(pin1, found, middle, box):
    """Of the ways in which it stands, the one whose mark is nearest to pad 1; the first when nothing tells."""
    if pin1["status"] != "unchecked":
        return found[0]
    # A pad 1 in the middle of the pads may still lie aside of the footprint's origin.
    middle = next((one for one in (middle, (0, 0)) if math.dist(one, pin1["pad1_mm"]) > 0.01), None)
    if middle is None:
        return found[0]

    of_model = [(low + high) * 5 for low, high in zip(box.minPoint.asArray(), box.maxPoint.asArray())]
    mark, pad = _direction(of_model, pin1["mark_mm"]), _direction(middle, pin1["pad1_mm"])

    def off(fit):
        """How far the mark then points away from pad 1."""
        return abs(math.remainder(mark + fit.turn.spin * _QUARTER - pad, math.tau))

    best = min(found, key=off)
    pin1["status"] = "rotated" if best.turn.spin else "aligned"
    return best


def _direction(start, end):
    return math.atan2(end[1] - start[1], end[0] - start[0])
