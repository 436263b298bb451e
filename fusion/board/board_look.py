"""The board as all checks, bills and orders need it, from one copy.

    board_look  after? "drc" or "pour", limit? -> what check_inputs tells, in its board also unconnected, splitNets and
                whether it was poured; drawing, as board_source has it; parts of the bill
                [{designator, value, footprint, params {name: value}, populated, pads [[x, y]], soldered?}]; drc: what
                run_drc answers, with `after` "drc", or why the board could not be poured

Both pour the board, which may have had no planes before. Which parts are one line of the bill, and what they are
called, is the check engine's business (eda-checks/fabrication/bom.cpp).
"""

from collections import defaultdict

from board_snapshot import Board
from cam_job import pour
from check_actions import run_drc
from fitted_parts import has_solder
from refusals import Refused
from rule_checks import drc_findings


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
        "parts": _parts_of_bill(board),
        "drawing": board.drawing(),
        "drc": failed if found is None else board.answer(run_drc(board, found, args)),
    }
    return board.answer(look)


def _parts_of_bill(board):
    """Logos, and fiducial marks and holes without pads, are nothing to buy."""
    pads = defaultdict(list)
    for pad in board.model["pads"]:
        pads[pad["ref"]].append(pad["at"])
    return [
        {
            "designator": part.ref,
            "value": part.element.get("value", ""),
            "footprint": part.element.get("package", ""),
            "params": {one.get("name", ""): one.get("value", "") for one in part.element.findall("attribute")},
            "populated": part.element.get("populate") != "no",
            "pads": pads[part.ref],
            **({} if has_solder(part.package) else {"soldered": False}),
        }
        for part in board.parts
        if part.ref in pads
    ]
