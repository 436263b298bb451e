"""Command lines that callers and the add-in's own commands give to Fusion's electronics editors."""

import os
import re

from . import documents
from .editor_commands import quoted
from .open_documents import ELECTRONICS, LIBRARIES, product_type
from .replies import CommandFailed

# These leave the design as it is.
LOOKS = ("DISPLAY", "DRC", "EDIT", "ERC", "EXPORT", "GRID", "INFO", "RATSNEST", "SHOW", "WINDOW")
# Without a position these wait for a click of the mouse, and the editor with them.
NEED_A_POSITION = """
    ADD ARC BUS CIRCLE COPY HOLE INVOKE JUNCTION LABEL MOVE NET PAD PASTE PIN POLYGON RECT ROUTE SMD TEXT VIA WIRE
""".split()


def run(app, line, confirm=None):
    """Types a command line. `confirm` "yes" or "no" is Fusion's answer to the questions that the line raises."""
    if not confirm:
        return app.executeTextCommand(f"Electron.run {line}")
    try:
        return app.executeTextCommand(f"Electron.run SET CONFIRM {confirm.upper()}; {line.rstrip('; ')};")
    finally:
        # A failed line must not leave Fusion answering the user's own questions.
        app.executeTextCommand("Electron.run SET CONFIRM OFF;")


def require_editor(app):
    kind = product_type(app.activeDocument)
    if kind not in ELECTRONICS and kind not in LIBRARIES:
        raise CommandFailed(
            f"Not in electronics editor (current: {documents.workspace(app)}).",
            "not_in_electronics_editor",
            "Bring a schematic, board or library forward first, for example with fusion_show_schematic.",
        )


def waits_for_mouse(line):
    """The first command of the line that would wait for a click, or None."""
    for command in commands_of(line):
        name = command.split(" ", 1)[0].upper()
        if name in NEED_A_POSITION and "(" not in command:
            return command
    return None


def changes_design(line):
    """Whether any of its commands does more than look. They may be shortened."""
    names = [command.split(" ", 1)[0].upper() for command in commands_of(line)]
    return not all(len(name) > 2 and any(look.startswith(name) for look in LOOKS) for name in names)


def draws_on_board(line):
    """Whether it chooses one of the layers 1 to 60, which schematics have switched off."""
    layers = [re.fullmatch(r"LAY\w*\s+(\d+)", command, re.IGNORECASE) for command in commands_of(line)]
    return any(layer and int(layer[1]) <= 60 for layer in layers)


def commands_of(line):
    """The line's commands; a ";" within quotes belongs to its word."""
    pieces = line.split("'")
    outside = "".join(piece if at % 2 == 0 else "'" for at, piece in enumerate(pieces))
    return [command.strip() for command in outside.split(";") if command.strip()]


def export_image(app, path, layers, dpi, monochrome=False):
    """Writes the editor's picture of some layers ("ALL" or numbers) as PNG. Returns the resolution it was drawn in."""
    shown = "ALL" if layers == "ALL" else " ".join(["NONE", *map(str, layers)])
    options = "MONOCHROME " if monochrome else ""
    run(app, f"DISPLAY {shown};")
    try:
        # A large board can be too much for one picture: then a coarser one.
        for attempt in (dpi, dpi // 2, dpi // 4):
            run(app, f"EXPORT IMAGE {quoted(path)} {options}{attempt};")
            if os.path.exists(path):
                return attempt
    finally:
        run(app, "DISPLAY LAST;")
    raise CommandFailed(f"Fusion did not write {path}.", "export_failed")
