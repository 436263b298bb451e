"""Reads and changes the board that is open in Fusion.

handle(app, args, action) -> success, mutated, boardId, documentName, revision, and what the action adds.
  expectDocument    always the name of the board's design, which needn't be in front; its board comes forward meanwhile
  boardId, expectedRevision  of the board as the caller read it: a change is refused when the board is another by now

Each module with actions lists them at its top.
"""

from argument_values import telling_ignored
from board_dxf import write_dxf
from board_edit import BoardEdit
from board_look import board_look
from board_odb import export_odb
from board_reads import READS
from board_snapshot import Board, find_board
from check_actions import CHECKS, run_erc
from copper_actions import COPPER_ACTIONS
from copy_routing import copy_routing
from design_documents import half_to_change
from front_tab import in_front
from meant import note_work
from net_class_actions import CLASS_ACTIONS
from open_documents import BOARD
from panel_board import board_of_panel
from panel_mark import told_panel
from part_actions import PART_ACTIONS
from pour_actions import POUR_ACTIONS
from refusals import Refused
from route_net import route_net
from rule_checks import drc_findings
from silk_actions import SILK_ACTIONS
from verb_steps import used_document

_READS = {**READS, "board_dxf": write_dxf}
_CHANGES = {
    **CLASS_ACTIONS,
    **COPPER_ACTIONS,
    **PART_ACTIONS,
    **POUR_ACTIONS,
    **SILK_ACTIONS,
    "copy_routing": copy_routing,
    "route_net": route_net,
}
# What isn't done with one reading of the board.
_JOBS = {"board_look": board_look, "board_of_panel": board_of_panel, "export_odb": export_odb}


@telling_ignored
def handle(app, args, action):
    try:
        if action == "run_erc":  # which needs no board
            return run_erc(app, args)
        document = find_board(app, args)
        with in_front(app, document):
            return _act(app, document, args, action)
    except Refused as refused:
        return {"mutated": False, **refused.answer}


def _act(app, document, args, action):
    if action in _JOBS:
        return _JOBS[action](app, document, args)
    if action in CHECKS:
        found = drc_findings(app)  # which pours the board, so it comes before the reading
        board = Board.read(app, document)
        return board.answer({**CHECKS[action](board, found, args), **told_panel(board)})
    # net_classes reads, unless it gets a class to write.
    if action in _READS and not (action in _CHANGES and args.get("name")):
        board = Board.read(app, document)
        return board.answer(_READS[action](board, args))
    if action in _CHANGES:
        half_to_change(app, used_document(app), BOARD)  # refuses another version's
        edit = BoardEdit(app, document, args)
        added = edit.carry_out(_CHANGES[action])
        answer = edit.board.answer({"mutated": True, **added})
        if answer["mutated"]:
            note_work(app, document, has_changed=True)
        return answer
    raise Refused("unknown_action", f"The board module has no action {action}")
