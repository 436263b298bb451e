"""A change of the open board that lands whole or not at all.

The commands are typed into Fusion's board editor, then the board is read again. Whoever finds it other than asked calls
`undo`, which takes every command back and never more: what the user drew before stays.
"""

from collections import Counter

from board_drawing import digest, drawn_signals, xml_of
from board_snapshot import Board
from editor_commands import confirmed, on_fine_grid, type_line
from refusals import Refused

_MORE_UNDOS = 3  # Fusion makes two steps of some commands


def on_layers(numbers, command):
    """The command with nothing else to be seen, so that a click can only mean what is on these layers."""
    return f"DISPLAY NONE {' '.join(map(str, numbers))}; {command}"


class BoardEdit:
    """`before` is the board as it was, `board` as it was read last."""

    def __init__(self, app, document, args):
        self.app = app
        self.args = args
        self.board = self.before = Board.read(app, document)
        self._steps = 0
        keys = self.before.keys
        board_id, revision = args.get("boardId"), args.get("expectedRevision")
        if board_id not in (None, keys["boardId"]):
            raise Refused("board_mismatch", f"boardId is {board_id}, but the board open is {keys['boardId']}", **keys)
        if revision not in (None, keys["revision"]):
            raise Refused(
                "stale_board",
                f"expectedRevision is {revision} but the board is now {keys['revision']}: read it again",
                **keys,
            )

    def run(self, lines):
        """Types the lines, each of which holds one command that changes something, and reads the board again.

        What Fusion asks is answered with No: to join two nets, for example.
        """
        refusal = None
        with on_fine_grid(self.app):
            try:
                for line in lines:
                    self._steps += 1
                    self._type(confirmed("NO", line))
            except Exception as error:
                refusal = f"Fusion refused {line}: {error}"
        self.read()
        if refusal:
            self.undo(refusal)

    def pour(self):
        """Lets Fusion compute the pours anew; that is no change to take back."""
        self._type("RATSNEST;")
        return self.read()

    def read(self):
        """Reads the board again. When that fails after something was typed, nobody knows what state it is in."""
        try:
            self.board = Board.read(self.app, self.before.document)
        except Exception as error:
            if not self._steps:
                raise
            why = f"The board could not be read back after the edit ({error}), which is in an unknown state"
            raise Refused("readback_mismatch", f"{why}. Check it in Fusion", mutated=True) from None
        return self.board

    def carry_out(self, action):
        """Runs the action; one that breaks off in the middle leaves nothing behind."""
        try:
            return action(self, self.args)
        except Refused:
            raise
        except Exception as error:
            if not self._steps:
                raise
            self.read()  # it may have broken off between typing and reading
            self.undo(f"{type(error).__name__}: {error}")

    def undo(self, why, **more):
        """Puts the board back as it was, and ends the action with a failure that tells `more`."""
        edited = design_state(self.board)
        if edited == design_state(self.before):
            self._fail(f"{why}; Fusion made no change, so nothing was undone")
        # All but one step at once, then one at a time: when a command did nothing, the last UNDO would take something
        # of the user's.
        at_once = [self._steps - 1] if self._steps > 1 else []
        undone = 0
        for steps in at_once + [1] * _MORE_UNDOS:
            self._type("UNDO;", steps)
            undone += steps
            if design_state(self.read()) == design_state(self.before):
                self._pour_again()
                self._fail(f"{why}; every command was undone", **more)
        self._type("REDO;", undone)
        state = "left in place" if design_state(self.read()) == edited else "in an unknown state"
        self._fail(
            f"{why}; UNDO did not bring the board back to what it was, so the {undone} steps undone were redone: the "
            f"edit is {state}. Check it in Fusion",
            mutated=True,
        )

    def _fail(self, why, mutated=False, **more):
        raise Refused("readback_mismatch", why, mutated=mutated, **self.board.keys, **more)

    def _pour_again(self):
        """UNDO leaves the pours as they were computed round what is gone now."""
        if any(zone["filled"] for zone in self.before.zones) and self.board.zones != self.before.zones:
            self.pour()

    def _type(self, line, times=1):
        for _ in range(times):
            type_line(self.app, line)


def design_state(board):
    """All that a person drew: without airwires, poured copper and the results of checks, which come and go."""
    state = Counter()
    for section in board.content:
        if section.tag == "signals":
            state.update(drawn_signals(section))
        elif section.tag != "errors":
            state[xml_of(section)] += 1
    return digest(state).digest()
