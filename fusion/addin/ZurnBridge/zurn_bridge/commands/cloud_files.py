"""Files in the user's Autodesk hub.

projectName is a project's exact name (else the active project), folderPath a path such as "Boards/2026" in it. Rows in
which answers tell them are taken, too.

    list_cloud_projects       hubs [{id, name, projects [{id, name}]}], projects [{id, name}] of all hubs
    list_cloud_files          projectName?, folderPath? -> files [file], folders [name], project, folder
    create_cloud_folder       folderName (may be a path), projectName? -> existed, id, folder, project,
                              newFolder? (the topmost that was made)
    save_to_cloud             name?, projectName?, folderPath?, description?, documentId? or documentName? (else the
                              one in front), nextVersionOf? -> project, folder, newFolder?, fileId, fileName,
                              versionId, versionNumber. A new file that is still on its way up after a minute has no
                              fileId yet, and uploading true. A document that has a file is saved there. Where another
                              name or place is asked for, it is that new file from then on; what isn't asked for stays
                              as it is. With userAtWork true the user's tab only becomes another file by its documentId.
                              A schematic or board takes the rest of its design along. Where another design or
                              library has the name there, or its file has a newer version than the one that is open,
                              nextVersionOf must name that file
    walk_cloud_tree           projectName?, folderPath?, limit (500) -> files [file with folder], count, complete
    search_cloud_files        query, projectName? (else all), limit (50) -> files [file with folder, project], count,
                              complete
    list_installed_libraries  projectName? (else all) -> libraries [file with folder, project], count, complete
    newer_in_cloud            files [path on the disk] -> newer [file with path]: those of which they are copies, and
                              which have got a version since
    cleanup_cloud_files       files: ids of files to delete; without them it only lists -> deleted [file],
                              kept [{id, why}], candidates [file]

A file: name, id, fileExtension, versionNumber. A walk that takes too long ends early, with complete false.
"""

import re

from .. import arguments, cloud, cloud_places, design_views, documents, files_on_disk, opened_by_verbs, unsaved_work
from ..argument_values import text_in
from ..design_documents import behind_view, design_of, is_view
from ..eagle_copy import FORMS
from ..files_on_disk import cloud_file, full_path, is_older_than_file, newer_than_disk, note_in_cloud, opened_from
from ..front_tab import wait_until
from ..meant import note_work, refuse_if_another_is_meant, told_apart
from ..open_documents import (
    BOARD,
    ELECTRONICS,
    LIBRARIES,
    PROJECT,
    SCHEMATIC,
    cloud_id,
    covered_by_saving,
    file_of,
    identity,
    kept_from_covering,
    kind_of,
    newer_version,
    open_tabs,
    plain_name,
    product_type,
    refuse_to_cover_newer,
)
from ..replies import CommandFailed, Refused, success
from ..users_tab import refuse_to_take
from .earlier_copies import close_earlier

SAVED_BY_US = "Saved by Zurn"  # tells nothing of who has made it
MADE_BY_US = "Made by Zurn"
OURS = re.compile(r"\b(made|imported) by zurn\b", re.IGNORECASE)
UPLOAD_SECONDS = 60
NEWER_FILE = "{} was changed after Fusion had opened it, and what was saved lacks that: open it anew to save it."
SECOND_FILE = "Fusion has made another file of that name: the earlier one ({}) stays beside it, and is the older one."
OLDER_OPEN = (
    "An earlier version is still open ({}): saving that would cover this one. fusion_close_document closes it by its "
    "documentId."
)
NOT_OPEN = "{} was not open, so the new design has no copy of it."
MOVED = "The open document is '{}' now: what is changed next belongs to that. '{}' stays as it was saved last."

# What answers call the thing, in their rows.
WORDS = {
    "projectName": ("project", "projectName", "projectId", "id", "name"),
    "folderPath": ("folder", "folderPath", "folderId", "id"),
    "nextVersionOf": ("fileId", "itemUrn", "urn", "id"),
    "name": ("name", "fileName"),
}


def list_cloud_projects(app, args):
    hubs = [
        {"id": hub.id, "name": hub.name, "projects": [{"id": one.id, "name": one.name} for one in hub.dataProjects]}
        for hub in cloud_places.hubs(app)
    ]
    return success({"hubs": hubs, "projects": [project for hub in hubs for project in hub["projects"]]})


def asked_place(args):
    """What cloud_places takes: the words for a project and a folder in it."""
    args = in_words(args)
    project, path = [arguments.text(args, key, default=None) for key in ("projectName", "folderPath")]
    is_top = project and args.get("folderPath") == ""  # so answers tell it, beside the project
    return project, "/" if is_top else path


def in_words(args):
    """The arguments, with the words for a thing in place of its row."""
    rows = {key: args[key] for key in WORDS if isinstance(args.get(key), dict)}
    words = {key: [row[one] for one in WORDS[key] if text_in(row.get(one)) is not None] for key, row in rows.items()}
    found = {**args, **{key: words[key][0] for key in rows if words[key]}}
    if found.get("projectName") is None:
        found["projectName"] = rows.get("folderPath", {}).get("project")
    return found


def words_to_write(args):
    """The same. What can't be read is refused: something else would be written, or elsewhere."""
    args = in_words(args)
    for key in WORDS:
        if args.get(key) is not None and text_in(args[key]) is None:
            raise CommandFailed(f"{key} must be a text, so nothing was done.", "bad_args")
    if str(args.get("name")).strip().startswith("urn:"):
        raise CommandFailed("name is an id, so nothing was done.", "bad_args", "A file's id is its nextVersionOf.")
    return args


def list_cloud_files(app, args):
    folder = cloud_places.folder(app, *asked_place(args))
    place = cloud_places.told(folder)
    folders = [cloud_places.inside(place, below)["folder"] for below in folder.dataFolders]
    return success({"files": [{**cloud.row(file), **place} for file in folder.dataFiles], "folders": folders, **place})


def create_cloud_folder(app, args):
    project, _ = asked_place(words_to_write(args))
    folder, new = cloud_places.make_folder(app, project, arguments.text(args, "folderName"))
    return success({"existed": not new, "id": folder.id, **cloud_places.told(folder), **new})


def save_to_cloud(app, args):
    args = words_to_write(args)
    document = document_to_save(app, args)
    design = [document, *design_views.rest_of_circuit(app, document)]
    is_ours = all(opened_by_verbs.is_made(one) and not unsaved_work.holds_work(app, one) for one in design)
    description = arguments.text(args, "description", default=MADE_BY_US if is_ours else SAVED_BY_US)
    old_file = next(filter(None, map(file_of, design)), None)
    name, folder, new = place_to_save(app, args, design, old_file)
    moves = old_file and (old_file.name, old_file.parentFolder.id) != (name, folder.id)
    is_there = is_file(document, name, folder)
    if moves:
        refuse_to_take(app, args, design, f"saved as '{name}': the user is at work in it, and would go on in that.")
    behind = [one for one in design if one != document and one.isModified and newer_version(one)]
    if is_there and not args.get("nextVersionOf"):
        for one in (document, *behind):
            refuse_to_cover_newer(one)
    warnings = [NEWER_FILE.format(opened_from(one)) for one in design if is_older_than_file(one)]
    warnings += filter(None, [is_there and covered_by_saving(document)])
    # Later versions have more than its file, and a project has no file of its own.
    from_disk = [one for one in design if opened_from(one) and not one.isSaved and product_type(one) != PROJECT]
    ahead = [one for one in from_disk if unsaved_work.is_changed(app, one)]
    views = [one for one in design_of(app, document).values() if is_view(one) and one not in design]
    save_design(document, [one for one in design if one not in behind], name, folder, description)
    for view in views:
        with unsaved_work.own_step(app, view):
            view.name = name  # else it would be taken for the first design
    warnings += [kept_from_covering(one) for one in behind if one.isModified]

    wait_until(lambda: all(map(cloud_id, design)), UPLOAD_SECONDS)  # Fusion uploads after it has answered
    saved = {**cloud_places.told(folder), **new, **saved_file(document)}
    for one in from_disk:
        if path := opened_from(one):
            note_in_cloud(path, one, lacks=one in ahead)
    warnings += about_older_versions(close_earlier(app, [one for one in design if not newer_version(one)]))
    if moves and product_type(document) in ELECTRONICS:
        warnings += about_closed_halves(old_file, design)
    note_work(app, document)
    if saved.get("versionNumber") == 1 and args.get("nextVersionOf"):
        warnings += about_second_file(document)
    more = {"warnings": warnings} if warnings else {}
    if moves:
        places = [f"{cloud_places.whole_path(folder)}/{name}", cloud_places.path_of(old_file)]
        more["_hint"] = MOVED.format(*(places if name == old_file.name else (name, old_file.name)))
    return success(saved, documentName=plain_name(document), documentId=identity(document), **more)


def about_older_versions(staying):
    """Of what stays open: a person may save his a moment later, since Fusion asks him when he closes it."""
    older = [f"{kind_of(one)} {identity(one)}" for one in staying if newer_version(one)]
    return [OLDER_OPEN.format(", ".join(older))] if older else []


def about_closed_halves(old_file, design):
    """Of a design that was saved under another name."""
    closed = {FORMS[kind][0] for kind in {SCHEMATIC, BOARD}.difference(map(product_type, design))}
    left = [file for file in cloud.design_files(old_file) if file.fileExtension in closed]
    return [NOT_OPEN.format(cloud_places.path_of(file)) for file in left]


def about_second_file(document):
    """Where Fusion has made one in place of the next version."""
    file = file_of(document)
    there = cloud.design_files(file, file.fileExtension)
    return [SECOND_FILE.format(earlier.id) for earlier in there if earlier.id != file.id]


def document_to_save(app, args):
    named = arguments.text(args, "documentId", "documentName", "expectDocument", default=None)
    document = documents.find(app, named) if named else app.activeDocument
    board = behind_view(app, document)
    if named != identity(document) or any(one.isModified for one in (board, *design_views.rest_of_circuit(app, board))):
        document = board  # a 3D board only gets a file of its own once its design is saved
    if not named:
        refuse_namesake(app, document, arguments.text(args, "name", default=""))
        refuse_if_another_is_meant(app, document)
    return document


def place_to_save(app, args, design, old_file):
    """Name and folder: each is that of the design's file, unless the arguments ask for another. And {newFolder}.

    What was opened from the disk lies where its file was saved before, or beside the open design of its name: then it
    is asked whether it is the next version of that.
    """
    earlier = arguments.text(args, "nextVersionOf", default=None)
    if earlier:
        return *place_of_earlier(app, args, design[0], cloud.file_by_id(app, earlier)), {}
    files = [file for one in design if (file := cloud_file(app, one))]
    name = asked_name(args, old_file or next(iter(files), None)) or cloud.own_name(plain_name(design[0]))
    new, named = {}, [tab for tab in open_tabs(app) if tab.isSaved and plain_name(tab) == name]
    files += map(file_of, named)
    file = old_file or next((one for one in files if one.fileExtension in joined_kinds(design[0])), None)
    if file and is_in_place(app, args, file):
        folder = file.parentFolder
        if old_file and name.casefold() == file.name.casefold():  # a copy would tear a design apart
            return file.name, folder, new
    else:
        folder, new = cloud_places.make_folder(app, *asked_place(args), file and file.parentProject)
    refuse_to_join(app, design, folder, name)
    return name, folder, new


def asked_name(args, file):
    """That of the file without another one, and where it is given as the file has it, whatever its ending."""
    name = arguments.text(args, "name", default=file and file.name)
    return file.name if file and name.strip().casefold() == file.name.casefold() else name and cloud.own_name(name)


def is_in_place(app, args, file):
    """Whether the arguments name the file's project and folder, or none."""
    project, path = asked_place(args)
    if not path:
        return cloud_places.project(app, project, file.parentProject).id == file.parentProject.id
    folder = cloud_places.find_folder(app, project, path, file.parentProject)
    return folder is not None and folder.id == file.parentFolder.id


def place_of_earlier(app, args, document, file):
    """Of the design that gets a next version. A name or a place that is given beside it must be its own."""
    own = file_of(document)
    if file.fileExtension not in joined_kinds(document) and (own is None or own.id != file.id):
        raise CommandFailed(
            f"'{plain_name(document)}' can't become a version of {cloud_places.path_of(file)}. Nothing was saved.",
            "bad_args",
            "Pass another name in place of nextVersionOf.",
        )
    if asked_name(args, file).casefold() != file.name.casefold() or not is_in_place(app, args, file):
        raise CommandFailed(
            f"nextVersionOf is {cloud_places.path_of(file)}, and another name or place was given. Nothing was saved.",
            "bad_args",
            "Without name, projectName and folderPath, it is saved there.",
        )
    return file.name, file.parentFolder


def save_design(document, design, name, folder, description):
    """`document` gets a new version in any case, the rest of its design where it has changed or has no file there."""
    for one in design:
        is_there = is_file(one, name, folder)
        if is_there and one != document and not one.isModified:
            continue  # Fusion may have saved it with the others
        if not (one.save(description) if is_there else saved_as(one, name, folder, description)):
            raise CommandFailed(f"Fusion did not save '{plain_name(one)}'.", "save_failed")


def saved_as(document, name, folder, description):
    try:
        return document.saveAs(name, folder, description, "")
    except RuntimeError as error:
        if not cloud_places.is_name_taken(error):
            raise
        raise CommandFailed(
            f"{cloud_places.whole_path(folder)} has a file named '{name}' already. Nothing was saved.",
            "name_taken",
            "Pass another name or folderPath. Only the document that was opened from that file makes its next version.",
        ) from None


def refuse_namesake(app, document, name):
    """Whoever asks for "amp" to be saved may mean the open design of that name, and not a new name for another."""
    asked = cloud.own_name(name).casefold()
    named = [tab for tab in open_tabs(app) if asked == plain_name(tab).casefold()]
    if named and not any(tab in design_of(app, document).values() for tab in named):
        raise Refused(
            "document_not_named",
            f"'{plain_name(document)}' is in front, and '{name}' is the name of another open document. Nothing was "
            "saved.",
            candidates=told_apart(app, [*named, document]),
            _hint="Pass the documentId of the one that you mean. `name` is the name under which that is saved.",
        )


def joined_kinds(document):
    """The endings of files that the document may join under their name. Of a 3D model Fusion refuses a second one."""
    kind = product_type(document)
    return cloud.ELECTRONICS_DESIGNS if kind in ELECTRONICS else ("flbr",) if kind in LIBRARIES else ()


def refuse_to_join(app, design, folder, name):
    """Files of one name and folder are one design: these would become another's next versions, or its other half.

    A library would lie beside its namesake, and nobody could tell which is the newer one.
    """
    there = [file for file in folder.dataFiles if file.name.casefold() == name.casefold()]
    there = [file for file in there if file.fileExtension in joined_kinds(design[0])]
    if there:
        since = next(filter(None, (newer_than_disk(app, one) for one in design)), None)
        lacks = f" Its version {since} has changes that this one lacks." if since else ""
        raise CommandFailed(
            f"{cloud_places.whole_path(folder)} has a file named '{name}' already. Nothing was saved.{lacks}",
            "name_taken",
            "If this is its next version, post the same again with this nextVersionOf. Else pass another name or "
            "folderPath.",
            nextVersionOf=there[0].id,
            candidates=[cloud.place_row(file) for file in there],
        )


def is_file(document, name, folder):
    file = file_of(document)
    return file is not None and (file.name, file.parentFolder.id) == (name, folder.id)


def saved_file(document):
    if not cloud_id(document):
        return {"fileId": None, "uploading": True}
    file = document.dataFile
    return {
        "fileId": file.id,
        "fileName": f"{file.name}.{file.fileExtension}",
        "versionId": file.versionId,
        "versionNumber": file.versionNumber,
    }


def walk_cloud_tree(app, args):
    folder = cloud_places.folder(app, *asked_place(args))
    return found_files([folder], lambda file: True, arguments.number(args, "limit", 500))


def search_cloud_files(app, args):
    query = arguments.text(args, "query").strip().casefold()
    limit = arguments.number(args, "limit", 50)
    return found_files(roots(app, args), lambda file: query in file.name.casefold(), limit)


def list_installed_libraries(app, args):
    answer = found_files(roots(app, args), lambda file: file.fileExtension == "flbr", 1000)
    answer["data"]["libraries"] = answer["data"].pop("files")
    return answer


def roots(app, args):
    """The root folder of the project that is named, else of every project."""
    name, _ = asked_place(args)
    projects = [cloud_places.project(app, name)] if name else cloud_places.projects(app)
    return [project.rootFolder for project in projects]


def found_files(folders, wanted, limit):
    walk = cloud.Walk()
    found = []
    for place, file in walk.files(folders):
        if wanted(file):
            found.append({**cloud.row(file), **place})
            if len(found) >= limit:
                break
    return success({"files": found, "count": len(found), "complete": walk.complete})


def newer_in_cloud(app, args):
    newer = [files_on_disk.newer_in_cloud(app, full_path(path)) for path in arguments.texts(args, "files")]
    return success({"newer": [{"path": cloud_places.path_of(one), **cloud.row(one)} for one in newer if one]})


def cleanup_cloud_files(app, args):
    if "files" not in args:
        walk = cloud.Walk()
        files = [cloud.row(file) for _, file in walk.files(roots(app, args)) if made_by_us(file)]
        return success({"deleted": [], "kept": [], "candidates": files, "complete": walk.complete})
    deleted, kept = [], []
    open_ids = {file.id for file in map(file_of, app.documents) if file}
    rows = args["files"] if isinstance(args["files"], list) else [args["files"]]
    ids = [one.get("id") if isinstance(one, dict) else one for one in rows]  # as the candidates were told
    for id in arguments.texts({"files": ids}, "files"):
        file = cloud.file_by_id(app, id)
        if not made_by_us(file):
            kept.append({"id": id, "why": "it may hold somebody's work"})
        elif file.id in open_ids:
            kept.append({"id": id, "why": "it is open"})
        else:
            deleted.append(cloud.row(file))
            file.deleteMe()
    return success({"deleted": deleted, "kept": kept, "candidates": []})


def made_by_us(file):
    """Whether no version holds anybody's work. That this system has saved it doesn't tell: people ask it to."""
    versions = list(file.versions)
    return bool(versions) and all(OURS.search(version.description or "") for version in versions)


COMMANDS = {
    "list_cloud_projects": list_cloud_projects,
    "list_cloud_files": list_cloud_files,
    "create_cloud_folder": create_cloud_folder,
    "save_to_cloud": save_to_cloud,
    "walk_cloud_tree": walk_cloud_tree,
    "search_cloud_files": search_cloud_files,
    "list_installed_libraries": list_installed_libraries,
    "newer_in_cloud": newer_in_cloud,
    "cleanup_cloud_files": cleanup_cloud_files,
}
