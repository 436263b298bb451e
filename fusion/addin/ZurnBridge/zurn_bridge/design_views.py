"""An electronics design: a project whose schematic, board and 3D board are documents of their own in Fusion."""

import json
import os
import re

from . import arguments, cloud, documents, verb_steps
from .design_documents import design_of, design_to_read, half_to_change, is_view_of, note_shown
from .files_on_disk import opened_from
from .front_tab import bring_forward, wait_until
from .meant import not_called_so, refuse_if_another_is_meant, verbs_design
from .open_documents import BOARD, ELECTRONICS, MODEL, SCHEMATIC, file_of, open_tabs, plain_name, product_type
from .replies import CommandFailed, Refused

SELECT = "SelectCommand"  # what runs while no other command does
SWITCH_COMMANDS = {SCHEMATIC: "SwitchSchDocCmd", BOARD: "SwitchPcbDocCmd"}
NAMES = {SCHEMATIC: "schematic", BOARD: "2D board", MODEL: "3D board"}
# The drawings of a design: the refusal without one, its files in the cloud and on the disk, and the verbs that make and
# open it.
DRAWINGS = {
    SCHEMATIC: ("no_schematic", "fsch", ".sch", "fusion_show_schematic", "fusion_open_schematic"),
    BOARD: ("no_board", "fbrd", ".brd", "fusion_show_2d_board", "fusion_open_board"),
}


def anchor(app, args):
    """A document of the design that the arguments name, else of the one in front."""
    name = arguments.text(args, "documentName", "expectDocument", "name", default=None)
    document = verbs_design(app, name)
    if document:
        return document
    if name:
        documents.find(app, name)  # refuses a name that no document has
    else:
        refuse_if_another_is_meant(app, app.activeDocument)
    what = f"'{name}' is no electronics design" if name else "No electronics design is in front"
    raise CommandFailed(
        f"{what}: open or create an electronics design first.",
        "no_electronics_design",
        documentHygiene={"documents": [documents.row(document) for document in open_tabs(app)]},
        **(not_called_so(app, name) if name else {}),
    )


def member(app, document, kind):
    """The open document of that kind in the same design as `document`, or None."""
    return design_of(app, document).get(kind) if document else None


def rest_of_circuit(app, document):
    """The other open ones of a design's schematic, board and project; none for a document that is none of these."""
    if product_type(document) not in ELECTRONICS:
        return []
    design = design_of(app, document)
    return [design[kind] for kind in ELECTRONICS if kind in design and design[kind] != document]


def view(app, args, kind, to_change=False):
    """The document of that kind in the design that the arguments name, else in the one in front."""
    start = anchor(app, args)
    found = half_to_change(app, start, kind) if to_change else design_to_read(app, start).get(kind)
    if not found:
        raise CommandFailed(f"The design has no {NAMES[kind]} open.", "view_not_open")
    return verb_steps.work_on(found)


def show(app, args, kind):
    """Brings one view of the design forward. A schematic or a 2D board that it lacks is only made with `make`.

    False when it is a 3D board that Fusion did not bring up to date.
    """
    start = anchor(app, args)
    drawing = BOARD if kind == MODEL else kind
    half_to_change(app, start, drawing)  # before Fusion's switch shows another version's
    existing = member(app, start, kind)
    if not existing:
        require_drawing(app, start, drawing, args.get("make") is True)
    if existing and kind == MODEL:
        return renew(app, existing, start)
    if existing:
        bring_forward(app, existing)
    else:
        switch(app, member(app, start, BOARD) or start, kind, 60)
    return True


def renew(app, view, start):
    """Brings a 3D board forward: it is an image of its board, which only Fusion's own switch renews.

    `start` is another document of its design. False when Fusion did not bring it up to date.
    """
    try:
        switch(app, member(app, start, BOARD) or start, MODEL, 10)
        return True
    except (Refused, RuntimeError):
        bring_forward(app, view)
        return False


def require_drawing(app, start, kind, may_make):
    """Fusion's switch makes a drawing that the design lacks, which whoever only looks doesn't want.

    Nor does anybody want an empty one where the design has it on the disk.
    """
    code, extension, ending, verb, opening = DRAWINGS[kind]
    design = design_of(app, start)
    files = list(filter(None, map(file_of, design.values())))
    if kind in design or any(cloud.design_files(file, extension) for file in files):  # open or not
        return
    stems = [os.path.splitext(path)[0] for path in map(opened_from, design.values()) if path and not files]
    if on_disk := next((stem + ending for stem in stems if os.path.exists(stem + ending)), None):
        raise CommandFailed(
            f"The {NAMES[kind]} of '{plain_name(start)}' isn't open: it is in {on_disk}.",
            code,
            f"{opening} {json.dumps({'filePath': on_disk})} opens it.",
        )
    if may_make:
        return
    raise CommandFailed(
        f"'{plain_name(start)}' has no {NAMES[kind]}, and none was made.",
        code,
        f'{verb} with "make": true has Fusion make one.',
    )


def switch(app, start, kind, seconds):
    command, turn = switch_command(app, kind), verb_steps.running_turn()
    if turn and turn.gives_back:
        refuse_in_users_command(app)
    bring_forward(app, start)
    app.executeTextCommand(f"Commands.Start {command}")
    if not wait_until(lambda: is_view_of(app, app.activeDocument, start, kind), seconds):
        raise CommandFailed(f"Fusion did not show the {NAMES[kind]} within {seconds} seconds.", "view_not_shown")
    verb_steps.note_move(start, app.activeDocument)
    note_shown(app, app.activeDocument, start)


def refuse_in_users_command(app):
    """Fusion's switch ends the command that the user is in, and a verb that only reads may do without another view."""
    running = app.userInterface.activeCommand
    if running not in ("", SELECT):
        raise CommandFailed(
            f"The user is in the command {running}, which another view would end.",
            "user_command_running",
            "Wait until he has finished it, then call again.",
        )


def switch_command(app, kind):
    if kind in SWITCH_COMMANDS:
        return SWITCH_COMMANDS[kind]
    # Its two sisters have names that are known; this one is looked up.
    for definition in app.userInterface.commandDefinitions:
        if re.fullmatch(r"Switch\w*3D\w*Cmd", definition.id):
            return definition.id
    hint = "Open the 3D board once by hand, from the board editor's toolbar: an open one is shown without the command."
    raise CommandFailed("This Fusion has no command that shows the 3D board.", "view_not_shown", hint)
