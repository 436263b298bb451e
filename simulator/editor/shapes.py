"""What a drawing shows, as plain shapes in mm: the same for every kind of drawing."""

import math
from typing import NamedTuple
from xml.etree.ElementTree import Element

from editor import layers, polygons
from editor.geometry import Turn, arc, at, box_round, ends, sides
from editor.placement import Placement

_PIN_LENGTHS = {"point": 0, "short": 2.54, "middle": 5.08, "long": 7.62}
_ALIGNMENTS = {"left": 0, "bottom": 0, "center": 0.5, "right": 1, "top": 1}
LETTER_WIDTH = 6 / 7  # of a letter's height


# A line, a disc and an area are each all that lies within `radius` of their `points`.


def _corners(shape):
    box = box_round(shape.points, shape.radius)
    return [box[:2], box[2:]]


class Line(NamedTuple):
    start: tuple
    end: tuple
    width: float
    layer: int

    points = property(lambda self: [self.start, self.end])
    radius = property(lambda self: self.width / 2)
    corners = _corners


class Disc(NamedTuple):
    centre: tuple
    radius: float
    layer: int

    points = property(lambda self: [self.centre])
    corners = _corners


class Area(NamedTuple):
    """A filled polygon; only the copper of a pour has holes."""

    points: list
    radius: float
    layer: int
    holes: tuple = ()

    corners = _corners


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
    bottom: int = 16  # the copper layer there

    def place(self, point):
        x, y = self.turn.apply(*point)
        return self.position[0] + x, self.position[1] + y

    def layer(self, element, key="layer"):
        """Parts on the lower side have their top layers there."""
        layer = int(element.get(key, 0))
        return layers.other_side(layer, self.bottom) if self.flipped else layer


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
    """(x1, y1, x2, y2) of everything that is drawn; an empty drawing has the size of a small sheet.

    That hidden layers count is a guess.
    """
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
        texts = placement.attributes(part) | {"NAME": part.get("name"), "VALUE": placement.value(part)}
        frame = Frame(at(instance), Turn.read(instance.get("rot")), _without_smashed(instance, texts))
        found += _of_elements(placement.symbol(instance), frame) + _smashed(instance, texts)
    for kind in ("nets/net", "busses/bus"):
        for line in sheet.iterfind(kind):
            for segment in line:
                found += _of_elements(segment, Frame())
                found += [_text(label, Frame(), line.get("name")) for label in segment.iterfind("label")]
    return found


def _of_board(board):
    found = [shape for element, frame in board_elements(board) for shape in _seen(element, frame)]
    for element in board.iterfind("elements/element"):
        found += _smashed(element, {"NAME": element.get("name"), "VALUE": element.get("value")})
    return found


def _seen(element, frame):
    """Of a pour and a cutout the editor shows the outline."""
    found = drawn(element, frame)
    if element.tag in (polygons.POUR, polygons.CUTOUT):
        return [Line(*side, 2 * area.radius, area.layer) for area in found for side in sides(area.points)]
    return found


def fills(board):
    """The copper of the pours as it is stored, however old that is."""
    return [
        Area(outer, 0, int(pour.get("layer")), holes)
        for pour in board.iterfind(f"signals/signal/{polygons.POUR}")
        for outer, *holes in polygons.islands(pour)
    ]


class Drill(NamedTuple):
    centre: tuple
    diameter: float
    kind: str  # "pad", "via" or "hole"
    extent: str


def drills(board):
    through = layers.through(board)
    return [
        Drill(frame.place(at(element)), float(element.get("drill")), element.tag, element.get("extent", through))
        for element, frame in board_elements(board)
        if element.tag in ("pad", "via", "hole")
    ]


def board_elements(board):
    """(what is drawn, where it stands): of the board's own drawing, every placed package, every signal."""
    yield from ((element, Frame()) for element in board.iterfind("plain/*"))
    yield from ((element, frame) for _, package, frame in placed_packages(board) for element in package)
    for signal in board.iterfind("signals/signal"):
        yield from ((element, Frame()) for element in signal_elements(signal))


def signal_elements(signal):
    """A stitch stands for its template via at each of its places."""
    for element in signal:
        if element.tag == "viastitch":
            template = element.find("template/via")
            yield from (Element("via", template.attrib | place.attrib) for place in element.iterfind("vias/pos"))
        else:
            yield element


def placed_packages(board):
    """(the part, its package, where it stands)"""
    packages = {
        (library.get("name"), urn, package.get("name")): package
        for library in board.iterfind("libraries/library")
        for package in library.iterfind("packages/package")
        for urn in (library.get("urn"), "any")
    }
    bottom = layers.bottom(board)
    for element in board.iterfind("elements/element"):
        turn = Turn.read(element.get("rot"))
        texts = {"NAME": element.get("name"), "VALUE": element.get("value")}
        library, name = element.get("library"), element.get("package")
        package = packages.get((library, element.get("library_urn"), name), packages.get((library, "any", name)))
        if package is not None:
            yield element, package, Frame(at(element), turn, _without_smashed(element, texts), turn.mirrored, bottom)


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
    points = arc(*ends(wire), float(wire.get("curve", 0)))
    return _polyline(points, float(wire.get("width")), frame.layer(wire), frame)


def _polyline(points, width, layer, frame):
    points = [frame.place(point) for point in points]
    return [Line(start, end, width, layer) for start, end in zip(points, points[1:])]


def _area(points, radius, layer, frame):
    return Area([frame.place(point) for point in points], radius, layer)


def _polygon(polygon, frame):
    """Its line goes along the outline, half of it outside. A pour's copper stays inside, and is drawn apart."""
    points = polygons.ring(polygon)
    return [_area(points, float(polygon.get("width", 0)) / 2, frame.layer(polygon), frame)] if points else []


def _turned(element, centre, offsets):
    turn = Turn(Turn.read(element.get("rot")).angle)
    return [(centre[0] + x, centre[1] + y) for x, y in (turn.apply(*offset) for offset in offsets)]


def _oblong(dx, dy):
    """The corners of one round (0, 0); fewer when it has no width."""
    return list(dict.fromkeys((x * dx / 2, y * dy / 2) for x, y in ((-1, -1), (1, -1), (1, 1), (-1, 1))))


def _rectangle(rectangle, frame):
    (x1, y1), (x2, y2) = ends(rectangle)
    corners = _turned(rectangle, ((x1 + x2) / 2, (y1 + y2) / 2), _oblong(abs(x2 - x1), abs(y2 - y1)))
    return [_area(corners, 0, frame.layer(rectangle), frame)]


def _smd(smd, frame):
    dx, dy = float(smd.get("dx")), float(smd.get("dy"))
    rounded = min(dx, dy) * (float(smd.get("roundness", 0)) / 100)
    return [_area(_turned(smd, at(smd), _oblong(dx - rounded, dy - rounded)), rounded / 2, frame.layer(smd), frame)]


def _pad(pad, frame):
    """Also a via; without a diameter it is shown a half wider than its hole."""
    return [pad_shape(pad, frame, float(pad.get("diameter", 0)) or 1.5 * float(pad.get("drill")), pad.get("shape"))]


def pad_shape(pad, frame, diameter, shape="round"):
    """Of a pad or a via; long ones are twice as long as wide."""
    half, layer = diameter / 2, layers.PADS if pad.tag == "pad" else layers.VIAS
    octagon = [Turn(22.5 + 45 * corner).apply(half / math.cos(math.pi / 8), 0) for corner in range(8)]
    offsets, radius = {
        "square": (_oblong(diameter, diameter), 0),
        "octagon": (octagon, 0),
        "long": ([(-half, 0), (half, 0)], half),
        "offset": ([(0, 0), (diameter, 0)], half),
    }.get(shape, (None, half))
    if offsets is None:
        return Disc(frame.place(at(pad)), radius, layer)
    return _area(_turned(pad, at(pad), offsets), radius, layer, frame)


def _teardrop(teardrop, frame):
    """A guess from the numbers in real files: it is `bl` wide at its base (bx, by), and `tl` at its tip (tx, ty).

    In the same files, planes also keep clear of what lies between its middle (vx, vy) and the base.
    """
    middle, (bx, by), (tx, ty) = at(teardrop, "vx", "vy"), at(teardrop, "bx", "by"), at(teardrop, "tx", "ty")
    turn = Turn(math.degrees(math.atan2(ty - by, tx - bx)))
    (x1, y1), (x2, y2) = (turn.apply(0, float(teardrop.get(width)) / 2) for width in ("bl", "tl"))
    corners = [middle, (bx - x1, by - y1), (tx - x2, ty - y2), (tx + x2, ty + y2), (bx + x1, by + y1)]
    return [_area(corners, 0, frame.layer(teardrop), frame)]


def _hole(hole, frame):
    return [Disc(frame.place(at(hole)), float(hole.get("drill")) / 2, 45)]


def _circle(circle, frame):
    x, y, radius = *at(circle), float(circle.get("radius"))
    if float(circle.get("width")) == 0:
        return [Disc(frame.place((x, y)), radius, frame.layer(circle))]
    points = arc((x - radius, y), (x + radius, y), 180) + arc((x + radius, y), (x - radius, y), 180)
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
    "rectangle": _rectangle,
    "smd": _smd,
    "teardrop": _teardrop,
    "text": _placed_text,
    "via": _pad,
    "wire": _wire,
    **dict.fromkeys(polygons.TAGS, _polygon),
}
