"""What a drawing shows, as plain shapes in mm: the same for every kind of drawing."""

import math
from typing import NamedTuple

from editor.geometry import Turn, at, ends
from editor.placement import Placement

_PIN_LENGTHS = {"point": 0, "short": 2.54, "middle": 5.08, "long": 7.62}
_ALIGNMENTS = {"left": 0, "bottom": 0, "center": 0.5, "right": 1, "top": 1}
LETTER_WIDTH = 6 / 7  # of a letter's height


class Line(NamedTuple):
    start: tuple
    end: tuple
    width: float
    layer: int

    def corners(self):
        half = self.width / 2
        xs, ys = zip(self.start, self.end)
        return [(min(xs) - half, min(ys) - half), (max(xs) + half, max(ys) + half)]


class Disc(NamedTuple):
    centre: tuple
    radius: float
    layer: int

    def corners(self):
        return [tuple(value + sign * self.radius for value in self.centre) for sign in (-1, 1)]


class Label(NamedTuple):
    """One line of text round its middle."""

    centre: tuple
    height: float
    angle: float
    text: str
    layer: int

    def corners(self):
        width, height = len(self.text) * self.height * LETTER_WIDTH, self.height
        if self.angle % 180 == 90:
            width, height = height, width
        return [tuple(value + sign * side / 2 for value, side in zip(self.centre, (width, height))) for sign in (-1, 1)]


class Frame(NamedTuple):
    """Where a group of elements stands, and the texts that >NAME and the like stand for."""

    position: tuple = (0.0, 0.0)
    turn: Turn = Turn()
    texts: dict = {}
    flipped: bool = False  # on the board's lower side

    def place(self, point):
        x, y = self.turn.apply(*point)
        return self.position[0] + x, self.position[1] + y

    def layer(self, element, key="layer"):
        """Parts on the lower side have their top layers there."""
        layer = int(element.get(key, 0))
        return other_side(layer) if self.flipped else layer


def other_side(layer):
    """Top copper becomes bottom copper, and 21 becomes 22; layers that belong to no side stay."""
    if layer in (1, 16):
        return 17 - layer
    if 21 <= layer <= 42 or layer in (51, 52):
        return layer + (1 if layer % 2 else -1)
    return layer


def shapes(editor, sheet=None):
    """Of the sheet, the board or the library's part that the editor shows; or of another sheet."""
    content = editor.drawing.content
    if editor.drawing.kind == "sch":
        return _of_sheet(content, editor.sheet if sheet is None else sheet)
    if editor.drawing.kind == "brd":
        return _of_board(content)
    return _of_library(content, editor.edited)


def shapes_of_package(package):
    """Where it lies, without the texts."""
    return [shape for shape in _of_elements(package, Frame()) if not isinstance(shape, Label)]


def extent(editor, sheet=None):
    """(x1, y1, x2, y2) of everything that is shown; an empty drawing has the size of a small sheet."""
    corners = [corner for shape in shapes(editor, sheet) for corner in shape.corners()]
    if not corners:
        return 0.0, 0.0, 101.6, 76.2
    xs, ys = zip(*corners)
    return min(xs), min(ys), max(xs), max(ys)


def _of_sheet(schematic, sheet):
    found = _of_elements(sheet.find("plain"), Frame())
    placement = Placement(schematic)
    for instance in sheet.iterfind("instances/instance"):
        part = placement.parts[instance.get("part")]
        texts = {attribute.get("name"): attribute.get("value") for attribute in part.iterfind("attribute")}
        texts |= {"NAME": part.get("name"), "VALUE": placement.value(part)}
        frame = Frame(at(instance), Turn.read(instance.get("rot")), _without_smashed(instance, texts))
        found += _of_elements(placement.symbol(instance), frame) + _smashed(instance, texts)
    for kind in ("nets/net", "busses/bus"):
        for line in sheet.iterfind(kind):
            for segment in line:
                found += _of_elements(segment, Frame())
                found += [_text(label, Frame(), line.get("name")) for label in segment.iterfind("label")]
    return found


def _of_board(board):
    found = []
    for elements, frame in _board_parts(board):
        found += _of_elements(elements, frame)
    for element in board.iterfind("elements/element"):
        found += _smashed(element, {"NAME": element.get("name"), "VALUE": element.get("value")})
    return found


def drills(board):
    """(centre, diameter, whether it is plated) of every hole in a board."""
    return [
        (frame.place(at(element)), float(element.get("drill")), element.tag != "hole")
        for elements, frame in _board_parts(board)
        for element in elements
        if element.tag in ("pad", "via", "hole")
    ]


def pads(board):
    """What can be soldered, without the tracks."""
    return [
        shape
        for elements, frame in _board_parts(board)
        for element in elements
        if element.tag in ("pad", "smd")
        for shape in drawn(element, frame)
    ]


def _board_parts(board):
    """(what is drawn, where it stands): the board's own drawing, every placed package, every signal."""
    yield from ((plain, Frame()) for plain in board.iterfind("plain"))
    yield from ((package, frame) for _, package, frame in placed_packages(board))
    yield from ((signal, Frame()) for signal in board.iterfind("signals/signal"))


def placed_packages(board):
    """(the part, its package, where it stands)"""
    packages = {
        (library.get("name"), package.get("name")): package
        for library in board.iterfind("libraries/library")
        for package in library.iterfind("packages/package")
    }
    for element in board.iterfind("elements/element"):
        turn = Turn.read(element.get("rot"))
        texts = {"NAME": element.get("name"), "VALUE": element.get("value")}
        package = packages.get((element.get("library"), element.get("package")))
        if package is not None:
            yield element, package, Frame(at(element), turn, _without_smashed(element, texts), turn.mirrored)


def _of_library(library, edited):
    """A device shows its symbols; a library in which nothing is edited shows the names of its devices."""
    tag, name = edited or (None, None)
    devicesets = library.findall("devicesets/deviceset")
    if tag == "deviceset":
        deviceset = next((one for one in devicesets if one.get("name") == name), None)
        symbols = {symbol.get("name"): symbol for symbol in library.iterfind("symbols/symbol")}
        gates = [] if deviceset is None else deviceset.findall("gates/gate")
        return [shape for gate in gates for shape in _of_elements(symbols[gate.get("symbol")], Frame(at(gate)))]
    if tag:
        part = next((one for one in library.iterfind(f"*/{tag}") if one.get("name") == name), None)
        return [] if part is None else _of_elements(part, Frame())
    names = [deviceset.get("name") for deviceset in devicesets]
    return [Label((0, -3 * row), 2, 0, name, 97) for row, name in enumerate(names) if name]


def _of_elements(elements, frame):
    return [shape for element in ([] if elements is None else elements) for shape in drawn(element, frame)]


def drawn(element, frame):
    """The shapes of one element of the file; none for what can't be seen."""
    return _SHAPES[element.tag](element, frame) if element.tag in _SHAPES else []


def _wire(wire, frame):
    points = _arc(*ends(wire), float(wire.get("curve", 0)))
    return _polyline(points, float(wire.get("width")), frame.layer(wire), frame)


def _arc(start, end, curve):
    """Points on the arc that turns by `curve` degrees, counter-clockwise, between the two."""
    if not curve:
        return [start, end]
    half = math.radians(curve) / 2
    middle = (start[0] + end[0]) / 2, (start[1] + end[1]) / 2
    to_centre = 1 / (2 * math.tan(half)) if abs(math.tan(half)) > 1e-9 else 0
    centre = middle[0] - (end[1] - start[1]) * to_centre, middle[1] + (end[0] - start[0]) * to_centre
    steps = max(int(abs(curve) / 15), 2)
    points = []
    for step in range(steps + 1):
        x, y = Turn(curve * step / steps).apply(start[0] - centre[0], start[1] - centre[1])
        points.append((centre[0] + x, centre[1] + y))
    return points


def _polyline(points, width, layer, frame):
    points = [frame.place(point) for point in points]
    return [Line(start, end, width, layer) for start, end in zip(points, points[1:])]


def _polygon(polygon, frame):
    vertices = polygon.findall("vertex")
    points = [at(vertex) for vertex in vertices]
    edges = zip(vertices, points, points[1:] + points[:1])
    width, layer = float(polygon.get("width")), frame.layer(polygon)
    return [
        line
        for vertex, start, end in edges
        for line in _polyline(_arc(start, end, float(vertex.get("curve", 0))), width, layer, frame)
    ]


def _rectangle(rectangle, frame):
    """As a thick line through its middle."""
    (x1, y1), (x2, y2) = ends(rectangle)
    return _bar(((x1 + x2) / 2, (y1 + y2) / 2), abs(x2 - x1), abs(y2 - y1), 0, frame.layer(rectangle), frame)


def _bar(centre, dx, dy, angle, layer, frame):
    width, length = sorted((dx, dy))
    along = Turn(angle).apply(*((length - width) / 2, 0) if dx >= dy else (0, (length - width) / 2))
    points = [(centre[0] + sign * along[0], centre[1] + sign * along[1]) for sign in (-1, 1)]
    return _polyline(points, width, layer, frame)


def _smd(smd, frame):
    angle = Turn.read(smd.get("rot")).angle
    return _bar(at(smd), float(smd.get("dx")), float(smd.get("dy")), angle, frame.layer(smd), frame)


def _pad(pad, frame):
    """Also a via; without a diameter the design rules make it a half wider than its hole."""
    diameter = float(pad.get("diameter", 0)) or 1.5 * float(pad.get("drill"))
    return [Disc(frame.place(at(pad)), diameter / 2, 17 if pad.tag == "pad" else 18)]


def _hole(hole, frame):
    return [Disc(frame.place(at(hole)), float(hole.get("drill")) / 2, 45)]


def _circle(circle, frame):
    x, y, radius = *at(circle), float(circle.get("radius"))
    if float(circle.get("width")) == 0:
        return [Disc(frame.place((x, y)), radius, frame.layer(circle))]
    points = _arc((x - radius, y), (x + radius, y), 180) + _arc((x + radius, y), (x - radius, y), 180)
    return _polyline(points, float(circle.get("width")), frame.layer(circle), frame)


def _junction(junction, frame):
    return [Disc(at(junction), 0.508, 91)]


def _pin(pin, frame):
    """The line from where it is connected to the symbol's body, and its name beside that."""
    length = _PIN_LENGTHS[pin.get("length", "long")]
    turn = Turn.read(pin.get("rot"))
    x, y = at(pin)
    dx, dy = turn.apply(1, 0)
    found = _polyline([(x, y), (x + dx * length, y + dy * length)], 0.1524, 94, frame)
    name = pin.get("name").split("@")[0]
    if pin.get("visible", "both") in ("both", "pin") and name:
        away = length + 1 + len(name) * 1.524 * LETTER_WIDTH / 2
        centre = frame.place((x + dx * away, y + dy * away))
        found.append(Label(centre, 1.524, (turn.angle + frame.turn.angle) % 180, name, 94))
    return found


def _text(text, frame, content=None):
    """Its middle is where the alignment puts it; no text stands on its head, unless it is told to."""
    content = text.text or "" if content is None else content
    size = float(text.get("size"))
    vertical, _, side = text.get("align", "bottom-left").partition("-")
    turn = Turn.read(text.get("rot"))
    width = len(content) * size * LETTER_WIDTH
    offset = width * (0.5 - _ALIGNMENTS[side or "center"]), size * (0.5 - _ALIGNMENTS[vertical])
    dx, dy = turn.apply(*offset)
    x, y = at(text)
    angle = (turn.angle + frame.turn.angle) % 360
    if 90 < angle <= 270 and not turn.spin:
        angle -= 180
    return Label(frame.place((x + dx, y + dy)), size, angle, content, frame.layer(text))


def _placed_text(text, frame):
    content = text.text or ""
    if content.startswith(">"):
        content = frame.texts.get(content[1:].upper(), "")
    return [_text(text, frame, line) for line in content.splitlines()[:1]]


def _smashed(placed, texts):
    """The texts of a part that stand where the user put them."""
    shown = [one for one in placed.iterfind("attribute") if one.get("x") and one.get("display") != "off"]
    return [_text(one, Frame(), texts.get(one.get("name")) or one.get("value") or "") for one in shown]


def _without_smashed(placed, texts):
    smashed = {attribute.get("name") for attribute in placed.iterfind("attribute")}
    return {name: text for name, text in texts.items() if name not in smashed and placed.get("smashed") != "yes"}


_SHAPES = {
    "circle": _circle,
    "hole": _hole,
    "junction": _junction,
    "pad": _pad,
    "pin": _pin,
    "polygon": _polygon,
    "rectangle": _rectangle,
    "smd": _smd,
    "text": _placed_text,
    "via": _pad,
    "wire": _wire,
}
