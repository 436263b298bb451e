"""What each caller has worked on, and what he has called it: one list, the latest last.

Two things go in. His work: what he has opened, shown, changed or saved, however he named it. And his words: he has
called a design so, even only to read it, or has opened or made it under that name, whatever Fusion calls it. What
somebody else has closed stays, and is meant again once it was opened again from its file. What he has closed himself is
no work any more, but his word still means it, and no namesake.

meant_by_name.py and meant_without_name.py tell by it which document he means. For the add-in and for the modules that
are sent to it, which bring this file along. The add-in keeps it beyond Fusion's end (callers_work_file.py).
"""

import ast
import contextlib
import dataclasses
import os

from .clock import now
from .design_documents import design_of, is_electronics, place_of
from .files_on_disk import cloud_file, full_path, opened_from
from .kept_in_fusion import kept_in_fusion
from .open_documents import file_of, identity, kind_of, loosely, open_tabs, plain_name, stands_behind
from .opened_by_verbs import is_opened

DESIGN, LIBRARY = "design", "library"
_MOST_NOTES = 500
_HOURS_BEYOND_FUSION = 12  # Yesterday's work troubles nobody.
_HOURS_AT_WORK = 1  # Many callers have another name in each conversation.

_noted = kept_in_fusion(
    "callers_work",
    caller="",  # whose step runs now; "" for all who don't say who they are, and so may be several
    notes=[],
)


@dataclasses.dataclass
class _Note:
    hour: int  # in which it was made, since 1970
    caller: str
    word: str | None  # None for work
    first_name: str  # what it was called when he gave it that word
    name: str
    kind: str
    documents: list  # ids
    place: tuple | None  # as place_of() tells
    file: dict | None  # what opens it again
    is_changed: bool = False  # he has changed or saved it, and not only looked at it
    is_over: bool = False  # he has closed it himself
    is_coming: bool = False  # a verb opens it in the background
    is_missing: bool = False  # it couldn't be opened


@contextlib.contextmanager
def step_of(app, caller, ends_fusion=False):
    """Around one step. What Fusion's end closes is still his work."""
    _noted.caller = caller
    before = {identity(tab): tab for tab in open_tabs(app)}
    _follow(before)
    try:
        yield
    finally:
        closed = [document_id for document_id, tab in before.items() if not tab.isValid]
        if closed and not ends_fusion:
            _forget(lambda note: not note.is_over and _has_any(note, closed) and not _still_open(app, note))
        _noted.caller = ""


@contextlib.contextmanager
def given_up_by_caller(app, documents):
    """Around closing what he himself wants closed, wherever he had it from, or saving it under another name.

    It keeps the name by which he has called it last, so that no namesake takes its place unasked. A correction that he
    throws away leaves it to the design that it was made from, and what he has only looked at to the one that he had
    opened or changed before. A person's design at which he has only looked is never meant instead.
    """
    places, ids = {place_of(document) for document in documents} - {None}, [identity(one) for one in documents]
    made_from = _made_from(app, documents)
    yield
    _follow({identity(tab): tab for tab in open_tabs(app)}, is_callers=True)
    his = [note for note in _own_notes() if note.place in places or _has_any(note, ids)]
    given_up = [note for note in his if not documents_of(app, note) or note.word and note.name != note.first_name]
    # Whoever closes any of what he has only looked at is done with it.
    words = {_called(note) for note in his if note in given_up or not (made_from or _has_changed(note))}
    for note in given_up:
        vars(note).update(made_from)
    for note in his:
        note.is_over = not documents_of(app, note)

    def is_own(note):
        return note in his or _has_changed(note) or any(map(is_opened, _still_open(app, note)))

    _forget(lambda note: _called(note) in words and not is_own(note))
    has_another = any(_called(note) in words and note not in his for note in _own_notes())
    if has_another and not (made_from or any(map(_has_changed, his))):
        _forget(lambda note: note in his)


def _made_from(app, documents):
    """What notes tell of the design that an unsaved one corrects, open or in the cloud; nothing without one."""
    with contextlib.suppress(RuntimeError):  # out of reach
        for document in [document for document in documents if not document.isSaved]:
            if earlier := next((tab for tab in open_tabs(app) if stands_behind(tab, identity(document))), None):
                note = _note(app, earlier, None)
                return {key: getattr(note, key) for key in ("name", "first_name", "documents", "place", "file")}
            if file := cloud_file(app, document):
                names, place = dict.fromkeys(("name", "first_name"), file.name), (file.parentFolder.id, file.name)
                return {**names, "documents": [], "place": place, "file": {"fileId": file.id}}
    return {}


def is_others(documents):
    """Whether somebody else is at work on any of them, too."""
    ids = [identity(document) for document in documents]
    others = [note for note in _noted.notes if note.word is None and note.caller != _noted.caller]
    return any(_has_any(note, ids) and _hour() - note.hour <= _HOURS_AT_WORK for note in others)


def caller_is_one():
    """Whether all that is noted of the caller is one agent's."""
    return _noted.caller != ""


def note_work(app, document, called_as=None, is_changed=None):
    """The caller works on this one. `called_as` is the name under which he has just opened or made it: his word.

    `is_changed` is False for a copy that he has just saved elsewhere.
    """
    note = _note(app, document, None)
    note.is_changed = _has_changed(note) if is_changed is None else is_changed
    _forget(lambda earlier: earlier.word is None and (earlier.is_missing or _has_any(earlier, note.documents)))
    _keep(note)
    if called_as:
        note_word(app, document, called_as)


def note_word(app, document, word):
    """The caller has called it so."""
    _forget(lambda earlier: earlier.word == word)
    _keep(_note(app, document, word))


def note_coming(run_id, has_ended):
    """A verb that runs on in the background opens a design for the caller, or has ended."""
    _forget(lambda note: run_id in note.documents)
    if not has_ended:
        _keep(_Note(_hour(), _noted.caller, None, "", "", DESIGN, [run_id], None, None, is_coming=True))


def note_missing(app, asked, is_open=False):
    """The caller wanted a design opened, by name or path, and that failed: without a name he means none of the others.

    Nor does he mean a namesake of that file which is open by now, unless `is_open` tells that this is the one, or it is
    from the same folder.
    """
    _keep(_Note(_hour(), _noted.caller, None, asked, "", DESIGN, [], None, None, is_missing=True))
    folder, _, file = asked.replace("\\", "/").rpartition("/")
    name = os.path.splitext(file)[0]
    named = [tab for tab in open_tabs(app) if loosely(plain_name(tab)) == loosely(name)]
    others = [tab for tab in named if os.path.dirname(opened_from(tab) or "") != full_path(folder)]
    if folder and not is_open and others:
        _forget(lambda earlier: earlier.word == name)
        _keep(_Note(_hour(), _noted.caller, name, name, name, DESIGN, [], None, None))


def first_word(documents):
    """What a design was first called, of all that is noted; None if nobody has called it anything."""
    ids = [identity(document) for document in documents]
    return next((note.word for note in _noted.notes if note.word and _has_any(note, ids)), None)


def last_work(only=None):
    """The last note of the caller's work; None without any. `only` is DESIGN or LIBRARY for verbs that know no more."""
    own = [note for note in _own_notes() if note.word is None and not note.is_over and only in (None, note.kind)]
    return own[-1] if own else None


def last_called(name, kinds=None, is_exact=True):
    """The last note under this name of a document of these kinds, if any are given: the caller's word, or his work.

    A similar name counts unless a document is called exactly so, as `is_exact` tells. So does what he has closed.
    """
    own = [note for note in _own_notes() if not kinds or note.kind in kinds]
    exactly = [note for note in own if name == _called(note)]
    similar = [note for note in own if not is_exact and loosely(name) == loosely(_called(note))]
    return next(reversed(exactly or similar), None)


def documents_of(app, note):
    """The open documents that are still meant, or that were opened again from their file: not what lay beside them."""
    return _still_open(app, note) or [
        tab
        for tab in open_tabs(app)
        if note.place and place_of(tab) == note.place and identity(tab) > max(note.documents, default="")
        if kind(app, tab) == note.kind
    ]


def was_looked_at(note):
    """Whether it is of a design that he has opened, and neither changed nor saved."""
    return note.kind == DESIGN and bool(note.documents) and not _has_changed(note)


def kind(app, document):
    """DESIGN with all that belongs to one, else as kind_of() tells."""
    return DESIGN if is_electronics(app, document) else kind_of(document)


def as_text():
    """All notes, for from_text() in another Fusion."""
    return repr([vars(note) for note in _noted.notes if not note.is_coming])


def from_text(text):
    """Raises for a text that isn't as_text(). In a Fusion that has notes, they are newer."""
    notes = [_Note(**note) for note in ast.literal_eval(text)]
    _noted.notes[:] = _noted.notes or [note for note in notes if _hour() - note.hour <= _HOURS_BEYOND_FUSION]


def _hour():
    return int(now() // 3600)


def _note(app, document, word):
    design = design_of(app, document).values()
    name = plain_name(document)
    return _Note(
        hour=_hour(),
        caller=_noted.caller,
        word=word,
        first_name=name,
        name=name,
        kind=kind(app, document),
        documents=[identity(one) for one in design],
        **_whereabouts([_told(one) for one in design]),
    )


def _keep(note):
    _noted.notes[:] = [*_noted.notes, note][-_MOST_NOTES:]


def _own_notes():
    return [note for note in _noted.notes if note.caller == _noted.caller]


def _forget(is_meant):
    """Of what is noted of the caller whose step runs."""
    _noted.notes[:] = [note for note in _noted.notes if note.caller != _noted.caller or not is_meant(note)]


def _called(note):
    return note.word or note.name


def _is_in_cloud(note):
    return "fileId" in (note.file or {})


def _has_changed(note):
    """Whether the caller has changed that design, and not only looked at it."""
    return any(own.is_changed and _has_any(own, note.documents) for own in _own_notes())


def _still_open(app, note):
    return [tab for tab in open_tabs(app) if identity(tab) in note.documents]


def _has_any(note, document_ids):
    return any(document_id in document_ids for document_id in note.documents)


def _follow(tabs, is_callers=False):
    """People save by hand, too, and the first time they give a name. `tabs` is {id: document}.

    What the caller himself has saved as another design, which `is_callers` tells, is that one for nobody else.
    """
    noted = {document_id for note in _noted.notes for document_id in note.documents}
    told = {document_id: _told(tab) for document_id, tab in tabs.items() if document_id in noted}  # each asked once
    for note in _noted.notes:
        design = [told[document_id] for document_id in note.documents if document_id in told]
        if not design:
            continue
        name, found = design[0]["name"], _whereabouts(design)
        was_moved = "fileId" in (found["file"] or {}) and found["file"] != note.file and found["place"] != note.place
        stays = note.word or is_callers and note.caller != _noted.caller
        if stays and _is_in_cloud(note) and was_moved:  # to another design
            note.documents = [one for one in note.documents if one in told and told[one]["place"] == note.place]
            continue
        if note.word and not note.place and loosely(note.word) == loosely(note.first_name) != loosely(name):
            note.word = note.first_name = name  # "Untitled" is the next new one
        note.name, note.place, note.file = name, found["place"] or note.place, found["file"] or note.file


def _told(document):
    return {"name": plain_name(document), "place": place_of(document), "file": _opens(document)}


def _opens(document):
    """What opens it again, as fusion_open_design takes it; None where nothing does."""
    try:
        if file := file_of(document):
            return {"fileId": file.id}
    except RuntimeError:  # a new file has no id until it is uploaded
        return None
    path = opened_from(document)
    return {"filePath": path} if path else None


def _whereabouts(design):
    """Of a design whose documents are _told()."""
    return {key: next((one[key] for one in design if one[key]), None) for key in ("place", "file")}
