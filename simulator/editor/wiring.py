"""The nets and buses of one schematic sheet: what touches what, joining and splitting."""

import re
from xml.etree.ElementTree import Element, SubElement

from editor.command_line import capitals
from editor.geometry import NEAR, at, distance_to_line, ends, on_wire, put, same
from editor.placement import Placement

_AUTOMATIC = re.compile(r"[NB]\$\d+")


class Declined(Exception):
    """The answer to a question was no: the whole command changes nothing."""


class Wiring:
    """Made anew for each command. `ask` gets a question and answers True for yes."""

    def __init__(self, schematic, sheet, ask):
        self.schematic = schematic
        self.sheet = sheet
        self.placement = Placement(schematic)
        self._ask = ask

    # Looking

    def lines(self, kind="net"):
        """(net, segment) for all segments of the sheet's nets, or of its buses for "bus"."""
        section = {"net": "nets", "bus": "busses"}[kind]
        return [(line, segment) for line in self.sheet.iterfind(f"{section}/{kind}") for segment in line]

    def line_of(self, segment):
        return next(line for kind in ("net", "bus") for line, own in self.lines(kind) if own is segment)

    def names(self, kind="net"):
        """On all sheets. Nets inside modules have names of their own."""
        return {line.get("name") for line in self.schematic.iterfind(f"sheets/sheet/*/{kind}")}

    def spelled(self, name, kind="net"):
        """As the net or bus of that name is called already, in whichever case; a new one gets capitals."""
        known = (one for one in self.names(kind) if one.upper() == name.upper())
        return next(known, capitals(name))

    def pins(self):
        """{(part, gate, pin): its point} for the whole sheet."""
        points = {}
        for instance in self.sheet.iterfind("instances/instance"):
            for pin, point in self.placement.pins(instance):
                points[instance.get("part"), instance.get("gate"), pin] = point
        return points

    def directions(self):
        """{(part, gate, pin): "in", "out", "pas" ...} for the whole sheet."""
        return {
            (instance.get("part"), instance.get("gate"), pin.get("name")): pin.get("direction", "io")
            for instance in self.sheet.iterfind("instances/instance")
            for pin in self.placement.symbol(instance).iterfind("pin")
        }

    def segment_of_pin(self, key):
        """None for a pin that isn't wired."""
        for _, segment in self.lines():
            if any(_pin_key(ref) == key for ref in segment.iterfind("pinref")):
                return segment
        return None

    # Joining

    def add_segment(self, name, kind="net"):
        """An empty segment of the net or bus of that name; without a name, of a new one."""
        section = self.sheet.find({"net": "nets", "bus": "busses"}[kind])
        name = self.spelled(name, kind) if name else self._free_name(kind)
        line = next((line for line in section if line.get("name") == name), None)
        if line is None:
            line = SubElement(section, kind, name=name)
            if kind == "net":
                line.set("class", self._net_class(name))
        return SubElement(line, "segment")

    def join(self, segment, points):
        """Connects the segment with the pins, wires and segments that it meets at these points; answers the whole.

        Raises Declined when that would join two nets and the answer to the question is no.
        """
        kind = self.line_of(segment).tag
        pins = self.pins() if kind == "net" else {}
        for key in [key for key, pin in pins.items() if any(same(pin, point) for point in points)]:
            other = self.segment_of_pin(key)
            if other is None:
                part, gate, pin = key
                SubElement(segment, "pinref", part=part, gate=gate, pin=pin)
                if self.directions()[key] == "sup" and _AUTOMATIC.fullmatch(self.line_of(segment).get("name")):
                    # From memory of EAGLE, and so in all designs seen: a supply symbol names its net.
                    self.rename(self.line_of(segment).get("name"), pin)
            elif other is not segment:
                segment = self._merge(segment, other)
        for _, other in self.lines(kind):
            touched = any(on_wire(wire, point) for wire in other.iterfind("wire") for point in points)
            if touched and other is not segment:
                segment = self._merge(segment, other)
        return segment

    def _merge(self, segment, other):
        line, other_line = self.line_of(segment), self.line_of(other)
        if line is not other_line:
            self.connect(line.get("name"), other_line.get("name"), line.tag)
            line, other_line = self.line_of(segment), self.line_of(other)
        other_line.remove(other)
        segment.extend(other)
        return segment

    def connect(self, name, other, kind="net"):
        """Makes two nets one, on all sheets. A name that somebody gave outlives an automatic one."""
        if not self._ask(f"Connect {kind} {other} and {name}?"):
            raise Declined
        if _AUTOMATIC.fullmatch(name) and not _AUTOMATIC.fullmatch(other):
            name, other = other, name
        self.rename(other, name, kind)

    def rename(self, old, new, kind="net", sheets=None):
        """On all sheets, or on those. Where the new name is there already, the two become one."""
        for sheet in self.schematic.findall("sheets/sheet") if sheets is None else sheets:
            section = sheet.find({"net": "nets", "bus": "busses"}[kind])
            line = next((line for line in section if line.get("name") == old), None)
            known = next((line for line in section if line.get("name") == new), None)
            if line is not None and known not in (None, line):
                known.extend(line)
                section.remove(line)
            elif line is not None:
                line.set("name", new)

    # Splitting

    def tidy(self, segment):
        """After wires were taken away: what nothing holds any more goes, and separate pieces become segments.

        The pieces keep the net's name. Answers the new segments.
        """
        line = self.line_of(segment)
        line.remove(segment)
        pins = self.pins()
        pieces = _pieces(segment.findall("wire"))
        segments = [Element("segment") for _ in pieces]
        for piece, new in zip(pieces, segments):
            new.extend(piece)
        for item in segment:
            if item.tag == "wire" or not pieces:
                continue
            if item.tag == "pinref":
                point = pins.get(_pin_key(item))
            else:
                point = at(item) if item.get("x") else None
            distances = [_distance(point, piece) if point else 0 for piece in pieces]
            # A label may stand off its wire; a pin or a junction that no wire reaches is loose.
            if item.tag == "label" or min(distances) <= NEAR:
                segments[distances.index(min(distances))].append(item)
        line.extend(segments)
        if not len(line):
            self.sheet.find({"net": "nets", "bus": "busses"}[line.tag]).remove(line)
        return segments

    def drag(self, moves):
        """Wire ends and junctions follow what moved. `moves` is [(segment, old point, new point)]."""
        for segment in {id(segment): segment for segment, _, _ in moves}.values():
            own = [(old, new) for where, old, new in moves if where is segment]
            for item in list(segment):
                if item.tag == "wire":
                    for x, y in (("x1", "y1"), ("x2", "y2")):
                        put(item, _moved(at(item, x, y), own), x, y)
                    if same(*ends(item)):
                        segment.remove(item)
                elif item.tag == "junction":
                    put(item, _moved(at(item), own))

    def _free_name(self, kind):
        letter = {"net": "N", "bus": "B"}[kind]
        taken = self.names(kind)
        return next(name for name in (f"{letter}${number}" for number in range(1, 1 << 20)) if name not in taken)

    def _net_class(self, name):
        """A net has the same class on every sheet."""
        nets = self.schematic.iterfind("sheets/sheet/nets/net")
        return next((net.get("class") for net in nets if net.get("name") == name), None) or "0"


def _pin_key(pinref):
    return pinref.get("part"), pinref.get("gate"), pinref.get("pin")


def _moved(point, moves):
    return next((new for old, new in moves if same(old, point)), point)


def _pieces(wires):
    """The wires in groups that hang together: they meet where an end of one lies on another."""
    pieces = []
    for wire in wires:
        touched = [piece for piece in pieces if any(_meet(wire, other) for other in piece)]
        pieces = [piece for piece in pieces if piece not in touched]
        pieces.append([wire] + [other for piece in touched for other in piece])
    return pieces


def _distance(point, wires):
    return min(distance_to_line(point, *ends(wire)) for wire in wires)


def _meet(wire, other):
    return any(on_wire(other, end) for end in ends(wire)) or any(on_wire(wire, end) for end in ends(other))
