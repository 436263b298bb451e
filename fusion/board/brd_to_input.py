"""Makes the input of the check engine from an EAGLE board file.

    python3 fusion/board/brd_to_input.py my.brd | build/bin/eda-check review_board
    python3 fusion/board/brd_to_input.py my.brd '{"ref": "U3"}' | build/bin/eda-check plan_fanout
"""

import json
import sys
from xml.etree import ElementTree

from board_companions import design_rules, layer_stack, netlist, pour_state, route_limits, silk_state
from board_model import board_model


def check_inputs(drawing):
    """Everything that the check engine reads and that the board file holds."""
    board = drawing.find("board")
    model = board_model(board)
    rules = design_rules(board)
    return {
        "board": model,
        "stack": layer_stack(drawing),
        "pours": pour_state(board),
        "rules": rules,
        "routeLimits": route_limits(board, rules),
        "silk": silk_state(board),
        "netlist": netlist(board),
    }


def main(arguments):
    if len(arguments) not in (1, 2):
        sys.exit(__doc__)
    drawing = ElementTree.parse(arguments[0]).find("drawing")
    if drawing is None or drawing.find("board") is None:
        sys.exit(f"{arguments[0]} is no EAGLE board")
    inputs = check_inputs(drawing)
    if len(arguments) == 2:
        inputs["args"] = json.loads(arguments[1])
    json.dump(inputs, sys.stdout)


if __name__ == "__main__":
    main(sys.argv[1:])
