"""What of a device reaches the board, and in what two copies of it differ."""

from xml.etree.ElementTree import Element

from eagle_form import TOP, number
from sch_library import attributes_of, named

# What a pad has that doesn't say otherwise.
_USUAL = {"shape": "round", "rot": "R0", "stop": "yes", "cream": "yes"}


class BoardFacts:
    """Of a variant of a deviceset, in one technology. `variant` is None when a damaged copy lacks it."""

    def __init__(self, library, deviceset, variant, technology):
        variant = Element("device") if variant is None else variant
        several_gates = len(deviceset.findall("gates/gate")) > 1
        self.footprint = variant.get("package") or ""
        self.pins = {}
        for connect in variant.findall("connects/connect"):
            pin = f"{connect.get('gate')}.{connect.get('pin')}" if several_gates else connect.get("pin")
            self.pins[pin] = " ".join(sorted({*self.pins.get(pin, "").split(), *connect.get("pad", "").split()}))
        package = named(library, "packages/package", self.footprint)
        self.pads = {} if package is None else dict(map(_pad, _drilled_or_copper(package)))
        self.attributes = _attributes(named(variant, "technologies/technology", technology))

    def differences(self, now):
        """Between this copy and the library's -> footprint?, pinPads?, pads?, attributes?"""
        changed = sorted(pad for pad in self.pads.keys() & now.pads.keys() if self.pads[pad] != now.pads[pad])
        pads = {
            "added": sorted(now.pads.keys() - self.pads.keys()),
            "removed": sorted(self.pads.keys() - now.pads.keys()),
            "changed": changed,
        }
        found = {
            "footprint": _changes({"": self.footprint}, {"": now.footprint}).get(""),
            "pinPads": _changes(self.pins, now.pins),
            "pads": pads if any(pads.values()) else None,
            "attributes": _changes(self.attributes, now.attributes),
        }
        return {name: rows for name, rows in found.items() if rows}


def _changes(old, now):
    return {
        name: {"held": old.get(name), "library": now.get(name)}
        for name in sorted(old.keys() | now.keys())
        if old.get(name) != now.get(name)
    }


def _attributes(technology):
    """Those with a value: Fusion also lists the names of empty ones."""
    found = {} if technology is None else attributes_of(technology)
    return {name: value for name, value in found.items() if value}


def _drilled_or_copper(package):
    return [one for one in package if one.tag in ("smd", "pad", "hole")]


def _pad(element):
    """(name, what the fab makes of it), however a file writes its numbers and what it leaves out."""
    sizes = [round(number(element, name), 4) + 0.0 for name in ("x", "y", "dx", "dy", "drill", "diameter", "roundness")]
    on_top = number(element, "layer", TOP) == TOP  # the bottom has another number in boards with more layers
    rest = [element.get(name, usual) for name, usual in _USUAL.items()]
    name = element.get("name") or "hole at {:g}, {:g}".format(*sizes)
    return name, (element.tag, *sizes, on_top, *rest)
