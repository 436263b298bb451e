"""An open design as it is at this moment: all that the checks, the comparison and the bill of materials need of it.
Each half is read from one copy.

handle(app, {expectDocument, and what board_look takes}, "look") -> board, schematic: each as it was read, or why not;
namesake, of a board without a schematic: the one that is open elsewhere under its name, with the place as `liesAt`. A
tool may have written that schematic's board into a folder of its own, so they are compared. No bill reads it.
"""

from argument_values import telling_ignored
from cloud_places import path_of
from files_on_disk import opened_from
from live_board import handle as board_action
from open_documents import SCHEMATIC, file_of, identity, loosely, open_tabs, plain_name, product_type
from refusals import Refused, the_one
from schematic import handle as schematic_action
from verb_steps import used_document, work_on

_ALL_PARTS = 1_000_000  # one that is left out would pass unchecked
_SHEETS = {"params": True, "nets": True, "drawing": True, "variants": True, "limit": _ALL_PARTS}
_ONE_FOLDER = "Open the board from its schematic's folder, under that one's name: then they are one design."


@telling_ignored
def handle(app, args, action):
    board = board_action(app, args, "board_look")
    schematic, namesake = read_sheets(app, args.get("expectDocument")), None
    if schematic.get("errorCode") == "no_schematic" and board["success"]:
        namesake = read_namesake(app, used_document(app))
    return {"success": True, "mutated": False, "board": board, "schematic": schematic, "namesake": namesake}


def read_sheets(app, name):
    return schematic_action(app, {"expectDocument": name, **_SHEETS}, "schematic_data")


def read_namesake(app, board):
    name = plain_name(board)
    schematics = [tab for tab in open_tabs(app) if product_type(tab) == SCHEMATIC]
    named = [tab for tab in schematics if loosely(plain_name(tab)) == loosely(name)]
    try:
        schematic = the_one("schematic", name, named, lambda tab: {"liesAt": lies_at(tab)}, _ONE_FOLDER)
    except Refused as refused:
        return refused.answer
    sheets = schematic and {**read_sheets(app, identity(schematic)), "liesAt": lies_at(schematic)}
    work_on(board)
    return sheets


def lies_at(document):
    file = file_of(document)
    return file and path_of(file) or opened_from(document) or f"{plain_name(document)} (never saved)"
