"""The schematic editor in Fusion: bringing it forward, typing into it, and its UNDO."""

import contextlib
from typing import NamedTuple

from editor_commands import confirmed, type_line
from front_tab import in_front
from refusals import Refused
from sch_reading import Snapshot, current_sheet, read_document

_MORE_UNDOS = 2  # than commands were typed
_STEPS_TAKEN_SINGLY = 10


@contextlib.contextmanager
def sheet_shown(app, snapshot, number):
    """The schematic in front with that sheet; afterwards what was shown before."""
    with in_front(app, snapshot.document):
        shown = current_sheet(app) if len(snapshot.sheets) > 1 else number
        try:
            if shown != number:
                type_line(app, show_sheet(number))
            yield
        finally:
            if shown not in (number, None):
                type_line(app, show_sheet(shown))


def show_sheet(number):
    return confirmed("NO", f"EDIT .s{number}")


class TakenBack(NamedTuple):
    """What UNDO came to."""

    complete: bool
    steps: int
    snapshot: Snapshot  # the schematic as it is now; None when it can't be read
    problem: str = ""  # why UNDO stopped on the way


def take_back(app, document, steps, state):
    try:
        return _take_back(app, document, steps, state)
    except (Refused, RuntimeError, OSError) as error:
        problem = str(error)
    try:
        snapshot = read_document(app, document)
    except (Refused, RuntimeError, OSError):
        return TakenBack(False, 0, None, problem)
    return TakenBack(snapshot.state == state, 0, snapshot, problem)


def _take_back(app, document, steps, state):
    """Undoes about so many steps, until the schematic is in that state again; if it never is, all of them are redone.

    A command that Fusion declined made no step, and another may have made two. So the schematic is read after each of
    the last UNDOs: one too many takes what the user did before, and not all of that shows in the schematic. Those
    before them go at once, as every reading costs a copy of the whole schematic.
    """
    at_once, most = max(steps - _STEPS_TAKEN_SINGLY, 0), steps + _MORE_UNDOS
    if at_once and _type_and_read(app, document, "UNDO;", at_once).state == state:
        return _redo_the_users_steps(app, document, at_once, state, reached=True)
    for undone in range(at_once + 1, most + 1):
        snapshot = _type_and_read(app, document, "UNDO;", 1)
        if snapshot.state == state:
            return TakenBack(True, undone, snapshot)
    if at_once:
        return _redo_the_users_steps(app, document, most, state, reached=False)
    return TakenBack(False, most, _type_and_read(app, document, "REDO;", most))


def _redo_the_users_steps(app, document, undone, state, reached):
    """After UNDOs that may have gone too far: forward again, up to the first step that leaves that state."""
    for left in range(undone, 0, -1):
        snapshot = _type_and_read(app, document, "REDO;", 1)
        if snapshot.state == state:
            reached = True
        elif reached:
            snapshot = _type_and_read(app, document, "UNDO;", 1)
            return TakenBack(snapshot.state == state, left, snapshot)
    return TakenBack(False, undone, snapshot)


def _type_and_read(app, document, line, times):
    with in_front(app, document):
        for _ in range(times):
            type_line(app, line)
    return read_document(app, document)
