"""Fusion's open documents, each by itself: what it is, where it comes from, and its identity.

What else is asked about them has a file of its own:

    design_documents.py     which of them make up one design
    meant.py                which one a caller means, with a name and without one
    verb_steps.py           which one the earlier steps of the same verb went to
    front_tab.py            how one comes to the front, and the user's back
    opened_by_verbs.py      whether a verb has opened it, or a person
    files_on_disk.py        from which file on the disk it was opened

The modules that are sent to Fusion bring these along; the add-in alone has

    unsaved_work.py         whether closing it would lose somebody's work
    safe_opening.py         what a command has brought up, and from which file
    closing.py              how one closes
    unsaved_copies.py       the copy that stays of unsaved work
"""

import contextlib
import re
import time
import uuid

from .kept_in_fusion import kept_in_fusion
from .refusals import Refused

SCHEMATIC = "SchematicProductType"
BOARD = "BoardProductType"
PROJECT = "EcadDesignProductType"
MODEL = "DesignProductType"
LIBRARIES = ("ElectronLibraryProductType", "ElectronicsLibraryProductType")
ELECTRONICS = (SCHEMATIC, BOARD, PROJECT)
KINDS = {
    SCHEMATIC: "schematic",
    BOARD: "board",
    PROJECT: "project",
    MODEL: "model",
    **dict.fromkeys(LIBRARIES, "library"),
}
COVERED = "{} was no longer the newest: version {} had come after it, and what was saved lacks what that changed."

_known = kept_in_fusion(
    "open_documents",
    identities=[],  # (document, id); Fusion's objects can be compared, but not hashed
    names={},  # by id: that of the file from which the program has opened it
)


def open_tabs(app):
    """The documents that the user sees. Fusion also lists those that it holds open invisibly, for others' sake."""
    return [document for document in app.documents if document.isVisible]


def product_type(document):
    """Of the document's first product; "" when it has none, as while Fusion still opens it."""
    try:
        return document.products.item(0).productType
    except Exception:
        return ""


def kind_of(document):
    """"project", "schematic", "board", "model", "library", or "other"."""
    return KINDS.get(product_type(document), "other")


def identity(document):
    """The same for as long as the document is open, and higher than those of the documents that came up before.

    Fusion's own ids won't do: a copy has its original's.
    """
    _known.identities[:] = [known for known in _known.identities if known[0].isValid]
    for known, known_id in _known.identities:
        if known == document:
            return known_id
    _known.identities.append((document, f"{time.time_ns():016x}{uuid.uuid4().hex[:16]}"))
    return _known.identities[-1][1]


def opened_at(document):
    """In nanoseconds, as far as documents can be told apart by it."""
    return int(identity(document)[:16], 16)


def identified(app, document_id):
    """The open document with that identity, or None."""
    return next((document for document in open_tabs(app) if identity(document) == document_id), None)


# Where it comes from


def file_of(document):
    """The document's file in the cloud, or None when it was never saved there."""
    return document.dataFile if document.isSaved else None


def cloud_id(document):
    """Its file's id in the cloud. None while that is on its way up: Fusion has none, or tells where its copy lies."""
    with contextlib.suppress(RuntimeError):
        file = file_of(document)
        return file.id if file and "dm.lineage:" in file.id else None


def note_name(document, name):
    """Fusion has "_" for a file's blanks, and calls what it imports "Untitled"."""
    _known.names[identity(document)] = name


def plain_name(document):
    """What a document is called, wherever somebody names one: as its file, in the cloud or else on the disk.

    Fusion's own name for it is the title of its tab. That ends in the file's version, another one after each save, and
    so may be the name of another design.
    """
    file = file_of(document)
    return file.name if file else _known.names.get(identity(document)) or document.name.rstrip("*")


def loosely(name):
    """The same for names that differ in letter case, or have "_" for a blank, as Fusion opens files with blanks.

    They count where no document is called exactly as asked.
    """
    return name.casefold().replace(" ", "_")


def newer_version(document):
    """The newest version of its file in the cloud, where that came after the one that is open; else None."""
    file = file_of(document)
    return file.latestVersionNumber if file and file.latestVersionNumber > open_version(document) else None


def open_version(document):
    """The version of its file that is open."""
    file = file_of(document)
    shown = re.search(r" v(\d+)$", document.name)  # Fusion may tell the file's version late after a save
    return max(file.versionNumber, int(shown[1]) if shown else 0)


def covered_by_saving(document):
    """For whoever saves it: that this covers a newer version of its file; else None."""
    version = newer_version(document)
    return version and COVERED.format(plain_name(document), version)


def kept_from_covering(document):
    """For whoever saves another half of its design: that this changed one stays unsaved, beside a newer version."""
    return (
        f"The {kind_of(document)} '{plain_name(document)}' was not saved with it: version {newer_version(document)} of "
        f"its file is newer. fusion_save_to_cloud with its documentId {identity(document)} asks whether to cover that."
    )


def refuse_to_cover_newer(document):
    """What another document, or a colleague, has saved to its file since would no longer be what people open."""
    if version := newer_version(document):
        raise Refused(
            "newer_version",
            f"'{plain_name(document)}' was not saved: its file has a newer version, {version}, which that would cover.",
            documentId=identity(document),
            nextVersionOf=cloud_id(document),
            _hint="To give its changes up, close it with save false by this documentId; a copy stays. "
            "fusion_save_to_cloud with it and this nextVersionOf makes this the newest version all the same.",
        )
