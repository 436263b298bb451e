"""Makes the input of the check engine from an EAGLE board file.

    python3 fusion/board/brd_to_input.py my.brd | build/bin/eda-check review_board
    python3 fusion/board/brd_to_input.py my.brd '{"ref": "U3"}' | build/bin/eda-check plan_fanout
"""

import json
import sys
from pathlib import Path

# The reader of Fusion's form lives in the add-in.
sys.path.append(str(Path(__file__).resolve().parents[1] / "addin/ZurnBridge/zurn_bridge"))

from board_companions import check_inputs  # noqa: E402
from eagle_form import parse  # noqa: E402


def main(arguments):
    if len(arguments) not in (1, 2):
        sys.exit(__doc__)
    drawing = parse(Path(arguments[0]).read_bytes()).find("drawing")
    if drawing is None or drawing.find("board") is None:
        sys.exit(f"{arguments[0]} is no EAGLE board")
    inputs = check_inputs(drawing)
    if len(arguments) == 2:
        inputs["args"] = json.loads(arguments[1])
    json.dump(inputs, sys.stdout)


if __name__ == "__main__":
    main(sys.argv[1:])
