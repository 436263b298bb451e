"""Whose document is it: one that the program opened or made, and in which nobody has worked since?

Fusion marks such a document as changed from its first moment, and never says who changed it. So the very document is
noted with its content in the step that opens it, and compared before it closes. A name proves nothing, and what can't
be compared is work.

A command that brings up a document may take `opens`. Then its data holds openedId, the identity of what came up unless
somebody else opened one at the same time, and blankId, the same of an empty design that Fusion showed in its place:

    productType   of that document
    whose         "program": its own scratch. "caller": a copy of his file, which may go while it is unchanged. Without
                  it the document stays open
    file          from which it is opened. No drawing is opened while a document of that file has changes that it
                  lacks; verbs change libraries as files, and open them beside a copy in which somebody works
    replaces      true: the file was just written anew, and opens all the same (see commands/earlier_copies.py)
"""

import contextlib
import hashlib
import os
import xml.etree.ElementTree as ElementTree

import adsk.fusion

from . import arguments, designs, documents, eagle, front_tab, opened_documents
from .design_contents import DesignContents
from .design_documents import design_of
from .named_documents import told_apart
from .open_documents import file_state, full_path, is_older_than_file, note_file
from .replies import CommandFailed

AIRWIRE_LAYER = "19"
OPENING_SECONDS = 20  # Fusion may say that it is done before the document is there
OTHER_HALF = {documents.BOARD: documents.SCHEMATIC, documents.SCHEMATIC: documents.BOARD}

_digests = {}  # by document id, for as long as no change was found
_opened_contents = {}  # by document id, for those that were opened from a file
_versions = {}  # by document id: what the version in the cloud holds that is open
discarding = None  # the name under which Fusion may be told "Don't Save" at this moment; read by the server's threads


@contextlib.contextmanager
def opening(app, opens):
    """Notes what the block brings up, before anybody can have worked in it. Yields what to answer of it."""
    told = {}
    if not opens:
        yield told
        return
    kind, file = arguments.text(opens, "productType"), arguments.text(opens, "file", default=None)
    if file and kind not in documents.LIBRARIES and True not in (opens.get("replaces"), opens.get("beside")):
        refuse_to_hide_changes(app, kind, file)
    before, state = documents.open_tabs(app), file and file_state(file)

    def opened(of=kind):
        return [tab for tab in of_kind(app, of) if tab not in before]

    patience = 0
    try:
        yield told
        patience = OPENING_SECONDS
    finally:  # Fusion may refuse, and have opened it all the same
        documents.wait_until(opened, patience)
        if len(opened()) == 1:  # of two, one is the user's
            told["openedId"] = documents.identity(opened()[0])
            _note_opened(app, opened()[0], file, state, opens.get("whose"))
        elif not opened():
            blank = [tab for tab in opened(documents.MODEL) if not (tab.isSaved or tab.isModified)]
            told.update({"blankId": documents.identity(tab) for tab in blank[:1]})


def _note_opened(app, document, file, state, whose):
    if document.isSaved:
        return
    key = documents.identity(document)
    if file:
        note_file(document, file, state)
    with contextlib.suppress(Exception):  # what can't be read counts as work
        if whose:
            note(app, document, whose == "program")
        if file:
            _, _opened_contents[key] = _digests.get(key) or _digest(app, document)


def refuse_to_hide_changes(app, kind, file):
    """A second document of a file would stand beside the first one, without what was done there."""
    is_open = any(documents.opened_from(document) == full_path(file) for document in of_kind(app, kind))
    for document in of_kind(app, kind):
        is_its = _is_changed_copy(app, document, file)
        # What the user has opened may be of any file: Fusion doesn't tell.
        may_be_its = not (is_open or documents.opened_from(document)) and _is_changed_namesake(document, file)
        if is_its:
            documents.bring_forward(app, document)
            why = f"the open document '{document.name}' has changes that it lacks. It is in front."
            hint = "Go on with the open document, by its documentId. With beside true the file is opened all the same."
        elif may_be_its:
            why = f"the open document '{document.name}' has unsaved changes, and may be of this file or of another."
            hint = (
                "Ask the user, or look at both. Is it of this file, go on with it, by its documentId. Else post this "
                "again with beside true, and name each by its documentId from then on."
            )
        else:
            continue
        told = {"documentName": document.name, "documentId": documents.identity(document)}
        error = f"{file} was not opened: {why}"
        raise CommandFailed(error, "open_document_has_changes", hint, **told, candidates=[told_apart(app, document)])


def _is_changed_copy(app, document, file):
    """Also the design that was saved to the cloud: it is the later version of files that nobody has written since."""
    if documents.opened_from(document) != full_path(file):
        return False
    design = [one for one in design_of(app, document).values() if not is_older_than_file(one)]
    return has_own_changes(app, document) or any(was_saved_with_changes(app, one) for one in design)


def _is_changed_namesake(document, file):
    name = os.path.splitext(os.path.basename(file))[0]
    return document.name.casefold() == name.casefold() and not document.isSaved and document.isModified


def unchanged_copy(app, kind, file):
    """The open document that holds what the file holds now, because it was opened from there; or None."""
    for document in of_kind(app, kind):
        is_files = documents.opened_from(document) == full_path(file) and not document.isSaved
        if is_files and not is_older_than_file(document) and not differs_from_file(app, document):
            return document
    return None


def has_own_changes(app, document):
    """Whether it holds what neither its file in the cloud has nor, before it was saved there, that on the disk."""
    return holds_work(app, document) if document.isSaved else differs_from_file(app, document)


def was_saved_with_changes(app, document):
    """Whether its file in the cloud holds what that on the disk lacked when it was opened."""
    return document.isSaved and documents.opened_from(document) is not None and differs_from_file(app, document)


def differs_from_file(app, document):
    """Whether a document that the program opened from a file has changed since."""
    return _content(app, document) != _opened_contents.get(documents.identity(document))


def of_kind(app, kind):
    kinds = documents.LIBRARIES if kind in documents.LIBRARIES else (kind,)
    return [tab for tab in documents.open_tabs(app) if documents.product_type(tab) in kinds]


def note(app, document, is_scratch):
    _digests[documents.identity(document)] = _digest(app, document)
    if is_scratch:
        opened_documents.note_made(document)


def is_noted(document):
    """No change was found so far. What was saved to the cloud is somebody's, whoever began it."""
    return not document.isSaved and documents.identity(document) in _digests


def note_version(app, document):
    """Fusion marks a document as changed when somebody only checks it. What was saved is noted before that."""
    key = documents.identity(document)
    is_saved = documents.product_type(document) in eagle.FORMS and document.isSaved and not document.isModified
    if is_saved and _versions.get(key, [None])[0] != document.name:
        _versions[key] = (document.name,)  # the copy is made in a step like this
        with contextlib.suppress(Exception):  # what can't be read counts as work
            _versions[key] = _digest(app, document)


front_tab.call_before_work(note_version)


def holds_work(app, document):
    """Whether closing it unsaved would lose anything but what the program's own step put there. Compares now.

    A schematic and its board are one design: work in either keeps both.
    """
    return document.isModified and (_other_half_differs(app, document) or _differs(app, document))


def serves_work(app, document):
    """Whether another document of its electronics design holds work, which can't do without this one."""
    if documents.product_type(document) not in documents.ELECTRONICS:
        return False
    others = [designs.member(app, document, kind) for kind in documents.ELECTRONICS]
    return any(other and other != document and holds_work(app, other) for other in others)


@contextlib.contextmanager
def own_step(app, document):
    """What the block does to a document is the program's own, unless somebody has worked in it before."""
    was_untouched = not _differs(app, document)
    try:
        yield
    finally:
        _digests.pop(documents.identity(document), None)
        if was_untouched:
            with contextlib.suppress(Exception):
                note(app, document, is_scratch=False)


@contextlib.contextmanager
def showing_view(app, document, kind):
    """Around showing a view of the document's design: what Fusion makes or renews to show scratch is scratch."""
    existing = designs.member(app, document, kind)
    is_renewed = existing and kind == documents.MODEL and is_noted(existing)
    with own_step(app, existing) if is_renewed else contextlib.nullcontext():
        yield
    if not existing and (kind == documents.MODEL or is_noted(document)):  # a 3D board only shows the board
        with contextlib.suppress(Exception):
            note(app, designs.member(app, document, kind), opened_documents.is_made(document))


@contextlib.contextmanager
def being_discarded(app, document):
    """Around closing a document that holds no work. Should Fusion ask all the same, its prompt tells only a name."""
    global discarding
    work = [other for other in documents.open_tabs(app) if other != document and other.isModified]
    has_namesake = any(_names_in_prompts(other) & _names_in_prompts(document) for other in work)
    discarding = None if has_namesake else document.name
    try:
        yield
    finally:
        discarding = None


def _names_in_prompts(document):
    """With and without its version, in whatever letter case."""
    return {document.name.casefold(), documents.plain_name(document).casefold()}


def _other_half_differs(app, document):
    kind = documents.product_type(document)
    other = designs.member(app, document, OTHER_HALF[kind]) if kind in OTHER_HALF else None
    return bool(other) and designs.member(app, other, kind) == document and other.isModified and _differs(app, other)


def _differs(app, document):
    """A document that differs, or can't be read, is somebody's work from here on."""
    key = documents.identity(document)
    if document.isSaved and key in _versions:
        with contextlib.suppress(Exception):
            return _digest(app, document) != _versions[key]
    if not is_noted(document):
        return True
    with contextlib.suppress(Exception):
        if _digest(app, document) == _digests[key]:
            return False
    del _digests[key]
    return True


def _digest(app, document):
    """Whoever gives a document another name means to keep it."""
    return document.name.rstrip("*"), _content(app, document)


def _content(app, document):
    if documents.product_type(document) == documents.MODEL:
        design = adsk.fusion.Design.cast(document.products.item(0))
        return DesignContents(design).revision(), [product.productType for product in document.products]
    # Grid and shown layers are left out: looking at a document changes them.
    drawing = ElementTree.fromstring(eagle.source(app, document)).find("drawing")
    content = [_drawn(part) for part in drawing if part.tag in ("library", "schematic", "board")]
    if not content:
        raise CommandFailed(f"Fusion's copy of '{document.name}' holds no drawing.", "export_failed")
    return hashlib.sha256(repr(content).encode()).hexdigest()


def _drawn(element):
    children = [_drawn(child) for child in element if not _is_computed(child, element)]
    return element.tag, sorted(element.attrib.items()), (element.text or "").strip(), children


def _is_computed(element, parent):
    """Poured copper and airwires: Fusion makes them anew from what is drawn, whenever somebody checks or exports."""
    is_airwire = (parent.tag, element.tag, element.get("layer")) == ("signal", "wire", AIRWIRE_LAYER)
    return is_airwire or element.tag == "polygonfilldetails"
