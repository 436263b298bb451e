"""An open design as it is at this moment: all that the checks, the comparison and the bill of materials need of it.
Each half is read from one copy.

handle(app, {expectDocument}, "look") -> board, schematic: each as it was read, or why it can't be
"""

from argument_values import telling_ignored
from live_board import handle as board_action
from schematic import handle as schematic_action

_ALL_PARTS = 1_000_000  # one that is left out would pass unchecked
_SHEETS = {"params": True, "nets": True, "drawing": True, "variants": True, "limit": _ALL_PARTS}


@telling_ignored
def handle(app, args, action):
    asked = {"expectDocument": args.get("expectDocument")}
    board = board_action(app, asked, "board_look")
    return {"success": True, "board": board, "schematic": schematic_action(app, {**asked, **_SHEETS}, "schematic_data")}
