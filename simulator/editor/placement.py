"""Where the parts of a schematic stand, and where their pins are."""

from editor.geometry import Turn, at


class Placement:
    """Looks things up in a schematic as it is now; made anew after each change."""

    def __init__(self, schematic):
        self.parts = {part.get("name"): part for part in schematic.iterfind("parts/part")}
        self._libraries = {}
        for library in schematic.iterfind("libraries/library"):
            self._libraries.setdefault(library.get("name"), library)
            self._libraries[library.get("name"), library.get("urn")] = library

    def library(self, part):
        name, urn = part.get("library"), part.get("library_urn")
        return self._libraries.get((name, urn), self._libraries[name])

    def deviceset(self, part):
        return _named(self.library(part).iterfind("devicesets/deviceset"), part.get("deviceset"))

    def device(self, part):
        return _named(self.deviceset(part).iterfind("devices/device"), part.get("device") or "")

    def value(self, part):
        """What stands for >VALUE: a device that takes no value shows its own name."""
        deviceset = self.deviceset(part)
        if part.get("value") is not None or deviceset.get("uservalue") == "yes":
            return part.get("value", "")
        return full_name(deviceset.get("name"), part.get("device") or "", part.get("technology") or "")

    def attributes(self, part):
        """{name: value}: the component's, over them the device's and those of its technology, then the part's own."""
        deviceset, device = self.deviceset(part), self.device(part)
        sets = device.iterfind("att_sets/att_set")
        chosen = (one for one in sets if one.get("name", "") == part.get("technology", ""))
        holders = [(deviceset, "att_values/att_value"), (device, "att_values/att_value")]
        holders += [(one, "att_value") for one in chosen] + [(part, "attribute")]
        return {one.get("name"): one.get("value") for holder, path in holders for one in holder.iterfind(path)}

    def symbol(self, instance):
        part = self.parts[instance.get("part")]
        gate = _named(self.deviceset(part).iterfind("gates/gate"), instance.get("gate"))
        return _named(self.library(part).iterfind("symbols/symbol"), gate.get("symbol"))

    def pins(self, instance):
        """(pin's name, its point on the sheet) for every pin of the placed gate."""
        turn = Turn.read(instance.get("rot"))
        x, y = at(instance)
        placed = []
        for pin in self.symbol(instance).iterfind("pin"):
            dx, dy = turn.apply(*at(pin))
            placed.append((pin.get("name"), (x + dx, y + dy)))
        return placed

    def supplies(self, part):
        """True for a symbol such as GND, which gives its net a name."""
        names = {gate.get("symbol") for gate in self.deviceset(part).iter("gate")}
        symbols = [one for one in self.library(part).iterfind("symbols/symbol") if one.get("name") in names]
        pins = [pin for symbol in symbols for pin in symbol.iter("pin")]
        return bool(pins) and all(pin.get("direction") == "sup" for pin in pins)


def full_name(deviceset, device, technology):
    """A "?" in a deviceset's name stands for the variant and a "*" for the technology; else both come at its end."""
    for sign, value in (("*", technology), ("?", device)):
        deviceset = deviceset.replace(sign, value) if sign in deviceset else deviceset + value
    return deviceset


def _named(elements, name):
    return next(element for element in elements if element.get("name") == name)
