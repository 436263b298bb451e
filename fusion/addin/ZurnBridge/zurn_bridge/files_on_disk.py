"""With which file on the disk an open drawing or library is one, and with which one in the cloud that file is.

Designs are exported, corrected as texts and opened again, perhaps tomorrow. A tool writes over the file that it was
given, or elsewhere, under any name. So of each text that the program has written or saved, its parts are kept: what was
made of it has most of them as they were.
"""

import ast
import contextlib
import functools
import hashlib
import os
import types
import xml.etree.ElementTree as ElementTree
import zlib

from .kept_in_fusion import kept_in_fusion
from .open_documents import LIBRARIES, file_of, identity, loosely, open_version, plain_name, product_type

_MOST_FILES = 200
_DAY = 24 * 3600  # A tool's file may come in an archive that tells another time zone's hour.

_known = kept_in_fusion(
    "files_on_disk",
    opened={},  # by document id: the file from which the program opened it, as note_source() has it
    texts={},  # by path, as _note() has them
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


def _written_at(path):
    try:
        return os.stat(path).st_mtime
    except OSError:
        return 0


@functools.lru_cache(maxsize=100)
def _hash_of(path, *_written):
    """Every listing of the documents asks, so a file is read once after each writing."""
    with open(path, "rb") as file:
        return hashlib.sha256(file.read()).hexdigest()


# What an open document is one with


def note_source(document, path, state=None):
    """The document holds what that file holds, or held when that was its file_state()."""
    path = full_path(path)
    source = source_of(path)
    _known.opened[identity(document)] = types.SimpleNamespace(
        path=path, state=state or file_state(path), rejected=None, source=source, text=_known.texts.get(source)
    )


def opened_from(document):
    """The file of which it is a copy, since the program opened it from there; or None: Fusion doesn't tell.

    A design that was saved under another name since is one of its own. Libraries are published under any name.
    """
    known = _known.opened.get(identity(document))
    path = known and known.path
    may_be_own = path and document.isSaved and product_type(document) not in LIBRARIES
    return None if may_be_own and stem_of(path) != loosely(plain_name(document)) else path


def holds_file(document, path):
    """Whether it is a copy of that file, which nobody has changed since."""
    return opened_from(document) == path and file_state(path) == _known.opened[identity(document)].state


def is_older_than_file(document):
    """Whether the file of which it is a copy has been changed since, and not for nothing."""
    path, known = opened_from(document), _known.opened.get(identity(document))
    return path is not None and file_state(path) not in (known.state, known.rejected, None)


def note_rejected(document):
    """What its file holds is no good."""
    path = opened_from(document)
    for known in _known.opened.values():
        if known.path == path:
            known.rejected = file_state(path)


def note_written(document, path):
    """It was written there. Under another name that is a design of its own; Fusion calls an import "Untitled"."""
    if stem_of(path) in (loosely(plain_name(document)), stem_of(opened_from(document) or "")):
        note_copy(path, document)
        if document.isSaved:
            note_cloud_file(path, document)
        _known.texts[full_path(path)].__dict__.update(document=identity(document), is_export=True)


def was_written_to(document, path):
    """What was saved as another design since isn't the one that was written there."""
    known, file_id = _known.texts.get(path), None
    with contextlib.suppress(RuntimeError):  # a new file has no id until it is uploaded
        file_id = document.isSaved and file_of(document).id
    is_another = known and known.id and file_id and known.id != file_id
    return bool(known) and known.document == identity(document) and not is_another


# Of which text a file was made


def source_of(path, next_of=None):
    """The path of the text of which that file was made, or None.

    An export is corrected where it lies. What a tool has written elsewhere is from the text of its name that it is most
    like. Who makes it the next version of a file in the cloud, `next_of`, means one of that, whatever it is called.
    """
    parts, own = _parts(path, file_state(path)), _known.texts.get(path)
    if own and own.is_export and next_of is None:
        return path

    def may_be(one):
        if one != path and _written_at(path) < _known.texts[one].since - _DAY:
            return False  # last year's file isn't made of today's export
        if next_of:
            return _known.texts[one].id == next_of.id
        return one == path or os.path.basename(one) == os.path.basename(path)

    def likeness(one):
        is_beside = path.startswith(os.path.join(os.path.dirname(one), ""))
        return len(parts & _known.texts[one].parts), one == path, is_beside

    nearest = max(filter(may_be, reversed(_known.texts)), key=likeness, default=None)
    return nearest if nearest and (nearest == path or 2 * likeness(nearest)[0] >= len(parts) > 0) else None


def written_elsewhere(document):
    """The text of which a tool has made its file in another place; None for a file that was itself that text."""
    path = opened_from(document)
    source = path and _known.opened[identity(document)].source
    return None if source == path else source


@functools.lru_cache(maxsize=100)
def _parts(path, _state):
    """A number for where each stands, and one for what it is."""
    if not path.endswith((".brd", ".sch")):
        return frozenset()
    with contextlib.suppress(OSError, ElementTree.ParseError):
        drawing = ElementTree.parse(path)
        parts = [one for tag in ("part", "element", "instance") for one in drawing.iter(tag)]
        named = [(one.get("name", one.get("part")), one) for one in parts]
        said = [(name, one.get("x"), one.get("y")) for name, one in named]
        said += [(name, one.get("value")) for name, one in named]
        return frozenset(zlib.crc32(repr(one).encode()) for one in said)
    return frozenset()


def stem_of(path):
    return loosely(os.path.splitext(os.path.basename(path))[0])


# What a file is one with in the cloud


def note_cloud_file(path, document, is_behind=False):
    """That file and the document's in the cloud are one, but for the last version if `is_behind`."""
    with contextlib.suppress(RuntimeError):  # a new file has no id until it is uploaded
        if file := file_of(document):
            _note(path, id=file.id, version=open_version(document), is_behind=is_behind, state=file_state(path))


def note_copy(path, document):
    """A copy of it lies there, which is from the same file in the cloud. It isn't known to hold what that holds."""
    known = _held_before(document)
    _note(path, **{key: getattr(known, key, None) for key in ("id", "version", "is_behind")})
    note_cloud_file(path, document)
    _known.texts[full_path(path)].state = None


def _note(path, **known):
    """Of a text: its file in the cloud and that one's version, and its state."""
    path = full_path(path)
    before = _known.texts.pop(path, None)  # the latest last
    of_path = {"document": getattr(before, "document", None), "is_export": getattr(before, "is_export", False)}
    of_path["since"] = getattr(before, "since", _written_at(path))
    parts = _parts(path, file_state(path))
    _known.texts[path] = types.SimpleNamespace(**{"state": None, **of_path, **known, "parts": parts})


def texts_before_saving(document):
    """The files to which it was written before its newest version."""
    written = [(path, known.version) for path, known in _known.texts.items() if was_written_to(document, path)]
    return [path for path, version in written if version is not None and version < open_version(document)]


def note_in_version(document, path):
    """Its newest version holds what was written there, and no more."""
    _known.texts[path].__dict__.update(version=open_version(document), is_behind=False)


def note_made_anew(path):
    """Whoever makes a file anew leaves out on purpose what was done in Fusion to the one before."""
    if path in _known.texts:
        _known.texts[path].is_behind = False


def cloud_file(app, document):
    """Its file in the cloud, or else the one with which its file on the disk was one. None without either."""
    if document.isSaved:
        return file_of(document)
    known = _held_before(document)
    with contextlib.suppress(RuntimeError):  # it may be gone
        return known and known.id and app.data.findFileById(known.id)


def _held_before(document, next_of=None):
    """What is known of the text of which its file on the disk was made."""
    path = opened_from(document)
    known = path and _known.opened[identity(document)].text
    if path and next_of and not (known and known.id == next_of.id):
        known = _known.texts.get(source_of(path, next_of))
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
    is_newer = known and known.id and file.latestVersionNumber > known.version - known.is_behind
    return file.latestVersionNumber if is_newer else None


def as_text():
    """What is known of the latest texts, for from_text() in another Fusion."""
    latest = list(_known.texts.items())[-_MOST_FILES:]
    return repr([(path, {**vars(known), "document": None, "parts": _as_words(known.parts)}) for path, known in latest])


@functools.lru_cache(maxsize=_MOST_FILES)
def _as_words(parts):
    """Every step asks for the text."""
    return " ".join(map(str, sorted(parts)))


def from_text(text):
    # An earlier program didn't note since when it had written them.
    before = {path: types.SimpleNamespace(**{"since": 0, **known}) for path, known in ast.literal_eval(text)}
    for known in before.values():
        known.parts = frozenset(map(int, known.parts.split()))
    _known.texts = {**before, **_known.texts}
