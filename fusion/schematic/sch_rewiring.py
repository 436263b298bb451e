"""Brings nets onto the pins of a part that took another's place.

Fusion leaves the wires where the old pins were. A pin that stands there now though the net isn't its own is cut
off. Each pin whose net ends elsewhere gets a wire from there or, where that would touch something, a short one with its
label.
"""

import math

from editor_lines import at_point, at_points, confirmed, quoted, straight
from sch_geometry import NEAR, distance_to_line, shifted
from sch_routes import OUTWARD, same_net
from sch_sheet import Sheet, Wire, pin_key

_STUB = 2.54  # mm
_GAPS = (3 * _STUB, 2 * _STUB, _STUB)  # beside a pin that is cut off: sch_connect's own stub has room in the first


def bring_nets(edit, name, heirs):
    """Answers the pins that got none, because nothing could be drawn to them."""
    cuts = [cut for pin in _pins(edit, name) for cut in _cuts(edit.now, pin, heirs.nets.get(pin["pin"]))]
    places = {}
    for wire, place in cuts:
        places.setdefault(wire.element, (wire, []))[1].append(place)
    if cuts:
        edit.again([line for wire, at in places.values() for line in _cut(edit.now, wire, at)])
    drawn = list(edit.now.wires)
    lines = []
    for pin in _pins(edit, name):
        net = heirs.nets.get(pin["pin"])
        if net and not same_net(pin["net"], net):
            starts = [old["at"] for old in heirs.was[pin["pin"]] if same_net(old["net"], net)]
            lines += _connect(edit.now, drawn, pin, net, starts)
    if lines:
        edit.again(lines)
    return [pin for pin in _pins(edit, name) if heirs.nets.get(pin["pin"]) and pin["net"] is None]


def moved_nets(edit, name):
    """Pins of other parts, on any sheet, that are on another net than before."""
    moved = []
    for number, (old, new) in enumerate(zip(edit.before.sheets, edit.after.sheets), 1):
        now = Sheet(edit.after, number, new).pin_nets
        was = Sheet(edit.before, number, old).pin_nets
        moved += [key for key in was.keys() | now.keys() if key[0] != name and was.get(key) != now.get(key)]
    return sorted(f"{part}.{pin}" for part, _, pin in moved)


def _pins(edit, name):
    return [pin for pin in edit.now.pins if pin["ref"] == name]


# Cutting


def _cuts(sheet, pin, net):
    """(wire, the pin's place) for each wire of another net that touches the pin."""
    return [(wire, pin["at"]) for wire in sheet.wires if wire.passes(pin["at"]) and not same_net(wire.net, net)]


def _cut(sheet, wire, places):
    """Takes the wire away, and draws what of it lies farther from these places, with its net's label."""
    lines = [f"DELETE {at_point(sheet.point_on(wire))};"]
    if any(sheet.ends_at(end) == 1 for end in (wire.start, wire.end)):  # it led nowhere else
        return lines
    length = math.dist(wire.start, wire.end)
    gap = next((gap for gap in _GAPS if length >= gap + _STUB / 2), length * 2 / 3)
    edges = [-gap, *sorted(math.dist(wire.start, place) for place in places), length + gap]
    for low, high in zip(edges, edges[1:]):
        if high - low - 2 * gap > NEAR:
            start, end = (_along(wire, distance / length) for distance in (low + gap, high - gap))
            lines.append(confirmed("NO", straight(f"NET {quoted(wire.net)} {at_points([start, end])}")))
            free = end if high <= length else start
            lines.append(f"LABEL {at_point(_along_line(start, end, 0.5))} {at_point(free)};")
    return lines


def _along(wire, part):
    return _along_line(wire.start, wire.end, part)


def _along_line(start, end, part):
    return tuple(a + (b - a) * part for a, b in zip(start, end))


# Connecting


def _connect(sheet, drawn, pin, net, starts):
    """Commands that bring the net to the pin; none where each way is taken. `drawn` gets the new wires."""
    for wire in drawn:
        if same_net(wire.net, net) and wire.passes(pin["at"]):  # it touches the pin, and Fusion hasn't connected them
            far = max((wire.start, wire.end), key=lambda end: math.dist(end, pin["at"]))
            return [_net(net, pin["at"], far)]
    for start in starts:
        ends_there = any(same_net(wire.net, net) and wire.ends_at(start) for wire in drawn)
        if ends_there and _way_is_free(sheet, drawn, pin, net, start, pin["at"]):
            drawn.append(Wire(net, False, tuple(start), tuple(pin["at"]), None, None))
            return [_net(net, start, pin["at"])]
    for length in (_STUB, _STUB / 2):
        end = shifted(pin["at"], OUTWARD[pin["side"]], length)
        if _way_is_free(sheet, drawn, pin, net, pin["at"], end):
            drawn.append(Wire(net, False, tuple(pin["at"]), end, None, None))
            label = f"LABEL {at_point(_along_line(pin['at'], end, 0.5))} {at_point(end)};"
            return [_net(net, pin["at"], end), label]
    return []


def _net(net, start, end):
    return confirmed("NO", straight(f"NET {quoted(net)} {at_points([start, end])}"))


def _way_is_free(sheet, wires, own_pin, net, start, end):
    """Whether a wire of the net meets no other pin and no other net between these points; it may cross wires."""
    foreign = [wire for wire in wires if not same_net(wire.net, net)]
    points = [pin["at"] for pin in sheet.pins if pin_key(pin) != pin_key(own_pin) and not same_net(pin["net"], net)]
    points += [point for wire in foreign for point in (wire.start, wire.end)]
    if any(distance_to_line(point, start, end) <= NEAR for point in points):
        return False
    return not any(wire.passes(start) or wire.passes(end) for wire in foreign)
