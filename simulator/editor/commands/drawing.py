"""The drawing as a whole: EDIT, UNDO, REDO, USE, RUN, WRITE."""

import re
from pathlib import Path
from xml.etree.ElementTree import SubElement

from editor import ulp
from editor.command_line import CommandError

# A library's parts by the ending that EDIT takes: their section, their element, and what Fusion calls them.
_LIBRARY_PARTS = {
    "sym": ("symbols", "symbol", "symbol"),
    "pac": ("packages", "package", "footprint"),
    "dev": ("devicesets", "deviceset", "device"),
}


def edit(editor, words):
    """EDIT .s2 shows a sheet, EDIT 'R.sym' a part of a library; what isn't there is made when the user wants it."""
    if len(words) != 1:
        raise CommandError("EDIT takes one name")
    name, _, ending = words[0].rpartition(".")
    if editor.drawing.kind == "lbr":
        _edit_library_part(editor, name, ending.lower())
    elif editor.drawing.kind == "sch" and re.fullmatch(r"s[1-9]\d*", ending, re.I):
        _edit_sheet(editor, int(ending[1:]))
    elif editor.drawing.kind != "sch" or ending.lower() != "m":  # Fusion takes a module's name and does nothing.
        raise CommandError(f"Can't edit {words[0]}")


def _edit_sheet(editor, number):
    count = len(editor.sheets())
    if number > count + 1:
        raise CommandError(f"There is no sheet {number}")
    if number == count + 1:
        if not editor.yes(f"Create new sheet {number}?"):
            return
        editor.change()
        sheet = SubElement(editor.drawing.content.find("sheets"), "sheet")
        for section in ("plain", "instances", "busses", "nets"):
            SubElement(sheet, section)
    editor.sheet_number = number
    editor.window = None


def _edit_library_part(editor, name, ending):
    if ending not in _LIBRARY_PARTS:
        raise CommandError(f"Can't edit {name}.{ending}")
    section, tag, noun = _LIBRARY_PARTS[ending]
    parts = editor.drawing.content.iterfind(f"{section}/{tag}")
    part = next((part for part in parts if part.get("name").lower() == name.lower()), None)
    if part is None:
        if not editor.yes(f"Create new {noun} '{name}'?"):
            return
        editor.change()
        holder = editor.drawing.content.find(section)
        part = SubElement(holder if holder is not None else SubElement(editor.drawing.content, section), tag, name=name)
        if ending == "dev":
            SubElement(part, "gates")
            SubElement(part, "devices")
    editor.edited = (tag, part.get("name"))
    editor.window = None


def undo(editor, words):
    return _travel(editor, editor.drawing.undo(), "undo")


def redo(editor, words):
    return _travel(editor, editor.drawing.redo(), "redo")


def _travel(editor, moved, what):
    if not moved:
        return f"Nothing to {what}"
    if editor.drawing.kind == "sch":
        editor.sheet_number = min(editor.sheet_number, len(editor.sheets()))
    editor.tell_change()


def use(editor, words):
    """USE 'path' makes a library's devices known to ADD; USE -* forgets them all."""
    for word in words:
        if word == "-*":
            editor.libraries.forget()
        else:
            editor.libraries.use(word)


def write(editor, words):
    """Writes the drawing's XML. A guess: Fusion may save to the cloud instead."""
    if len(words) != 1:
        raise CommandError("WRITE takes a path")
    Path(words[0]).write_text(editor.drawing.text(), "utf-8")


def run_ulp(editor, words):
    if len(words) != 1:
        raise CommandError("RUN takes a path")
    ulp.run(editor, words[0])


COMMANDS = {"EDIT": edit, "REDO": redo, "RUN": run_ulp, "UNDO": undo, "USE": use, "WRITE": write}
