"""Fusion's electronics editors: their command line, and what they show.

    show_schematic, show_2d_board, show_3d_board
                     documentName? (else the design in front), make? true for a schematic or 2D board that the
                     design lacks; andClose? [documentId] of views that the verb has only looked at, each of which
                     stays if somebody has worked in it -> activeDocument, documentId, activeWorkspace, productType,
                     openedIds? of the views that Fusion had to open or make
    electron_run     command: one editor command line, confirm? "yes" or "no", expectDocument? that it is meant for;
                     documentId? of one that comes forward and stays there; fromCaller? true: without a name, only
                     what the caller means is changed (see meant.py) -> output, _hint?
    electron_select  names: parts or nets to point out to the user, expectDocument? to bring forward -> selected
    electron_zoom    fit true; or factor (1.6; above 1 comes closer), steps (14), expectDocument? to bring forward
                     -> frames
"""

import contextlib

from .. import arguments, clock, design_views, documents, editor, unsaved_work
from ..editor_commands import quoted
from ..design_documents import design_of, is_electronics, shows_a_board
from ..front_tab import bring_forward, in_front
from ..meant import find_document, note_work, works_in_front
from ..open_documents import (
    BOARD,
    LIBRARIES,
    MODEL,
    SCHEMATIC,
    identified,
    identity,
    kind_of,
    open_tabs,
    product_type,
)
from ..replies import CommandFailed, Refused, success
from .application import close_document

FRAME_SECONDS = 0.03
EDITORS = (SCHEMATIC, BOARD, *LIBRARIES)
NOT_RENEWED = "This is the 3D board as it was made last. If the board has changed since, update it in Fusion."
NUMBERS_STAY = (
    "Fusion's own command leaves a part the order numbers that it had, which may buy the old one: fusion_sch_edit "
    "(comment), fusion_sheet_params (VALUE) and fusion_sch_swap_part drop those."
)


def show_schematic(app, args):
    return show(app, args, SCHEMATIC)


def show_2d_board(app, args):
    return show(app, args, BOARD)


def show_3d_board(app, args):
    return show(app, args, MODEL)


def show(app, args, kind):
    before = open_tabs(app)
    try:
        with unsaved_work.showing_view(app, design_views.anchor(app, args), kind):
            up_to_date = design_views.show(app, args, kind)
    finally:
        for document_id in args.get("andClose") or []:
            with contextlib.suppress(Refused):
                close_document(app, {"documentId": document_id})
    state = {**documents.state(app), **documents.newly_open(app, app.activeDocument, before)}
    return success(state, **({} if up_to_date else {"_hint": NOT_RENEWED}))


def renewed(app, model):
    """What to tell of a 3D design that is read. A 3D board is brought up to date first, and the tab in front stays."""
    board, told = design_of(app, model).get(BOARD), {"warnings": [NOT_RENEWED]}
    if not board:
        return told if shows_a_board(model) else {}
    with contextlib.suppress(Refused, RuntimeError):
        design_views.refuse_in_users_command(app)
        with in_front(app, model), unsaved_work.showing_view(app, model, MODEL):
            return {} if design_views.renew(app, model, board) else told
    return told


def electron_run(app, args):
    line = arguments.text(args, "command")
    confirm = arguments.text(args, "confirm", default="").lower()
    if confirm not in ("", "yes", "no"):
        raise CommandFailed('confirm is "yes" or "no".', "bad_args")
    waiting = editor.waits_for_mouse(line)
    if waiting:
        raise CommandFailed(
            f"'{waiting}' would wait for a mouse click.",
            "interactive_command",
            "Give the position in the command, as in MOVE 'R1' (10 20);",
        )
    with documents.named_in_front(app, with_drawing_named(app, args, line), EDITORS):
        editor.require_editor(app)
        refuse_board_layers_on_sheet(app, line)
        with works_in_front(app, args, editor.changes_design(line)), in_front(app, app.activeDocument):
            try:
                output = editor.run(app, line, confirm) or ""
                leaves_numbers = product_type(app.activeDocument) == SCHEMATIC and editor.makes_other_parts(line)
                return success({"output": output}, **({"_hint": NUMBERS_STAY} if leaves_numbers else {}))
            except RuntimeError as error:
                if not (hint := other_editor(app, app.activeDocument)):
                    raise
                raise CommandFailed(str(error), "fusion_refused", hint, exception="RuntimeError") from error


def with_drawing_named(app, args, line):
    """The arguments. A design's name stands for both its drawings: what only one of them knows tells which is meant.

    Else it is the one in front. Who only looks gets the board without one.
    """
    name, changes = arguments.text(args, "expectDocument", default=None), editor.changes_design(line)
    if not name or product_type(identified(app, name)) in EDITORS or not (found := find_document(app, name)):
        return args
    if not is_electronics(app, found):  # his library, whoever has a design of that name open
        return {**args, "expectDocument": identity(found)}
    design, kind = design_of(app, found), editor.only_drawing_for(line)
    if not kind:
        shown = [one for one in EDITORS if design.get(one) == app.activeDocument]
        kind = next(filter(design.get, shown if changes else (*shown, BOARD, SCHEMATIC)), None)
    if not kind:
        return args
    view = design_views.view(app, {"name": name}, kind, to_change=changes)
    return {**args, "expectDocument": identity(view)}


def refuse_board_layers_on_sheet(app, line):
    """A sheet would take what is drawn there, and show none of it."""
    front = app.activeDocument
    if product_type(front) == SCHEMATIC and editor.draws_on_board(line):
        raise CommandFailed("Only boards draw on the layers 1 to 60.", "board_layer", other_editor(app, front))


def other_editor(app, document):
    """For a refused command: a schematic and its board share their name, and each knows commands of its own."""
    design = design_of(app, document)
    others = [design[kind] for kind in (SCHEMATIC, BOARD) if kind in design and design[kind] != document]
    if not others:
        return None
    ways = [f'For the {kind_of(one)}, pass documentId "{identity(one)}".' for one in others]
    return " ".join([f"The {kind_of(document)} was in front and got this.", *ways])


def show_editor(app, args):
    name = arguments.text(with_drawing_named(app, args, "SHOW"), "expectDocument", default=None)
    if name:
        bring_forward(app, documents.one_of_kinds(app, name, EDITORS))
        note_work(app, app.activeDocument)
    editor.require_editor(app)


def electron_select(app, args):
    names = arguments.texts(args, "names", "name", "refs", "ref")
    show_editor(app, args)
    editor.run(app, f"SHOW {' '.join(map(quoted, names))}")  # a ";" would end the highlight at once
    return success({"selected": names})


def electron_zoom(app, args):
    show_editor(app, args)
    if args.get("fit") is True:
        editor.run(app, "WINDOW FIT;")
        return success({"frames": 1})
    factor = max(arguments.number(args, "factor", 1.6), 0.01)
    frames = min(max(int(arguments.number(args, "steps", 14)), 1), 100)
    for _ in range(frames):
        editor.run(app, f"WINDOW {factor ** (1 / frames):.5f};")
        app.executeTextCommand("Electron.ImmediateRepaint /full")
        clock.sleep(FRAME_SECONDS)
    return success({"frames": frames})


COMMANDS = {
    "show_schematic": show_schematic,
    "show_2d_board": show_2d_board,
    "show_3d_board": show_3d_board,
    "electron_run": electron_run,
    "electron_select": electron_select,
    "electron_zoom": electron_zoom,
}
