"""The board as all checks, bills and orders need it, from one copy.

    board_look  after? "drc" or "pour", limit? -> what check_inputs tells, in its board also unconnected, splitNets and
                whether it was poured; file {project, folder, version}, None if it was never saved to the cloud;
                drawing, as board_source has it; drc: what run_drc answers, with `after` "drc", or why the board could
                not be poured

Both pour the board, which may have had no planes before.
"""

import contextlib

from board_snapshot import Board
from check_actions import run_drc
from cloud_places import told
from open_documents import file_of, open_version
from refusals import Refused
from rule_checks import drc_findings
from run_cam_job import pour


def board_look(app, document, args):
    found = failed = None
    try:
        if args.get("after") == "drc":
            found = drc_findings(app)
        elif args.get("after") == "pour":
            pour(app)
    except Refused as refused:
        failed = {"mutated": False, **refused.answer}
    board = Board.read(app, document)
    look = {
        **board.check_inputs(),
        "board": {**board.model, **board.connections, "poured": failed is None and args.get("after") is not None},
        "file": _place_and_version(document),
        "drawing": board.drawing(),
        "drc": failed if found is None else board.answer(run_drc(board, found, args)),
    }
    return board.answer(look)


def _place_and_version(document):
    with contextlib.suppress(RuntimeError):  # the cloud is out of reach
        file = file_of(document)
        return file and {**told(file.parentFolder), "version": open_version(document)}
