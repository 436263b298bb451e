"""An electronics design: its project, schematic, board and 3D board are documents of their own.

They belong together by their name and their place in the cloud; as long as they aren't saved, by the folder from which
they were opened and by standing in one row of tabs, which starts at the project's. That is a guess: Fusion links them
in a way that its files don't show.
"""

import board_in_3d
from documents import EXTENSIONS, OpenDocument
from editor.board_from_schematic import EMPTY_BOARD, EMPTY_SCHEMATIC, board_parts, update_board
from editor.drawing import Drawing

_PARTS = ("SchematicProductType", "BoardProductType", "EcadDesignProductType")


def member(session, document, product_type):
    """The open document of that type in the same design, or None.

    A 3D board belongs to the board that it shows, and any other 3D design to none, whatever it is called.
    """
    own = document.board or document
    if own.product_type == product_type and own in session.documents:
        return own
    if own.model:
        return None
    if product_type == "DesignProductType":
        board = member(session, document, "BoardProductType")
        return board and next((tab for tab in session.tabs() if tab.board is board), None)
    place = _name(document), _folder(document)
    beside = [tab for tab in _tabs(session, document) if (_name(tab), _folder(tab)) == place]
    alike, others = ([tab for tab in beside if tab.product_type == one] for one in (own.product_type, product_type))
    number = alike.index(own) if own in alike and session.guesses.links_each_design else 0
    return next(iter(others[number:] or others), None)


def kept_in_step(session, document, product_type):
    """That member, if changes of one reach the other: a drawing that is open in two versions is so with the first."""
    other = member(session, document, product_type)
    return other if other and member(session, other, document.product_type) is document else None


def held_together(session, document):
    """The rest of its design, if Fusion saves and closes it as one."""
    if not session.guesses.designs_stay_together or document.product_type not in _PARTS:
        return []
    others = (kept_in_step(session, document, part) for part in _PARTS if part != document.product_type)
    return [other for other in others if other]


def _file(document):
    """A 3D board is seldom saved itself: it belongs where its board does."""
    return (document.board or document).cloud_file


def _folder(document):
    file = _file(document)
    return file.parent if file else (document.board or document).opened_from


def _name(document):
    return (document.board or document).name


def _tabs(session, document):
    """The tabs that may belong to the design: all saved ones, or those around an unsaved document."""
    if _file(document):
        return [tab for tab in session.tabs() if _file(tab)]
    groups = [[]]
    for tab in session.tabs() if document.visible else [document]:
        if tab.product_type == "EcadDesignProductType":
            groups.append([])
        groups[-1].append(tab)
    return [tab for tab in next(group for group in groups if document in group) if _file(tab) is None]


def show(session, product_type):
    """Brings that view of the design in front forward; makes or opens it first when it has to."""
    document = session.active
    if not any(member(session, document, part) for part in _PARTS):
        return
    if product_type == "DesignProductType":
        _show_in_3d(session, document)
        return
    view = member(session, document, product_type)
    if view:
        session.activate(view)
        return
    saved = _file(document) and _file(document).parent.file(_name(document), EXTENSIONS[product_type])
    if saved:
        session.open_cloud_file(saved)
        return
    session.add(_make(session, document, product_type), beside=document)


def _show_in_3d(session, document):
    """The 3D board is made of the board as it is now."""
    board = member(session, document, "BoardProductType")
    if board is None:
        show(session, "BoardProductType")
        board = session.active
    view = member(session, document, "DesignProductType")
    if view is None:
        view = session.add(OpenDocument(document.name, "DesignProductType"), beside=board)
    view.name, view.board = board.name, board
    view.model = board_in_3d.build(view.name, board.drawing, session.find_file)
    view.fit_view()
    session.activate(view)


def _make(session, document, product_type):
    """A board gets the parts of the schematic; a schematic that is made for a board starts empty."""
    schematic = member(session, document, "SchematicProductType")
    empty = {"SchematicProductType": EMPTY_SCHEMATIC, "BoardProductType": EMPTY_BOARD}[product_type]
    made = OpenDocument(document.name, product_type, Drawing(empty.encode()))
    if schematic and product_type == "BoardProductType":
        update_board(made.drawing, schematic.drawing, {})
    made.modified = True
    made.opened_from = document.opened_from
    return made


def schematic_changed(session, schematic):
    """The board follows at once, when it is open."""
    board = kept_in_step(session, schematic, "BoardProductType")
    if board:
        update_board(board.drawing, schematic.drawing, schematic.parts_before)
        session.mark_modified(board)
    schematic.parts_before = board_parts(schematic.drawing)


def partner(session, document):
    """The editor of a schematic's board, or of a board's schematic, when it is open."""
    other = {"SchematicProductType": "BoardProductType", "BoardProductType": "SchematicProductType"}
    found = kept_in_step(session, document, other.get(document.product_type))
    return found and found.editor
