"""Which document a caller means who names none: the one in front, unless he has worked on another one last.

Then somebody else has brought it there. Who has no work means it unless he has called a namesake so. For the add-in and
for the modules that are sent to it, which bring this file along.
"""

import contextlib
import json

from .callers_work import documents_of, kind, last_called, last_work, note_work
from .cloud_places import told
from .design_documents import design_of, is_view
from .files_on_disk import opened_from
from .open_documents import BOARD, file_of, identity, kind_of, open_tabs, plain_name
from .refusals import Refused

_NAMES = ("documentId", "documentName", "expectDocument", "name")


@contextlib.contextmanager
def works_on(app, document, name, only=None):
    """Around what the caller changes or saves. Found without a `name`, the document must be what he means.

    `only` is DESIGN or LIBRARY for verbs that know nothing else. What is refused is no work.
    """
    if not name:
        refuse_if_another_is_meant(app, document, only)
    yield
    if document.isValid:
        note_work(app, document, is_changed=True)


def works_in_front(app, args, changes):
    """The same for commands that a caller gives in his own way, as `args` tell; `changes`: it does more than look."""
    if not changes or args.get("fromCaller") is not True:
        return contextlib.nullcontext()
    front, name = app.activeDocument, args.get("expectDocument") or args.get("documentId")
    # Fusion's own blank design, when nothing else is open, holds nobody's work.
    is_blank = front and open_tabs(app) == [front] and not (front.isSaved or front.isModified)
    return works_on(app, front, name or is_blank)


def handed_out(app, args, document, only=None):
    """For files that leave Fusion: who reads another design sees that it is, who has it made pays for it.

    `args` hold a true fromCaller where the caller himself asks for the files.
    """
    if args.get("fromCaller") is True and not any(map(args.get, _NAMES)):
        refuse_if_another_is_meant(app, document, only)
    return document


def other_one_meant(app, document, only=None):
    """The note which tells that a document that was found without a name isn't what the caller means; else None."""
    meant = last_work(only) or _last_called_so(app, document)
    if not meant:
        return None
    design = design_of(app, document).values()
    return None if any(one in design for one in documents_of(app, meant)) else meant


def _last_called_so(app, document):
    """The note of what the caller has called by the document's name, or None."""
    noted = last_called(plain_name(document), [kind(app, document)])
    is_known = noted and (noted.place or documents_of(app, noted))  # "Untitled" is the next new one
    return noted if is_known else None


def refuse_if_another_is_meant(app, document, only=None):
    """Of a document that was found without a name."""
    if not document:
        raise Refused("no_document", "No document is open.")
    if meant := other_one_meant(app, document, only):
        own = documents_of(app, meant)[:1]
        why = f"the last one that you worked with is '{meant.name}'"
        why += ". Somebody else has changed tabs since." if own else ", which isn't open any more."
        if meant.word or meant.is_over:
            why = "you have called another design so."
        if meant.is_missing:
            why = f"'{meant.first_name}', which you wanted opened last, isn't open."
        if meant.is_coming:
            why = "the design that you are having opened isn't there yet. fusion_eagle_import_status tells when it is."
        raise Refused(
            "document_not_named",
            f"'{plain_name(document)}' is in front, but {why}",
            candidates=[told_apart(app, one) for one in (*own, document)],
            **told_closed(
                None if own else meant,
                "Nothing was done. Pass the documentId of the one that you mean. fusion_activate_document with it "
                "makes it the one that is meant without a name.",
            ),
        )


def told_closed(note, hint):
    """For a refusal: what opens the noted design again, which isn't open any more."""
    if not (note and note.file):
        return {"_hint": hint}
    more = f" To go on with yours, which is closed: fusion_open_design {json.dumps(note.file)}."
    return {"closed": {"name": note.name, **note.file}, "_hint": hint + more}


def told_apart(app, document):
    file = file_of(design_of(app, document).get(BOARD, document) if is_view(document) else document)
    return {
        "documentId": identity(document),
        "name": plain_name(document),
        "kind": kind_of(document),
        **(told(file.parentFolder) if file else {"project": None, "folder": None}),
        "openedFrom": opened_from(document),
        "isModified": document.isModified,
        "inFront": document == app.activeDocument,
    }
