"""What is opened, made or saved anew takes the place of what verbs had opened of it before.

    replace_earlier  documentId of a drawing that was opened from `file`, which the program had written; `madeAnew`, if
                     not by an edit of what was there -> documentId, earlierCopies [{documentId, name}]: what stays open

One that came up later than its command is answered as openedId, too. It is refused with another_document unless it has
the file's parts: a person may have opened a namesake meanwhile.
"""

import contextlib
import xml.etree.ElementTree as ElementTree
from pathlib import Path

from .. import arguments, closing, documents, opened_by_verbs, unsaved_work
from ..design_documents import design_of, is_view, place_of
from ..eagle_copy import eagle_copy
from ..files_on_disk import is_older_than_file, note_made, note_source, opened_from, stem_of
from ..front_tab import bring_forward
from ..meant import is_others
from ..open_documents import PROJECT, SCHEMATIC, identity, note_name, plain_name, product_type
from ..replies import CommandFailed, success


def replace_earlier(app, args):
    document = documents.identified(app, arguments.text(args, "documentId"))
    file = arguments.text(args, "file")
    told = {"documentId": identity(document)}
    if not opened_from(document):  # it came late
        if parts(eagle_copy(app, document)) != parts(Path(file).read_bytes()):
            error = f"'{plain_name(document)}' came up, which has other parts than {file}."
            raise CommandFailed(error, "another_document")
        note_copy(document, file)
        told["openedId"] = identity(document)
    if args.get("madeAnew") is True:
        note_made(app, document)
    return success({**told, "earlierCopies": rows(close_earlier(app, [document]))})


def parts(source):
    drawing = ElementTree.fromstring(source)
    return {(one.get("name").upper(), one.get("value", "")) for tag in ("part", "element") for one in drawing.iter(tag)}


def note_copy(document, file):
    note_source(document, file)
    note_name(document, stem_of(file))


def replace_by_import(app, design, files):
    """For a design that Fusion has just made of these `files`, {product type: path} -> earlierCopies."""
    for kind, document in design.items():  # its project is the schematic's
        note_copy(document, files.get(kind) or files.get(SCHEMATIC) or next(iter(files.values())))
        with contextlib.suppress(Exception):  # what can't be read counts as work
            unsaved_work.note_as_opened(app, document, is_scratch=False)
    return rows(close_earlier(app, list(design.values())))


def rows(staying):
    return [{"documentId": identity(one), "name": plain_name(one)} for one in staying]


def close_earlier(app, newer):
    """Closes what verbs had opened of the same files, on the disk or in the cloud -> what stays open.

    That is a person's, or another caller's at work, or holds unsaved work of which the newer one wasn't made.
    """
    front, staying = app.activeDocument, []
    earlier = [one for document in newer for one in documents.of_kind(app, product_type(document))]
    earlier = [one for one in earlier if one not in newer and any(_is_of_its_file(one, document) for document in newer)]
    for one in filter(lambda one: one.isValid, earlier):  # a project may take others along
        design = [it for it in design_of(app, one).values() if product_type(it) != PROJECT]
        is_in_newer = any(unsaved_work.is_made_of(app, document, one) for document in newer)
        work = [it for it in design if unsaved_work.is_changed(app, it) and not (it == one and is_in_newer)]
        if work or is_others(one) or not opened_by_verbs.is_opened(one):
            staying.append(one)
        else:
            for it in (*filter(is_view, design), one):
                closing.close(app, it)
    bring_forward(app, front if front.isValid else newer[0])
    return staying


def _is_of_its_file(one, document):
    on_disk = None if is_older_than_file(document) else opened_from(document)
    ways = (opened_from(one), on_disk), (place_of(one), place_of(document))
    return product_type(one) == product_type(document) and any(its == own is not None for its, own in ways)


COMMANDS = {"replace_earlier": replace_earlier}
