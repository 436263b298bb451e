"""Files in the user's Autodesk hub. Which project and folder a caller means is in cloud_places.py."""

import re

import adsk

from . import clock
from .cloud_places import full_name, inside, told
from .replies import CommandFailed

ELECTRONICS_DESIGNS = ("fprj", "fsch", "fbrd")
OWN_FILES = ("f3d", "f3z", "flbr")  # Fusion's, as against a STEP model beside them
EAGLE_FILES = ("sch", "brd", "lbr")  # which become Fusion's when they are saved to the cloud

# How far a running walk through the cloud has come; the server's /status shows it.
walk_progress = None


def file_id(urn):
    """That of the file, also where the id of one of its versions was given."""
    version = re.fullmatch(r"(urn:[^:]+):fs\.file:vf\.([^?]+)(\?.*)?", urn.strip())  # first the hub's region
    return f"{version[1]}:dm.lineage:{version[2]}" if version else urn.strip()


def file_by_id(app, urn):
    """The file with this id; the id of one of its versions will do."""
    try:
        file = app.data.findFileById(file_id(urn))
    except RuntimeError as error:
        raise CommandFailed(f"Cloud file {urn} not found: {error}", "file_not_found") from None
    if file is None:
        raise CommandFailed(f"Cloud file {urn} not found", "file_not_found")
    return file


def asked_version(urn):
    """The number of the version whose id was given; None for a file's id."""
    number = re.search(r"\?version=(\d+)$", urn.strip())
    return number and int(number[1])


def design_files(file, kind=None):
    """Those of its design, which share its folder and name. Of one `kind` Fusion may have made several."""
    there = [one for one in file.parentFolder.dataFiles if one.name == file.name]
    return [one for one in there if kind in (None, one.fileExtension)]


def own_name(name):
    """A file's name as Fusion keeps it: without the ending, which answers tell of it or its local file has."""
    stem, dot, ending = name.strip().rpartition(".")
    return stem if dot and stem and ending.lower() in (*ELECTRONICS_DESIGNS, *OWN_FILES, *EAGLE_FILES) else name.strip()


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
        "name": full_name(file),
        **told(file.parentFolder),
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
        """Every ({project, folder}, file)."""
        global walk_progress
        walk_progress = {"folders": 0, "files": 0, "at": ""}
        waiting = [(folder, told(folder)) for folder in reversed(folders)]
        try:
            while waiting:
                if clock.now() > self._deadline:
                    return
                folder, place = waiting.pop()
                walk_progress["folders"] += 1
                walk_progress["at"] = place["folder"] or folder.name
                for file in folder.dataFiles:
                    walk_progress["files"] += 1
                    yield place, file
                waiting += [(below, inside(place, below)) for below in reversed(list(folder.dataFolders))]
                adsk.doEvents()
            self.complete = True
        finally:
            walk_progress = None
