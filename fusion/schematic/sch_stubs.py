"""A short wire out of a pin, with a label that points away from the part."""

import math
from typing import NamedTuple

from board_geometry import bounds, grown
from editor_commands import at_point, at_points, confirmed, quoted
from refusals import Refused
from sch_geometry import shifted
from sch_reading import sfail
from sch_room import GRID, OUTWARD, Room, label_box
from sch_sheet import pin_name

# A text begins at the wire's end and runs on in its direction.
_TURNS = {"right": "R0", "top": "R90", "left": "R180", "bottom": "R270"}
_BESIDE = {"right": ("top", "bottom"), "left": ("top", "bottom"), "top": ("right", "left"), "bottom": ("right", "left")}
_STRAIGHT = (2, 1, 3, 4, 5, 6, 8)  # lengths in grid steps, the usual one first
_REACH = 100  # mm round the pin, farther than any wire with its label
_TRIES = 5
# As bad as so many crossings with texts and wires.
_ON_A_SYMBOL, _IN_THE_WAY = 100, 50


class WantedStub(NamedTuple):
    pin: dict
    net: str
    kind: str = "label"  # "port" has a cross-reference, "wire" no label
    length: float = None  # mm; then the wire is straight


class Stub(NamedTuple):
    pin: dict
    net: str
    way: list
    label: dict  # its x, y, rot and xref; None without one
    lies_on: list  # what wire and label couldn't avoid

    def commands(self, room):
        commands = [confirmed("YES", f"NET {quoted(self.net)} {at_points(self.way)}")]
        if self.label:
            options = self.label["rot"]
            if self.label["xref"] == "yes":
                options = f"XREF {options}"
            on_wire = room.clear_point(*self.way[-2:])
            commands.append(f"LABEL {options} {at_point(on_wire)} {at_point(self.way[-1])};")
        return commands


def tidy_stubs(sheet, wanted):
    """The room with all of them, {index: stub}, and {index: why there is none}.

    What finds no room goes before the others the next time.
    """
    order, best, fewest = list(range(len(wanted))), None, math.inf
    for _ in range(_TRIES):
        room, stubs, refusals = Room(sheet), {}, {}
        for one in wanted:  # pins that face each other can be meant for one net
            room.nets.join(one.net, room.net_of(one.pin))
        for index in order:
            try:
                stubs[index] = tidy_stub(room, wanted[index])
            except Refused as refused:
                refusals[index] = refused.answer
        if len(refusals) < fewest:
            best, fewest = (room, dict(sorted(stubs.items())), refusals), len(refusals)
        if not refusals:
            break
        order.sort(key=lambda index: index not in refusals)
    return best


def tidy_stub(room, wanted):
    """The one that lies on least. It is added to the room."""
    pin, net = wanted.pin, wanted.net
    best, least = None, math.inf
    near = room.within(grown(bounds([pin["at"]]), _REACH))
    for way, side in _ways(pin, wanted.length):
        if wanted.length is None and near.touched(way, net):
            continue
        label = None
        if wanted.kind != "wire":
            x, y = way[-1]
            label = {"x": x, "y": y, "rot": _TURNS[side], "xref": "yes" if wanted.kind == "port" else "no"}
        lies_on, texts, cost = _what_is_there(near, pin, net, way, label)
        if cost < least:
            best, least = Stub(pin, net, way, label, lies_on + texts), cost
        if not cost:
            break
    if best is None:
        sfail("no_room", f"Each short wire out of {pin_name(pin)} would touch another net: make room round it first")
    room.add_wire(best.way, net)
    if best.label:
        room.add_label(net, label_box(net, best.label))
    return best


def _what_is_there(room, pin, net, way, label):
    """(the symbols, the texts under the label, what it costs): 0 where wire and label lie on nothing."""
    symbols, texts = room.crossed(way), []
    crowding = room.crossings(way) + _IN_THE_WAY * room.shut_in(way, pin)
    if label:
        box = label_box(net, label)
        symbols = list(dict.fromkeys(symbols + room.covered(box)))
        texts = room.texts_under(box)
        crowding += room.crowding(box)
    return symbols, texts, len(symbols) * _ON_A_SYMBOL + crowding


def turn_towards(start, end):
    """How a label turns that runs on in the direction of a wire from start to end."""
    x, y = end[0] - start[0], end[1] - start[1]
    if abs(x) >= abs(y):
        return _TURNS["right" if x > 0 else "left"]
    return _TURNS["top" if y > 0 else "bottom"]


def _ways(pin, length):
    """(way, the side to which its label points): straight ones, then those with a corner."""
    start, side = tuple(pin["at"]), pin["side"]
    if length:
        yield [start, shifted(start, OUTWARD[side], length)], side
        return
    for steps in _STRAIGHT:
        yield [start, shifted(start, OUTWARD[side], steps * GRID)], side
    for out in (1, 2, 3, 0.5):
        corner = shifted(start, OUTWARD[side], out * GRID)
        for along in range(1, 9):
            for beside in _BESIDE[side]:
                way = [start, corner, shifted(corner, OUTWARD[beside], along * GRID)]
                yield way, side
                yield way, beside
