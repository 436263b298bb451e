"""Files in the user's Autodesk hub: hubs hold projects, projects hold folders, folders hold files."""

import re

import adsk

from . import clock
from .open_documents import folder_of
from .refusals import the_one
from .replies import CommandFailed

ELECTRONICS_DESIGNS = ("fprj", "fsch", "fbrd")
OWN_FILES = ("f3d", "f3z", "flbr")  # Fusion's, as against a STEP model beside them

# How far a running walk through the cloud has come; the server's /status shows it.
walk_progress = None


def hubs(app):
    return list(app.data.dataHubs)


def projects(app):
    """Those of the active hub first."""
    active = app.data.activeHub
    ordered = sorted(hubs(app), key=lambda hub: hub.id != active.id)
    return [project for hub in ordered for project in hub.dataProjects]


def project(app, name=None):
    """The project of that name, or with that id; without a name the active one."""
    if not name:
        return app.data.activeProject
    wanted = name.strip()
    everywhere = [(hub, one) for hub in hubs(app) for one in hub.dataProjects]
    named = [pair for pair in everywhere if wanted in (pair[1].id, pair[1].name)]
    named = named or [pair for pair in everywhere if pair[1].name.casefold() == wanted.casefold()]
    found = the_one("project", name, named, _project_row, "Pass the id of the one that you mean as projectName.")
    if not found:
        raise CommandFailed(
            f"No project named '{name}' in this Autodesk hub.",
            "project_not_found",
            "fusion_list_cloud_projects shows the exact names.",
        )
    return found[1]


def _project_row(found):
    hub, one = found
    return {"id": one.id, "name": one.name, "hub": hub.name}


def path_parts(path):
    return [part.strip() for part in (path or "").replace("\\", "/").split("/") if part.strip()]


def child(folder, name):
    return next((child for child in folder.dataFolders if child.name.casefold() == name.casefold()), None)


def folder(start, path):
    """The folder at `path` below `start`."""
    for name in path_parts(path):
        below = child(start, name)
        if not below:
            raise CommandFailed(f"Cloud folder '{name}' not found in '{start.name}'.", "folder_not_found")
        start = below
    return start


def make_folder(start, path):
    """Like folder(), but makes what is missing. Returns the folder and whether all of it was there."""
    existed = True
    for name in path_parts(path):
        below = child(start, name)
        if not below:
            below = start.dataFolders.add(name)
            existed = False
        start = below
    return start, existed


def file_by_id(app, urn):
    """The file with this id; the id of one of its versions will do."""
    version = re.fullmatch(r"(urn:[^:]+):fs\.file:vf\.([^?]+)(\?.*)?", urn.strip())  # first the hub's region
    try:
        file = app.data.findFileById(f"{version[1]}:dm.lineage:{version[2]}" if version else urn.strip())
    except RuntimeError as error:
        raise CommandFailed(f"Cloud file {urn} not found: {error}", "file_not_found") from None
    if file is None:
        raise CommandFailed(f"Cloud file {urn} not found", "file_not_found")
    return file


def row(file):
    return {
        "name": file.name,
        "id": file.id,
        "fileExtension": file.fileExtension,
        "versionNumber": file.latestVersionNumber,
    }


def place_row(file):
    """For a caller who has to tell it from its namesakes."""
    return {
        "fileId": file.id,
        "name": f"{file.name}.{file.fileExtension}",
        "folder": folder_of(file),
        "versionNumber": file.latestVersionNumber,
        "modifiedAt": int(file.dateModified),
    }


class Walk:
    """Goes through folders and everything below them, and lets Fusion draw in between.

    It ends after `seconds`, because the caller's patience ends too; `complete` then stays False.
    """

    def __init__(self, seconds=150):
        self._deadline = clock.now() + seconds
        self.complete = False

    def files(self, folders):
        """Every (path of the folder, file)."""
        global walk_progress
        walk_progress = {"folders": 0, "files": 0, "at": ""}
        waiting = [(folder, "") for folder in reversed(folders)]
        try:
            while waiting:
                if clock.now() > self._deadline:
                    return
                folder, path = waiting.pop()
                walk_progress["folders"] += 1
                walk_progress["at"] = path or folder.name
                for file in folder.dataFiles:
                    walk_progress["files"] += 1
                    yield path, file
                waiting += [(below, f"{path}/{below.name}".lstrip("/")) for below in reversed(list(folder.dataFolders))]
                adsk.doEvents()
            self.complete = True
        finally:
            walk_progress = None
