"""What the libraries inside a schematic say about its parts: symbols, pins, pads, attributes."""

from functools import cached_property

from board_geometry import Placement, turned
from sch_geometry import rounded
from sch_number_notes import is_note, noted
from sch_pin_names import with_names

_DIRECTIONS = {
    "in": "input",
    "out": "output",
    "oc": "open_collector",
    "pas": "passive",
    "hiz": "hiz",
    "pwr": "power",
    "sup": "supply",
    "nc": "not_connected",
}
PINMAP_ATTRIBUTE = "ZURN_PINMAP"  # the program's own mark on a part, no parameter


class Lib:
    """Looks a part's things up; what a damaged file lacks is None."""

    def __init__(self, schematic):
        self._schematic = schematic
        self.parts = {part.get("name"): part for part in schematic.findall("parts/part")}
        self._pins = {}  # by what is placed

    @cached_property
    def _libraries(self):
        """By name and URN: two libraries of one name can differ in the latter."""
        return {
            (library.get("name"), library.get("urn")): _Library(library)
            for library in self._schematic.findall("libraries/library")
        }

    def library(self, part):
        name, urn = part.get("library"), part.get("library_urn")
        known = self._libraries
        return known.get((name, urn)) or next((known[key] for key in known if key[0] == name), None)

    def named_libraries(self, name):
        """The library elements of that name."""
        return [library.element for key, library in self._libraries.items() if key[0] == name]

    @cached_property
    def notes(self):
        """The program's own attributes of the whole schematic."""
        return {name: text for name, text in self._attributes.items() if is_note(name)}

    @cached_property
    def noted_numbers(self):
        """{order number in capitals: [(value, footprint)]}: what parts it was given to."""
        return noted(self.notes)

    @property
    def global_attributes(self):
        """{name: value} of the whole schematic, as people see and set them."""
        return {name: text for name, text in self._attributes.items() if not is_note(name)}

    @cached_property
    def _attributes(self):
        holder = self._schematic.find("attributes")
        return {} if holder is None else attributes_of(holder)

    @property
    def library_names(self):
        return sorted({name for name, _ in self._libraries})

    def deviceset(self, part):
        library = self.library(part)
        return library and library.devicesets.get(part.get("deviceset"))

    def device(self, part):
        return named(self.deviceset(part), "devices/device", part.get("device") or "")

    def package(self, part):
        device = self.device(part)
        return None if device is None else device.get("package")

    def pads(self, part, package):
        """Where those of a footprint of the part's library lie, in millimetres."""
        library = self.library(part)
        package = named(library and library.element, "packages/package", package)
        pads = [] if package is None else [*package.iter("smd"), *package.iter("pad")]
        return [[float(pad.get("x")), float(pad.get("y"))] for pad in pads]

    def symbol(self, part, gate):
        gate = named(self.deviceset(part), "gates/gate", gate)
        return None if gate is None else self.library(part).symbols.get(gate.get("symbol"))

    def symbol_of(self, instance):
        """The symbol of a placed gate."""
        part = self.parts.get(instance.get("part"))
        return None if part is None else self.symbol(part, instance.get("gate"))

    def pins(self, part):
        """{(gate, pin): its row of `device_pins`}, also of gates that aren't placed."""
        key = tuple(part.get(name) for name in ("library", "library_urn", "deviceset", "device"))
        if key not in self._pins:
            deviceset = self.deviceset(part)
            library = None if deviceset is None else self.library(part).element
            rows = [] if deviceset is None else device_pins(library, deviceset, self.device(part))
            self._pins[key] = {(row["gate"], row["pin"]): row for row in rows}
        return self._pins[key]

    def pin_name(self, ref, gate, pin):
        """Such as Q2.G$2.B; also of a module's port, which has no gate."""
        pins = self.pins(self.parts[ref]) if ref in self.parts else {}
        return f"{ref}.{pins[gate, pin]['name'] if (gate, pin) in pins else pin}"

    def gates(self, part):
        deviceset = self.deviceset(part)
        return [] if deviceset is None else [gate.get("name") for gate in deviceset.findall("gates/gate")]

    def shown_net(self, part, pin):
        """The net that a supply symbol's pin names, wired or not; None for pins of other parts."""
        return pin if part in self.parts and self.is_supply(self.parts[part]) else None

    def is_supply(self, part):
        """True for a symbol such as GND, which names its net."""
        for gate in self.gates(part):
            symbol = self.symbol(part, gate)
            directions = [] if symbol is None else [pin.get("direction") for pin in symbol.findall("pin")]
            if directions and set(directions) == {"sup"}:
                return True
        return False

    def label(self, part):
        """The part's value; without one, component and device, as Fusion calls it on the board and in its bill."""
        return part.get("value") or self.product_name(part)

    def given_value(self, part):
        """The part's value, or "" for the name that stands for none."""
        value = part.get("value", "")
        return "" if value == self.product_name(part) else value

    def product_name(self, part):
        return full_device_name(*(part.get(key) or "" for key in ("deviceset", "device", "technology")))

    @cached_property
    def module_parts(self):
        """The designators that the board gives the parts inside modules."""
        mappings = self._schematic.findall("sch_hier_ref_des_map/part_path_ref_des_mapping")
        named_there = {mapping.get("board_ref_des") for mapping in mappings}
        return sorted((named_there or _parts_in_modules(self._schematic, self._schematic, {})) - set(self.parts))

    def attributes(self, part):
        """{name: value}: those of the library, and over them the part's own."""
        return self.product_attributes(part) | attributes_of(part)

    def product_attributes(self, part):
        """{name: value} as the library has them."""
        technology = named(self.device(part), "technologies/technology", part.get("technology") or "")
        return {} if technology is None else attributes_of(technology)


class _Library:
    def __init__(self, element):
        self.element = element
        self.symbols = {symbol.get("name"): symbol for symbol in element.findall("symbols/symbol")}
        self.devicesets = {one.get("name"): one for one in element.findall("devicesets/deviceset")}


def named(element, path, name):
    """The element of that name; None when there is none, or no `element` to look in."""
    found = [] if element is None else element.findall(path)
    return next((one for one in found if one.get("name", "") == name), None)


def device_pins(library, deviceset, variant):
    """The pins of all gates, each with `gate`, `pin`, the `name` that means it alone, and as `number` its pads."""
    pads = {}
    for connect in [] if variant is None else variant.findall("connects/connect"):
        pads.setdefault((connect.get("gate"), connect.get("pin")), []).extend(connect.get("pad", "").split())
    rows = []
    for gate in deviceset.findall("gates/gate"):
        symbol = named(library, "symbols/symbol", gate.get("symbol"))
        for pin in [] if symbol is None else symbol.findall("pin"):
            key = gate.get("name"), pin.get("name")
            rows.append({"gate": key[0], "pin": key[1], "number": " ".join(pads.get(key, [])) or None})
    return with_names(rows)


def full_device_name(component, device, technology):
    """74*4052 with the device D and the technology HC is 74HC4052D. Without the signs, both come at the end."""
    for sign, value in (("*", technology), ("?", device)):
        component = component.replace(sign, value) if sign in component else component + value
    return component


def _parts_in_modules(schematic, owner, within):
    """EAGLE's boards call them MODULE:PART. `within` has the modules around, {instance: module}."""
    names = set()
    for instance in owner.findall("sheets/sheet/moduleinsts/moduleinst"):
        module = named(schematic, "modules/module", instance.get("module"))
        if module is None or module in within.values():
            continue
        path = {**within, instance.get("name"): module}
        names |= {":".join([*path, part.get("name")]) for part in module.findall("parts/part")}
        names |= _parts_in_modules(schematic, module, path)
    return names


def attributes_of(element):
    """{name: value} of a part, or of a technology."""
    found = element.findall("attribute")
    return {one.get("name"): one.get("value", "") for one in found if one.get("name") != PINMAP_ATTRIBUTE}


def transform(instance, point):
    """Where a point of its symbol lies on the sheet: turned, then mirrored in x, then moved."""
    return Placement.of(instance).point(point)


def pin_side(instance, pin):
    """The side of the body on which the pin leaves it."""
    # At rotation 0 a pin runs from its connection point into the body, towards +x.
    outward = turned((-1.0, 0.0), Placement.of(pin).degrees)
    placement = Placement.of(instance)
    x, y = turned(outward, placement.degrees)
    if placement.mirrored:
        x = -x
    if abs(x) >= abs(y) - 1e-9:  # a turn by 90 degrees leaves a rest in the last digits
        return "left" if x < 0 else "right"
    return "bottom" if y < 0 else "top"


def sheet_pins(lib, sheet):
    """One row for each pin of the parts on the sheet."""
    rows = []
    for instance in sheet.findall("instances/instance"):
        ref, gate = instance.get("part"), instance.get("gate")
        symbol = lib.symbol_of(instance)
        if symbol is None:
            continue
        for pin in symbol.findall("pin"):
            direction = pin.get("direction", "io")
            rows.append(
                {
                    "ref": ref,
                    **lib.pins(lib.parts[ref])[gate, pin.get("name")],
                    "at": rounded(transform(instance, (float(pin.get("x")), float(pin.get("y"))))),
                    "side": pin_side(instance, pin),
                    "electrical": _DIRECTIONS.get(direction, direction),
                    "lengthClass": pin.get("length", "long"),
                }
            )
    return rows
