"""Open documents as the add-in's commands need them: found or refused, and told in answers.

open_documents.py lists the files that know more about them.
"""

import contextlib

from . import arguments, meant, open_documents
from .design_documents import design_of
from .front_tab import bring_forward, in_front
from .open_documents import LIBRARIES, file_of, identity, open_tabs, plain_name, product_type
from .replies import CommandFailed


def identified(app, document_id):
    document = open_documents.identified(app, document_id)
    if not document:
        raise CommandFailed("That document isn't open any more.", "document_not_open")
    return document


@contextlib.contextmanager
def named_in_front(app, args, kinds=None):
    """Fusion's own commands go to what is in front, so what `expectDocument` names is there meanwhile.

    What the program itself names by its `documentId` stays there.
    """
    if args.get("documentId"):
        bring_forward(app, identified(app, args["documentId"]))
    name = arguments.text(args, "expectDocument", default=None)
    with in_front(app, one_of_kinds(app, name, kinds)) if name else contextlib.nullcontext():
        yield


def in_its_document(command, kinds=None):
    """A command for what is in front, carried out in the document that `expectDocument` names."""

    def run(app, args):
        with named_in_front(app, args, kinds):
            return command(app, args)

    return run


def one_of_kinds(app, name, kinds=None):
    return meant.verbs_document(app, name, kinds) or _not_open(app, name)


def of_kind(app, kind):
    """The open documents of that product type; a library has one of two."""
    kinds = LIBRARIES if kind in LIBRARIES else (kind,)
    return [tab for tab in open_tabs(app) if product_type(tab) in kinds]


def row(document):
    changed = document.isModified
    return {
        "name": plain_name(document),
        "isSaved": document.isSaved,
        "isModified": changed,
        "modified": changed,
        "isCloudDocument": file_of(document) is not None,
        "productType": product_type(document),
    }


def workspace(app):
    """The active workspace in English, whatever language Fusion speaks: callers look for words in it."""
    try:
        return app.executeTextCommand("DebugCommands.ActiveWorkspace").strip()
    except RuntimeError:
        return None


def active(app):
    document = app.activeDocument
    if not document:
        raise CommandFailed("No document is open.", "no_document")
    return document


def state(app, document=None):
    """What commands that open or show something answer. `document` is what they opened, wherever the user is by now."""
    front = app.activeDocument
    document = document or front
    return {
        "activeDocument": plain_name(front) if front else None,
        "documentId": identity(document) if document else None,
        "documentName": plain_name(document) if document else None,
        "activeWorkspace": workspace(app),
        "productType": product_type(document),
    }


def newly_open(app, document, before):
    """What commands answer of the document and the rest of its design, which Fusion may open or make along with it."""
    new = [identity(one) for one in design_of(app, document).values() if one not in before]
    return {"openedIds": new} if new else {}


def find(app, name, kind=None):
    """The open document of that name; one of the product type `kind` comes before all others."""
    return meant.find_document(app, name, kind) or _not_open(app, name)


def find_to_close(app, name):
    return meant.find_to_close(app, name) or _not_open(app, name)


def _not_open(app, name):
    more = meant.not_called_so(app, name)
    raise CommandFailed(f"No open document is named '{name}'.", "document_not_open", **more)
