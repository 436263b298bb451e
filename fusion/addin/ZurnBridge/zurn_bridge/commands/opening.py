"""Opening designs, libraries and models, from this machine's disk and from the cloud.

    open_schematic, open_board, import_electronics
                     filePath: an EAGLE or Fusion electronics file. While its schematic or board is open with changes
                     that the file lacks, that document comes forward, and the command fails
    open_by_urn      urn, intent? "electronics": when the file is a 3D model, the design of the same name beside it
    open_cloud_file  fileId or urn; or fileName, projectName? (else all), folderPath?, fileExtension? ("fprj" is a
                     design); wait? false answers before the file is open
    open_design      any of the above: filePath, urn, fileId, or fileName; an open document of that name comes forward

All answer activeDocument, activeWorkspace and productType. For a file from the cloud, documentId is its own document;
openedId is the same unless it was open before, and openedIds are all of its design that weren't.
"""

import os

from .. import arguments, as_opened, cloud, documents
from ..named_documents import find_document
from ..replies import AnswerFirst, CommandFailed, success

DRAWINGS = {
    ".brd": documents.BOARD,
    ".fbrd": documents.BOARD,
    ".sch": documents.SCHEMATIC,
    ".fsch": documents.SCHEMATIC,
}
ELECTRONICS_FILES = (".sch", ".brd", ".lbr", ".fsch", ".fbrd", ".flbr", ".fprj")
ELECTRONICS_DESIGNS = ("fprj", "fsch", "fbrd")


def open_local_electronics(app, args):
    return open_electronics_file(app, arguments.existing_file(args, "filePath", "path"))


def open_electronics_file(app, path):
    if " " in path:
        raise CommandFailed(
            f"Fusion can't open {path}: a blank ends the path in its text command.",
            "path_has_blanks",
            "Copy the file into a folder without blanks in its path.",
        )
    kind = DRAWINGS.get(os.path.splitext(path)[1].lower())
    with as_opened.opening(app, kind and {"productType": kind, "whose": "caller", "file": path}):
        app.executeTextCommand(f"Document.newDesignFromLocal {path}")
    return success(documents.state(app))


def open_by_urn(app, args):
    return open_file(app, wanted_file(cloud.file_by_id(app, arguments.text(args, "urn", "fileId")), args))


def wanted_file(file, args):
    """The electronics design that lies beside its 3D model, when that is what the caller means."""
    if args.get("intent") == "electronics" and file.fileExtension not in ELECTRONICS_DESIGNS:
        for sister in file.parentFolder.dataFiles:
            if sister.name == file.name and sister.fileExtension == "fprj":
                return sister
    return file


def open_file(app, file):
    before = documents.open_tabs(app)
    document = app.documents.open(file, True)
    if not document:
        raise CommandFailed(f"Fusion did not open '{file.name}'.", "open_failed")
    state = {**documents.state(app), "documentId": documents.identity(document)}
    if document not in before:
        state["openedId"] = state["documentId"]
    return success({**state, **documents.newly_open(app, document, before)})


def open_cloud_file(app, args):
    if args.get("fileId") or args.get("urn"):
        file = cloud.file_by_id(app, arguments.text(args, "fileId", "urn"))
    else:
        file = file_by_name(app, args)
    if args.get("wait") is False:
        return AnswerFirst(success({"opening": cloud.row(file)}), lambda: open_file(app, file))
    return open_file(app, file)


def file_by_name(app, args):
    name = arguments.text(args, "fileName", "name").strip().casefold()
    extension = arguments.text(args, "fileExtension", default="").lstrip(".").lower()
    for file in candidates(app, args):
        named = name in (file.name.casefold(), f"{file.name}.{file.fileExtension}".casefold())
        if named and extension in ("", file.fileExtension.lower()):
            return file
    kind = f" of the kind .{extension}" if extension else ""
    raise CommandFailed(f"Cloud file '{args.get('fileName')}'{kind} not found.", "file_not_found")


def candidates(app, args):
    """The files of the folder that is named, or of everything below the project, or below all projects."""
    project = arguments.text(args, "projectName", default=None)
    path = arguments.text(args, "folderPath", default=None)
    if path:
        return cloud.folder(cloud.project(app, project).rootFolder, path).dataFiles
    roots = [one.rootFolder for one in ([cloud.project(app, project)] if project else cloud.projects(app))]
    return (file for _, file in cloud.Walk().files(roots))


def open_design(app, args):
    if arguments.text(args, "filePath", "path", default=None):
        return open_local_file(app, arguments.existing_file(args, "filePath", "path"))
    name = arguments.text(args, "fileName", "name", "documentName", default=None)
    if name and not (args.get("urn") or args.get("fileId")):
        found = find_document(app, name)
        if found:
            documents.bring_forward(app, found)
            return success(documents.state(app))
        args = {**args, "fileName": name}
    return open_cloud_file(app, args)


def open_local_file(app, path):
    extension = os.path.splitext(path)[1].lower()
    if extension in ELECTRONICS_FILES:
        return open_electronics_file(app, path)
    manager = app.importManager
    readers = {
        ".f3d": manager.createFusionArchiveImportOptions,
        ".step": manager.createSTEPImportOptions,
        ".stp": manager.createSTEPImportOptions,
        ".iges": manager.createIGESImportOptions,
        ".igs": manager.createIGESImportOptions,
        ".sat": manager.createSATImportOptions,
        ".smt": manager.createSMTImportOptions,
    }
    if extension not in readers:
        raise CommandFailed(f"'{extension}' files are not designs.", "bad_args")
    if not manager.importToNewDocument(readers[extension](path)):
        raise CommandFailed(f"Fusion did not import {path}.", "import_failed")
    return success(documents.state(app))


COMMANDS = {
    "open_schematic": open_local_electronics,
    "open_board": open_local_electronics,
    "import_electronics": open_local_electronics,
    "open_by_urn": open_by_urn,
    "open_cloud_file": open_cloud_file,
    "open_design": open_design,
}
