"""What hangs on a part that moves: labels, and the far ends of their wires. Fusion leaves them behind."""

from typing import NamedTuple

from board_geometry import Placement, turned
from editor_commands import at_point, confirmed
from sch_geometry import rounded, same, shifted
from sch_sheet import pin_key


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
    """`motions` has {(part, gate): its Motion}. What hangs on anything else as well stays.

    Where a label stands on a wire's end, a click takes one of the two, and the next one the other.
    """
    moves, turns = [], []
    for segment in sheet.segments:
        pins = [(ref.get("part"), ref.get("gate"), ref.get("pin")) for ref in segment.element.findall("pinref")]
        moved = {motions.get(pin[:2]) for pin in pins}
        wires = [wire for wire in sheet.all_wires if wire.segment is segment.element]
        ends = {tuple(rounded(end)) for wire in wires for end in (wire.start, wire.end)}
        is_held = any(bus.passes(end) for bus in sheet.buses for end in ends)
        is_held |= segment.element.find("portref") is not None
        if segment.bus or is_held or len(moved) != 1 or None in moved:
            continue
        motion = moved.pop()
        at_pins = [pin["at"] for pin in sheet.pins if pin_key(pin) in pins]
        labels = [label for label in sheet.labels if any(label.element is one for one in segment.element)]
        points = [label.at for label in labels] + [end for end in ends if not any(same(end, at) for at in at_pins)]
        moves += [(point, motion.point(point)) for point in points]
        for label in labels if motion.turn else ():
            placement = Placement.of(label.element)
            rotation = f"{'M' * placement.mirrored}R{(placement.degrees + motion.turn) % 360:g}"
            turns.append(f"ROTATE ={rotation} {at_point(motion.point(label.at))};")
    # What is ahead goes first, and makes room.
    moves.sort(key=lambda move: -sum((b - a) * a for a, b in zip(*move)))
    return [confirmed("NO", f"MOVE {at_point(start)} {at_point(end)}") for start, end in moves] + turns
