"""What room a sheet has: what a new wire, label or part would lie on."""

import contextlib
import copy
import math
from typing import NamedTuple

from board_geometry import Placement, bounds, grown
from refusals import Refused
from sch_drawing import body_points, outline_points
from sch_extent import TEXT_SIZE, part_texts, text_corners, text_length
from sch_geometry import NEAR, distance_to_line, ends, same, shifted
from sch_library import transform
from sch_sheet import clear_point, pin_key, pin_name
from sch_shorts import Groups

GRID = 2.54  # mm, on which pins and wires lie
OUTWARD = {"left": (-1, 0), "right": (1, 0), "top": (0, 1), "bottom": (0, -1)}  # how a wire leaves a pin on that side
_CLEAR = 0.5  # mm between a symbol and a text, whose width is only estimated, or a wire
_REFERENCE = "/1.A4"  # what a label with a cross-reference shows behind the net's name
_SMALLEST_FRAME = 100  # mm; one that is empty is told from a logo by its size
_STEPS = 60  # of two grid units, from the place that was asked for to the farthest one tried
REACH = _STEPS * 2 * GRID
_FOR_A_LABEL = 20.32  # mm out of an open pin: a short wire, and a name of some ten letters


class _Thing(NamedTuple):
    """What takes room."""

    what: str  # as answers name it
    box: list
    part: str = ""  # whose symbol it is
    is_label: bool = False


class Room:
    """As the sheet is, and with what was planned since. `nets` tells what belongs together by now."""

    def __init__(self, sheet):
        self.nets = Groups()
        self._sheet = sheet
        self._pins = sheet.pins
        # (start, end, net); a bus is no net of its name.
        self._wires = [(wire.start, wire.end, ("bus", wire.net) if wire.bus else wire.net) for wire in sheet.all_wires]
        # Things. The bodies are the symbols without their pins, with the room round them.
        self._symbols, self._bodies, self._texts = [], [], []
        for instance in sheet.instances:
            self._add_symbol(sheet.lib, instance)
        for module in sheet.element.findall("moduleinsts/moduleinst"):
            self._symbols.append(_Thing(f"module {module.get('name')}", sheet.module_box(module)))
        for label in sheet.labels:
            self.add_label(label.net, label_box(label.net, label.element))
        for text in sheet.texts:
            self._texts.append(_Thing("a text", bounds(text_corners(text.element, text.text))))

    def _add_symbol(self, lib, instance):
        symbol = lib.symbol_of(instance)
        points = [] if symbol is None else [transform(instance, point) for point in outline_points(symbol)]
        if not points:
            return
        part, box = instance.get("part"), bounds(points)
        is_large = min(box[2] - box[0], box[3] - box[1]) > _SMALLEST_FRAME
        if symbol.find("pin") is None and (is_large or any(_holds(box, pin["at"]) for pin in self._pins)):
            # A frame: what stands in it is free, but for its lines.
            lines = [[transform(instance, end) for end in ends(line)] for line in symbol.findall("wire")]
            self._texts += [_Thing("the frame", bounds(line)) for line in lines]
        else:
            self._symbols.append(_Thing(f"symbol {part}", box, part))
            body = [transform(instance, point) for point in body_points(symbol)]
            if body:
                self._bodies.append(_Thing(f"symbol {part}", grown(bounds(body), _CLEAR), part))
        self._texts += [_Thing(f"a text of {part}", bounds(corners)) for _, corners in part_texts(lib, instance)]

    @contextlib.contextmanager
    def trying(self):
        """Where what is planned meanwhile is refused, the room is as before."""
        before = copy.deepcopy(self.nets), self._wires[:], self._texts[:]
        try:
            yield
        except Refused:
            self.nets, self._wires, self._texts = before
            raise

    def within(self, box):
        """What reaches into the box, for many questions about few things. It hears of nothing that is added later."""
        part = copy.copy(self)
        part._pins = [pin for pin in self._pins if _holds(box, pin["at"])]
        part._wires = [wire for wire in self._wires if _overlap(box, bounds(wire[:2]))]
        part._symbols = [symbol for symbol in self._symbols if _overlap(box, symbol.box)]
        part._bodies = [body for body in self._bodies if _overlap(box, body.box)]
        part._texts = [text for text in self._texts if _overlap(box, text.box)]
        return part

    def net_of(self, pin):
        return self.nets.of(pin["net"] or self._sheet.symbol_net(pin) or pin_key(pin))

    def add_wire(self, way, net):
        self._wires += [(start, end, net) for start, end in zip(way, way[1:])]

    def add_label(self, net, box):
        self._texts.append(_Thing(f"label {net}", box, is_label=True))

    def clear_point(self, start, end):
        """Where a click takes the line from start to end, which is in the room already, or another of its net."""
        net = next(self.nets.of(wire[2]) for wire in self._wires if {*wire[:2]} == {start, end})
        others = [wire for wire in self._wires if self.nets.of(wire[2]) != net]
        return clear_point(start, end, lambda point: any(_passes(other[:2], point) for other in others))

    # Wires

    def touched(self, way, net):
        """The pins and wires of other nets that the wire would join, or would seem to join."""
        net, legs = self.nets.of(net), list(zip(way, way[1:]))
        found = [
            f"pin {pin_name(pin)}"
            for pin in self._pins
            if any(_passes(leg, pin["at"]) for leg in legs) and self.net_of(pin) != net
        ]
        for start, end, other in self._wires:
            is_touched = any(_passes(leg, point) for leg in legs for point in (start, end)) or any(
                _passes((start, end), corner) for corner in way
            )
            if is_touched and self.nets.of(other) != net:
                found.append(_wire_of(other))
        return list(dict.fromkeys(found))

    def crossed(self, way):
        """The symbols through which the wire would run. Those in which it begins or ends can't be helped."""
        return _things_on(way, self._symbols)

    def grazed(self, way):
        """The symbols along whose edge it would run, where nobody could tell it from their lines."""
        return _things_on(way, self._bodies)

    def crossings(self, way):
        """How many texts and wires the wire would cross, without being joined to them."""
        return sum(self.crowding(box) for box in _boxes_of_legs(way))

    def texts_crossed(self, way):
        return sum(len(self.texts_under(box)) for box in _boxes_of_legs(way))

    def shut_in(self, way, own):
        """How many other open pins could no longer be wired past the wire."""
        legs = list(zip(way, way[1:]))
        exits = [
            shifted(pin["at"], OUTWARD[pin["side"]], steps * GRID)
            for pin in self._pins
            if not pin["net"] and pin is not own
            for steps in (0.5, 1)
        ]
        return sum(any(_passes(leg, point) for leg in legs) for point in exits)

    # Texts and parts

    def covered(self, box):
        """The symbols that lie under the box, or so near that its text would touch them."""
        box = grown(box, _CLEAR)
        return [symbol.what for symbol in self._symbols if _overlap(box, symbol.box)]

    def under(self, part):
        """What the part's symbols stand on: other symbols, labels and wires."""
        boxes = [symbol.box for symbol in self._symbols if symbol.part == part]
        others = [symbol for symbol in self._symbols if symbol.part != part]
        others += [text for text in self._texts if text.is_label]
        found = [other.what for other in others if any(_overlap(box, other.box) for box in boxes)]
        found += [_wire_of(net) for start, end, net in self._wires if any(_runs_through(b, start, end) for b in boxes)]
        return list(dict.fromkeys(found))

    def crowding(self, box):
        """How many texts, labels and wires lie under the box."""
        return len(self.texts_under(box)) + sum(_runs_through(box, start, end) for start, end, _ in self._wires)

    def texts_under(self, box):
        return [text.what for text in self._texts if _overlap(box, text.box)]

    def free_spot(self, box, pins, near, frame):
        """The nearest place within the frame where a symbol touches nothing; None without one.

        Its `box` and its `pins`, rows with `at` and `side`, are as seen from its own origin. They get room for their
        labels, and leave that of other open pins.
        """
        x1, y1, x2, y2 = frame
        needed = [grown(box, GRID), *label_places(pins)]
        around = bounds([corner for one in needed for corner in (one[:2], one[2:])])
        kept = label_places([pin for pin in self._pins if not pin["net"] and not self._sheet.symbol_net(pin)])
        steps = [2 * GRID * step for step in range(-_STEPS, _STEPS + 1)]
        for by in sorted(((dx, dy) for dx in steps for dy in steps), key=lambda by: math.hypot(*by)):
            spot = shifted(near, by)
            left, bottom, right, top = _moved(around, spot)
            is_inside = x1 <= left and right <= x2 and y1 <= bottom and top <= y2
            if is_inside and all(self._is_free(_moved(one, spot), kept) for one in needed):
                return spot
        return None

    def _is_free(self, box, kept):
        """`kept` are boxes that must stay free."""
        return not self.covered(box) and not self.crowding(box) and not any(_overlap(box, other) for other in kept)


def label_places(pins):
    """The boxes in which the labels of these pins will stand: one for each side of each part."""
    sides = {}
    for pin in pins:
        end = shifted(pin["at"], OUTWARD[pin["side"]], _FOR_A_LABEL)
        sides.setdefault((pin.get("ref"), pin.get("gate"), pin["side"]), []).extend((pin["at"], end))
    return [grown(bounds(points), GRID / 2) for points in sides.values()]


def label_box(net, label):
    """The box round a label; `label` tells its `x`, `y`, `rot`, `size` and `xref`, as its element does."""
    size = float(label.get("size", TEXT_SIZE))
    if label.get("xref") == "yes":  # a flag, which stands on its wire
        length, low, high = text_length(net + _REFERENCE, size), -0.75 * size, 0.75 * size
    else:
        length, low, high = text_length(net, size), 0, size
    placement = Placement.of(label)
    return bounds([placement.point(corner) for corner in ((0, low), (length, high))])


def _things_on(way, things):
    """What the wire runs through, but for what it begins or ends in."""
    legs = list(zip(way, way[1:]))
    return [
        thing.what
        for thing in things
        if any(_runs_through(thing.box, *leg) for leg in legs)
        and not _holds(thing.box, way[0])
        and not _holds(thing.box, way[-1])
    ]


def _boxes_of_legs(way):
    return [grown(bounds(leg), 2 * NEAR) for leg in zip(way, way[1:])]


def _moved(box, by):
    return [*shifted(box[:2], by), *shifted(box[2:], by)]


def _wire_of(net):
    return f"a wire of {net[1] if isinstance(net, tuple) else net}"


def _passes(leg, point):
    (x1, y1), (x2, y2), (x, y) = *leg, point
    if not (min(x1, x2) - NEAR <= x <= max(x1, x2) + NEAR and min(y1, y2) - NEAR <= y <= max(y1, y2) + NEAR):
        return False
    return distance_to_line(point, *leg) <= NEAR


def _holds(box, point):
    return box[0] + NEAR < point[0] < box[2] - NEAR and box[1] + NEAR < point[1] < box[3] - NEAR


def _overlap(box, other):
    return all(box[axis] < other[axis + 2] - NEAR and other[axis] < box[axis + 2] - NEAR for axis in (0, 1))


def _runs_through(box, start, end):
    """Whether the line has a piece inside the box; one along its edge has none."""
    first, last = 0.0, 1.0
    for axis in (0, 1):
        low, high, by = box[axis] + NEAR, box[axis + 2] - NEAR, end[axis] - start[axis]
        if abs(by) <= 1e-9:
            if not low < start[axis] < high:
                return False
            continue
        enter, leave = sorted(((low - start[axis]) / by, (high - start[axis]) / by))
        first, last = max(first, enter), min(last, leave)
    return first < last and not same(start, end)
