"""Which open documents make up one electronics design.

In Fusion a design's project, schematic, 2D board and 3D board are documents of their own. One design has one of each:
those that Fusion links, or that lie in one folder under one name, or stand unsaved behind one project's tab. Each must
be the other's: of two boards of one schematic, the first is its design's, since Fusion keeps them in step.

A schematic or a board that a design lacks is read from the only other one that lies beside it, in the cloud also beside
the file that it corrects. That one is never changed for it.
"""

import contextlib
import os

from .files_on_disk import cloud_file, opened_from
from .kept_in_fusion import kept_in_fusion
from .open_documents import (
    BOARD,
    ELECTRONICS,
    KINDS,
    MODEL,
    PROJECT,
    SCHEMATIC,
    file_of,
    identity,
    open_tabs,
    opened_at,
    plain_name,
    product_type,
)
from .refusals import Refused
from .verb_steps import running_turn

_shown = kept_in_fusion("shown_for", designs={})  # by id of what Fusion has made to show a design: the ids of that

_NOT_ITS_OWN = "The {} '{}' belongs to another version of the design, which is open, too. Nothing was changed."
_SAVE_FIRST = 'fusion_save_to_cloud {{"documentId": "{}"}} makes the correction the next version. Then post this again.'
_BY_ITS_ID = "Pass this documentId to change it all the same. What is saved under one name is one design from then on."


def design_of(app, document):
    """{product type: document} of the open documents that make up one design with this one, itself first."""
    start = _board_of(app, document) if is_view(document) else document
    design = {product_type(document): document}
    if not start or product_type(start) not in ELECTRONICS:
        return design
    design[product_type(start)] = start
    for kind in ELECTRONICS:
        other = None if kind in design else _nearest(app, start, kind)
        if other and _nearest(app, other, product_type(start)) == start:
            design[kind] = other
    views = [tab for tab in open_tabs(app) if is_view(tab)] if BOARD in design and MODEL not in design else []
    return {**design, **{MODEL: view for view in views if _board_of(app, view) == design[BOARD]}}


def _nearest(app, document, kind):
    """The document of that kind that is first to be of this one's design; None without any."""
    linked, place, project = _linked(document), place_of(document), _project_before(app, document)
    others = [tab for tab in open_tabs(app) if product_type(tab) == kind]
    others.sort(key=lambda tab: abs(opened_at(tab) - opened_at(document)))  # a design comes up as a whole
    ways = (
        lambda tab: tab in linked or _is_shown_for(tab, document) or _is_shown_for(document, tab),
        lambda tab: place and place_of(tab) == place,
        lambda tab: project and _project_before(app, tab) == project,
    )
    return next((tab for fits in ways for tab in others if fits(tab)), None)


def note_shown(app, document, start):
    """Fusion has made it, or opened it, to show that design."""
    design = design_of(app, start).values()
    _shown.designs[identity(document)] = [identity(one) for one in design if one != document]


def _is_shown_for(document, other):
    """What was saved goes by its place."""
    return not document.isSaved and identity(other) in _shown.designs.get(identity(document), ())


def _linked(document):
    """What Fusion itself calls the document's partners. It leaves out the 3D board, and older ones tell nothing."""
    try:
        from adsk import electron

        product = document.products.item(0)
        casts = [kind.cast(product) for kind in (electron.EcadDesign, electron.Board, electron.Schematic)]
        names = ("schematic", "board", "linkedSchematic", "linkedBoard", "parentDesign")
        partners = [getattr(one, name, None) for one in filter(None, casts) for name in names]
        return [partner.parentDocument for partner in partners if partner]
    except (ImportError, AttributeError, RuntimeError):
        return []


def _project_before(app, document):
    """The unsaved project of its name behind whose tab an unsaved document stands; None without one."""
    tabs = open_tabs(app)
    before = tabs[:tabs.index(document) + 1] if document in tabs and not document.isSaved else []
    project = next((tab for tab in reversed(before) if product_type(tab) == PROJECT), None)
    return project if project and not project.isSaved and project.name == document.name else None


def place_of(document):
    """Folder and name in the cloud, or else the file on the disk without its extension; None if unknown."""
    try:
        if file := file_of(document):
            return file.parentFolder.id, file.name
    except RuntimeError:  # the cloud is out of reach
        return None
    path = opened_from(document)
    return path and os.path.splitext(path)[0]


def is_electronics(app, document):
    """A schematic, a board, their project, or the 3D board of such a design."""
    return product_type(document) in ELECTRONICS or is_view(document) and _board_of(app, document) is not None


# 3D boards: Fusion makes them to look at, and links them with nothing


def is_view(document):
    """Whether it may be a 3D board that Fusion has made to show one: those have no file."""
    return product_type(document) == MODEL and not document.isSaved


def shows_a_board(document):
    """As against a case that bears the board's name: a person may have Fusion show the 3D board, too."""
    try:
        parts = document.products.item(0).rootComponent.occurrences
        return is_view(document) and any(part.component.name == "Board" for part in parts)
    except (AttributeError, RuntimeError):
        return False


def _board_of(app, view):
    """The board for which a verb had Fusion show it, else the only one of its name."""
    boards = [tab for tab in open_tabs(app) if product_type(tab) == BOARD]
    if identity(view) in _shown.designs:
        return next((board for board in boards if _is_shown_for(view, board)), None)
    named = [board for board in boards if plain_name(board) == view.name]
    return named[0] if len(named) == 1 and shows_a_board(view) else None


def behind_view(app, document):
    """A 3D board without a file stands for the board that it shows: Fusion has made it to look at."""
    return is_view(document) and _board_of(app, document) or document


def is_view_of(app, document, start, kind):
    """Whether Fusion's switch may have come from `start` to this document: not when the user went to another board."""
    return product_type(document) == kind and design_of(app, document).get(product_type(start), start) == start


# What a design lacks, and another version has


def design_to_read(app, document):
    """design_of(), with halves from beside it in place of those that it lacks."""
    design = design_of(app, document)
    places = {place for one in design.values() for place in _places(app, one)}
    for kind in (SCHEMATIC, BOARD):
        beside = [tab for tab in open_tabs(app) if product_type(tab) == kind and places & _places(app, tab)]
        if kind not in design and len(beside) == 1:
            design[kind] = beside[0]
            if turn := running_turn():  # whose later steps may go by that half's id
                turn.only_read.add(identity(beside[0]))
    return design


def _places(app, document):
    """Its own, and that of the file in the cloud of which it is a copy."""
    with contextlib.suppress(RuntimeError):  # the cloud is out of reach
        file = cloud_file(app, document)
        return {place_of(document), file and (file.parentFolder.id, file.name)} - {None}
    return set()


def half_to_change(app, document, kind):
    """The design's own one, or None. Refuses where only another version has one, which the verb may have read."""
    found, turn = design_to_read(app, document).get(kind), running_turn()
    if found and (found not in design_of(app, document).values() or turn and identity(found) in turn.only_read):
        error = _NOT_ITS_OWN.format(KINDS[kind], plain_name(found))
        versions = (found, *design_of(app, document).values())
        unsaved = next((one for one in versions if not one.isSaved and cloud_file(app, one)), None)
        hint = _SAVE_FIRST.format(identity(unsaved)) if unsaved else _BY_ITS_ID
        raise Refused("another_version", error, documentId=identity(found), _hint=hint)
    return found
