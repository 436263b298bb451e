"""The wiring of a schematic: NET, BUS, LABEL, JUNCTION, ERC."""

from xml.etree.ElementTree import SubElement

from editor import checks
from editor.command_line import CommandError
from editor.geometry import Turn, bent, ends, on_wire, put, same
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
    corners = bent(points, editor.wire_bend)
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
    return f"ERC: {len(found)} messages"


COMMANDS = {"BUS": bus, "ERC": erc, "JUNCTION": junction, "LABEL": label, "NET": net}
