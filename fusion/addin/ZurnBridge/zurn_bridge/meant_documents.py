"""Which document a caller means who names none: the one in front, unless somebody else has brought it there.

Somebody else has, when the caller's own verbs went to another one last. For the add-in and for the modules that are
sent to it, which bring this file along.
"""

import contextlib
from typing import NamedTuple

from .design_documents import design_of, is_electronics
from .named_documents import told_apart
from .open_documents import identified, identity, kept_in_fusion, kind_of, open_tabs
from .refusals import Refused
from .verb_steps import used_document

DESIGN, LIBRARY = "design", "library"
_MOST_USES = 500


class Use(NamedTuple):
    caller: str
    document: str  # its id
    kind: str  # DESIGN with all that belongs to one, else as kind_of() tells
    name: str


_noted = kept_in_fusion(
    "meant_documents",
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
    use = Use(_noted.caller, identity(document), _kind(app, document), document.name)
    is_open = {identity(tab) for tab in open_tabs(app)} - {use.document}
    others = [one for one in _noted.uses if one.caller != use.caller or one.document in is_open]
    _noted.uses[:] = others[1 - _MOST_USES:] + [use]


def forget_uses(closed):
    """His step has closed the documents with these ids. What others have closed, he may still mean."""
    _noted.uses[:] = [use for use in _noted.uses if use.caller != _noted.caller or use.document not in closed]


def meant_in_front(app, document=None, only=None):
    """For edits, saving and closing without a name: what is in front, or another one of the design in front.

    A step that has looked for its verb's design means that, whatever the user has brought to the front since. `only` is
    DESIGN or LIBRARY for verbs that know nothing else.
    """
    document = document or used_document(app)
    if not document:
        raise Refused("no_document", "No document is open.")
    last = _last_use(only, _kind(app, document))
    if last and last.document not in map(identity, design_of(app, document).values()):
        own = identified(app, last.document)
        raise Refused(
            "document_not_named",
            f"'{document.name}' is in front, but the last one that you worked with is '{last.name}'"
            + (". Somebody else has changed tabs since." if own else ", which somebody else has closed."),
            candidates=[told_apart(app, one) for one in (own, document) if one],
            _hint="Nothing was done. Pass the documentId of the one that you mean. fusion_activate_document with it "
            "makes it the one that is meant without a name.",
        )
    note_use(app, document)
    return document


def _last_use(only, kind_in_front):
    own = [use for use in _noted.uses if use.caller == _noted.caller]
    if only:
        own = [use for use in own if use.kind == only]
    elif kind_in_front == DESIGN:  # a library that was opened since is no rival of a design
        own = [use for use in own if use.kind == DESIGN] or own
    return own[-1] if own else None


def _kind(app, document):
    return DESIGN if is_electronics(app, document) else kind_of(document)
