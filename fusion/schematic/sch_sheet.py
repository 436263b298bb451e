"""One sheet of a schematic: its nets and buses, what is drawn of them, and how its items are named.

EAGLE gives the items on a sheet no names. So an item's identifier says what it is and where: it holds until the item
moves.
"""

from functools import cached_property
from typing import NamedTuple
from xml.etree.ElementTree import Element

from board_geometry import Placement, bounds
from refusals import the_one
from sch_arguments import pick_sheet, told_sheet
from sch_geometry import at, distance_to_line, ends, same
from sch_library import named, sheet_pins, transform
from sch_pin_names import pin_called
from sch_reading import sfail


class Segment(NamedTuple):
    """What hangs together of a net or a bus."""

    net: str
    bus: bool
    element: Element


class Wire(NamedTuple):
    net: str
    bus: bool
    start: tuple
    end: tuple
    segment: Element
    element: Element

    @property
    def id(self):
        return wire_id("bus" if self.bus else "wire", self.start, self.end)

    def passes(self, point):
        return self.distance(point) <= 1e-3

    def distance(self, point):
        return distance_to_line(point, self.start, self.end)

    def ends_at(self, point):
        return same(self.start, point) or same(self.end, point)


class Label(NamedTuple):
    net: str
    bus: bool
    at: tuple
    rotation: str
    xref: str
    element: Element

    @property
    def id(self):
        return point_id("label", self.at)


class Text(NamedTuple):
    text: str
    at: tuple
    element: Element

    @property
    def id(self):
        return point_id("text", self.at)


def sheets_with(snapshot, part, gate=None):
    """The numbers of the sheets that show that gate of the part; without one, any."""
    return [
        number
        for number, sheet in enumerate(snapshot.sheets, 1)
        if any(
            instance.get("part") == part and gate in (None, instance.get("gate"))
            for instance in sheet.findall("instances/instance")
        )
    ]


def gates_placed(snapshot, part):
    """The gates of the part that are on any sheet."""
    placed = snapshot.schematic.findall("sheets/sheet/instances/instance")
    return {instance.get("gate") for instance in placed if instance.get("part") == part}


def all_sheets(snapshot):
    return [Sheet(snapshot, number) for number in range(1, len(snapshot.sheets) + 1)]


def sheet_with(snapshot, args, found_on):
    """The sheet that the call tells, else the only one with what it names by a place or an identifier.

    Other sheets can have something else there. `found_on(sheet)` answers {what is named: the nets that the sheet has
    there}.
    """
    if told_sheet(snapshot.sheets, args) is None:
        found = {sheet.number: found_on(sheet) for sheet in all_sheets(snapshot)}
        with_all = [number for number, there in found.items() if there and all(there.values())]
        with_any = [number for number, there in found.items() if any(there.values())]

        def told(number):
            return {"sheet": number, "has": sorted({name for names in found[number].values() for name in names})}

        asked = ", ".join(next(iter(found.values())))
        if number := the_one("sheet", asked, with_all or with_any, told, "Pass sheet as the one that is meant has it."):
            return Sheet(snapshot, number)
    return Sheet(snapshot, pick_sheet(snapshot.sheets, args))


class Sheet:
    def __init__(self, snapshot, number):
        self.number = number
        self.element = snapshot.sheets[number - 1]
        self.lib = snapshot.lib
        self._snapshot = snapshot

    def pin_called(self, part, name):
        """The row of the one pin of that part that the caller means."""
        if not any(instance.get("part") == part for instance in self.instances):
            sfail("designator_not_found", f"No part {part} on this sheet{self.elsewhere(part)}")
        pins = self.lib.pins(self.lib.parts[part]).values()
        meant = pin_called(part, pins, name)
        if meant is None:
            known = ", ".join(f"{pin['name']} (pad {pin['number']})" if pin["number"] else pin["name"] for pin in pins)
            sfail("pin_not_found", f"{part} has no pin {name} (pins: {known[:300]})")
        key = part, meant["gate"], meant["pin"]
        found = next((pin for pin in self.pins if pin_key(pin) == key), None)
        if found is None:
            sheets = " and ".join(map(str, sheets_with(self._snapshot, part, meant["gate"])))
            where = f"is on sheet {sheets}: pass that sheet" if sheets else "is on no sheet yet: place it first"
            sfail("pin_not_found", f"{part}.{meant['name']}: gate {meant['gate']} of {part} {where}")
        return found

    def elsewhere(self, *parts):
        """What to add when parts are missing here: the sheets that they are on."""
        on = {part: [number for number in sheets_with(self._snapshot, part) if number != self.number] for part in parts}
        rows = [f"{part} is on sheet {' and '.join(map(str, numbers))}" for part, numbers in on.items() if numbers]
        return f" ({', '.join(rows)}: pass that sheet)" if rows else ""

    @cached_property
    def segments(self):
        """Those of the nets, then those of the buses."""
        return [
            Segment(line.get("name"), bus, segment)
            for path, bus in (("nets/net", False), ("busses/bus", True))
            for line in self.element.findall(path)
            for segment in line.findall("segment")
        ]

    @cached_property
    def all_wires(self):
        return [
            Wire(segment.net, segment.bus, *ends(wire), segment.element, wire)
            for segment in self.segments
            for wire in segment.element.findall("wire")
        ]

    @property
    def wires(self):
        return [wire for wire in self.all_wires if not wire.bus]

    @property
    def buses(self):
        return [wire for wire in self.all_wires if wire.bus]

    @cached_property
    def junctions(self):
        """(net, point)"""
        return [
            (segment.net, at(junction))
            for segment in self.segments
            for junction in segment.element.findall("junction")
        ]

    @cached_property
    def labels(self):
        return [
            Label(segment.net, segment.bus, at(label), label.get("rot", "R0"), label.get("xref", "no"), label)
            for segment in self.segments
            for label in segment.element.findall("label")
        ]

    @cached_property
    def texts(self):
        return [Text(text.text or "", at(text), text) for text in self.element.findall("plain/text")]

    def module_box(self, instance):
        """Of a placed module, whose origin is its middle."""
        module = named(self._snapshot.schematic, "modules/module", instance.get("module"))
        size = (0, 0) if module is None else (float(module.get("dx", 0)) / 2, float(module.get("dy", 0)) / 2)
        return bounds([transform(instance, corner) for corner in (size, (-size[0], -size[1]))])

    @cached_property
    def instances(self):
        return self.element.findall("instances/instance")

    @cached_property
    def pins(self):
        """The pins of all parts, each with the `net` that it is on, or None."""
        return [{**row, "net": self.net_of(row)} for row in sheet_pins(self.lib, self.element)]

    def net_of(self, pin):
        """The net that the pin of this row, also one read earlier, is on; None for no net."""
        return self.pin_nets.get(pin_key(pin))

    def symbol_net(self, pin):
        """The net whose name a supply symbol shows; None for the pins of parts, which can be supplies as well."""
        return pin["pin"] if pin["electrical"] == "supply" and pin["ref"] in self._supply_symbols else None

    @cached_property
    def _supply_symbols(self):
        refs = {instance.get("part") for instance in self.instances}
        return {ref for ref in refs if ref in self.lib.parts and self.lib.is_supply(self.lib.parts[ref])}

    @cached_property
    def pin_nets(self):
        """{(part, gate, pin): net}"""
        return {
            pin: segment.net
            for segment in self.segments
            if not segment.bus
            for pin in pins_on(segment.element)
        }

    def point_on(self, wire):
        """Where a click takes this wire."""
        others = [other for other in self.all_wires if other != wire]
        return clear_point(wire.start, wire.end, lambda point: any(other.passes(point) for other in others))

    def ends_at(self, point):
        """How many pins and wire ends meet there; a wire that passes has two. From three on, a junction is needed."""
        wires = sum(1 if wire.ends_at(point) else 2 for wire in self.wires if wire.passes(point))
        return wires + sum(same(pin["at"], point) for pin in self.pins)


def clear_point(start, end, is_taken):
    """The middle of a line, or another place on it when something else passes there."""
    points = [tuple(a + (b - a) * part for a, b in zip(start, end)) for part in (0.5, 0.375, 0.625, 0.25, 0.75)]
    return next((point for point in points if not is_taken(point)), points[0])


def pin_key(pin):
    """Of a pin's row."""
    return pin["ref"], pin["gate"], pin["pin"]


def pins_on(element):
    """The keys of the pins that a net, or a segment of it, joins."""
    return [(ref.get("part"), ref.get("gate"), ref.get("pin")) for ref in element.iter("pinref")]


def pin_name(pin):
    return f"{pin['ref']}.{pin['name']}"


def wire_id(kind, start, end):
    """`kind` is "wire", "bus" or "entry". Both directions give the same."""
    first, second = sorted((_rounded(start), _rounded(end)))
    return f"{kind}:{_written(first)},{_written(second)}"


def point_id(kind, point):
    return f"{kind}:{_written(_rounded(point))}"


def _rounded(point):
    return tuple(round(value, 4) + 0.0 for value in point)


def _written(point):
    return ",".join(f"{value:g}" for value in point)


def degrees(element):
    return Placement.of(element).degrees
