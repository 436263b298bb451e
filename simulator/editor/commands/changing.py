"""Texts and the looks of things: TEXT, CHANGE."""

from xml.etree.ElementTree import SubElement

from editor.command_line import CommandError
from editor.geometry import Turn, number, put
from editor.picking import pick

_ALIGNMENTS = {f"{vertical}-{side}" for vertical in ("bottom", "center", "top") for side in ("left", "center", "right")}
_ALIGNMENTS = _ALIGNMENTS - {"center-center"} | {"center"}


def text(editor, words):
    """TEXT 'what it says' R90 (x y): on the current layer, in the size and alignment that CHANGE set."""
    point = editor.point(words)
    options = [word for word in words if isinstance(word, str)]
    if not options:
        raise CommandError("TEXT takes a text")
    editor.change()
    element = SubElement(editor.sheet.find("plain"), "text")
    put(element, point)
    element.set("size", number(editor.style["size"]))
    element.set("layer", str(editor.layer))
    turn = str(Turn.read(options[1].upper())) if len(options) > 1 else "R0"
    if turn != "R0":
        element.set("rot", turn)
    if editor.style["align"] != "bottom-left":
        element.set("align", editor.style["align"])
    element.text = options[0]


def change(editor, words):
    """CHANGE SIZE 2.54mm sets how the next things look; with a point it changes what is there."""
    name, value = (words + ["", ""])[:2]
    name = name.lower()
    if name in ("size", "ratio", "width"):
        value = float(value) if name == "ratio" else editor.length(value)
    elif name == "align":
        value = value.lower()
        if value not in _ALIGNMENTS:
            raise CommandError(f"Invalid alignment: {value}")
    else:
        raise CommandError(f"Can't change {name}")
    editor.style[name] = value
    for point in [word for word in words if isinstance(word, tuple)]:
        kinds = ["wire"] if name == "width" else ["attribute", "text", "label"]
        item = pick(editor.sheet, point, kinds)
        editor.change()
        item.element.set(name, value if isinstance(value, str) else number(value))
        if item.element.get("align") == "bottom-left":
            del item.element.attrib["align"]


COMMANDS = {"CHANGE": change, "TEXT": text}
