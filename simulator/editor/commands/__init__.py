"""The editor's commands: each file here has the table of those that it carries out.

A command is a function (editor, words) that answers what it prints, or nothing. The points among the words are read.

Fusion's documentation names most of the commands, but what they take and do is known from EAGLE alone. So all of it is
a guess that isn't said to be seen in Fusion, and so is the wording of every question, refusal and printed answer.
"""

from editor.command_line import CommandError
from editor.commands import (
    board,
    board_items,
    changing,
    classes,
    copper,
    drawing,
    exporting,
    library,
    nets,
    parts,
    replacing,
    sheet_items,
    view,
)

_EVERYWHERE = drawing.COMMANDS | exporting.COMMANDS | view.COMMANDS
_DESIGN = _EVERYWHERE | changing.COMMANDS | classes.COMMANDS
_BY_KIND = {
    "sch": _DESIGN | nets.COMMANDS | parts.COMMANDS | replacing.COMMANDS | sheet_items.COMMANDS,
    "brd": _DESIGN | board.COMMANDS | board_items.COMMANDS | copper.COMMANDS,
    "lbr": _EVERYWHERE | library.COMMANDS,
}


def find(kind, name):
    """`kind` is that of the drawing: "sch", "brd" or "lbr"."""
    command = _BY_KIND[kind].get(name)
    if command is None:
        raise CommandError(f"Unknown command: {name}")
    return command
