"""What verbs have opened, as against what a person has, and what they have closed.

For the add-in and for the modules that are sent to it, which bring this file along.
"""

import contextlib
import re
import time

from .design_documents import design_of
from .front_tab import CLOCK_SPEED
from .named_documents import told_apart
from .open_documents import MODEL, identity, kept_in_fusion, kind_of, open_tabs, product_type
from .refusals import Refused
from .verb_steps import used_document

_MOST_CLOSED = 50

_noted = kept_in_fusion(
    "own_documents",
    opened=set(),  # ids
    made=set(),  # ids of the program's own scratch, as against copies of a caller's files
    closed=[],  # (name, file, moment), the latest last
)


@contextlib.contextmanager
def noting_own(app):
    """Around a verb's step: what comes up meanwhile is the callers' own, unless it is more than one design."""
    before = open_tabs(app)
    try:
        yield
    finally:
        new = [tab for tab in open_tabs(app) if tab not in before]
        if new and all(tab in design_of(app, new[0]).values() for tab in new):
            _noted.opened.update(identity(tab) for tab in new)


def is_opened(document):
    """A verb has: one that a person has opened stays his, however often verbs show it."""
    return identity(document) in _noted.opened


def note_made(document):
    _noted.made.add(identity(document))


def is_made(document):
    """The program began it, whatever has become of it."""
    return identity(document) in _noted.made


def own_in_front(app, document=None, kinds=()):
    """For closing, saving and editing where no document is named: the one in front, if it can't be another's.

    Where verbs have opened several designs that fit, it may be another agent's; what a person has opened must be named.
    `kinds`, such as "schematic", are those that fit; without them all do. A step that has looked for its verb's design
    means that, whatever the user has brought to the front since. `document` is another one of the design in front,
    such as the schematic beside a board.
    """
    document = document or used_document(app)
    if not document:
        raise Refused("no_document", "No document is open.")
    own = [tab for tab in open_tabs(app) if identity(tab) in _noted.opened and (tab == document or _is_work(tab))]
    fitting = [tab for tab in own if not kinds or kind_of(tab) in kinds]
    if any(tab not in design_of(app, fitting[0]).values() for tab in fitting):
        raise Refused(
            "ambiguous_document",
            f"No document is named, and verbs have opened {len(fitting)} that may be meant.",
            candidates=[told_apart(app, tab) for tab in fitting],
            _hint="Nothing was done. Pass the documentId of the one that you mean.",
        )
    if identity(document) not in _noted.opened:
        raise Refused(
            "document_not_named",
            f"'{document.name}' is in front, and no verb has opened it: it may be a person's.",
            candidates=[told_apart(app, document)],
            _hint="Nothing was done. Name the document that you mean; documentId names this one.",
        )
    return document


def _is_work(document):
    """Neither scratch nor the empty design that Fusion opens when the last document closes."""
    is_empty = product_type(document) == MODEL and not (document.isSaved or document.isModified)
    return not (is_made(document) or is_empty)


def note_closed(name, file):
    _noted.closed.append((name, file, time.time()))
    del _noted.closed[:-_MOST_CLOSED]


def told_closed(name):
    """For the end of a refusal: that a verb, or the program by itself, has closed what a caller asks for. Else ""."""
    wanted = name.strip().casefold()
    for closed, file, moment in reversed(_noted.closed):
        if wanted in (closed.casefold(), re.sub(r"\s+v\d+$", "", closed.casefold())):
            seconds = round((time.time() - moment) * CLOCK_SPEED)
            origin = f"; it came from {file}" if file else ""
            return f". '{closed}' was closed {seconds} s ago, by a verb or as idle{origin}"
    return ""
