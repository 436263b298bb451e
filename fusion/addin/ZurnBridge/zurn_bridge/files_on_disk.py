"""With which file on the disk an open drawing or library is one, and with which one in the cloud that file is.

Designs are exported, corrected as texts and opened again, perhaps tomorrow. A correction belongs to what its file held
before: to the document that was opened from there or written there last, and to that one's file in the cloud.
"""

import ast
import contextlib
import functools
import hashlib
import os
import types
import xml.etree.ElementTree as ElementTree

from .kept_in_fusion import kept_in_fusion
from .open_documents import LIBRARIES, file_of, identity, loosely, open_version, plain_name, product_type

_MOST_FILES = 200

_known = kept_in_fusion(
    "files_on_disk",
    sources={},  # by document id: (path, state) of the file from which the program opened it
    written={},  # by path: id of the document that was last written there
    in_cloud={},  # by path: the file in the cloud that held the same, as note_cloud_file() has it
)


def full_path(path):
    return os.path.normcase(os.path.abspath(path))


def file_state(path):
    """Another one when the file holds something else; None for one that is gone."""
    try:
        found = os.stat(path)
        return _hash_of(path, found.st_mtime_ns, found.st_size)
    except OSError:
        return None


@functools.lru_cache(maxsize=100)
def _hash_of(path, *_written):
    """Every listing of the documents asks, so a file is read once after each writing."""
    with open(path, "rb") as file:
        return hashlib.sha256(file.read()).hexdigest()


# What an open document is one with


def note_source(document, path, state=None):
    """The document holds what that file holds, or held when that was its file_state()."""
    _known.sources[identity(document)] = full_path(path), state or file_state(path)


def opened_from(document):
    """The file of which it is a copy, since the program opened it from there; or None: Fusion doesn't tell.

    A design that was saved under another name since is one of its own. Libraries are published under any name.
    """
    path, _ = _known.sources.get(identity(document), (None, None))
    may_be_own = path and document.isSaved and product_type(document) not in LIBRARIES
    return None if may_be_own and stem_of(path) != loosely(plain_name(document)) else path


def is_older_than_file(document):
    """Whether the file of which it is a copy has been changed since."""
    path = opened_from(document)
    return path is not None and file_state(path) not in (_known.sources[identity(document)][1], None)


def note_written(document, path):
    """It was written there. Under another name that is a design of its own; Fusion calls an import "Untitled"."""
    if stem_of(path) in (loosely(plain_name(document)), stem_of(opened_from(document) or "")):
        _known.written[full_path(path)] = identity(document)
        if document.isSaved:
            note_cloud_file(path, document)
        else:  # the next correction of the same
            note_copy(path, document)


def was_written_to(document, path):
    """What was saved as another design since isn't the one that was written there."""
    known, file_id = _known.in_cloud.get(path), None
    with contextlib.suppress(RuntimeError):  # a new file has no id until it is uploaded
        file_id = document.isSaved and file_of(document).id
    is_another = known and file_id and known.id != file_id
    return _known.written.get(path) == identity(document) and not is_another


def likely_export(document, next_of=None):
    """Of a drawing that a tool may have written elsewhere: the file from which it took the text, or None.

    That is the nearest one of its name, written before it, which has most of its parts as they are there. Who makes it
    the next version of a file in the cloud, `next_of`, means one that was from there, whatever it is called.
    """
    path, known = opened_from(document), {**_known.in_cloud, **_known.written}
    if not path or path in known and not next_of:
        return None

    def may_be_source(one):
        is_meant = os.path.basename(one) == os.path.basename(path)
        if next_of:
            is_meant = one in _known.in_cloud and _known.in_cloud[one].id == next_of.id
        return is_meant and one != path and _is_older(one, path)

    def likeness(one):
        is_beside = path.startswith(os.path.dirname(one))
        return len(_parts(path, file_state(path)) & _parts(one, file_state(one))), is_beside

    nearest = max(filter(may_be_source, reversed(known)), key=likeness, default=None)
    return nearest if nearest and 2 * likeness(nearest)[0] > len(_parts(path, file_state(path))) else None


def is_one_with(document, path):
    """Whether it was last written there, or its file in the cloud held the same."""
    known, file = _known.in_cloud.get(path), file_of(document)
    return was_written_to(document, path) or bool(known and file and known.id == file.id)


@functools.lru_cache(maxsize=100)
def _parts(path, _state):
    """Where each stands, and what it is."""
    with contextlib.suppress(OSError, ElementTree.ParseError):
        parts = [one for tag in ("part", "element", "instance") for one in ElementTree.parse(path).iter(tag)]
        said = [(one.get("name", one.get("part")), one) for one in parts]
        return {(name, one.get("x"), one.get("y")) for name, one in said} | {(name, one.get("value")) for name, one in said}
    return set()


def _is_older(one, other):
    with contextlib.suppress(OSError):
        return os.path.getmtime(one) <= os.path.getmtime(other)
    return False


def stem_of(path):
    return loosely(os.path.splitext(os.path.basename(path))[0])


# What a file is one with in the cloud


def note_cloud_file(path, document, is_behind=False):
    """That file and the document's in the cloud are one, but for the last version if `is_behind`."""
    with contextlib.suppress(RuntimeError):  # a new file has no id until it is uploaded
        if file := file_of(document):
            _known.in_cloud[full_path(path)] = types.SimpleNamespace(
                id=file.id, version=open_version(document), is_behind=is_behind, state=file_state(path)
            )


def note_copy(path, document):
    """A copy of it lies there, which is from the same file in the cloud. It isn't known to hold what that holds."""
    note_cloud_file(path, document)
    if not document.isSaved and (known := _held_before(document)):
        _known.in_cloud[full_path(path)] = types.SimpleNamespace(**vars(known))
    if known := _known.in_cloud.get(full_path(path)):
        known.state = None


def note_made_anew(path):
    """Whoever makes a file anew leaves out on purpose what was done in Fusion to the one before."""
    if path in _known.in_cloud:
        _known.in_cloud[path].is_behind = False


def cloud_file(app, document):
    """Its file in the cloud, or else the one with which its file on the disk was one. None without either."""
    if document.isSaved:
        return file_of(document)
    known = _held_before(document)
    with contextlib.suppress(RuntimeError):  # it may be gone
        return known and app.data.findFileById(known.id)


def _held_before(document, next_of=None):
    """What is known of its file on the disk, or of that from which a tool has taken its text."""
    known = _known.in_cloud.get(opened_from(document))
    if not known or next_of and known.id != next_of.id:
        known = _known.in_cloud.get(likely_export(document, next_of))
    return known


def corrects_cloud_file(app, document):
    """Whether its file on the disk was changed since it was one with that in the cloud."""
    if document.isSaved or product_type(document) in LIBRARIES or not cloud_file(app, document):
        return False
    return _held_before(document).state != file_state(opened_from(document))


def newer_than_disk(app, document, next_of=None):
    """Of what was opened from the disk: the newest version in the cloud, where that came after the file; else None.

    `next_of` is the file of which it shall be the next version, if that isn't plain from its own.
    """
    file = None if document.isSaved else next_of or cloud_file(app, document)
    known = file and _held_before(document, next_of)
    return file.latestVersionNumber if known and file.latestVersionNumber > known.version - known.is_behind else None


def as_text():
    """What is known of the cloud, the latest files, for from_text() in another Fusion."""
    return repr([(path, vars(known)) for path, known in _known.in_cloud.items()][-_MOST_FILES:])


def from_text(text):
    before = {path: types.SimpleNamespace(**known) for path, known in ast.literal_eval(text)}
    _known.in_cloud = {**before, **_known.in_cloud}
