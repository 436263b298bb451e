"""Which open document a caller means. What he says becomes a document here and nowhere else.

- A documentId means that very document. A name means what is called so; if nothing is, what differs only in letter
  case or has "_" for a blank.
- Where several designs are called so, a caller who says who he is means the one that he has opened, shown, changed or
  saved last by that name; reading doesn't count. Everybody else is refused, with the ids.
- Once somebody else has closed what a caller has called so, the name doesn't pass on to another design: he is
  refused, with what opens his own again. The same file, opened again, is meant as before, unless it lacks unsaved
  changes of his.
- Once he has closed it himself, the name is free for what verbs have opened, but neither for what the person at the
  desk has opened nor for what another caller works on.
- Without a name, the document in front is meant. A change, a save or an order is refused when the caller has worked on
  another design last.

A refused caller opens or shows what he means, or posts its documentId in place of the name. For the add-in and for the
modules that are sent to it.
"""

import contextlib
import json

from .clock import now
from .cloud_places import told, whole_path
from .design_documents import behind_view, design_of, is_electronics, place_of
from .files_on_disk import is_older_than_file, opened_from
from .kept_in_fusion import kept_in_fusion
from .open_documents import (
    BOARD,
    ELECTRONICS,
    KINDS,
    MODEL,
    PROJECT,
    SCHEMATIC,
    cloud_id,
    file_of,
    identity,
    kind_of,
    loosely,
    open_tabs,
    open_version,
    plain_name,
    product_type,
)
from .opened_by_verbs import is_opened
from .refusals import Refused
from .verb_steps import same_in_all_steps

DESIGN = "design"
_NAMES = ("documentId", "documentName", "expectDocument", "name")
_MOST_CALLERS, _MOST_WORDS = 50, 50
_HOURS_AT_WORK = 1  # many callers have another name in each conversation
_HINT = "Pass the documentId of the one that you mean in place of its name."
_OTHER_KIND = "'{}' is open as a {}, on which this verb doesn't work. fusion_save_to_cloud saves any kind."

_known = kept_in_fusion(
    "meant",
    caller="",  # whose step runs now; "" for all who don't say who they are
    callers={},  # by caller: {(kind, name), or None for his last work: what it has meant}
)


# By a name


def verbs_design(app, name=None, or_model=False):
    """A document of the electronics design on which the verb works: the one that its first step found (verb_steps.py).

    That step finds the design that the caller names, else the one in front. None when no open design has that name, or
    none is in front. With `or_model` a 3D design by itself is one, too.
    """
    kinds = (DESIGN, KINDS[MODEL]) if or_model else (DESIGN,)

    def find(asked):
        if asked:
            return next(iter(_named(app, asked, kinds)), None)
        front = app.activeDocument
        return front if front and kind(app, front) in kinds else None

    return same_in_all_steps(app, name, find)


def find_document(app, name, of_type=None):
    """The open document that a caller wants to see, or None; one of the product type `of_type`, if there is any."""
    found = _of_types(app, name, [of_type]) if of_type else []
    found = found or _named(app, name)
    return app.activeDocument if app.activeDocument in found else next(iter(found), None)


def verbs_document(app, name, types=None):
    """The document of that name, and of one of these product types, on which the verb works. None without one.

    It is the one that the verb's first step found (verb_steps.py). A design's documents share its name: then the one in
    front is meant, if it is one of them.
    """

    def find(asked):
        found = _of_types(app, asked, types) if types else _named(app, asked)
        if len(found) > 1 and app.activeDocument not in found:
            error = f"'{asked}' fits {len(found)} documents of one design."
            raise Refused("ambiguous_document", error, candidates=[_row(app, one) for one in found], _hint=_HINT)
        return app.activeDocument if app.activeDocument in found else next(iter(found), None)

    return same_in_all_steps(app, name, find)


def find_to_close(app, name):
    """The one document that the name fits, or all of the one design: first its project, which may take others along."""
    return sorted(_named(app, name, closing=True), key=lambda document: product_type(document) != PROJECT)


def _of_types(app, name, types):
    """Of the design that the name means, also by its project, the documents of these product types."""
    kinds = {DESIGN if one in ELECTRONICS else KINDS.get(one) for one in types}
    kinds |= {DESIGN} if MODEL in types else set()  # whose 3D board it may be
    found = _named(app, name, kinds)
    design = design_of(app, found[0]).values() if found else []
    return [one for one in found if product_type(one) in types] or [one for one in design if product_type(one) in types]


def _named(app, name, kinds=None, closing=False):
    """The open documents that the name means, all of one design, or of one library or 3D design."""
    name = name.strip()
    tabs = [tab for tab in open_tabs(app) if not kinds or kind(app, tab) in kinds]
    if with_id := [tab for tab in tabs if identity(tab) == name]:
        note = _last_called({plain_name(with_id[0])})
        if note and not closing and not any(_fits(app, note, tab) for tab in tabs):
            # What he has called so is gone, and he has chosen this one.
            _keep((kind(app, with_id[0]), plain_name(with_id[0])), _new_note(app, with_id[0]))
        return with_id
    found = [tab for tab in tabs if plain_name(tab) == name]
    found = found or [tab for tab in tabs if loosely(plain_name(tab)) == loosely(name)]
    if found:
        note = _last_called({name, *map(plain_name, found)}, kinds)  # however spelled
        own = [one for one in found if note and _fits(app, note, one)]
        if own and note["has_worked"] and _known.caller:  # those who don't say who they are share their notes
            found = own
        design = design_of(app, found[0]).values()
        if any(one not in design for one in found):
            raise _ambiguous(app, name, found, closing)
        if meant := _other_one(app, found[0], note):
            why = f"What you have called '{name}' isn't open under that name any more, but another one is."
            raise _refusal(app, "ambiguous_document", why, meant, found[0])
        _keep((kind(app, found[0]), name), _new_note(app, found[0], has_worked=bool(own) and note["has_worked"]))
    return found


def namesakes(app, document):
    """Documents of other open designs that are called so, too."""
    design = design_of(app, document).values()
    return [tab for tab in open_tabs(app) if plain_name(tab) == plain_name(document) and tab not in design]


def not_called_so(app, name):
    """What a refusal tells where no open document has the name: {openDocuments, candidates, closed?, _hint}."""
    tabs = open_tabs(app)
    other = next((tab for tab in tabs if name in (plain_name(tab), identity(tab))), None)
    hint = _OTHER_KIND.format(plain_name(other), kind_of(other)) if other else _HINT
    return {
        "openDocuments": [plain_name(tab) for tab in tabs],
        "candidates": told_apart(app, tabs),
        **_told_closed(None if other else _last_called({name}) or _note_with_id(name), hint),
    }


# Without a name


@contextlib.contextmanager
def works_on(app, document, name):
    """Around what the caller changes or saves. Found without a `name`, the document must be what he means."""
    if not name:
        refuse_if_another_is_meant(app, document)
    yield
    if document.isValid:
        note_work(app, document, has_changed=True)


def works_in_front(app, args, changes):
    """The same for commands that a caller gives in his own way, as `args` tell; `changes`: it does more than look."""
    if not changes or args.get("fromCaller") is not True:
        return contextlib.nullcontext()
    front = app.activeDocument
    return works_on(app, front, args.get("expectDocument") or args.get("documentId") or is_fusions_own(app, front))


def is_fusions_own(app, document):
    """Its blank design, when nothing else is open: it holds nobody's work."""
    return document and open_tabs(app) == [document] and not (document.isSaved or document.isModified)


def handed_out(app, args, document):
    """The same for exports and orders, which cost money if they are of another design. Reading one costs nothing.

    `args` hold a true fromCaller where the caller himself asks for the files.
    """
    if args.get("fromCaller") is True and not any(map(args.get, _NAMES)):
        refuse_if_another_is_meant(app, document)
    return document


def is_meant(app, document, name=None):
    """Whether the caller may mean that document by the name, or without one."""
    note = _last_called({name}, [kind(app, document)]) if name else _own().get(None)
    return not _other_one(app, document, note)


def refuse_if_another_is_meant(app, document):
    """Of a document that was found without a name."""
    if not document:
        raise Refused("no_document", "No document is open.")
    if meant := _other_one(app, document, _own().get(None)):
        last = next((_with_place(app, tab) for tab in open_tabs(app) if _fits(app, meant, tab)), f"'{meant['name']}'")
        why = f"you have worked with {last} last" if meant["name"] else "what you wanted opened last isn't"
        error = f"{_with_place(app, document)} is in front, but {why}."
        raise _refusal(app, "document_not_named", error, meant, document)


# What is noted of each caller


@contextlib.contextmanager
def step_of(caller):
    _known.caller = caller
    try:
        yield
    finally:
        _known.caller = ""


def note_work(app, document, has_changed=False):
    """The caller has opened, shown, changed or saved it: that is what he means by its name, and without one."""
    note = _new_note(app, document, has_changed, has_worked=True)
    _keep((kind(app, document), plain_name(document)), note)
    _keep(None, note)


def note_closed(document_id):
    """By the caller himself: its name is free for what verbs have opened."""
    for note in _own().values():
        note["closed_by_caller"] |= document_id in note["documents"]


def forget_unsaved(document):
    """Its file on the disk has all of its design's changes: who opens it again finds his own there."""
    for notes in _known.callers.values():
        for note in notes.values():
            if identity(document) in note["documents"]:
                note["unsaved"] = None


def note_awaited():
    """What he has asked for isn't open yet, or couldn't be opened: without a name he means nothing else."""
    nothing = {"name": None, "documents": [], "place": None, "unsaved": None, "file": None}
    _keep(None, {**nothing, "hour": 0, "has_worked": False, "closed_by_caller": False})


def has_lost_changes(app, document):
    """Whether it was closed since the caller has changed it, and opened again without that."""
    design = design_of(app, document).values()
    notes = [note for note in _own().values() if not note["closed_by_caller"] and _is_opened_again(note, design)]
    return any(_lacks_changes(note, design) for note in notes)


def is_others(document):
    """Whether another caller has worked on it last, and may still be at it."""
    last = [notes[None] for caller, notes in _known.callers.items() if caller != _known.caller and None in notes]
    at_work = [note for note in last if now() // 3600 - note["hour"] <= _HOURS_AT_WORK]
    return any(identity(document) in note["documents"] for note in at_work)


def as_text():
    """All notes, for from_text() in another Fusion: after a crash, too, nobody means a namesake of his design."""
    return repr(_known.callers)


def from_text(callers):
    _known.callers = {**callers, **_known.callers}


def kind(app, document):
    """DESIGN with all that belongs to one, else as kind_of() tells."""
    return DESIGN if is_electronics(app, document) else kind_of(document)


def _own():
    """The notes of the caller whose step runs, the latest last."""
    return _known.callers.get(_known.caller, {})


def _keep(word, note):
    own = {one: known for one, known in _own().items() if one != word}
    _known.callers.pop(_known.caller, None)
    _known.callers[_known.caller] = own
    own[word] = note
    for notes, most in ((own, _MOST_WORDS), (_known.callers, _MOST_CALLERS)):
        if len(notes) > most:
            del notes[next(iter(notes))]


def _last_called(names, kinds=None):
    """What the caller has meant last by any of these names, of these kinds if any are given; None without it."""
    words = [word for word in _own() if word and word[1] in names and (not kinds or word[0] in kinds)]
    return _own()[words[-1]] if words else None


def _note_with_id(document_id):
    return next((note for note in _own().values() if document_id in note["documents"]), None)


def _new_note(app, document, has_changed=False, has_worked=False):
    design = list(design_of(app, document).values())
    before = [note for note in _own().values() if identity(document) in note["documents"]]
    has_changed |= any(note["unsaved"] is not None for note in before)
    drawn = behind_view(app, document)
    key, known = ("fileId", cloud_id(drawn)) if drawn.isSaved else ("filePath", opened_from(drawn))
    return {
        "name": plain_name(document),
        "documents": [identity(one) for one in design],
        "place": place_of(drawn),
        # The version on which he has worked, while his changes aren't saved.
        "unsaved": _newest(design) if has_changed and any(one.isModified for one in design) else None,
        "file": {key: known} if known else None,  # as fusion_open_design takes it
        "hour": int(now() // 3600),
        "has_worked": has_worked,
        "closed_by_caller": False,
    }


def _other_one(app, document, note):
    """The note, if it is of another design than this document's; else None.

    Whoever has closed that himself is back at what verbs had opened, unless it is somebody else's.
    """
    if not note or _fits(app, note, document):
        return None
    return None if note["closed_by_caller"] and is_opened(document) and not is_others(document) else note


def _fits(app, note, document):
    """Whether its design is the noted one: still open, or opened again since, with all that the caller has changed."""
    design = design_of(app, document).values()
    if not any(identity(one) in note["documents"] for one in design):
        return _is_opened_again(note, design) and not _lacks_changes(note, design)
    places = set(map(place_of, design)) - {None}
    was_in_cloud = isinstance(note["place"], tuple)  # then somebody may have saved it as another file
    return not was_in_cloud or not places or note["place"] in places


def _is_opened_again(note, design):
    since = [one for one in design if identity(one) > max(note["documents"], default="")]  # later ones have higher ids
    return note["place"] in set(map(place_of, since)) - {None}


def _lacks_changes(note, design):
    return note["unsaved"] is not None and _newest(design) <= note["unsaved"]


def _newest(design):
    return max(open_version(one) if one.isSaved else 0 for one in design)


# Refusing


def _ambiguous(app, name, found, closing):
    candidates = told_apart(app, found, PROJECT if closing else BOARD)  # which closes all of its design
    what = "designs" if all(kind(app, one) == DESIGN for one in found) else "documents"
    error = f"'{name}' fits {len(candidates)} open {what}."
    return Refused("ambiguous_document", error, candidates=candidates, _hint=_HINT)


def _refusal(app, code, error, meant, document):
    """With the document that was found, and the one that was `meant` so far."""
    own = [tab for tab in open_tabs(app) if _fits(app, meant, tab)]
    closed = _told_closed(None if own else meant, _HINT)
    return Refused(code, error, candidates=told_apart(app, [*own, document]), **closed)


def _with_place(app, document):
    """For texts: both may be called so."""
    file = file_of(behind_view(app, document))
    place = whole_path(file.parentFolder) if file else opened_from(document)
    return f"'{plain_name(document)}'" + (f" ({place})" if place else "")


def _told_closed(note, hint):
    """For a refusal: what opens the noted design again, which isn't open any more."""
    if not (note and note["file"]):
        return {"_hint": hint}
    more = f" To go on with yours, which is closed: fusion_open_design {json.dumps(note['file'])}."
    if note["unsaved"] is not None and not note["closed_by_caller"]:
        more += " It had unsaved changes of yours, which are gone unless somebody has saved them: make them again."
    return {"closed": {"name": note["name"], **note["file"]}, "_hint": hint + more}


def told_apart(app, documents, first=BOARD):
    """What a refusal lists: a row for each of their designs, libraries and 3D designs, with an id that names it."""
    return [_row(app, document) for document in _designs(app, documents, first)]


def _designs(app, documents, first=BOARD):
    """One document of each design: the one of the product type `first`, if it has that."""
    found = []
    for document in documents:
        design = design_of(app, document)
        one = next((design[kind] for kind in (first, BOARD, SCHEMATIC, PROJECT) if kind in design), document)
        found += [one] if one not in found else []
    return found


def _row(app, document):
    file, design = file_of(behind_view(app, document)), design_of(app, document).values()
    return {
        "documentId": identity(document),
        "name": plain_name(document),
        "kind": kind_of(document),
        **(told(file.parentFolder) if file else {"project": None, "folder": None}),
        "version": file and file.versionNumber,
        "openedFrom": opened_from(document),
        "fileIsNewer": is_older_than_file(document),
        "isModified": any(one.isModified for one in design),
        "inFront": app.activeDocument in design,
    }
