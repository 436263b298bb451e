"""Opening designs, libraries and models, from this machine's disk and from the cloud.

    open_schematic, open_board, import_electronics
                     filePath: an EAGLE or Fusion electronics file; copyOf? the user's own one, whose copy that is. A
                     drawing that is open as the file holds it comes forward. An earlier copy closes, unless it has
                     unsaved changes, or beside is true: then warnings tell of both
    open_by_urn      urn, intent? "electronics": when the file is a part of a design, that design as a whole
    open_cloud_file  fileId or urn, which of a schematic or board means its design; or fileName, projectName? (else
                     all), folderPath?, fileExtension? ("fprj" is a design); wait? false answers before the file is
                     open. A name that several files have is refused, unless they are one design, or one of them is;
                     complete false tells that not all folders could be looked at
    open_design      any of the above: filePath, urn, fileId, or fileName. A name alone may also be an open document's,
                     which then comes forward

Fusion opens the newest version of a cloud file. Whose urn or versionNumber means another one finds that in warnings.
A schematic or board of which an older version is open is refused (older_version_open).

All answer activeDocument and activeWorkspace, and of the document that was opened documentId, documentName and
productType. For a file from the cloud also its project and folder; openedId is the same as documentId unless it was
open before, and openedIds are all of its design that weren't.
"""

import os

from .. import arguments, closing, cloud, cloud_places, documents, drawing_files, safe_opening
from ..design_documents import design_of, is_electronics, place_of
from ..front_tab import bring_forward
from ..meant import find_document, is_meant
from ..open_documents import (
    BOARD,
    PROJECT,
    SCHEMATIC,
    file_of,
    identity,
    loosely,
    newer_version,
    open_tabs,
    plain_name,
    product_type,
)
from ..opened_by_verbs import is_opened
from ..refusals import Refused, the_one
from ..replies import AnswerFirst, CommandFailed, success
from .earlier_copies import close_earlier

DRAWINGS = {
    ".brd": BOARD,
    ".fbrd": BOARD,
    ".sch": SCHEMATIC,
    ".fsch": SCHEMATIC,
}
ELECTRONICS_FILES = (".sch", ".brd", ".lbr", ".fsch", ".fbrd", ".flbr", ".fprj")
# Whoever says where it lies, or of which kind it is, means a file there, whatever is open.
MEANS_A_CLOUD_FILE = ("urn", "fileId", "projectName", "folderPath", "fileExtension", "versionNumber")
OTHER_VERSION = (
    "'{}' is open at version {}, its newest. You named version {}: fusion_aps_download gets that as a file. To go back "
    "to it, open that, and save it with fusion_save_to_cloud."
)
PAST_THE_OLDER = (
    "To work with the newest, close that design (fusion_close_document with this documentId; ask first where it may be "
    "a person's), then post this again. If it has unsaved changes, fusion_save_to_cloud with this documentId and "
    "another name keeps them, and it can stay open. To work with the older one, name it by this documentId."
)
WHICH_FILE = "Pass the fileId of the one that you mean, or its projectName and folderPath."


def open_local_electronics(app, args):
    return open_electronics_file(app, arguments.existing_file(args, "filePath", "path"), args)


def open_electronics_file(app, path, args):
    if " " in path:
        raise CommandFailed(
            f"Fusion can't open {path}: a blank ends the path in its text command.",
            "path_has_blanks",
            "Copy the file into a folder without blanks in its path.",
        )
    drawing_files.refuse_unreadable(path)
    kind, beside = DRAWINGS.get(os.path.splitext(path)[1].lower()), args.get("beside") is True
    file = arguments.text(args, "copyOf", default=path)
    known = kind and not beside and safe_opening.unchanged_copy(app, kind, file)
    if known:
        bring_forward(app, known)
        return success(documents.state(app))
    opens = {"productType": kind, "whose": "caller", "file": file}
    with safe_opening.opening(app, kind and opens) as opened:
        app.executeTextCommand(f"{drawing_files.OPENING}{path}")
    if "blankId" in opened:
        closing.close(app, documents.identified(app, opened["blankId"]))
        raise CommandFailed(f"Fusion could not read {path}, and showed an empty design.", "unreadable_design")
    if "openedId" not in opened:
        return success(documents.state(app))
    document = documents.identified(app, opened["openedId"])
    if not beside:
        close_earlier(app, [document])
    return success(documents.state(app, document))


def open_by_urn(app, args):
    urn = arguments.text(args, "urn", "fileId")
    file = cloud.file_by_id(app, urn)
    answer = open_files(app, files_that_open(file) if args.get("intent") == "electronics" else [file])
    return told_version(answer, [file], args)


def told_version(answer, files, args):
    """Fusion opens a file's newest version; who has named another one learns that.

    A design's `files` have versions of their own: its newest is that of the drawing that was saved most often.
    """
    version = cloud.asked_version(arguments.text(args, "urn", "fileId", default=""))
    if version is None:
        version = arguments.number(args, "versionNumber", None)
    drawings = [file for file in files if file.fileExtension != "fprj"]  # a project's file seldom gets another version
    file = max(drawings or files, key=lambda one: one.latestVersionNumber)
    if version not in (None, file.latestVersionNumber):
        told = answer.answer if isinstance(answer, AnswerFirst) else answer
        told["warnings"] = [OTHER_VERSION.format(file.name, file.latestVersionNumber, int(version))]
    return answer


def files_that_open(file):
    """The files that open the design of a schematic, board or 3D model; the file itself without one, or with a twin.

    Its project knows only one of the twins.
    """
    files = cloud.design_files(file)
    has_twin = [one.fileExtension for one in files].count(file.fileExtension) > 1
    return not has_twin and whole_design(files, file) or [file]


def whole_design(files, in_front=None):
    """Those of a design's files that open all of it, the one that comes to the front last; none without a design.

    Its project brings the others along. A schematic and a board that were saved without one are opened both.
    """
    kinds = {file.fileExtension: file for file in files}
    if "fprj" in kinds:
        return [kinds["fprj"]]
    drawings = [kinds[kind] for kind in ("fsch", "fbrd") if kind in kinds]
    return sorted(drawings, key=lambda file: in_front is not None and file.id == in_front.id)


def open_files(app, files, **more):
    """Answers for the last one, which is then in front."""
    before = open_tabs(app)
    for file in files:
        document = app.documents.open(file, True)
        if not document:
            raise CommandFailed(f"Fusion did not open '{file.name}.{file.fileExtension}'.", "open_failed")
    try:
        refuse_older_version(app, document)
    except Refused:
        for new in [tab for tab in open_tabs(app) if tab not in before]:  # else its name would mean these by now
            if new.isValid:
                closing.close(app, new)
        raise
    if document in before:
        open_closed_halves(app, document)
        bring_forward(app, document)
    state = {**documents.state(app, document), **cloud_places.told(files[-1].parentFolder)}
    if document not in before:
        state["openedId"] = state["documentId"]
    return success({**state, **documents.newly_open(app, document, before), **more})


def refuse_older_version(app, opened):
    """Fusion brings forward the version that is open, though another document was saved to that file since."""
    design = design_of(app, opened)
    for document in design.values():
        if product_type(document) in DRAWINGS.values() and (version := newer_version(document)):
            in_the_way = design.get(PROJECT, document)  # without the project, the other half would stay behind
            raise Refused(
                "older_version_open",
                f"'{plain_name(document)}' is open, which is older than the file's newest version, {version}.",
                documentName=plain_name(in_the_way),
                documentId=identity(in_the_way),
                isModified=any(one.isModified for one in design.values()),
                _hint=PAST_THE_OLDER,
            )


def open_cloud_file(app, args):
    file_id = arguments.text(args, "fileId", "urn", "fileName", "name", default="")
    if args.get("fileId") or args.get("urn") or file_id.startswith("urn:"):  # also in place of its name
        file = cloud.file_by_id(app, file_id)
        # A 3D model of the same name may be another thing.
        files = files_that_open(file) if file.fileExtension in cloud.ELECTRONICS_DESIGNS else [file]
        return told_version(open_meant(app, files, args), [file], args)
    args = with_place(args)
    name = arguments.text(args, "fileName", "name").strip()
    files, complete = files_of(app, args)
    meant = the_one_called(name, files, args)
    folder = meant[-1].parentFolder.id
    namesakes = [file for file in called(name, files, loosely) if file.parentFolder.id == folder]
    return told_version(open_meant(app, meant, args, complete), namesakes, args)


def with_place(args):
    """The file's name may be its whole path, as answers tell it."""
    place, _, name = arguments.text(args, "fileName", "name", default="").rpartition("/")
    return {**args, "folderPath": place, "fileName": name} if place else args


def open_by_name(app, name, args):
    """What is called exactly so: an open design, else one in the cloud, else whatever is open; else the cloud's file.

    What a person has open and never saved there comes after the cloud's, as does a namesake of what the caller meant.
    """
    named = [tab for tab in open_tabs(app) if name in (plain_name(tab), identity(tab))]
    if any(identity(tab) == name or is_open_design(app, tab, name) for tab in named):
        files, complete = [], True
    else:
        files, complete = files_of(app, args)
        files = [file for file in files if not named or file.fileExtension in cloud.ELECTRONICS_DESIGNS]
    document = None if called(name, files) else find_document(app, name)
    if document:
        refuse_older_version(app, document)
        open_closed_halves(app, document)
        bring_forward(app, document)
        file = file_of(document)  # a person's may be open, and the cloud have another one
        return success({**documents.state(app), **(cloud_places.told(file.parentFolder) if file else {})})
    return open_meant(app, the_one_called(name, files, args), args, complete)


def is_open_design(app, document, name):
    is_known = document.isSaved or is_opened(document)
    return is_known and is_electronics(app, document) and is_meant(app, document, name)


def open_closed_halves(app, document):
    """Its schematic and board in the cloud, where somebody has closed them."""
    for half in cloud.design_files(file_of(document)) if is_electronics(app, document) and document.isSaved else []:
        kind = DRAWINGS.get(f".{half.fileExtension}")
        if kind and kind not in design_of(app, document):
            app.documents.open(half, True)


def open_meant(app, files, args, complete=True):
    if not complete:
        return open_files(app, files, complete=False)
    if args.get("wait") is False:
        places = [(file.parentFolder.id, file.name) for file in files]
        for document in open_tabs(app):
            if place_of(document) in places:
                refuse_older_version(app, document)
        return AnswerFirst(success({"opening": cloud.row(files[-1])}), lambda: open_files(app, files))
    return open_files(app, files)


def the_one_called(name, files, args):
    """Those of the one design or other file that is meant; a similar name counts only if none is called so."""
    meant = what_opens(called(name, files) or called(name, files, loosely))
    if args.get("folderPath") == "":  # so answers tell the project's top
        meant = [files for files in meant if files[0].parentFolder.isRoot] or meant
    found = the_one("cloud_file", name, meant, lambda files: cloud.place_row(files[-1]), WHICH_FILE)
    if not found:
        extension = wanted_extension(args)
        kind = f" of the kind .{extension}" if extension else ""
        raise CommandFailed(f"Cloud file '{name}'{kind} not found.", "file_not_found")
    return found


def called(name, files, fold=str):
    """With or without their extension."""
    return [file for file in files if fold(name) in (fold(file.name), fold(f"{file.name}.{file.fileExtension}"))]


def what_opens(files):
    """Lists of files that open one thing each: the designs among them, else Fusion's own files, else all others."""
    by_place = {}  # a design's files share folder and name
    for file in files:
        by_place.setdefault((file.parentFolder.id, file.name), []).append(file)
    designs = [design for design in map(whole_design, by_place.values()) if design]
    own_files = [[file] for file in files if file.fileExtension in cloud.OWN_FILES]
    return designs or own_files or [[file] for file in files]


def files_of(app, args):
    """Those of the folder that is named, or of everything below the project, or below all projects.

    And whether all folders were looked at.
    """
    extension = wanted_extension(args)
    files, complete = files_at(app, args)
    return [file for file in files if extension in ("", file.fileExtension.lower())], complete


def wanted_extension(args):
    return arguments.text(args, "fileExtension", default="").lstrip(".").lower()


def files_at(app, args):
    project = arguments.text(args, "projectName", default=None)
    path = arguments.text(args, "folderPath", default=None)
    if path:
        return list(cloud_places.folder(app, project, path).dataFiles), True
    projects = [cloud_places.project(app, project)] if project else cloud_places.projects(app)
    roots = [one.rootFolder for one in projects]
    walk = cloud.Walk()
    return [file for _, file in walk.files(roots)], walk.complete


def open_design(app, args):
    if arguments.text(args, "filePath", "path", default=None):
        return open_local_file(app, arguments.existing_file(args, "filePath", "path"), args)
    name = arguments.text(args, "fileName", "name", "documentName", default=None)
    if not name or "/" in name or name.startswith("urn:") or any(map(args.get, MEANS_A_CLOUD_FILE)):
        return open_cloud_file(app, {**args, "fileName": name})
    return open_by_name(app, name.strip(), args)


def open_local_file(app, path, args):
    extension = os.path.splitext(path)[1].lower()
    if extension in ELECTRONICS_FILES:
        return open_electronics_file(app, path, args)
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
