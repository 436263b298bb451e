"""A short wire out of a pin, with a label that points away from the part."""

from typing import NamedTuple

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


class Stub(NamedTuple):
    pin: dict
    net: str
    way: list
    label: dict  # its x, y, rot and xref; None without one
    lies_on: list  # what wire and label couldn't avoid

    def commands(self, room):
        commands = [confirmed("YES", f"NET {quoted(self.net)} {at_points(self.way)}")]
        if self.label:
            options = "XREF " * (self.label["xref"] == "yes") + self.label["rot"]
            on_wire = room.clear_point(*self.way[-2:])
            commands.append(f"LABEL {options} {at_point(on_wire)} {at_point(self.way[-1])};")
        return commands


def tidy_stubs(sheet, asked):
    """For (pin, net, kind, length) each: the room with all of them, {index: stub}, and {index: why there is none}.

    What finds no room goes before the others the next time.
    """
    order, best = list(range(len(asked))), None
    for _ in range(_TRIES):
        room, stubs, failed = Room(sheet), {}, {}
        for pin, net, *_ in asked:  # pins that face each other can be meant for one net
            room.nets.join(net, room.net_of(pin))
        for index in order:
            try:
                stubs[index] = tidy_stub(room, *asked[index])
            except Refused as refused:
                failed[index] = refused.answer
        if best is None or len(failed) < len(best[2]):
            best = room, dict(sorted(stubs.items())), failed
        if not failed:
            break
        order.sort(key=lambda index: index not in failed)
    return best


def tidy_stub(room, pin, net, kind="label", length=None):
    """The one that lies on least; as long as asked, and straight, where there is a `length`."""
    best, least = None, None
    near = room.within([*shifted(pin["at"], (-_REACH, -_REACH)), *shifted(pin["at"], (_REACH, _REACH))])
    for way, side in _ways(pin, length):
        if length is None and near.touched(way, net):
            continue
        x, y = way[-1]
        label = {"x": x, "y": y, "rot": _TURNS[side], "xref": "yes" if kind == "port" else "no"}
        box, texts = label_box(net, label), []
        lies_on, crowding = near.crossed(way), near.crossings(way) + _IN_THE_WAY * near.shut_in(way, pin)
        if kind != "wire":
            lies_on, crowding = list(dict.fromkeys(lies_on + near.covered(box))), crowding + near.crowding(box)
            texts = near.texts_under(box)
        cost = len(lies_on) * _ON_A_SYMBOL + crowding
        if best is None or cost < least:
            best, least = Stub(pin, net, way, None if kind == "wire" else label, lies_on + texts), cost
        if not cost:
            break
    if best is None:
        sfail("no_room", f"Each short wire out of {pin_name(pin)} would touch another net: make room round it first")
    room.add_wire(best.way, net)
    if best.label:
        room.add_label(net, label_box(net, best.label))
    return best


def turn_towards(start, end):
    """How a label turns that runs on in the direction of a wire from start to end."""
    x, y = end[0] - start[0], end[1] - start[1]
    return _TURNS[("right" if x > 0 else "left") if abs(x) >= abs(y) else ("top" if y > 0 else "bottom")]


def _ways(pin, length):
    """(way, the side to which its label points): straight ones, then those with a corner."""
    start, side = tuple(pin["at"]), pin["side"]
    for steps in (length / GRID,) if length else _STRAIGHT:
        yield [start, shifted(start, OUTWARD[side], steps * GRID)], side
    if length:
        return
    for out in (1, 2, 3, 0.5):
        corner = shifted(start, OUTWARD[side], out * GRID)
        for along in range(1, 9):
            for beside in _BESIDE[side]:
                way = [start, corner, shifted(corner, OUTWARD[beside], along * GRID)]
                yield way, side
                yield way, beside
