"""What a pin of a part is called, and which one a caller means.

A pin goes by its own name: VIN, or 3.3V. Where several gates of the part have a pin of that name, as the halves of a
double transistor do, its gate stands before it: G$2.B. Before either can stand the part: Q2.G$2.B.
A pad's number counts where no pin is called so: a jack's pad GND can be its switch contact.
"""

from collections import Counter

from refusals import the_one


def with_names(pins):
    """The rows of all pins of one part, each with the `name` that leads back to it alone."""
    gates = Counter(pin["pin"] for pin in pins)
    return [{**pin, "name": _with_gate(pin) if gates[pin["pin"]] > 1 else pin["pin"]} for pin in pins]


def pin_called(part, pins, name):
    """The row of the pin that the caller means; None when none is called so.

    `pins` has those of all gates of the part. A name that fits several is refused: not even grounds are always one net.
    """
    return the_one(
        "pin",
        f"{part}.{name}",
        _fitting(pins, str(name)),
        lambda pin: {"designator": part, "pin": pin["name"], "pad": pin["number"]},
        f"Pass pin as a candidate has it; where a pin is written with its part, as in from and to, {part}.PIN.",
    )


def _fitting(pins, name):
    """By the strictest reading that fits any pin."""
    low, pads = name.lower(), set(name.split())
    readings = (
        lambda pin: name == pin["pin"],
        lambda pin: name == _with_gate(pin),
        lambda pin: low in (pin["pin"].lower(), _with_gate(pin).lower()),
        # What is GND@1 in the library is shown as GND.
        lambda pin: low in (shown_name(pin["pin"]), shown_name(_with_gate(pin))),
        # One pin can have several pads: each will do, and all of them as answers list them.
        lambda pin: pads and pads <= set((pin["number"] or "").split()),
    )
    return next((found for fits in readings if (found := [pin for pin in pins if fits(pin)])), [])


def _with_gate(pin):
    return f"{pin['gate']}.{pin['pin']}"


def shown_name(name):
    """As the symbol writes it, in small letters."""
    return name.lower().split("@")[0]
