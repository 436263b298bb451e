"""Which pins of a new part get the nets of the part whose place it takes."""

from typing import NamedTuple


class Heirs(NamedTuple):
    by: str  # "name", or "number" where the pins' names don't tell
    nets: dict  # {pin of the new part: net or None}
    was: dict  # {pin of the new part: the old pins that it stands for}
    without: list  # the old pins whose nets no new pin gets


def heirs(old, new):
    """`old` and `new` are the pins of both parts, rows with `pin` and `number` (their pads), the old ones with `net`.

    By their names, when the new part has all those that are wired. Else by their pads, but a pad that has another name
    now proves that the numbers mean other things: then only what has a name in both is sure.
    """
    by_name = {pin["pin"]: _of_one_name(pin, old) for pin in new}
    by_pad = {pin["pin"]: [other for other in old if _pads(other) & _pads(pin)] for pin in new}
    wired = [pin for pin in old if pin["net"]]
    meet = [pin for pin in wired if any(pin in found for found in by_name.values())]
    named = [pin for pin in new if by_name[pin["pin"]] and not _word(pin).isdigit()]
    if len(meet) == len(wired) and any(not _word(pin).isdigit() for pin in wired):
        return _heirs("name", by_name, wired)
    if not all(any(other in by_pad[pin["pin"]] for other in by_name[pin["pin"]]) for pin in named):
        return _heirs("name", {pin["pin"]: by_name[pin["pin"]] if pin in named else [] for pin in new}, wired)
    if not any(by_pad.values()):  # as pads 1 and 2 on one side, A and C on the other
        return _heirs("name", by_name, wired)
    return _heirs("number", by_pad, wired)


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


def _word(pin):
    return pin["pin"].split("@")[0].upper()


def _pads(pin):
    return set((pin["number"] or "").split())
