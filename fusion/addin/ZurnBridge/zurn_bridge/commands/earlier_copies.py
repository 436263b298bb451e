"""What is made again takes the place of what it was.

    replace_earlier  documentId of a drawing that was opened from `file`, which the program had written anew ->
                     documentId, earlierCopies [{documentId, name}], warnings: of corrections that only the cloud has

One that came up later than its command is answered as openedId, too. It is refused with another_document unless it has
the file's parts: a person may have opened a namesake meanwhile.

What the caller had opened from that file before is closed, and its other half belongs to the new one. Has it changes
that are nowhere else, then it stays, is listed, and gets a name of its own as far as Fusion allows that: the old one
means the new document from now on. A design of the cloud may also stay behind its correction until that is saved; it
has name and other half again when the correction is thrown away.
"""

import contextlib
import xml.etree.ElementTree as ElementTree
from pathlib import Path

from .. import arguments, closing, documents, opened_by_verbs, unsaved_work
from ..callers_work import is_others
from ..design_documents import design_of, is_view, join, place_of
from ..eagle_copy import eagle_copy
from ..files_on_disk import (
    cloud_file,
    full_path,
    newer_than_disk,
    note_made_anew,
    note_source,
    opened_from,
    source_of,
    was_written_to,
)
from ..front_tab import bring_forward
from ..open_documents import (
    BOARD,
    PROJECT,
    file_of,
    identity,
    is_put_aside,
    loosely,
    made_of,
    newer_version,
    open_tabs,
    plain_name,
    product_type,
    put_behind,
    stands_behind,
)
from ..replies import CommandFailed, success

SAVED_BEFORE = (
    "'{}', which was opened from its file before, was saved to the cloud with changes that the new one lacks. It has "
    'closed; fusion_open_by_urn {{"fileId": "{}"}} opens it.'
)


def replace_earlier(app, args):
    document = documents.identified(app, arguments.text(args, "documentId"))
    file = arguments.text(args, "file")
    document_id = identity(document)
    came_late = not opened_from(document)
    if came_late and parts(eagle_copy(app, document)) != parts(Path(file).read_bytes()):
        raise CommandFailed(f"'{plain_name(document)}' came up, which has other parts than {file}.", "another_document")
    note_made_anew(full_path(file))
    staying, warnings = replace(app, document, full_path(file))
    told = {"documentId": document_id, "earlierCopies": staying, "warnings": warnings}
    return success({**told, "openedId": document_id} if came_late else told)


def replace_by_import(app, design, files):
    """For a design that Fusion has just made of these `files`, {product type: path} -> earlierCopies, warnings."""
    front = app.activeDocument
    halves = [(design[kind], path) for kind, path in files.items() if kind in design]
    for document, path in halves:
        note_source(document, path)
    with contextlib.suppress(Exception):  # what can't be read counts as work
        for document in design.values():
            unsaved_work.note_as_opened(app, document, is_scratch=False)
        for document, path in halves:
            unsaved_work.note_file_content(app, document, path)
    found = [replace(app, document, full_path(path)) for document, path in halves]
    if front.isValid:
        bring_forward(app, front)
    return [copy for staying, _ in found for copy in staying], [text for _, warnings in found for text in warnings]


def parts(source):
    drawing = ElementTree.fromstring(source)
    return {(one.get("name").upper(), one.get("value", "")) for tag in ("part", "element") for one in drawing.iter(tag)}


def replace(app, document, path):
    """Closes or renames what verbs had on the disk at `path` before `document` -> earlierCopies, warnings."""
    staying, warnings, drawings = [], [], documents.of_kind(app, product_type(document))
    for drawing in drawings:
        unsaved_work.note_saved_texts(app, drawing)
    is_latest, source = not newer_than_disk(app, document), source_of(path) or path

    def is_earlier(one):  # a person's stays open beside what is made of its file
        text = path if one.isSaved else source  # a copy of what is saved may become a design of its own
        was_written = is_latest and was_written_to(one, text) and opened_by_verbs.is_opened(one)
        is_made = was_written or opened_from(one) == path
        return one != document and is_made and not is_put_aside(one) and not is_others([one])

    for earlier in filter(is_earlier, drawings):
        was_changed = opened_from(earlier) == path and unsaved_work.differs_from_file(app, earlier, source)
        saved = file_of(earlier) if was_changed else None
        has_more = unsaved_work.has_own_changes(app, earlier, source)
        if not has_more and gives_way(app, earlier, document):
            warnings += [SAVED_BEFORE.format(saved.name, saved.id)] if saved else []
            continue
        if loosely(plain_name(earlier)) == loosely(Path(path).stem):
            rename(app, list(design_of(app, earlier).values()), document)
        staying.append(earlier)
    staying += [one for one in versions_with_more(app, document, path, is_latest) if one not in staying]
    bring_forward(app, document)
    return [{"documentId": identity(one), "name": plain_name(one)} for one in staying], warnings


def versions_with_more(app, document, path, is_latest):
    """Open versions of the cloud file that it corrects, with changes that it lacks. Those without any give way."""
    if not (file := cloud_file(app, document)):
        return []
    place = file.parentFolder.id, file.name
    if is_latest:
        return [one for one in replace_versions(app, [document], place) if unsaved_work.has_own_changes(app, one, path)]
    others = [one for one in documents.of_kind(app, product_type(document)) if one.isSaved and one != document]
    return [one for one in others if place_of(one) == place]


def replace_versions(app, design, place):
    """The same for the versions before those that were just saved at a place -> those that are still open.

    They stay as they are unless verbs have opened all of their design, for the caller alone.
    """
    front, staying = app.activeDocument, []
    for document in design:
        if newer_version(document):  # a half that wasn't saved: what is open of its file may be the newest
            continue
        for earlier in documents.of_kind(app, product_type(document)):
            if not earlier.isValid:  # it has closed with one that had stood before it
                continue
            if earlier in design or not (made_of(earlier) == document or place_of(earlier) == place):
                continue
            if is_put_aside(earlier) and not document.isSaved:  # until then
                continue
            whole = list(design_of(app, earlier).values())
            is_callers = all(opened_by_verbs.is_opened(one) or is_view(one) for one in whole) and not is_others(whole)
            has_more = unsaved_work.is_changed(app, earlier) and not unsaved_work.is_written(app, earlier)
            if has_more or not (is_callers and gives_way(app, earlier, document)):
                staying.append(earlier)
    if not front.isValid:
        bring_forward(app, design[0])
    return staying


def gives_way(app, earlier, document):
    """Its place, and the rest of its design, belong to `document` from now on. False where that has its own rest.

    It closes, unless that would take unsaved work along, or it may be needed again.
    """
    rest = [one for one in design_of(app, earlier).values() if one != earlier]
    linked = [one for one in rest if one.isSaved == earlier.isSaved]  # Fusion knows nothing of a correction's design
    holds_on = any(unsaved_work.holds_work(app, one) and not unsaved_work.is_written(app, one) for one in linked)
    if holds_on and unsaved_work.OTHER_HALF.get(product_type(document)) in design_of(app, document):
        return False
    stays = holds_on or not document.isSaved and may_come_back(app, earlier, document)
    if stays and unsaved_work.was_worked_on(app, earlier):
        close_behind(app, earlier)
    if not stays:
        hand_on(app, earlier, document)
    rest = [one for one in rest if one.isValid]
    projects = [one for one in rest if product_type(one) == PROJECT and opened_by_verbs.is_opened(one)]
    views = [one for one in rest if is_view(one) and product_type(document) == BOARD]
    for one in (*views, earlier):
        put_behind(one, document)
    unsaved_work.note_replaced(app, earlier)
    if not stays:
        holding_on = [one for one in projects if not (one.isSaved or earlier.isSaved)]
        for one in (*views, *holding_on, earlier):
            if one.isValid:  # a project takes others along
                closing.close(app, one)
    join(app, rest, document)
    for one in projects:
        if one.isValid and design_of(app, one).keys() == {PROJECT}:
            closing.close(app, one)
    return True


def may_come_back(app, earlier, document):
    """Whether it is needed when `document` is no good, or becomes a design of its own.

    An unchanged copy of the same file isn't, but for an import, whose project lies nowhere else, and a correction,
    which leads back to what it was made of.
    """
    is_copy = opened_from(earlier) == opened_from(document) and not unsaved_work.was_worked_on(app, earlier)
    project = design_of(app, earlier).get(PROJECT)
    return not is_copy or bool(behind(app, earlier)) or project is not None and not project.isSaved


def hand_on(app, earlier, document):
    """What stands behind the one stands behind the other from now on, or closes with it once that is saved."""
    for one in behind(app, earlier):
        if one.isValid:  # a board takes its 3D board along
            put_behind(one, document)
            if document.isSaved:
                gives_way(app, one, document)


def behind(app, document):
    return [one for one in open_tabs(app) if stands_behind(one, identity(document))]


def close_behind(app, document, is_finished=False):
    """What was never saved lives on in this one, with which somebody has gone on. What stood behind that stays."""
    for one in behind(app, document):
        if not one.isValid or one.isSaved or unsaved_work.is_changed(app, one):
            continue
        if is_finished:
            close_behind(app, one, is_finished)
        for earlier in behind(app, one):
            put_behind(earlier, document)
        closing.close(app, one)


def rename(app, design, newer):
    """Its documents keep one name, by which they find each other. Their old one is that of `newer`."""
    taken = {plain_name(document) for document in open_tabs(app)}
    called = plain_name(design[0])
    name, number = f"{called} (earlier)", 2
    while name in taken:
        name, number = f"{called} (earlier {number})", number + 1
    for document in design:
        if document.isSaved:  # its name is its file's
            put_behind(document, newer)
        else:
            document.name = name


COMMANDS = {"replace_earlier": replace_earlier}
