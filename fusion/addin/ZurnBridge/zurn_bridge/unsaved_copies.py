"""Copies of unsaved work that is about to go: of what was changed and is closed without being saved.

They lie in the folder to which the program also moves what Fusion keeps of a crash. Its file actions.jsonl has a line
for each rescue, in the form of the program's own ledgers.
"""

import contextlib
import os
import shutil
from typing import Any, NamedTuple

import adsk.fusion

from . import folders, host_files, unsaved_work
from .cloud_places import path_of
from .eagle_copy import FORMS, copied
from .files_on_disk import note_in_cloud, opened_from
from .open_documents import MODEL, PROJECT, file_of, plain_name, product_type
from .replies import CommandFailed, Refused


class Copy(NamedTuple):
    document: Any
    name: str
    path: str
    origin: str | None  # of several with one name, only their places tell which is which
    file: Any
    version: int | None

    def is_lost(self):
        """Whether the document has gone without having been saved."""
        is_saved = self.file and self.file.latestVersionNumber > self.version
        return not self.document.isValid and not is_saved


@contextlib.contextmanager
def leaving_copies(app, at_stake):
    """Around closing documents: of what has gone with unsaved work, a copy stays."""
    copies = copy_work(app, at_stake)
    try:
        yield
    finally:
        lost = [copy for copy in copies if copy.is_lost()]
        for copy in copies:
            if copy not in lost:
                os.remove(copy.path)
        if copies and not lost:
            with contextlib.suppress(OSError):  # an empty folder does no harm
                os.rmdir(os.path.dirname(copies[0].path))
        note_copies(lost)


def copy_work(app, at_stake):
    """Copies of those documents that were changed. Where one can't be copied, all stay as they are."""
    copies = []
    for document in at_stake:
        if product_type(document) == PROJECT or not unsaved_work.is_changed(app, document):
            continue  # a project holds nothing but its schematic and its board
        try:
            folder = os.path.dirname(copies[0].path) if copies else folders.new_rescue_folder()
            file = file_of(document)
            version = file and file.latestVersionNumber
            origin = path_of(file) if file else opened_from(document)
            copy = copy_into(app, document, folder)
            note_in_cloud(copy, document)
            copies.append(Copy(document, plain_name(document), copy, origin, file, version))
        except (Refused, RuntimeError, OSError) as error:
            raise CommandFailed(
                f"'{plain_name(document)}' has changes, and no copy of them could be written: {error}",
                "changes_not_copied",
                "Nothing was closed. Save the document, or make room for the copy, then call again.",
            ) from error
    return copies


def copy_into(app, document, folder):
    kind, stem = product_type(document), host_files.file_stem(plain_name(document))
    if kind == MODEL:
        path = host_files.free_path(os.path.join(folder, f"{stem}.f3d"))
        manager = adsk.fusion.Design.cast(document.products.item(0)).exportManager
        if not manager.execute(manager.createFusionArchiveExportOptions(path)):
            raise CommandFailed("Fusion wrote none.")
    elif kind in FORMS:
        path = host_files.free_path(os.path.join(folder, f"{stem}.{FORMS[kind][0]}"))
        with copied(app, document) as written:
            shutil.move(written, path)
    else:
        raise CommandFailed("Fusion has no file for its kind.")
    return path


def note_copies(copies):
    """For the program, whose answers tell of them."""
    if copies:
        folder = os.path.dirname(copies[0].path)
        rows = [{"file": os.path.basename(copy.path), "from": copy.origin} for copy in copies]
        told = {"documents": [copy.name for copy in copies], "files": len(copies), "folder": folder.replace("\\", "/")}
        folders.note_rescue({**told, "copies": rows})
