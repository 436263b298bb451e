"""From which file on the disk a document was opened, and of which one in the cloud that is a copy.

Known is only what the program has done itself: it has opened the document from there, or written or saved it.
"""

import contextlib
import functools
import hashlib
import os

from .kept_in_fusion import kept_in_fusion
from .open_documents import LIBRARIES, cloud_id, file_of, identity, loosely, open_version, plain_name, product_type

_MOST_FILES = 200

_known = kept_in_fusion(
    "files_known",
    opened={},  # by document id: (path, its file_state() then)
    in_cloud={},  # by path: (id of the file in the cloud, the version that it holds); the latest last
)


def full_path(path):
    return os.path.normcase(os.path.abspath(path))


def stem_of(path):
    return os.path.splitext(os.path.basename(path))[0]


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


def note_source(document, path, state=None):
    """The document holds what that file holds, or held when that was its file_state()."""
    _known.opened[identity(document)] = full_path(path), state or file_state(path)


def opened_from(document):
    """The file of which it is a copy, since the program opened it from there; or None: Fusion doesn't tell.

    A design that was saved under another name since is one of its own. Libraries are published under any name.
    """
    path, _ = _known.opened.get(identity(document), (None, None))
    may_be_own = path and document.isSaved and product_type(document) not in LIBRARIES
    return None if may_be_own and loosely(stem_of(path)) != loosely(plain_name(document)) else path


def is_older_than_file(document):
    """Whether the file of which it is a copy has been changed since."""
    path = opened_from(document)
    return path is not None and file_state(path) not in (_known.opened[identity(document)][1], None)


def note_in_cloud(path, document, lacks=0):
    """The file there holds what the document's in the cloud does, but for the last version where it `lacks` that."""
    if file_id := cloud_id(document):
        _known.in_cloud.pop(full_path(path), None)
        _known.in_cloud[full_path(path)] = file_id, open_version(document) - lacks


def note_made(app, document):
    """Its file was made anew: what it lacks of the one in the cloud was left out on purpose."""
    if file := cloud_file(app, document):
        _known.in_cloud[opened_from(document)] = file.id, file.latestVersionNumber


def cloud_file(app, document):
    """Its file in the cloud, or else the one of which its file on the disk is a copy. None without either."""
    return file_of(document) if document.isSaved else _copied_file(app, opened_from(document))


def _copied_file(app, path):
    file_id, _ = _known.in_cloud.get(path, (None, None))
    with contextlib.suppress(RuntimeError):  # it may be gone
        return file_id and app.data.findFileById(file_id)


def newer_than_disk(app, document):
    """Of what was opened from the disk: the newest version in the cloud, where that came after the file; else None."""
    file = None if document.isSaved else newer_in_cloud(app, opened_from(document))
    return file and file.latestVersionNumber


def newer_in_cloud(app, path):
    """The file in the cloud of which the one there is a copy, where that has got a version since; else None."""
    file = _copied_file(app, path)
    return file if file and file.latestVersionNumber > _known.in_cloud[path][1] else None


def as_text():
    """For from_text() in another Fusion: today's export may be corrected tomorrow."""
    return repr(list(_known.in_cloud.items())[-_MOST_FILES:])


def from_text(files):
    _known.in_cloud = {**dict(files), **_known.in_cloud}
