"""Does an open document hold somebody's work, which closing it would lose?

Fusion marks a document as changed from its first moment, and never says who changed it. So what the program opens or
makes is noted with its content in that very step, and what is saved before a step works in it. Whoever closes one has
it compared. A name proves nothing, and what can't be compared is work.

    holds_work  closing it would lose something
    is_changed  and that is in this very document
"""

import contextlib
import hashlib
import xml.etree.ElementTree as ElementTree

import adsk.fusion

from . import design_views, front_tab, opened_by_verbs
from .design_contents import DesignContents
from .eagle_copy import FORMS, eagle_copy
from .files_on_disk import full_path, is_older_than_file, opened_from
from .open_documents import BOARD, MODEL, PROJECT, SCHEMATIC, identity, plain_name, product_type
from .replies import CommandFailed

AIRWIRE_LAYER = "19"
OTHER_HALF = {BOARD: SCHEMATIC, SCHEMATIC: BOARD}

# By document id. A digest is (name, content).
_digests = {}  # of what the program has opened or made, for as long as no change was found
_written = set()  # ids of what was changed, and then written to its own file on the disk
_exported = {}  # by path: (id, digest) of what the program has written there last
_versions = {}  # digests of the versions in the cloud that are open


def holds_work(app, document):
    """Whether closing it unsaved would lose anything but what the program's own step put there. Compares now.

    A schematic and its board are one design: work in either keeps both.
    """
    other = design_views.member(app, document, OTHER_HALF.get(product_type(document)))
    return document.isModified and (other is not None and is_changed(app, other) or is_changed(app, document))


def is_changed(app, document):
    """The same for this document alone, whatever its other half holds."""
    return document.isModified and _differs(app, document)


def serves_work(app, document):
    """Whether another document of its electronics design holds work, which can't do without this one."""
    return any(holds_work(app, other) for other in design_views.rest_of_circuit(app, document))


def note_exported(app, document, path):
    """That file holds it as it is now, until a tool corrects it there."""
    with contextlib.suppress(Exception):
        _exported[full_path(path)] = identity(document), _digest(app, document)


def is_made_of(app, correction, document):
    """Whether that was opened from the file to which this one was written, with all that it holds now."""
    with contextlib.suppress(Exception):
        return _exported.get(opened_from(correction)) == (identity(document), _digest(app, document))
    return False


def is_as_opened(document):
    """No change was found so far. What was saved to the cloud is somebody's, whoever began it."""
    return not document.isSaved and identity(document) in _digests


# Noting what isn't somebody's


def note_as_opened(app, document, is_scratch):
    """What it holds now is nobody's work."""
    _digests[identity(document)] = _digest(app, document)
    if is_scratch:
        opened_by_verbs.note_made(document)


def note_written(app, document):
    """What it holds now is in its file, and is work again once somebody writes that anew."""
    if _differs(app, document):
        _written.add(identity(document))
    note_as_opened(app, document, is_scratch=False)


def note_version(app, document):
    """Fusion marks a document as changed when somebody only checks it. What was saved is noted before that."""
    key = identity(document)
    is_saved = product_type(document) in FORMS and document.isSaved and not document.isModified
    if is_saved and (key not in _versions or _versions[key][0] != document.name):
        _versions[key] = document.name, None  # first, since reading the document calls this function again
        with contextlib.suppress(Exception):  # what can't be read counts as work
            _versions[key] = _digest(app, document)


front_tab.call_before_work(note_version)


@contextlib.contextmanager
def own_step(app, document):
    """What the block does to a document is the program's own, unless somebody has worked in it before."""
    was_untouched = not _differs(app, document)
    try:
        yield
    finally:
        _digests.pop(identity(document), None)
        if was_untouched:
            with contextlib.suppress(Exception):
                note_as_opened(app, document, is_scratch=False)


@contextlib.contextmanager
def showing_view(app, document, kind):
    """Around showing a view of the document's design: what Fusion makes or renews to show scratch is scratch."""
    existing = design_views.member(app, document, kind)
    is_renewed = existing and kind == MODEL and is_as_opened(existing)
    with own_step(app, existing) if is_renewed else contextlib.nullcontext():
        yield
    if not existing and (kind == MODEL or is_as_opened(document)):  # a 3D board only shows the board
        with contextlib.suppress(Exception):
            note_as_opened(app, design_views.member(app, document, kind), opened_by_verbs.is_made(document))


# Comparing


def _differs(app, document):
    """A document that differs, or can't be read, is somebody's work from here on."""
    key = identity(document)
    if document.isSaved and key in _versions:
        with contextlib.suppress(Exception):
            return _digest(app, document) != _versions[key]
    if not is_as_opened(document):
        return True
    with contextlib.suppress(Exception):
        if _digest(app, document) == _digests[key]:
            return key in _written and is_older_than_file(document)
    del _digests[key]
    return True


def _digest(app, document):
    """Whoever gives a document another name means to keep it."""
    return document.name.rstrip("*"), _content(app, document)


def _content(app, document):
    if product_type(document) == PROJECT:
        return None  # all that it holds is in its drawings
    if product_type(document) == MODEL:
        design = adsk.fusion.Design.cast(document.products.item(0))
        return DesignContents(design).revision(), [product.productType for product in document.products]
    content = _drawing_digest(eagle_copy(app, document))
    if not content:
        raise CommandFailed(f"Fusion's copy of '{plain_name(document)}' holds no drawing.", "export_failed")
    return content


def _drawing_digest(source):
    """None without a drawing. Grid and shown layers are left out: looking at a document changes them."""
    drawing = ElementTree.fromstring(source).find("drawing")
    content = [_drawn(part) for part in drawing if part.tag in ("library", "schematic", "board")]
    return hashlib.sha256(repr(content).encode()).hexdigest() if content else None


def _drawn(element):
    children = [_drawn(child) for child in element if not _is_computed(child, element)]
    return element.tag, sorted(element.attrib.items()), (element.text or "").strip(), children


def _is_computed(element, parent):
    """Poured copper and airwires: Fusion makes them anew from what is drawn, whenever somebody checks or exports."""
    is_airwire = (parent.tag, element.tag, element.get("layer")) == ("signal", "wire", AIRWIRE_LAYER)
    return is_airwire or element.tag == "polygonfilldetails"
