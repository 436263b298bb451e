"""The simulated Autodesk cloud: hubs, projects, folders and files with versions, as plain folders on disk.

    <root>/<hub>/<project>/<folder>/.../<name>.<extension>/item.json
                                                          /1, 2, ...     the versions

A test puts files there by hand or through these classes; whatever serves the cloud reads the disk anew each time.
"""

import hashlib
import itertools
import json
import os
import shutil
from pathlib import Path

import clock

DEFAULT_HUB, DEFAULT_PROJECT = "Alex Sample", "Admin Project"


def cloud_from_env():
    root = os.environ.get("ZURN_SIM_CLOUD") or Path(os.environ.get("USERPROFILE") or os.environ["HOME"]) / "cloud"
    return Cloud(root)


class Place:
    """A hub, a project or a folder: one folder on disk. Two places are equal when they are the same folder."""

    def __init__(self, path, parent=None):
        self.path = Path(path)
        self.parent = parent

    def __eq__(self, other):
        return isinstance(other, Place) and self.path == other.path

    def __hash__(self):
        return hash(self.path)

    @property
    def name(self):
        return self.path.name

    def key(self):
        """The part of the cloud's ids that tells this place from others; it doesn't change from run to run."""
        steps = self.path.parts[-self.depth():]
        return hashlib.sha1("/".join(steps).encode()).hexdigest()[:22]

    def depth(self):
        """0 for the cloud itself, 1 for a hub, 2 for a project."""
        return 0 if self.parent is None else self.parent.depth() + 1

    @property
    def id(self):
        kind = {1: "a.hub", 2: "a.project"}.get(self.depth())
        return kind + self.key() if kind else self.folder_id

    @property
    def folder_id(self):
        """A project's root folder is the project itself on disk."""
        return f"urn:adsk.wipprod:fs.folder:co.{self.key()}"

    def places(self):
        """The places right inside this one, by name."""
        return [Place(path, self) for path in sorted(self.path.iterdir()) if path.is_dir() and not _is_file(path)]

    def files(self):
        return [File(path, self) for path in sorted(self.path.iterdir()) if _is_file(path)]

    def find(self, name):
        return next((place for place in self.places() if place.name == name), None)

    def make(self, name):
        _check_name(name)
        (self.path / name).mkdir(parents=True, exist_ok=True)
        return Place(self.path / name, self)

    def file(self, name, extension):
        return next((file for file in self.files() if (file.name, file.extension) == (name, extension)), None)

    def save(self, name, extension, data, description=""):
        """Makes the file, or its next version."""
        file = self.file(name, extension)
        if file is None:
            return self.add(name, extension, data, description)
        file.add_version(data, description)
        return file

    def add(self, name, extension, data, description=""):
        """Makes a file, beside those that have the same name."""
        _check_name(name)
        paths = (self.path / f"{name}.{extension}{f' ({copy})' if copy else ''}" for copy in itertools.count())
        path = next(path for path in paths if not path.exists())
        path.mkdir(parents=True)
        file = File(path, self)
        # With its first version, since whoever finds the record takes the file to be there.
        file.add_version(data, description, {"id": _new_id(path), "name": name, "extension": extension, "versions": []})
        return file


class Cloud(Place):
    """All hubs. There is always one with a project, as in a new account."""

    def __init__(self, root):
        super().__init__(root)
        self.path.mkdir(parents=True, exist_ok=True)
        if not self.places():
            self.make(DEFAULT_HUB).make(DEFAULT_PROJECT)

    def first_project(self):
        return self.places()[0].places()[0]

    def all_files(self):
        """Every file of every hub."""
        waiting = self.places()
        while waiting:
            place = waiting.pop(0)
            yield from place.files()
            waiting += place.places()

    def find_file(self, id):
        """By the file's id or that of one of its versions; None when there is no such file."""
        return next((file for file in self.all_files() if id == file.id or id in file.version_ids()), None)


class File:
    def __init__(self, path, parent):
        self.path = Path(path)
        self.parent = parent

    def __eq__(self, other):
        return isinstance(other, File) and self.id == other.id

    def __hash__(self):
        return hash(self.id)

    def record(self):
        return json.loads((self.path / "item.json").read_text())

    def write_record(self, record):
        part = self.path / "item.json.part"
        part.write_text(json.dumps(record, indent=1))
        part.replace(self.path / "item.json")

    @property
    def id(self):
        return self.record()["id"]

    @property
    def name(self):
        return self.record()["name"]

    @property
    def extension(self):
        return self.record()["extension"]

    @property
    def version(self):
        """The number of the latest version."""
        return len(self.record()["versions"])

    def version_id(self, number):
        return f"{self.id.replace('dm.lineage:', 'fs.file:vf.')}?version={number}"

    def version_ids(self):
        return [self.version_id(number + 1) for number in range(self.version)]

    def read(self, number=None):
        return (self.path / str(number or self.version)).read_bytes()

    def add_version(self, data, description="", record=None):
        record = record or self.record()
        number = len(record["versions"]) + 1
        (self.path / str(number)).write_bytes(data)
        record["versions"].append({"at": clock.now(), "description": description})
        self.write_record(record)
        return number

    def remove(self):
        shutil.rmtree(self.path)


def _is_file(path):
    return (path / "item.json").exists()


def _new_id(path):
    return "urn:adsk.wipprod:dm.lineage:" + hashlib.sha1(f"{path}{clock.now()}".encode()).hexdigest()[:22]


def _check_name(name):
    if not name or name in (".", "..") or "/" in name or "\\" in name:
        raise ValueError(f"The cloud takes no file or folder named {name!r}.")
