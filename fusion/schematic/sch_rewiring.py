"""Brings nets onto the pins of a part that took another's place.

Fusion leaves the wires where the old pins were. A pin that stands there now though the net isn't its own is cut off.
Each pin whose net ends elsewhere gets a wire from there or, where that would touch something, a short one with a label.
"""

import math

from editor_commands import at_point, at_points, confirmed, quoted, straight
from refusals import Refused
from sch_geometry import NEAR, middle, same
from sch_room import GRID, Room
from sch_routes import corners, free_way, same_net
from sch_sheet import all_sheets
from sch_stubs import WantedStub, tidy_stub, turn_towards

_NEAREST = 5  # pins of a net to which a way is tried
_GAPS = (3 * GRID, 2 * GRID, GRID)  # beside a pin that is cut off, so that it has room for a wire of its own


def bring_nets(edit, name, heirs):
    """A pin to which nothing can be drawn stays open. Answers the nets whose wires were cut; labels join them again."""
    on_other_pins = pins_on_pins(edit, name, heirs)  # no wire can be cut between the two
    pins = [pin for pin in _pins(edit, name) if pin["pin"] not in on_other_pins]
    places_on = {}  # {wire: the pins' places on it}
    for pin in pins:
        for wire in edit.now.wires:
            if wire.passes(pin["at"]) and not same_net(wire.net, heirs.nets.get(pin["pin"])):
                places_on.setdefault(wire, []).append(pin["at"])
    if places_on:
        edit.again([line for wire, places in places_on.items() for line in _cut(edit.now, wire, places)])
    room, due = Room(edit.now), []
    for pin in _pins(edit, name):
        net = heirs.nets.get(pin["pin"])
        if net and not same_net(pin["net"], net) and pin["pin"] not in on_other_pins:
            due.append((pin, net))
            room.nets.join(net, room.net_of(pin))
    lines = [line for pin, net in due for line in _connect(edit.now, room, pin, net, heirs.was[pin["pin"]])]
    if lines:
        edit.again(lines)
    return sorted({wire.net for wire in places_on})


def pins_on_pins(edit, name, heirs):
    """{pin: another part's pin of another net, which stands in the same place}, where Fusion hasn't connected them."""
    others = [pin for pin in edit.now.pins if pin["ref"] != name]
    found = {}
    for pin in _pins(edit, name):
        for other in others:
            other_net = other["net"] or edit.now.symbol_net(other)
            if not pin["net"] and same(pin["at"], other["at"]) and not same_net(other_net, heirs.nets.get(pin["pin"])):
                found[pin["pin"]] = f"{other['ref']}.{other['pin']}"
    return found


def moved_nets(edit, name):
    """Pins of other parts, on any sheet, that are on another net than before. A supply symbol may come to its own."""
    moved = []
    for old, new in zip(all_sheets(edit.before), all_sheets(edit.after)):
        for part, gate, pin in old.pin_nets.keys() | new.pin_nets.keys():
            due = old.pin_nets.get((part, gate, pin)) or edit.before.lib.shown_net(part, pin)
            if part != name and new.pin_nets.get((part, gate, pin)) != due:
                moved.append(f"{part}.{pin}")
    return sorted(moved)


def _pins(edit, name):
    return [pin for pin in edit.now.pins if pin["ref"] == name]


def _cut(sheet, wire, places):
    """Takes the wire away, and draws what leads from these places to something else, with its net's label."""
    lines = [f"DELETE {at_point(sheet.point_on(wire))};"]
    for end in (wire.start, wire.end):
        nearest = min(places, key=lambda place: math.dist(end, place))
        if math.dist(end, nearest) < NEAR or not _leads_on(sheet, wire, end):
            continue
        cut = _end_before(sheet, wire, end, nearest)
        lines.append(_net(wire.net, [end, cut]))
        lines.append(f"LABEL {turn_towards(end, cut)} {at_point(middle(end, cut))} {at_point(cut)};")
    return lines


def _end_before(sheet, wire, start, pin):
    """Where what is left of the wire ends: as far before the pin as there is room, and on no other net."""
    length = math.dist(start, pin)
    gaps = [gap for gap in _GAPS if length >= gap + GRID / 2] + [length * 2 / 3]
    ends = [_along_line(start, pin, 1 - gap / length) for gap in gaps]
    return next((end for end in ends if not _meets_others(sheet, wire.net, end)), ends[0])


def _meets_others(sheet, net, point):
    """Whether another net is there: Fusion draws no wire that ends on it."""
    wires = any(wire.passes(point) and not same_net(wire.net, net) for wire in sheet.wires)
    return wires or any(same(pin["at"], point) for pin in sheet.pins)


def _leads_on(sheet, wire, end):
    """Whether more of its net is there. A wire can also end on another net's without being connected."""
    nets = [pin["net"] for pin in sheet.pins if same(pin["at"], end)]
    nets += [other.net for other in sheet.wires if other != wire and other.passes(end)]
    return any(same_net(net, wire.net) for net in nets)


def _along_line(start, end, part):
    return tuple(a + (b - a) * part for a, b in zip(start, end))


def _connect(sheet, room, pin, net, was):
    """Commands that bring the net to the pin, from where one of the old pins was."""
    at, wires = tuple(pin["at"]), [wire for wire in sheet.wires if same_net(wire.net, net)]
    for wire in wires:
        if wire.passes(at):  # it touches the pin, and Fusion hasn't connected them
            farther_end = max((wire.start, wire.end), key=lambda end: math.dist(end, at))
            return [_net(net, [at, farther_end])]
    for start in [tuple(old["at"]) for old in was if any(wire.ends_at(old["at"]) for wire in wires)]:
        for way in (corners(start, at, "h"), corners(start, at, "v")):
            if not room.touched(way, net) and not room.crossed(way):
                room.add_wire(way, net)
                return [_net(net, way)]
    try:
        return tidy_stub(room, WantedStub(pin, net)).commands(room)
    except Refused:  # no room for a label
        pass
    others = [other for other in sheet.pins if same_net(other["net"], net)]
    for other in sorted(others, key=lambda other: math.dist(other["at"], at))[:_NEAREST]:
        if way := free_way(room, other, pin):
            room.add_wire(way, net)
            return [_net(net, way)]
    return []


def _net(net, way):
    return confirmed("NO", straight(f"NET {quoted(net)} {at_points(way)}"))
