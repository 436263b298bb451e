"""Opening documents: what a command brings up is known from then on, and no file is opened beside its changed copy.

A command that brings up a document may take `opens`. Then its data holds openedId, the identity of what came up unless
somebody else opened one at the same time, and blankId, the same of an empty design that Fusion showed in its place:

    productType   of that document
    whose         "program": its own scratch. "caller": a copy of his file, which may go while it is unchanged. Without
                  it the document stays open
    file          from which it is opened. No drawing is opened while a document of that file has changes that it
                  lacks; verbs change libraries as files, and open them beside a copy in which somebody works
    beside        true: it opens all the same
    replaces      true: the same, since the file was just written anew (see commands/earlier_copies.py)
"""

import contextlib
import os

from . import arguments, documents, unsaved_work
from .design_documents import design_of
from .files_on_disk import file_state, full_path, holds_file, is_older_than_file, note_source, opened_from, source_of
from .front_tab import bring_forward, wait_until
from .meant_by_name import told_apart
from .open_documents import LIBRARIES, MODEL, identity, loosely, open_tabs, plain_name, product_type
from .replies import CommandFailed

MAY_BE_OF_FILE = (
    "'{}' ({}) is open with unsaved changes. If a person has opened it from {}, too, his changes are missing here. "
    "What was opened now is {}: name each by its documentId."
)
OPENING_SECONDS = 20  # Fusion may say that it is done before the document is there


@contextlib.contextmanager
def opening(app, opens):
    """Notes what the block brings up, before anybody can have worked in it. Yields what to answer of it."""
    told = {}
    if not opens:
        yield told
        return
    kind, file = arguments.text(opens, "productType"), arguments.text(opens, "file", default=None)
    if file and kind not in LIBRARIES and True not in (opens.get("replaces"), opens.get("beside")):
        refuse_to_hide_changes(app, kind, file)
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
    with contextlib.suppress(Exception):  # what can't be read counts as work
        if whose:
            unsaved_work.note_as_opened(app, document, whose == "program")
        if file:
            unsaved_work.note_file_content(app, document, file)


def refuse_to_hide_changes(app, kind, file):
    """A second document of a file would stand beside the first one, without what was done there."""
    drawings = documents.of_kind(app, kind)
    copies = [document for document in drawings if opened_from(document) == full_path(file)]
    latest = [document for document in copies if not is_older_than_file(document)] or copies[-1:]
    changed = next((document for document in latest if _is_changed_copy(app, document, file)), None)
    if changed:
        bring_forward(app, changed)
        hint = "Go on with the open document, by its documentId. With beside true the file is opened all the same."
        if is_older_than_file(changed):
            hint = (
                "The file was written anew since that document was opened. For what it holds now, post this again "
                "with beside true, and name each by its documentId from then on."
            )
        raise CommandFailed(
            f"{file} was not opened: the open document '{plain_name(changed)}' has changes that it lacks. It is in "
            "front.",
            "open_document_has_changes",
            hint,
            documentName=plain_name(changed),
            documentId=identity(changed),
            candidates=[told_apart(app, changed)],
        )


def about_namesakes(app, document, file):
    """Of changed documents that may be of the same file: Fusion doesn't tell from where the user has opened his."""
    drawings = documents.of_kind(app, product_type(document))
    by_hand = [one for one in drawings if not opened_from(one) and _is_changed_namesake(one, file)]
    return [MAY_BE_OF_FILE.format(plain_name(one), identity(one), file, identity(document)) for one in by_hand]


def _is_changed_copy(app, document, file):
    """Also the design that was saved to the cloud: it is the later version of files that nobody has written since."""
    has_changes = unsaved_work.has_own_changes(app, document, source_of(full_path(file)))
    if has_changes or is_older_than_file(document):
        return has_changes
    design = [one for one in design_of(app, document).values() if _lies_beside(one, document)]
    latest = [one for one in design if one.isSaved and not is_older_than_file(one)]
    return any(unsaved_work.differs_from_file(app, one) for one in latest)


def _lies_beside(one, other):
    return os.path.splitext(opened_from(one) or "")[0] == os.path.splitext(opened_from(other))[0]


def _is_changed_namesake(document, file):
    name = os.path.splitext(os.path.basename(file))[0]
    return loosely(plain_name(document)) == loosely(name) and not document.isSaved and document.isModified


def unchanged_copy(app, kind, file):
    """The open document that holds what the file holds now, because it was opened from there; or None."""
    for document in documents.of_kind(app, kind):
        is_files = holds_file(document, full_path(file)) and not document.isSaved
        if is_files and not unsaved_work.differs_from_file(app, document):
            return document
    return None
