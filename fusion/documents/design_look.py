"""An open design as it is at this moment: all that the checks, the comparison and the bill of materials need of it.
Each half is read from one copy.

handle(app, {expectDocument, and what board_look takes}, "look") -> board, schematic: each as it was read, or why not
"""

from argument_values import telling_ignored
from live_board import handle as board_action
from schematic import handle as schematic_action

_ALL_PARTS = 1_000_000  # one that is left out would pass unchecked
_SHEETS = {"params": True, "nets": True, "drawing": True, "variants": True, "limit": _ALL_PARTS}


@telling_ignored
def handle(app, args, action):
    board = board_action(app, args, "board_look")
    sheets = {"expectDocument": args.get("expectDocument"), **_SHEETS}
    schematic = schematic_action(app, sheets, "schematic_data")
    return {"success": True, "mutated": False, "board": board, "schematic": schematic}
