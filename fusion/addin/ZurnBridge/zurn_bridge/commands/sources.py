"""Open designs and libraries as files of their own.

    export_eagle_source  outputPath: a .sch, .brd or .lbr, which says what of the design is written; documentName?
                         fromCaller? as in board.py -> path, backup (where a file is that was there before), fileSize
    export_lbr           outputPath, expectDocument? -> path, fileSize, preview: the library in front as an editor
                         script. The preview begins with the script's EDIT lines, which name every symbol, footprint and
                         component
"""

import contextlib
import os
import re

from .. import arguments, design_views, documents, editor, unsaved_work
from ..eagle_copy import FORMS, eagle_copy
from ..editor_commands import quoted
from ..files_on_disk import full_path, note_in_cloud, note_source, opened_from
from ..meant import forget_unsaved, handed_out
from ..open_documents import BOARD, LIBRARIES, SCHEMATIC, plain_name, product_type
from ..replies import CommandFailed, success
from ..verb_steps import work_on

PREVIEW_LETTERS = 20000


def export_eagle_source(app, args):
    extension = os.path.splitext(arguments.plain_path(arguments.text(args, "outputPath")))[1].lower()
    document = handed_out(app, args, source_document(app, args, extension))
    xml = eagle_copy(app, document)
    written = arguments.write_output(args, xml)
    note_in_cloud(written["path"], document)
    unsaved_work.note_exported(app, document, written["path"])
    if opened_from(document) == full_path(written["path"]):  # which is as new as the document now
        note_source(document, written["path"])
        with contextlib.suppress(Exception):  # what can't be read counts as work
            unsaved_work.note_written(app, document)
            if not unsaved_work.serves_work(app, document):  # its other half may have changes that no file has
                forget_unsaved(document)
    return success({**written, "fileSize": len(xml)})


def source_document(app, args, extension):
    """The schematic or the board, as the file's extension says, else what is in front."""
    if extension in (".sch", ".brd"):
        return design_views.view(app, args, SCHEMATIC if extension == ".sch" else BOARD)
    name = arguments.text(args, "documentName", "expectDocument", default=None)
    document = work_on(documents.find(app, name) if name else documents.active(app))
    if product_type(document) not in FORMS:
        raise CommandFailed(f"'{plain_name(document)}' is no schematic, board or library.", "no_eagle_source")
    return document


def export_lbr(app, args):
    if product_type(app.activeDocument) not in LIBRARIES:
        raise CommandFailed("The document in front is no library.", "no_library", "fusion_open_lbr opens one.")
    if arguments.text(args, "outputPath").strip().lower().endswith(".lbr"):
        error = "This writes an editor script, which would take the place of a library."
        raise CommandFailed(error, "bad_args", "fusion_export_eagle_source writes a .lbr.")
    handed_out(app, args, app.activeDocument)
    path = arguments.output_path(args)
    editor.run(app, f"EXPORT SCRIPT {quoted(path)};")
    if not os.path.exists(path):
        raise CommandFailed(f"Fusion did not write {path}.", "export_failed")
    with open(path, encoding="utf-8", errors="replace") as file:
        script = file.read()
    named = re.findall(r"^\s*(edit .*)$", script, re.IGNORECASE | re.MULTILINE)
    preview = "\n".join([*named, script])[:PREVIEW_LETTERS]
    return success({"path": path, "fileSize": os.path.getsize(path), "preview": preview})


COMMANDS = {
    "export_eagle_source": export_eagle_source,
    "export_lbr": documents.in_its_document(export_lbr, LIBRARIES),
}
