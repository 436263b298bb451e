"""Finds the board that a panel was made of, among those that are open. A name proves nothing: others may have it.

    board_of_panel  expectDocument, which is the panel; of {documentId, design, designs, drawing}; withDrawing?
                    -> board {documentName, documentId, drawing?}, or None
"""

from board_snapshot import Board
from open_design import design_key, told
from open_documents import BOARD, identity, newer_version, open_tabs, product_type


def board_of_panel(app, panel, args):
    of = args["of"]
    boards = [tab for tab in open_tabs(app) if product_type(tab) == BOARD and tab != panel]
    is_in_cloud = of.get("design", "").startswith("urn:")  # where it keeps its file: what is saved otherwise is a copy
    itself = [board for board in boards if identity(board) == of["documentId"]]
    of_file = [board for board in boards if is_in_cloud and design_key(board) == of["design"]]
    newest = [board for board in of_file if not newer_version(board)]  # a person may have an earlier version open
    found = [board for board in of_file if board in itself] or newest or itself
    if not found and not is_in_cloud:
        found = [board for board in boards if design_key(board) in of["designs"]]
    if not found and not is_in_cloud:  # of two that are drawn alike, each may have a schematic of its own
        alike = [board for board in boards if Board.read(app, board).drawing() == of["drawing"]]
        found = alike if len(alike) == 1 else []
    if not found:
        return {"success": True, "mutated": False, "board": None}
    drawing = {"drawing": Board.read(app, found[0]).drawing()} if args.get("withDrawing") else {}
    return {"success": True, "mutated": False, "board": {**told(found[0]), **drawing}}
