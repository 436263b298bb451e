"""Which pins of a new part get the nets of the part whose place it takes: those that are certain.

A new pin that stands for one of the old part is called its heir.
"""

from typing import NamedTuple


class Heirs(NamedTuple):
    by: str  # "name", or "number" where the pads tell
    nets: dict  # {pin of the new part: net or None}
    was: dict  # {pin of the new part: the old pins that it stands for}
    without: list  # the old pins whose nets no new pin gets


def heirs(old, new, numbers_are_names):
    """`old` and `new` are the pins of both parts, rows with `pin` and `number` (their pads), the old ones with `net`.

    A pin of the same name is certain. Mere numbers are names within one component, whose pin 1 is pin 1 on whichever
    pad, and on what works either way round. Elsewhere they count where they are on the same pads.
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
    """Whether a pad's number means the same on both parts: only where no name could tell that it doesn't.

    An RGB LED has its common cathode on the pad on which another one has its common anode.
    """
    return (
        set().union(*map(_pads, old)) == set().union(*map(_pads, new))
        and all(map(_is_number, [*old, *new]))
        and all(other in by_pad[pin["pin"]] for pin in new for other in old if _word(other) == _word(pin))
    )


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


def _word(pin):
    """Its name without what only tells it from others: the 2 of GND@2, its pad's number in 4-VDD, an editor's P$."""
    name = pin["pin"].split("@")[0].upper().removeprefix("P$")
    number, _, rest = name.partition("-")
    return rest if rest and number in _pads(pin) else name


def _is_number(pin):
    return _word(pin).isdigit()


def _pads(pin):
    return set((pin["number"] or "").split())
