"""Which document a caller means who names none: the one in front, unless somebody else has brought it there.

Somebody else has, when the caller's own verbs went to another one last. For the add-in and for the modules that are
sent to it, which bring this file along.
"""

import contextlib
from typing import NamedTuple

from .design_documents import design_of, is_electronics
from .kept_in_fusion import kept_in_fusion
from .meant_by_name import told_apart
from .open_documents import identified, identity, kind_of
from .refusals import Refused

DESIGN, LIBRARY = "design", "library"
_MOST_USES = 500


class Use(NamedTuple):
    caller: str
    name: str
    kind: str  # DESIGN with all that belongs to one, else as kind_of() tells
    documents: list  # the ids of the one that he used, and of the others of its design


_noted = kept_in_fusion(
    "meant_without_name",
    caller="",  # whose step runs now; "" for all who don't say who they are
    uses=[],  # what callers have opened, shown, or edited without a name, the latest last
)


@contextlib.contextmanager
def asked_by(caller):
    """Around one step."""
    _noted.caller = caller
    try:
        yield
    finally:
        _noted.caller = ""


def note_use(app, document):
    """The caller means this one from now on, and no more what somebody else has closed before."""
    design = [identity(one) for one in (document, *design_of(app, document).values())]
    use = Use(_noted.caller, document.name, _kind(app, document), design)

    def still_counts(earlier):
        return earlier.caller != use.caller or _open_one(app, earlier) and not _is_of(earlier, design)

    _noted.uses[:] = [*filter(still_counts, _noted.uses), use][-_MOST_USES:]


def forget_uses(app, closed):
    """His step has closed the documents with these ids. What others have closed, he may still mean."""
    _noted.uses[:] = [
        use for use in _noted.uses if use.caller != _noted.caller or not _is_of(use, closed) or _open_one(app, use)
    ]


def meant_in_front(app, document=None, only=None):
    """For edits, saving and closing without a name: what is in front, or the `document` that was found so.

    `only` is DESIGN or LIBRARY for verbs that know nothing else.
    """
    document = document or app.activeDocument
    if not document:
        raise Refused("no_document", "No document is open.")
    refuse_if_another_is_meant(app, document, only)
    note_use(app, document)
    return document


def other_one_meant(app, document, only=None):
    """The use that tells that a document which was found without a name isn't what the caller means; else None."""
    last = _last_use(app, only, _kind(app, document))
    if not last:
        return None
    design = [identity(one) for one in design_of(app, document).values()]
    return None if _is_of(last, design) else last


def refuse_if_another_is_meant(app, document, only=None):
    """Of a document that was found without a name."""
    if last := other_one_meant(app, document, only):
        own = _open_one(app, last)
        raise Refused(
            "document_not_named",
            f"'{document.name}' is in front, but the last one that you worked with is '{last.name}'"
            + (". Somebody else has changed tabs since." if own else ", which somebody else has closed."),
            candidates=[told_apart(app, one) for one in (own, document) if one],
            _hint="Nothing was done. Pass the documentId of the one that you mean. fusion_activate_document with it "
            "makes it the one that is meant without a name.",
        )


def _last_use(app, only, kind_in_front):
    own = [use for use in _noted.uses if use.caller == _noted.caller]
    if only:
        own = [use for use in own if use.kind == only]
    elif kind_in_front == DESIGN:  # whoever has worked on designs means none of the libraries that he has opened since
        own = [use for use in own if use.kind == DESIGN] or [use for use in own if _open_one(app, use)]
    return own[-1] if own else None


def _is_of(use, document_ids):
    return any(document_id in document_ids for document_id in use.documents)


def _open_one(app, use):
    """The document that was used, or another one of its design, if any is still open."""
    return next(filter(None, (identified(app, document_id) for document_id in use.documents)), None)


def _kind(app, document):
    return DESIGN if is_electronics(app, document) else kind_of(document)
