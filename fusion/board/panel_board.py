"""Finds the board that a panel was made of, among those that are open.

    board_of_panel  expectDocument, which is the panel; of {documentName, documentId, design, designs}; withDrawing?
                    -> board {documentName, documentId, drawing?}, or None

Others may have its name, or be drawn alike, and leave out other parts: only its file proves it, or its document.
"""

from board_snapshot import Board
from open_design import design_key, told
from open_documents import BOARD, identity, loosely, newer_version, open_tabs, plain_name, product_type


def board_of_panel(app, panel, args):
    of = args["of"]
    boards = [tab for tab in open_tabs(app) if product_type(tab) == BOARD and tab != panel and _is_board(tab, of)]
    itself = [board for board in boards if identity(board) == of["documentId"]]
    found = itself or [board for board in boards if not newer_version(board)]  # a person may have an earlier one open
    if not found:
        return {"success": True, "mutated": False, "board": None}
    drawing = {"drawing": Board.read(app, found[0]).drawing()} if args.get("withDrawing") else {}
    return {"success": True, "mutated": False, "board": {**told(found[0]), **drawing}}


def _is_board(board, of):
    """Its document is another design once it was saved under another name; the first save of a new one names it."""
    key, design = design_key(board), of["design"]
    if key == design or design.startswith("urn:"):  # in the cloud it keeps its file
        return key == design
    if identity(board) != of["documentId"] and key not in of["designs"]:
        return False
    return design.startswith("unsaved:") or loosely(plain_name(board)) == loosely(of["documentName"])
