"""Which pins of a new part get the nets of the part whose place it takes: those that are certain.

A new pin that stands for one of the old part is called its heir.
"""

import re
from typing import NamedTuple


class Heirs(NamedTuple):
    by: str  # "name", or "number" where the pads tell
    nets: dict  # {pin of the new part: net or None}
    was: dict  # {pin of the new part: the old pins that it stands for}
    without: list  # the old pins whose nets no new pin gets


def heirs(old, new, numbers_are_names):
    """`old` and `new` are the pins of both parts, rows with `pin` and `number` (their pads), the old ones with `net`.

    A pin of the same name is certain. Mere numbers are names within one component, whose pin 1 is pin 1 on whichever
    pad, and on what works either way round. For the rest, a pad's number counts where the names bear that out.
    """
    wired = [pin for pin in old if pin["net"]]
    by_name = {pin["pin"]: _of_one_name(pin, old, numbers_are_names) for pin in new}
    if len(old) == len(new) == 2:
        _add_the_other(by_name, old)
    with_heir = [pin for found in by_name.values() for pin in found]
    if all(pin in with_heir for pin in wired):
        return _heirs("name", by_name, wired)
    by_pad = {pin["pin"]: [other for other in old if _pads(other) & _pads(pin)] for pin in new}
    if _pads_mean_the_same(old, new, by_pad):
        return _heirs("number", by_pad, wired)
    return _heirs("name", by_name, wired)


def _add_the_other(by_name, old):
    """Where each part has two pins, and one of them is known, the other one is so too."""
    known = [pin for found in by_name.values() for pin in found]
    if len(known) == 1:
        other = next(pin for pin, found in by_name.items() if not found)
        by_name[other] = [pin for pin in old if pin not in known]


def _pads_mean_the_same(old, new, by_pad):
    """Whether a pad's number means the same on both parts, which needs the same pads.

    Each pin that has its like on the old part must have it on that pad. Of mere numbers no more can be known. Else two
    names have to meet so, and a third of the pins: a ground in the middle does so by chance.
    """
    if set().union(*map(_pads, old)) != set().union(*map(_pads, new)):
        return False
    meeting = []  # the names that are on the same pad of both
    for pin in new:
        alike = _alike(pin, old)
        if alike and not any(other in by_pad[pin["pin"]] for other in alike):
            return False
        if alike and not _is_number(pin) and _word(alike[0]) == _word(pin):
            meeting.append(_word(pin))
    if all(map(_is_number, [*old, *new])):
        return True
    return len(set(meeting)) > 1 and 3 * len(meeting) >= len(new)


def _heirs(by, was, wired):
    nets = {}
    for pin, old in was.items():
        on = {other["net"] for other in old if other["net"]}
        nets[pin] = on.pop() if len(on) == 1 else None
    reached = [other for pin, old in was.items() if nets[pin] for other in old]
    return Heirs(by, nets, was, [pin for pin in wired if pin not in reached])


def _of_one_name(pin, old, numbers_are_names):
    """What follows an "@" tells several pins of one name apart, and may be counted otherwise on another component."""
    if numbers_are_names:
        return [other for other in old if other["pin"] == pin["pin"]]
    return [] if _is_number(pin) else [other for other in old if _word(other) == _word(pin)]


def _alike(pin, old):
    """Those that may do the same: of its name, else with a word of it, as SCL and SCL/SPC."""
    same = [other for other in old if _word(other) == _word(pin)]
    return same or [other for other in old if _words(pin) & _words(other)]


def _words(pin):
    return {word for word in re.findall(r"[A-Z0-9]+", _word(pin)) if not word.isdigit()}


def _word(pin):
    """Its name without what only tells it from others: the 2 of GND@2, and its pad's number in 4-VDD."""
    name = pin["pin"].split("@")[0].upper()
    number, _, rest = name.partition("-")
    return rest if rest and number in _pads(pin) else name


def _is_number(pin):
    return _word(pin).removeprefix("P$").isdigit()  # P$1 is what editors call a first pin


def _pads(pin):
    return set((pin["number"] or "").split())
