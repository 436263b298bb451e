"""The wiring of a schematic: NET, BUS, LABEL, JUNCTION, ERC."""

from xml.etree.ElementTree import SubElement

from editor import checks
from editor.command_line import CommandError
from editor.geometry import Turn, ends, on_wire, put, same
from editor.picking import pick
from editor.wiring import Declined, Wiring

_STYLES = {"net": {"width": "0.1524", "layer": "91"}, "bus": {"width": "0.762", "layer": "92"}}


def net(editor, words):
    """NET 'name' (x y) (x y) ...; without a name it takes that of what it touches, or a new one."""
    _draw(editor, words, "net")


def bus(editor, words):
    _draw(editor, words, "bus")


def _draw(editor, words, kind):
    points = [word for word in words if isinstance(word, tuple)]
    if len(points) < 2:
        raise CommandError("The command waits for a click")
    editor.change()
    wiring = Wiring(editor.drawing.content, editor.sheet, editor.yes)
    corners = _bend(points, editor.wire_bend)
    name = next((word for word in words if isinstance(word, str)), None) or _name_there(wiring, corners, kind)
    segment = wiring.add_segment(name, kind)
    for start, end in zip(corners, corners[1:]):
        wire = SubElement(segment, "wire")
        put(wire, start, "x1", "y1")
        put(wire, end, "x2", "y2")
        wire.attrib.update(_STYLES[kind])
    wiring.join(segment, corners)


def _name_there(wiring, corners, kind):
    """The name of the first net or bus that the new line touches."""
    for line, segment in wiring.lines(kind):
        if any(on_wire(wire, corner) for wire in segment.iterfind("wire") for corner in corners):
            return line.get("name")
    return None


def _bend(points, bend):
    """The corners of a line through the points: SET WIRE_BEND says how it goes round a corner.

    0: first across, then up; 4: first up; 2: straight; 1 and 3: with a piece at 45 degrees, at the end or at the start.
    """
    corners = [points[0][:2]]
    for x2, y2, *_ in points[1:]:
        x1, y1 = corners[-1]
        across, up = x2 - x1, y2 - y1
        slant = min(abs(across), abs(up))
        dx, dy = (slant if across > 0 else -slant), (slant if up > 0 else -slant)
        middle = {0: (x2, y1), 1: (x2 - dx, y2 - dy), 2: (x2, y2), 3: (x1 + dx, y1 + dy), 4: (x1, y2)}[bend]
        for corner in (middle, (x2, y2)):
            if not same(corner, corners[-1]):
                corners.append(corner)
    return corners


def label(editor, words):
    """LABEL XREF R90 (on the wire) (where its text goes)."""
    options = [word for word in words if isinstance(word, str)]
    wire = pick(editor, editor.point(words, 0), ["wire"])
    editor.change()
    label = SubElement(wire.owner, "label")
    put(label, editor.point(words))
    label.set("size", editor.style["size"])
    label.set("layer", "95")
    turn = next((word.upper() for word in options if word.upper().lstrip("SM").startswith("R")), None)
    if turn and str(Turn.read(turn)) != "R0":
        label.set("rot", str(Turn.read(turn)))
    if any(word.upper() == "XREF" for word in options):
        label.set("xref", "yes")


def junction(editor, words):
    """Joins all wires that pass there, and splits them."""
    point = editor.point(words)
    editor.change()
    wiring = Wiring(editor.drawing.content, editor.sheet, editor.yes)
    segments = [segment for _, segment in wiring.lines() if any(on_wire(w, point) for w in segment.iterfind("wire"))]
    if not segments:
        raise Declined
    segment = wiring.join(segments[0], [point])
    for wire in [wire for wire in segment.findall("wire") if on_wire(wire, point)]:
        if not any(same(end, point) for end in ends(wire)):
            other = SubElement(segment, "wire", wire.attrib)
            put(wire, point, "x2", "y2")
            put(other, point, "x1", "y1")
    put(SubElement(segment, "junction"), point)


def erc(editor, words):
    editor.change_beside_history()
    found = checks.check_schematic(editor)
    editor.keep_findings(found)
    checks.store(editor.drawing.content, found)
    return f"ERC: {len(found)} messages"


COMMANDS = {"BUS": bus, "ERC": erc, "JUNCTION": junction, "LABEL": label, "NET": net}
