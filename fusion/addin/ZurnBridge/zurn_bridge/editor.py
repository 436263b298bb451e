"""Command lines that callers and the add-in's own commands give to Fusion's electronics editors."""

import os
import re

from . import documents
from .editor_commands import quoted
from .meant import refuse_if_another_is_meant
from .open_documents import BOARD, ELECTRONICS, LIBRARIES, SCHEMATIC, product_type
from .replies import CommandFailed

# These leave the design as it is.
LOOKS = ("DISPLAY", "DRC", "EDIT", "ERC", "EXPORT", "GRID", "INFO", "RATSNEST", "SHOW", "WINDOW")
# What only one of a design's two drawings knows, as remembered of EAGLE.
ONLY_BOARDS = "AUTO CAM DRC FANOUT HOLE MANUFACTURING MEANDER RATSNEST RIPUP ROUTE SIGNAL VIA".split()
ONLY_SCHEMATICS = "BUS ERC INVOKE JUNCTION LABEL NET".split()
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
        refuse_if_another_is_meant(app, app.activeDocument)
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
    """Whether any of its commands does more than look."""
    return not all(_is_one_of(LOOKS, command) for command in commands_of(line))


def makes_other_parts(line):
    """Whether any of its commands may make a placed part another product."""
    return any(re.match(r"(VAL|REP|CHA\w*\s+PAC)", command, re.IGNORECASE) for command in commands_of(line))


def only_drawing_for(line):
    """The product type of the drawing that the line is for, as one of its commands tells; None where none does."""
    if draws_on_board(line) or any(_is_one_of(ONLY_BOARDS, command) for command in commands_of(line)):
        return BOARD
    return SCHEMATIC if any(_is_one_of(ONLY_SCHEMATICS, command) for command in commands_of(line)) else None


def _is_one_of(names, command):
    """They may be shortened."""
    word = command.split(" ", 1)[0].upper()
    return len(word) > 2 and any(name.startswith(word) for name in names)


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
