"""Which open documents make up one electronics design.

In Fusion a design's project, schematic, 2D board and 3D board are documents of their own. Two are one design only where
that is known: Fusion links them, they lie in one folder under one name, or they stand behind the tab of one project. A
common name alone proves nothing.
"""

import os
from collections import Counter

from .kept_in_fusion import kept_in_fusion
from .open_documents import (
    BOARD,
    ELECTRONICS,
    LIBRARIES,
    MODEL,
    PROJECT,
    file_of,
    first_file,
    identified,
    identity,
    open_tabs,
    opened_from,
    plain_name,
    product_type,
)
from .verb_steps import note_move

_known = kept_in_fusion(
    "design_documents",
    boards_in_3d={},  # id of a 3D board: that of the 2D board that it shows
    made_for={},  # id of a schematic or 2D board: that of the other one, for which Fusion has made it
)


def design_of(app, document):
    """{product type: document} of the open documents that make up one design with this one, itself included."""
    if is_view(document) and (board := _board_behind(app, document)):
        return {**design_of(app, board), MODEL: document}
    found = {product_type(document): document}
    ways = (_linked(document), _made_with(app, document), _of_its_folder(app, document), _opened_with(app, document))
    for others in (*ways, _of_its_project(app, document)):
        kinds = Counter(map(product_type, others))
        for other in others:
            if kinds[product_type(other)] == 1:  # of two boards, neither is known to be this design's
                found.setdefault(product_type(other), other)
    for view in filter(is_view, open_tabs(app)):
        if BOARD in found and _board_behind(app, view) == found[BOARD]:
            found.setdefault(MODEL, view)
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
        found = []  # no set, since Fusion's objects can't be hashed
        for product in filter(None, products):
            if product.parentDocument not in found:
                found.append(product.parentDocument)
        return found
    except (ImportError, AttributeError, RuntimeError):
        return []


def _made_with(app, document):
    """Where one of two drawings has no file yet; after that, their folders tell."""
    pairs = [pair for pair in _known.made_for.items() if identity(document) in pair]
    documents = filter(None, (identified(app, document_id) for pair in pairs for document_id in pair))
    return [one for one in documents if one != document and one.isSaved != document.isSaved]


def _of_its_folder(app, document):
    tabs = _tabs_of_designs(app)
    place = document in tabs and place_of(document)
    return [tab for tab in tabs if place and place_of(tab) == place]


def _tabs_of_designs(app):
    """A library is none of a design, also where it lies beside that under its name."""
    return [tab for tab in open_tabs(app) if product_type(tab) not in LIBRARIES]


def _opened_with(app, document):
    """A design's two files, of which a person has saved one by itself. Once both are saved, their folders tell."""
    path = first_file(document)
    stem = path and os.path.splitext(path)[0]
    found = [tab for tab in _tabs_of_designs(app) if path and os.path.splitext(first_file(tab) or "")[0] == stem]
    return found if len(found) == 2 and found[0].isSaved != found[1].isSaved else []


def place_of(document):
    """Folder and name in the cloud, or else the file on the disk without its extension, and the name; None if unknown.

    Fusion calls each design that it has imported "Untitled".
    """
    try:
        if file := file_of(document):
            return file.parentFolder.id, file.name
    except RuntimeError:  # the cloud is out of reach
        return None
    path = opened_from(document)
    return path and (os.path.splitext(path)[0], document.name)


def _of_its_project(app, document):
    """Those of its name behind the tab of a project of that name.

    They prove nothing where Fusion tells better, or folders do.
    """
    name = plain_name(document)
    found = [
        tab
        for tab in _tabs_of_its_project(app, document)
        if plain_name(tab) == name and tab.isSaved == document.isSaved and not is_view(tab)
    ]
    places = {place_of(tab) for tab in found} - {None}
    is_projects = PROJECT in map(product_type, found)  # else each may be a file that somebody has opened by itself
    return found if is_projects and len(places) <= 1 and not any(map(_linked, found)) else []


def _tabs_of_its_project(app, document):
    """From the project's tab to the next project's; none before the first project."""
    tabs = open_tabs(app)
    projects = [at for at, tab in enumerate(tabs) if product_type(tab) == PROJECT]
    at = tabs.index(document) if document in tabs else -1
    first = max((project for project in projects if project <= at), default=None)
    if first is None:
        return []
    return tabs[first:min((project for project in projects if project > at), default=len(tabs))]


def is_electronics(app, document):
    """A schematic, a board, their project, or the 3D board of such a design."""
    kind = product_type(document)
    return kind in ELECTRONICS or kind == MODEL and any(other in ELECTRONICS for other in design_of(app, document))


# 3D boards: Fusion makes them to look at, and links them with nothing


def is_view(document):
    """Whether it may be a 3D board that Fusion has made to show one: those have no file."""
    return product_type(document) == MODEL and not document.isSaved


def _board_behind(app, view):
    """The 2D board of an unsaved 3D board; None when that isn't known."""
    known = identified(app, _known.boards_in_3d.get(identity(view)))
    if known or not _shows_a_board(view):
        return known
    tabs = _tabs_of_its_project(app, view)
    boards = [tab for tab in tabs if product_type(tab) == BOARD and plain_name(tab) == view.name]
    return boards[0] if len(boards) == 1 else None


def _shows_a_board(view):
    """As against a case that bears the board's name."""
    try:
        parts = view.products.item(0).rootComponent.occurrences
        return any(part.component.name == "Board" for part in parts)
    except (AttributeError, RuntimeError):
        return False


def is_view_of(document, start, kind):
    """Whether Fusion's switch may have come from `start` to this document: not when the user went to another board."""
    if product_type(document) != kind:
        return False
    return kind != MODEL or _known.boards_in_3d.get(identity(document)) in (None, identity(start))


def note_view(app, document, start):
    """Fusion itself has come from one document to the other, so they are one design."""
    note_move(start, document)
    board = design_of(app, start).get(BOARD)
    if is_view(document) and board:
        _known.boards_in_3d[identity(document)] = identity(board)
    elif product_type(document) != MODEL and not document.isSaved:
        _known.made_for[identity(document)] = identity(start)
