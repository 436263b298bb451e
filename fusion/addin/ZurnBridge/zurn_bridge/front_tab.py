"""The tab in front: what a verb needs there comes forward, and the user's comes back."""

import contextlib
import time

from .clock import real, sleep
from .kept_in_fusion import kept_in_fusion
from .open_documents import open_tabs, plain_name
from .refusals import Refused
from .verb_steps import ended, note_move, running_turn

TAB_SECONDS = 3

_hooks = kept_in_fusion("front_tab", before_work=lambda app, document: None)


def call_before_work(hook):
    """hook(app, document) runs each time before a step works in a document."""
    _hooks.before_work = hook


def before_work(app, document):
    """For work in another document, with which Fusion marks this one as changed."""
    _hooks.before_work(app, document)


def wait_until(condition, seconds):
    """Lets Fusion work until the condition holds; False when it never did."""
    import adsk  # not at the top: this file's errors are answered where there is no Fusion too

    deadline = time.monotonic() + real(seconds)
    while not condition():
        if time.monotonic() > deadline:
            return False
        adsk.doEvents()
        sleep(0.2)
    return True


def bring_forward(app, document):
    """What follows is done to the document in front, so it must be that one."""
    before = app.activeDocument
    if document == before:
        return
    if not _switch_to_tab(app, document):
        raise Refused("tab_not_shown", f"Fusion did not bring '{plain_name(document)}' forward.")
    note_move(before, document)


def _switch_to_tab(app, document):
    """Whether the document came to the front. activate() alone can leave another tab on the screen."""
    for counted in (open_tabs(app), list(app.documents)):  # Fusion may count its invisible documents too
        if document not in counted:
            return False
        app.executeTextCommand(f"UI.SwitchToTab {counted.index(document)}")
        if wait_until(lambda: app.activeDocument == document, TAB_SECONDS):
            return True
    return False


@contextlib.contextmanager
def in_front(app, document):
    """`document` is in front for the length of the block. Then the user's tab comes back, unless he has left already.

    Within a turn that comes at the end of the whole verb.
    """
    before = app.activeDocument
    if document == before:
        _hooks.before_work(app, document)
        yield
        return
    try:
        bring_forward(app, document)
        _hooks.before_work(app, document)
        yield
    finally:
        turn = running_turn()
        if not (turn and turn.keeps_tab) and before and before.isValid and app.activeDocument in (document, None):
            with contextlib.suppress(Refused):  # what was done stays done
                bring_forward(app, before)


def give_back(app, turn):
    """Brings the user's tab back, unless he has gone elsewhere himself."""
    if turn and turn.home and turn.home.isValid:
        is_where_it_was_left = not turn.left.isValid or app.activeDocument == turn.left  # it may have closed
        if is_where_it_was_left:
            bring_forward(app, turn.home)
    if turn:
        turn.home = turn.left = None


def serve_the_user(app):
    """At the end of a step, or before a long wait in it, the user at his desk gets his tab back."""
    turn = running_turn()
    if turn and turn.gives_back:
        with contextlib.suppress(Refused):  # what was done stays done
            give_back(app, turn)


def end_turn(app, turn_id):
    give_back(app, ended(turn_id))
