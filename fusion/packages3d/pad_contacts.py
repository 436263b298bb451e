"""Whether a 3D model that lies on a footprint has metal on every pad, and how well it rests there.

A model tells no metal from plastic. So its faces are looked at: what reaches into the board is a lead, and a flat face
at the height of the board is a contact, if it lies on a pad.

Faces are boxes (lowest corner, highest corner) in mm, with the board at height 0; pads as pad_fit.py has them.
"""

import collections
import math
import statistics
from typing import NamedTuple

from flat_boxes import area, covers, hull, middle_of, seen_from_above, shared_area, size_of

TOUCHING = 0.15  # mm; models stand a little above or below the board
AROUND = 0.1  # mm that a lead may be wider than its pad
_LEVEL = 0.01  # mm between contacts; the body is higher than its leads
_BENT = 0.15  # mm that a lead gives way into its hole
_ALIKE = 0.02  # mm between the feet of one part
_NARROWEST = 0.1  # mm that a foot is wide; what is narrower is an edge

# What holds for 300 models of KiCad's on their own footprints, and for few of them on others.
_ON_PAD = 0.1  # of the smaller one's area that pad and contact share
_MOST_BESIDE = 0.6  # contacts beside the pads for each that is on one; plastic rests on the board, too
_OFF_THE_ENDS = 0.36  # of the footprint's size, from the last contact to the end of its pad
_MOST_FEET, _ALL_FEET = 0.6, 0.95  # of those that look alike; the latter when there are more of them than pads
_OF_FOOT = 0.3  # of a foot's area that lies on its pad
_OF_MODULE = 8  # leads, from which on a part may be a module, whose own board reaches far beyond them


class Hold(NamedTuple):
    """How well a model rests on its pads."""

    own: float  # the share of the pads that have a lead or a contact to themselves
    on_pads: float  # the share of what rests on the board that rests on pads


def hold_on(pads, holes, faces):
    """None when a pad has neither lead nor contact, or a lead no hole. `faces` are those near the board."""
    leads = [seen_from_above(face) for face in faces if face[0][2] < -TOUCHING]
    if not all(any(covers(hole["box"], lead, AROUND) for hole in holes) for lead in leads):
        return None
    if not all(any(_is_in_hole(lead, pad) for lead in leads) for pad in pads if pad["drilled"]):
        return None
    flat_pads = [tuple(pad["box"]) for pad in pads if not pad["drilled"]]
    if not flat_pads:
        return Hold(1, 1)
    return _hold_of_contacts([face for face in faces if face[0][2] >= -TOUCHING], flat_pads)


def _is_in_hole(lead, pad):
    """A shoulder is wider than the hole, but each lead has an end that fits."""
    off = (abs(at - middle) for at, middle in zip(middle_of([lead]), middle_of([pad["hole"]])))
    room = [(hole - wide) / 2 for hole, wide in zip(size_of(pad["hole"]), size_of(lead))]
    return min(room) >= -AROUND and all(one <= max(free, 0) + _BENT for one, free in zip(off, room))


def _hold_of_contacts(faces, pads):
    """The same for pads without holes; `faces` don't reach into the board."""
    contacts = {seen_from_above(face) for face in faces if face[0][2] <= TOUCHING}
    on_pad = {pad: {one for one in contacts if _is_on(one, pad)} for pad in pads}
    pad_counts = collections.Counter(contact for on_it in on_pad.values() for contact in on_it)
    if pad_counts and len(pads) > 1 and not _is_spread_like(pad_counts, contacts, pads):
        return None

    # What lies on several pads is the body: makers leave out the metal below it, as that can't be seen.
    bare = [pad for pad, on_it in on_pad.items() if not any(pad_counts[contact] == 1 for contact in on_it)]
    if not all(on_pad[pad] or _is_under(pad, faces) for pad in bare):
        return None
    if not _have_pads(feet_of(faces), pads, is_bare=len(bare) >= len(pads) / 2):
        return None

    level = min((low[2] for low, _ in faces), default=0) + _LEVEL
    resting = {seen_from_above(face) for face in faces if face[0][2] <= level}
    area_on_pads = sum(min(sum(shared_area(one, pad) for one in resting), area(pad)) for pad in pads)
    return Hold(1 - len(bare) / len(pads), area_on_pads / sum(map(area, resting)))


def _is_on(contact, pad):
    return shared_area(contact, pad) > _ON_PAD * min(area(contact), area(pad))


def _is_under(pad, faces):
    """Whether one of the faces hides half of the pad."""
    return any(shared_area(seen_from_above(face), pad) >= area(pad) / 2 for face in faces)


def _is_spread_like(pad_counts, contacts, pads):
    """Whether the contacts reach as far as the pads, and few that look like them lie beside.

    `pad_counts` has those that lie on pads, and on how many.
    """
    usual = statistics.median(map(area, pad_counts))
    beside = sum(usual / 3 < area(contact) < usual * 3 for contact in contacts if contact not in pad_counts)
    all_pads = hull(pads)
    leads = [contact for contact, count in pad_counts.items() if count == 1]
    ends = [hull(pad_counts), *([hull(leads)] if len(leads) >= _OF_MODULE else [])]
    off = min(max(abs(at - edge) for at, edge in zip(end, all_pads)) for end in ends)
    return beside <= _MOST_BESIDE * len(pad_counts) and off <= _OFF_THE_ENDS * max(size_of(all_pads))


def feet_of(faces):
    """The flat faces near the board as seen from above, in lists of such that look alike: the leads of one part do."""
    alike = collections.defaultdict(set)
    for low, high in faces:
        foot = seen_from_above((low, high))
        size = sorted(size_of(foot))
        if low[2] <= TOUCHING and high[2] - low[2] <= _ALIKE and size[0] >= _NARROWEST:
            # With 0.37, the border between two kinds lies where nobody draws a length.
            kind = tuple(math.floor(length / _ALIKE + 0.37) for length in (*size, low[2]))
            alike[kind].add(foot)
    return [feet for feet in alike.values() if len(feet) > 1]


def _have_pads(feet, pads, is_bare):
    """Whether each kind of feet has its pads. One that has none is plastic, unless the pads are bare of other metal."""
    for alike in feet:
        on_pad = {pad: {foot for foot in alike if shared_area(foot, pad) >= _OF_FOOT * area(foot)} for pad in pads}
        share = len(set().union(*on_pad.values())) / len(alike)
        least = _MOST_FEET if len(alike) <= len(pads) else _ALL_FEET
        is_plastic = share == 0 and not is_bare
        if share < least and not is_plastic:
            return False
        if len(alike) > 2 and _are_uneven(on_pad):
            return False
    return True


def _are_uneven(on_pad):
    """Of leads with a finer pitch, two meet on a pad while one like it has a single one."""
    counts = [{len(on_pad[pad]) for pad in alike} for alike in pads_of_one_size(on_pad)]
    return any(len(each) > 1 and max(each) > 1 for each in counts)


def pads_of_one_size(pads):
    """The pads in lists of such that have the same size."""
    alike = collections.defaultdict(list)
    for pad in pads:
        alike[tuple(sorted(round(length, 2) for length in size_of(pad)))].append(pad)
    return list(alike.values())
