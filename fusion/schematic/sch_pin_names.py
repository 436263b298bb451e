"""What a pin of a part is called, and which one a caller means.

A pin goes by its own name: VIN, or 3.3V. Where that could mean another pin as well, its gate stands before it: G$2.B of
a double transistor. Before either can stand the part: Q2.G$2.B.
Digits are a pad's number first. Any other word is a pin's name first: a jack's pad GND can be its switch contact.
Last, one word of a pin's name does: SCK for PB1(SCK).
"""

import re
from collections import Counter

from refusals import the_one


def with_names(pins):
    """The rows of all pins of one part, each with the `name` that leads back to it alone."""
    meanings = Counter(pin["pin"] for pin in pins)  # how many pins a name could mean
    meanings.update({pad for pin in pins for pad in _pads(pin) if pad.isdigit() and pad != pin["pin"]})
    return [{**pin, "name": _with_gate(pin) if meanings[pin["pin"]] > 1 else pin["pin"]} for pin in pins]


def pin_called(part, pins, name):
    """The row of the pin that the caller means; None when none is called so.

    `pins` has those of all gates of the part. A name that fits several is refused: not even grounds are always one net.
    """
    return the_one(
        "pin",
        f"{part}.{name}",
        fitting(pins, str(name)),
        lambda pin: {"designator": part, "pin": pin["name"], "pad": pin["number"]},
        f"Pass pin as a candidate has it; where a pin is written with its part, as in from and to, {part}.PIN.",
    )


def fitting(pins, name):
    """The rows of those that a name can mean: by the strictest reading that fits any."""
    low, pads = name.lower(), set(name.split())

    def on_pads(pin):
        """One pin can have several pads: each will do, and all of them as answers list them."""
        return pads and pads <= _pads(pin)

    if name.isdigit():
        on_pad = [pin for pin in pins if on_pads(pin)]
        if on_pad:
            return on_pad + [pin for pin in pins if pin["pin"] == name and pin not in on_pad]
    readings = (
        lambda pin: name == pin["pin"],
        lambda pin: name == _with_gate(pin),
        lambda pin: low in (pin["pin"].lower(), _with_gate(pin).lower()),
        # What is GND@1 in the library is shown as GND.
        lambda pin: low in (shown_name(pin["pin"]), shown_name(_with_gate(pin))),
        on_pads,
        lambda pin: name.startswith(f"{pin['gate']}.") and name.removeprefix(f"{pin['gate']}.") in _pads(pin),
        lambda pin: low in _words(pin["pin"]),
    )
    for fits in readings:
        if found := [pin for pin in pins if fits(pin)]:
            return found
    return []


def pads_called(pins, name):
    """The numbers of the pads that a name means: one pad by its own, else all those of the pin that it fits alone."""
    on_pad = [pin for pin in pins if name in _pads(pin)]
    if on_pad and on_pad[0]["pin"] != name:
        return [name]
    found = on_pad or fitting(pins, name)
    return sorted(_pads(found[0])) if len(found) == 1 else []


def _pads(pin):
    return set((pin["number"] or "").split())


def _with_gate(pin):
    return f"{pin['gate']}.{pin['pin']}"


def _words(name):
    """RESET of !RESET, SCK and PB1 of PB1(SCK), V+ of P$V+; no mere numbers."""
    words = (word.strip("!~#\\ ").removeprefix("p$") for word in re.split("[()/]", shown_name(name)))
    return {word for word in words if word and not word.isdigit()}


def shown_name(name):
    """As the symbol writes it, in small letters."""
    return name.lower().split("@")[0]
