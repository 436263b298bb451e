"""Which pins of a new part get the nets of the part whose place it takes: those that are certain."""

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
    by_name = {pin["pin"]: _of_one_name(pin, old, numbers_are_names) for pin in new}
    if len(old) == len(new) == 2:
        _add_the_other(by_name, old)
    wired = [pin for pin in old if pin["net"]]
    if all(any(pin in found for found in by_name.values()) for pin in wired):
        return _heirs("name", by_name, wired)
    by_pad = {pin["pin"]: [other for other in old if _pads(other) & _pads(pin)] for pin in new}
    return _heirs("number", by_pad, wired) if _pads_hold(old, new, by_pad) else _heirs("name", by_name, wired)


def _add_the_other(was, old):
    """Of two pins, once one is known."""
    known = [pin for found in was.values() for pin in found]
    if len(known) == 1:
        pin = next(pin for pin, found in was.items() if not found)
        was[pin] = [other for other in old if other not in known]


def _pads_hold(old, new, by_pad):
    """Whether a pad's number means the same on both parts, which needs the same pads.

    Each pin that has its like on the old part must have it on that pad; mere numbers say no more. Else two names have
    to meet so, and a third of the pins: a ground in the middle does so by chance.
    """
    if set().union(*map(_pads, old)) != set().union(*map(_pads, new)):
        return False
    alike = [(pin, found) for pin in new if (found := _alike(pin, old))]
    if not all(any(other in by_pad[pin["pin"]] for other in found) for pin, found in alike):
        return False
    names = [_word(pin) for pin, found in alike if not _is_number(pin) and _word(found[0]) == _word(pin)]
    return all(map(_is_number, [*old, *new])) or len(set(names)) > 1 and 3 * len(names) >= len(new)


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
