"""Which open documents make up one electronics design.

In Fusion a design's project, schematic, 2D board and 3D board are documents of their own. Each open document is in
exactly one design, which has one of each kind. It joins when it comes up, if that design lacks its kind, and Fusion
links them, they lie in one folder under one name, or they stand unsaved behind one project's tab. What was saved to the
cloud still lies beside the file from which it was opened, for a half that isn't saved yet. There it stays until
it is closed, or saved under another name or in another folder. So what comes up later under a design's name is another
design, also as the next version of its board. A 3D design joins only as the 3D board that Fusion has shown for a board.

Of what lies beside a design under its name, a schematic or a board that it lacks is read for it. That half is neither
shown nor changed for it: Fusion keeps it in step with the other version.
"""

import contextlib
import json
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
    is_put_aside,
    loosely,
    open_tabs,
    plain_name,
    product_type,
    stands_behind,
)
from .refusals import Refused
from .verb_steps import running_turn

_known = kept_in_fusion("designs", designs=[])  # each {id of a document: its place in the cloud, as it was seen last}

_NOT_ITS_OWN = "The {} that is open under the name '{}' belongs to another version of the design, which is open, too."
_WAYS = (
    "To work with the newest, close that design (fusion_close_document with this documentId; ask first where it may be "
    "a person's), then post this again. If it has unsaved changes, fusion_save_to_cloud with this documentId and "
    "another name keeps them, and it can stay open. To work with the older one, name it by this documentId."
)


def design_of(app, document):
    """{product type: document} of the open documents that make up one design with this one, itself first."""
    tabs = {identity(tab): tab for tab in open_tabs(app)}
    design = next((design for design in _designs(app, tabs) if identity(document) in design), ())
    return {product_type(document): document, **{product_type(tabs[one]): tabs[one] for one in design}}


def join(app, documents, member):
    """Those that are still open belong to that one's design from now on, unless it has another one of their kind.

    A 3D board goes only where its board goes.
    """
    for document in sorted(documents, key=lambda one: one.isValid and is_view(one)):
        if not document.isValid or is_view(document) and BOARD in design_of(app, document):
            continue
        if product_type(document) not in design_of(app, member):
            left, joined = (next(one for one in _known.designs if identity(it) in one) for it in (document, member))
            joined[identity(document)] = left.pop(identity(document))


def _designs(app, tabs):
    """The list as things stand now. `tabs` are all open ones, by their ids."""
    places = {one: place_of(tab) if tab.isSaved else None for one, tab in tabs.items()}
    for design in _known.designs:
        for closed in design.keys() - tabs.keys():
            del design[closed]
            for one, tab in tabs.items():
                if stands_behind(tab, closed) and not is_put_aside(tab):  # it was made of that, and is thrown away
                    design[one] = next(other for other in _known.designs if one in other).pop(one)
    for design in list(_known.designs):
        for one in [one for one in design if places[one] not in (None, design[one])]:
            others = {places[other] for other in design if other != one}
            design[one] = places[one]
            if len(design) == 1 or others - {None, places[one]}:
                shown = [other for other in design if product_type(tabs[one]) == BOARD and is_view(tabs[other])]
                _find_design(app, tabs, {moved: design.pop(moved) for moved in (one, *shown)})
    listed = {one for design in _known.designs for one in design}
    for one, tab in tabs.items():
        if one not in listed and product_type(tab):  # Fusion may still be opening it
            _find_design(app, tabs, {one: places[one]})
    _known.designs[:] = filter(None, _known.designs)
    return _known.designs


def _find_design(app, tabs, documents):
    """For a document that has come up, and the 3D board that shows it: the latest design that it fits, or a new one."""

    def fits(design):
        if any(is_put_aside(tabs[one]) for one in design):
            return 0
        return _nearness(app, tabs[next(iter(documents))], {product_type(tabs[one]): tabs[one] for one in design})

    nearest = max(reversed(_known.designs), key=fits, default={})
    if nearest and fits(nearest):
        nearest.update(documents)
    else:
        _known.designs.append(documents)


def _nearness(app, document, design):
    """How surely a document belongs to that design; 0 when it doesn't."""
    kind = product_type(document)
    if kind in design or design.keys().isdisjoint(ELECTRONICS):
        return 0
    if kind not in ELECTRONICS:  # a person may have Fusion show the 3D board, too
        called_so = [tab for tab in open_tabs(app) if product_type(tab) == BOARD and plain_name(tab) == document.name]
        return int(called_so == [design.get(BOARD)] and shows_a_board(document))
    if any(_opened_beside(document, one) for one in design.values()):  # Fusion may link it with an earlier copy
        return 4
    linked, place, places = _linked(document), place_of(document), {place_of(one) for one in design.values()} - {None}
    if any(one in linked for one in design.values()):
        return 3
    if place in places:
        return 2
    project = None if linked or place and places else _project_before(app, document)
    return int(project is not None and any(_project_before(app, one) == project for one in design.values()))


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
    before = tabs[:tabs.index(document) + 1] if document in tabs else []
    project = next((tab for tab in reversed(before) if product_type(tab) == PROJECT), None)
    is_its = project and not (project.isSaved or document.isSaved) and plain_name(project) == plain_name(document)
    return project if is_its else None


def place_of(document):
    """Folder and name in the cloud, or else the file on the disk without its extension, and the name; None if unknown.

    Fusion calls each design that it has imported "Untitled".
    """
    try:
        if file := file_of(document):
            return file.parentFolder.id, file.name
    except RuntimeError:  # the cloud is out of reach
        return None
    return _place_on_disk(document)


def _place_on_disk(document):
    path = opened_from(document)
    return path and (os.path.splitext(path)[0], loosely(plain_name(document)))


def _opened_beside(one, other):
    """Whether their files lie beside each other on the disk. Of two that are in the cloud, their places there tell."""
    try:
        return not (one.isSaved and other.isSaved) and _place_on_disk(one) == _place_on_disk(other) is not None
    except RuntimeError:  # the cloud is out of reach
        return False


def _lie_together(app, one, other):
    """Also a corrected file and the design in the cloud that it is from."""
    return _opened_beside(one, other) or place_in_cloud(app, one) == place_in_cloud(app, other) is not None


def place_in_cloud(app, document):
    """As place_of() tells it, also of the design that its file on the disk corrects. None without one."""
    with contextlib.suppress(RuntimeError):  # out of reach
        file = cloud_file(app, document)
        return file and (file.parentFolder.id, file.name)


def is_electronics(app, document):
    """A schematic, a board, their project, or the 3D board of such a design."""
    return not design_of(app, document).keys().isdisjoint(ELECTRONICS)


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


def is_view_of(app, document, start, kind):
    """Whether Fusion's switch may have come from `start` to this document: not when the user went to another board."""
    return product_type(document) == kind and design_of(app, document).get(product_type(start), start) == start


# What a design lacks, and another version has


def design_to_read(app, document):
    """design_of(), with halves from beside it in place of those that it lacks."""
    asked = _asked(document)
    design = design_of(app, asked)
    own = [one for kind, one in design.items() if kind in ELECTRONICS]
    for tab in reversed(open_tabs(app)):  # of several, the latest
        kind = product_type(tab)
        if kind not in (SCHEMATIC, BOARD) or kind in design:
            continue
        if any(_lie_together(app, tab, one) for one in own):
            design[kind] = tab
            if turn := running_turn():  # whose later steps may go by that half's id
                vars(turn).setdefault("read_for", {})[identity(tab)] = asked
    return {product_type(document): document, **design}


def _asked(document):
    """The one for which the running verb has read this half."""
    turn = running_turn()
    return vars(turn).get("read_for", {}).get(identity(document), document) if turn else document


def half_to_change(app, document, kind):
    """The design's own one, or None. Refuses where only another version has one."""
    found, own = design_to_read(app, document).get(kind), design_of(app, _asked(document))
    if not found or found in own.values():
        return found
    other = design_of(app, found)
    if own.keys().isdisjoint(other):  # they are halves of one design, each opened by itself
        join(app, other.values(), _asked(document))
        return found
    in_the_way = next(other[one] for one in own if one in other)
    raise older_version_open(app, in_the_way, _NOT_ITS_OWN.format(KINDS[kind], plain_name(found)))


def refuse_before_saving(app, schematic):
    """Fusion carries changes of a sheet over to the board with which it has linked that: to no correction of either."""
    board = design_of(app, schematic).get(BOARD)
    halves = [one for one in (board, schematic) if one and not one.isSaved]
    corrected = [one for one in halves if any(stands_behind(tab, identity(one)) for tab in open_tabs(app))]
    if len(halves) == 1 and board or corrected:
        unsaved = (corrected or halves)[0]
        file = cloud_file(app, unsaved)
        call = json.dumps({"documentId": identity(unsaved), **({"nextVersionOf": file.id} if file else {})})
        raise Refused(
            "correction_not_saved",
            f"The {KINDS[product_type(unsaved)]} '{plain_name(unsaved)}' is a correction that isn't saved yet: Fusion "
            "wouldn't bring the board up to date with the sheet.",
            documentId=identity(unsaved),
            _hint=f"fusion_save_to_cloud {call} saves it. Then post this again.",
        )


def older_version_open(app, document, error):
    """The refusal. In the way is the document's whole design: without its project, the other half would stay behind."""
    design = design_of(app, document)
    document = design.get(PROJECT, document)
    return Refused(
        "older_version_open",
        error,
        documentName=plain_name(document),
        documentId=identity(document),
        isModified=any(one.isModified for one in design.values()),
        _hint=_WAYS,
    )
