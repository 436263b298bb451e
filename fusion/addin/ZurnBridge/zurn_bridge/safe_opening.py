"""Opening documents: what a command brings up is known from then on.

A command that brings up a document may take `opens`. Then its data holds openedId, the identity of what came up unless
somebody else opened one at the same time, and blankId, the same of an empty design that Fusion showed in its place:

    productType   of that document
    whose         "program": its own scratch. "caller": a copy of his file, which may go while it is unchanged. Without
                  it the document stays open
    file          from which it is opened
"""

import contextlib

from . import arguments, documents, unsaved_work
from .files_on_disk import file_state, full_path, is_older_than_file, note_source, opened_from, stem_of
from .front_tab import wait_until
from .open_documents import MODEL, identity, note_name, open_tabs

OPENING_SECONDS = 20  # Fusion may say that it is done before the document is there


@contextlib.contextmanager
def opening(app, opens):
    """Notes what the block brings up, before anybody can have worked in it. Yields what to answer of it."""
    told = {}
    if not opens:
        yield told
        return
    kind, file = arguments.text(opens, "productType"), arguments.text(opens, "file", default=None)
    before, state = open_tabs(app), file and file_state(file)

    def opened(of=kind):
        return [tab for tab in documents.of_kind(app, of) if tab not in before]

    patience = 0
    try:
        yield told
        patience = OPENING_SECONDS
    finally:  # Fusion may refuse, and have opened it all the same
        wait_until(opened, patience)
        if len(opened()) == 1:  # of two, one is the user's
            told["openedId"] = identity(opened()[0])
            _note_opened(app, opened()[0], file, state, opens.get("whose"))
        elif not opened():
            blank = [tab for tab in opened(MODEL) if not (tab.isSaved or tab.isModified)]
            told.update({"blankId": identity(tab) for tab in blank[:1]})


def _note_opened(app, document, file, state, whose):
    if document.isSaved:
        return
    if file:
        note_source(document, file, state)
        note_name(document, stem_of(file))
    with contextlib.suppress(Exception):  # what can't be read counts as work
        if whose:
            unsaved_work.note_as_opened(app, document, whose == "program")


def unchanged_copy(app, kind, file):
    """The open document that holds what the file holds now, because it was opened from there; or None."""
    for document in documents.of_kind(app, kind):
        is_files = opened_from(document) == full_path(file) and not (document.isSaved or is_older_than_file(document))
        if is_files and not unsaved_work.is_changed(app, document):
            return document
    return None
