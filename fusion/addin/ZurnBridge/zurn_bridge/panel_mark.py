"""What the program notes in a panel's file: of which board it is how many copies, and what the fab won't make of it.

designs/panel.cpp writes it, as an attribute of the board, and on each copied part the name of its original.
For the add-in and for the modules that are sent to it, which bring this file along.
"""

import json

_MARK, _COPY_OF = "ZURN_PANEL", "ZURN_COPY_OF"


def panel_mark(board):
    """None on a board that is no panel. `copies` has the originals of copied parts by their names, `nets` of nets."""
    mark = _noted(board)
    if mark is None:
        return None
    copies = {
        part.get("name"): original.get("value")
        for part in board.content.findall("elements/element")
        for original in part.findall(f"attribute[@name='{_COPY_OF}']")
    }
    nets = {  # those that join pads
        net: original
        for (part, pad), net in board.net_of_pad.items()
        if (original := board.net_of_pad.get((copies.get(part), pad))) and original != net
    }
    return {**mark, "copies": copies, "nets": nets}


def told_panel(board):
    """What an answer about files of a panel says: panelOf {documentName, documentId, design, drawing}, the board as it
    was then.
    """
    mark = _noted(board)
    return {"panelOf": mark["of"]} if mark and mark["of"] else {}


def _noted(board):
    mark = board.content.find(f"attributes/attribute[@name='{_MARK}']")
    return None if mark is None else json.loads(mark.get("value"))
