"""Documents that the program opened from a file, and whether anybody has changed them since.

Fusion marks such a document as changed from its first moment, and never says who changed it. So its content is noted
when it opens and compared before it closes: what is still as it was opened can go without loss.
"""

import hashlib
import xml.etree.ElementTree as ElementTree

from . import eagle
from .replies import CommandFailed

_noted = []  # (document, digest); Fusion's objects can be compared, but not hashed


def _digest(app, document):
    """Of what is drawn. Grid and shown layers are left out: looking at a document changes them."""
    drawing = ElementTree.fromstring(eagle.source(app, document)).find("drawing")
    content = [part for part in drawing if part.tag in ("library", "schematic", "board")]
    if not content:
        raise CommandFailed(f"Fusion's copy of '{document.name}' holds no drawing.", "export_failed")
    return hashlib.sha256(b"".join(map(ElementTree.tostring, content))).digest()


def note(app, document):
    digest = _digest(app, document)
    _forget(document)
    _noted.append((document, digest))


def _forget(document):
    _noted[:] = [(noted, digest) for noted, digest in _noted if noted.isValid and noted != document]


def _noted_digest(document):
    return next((digest for noted, digest in _noted if noted.isValid and noted == document), None)


def is_noted(document):
    """No change was found so far. What was saved to the cloud is no copy of a file any more."""
    return not document.isSaved and _noted_digest(document) is not None


def is_untouched(app, document):
    """Compares now. A document that differs, or can't be read, is somebody's work from here on."""
    if not is_noted(document):
        return False
    try:
        if _digest(app, document) == _noted_digest(document):
            return True
    except Exception:
        pass
    _forget(document)
    return False
