"""Texts and the looks of things: TEXT, CHANGE."""

from xml.etree.ElementTree import SubElement

from editor.command_line import CommandError
from editor.commands.classes import change_class
from editor.commands.replacing import change_package
from editor.geometry import Turn, number, put, set_property, set_turn
from editor.picking import pick

_TEXTS = ["attribute", "text", "label"]
_LINES = ["wire", "track", "polygon", "drawing"]
_ALIGNMENTS = {f"{vertical}-{side}" for vertical in ("bottom", "center", "top") for side in ("left", "center", "right")}


def _choice(*values):
    def read(editor, word):
        if word.lower() not in values:
            raise CommandError(f"Invalid value: {word}")
        return word.lower()

    return read


def _length(editor, word):
    return number(editor.length(word))


def _count(editor, word):
    if not word.isdigit():
        raise CommandError(f"Invalid number: {word}")
    return str(int(word))


def _switch(editor, word):
    return {"on": "yes", "off": "no"}[_choice("on", "off")(editor, word)]


# What CHANGE knows: how its value is read, and which things have it.
_PROPERTIES = {
    "align": (_choice(*_ALIGNMENTS, "center"), _TEXTS),
    "drill": (_length, ["via"]),
    "isolate": (_length, ["polygon"]),
    "orphans": (_switch, ["polygon"]),
    "pour": (_choice("solid", "hatch", "cutout"), ["polygon"]),
    "rank": (_count, ["polygon"]),
    "ratio": (_count, _TEXTS),
    "size": (_length, _TEXTS),
    "thermals": (_switch, ["polygon"]),
    "width": (_length, _LINES),
}


def text(editor, words):
    """TEXT 'what it says' R90 (x y): on the current layer, in the size and alignment that CHANGE set."""
    point = editor.point(words)
    options = [word for word in words if isinstance(word, str)]
    if not options:
        raise CommandError("TEXT takes a text")
    editor.change()
    element = SubElement(editor.plain, "text")
    put(element, point)
    element.set("size", editor.style["size"])
    element.set("layer", str(editor.layer))
    if len(options) > 1:
        set_turn(element, Turn.read(options[1].upper()))
    set_property(element, "align", editor.style["align"])
    element.text = options[0]


def change(editor, words):
    """CHANGE SIZE 2.54mm sets how the next things look; with a point it changes what is there."""
    name, value = (words + ["", ""])[:2]
    name = name.lower()
    if name == "class":
        change_class(editor, value, [word for word in words if isinstance(word, tuple)])
        return
    if name == "package" and editor.drawing.kind == "sch":
        change_package(editor, words[1:])
        return
    if name not in _PROPERTIES or not isinstance(value, str):
        raise CommandError(f"Can't change {name}")
    read, kinds = _PROPERTIES[name]
    value = editor.style[name] = read(editor, value)
    for point in [word for word in words if isinstance(word, tuple)]:
        item = pick(editor, point, kinds)
        editor.change()
        set_property(item.element, name, value)


COMMANDS = {"CHANGE": change, "TEXT": text}
