"""Which pins of a new part get the nets of the part whose place it takes."""

import re
from typing import NamedTuple


class Heirs(NamedTuple):
    by: str  # "name", or "number" where the pins' names don't tell
    nets: dict  # {pin of the new part: net or None}
    was: dict  # {pin of the new part: the old pins that it stands for}
    without: list  # the old pins whose nets no new pin gets


def heirs(old, new, same_component, connectors=False):
    """`old` and `new` are the pins of both parts, rows with `pin` and `number` (their pads), the old ones with `net`.

    By their names, when the new part has all those that are wired. Mere numbers are names within one component only:
    its pin 1 is pin 1 on whichever pad. Else by their pads, if the names bear that out; if not, only what has a name
    in both is sure. Of two connectors, one may have more contacts.
    """
    by_name = {pin["pin"]: _of_one_name(pin, old) for pin in new}
    by_pad = {pin["pin"]: [other for other in old if _pads(other) & _pads(pin)] for pin in new}
    wired = [pin for pin in old if pin["net"]]
    meet = [pin for pin in wired if any(pin in found for found in by_name.values())]
    if len(meet) == len(wired) and (same_component or not all(map(_is_number, wired))):
        return _heirs("name", by_name, wired)
    if _pads_hold(old, new, by_pad, connectors):
        return _heirs("number", by_pad, wired)
    return _heirs("name", {pin["pin"]: [] if _is_number(pin) else by_name[pin["pin"]] for pin in new}, wired)


def _pads_hold(old, new, by_pad, connectors):
    """Whether a pad's number means the same on both parts.

    Each pin that has its like on the old part must have it on that pad, and a third of the pins must have one: grounds
    meet by chance. Mere numbers tell nothing, and count between parts with the same pads: pad 2 of a crystal with four
    is its ground. Connectors count their contacts from the same end.
    """
    alike = {pin["pin"]: _alike(pin, old) for pin in new}
    held = [any(other in by_pad[pin] for other in found) for pin, found in alike.items() if found]
    if all(map(_is_number, old)) or all(map(_is_number, new)):
        before, now = (set().union(*map(_pads, pins)) for pins in (old, new))
        return all(held) and (before == now or connectors and (before < now or now < before))
    return all(held) and 3 * len(held) >= len(new)


def _heirs(by, was, wired):
    nets = {}
    for pin, old in was.items():
        on = {other["net"] for other in old}
        nets[pin] = on.pop() if len(on) == 1 else None
    reached = [other for pin, old in was.items() if nets[pin] for other in old]
    return Heirs(by, nets, was, [pin for pin in wired if pin not in reached])


def _of_one_name(pin, old):
    """Several pins of one name are told apart by what follows an "@", which may be counted otherwise."""
    same = [other for other in old if other["pin"].upper() == pin["pin"].upper()]
    return same or [other for other in old if _word(other) == _word(pin)]


def _alike(pin, old):
    """Those that may do the same: of its name, else with a word of it, as SCL and SCL/SPC."""
    return _of_one_name(pin, old) or [other for other in old if _words(pin) & _words(other)]


def _words(pin):
    return {word for word in re.findall(r"[A-Z0-9]+", _word(pin)) if not word.isdigit()}


def _word(pin):
    """Its name without what only tells it from others: the 2 of GND@2, and its pad's number in 4-VDD."""
    name = pin["pin"].split("@")[0].upper()
    number, _, rest = name.partition("-")
    return rest if rest and number in _pads(pin) else name


def _is_number(pin):
    return _word(pin).removeprefix("P$").isdigit()  # P$1 is what editors call a first pin or pad


def _pads(pin):
    return {pad.removeprefix("P$") for pad in (pin["number"] or "").split()}
