"""The documents of an open electronics design, and waiting: what several modules in Fusion need.

In Fusion a design's project, schematic, 2D board and 3D board are documents of their own, each in its own tab.
"""

import contextlib
import os
import time

import adsk
from open_tabs import file_of, open_tabs, plain_name, product_type, switch_to_tab

CLOCK_SPEED = float(os.environ.get("ZURN_CLOCK_SPEED") or 1)  # everybody's waits follow it

KINDS = {
    "EcadDesignProductType": "project",
    "SchematicProductType": "schematic",
    "BoardProductType": "board",
    "DesignProductType": "model",
}


class Refused(Exception):
    """Ends an action with a failure answer."""

    def __init__(self, code, error, **more):
        super().__init__(error)
        self.answer = {"success": False, "errorCode": code, "error": error, **more}


def kind_of(document):
    """"project", "schematic", "board", "model", or None for anything else."""
    return KINDS.get(product_type(document))


def is_named(document, name):
    """Callers write a name as Fusion does, or without the version."""
    return name in (document.name, plain_name(document))


def path_of(file):
    """Where a file lies in the cloud, as "Project/folder/name.fsch"; None while the cloud is out of reach."""
    try:
        parts = [f"{file.name}.{file.fileExtension}"]
        folder = file.parentFolder
        while folder and not folder.isRoot:
            parts.insert(0, folder.name)
            folder = folder.parentFolder
        return "/".join([file.parentProject.name, *parts])
    except RuntimeError:
        return None


def design_documents(app, args, to_read=False):
    """{kind: document} of the design that the arguments name, else of the one in front.

    `to_read` it is enough that a 3D board without a file stands beside a saved design of its name.
    """
    name = args.get("documentName") or args.get("expectDocument")
    candidates = [document for document in open_tabs(app) if is_named(document, name)] if name else [app.activeDocument]
    if not candidates:
        raise Refused("wrong_document", f"No open document is named {name}")
    if candidates == [None]:
        raise Refused("no_document", "No document is open")
    for document in sorted(candidates, key=lambda one: (one != app.activeDocument, *_namesake_order(one))):
        found = same_design(app, (to_read and board_behind(app, document)) or document)
        if found.keys() - {"model"}:  # a 3D design by itself is no electronics design
            return found
    raise Refused("not_an_electronics_design", f"{candidates[0].name} is no schematic, board or electronics design")


def board_behind(app, document):
    """The saved board that a 3D board was made of, as long as that has no file itself; else None."""
    if kind_of(document) != "model" or document.isSaved:
        return None
    boards = (other for other in neighbouring_tabs(app, document) if kind_of(other) == "board" and other.isSaved)
    return next((board for board in boards if plain_name(board) == document.name), None)


def same_design(app, document):
    """A saved design's files have one name and one folder; an unsaved one stands in neighbouring tabs."""
    file = file_of(document)
    found = {}
    for other in open_tabs(app) if file else neighbouring_tabs(app, document):
        kind, place = kind_of(other), file_of(other)
        together = (
            place and (place.name, place.parentFolder.id) == (file.name, file.parentFolder.id)
            if file
            else not place and other.name == document.name
        )
        if kind and together:
            found.setdefault(kind, other)
    if kind_of(document):
        found[kind_of(document)] = document
    return found


def partner(app, document, kind):
    """The document of that kind in the same design; None when it isn't open."""
    found = same_design(app, document).get(kind)
    if not found and (board := board_behind(app, document)):
        return partner(app, board, kind)
    if found or not document.isSaved:
        return found
    # The files of one design don't always lie in one folder; their tabs still stand together.
    together = (other for other in neighbouring_tabs(app, document) if other.isSaved and kind_of(other) == kind)
    return next((other for other in together if plain_name(other) == plain_name(document)), None)


def document_named(app, name):
    """The document that stands for the design of that name; None when none is open.

    Of several designs with one name it is the one in front, else the first that has a schematic.
    """
    named, front = [document for document in open_tabs(app) if is_named(document, name)], app.activeDocument
    if front in named and kind_of(front) and any(partner(app, front, kind) for kind in ("schematic", "board")):
        return front
    return min(named, key=_namesake_order, default=None)


def _namesake_order(document):
    """Of several documents of one name, the first in this order is meant."""
    return kind_of(document) != "schematic", kind_of(document) != "board"


def neighbouring_tabs(app, document):
    """The tabs from the design's project to the next project."""
    tabs = open_tabs(app)
    first = last = tabs.index(document)
    while first > 0 and kind_of(tabs[first]) != "project":
        first -= 1
    while last + 1 < len(tabs) and kind_of(tabs[last + 1]) != "project":
        last += 1
    return tabs[first:last + 1]


def show_tab(app, document):
    """What follows is done to the document in front, so it must be that one."""
    if not switch_to_tab(app, document, wait_until):
        raise Refused("tab_not_shown", f"Fusion did not bring {document.name} forward")


@contextlib.contextmanager
def in_front(app, document):
    """Afterwards the document that was in front is there again."""
    before = app.activeDocument
    try:
        if document != before:
            show_tab(app, document)
        yield
    finally:
        if before and document != before:
            with contextlib.suppress(Refused):  # what was done stays done
                show_tab(app, before)


def wait_until(condition, seconds):
    """Lets Fusion work until the condition holds; False when it never did."""
    deadline = time.monotonic() + seconds / CLOCK_SPEED
    while not condition():
        if time.monotonic() > deadline:
            return False
        adsk.doEvents()
        time.sleep(0.25 / CLOCK_SPEED)
    return True
