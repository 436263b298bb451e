"""Reads and changes the board that is open in Fusion.

handle(app, args, action) -> success, mutated, boardId, documentName, revision, and what the action adds. `expectDocument`
is always the exact name of the board in front. Each module with actions lists them at its top: board_reads, board_bill.
"""

from board_bill import read_bill
from board_reads import READS
from open_board import OpenBoard, find_board
from open_design import Refused

_READS = {**READS, "board_bom": read_bill}


def handle(app, args, action):
    try:
        if action not in _READS:
            raise Refused("unknown_action", f"The board module has no action {action}")
        board = OpenBoard(app, find_board(app, args))
        return {"success": True, "mutated": False, **board.keys, **_READS[action](board, args)}
    except Refused as refused:
        return {"mutated": False, **refused.answer}
