"""The board as all checks, bills and orders need it, from one copy.

    board_look  after? "drc" or "pour", limit? -> what check_inputs and board_bom tell, and the drawing of board_source;
                in its board also unconnected, splitNets and whether it was poured; drc: what run_drc answers, with
                `after` "drc", or why the board could not be poured

Both pour the board, which may have had no planes before.
"""

from board_bill import read_bill_parts
from board_companions import check_inputs
from board_drawing import board_drawing
from board_snapshot import OpenBoard, find_board
from cam_job import pour
from check_actions import drc_answer
from refusals import Refused
from rule_checks import drc_findings


def board_look(app, args):
    document, found, failed = find_board(app, args), None, None
    try:
        if args.get("after") == "drc":
            found = drc_findings(app)
        elif args.get("after") == "pour":
            pour(app)
    except Refused as refused:
        failed = {"mutated": False, **refused.answer}
    board = OpenBoard(app, document)
    return {
        "success": True,
        "mutated": False,
        **board.keys,
        **check_inputs(board.drawing, board.model),
        "board": {**board.model, **board.connections, "poured": failed is None and args.get("after") is not None},
        **read_bill_parts(board, args),
        "drawing": board_drawing(board.content),
        "drc": failed if found is None else drc_answer(board, found, args),
    }
