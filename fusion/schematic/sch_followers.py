"""What hangs on a part that moves: labels, and the far ends of their wires. Fusion leaves them behind."""

from typing import NamedTuple

from board_geometry import Placement, turned
from editor_commands import at_point, confirmed
from sch_geometry import rounded, same, shifted
from sch_sheet import pin_key, pins_on


class Motion(NamedTuple):
    """Turned round the sheet's origin, then shifted: gates that move together have the same."""

    turn: float
    x: float
    y: float

    @classmethod
    def between(cls, old, new):
        """`old` and `new` are placements of one gate."""
        turn = (new.turn - old.turn) % 360
        x, y = turned((old.x, old.y), turn)
        return cls(turn, *rounded((new.x - x, new.y - y)))

    def point(self, point):
        return shifted(turned(point, self.turn), (self.x, self.y))


def commands_along(sheet, motions):
    """Moves what hangs on gates alone that all move alike. `motions` has {(part, gate): its Motion}.

    Answers what goes before the parts, and what follows them. The former is what lies ahead of a pin that comes to the
    end of its own wire, which would be gone then. Where a label stands on a wire's end, a click takes one of the two,
    and the next one the other.
    """
    ahead, behind, turns = [], [], []
    for segment in sheet.segments:
        pins = pins_on(segment.element)
        motions_of_gates = {motions.get((part, gate)) for part, gate, _ in pins}
        if len(motions_of_gates) != 1 or None in motions_of_gates:
            continue
        wires = [wire for wire in sheet.all_wires if wire.segment is segment.element]
        ends = {tuple(rounded(end)) for wire in wires for end in (wire.start, wire.end)}
        if segment.bus or _is_held(sheet, segment, ends):
            continue
        motion = motions_of_gates.pop()
        labels = [label for label in sheet.labels if label.element in list(segment.element)]
        at_pins = [pin["at"] for pin in sheet.pins if pin_key(pin) in pins]  # these ends go with their pins
        points = [label.at for label in labels]
        points += [end for end in ends if not any(same(end, at) for at in at_pins)]
        moves = [(point, motion.point(point)) for point in points]
        arriving = [(at, motion.point(at)) for at in at_pins if any(same(motion.point(at), end) for end in ends)]
        for move in moves:
            makes_room = any(_how_far_ahead(move) > _how_far_ahead(pin) for pin in arriving)
            (ahead if makes_room else behind).append(move)
        if motion.turn:
            turns += [_turned(label, motion) for label in labels]
    return _commands(ahead), _commands(behind) + turns


def _commands(moves):
    moves = sorted(moves, key=_how_far_ahead, reverse=True)  # what is ahead makes room for what follows
    return [confirmed("NO", f"MOVE {at_point(start)} {at_point(end)}") for start, end in moves]


def _how_far_ahead(move):
    (x0, y0), (x1, y1) = move
    return (x1 - x0) * x0 + (y1 - y0) * y0


def _is_held(sheet, segment, ends):
    """Whether the segment hangs on a bus or on a module as well."""
    on_bus = any(bus.passes(end) for bus in sheet.buses for end in ends)
    return on_bus or segment.element.find("portref") is not None


def _turned(label, motion):
    now = Placement.of(label.element)
    turned_to = Placement(degrees=now.degrees + motion.turn, mirrored=now.mirrored)
    return f"ROTATE ={turned_to.rot} {at_point(motion.point(label.at))};"
