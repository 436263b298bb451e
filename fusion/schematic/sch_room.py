"""What room a sheet has: what a new wire, label or part would lie on."""

import contextlib
import copy
import math

from board_geometry import Placement
from refusals import Refused
from sch_drawing import body_points, outline_points
from sch_extent import TEXT_SIZE, part_texts, text_corners, text_length
from sch_geometry import NEAR, box_round, distance_to_line, ends, same, shifted
from sch_library import transform
from sch_sheet import clear_point, pin_key, pin_name
from sch_shorts import Groups

GRID = 2.54  # mm, on which pins and wires lie
OUTWARD = {"left": (-1, 0), "right": (1, 0), "top": (0, 1), "bottom": (0, -1)}  # how a wire leaves a pin on that side
_CLEAR = 0.5  # mm between a symbol and a text, whose width is only estimated, or a wire
_REFERENCE = "/1.A4"  # what a label with a cross-reference shows behind the net's name
_SMALLEST_FRAME = 100  # mm; one that is empty is told from a logo by its size
_REACH = 60  # grid steps from the place that was asked for to the farthest one tried
_FOR_A_LABEL = 20.32  # mm out of an open pin: a short wire, and a name of some ten letters


class Room:
    """As the sheet is, and with what was planned since. `nets` tells what belongs together by now."""

    def __init__(self, sheet):
        self.nets = Groups()
        self._sheet = sheet
        self._pins = sheet.pins
        self._wires = [(wire.start, wire.end, ("bus", wire.net) if wire.bus else wire.net) for wire in sheet.all_wires]
        self._symbols, self._bodies, self._texts = [], [], []  # (what, box); a body with the room round it
        for instance in sheet.instances:
            self._add_symbol(sheet.lib, instance)
        for module in sheet.element.findall("moduleinsts/moduleinst"):
            self._symbols.append((f"module {module.get('name')}", sheet.module_box(module)))
        for label in sheet.labels:
            self._texts.append((f"label {label.net}", label_box(label.net, label.element)))
        for text in sheet.texts:
            self._texts.append(("a text", box_round(text_corners(text.element, text.text))))

    def _add_symbol(self, lib, instance):
        symbol = lib.symbol_of(instance)
        points = [] if symbol is None else [transform(instance, point) for point in outline_points(symbol)]
        if not points:
            return
        name, box = f"symbol {instance.get('part')}", box_round(points)
        large = min(box[2] - box[0], box[3] - box[1]) > _SMALLEST_FRAME
        if symbol.find("pin") is None and (large or any(_holds(box, pin["at"]) for pin in self._pins)):
            # A frame: what stands in it is free, but for its lines.
            lines = [[transform(instance, end) for end in ends(line)] for line in symbol.findall("wire")]
            self._texts += [("the frame", box_round(line)) for line in lines]
        else:
            self._symbols.append((name, box))
            body = [transform(instance, point) for point in body_points(symbol)]
            self._bodies += [(name, _wider(box_round(body)))] if body else []
        self._texts += [(f"a text of {instance.get('part')}", box_round(text)) for _, text in part_texts(lib, instance)]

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
        part._wires = [wire for wire in self._wires if _overlap(box, box_round(wire[:2]))]
        part._symbols = [symbol for symbol in self._symbols if _overlap(box, symbol[1])]
        part._bodies = [body for body in self._bodies if _overlap(box, body[1])]
        part._texts = [text for text in self._texts if _overlap(box, text[1])]
        return part

    def net_of(self, pin):
        return self.nets.of(pin["net"] or self._sheet.symbol_net(pin) or pin_key(pin))

    def add_wire(self, way, net):
        self._wires += [(start, end, net) for start, end in zip(way, way[1:])]

    def add_label(self, net, box):
        self._texts.append((f"label {net}", box))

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
            meets = any(_passes(leg, point) for leg in legs for point in (start, end))
            if (meets or any(_passes((start, end), corner) for corner in way)) and self.nets.of(other) != net:
                found.append(_wire_of(other))
        return list(dict.fromkeys(found))

    def crossed(self, way):
        """The symbols through which the wire would run. Those in which it begins or ends can't be helped."""
        return _boxes_on(way, self._symbols)

    def grazed(self, way):
        """The symbols along whose edge it would run, where nobody could tell it from their lines."""
        return _boxes_on(way, self._bodies)

    def crossings(self, way):
        """How many texts and wires the wire would cross, without being joined to them."""
        return sum(self.crowding(leg) for leg in _thin(way))

    def texts_crossed(self, way):
        return sum(len(self.texts_under(leg)) for leg in _thin(way))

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
        return [name for name, other in self._symbols if _overlap(_wider(box), other)]

    def under(self, part):
        """What the part's symbols stand on: other symbols, labels and wires."""
        own = f"symbol {part}"
        boxes = [box for name, box in self._symbols if name == own]
        others = self._symbols + [text for text in self._texts if text[0].startswith("label ")]
        found = [name for name, other in others if name != own and any(_overlap(box, other) for box in boxes)]
        found += [_wire_of(net) for start, end, net in self._wires if any(_runs_through(b, start, end) for b in boxes)]
        return list(dict.fromkeys(found))

    def crowding(self, box):
        """How many texts, labels and wires lie under the box."""
        return len(self.texts_under(box)) + sum(_runs_through(box, start, end) for start, end, _ in self._wires)

    def texts_under(self, box):
        return [name for name, other in self._texts if _overlap(box, other)]

    def free_spot(self, box, pins, near, frame=None):
        """The nearest place where a symbol touches nothing; None without one.

        Its `box` and its `pins`, rows with `at` and `side`, are as seen from its own origin. They get room for their
        labels, and leave that of other open pins.
        """
        inside = frame or (0, 0, math.inf, math.inf)
        own = [[*shifted(box[:2], (-GRID, -GRID)), *shifted(box[2:], (GRID, GRID))], *label_places(pins)]
        x1, y1, x2, y2 = box_round([corner for one in own for corner in (one[:2], one[2:])])
        kept = label_places([pin for pin in self._pins if not pin["net"] and not self._sheet.symbol_net(pin)])
        steps = [2 * GRID * step for step in range(-_REACH, _REACH + 1)]
        for by in sorted(((dx, dy) for dx in steps for dy in steps), key=lambda by: math.hypot(*by)):
            spot = shifted(near, by)
            low, high = shifted(spot, (x1, y1)), shifted(spot, (x2, y2))
            if not all(inside[i] <= low[i] and high[i] <= inside[i + 2] for i in (0, 1)):
                continue
            places = [[*shifted(spot, one[:2]), *shifted(spot, one[2:])] for one in own]
            if not any(
                self.covered(place) or self.crowding(place) or any(_overlap(place, other) for other in kept)
                for place in places
            ):
                return spot
        return None


def label_places(pins):
    """The boxes in which the labels of these pins will stand: one for each side of each part."""
    sides = {}
    for pin in pins:
        end = shifted(pin["at"], OUTWARD[pin["side"]], _FOR_A_LABEL)
        sides.setdefault((pin.get("ref"), pin.get("gate"), pin["side"]), []).extend((pin["at"], end))
    boxes = [box_round(points) for points in sides.values()]
    return [[*shifted(box[:2], (-GRID / 2, -GRID / 2)), *shifted(box[2:], (GRID / 2, GRID / 2))] for box in boxes]


def label_box(net, label):
    """The box round a label; `label` tells its `x`, `y`, `rot`, `size` and `xref`, as its element does."""
    size, xref = float(label.get("size", TEXT_SIZE)), label.get("xref") == "yes"
    length = text_length(net + _REFERENCE * xref, size)
    low, high = (-0.75 * size, 0.75 * size) if xref else (0, size)  # one with a cross-reference is a flag on its wire
    placement = Placement.of(label)
    return box_round([placement.point(corner) for corner in ((0, low), (length, high))])


def _boxes_on(way, boxes):
    legs = list(zip(way, way[1:]))
    return [
        name
        for name, box in boxes
        if any(_runs_through(box, *leg) for leg in legs) and not _holds(box, way[0]) and not _holds(box, way[-1])
    ]


def _thin(way):
    """The legs as boxes."""
    legs = (box_round(leg) for leg in zip(way, way[1:]))
    return [[*shifted(leg[:2], (-2 * NEAR, -2 * NEAR)), *shifted(leg[2:], (2 * NEAR, 2 * NEAR))] for leg in legs]


def _wider(box):
    return [*shifted(box[:2], (-_CLEAR, -_CLEAR)), *shifted(box[2:], (_CLEAR, _CLEAR))]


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
