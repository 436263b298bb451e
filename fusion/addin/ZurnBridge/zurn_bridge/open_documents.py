"""Fusion's open documents: their tabs, the designs that they make up, and which of them a caller means.

For the add-in and for the modules that are sent to it, which bring this file along. A caller's name becomes a document
here and nowhere else. In Fusion a design's project, schematic, 2D board and 3D board are documents of their own.
"""

import contextlib
import os
import re
import sys
import time
import types
import uuid

from .refusals import Refused, several_fit

SCHEMATIC = "SchematicProductType"
BOARD = "BoardProductType"
PROJECT = "EcadDesignProductType"
MODEL = "DesignProductType"
LIBRARIES = ("ElectronLibraryProductType", "ElectronicsLibraryProductType")
ELECTRONICS = (SCHEMATIC, BOARD, PROJECT)

TAB_SECONDS = 3
CLOCK_SPEED = float(os.environ.get("ZURN_CLOCK_SPEED") or 1)  # everybody's waits follow it
_MOST_TURNS = 50

# One record in this Fusion, however often this file was loaded.
_shared = sys.modules.setdefault(
    "zurn_open_documents",
    types.SimpleNamespace(
        identities=[],  # (document, id); Fusion's objects can be compared, but not hashed
        files={},  # by id: the file from which the program opened the document
        boards_in_3d={},  # id of a 3D board: that of the 2D board from which Fusion came to it
        used=None,  # the design that the running step has found
        turns={},  # by the id that the program gave the verb
        turn=None,  # that of the step which runs now
    ),
)


# What is open


def open_tabs(app):
    """The documents that the user sees. Fusion also lists those that it holds open invisibly, for others' sake."""
    return [document for document in app.documents if document.isVisible]


def product_type(document):
    """Of the document's first product; "" when it has none, as while Fusion still opens it."""
    try:
        return document.products.item(0).productType
    except Exception:
        return ""


def file_of(document):
    """The document's file in the cloud, or None when it was never saved there."""
    return document.dataFile if document.isSaved else None


def plain_name(document):
    """Without the version that Fusion puts behind the name of a saved document.

    Each file of a design has its own version, and another one after the next save.
    """
    file = file_of(document)
    return file.name if file else document.name


def identity(document):
    """The same for as long as the document is open. Fusion's own ids won't do: a copy has its original's."""
    _shared.identities[:] = [known for known in _shared.identities if known[0].isValid]
    for known, known_id in _shared.identities:
        if known == document:
            return known_id
    _shared.identities.append((document, uuid.uuid4().hex))
    return _shared.identities[-1][1]


def identified(app, document_id):
    """The open document with that identity, or None."""
    return next((document for document in open_tabs(app) if identity(document) == document_id), None)


# Designs


def design_of(app, document):
    """{product type: document} of the open documents that make up one design with this one, itself included."""
    if _is_3d(document) and not document.isSaved and (board := _board_behind(app, document)):
        return {**design_of(app, board), MODEL: document}
    found = {product_type(document): document}
    for other in [*_linked(document), *_with_its_files(app, document), *_beside(app, document)]:
        found.setdefault(product_type(other), other)
    for model in _unsaved_3d_boards(app, document):
        board = _board_behind(app, model)
        if board == found.get(BOARD):  # None as well where the design's board isn't open
            found.setdefault(MODEL, model)
    return found


def _linked(document):
    """What Fusion itself calls the document's partners. It leaves out the 3D board, and older ones tell nothing."""
    try:
        from adsk import electron

        product = document.products.item(0)
        design = electron.EcadDesign.cast(product)
        if board := electron.Board.cast(product):
            design, partners = board.parentDesign, [board.linkedSchematic]
        elif schematic := electron.Schematic.cast(product):
            design, partners = schematic.parentDesign, [schematic.linkedBoard]
        else:
            partners = []
        products = [*partners, *([design, design.schematic, design.board] if design else [])]
        return [product.parentDocument for product in products if product]
    except (ImportError, AttributeError, RuntimeError):
        return []


def _with_its_files(app, document):
    """A saved design's files have one name and one folder."""
    file = file_of(document)
    return [tab for tab in open_tabs(app) if file and same_place(file, file_of(tab))]


def same_place(file, other):
    return other is not None and (file.name, file.parentFolder.id) == (other.name, other.parentFolder.id)


def _beside(app, document):
    """What only its tab tells: an unsaved design, and one whose files lie in several folders."""
    tabs = neighbouring_tabs(app, document)
    if document.isSaved and product_type(tabs[0]) != PROJECT:
        return []
    name = plain_name(document)
    found = [tab for tab in tabs if tab.isSaved == document.isSaved and plain_name(tab) == name and not _is_3d(tab)]
    if len({product_type(tab) for tab in found}) == len(found):
        return found
    return [tab for tab in found if _are_one_designs(tab, document)]  # two designs of one name


def note_file(document, path):
    _shared.files[identity(document)] = full_path(path)


def opened_from(document):
    """The file from which the program opened it, or None: Fusion doesn't tell."""
    return _shared.files.get(identity(document))


def full_path(path):
    return os.path.normcase(os.path.abspath(path))


def _are_one_designs(document, other):
    """Whether both were opened from the files of one design, which share folder and name."""
    files = opened_from(document), opened_from(other)
    return None not in files and os.path.splitext(files[0])[0] == os.path.splitext(files[1])[0]


def _is_3d(document):
    return product_type(document) == MODEL


def _unsaved_3d_boards(app, document):
    """Those that stand beside it under its name: a saved design has one long before that is saved too."""
    name, tabs = plain_name(document), neighbouring_tabs(app, document)
    return [tab for tab in tabs if _is_3d(tab) and not tab.isSaved and tab.name == name]


def _board_behind(app, model):
    """The 2D board of an unsaved 3D board; None when that can't be told."""
    known = identified(app, _shared.boards_in_3d.get(identity(model)))
    if known:
        return known
    tabs = neighbouring_tabs(app, model)
    boards = [tab for tab in tabs if product_type(tab) == BOARD and plain_name(tab) == model.name]
    return boards[0] if len(boards) == 1 else None


def is_view_of(document, start, kind):
    """Whether Fusion's switch may have come from `start` to this document: not when the user went to another board."""
    if product_type(document) != kind:
        return False
    return kind != MODEL or _shared.boards_in_3d.get(identity(document)) in (None, identity(start))


def note_view(document, start):
    """Fusion itself has come from one document to the other, so they are one design."""
    note_move(start, document)
    if _is_3d(document) and product_type(start) == BOARD:
        _shared.boards_in_3d[identity(document)] = identity(start)


def neighbouring_tabs(app, document):
    """The tabs from the design's project to the next project."""
    tabs = open_tabs(app)
    if document not in tabs:
        return [document]
    first = last = tabs.index(document)
    while first > 0 and product_type(tabs[first]) != PROJECT:
        first -= 1
    while last + 1 < len(tabs) and product_type(tabs[last + 1]) != PROJECT:
        last += 1
    return tabs[first:last + 1]


def is_electronics(app, document):
    """A schematic, a board, their project, or the 3D board of such a design."""
    kind = product_type(document)
    return kind in ELECTRONICS or kind == MODEL and any(other in ELECTRONICS for other in design_of(app, document))


# Names


def named(app, name, may_be=lambda document: True):
    """The open documents that a caller's name fits, of those that `may_be` meant.

    Callers write names as they saw them: with the "*" of unsaved changes, in other letter case, or without the version
    that Fusion puts behind a saved name. They may also write a `documentId`. The strictest reading that fits any
    document counts, so "amp v2" is the second version of "amp" before it is the first of "amp v2".
    """
    wanted = name.strip().rstrip("*").strip()
    in_any_case = wanted.casefold()
    without_version = re.sub(r"\s+v\d+$", "", in_any_case)
    readings = (
        lambda document: identity(document) == wanted,
        lambda document: document.name == wanted,
        lambda document: plain_name(document) == wanted,
        lambda document: document.name.casefold() == in_any_case,
        lambda document: plain_name(document).casefold() == in_any_case,
        lambda document: plain_name(document).casefold() == without_version,
    )
    candidates = [document for document in open_tabs(app) if may_be(document)]
    found = ([document for document in candidates if fits(document)] for fits in readings)
    return next(filter(None, found), [])


def callers_name(app, document):
    """What answers call the document: a name that leads back to its design."""
    name, design = plain_name(document), design_of(app, document).values()
    is_its_own = all(other in design for other in named(app, name, lambda other: is_electronics(app, other)))
    return name if is_its_own else document.name


def find_design(app, name=None, careful=False):
    """A document of the electronics design that a caller means: by its name, or the one in front.

    None when no open design has that name, or none is in front. Of two that a name fits, the one in front is meant;
    but never by a `careful` caller, who is about to save or close it.
    """
    _shared.used = _asked_once(app, name or None, lambda asked: _find_design(app, asked, careful))
    return _shared.used


def _find_design(app, name, careful):
    front = app.activeDocument
    if not name:
        return front if front and is_electronics(app, front) else None
    found = named(app, name, lambda document: is_electronics(app, document))
    if front in found and not careful:
        return front
    designs = []
    for document in found:
        if not any(document in design for design in designs):
            designs.append(list(design_of(app, document).values()))
    if len(designs) > 1:
        in_front = [] if careful else [design for design in designs if front in design]
        if len(in_front) != 1:
            raise ambiguous(app, name, found)
        designs = in_front
    return next((document for document in found if document in designs[0]), None)


def find_document(app, name, kind=None):
    """The open document that a caller wants to see; one of the product type `kind` before all others. None without any.

    Of several it is the one in front, or the first of a single design.
    """
    found = named(app, name)
    found = [document for document in found if product_type(document) == kind] or found
    if len(found) < 2 or app.activeDocument in found:
        return app.activeDocument if app.activeDocument in found else next(iter(found), None)
    if any(document not in design_of(app, found[0]).values() for document in found):
        raise ambiguous(app, name, found)
    return found[0]


def find_to_close(app, name):
    """The one document that the name fits, or the project of the one design. None without any."""
    found = named(app, name)
    if len(found) > 1:
        projects = [document for document in found if product_type(document) == PROJECT]
        if len(projects) != 1 or any(one not in design_of(app, projects[0]).values() for one in found):
            raise ambiguous(app, name, found)
        found = projects
    return next(iter(found), None)


def ambiguous(app, name, found):
    candidates = [told_apart(app, document) for document in found]
    hint = "Pass the documentId of the one that you mean in place of its name."
    return several_fit("document", name, candidates, hint)


def told_apart(app, document):
    try:
        folder = document.dataFile.parentFolder.name if document.isSaved else None
    except RuntimeError:  # the cloud is out of reach
        folder = None
    return {
        "documentId": identity(document),
        "name": document.name,
        "productType": product_type(document),
        "folder": folder,
        "isSaved": document.isSaved,
        "isModified": document.isModified,
        "inFront": document == app.activeDocument,
    }


# What is in front


def wait_until(condition, seconds):
    """Lets Fusion work until the condition holds; False when it never did."""
    import adsk  # not at the top: this file's errors are answered where there is no Fusion too

    deadline = time.monotonic() + seconds / CLOCK_SPEED
    while not condition():
        if time.monotonic() > deadline:
            return False
        adsk.doEvents()
        time.sleep(0.2 / CLOCK_SPEED)
    return True


def bring_forward(app, document):
    """What follows is done to the document in front, so it must be that one."""
    before = app.activeDocument
    if document == before:
        return
    if not _switch_to_tab(app, document):
        raise Refused("tab_not_shown", f"Fusion did not bring '{document.name}' forward.")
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
        yield
        return
    try:
        bring_forward(app, document)
        yield
    finally:
        turn = _shared.turn
        if not (turn and turn.keeps_tab) and before and before.isValid and app.activeDocument in (document, None):
            with contextlib.suppress(Refused):  # what was done stays done
                bring_forward(app, before)


# The steps of one verb


class Turn:
    """What the program's verb has asked so far, so that all its steps go to the same documents."""

    def __init__(self, told):
        self.keeps_tab = told.get("keepsTab") is True  # its document stays in front between its steps
        self.document = told.get("document") or None  # what steps mean that name none
        self.asked = {}  # what a caller said: the identity of what was found
        self.home = None  # the user's tab
        self.left = None  # the tab that the verb left in front


@contextlib.contextmanager
def step_of(turn):
    """Around one step. `turn` is {"id", "keepsTab", "document"}, or None for a step by itself."""
    if turn:
        _shared.turn = _shared.turns.setdefault(turn["id"], Turn(turn))
        while len(_shared.turns) > _MOST_TURNS:  # a program that has ended says nothing
            del _shared.turns[next(iter(_shared.turns))]
    try:
        yield
    finally:
        _shared.turn = _shared.used = None


def _asked_once(app, name, find):
    """The verb's later steps get the document that its first one got, or are refused when it is gone."""
    turn = _shared.turn
    if not turn:
        return find(name)
    name = name or turn.document
    if name is None and turn.asked:
        name = next(iter(turn.asked))  # the design with which the verb began
    if name not in turn.asked:
        found = find(name)
        if found:
            turn.asked[name] = identity(found), found.name
        return found
    document_id, name = turn.asked[name]
    found = identified(app, document_id)
    if not found:
        raise Refused("document_not_open", f"'{name}' was closed while the verb worked on it.")
    return found


def is_bound():
    """Whether the step that runs now belongs to a verb on one design."""
    return bool(_shared.turn)


def note_move(before, after):
    """The user's tab is the one that he had before the verb's first move, or to which he went meanwhile."""
    turn = _shared.turn
    if turn and before != turn.left:
        turn.home = before
    if turn:
        turn.left = after


def name_of_used(app):
    """What the running step worked on: the design that it looked for, else the document in front."""
    document = _shared.used if _shared.used and _shared.used.isValid else app.activeDocument
    return callers_name(app, document) if document else None


def has_moved():
    """Whether the verb whose step runs now has to give the user's tab back."""
    turn = _shared.turn
    return bool(turn and turn.keeps_tab and turn.home)


def end_turn(app, turn_id):
    """Brings the user's tab back, unless he has gone elsewhere himself."""
    turn = _shared.turns.pop(turn_id, None)
    if turn and turn.home and turn.home.isValid and app.activeDocument == turn.left:
        bring_forward(app, turn.home)
