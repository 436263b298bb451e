"""All steps of a verb go to the documents that its first one found.

The program carries out a verb in several steps, each of which is a command. With each it sends the verb's `turn`: its
id, and which document is meant by steps that name none. What the steps have found, and which tab the user had before
them, is kept here under that id. Modules that are sent to Fusion find it here, too: the script that calls them knows
nothing of it. verbs_design() and verbs_document() in meant.py use it to find documents.
"""

import contextlib

from .kept_in_fusion import kept_in_fusion
from .open_documents import identified, identity
from .refusals import Refused

_MOST_TURNS = 50

_steps = kept_in_fusion(
    "verb_steps",
    turns={},  # by the id that the program gave the verb
    turn=None,  # that of the step which runs now
    used=None,  # the design that this step has found
)


class Turn:
    """What a verb has asked so far, so that all its steps go to the same documents."""

    gives_back = False  # the user is at his desk: his tab comes back at the end of each step

    def __init__(self, told):
        self.keeps_tab = told.get("keepsTab") is True  # its document stays in front between its steps
        self.document = told.get("document") or None  # what steps mean that name none
        self.asked = {}  # by what a caller said: (identity, name) of the document that was found
        self.home = None  # the user's tab
        self.left = None  # the tab that the verb left in front
        self.known_versions = set()  # documents of which the newest version in the cloud was looked up
        self.only_read = set()  # documents that belong to another version of the design (design_documents.py)


@contextlib.contextmanager
def step_of(turn):
    """Around one step. `turn` is {"id", "keepsTab", "document", "givesBack"?}, or None for a step by itself."""
    if turn:
        _steps.turn = _steps.turns.setdefault(turn["id"], Turn(turn))
        _steps.turn.gives_back = turn.get("givesBack") is True
        while len(_steps.turns) > _MOST_TURNS:  # a program that has ended says nothing
            del _steps.turns[next(iter(_steps.turns))]
    try:
        yield
    finally:
        _steps.turn = _steps.used = None


def running_turn():
    """That of the step which runs now; None for a step by itself."""
    return _steps.turn


def ended(turn_id):
    """The turn of a verb whose steps are over; None when it had none."""
    turn = _steps.turns.pop(turn_id, None)
    if turn is _steps.turn:  # the running step is the last one: it only gives the user's tab back
        _steps.turn = None
    return turn


def same_in_all_steps(app, name, find):
    """What find(name) gives the verb's first step, its later ones get, too. They are refused when it is gone."""
    _steps.used = _of_first_step(app, name or None, find)
    return _steps.used


def _of_first_step(app, name, find):
    turn = _steps.turn
    if not turn:
        return find(name)
    is_named = name is not None
    name = name or turn.document
    if name is None and turn.asked:
        name = next(iter(turn.asked))  # the design with which the verb began
    if name not in turn.asked:
        found = find(name)
        if found:
            turn.asked[name] = identity(found), found.name
        elif name and not is_named:  # the step would go on with what is in front
            raise Refused("document_not_open", f"No open document for this is named '{name}'.")
        return found
    document_id, name = turn.asked[name]
    found = identified(app, document_id)
    if not found:
        raise Refused("document_not_open", f"'{name}' was closed while the verb worked on it.")
    return found


def work_on(document):
    """The running step has gone from what it found to this document of the same design."""
    _steps.used = document
    return document


def used_document(app):
    """What the running step worked on: the design that it looked for, else the document in front."""
    return _steps.used if _steps.used and _steps.used.isValid else app.activeDocument


def has_looked():
    """Whether the running step has looked for its document."""
    return _steps.used is not None


def note_move(before, after):
    """The user's tab is the one that he had before the verb's first move, or to which he went meanwhile."""
    turn = _steps.turn
    if turn and before != turn.left:
        turn.home = before
    if turn:
        turn.left = after


def note_front(before, after):
    """The same at the end of a step, for what has come up in front by itself."""
    turn = _steps.turn
    if turn and after != before and after != turn.left:
        note_move(before, after)


def has_moved():
    """Whether the verb whose step runs now has to give the user's tab back."""
    turn = _steps.turn
    return bool(turn and turn.keeps_tab and turn.home)
