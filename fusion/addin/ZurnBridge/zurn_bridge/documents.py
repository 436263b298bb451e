"""Open documents: what they are, finding one, and bringing one forward."""

import contextlib
import re
import uuid

import adsk

from . import clock
from .open_tabs import file_of, open_tabs, plain_name, product_type, switch_to_tab
from .replies import CommandFailed

SCHEMATIC = "SchematicProductType"
BOARD = "BoardProductType"
PROJECT = "EcadDesignProductType"
MODEL = "DesignProductType"
LIBRARIES = ("ElectronLibraryProductType", "ElectronicsLibraryProductType")
ELECTRONICS = (SCHEMATIC, BOARD, PROJECT)

_identities = []  # (document, id); Fusion's objects can be compared, but not hashed


def identity(document):
    """The same for as long as the document is open. Fusion's own ids won't do: a copy has its original's."""
    _identities[:] = [known for known in _identities if known[0].isValid]
    for known, known_id in _identities:
        if known == document:
            return known_id
    _identities.append((document, uuid.uuid4().hex))
    return _identities[-1][1]


def identified(app, document_id):
    for document in open_tabs(app):
        if identity(document) == document_id:
            return document
    raise CommandFailed("That document isn't open any more.", "document_not_open")


def row(document):
    changed = document.isModified
    return {
        "name": document.name,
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


def state(app):
    """What commands that open or show something answer."""
    document = app.activeDocument
    return {
        "activeDocument": document.name if document else None,
        "activeWorkspace": workspace(app),
        "productType": product_type(document),
    }


def named(app, name):
    """The open documents of that name.

    Callers write names as they saw them: with the "*" of unsaved changes, in other letter case, or without the version
    that Fusion puts behind a saved name. The strictest reading that finds anything counts.
    """
    wanted = name.strip().rstrip("*").strip()
    in_any_case = wanted.casefold()
    without_version = re.sub(r"\s+v\d+$", "", in_any_case)
    readings = (
        lambda document: document.name == wanted,
        lambda document: document.name.casefold() == in_any_case,
        lambda document: plain_name(document).casefold() == in_any_case,  # which may itself end in "v2"
        lambda document: plain_name(document).casefold() == without_version,
    )
    found = ([document for document in open_tabs(app) if fits(document)] for fits in readings)
    return next(filter(None, found), [])


def find(app, name, kind=None):
    """The open document of that name, the active one first. One of the product type `kind` comes before all others."""
    found = named(app, name)
    found = [document for document in found if product_type(document) == kind] or found
    if not found:
        names = [document.name for document in open_tabs(app)]
        raise CommandFailed(f"No open document is named '{name}'.", "document_not_open", openDocuments=names)
    return next((document for document in found if document == app.activeDocument), found[0])


def bring_forward(app, document):
    """What follows is done to the document in front, so it must be that one."""
    if not switch_to_tab(app, document, wait_until):
        raise CommandFailed(f"Fusion did not bring '{document.name}' forward.", "tab_not_shown")


@contextlib.contextmanager
def in_front(app, document):
    """`document` is in front for the length of the block; then the one that was there comes back."""
    before = app.activeDocument
    if document == before:
        yield
        return
    try:
        bring_forward(app, document)
        yield
    finally:
        if before:
            with contextlib.suppress(CommandFailed):  # what was done stays done
                bring_forward(app, before)


def wait_until(condition, seconds):
    """Lets Fusion work until the condition holds; False when it never did."""
    deadline = clock.now() + seconds
    while not condition():
        if clock.now() > deadline:
            return False
        adsk.doEvents()
        clock.sleep(0.2)
    return True
