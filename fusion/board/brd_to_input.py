"""Makes the input of the check engine from an EAGLE board file.

    python3 fusion/board/brd_to_input.py my.brd | build/bin/eda-check review_board
    python3 fusion/board/brd_to_input.py my.brd '{"ref": "U3"}' | build/bin/eda-check plan_fanout
"""

import json
import sys
from pathlib import Path

sys.path.append(str(Path(__file__).resolve().parents[1]))

from bundle import bundle  # noqa: E402

# The board's modules and the add-in's import each other as in Fusion, where they arrive as one text.
_modules = {}
exec(bundle("board/board_snapshot.py"), _modules)
Board = _modules["Board"]


def main(arguments):
    if len(arguments) not in (1, 2):
        sys.exit(__doc__)
    board = Board(Path(arguments[0]).read_bytes())
    if board.content is None:
        sys.exit(f"{arguments[0]} is no EAGLE board")
    inputs = board.check_inputs()
    if len(arguments) == 2:
        inputs["args"] = json.loads(arguments[1])
    json.dump(inputs, sys.stdout)


if __name__ == "__main__":
    main(sys.argv[1:])
