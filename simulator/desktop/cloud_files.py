"""The cloud's services for files: hubs, projects, folders, files with versions, and the storage behind them."""

import base64
import secrets
import time
from pathlib import PurePath

import clock
from cloud import Cloud

_BUCKET = "wip.dm.prod"
_PAGE = 20  # The cloud's own pages hold up to 200.
_EDITOR = "Alex Sample"
# Fusion's own files go by their name alone.
_FUSION = {"f3d", "f3z", "fsch", "fbrd", "flbr", "fprj"}


class Files:
    def __init__(self, folder):
        self._cloud = Cloud(folder)
        self._stored = {}  # Bytes on their way into the cloud, by the object's name; None while only reserved
        self._signed = {}  # What an address of the storage stands for: ("get", bytes) or ("put", name)

    def answer(self, request, settings):
        """(status, body)"""
        steps = request.parts()
        try:
            if steps[0] == "project":  # /project/v1/hubs/...
                return self._hubs(request, steps[3:])
            if steps[0] == "oss":  # /oss/v2/buckets/BUCKET/objects/NAME/...
                return self._object(request, steps[5])
            project = self._find_project(steps[3])  # /data/v1/projects/ID/...
            if request.method == "POST":
                return self._make(request, project, steps[4:])
            return self._read_from(request, project, steps[4:], settings)
        except (KeyError, IndexError, StopIteration):
            return 404, {"errors": [{"status": "404", "code": "NOT_FOUND", "detail": f"nothing at {request.path}"}]}

    # Hubs, projects and folders

    def _hubs(self, request, steps):
        hubs = self._cloud.places()
        if not steps:
            return _list(_place(hub, "hubs") for hub in hubs)
        hub = _by_id(hubs, steps[0])
        if len(steps) == 2:
            return _page(request, hub.places(), lambda project: _place(project, "projects"))
        return _list([_place(_by_id(hub.places(), steps[2]), "folders")])

    def _find_project(self, id):
        return next(project for hub in self._cloud.places() for project in hub.places() if project.id == id)

    def _make(self, request, project, steps):
        """KeyError for what can't be made."""
        make = {"storage": self._reserve_storage, "folders": self._make_folder, "items": self._make_file}
        return make["/".join(steps)](project, request.json())

    def _read_from(self, request, project, steps, settings):
        kind, id, *what = steps
        if kind == "folders":
            folder = _find_folder(project, id)
            if not what:
                return 200, {"data": _place(folder, "folders")}
            return (self._contents if what == ["contents"] else self._search)(request, folder, settings)
        file = self._cloud.find_file(id)
        if not file or file not in _files_below(project):
            raise KeyError(id)
        if what == ["versions"]:
            numbers = range(file.version, 0, -1)
            return _page(request, numbers, lambda number: _version(file, number, settings))
        if what == ["tip"]:
            return 200, {"data": _version(file, file.version, settings)}
        if kind == "versions" and not what:
            return 200, {"data": _version(file, file.version_ids().index(id) + 1, settings)}
        return 200, {"data": _item(file)}

    def _contents(self, request, folder, settings):
        """The latest version of each file comes along."""
        places, files = folder.places(), folder.files()

        def element(inside):
            return _place(inside, "folders") if inside in places else _item(inside)

        status, body = _page(request, places + files, element)
        shown = {item["id"] for item in body["data"]}
        return status, body | {"included": [_version(f, f.version, settings) for f in files if f.id in shown]}

    def _search(self, request, folder, settings):
        """The index: the latest version of every file below the folder. It learns of new names late."""
        known = [file for file in _files_below(folder) if _display_name(file) not in settings["cloud_not_indexed"]]
        return _page(request, known, lambda file: _version(file, file.version, settings))

    def _reserve_storage(self, project, body):
        stored = secrets.token_hex(8) + PurePath(body["data"]["attributes"]["name"]).suffix
        self._stored[stored] = None
        return 201, {"data": {"type": "objects", "id": f"urn:adsk.objects:os.object:{_BUCKET}/{stored}"}}

    def _make_folder(self, project, body):
        data = body["data"]
        parent = _find_folder(project, data["relationships"]["parent"]["data"]["id"])
        name = data["attributes"]["name"]
        if parent.find(name):
            return _conflict(name)
        return 201, {"data": _place(parent.make(name), "folders")}

    def _make_file(self, project, body):
        data, version = body["data"], body["included"][0]
        folder = _find_folder(project, data["relationships"]["parent"]["data"]["id"])
        name = PurePath(data["attributes"]["displayName"])
        if folder.file(name.stem, name.suffix[1:]):
            return _conflict(name.name)
        stored = version["relationships"]["storage"]["data"]["id"].rpartition("/")[2]
        file = folder.save(name.stem, name.suffix[1:], self._stored.pop(stored))
        return 201, {"data": _item(file)}

    # Storage: the services hand out addresses that are good by themselves

    def _object(self, request, name):
        if request.path.endswith("signeds3download"):
            return 200, {"url": self._sign(request, ("get", self._read(name)))}
        if name not in self._stored:
            raise KeyError(name)
        if request.method == "GET":
            return 200, {"uploadKey": name, "urls": [self._sign(request, ("put", name))]}
        return (200, {"objectKey": name}) if self._stored[name] is not None else (400, {"reason": "nothing uploaded"})

    def _read(self, name):
        """Of a file in the cloud the storage knows its id and version."""
        file_id, _, number = name.partition(".v")
        file = next(file for file in self._cloud.all_files() if file.id.endswith(file_id))
        return file.read(int(number))

    def _sign(self, request, what):
        number = secrets.token_urlsafe(12)
        self._signed[number] = what
        return f"{request.origin}/storage/{number}?signature=sim"

    def storage(self, request):
        kind, what = self._signed.get(request.parts()[1], (None, None))
        if "authorization" in request.headers:  # As the real storage does, when there is a signature already.
            return 400, {"code": "InvalidArgument", "message": "Only one auth mechanism allowed"}
        if kind == "get" and request.method == "GET":
            return 200, what
        if kind == "put" and request.method == "PUT":
            self._stored[what] = request.body
            return 200, b""
        return 403, {"code": "AccessDenied"}


def _list(elements):
    return 200, {"jsonapi": {"version": "1.0"}, "data": list(elements)}


def _page(request, elements, describe):
    """One page of a list, with a link to the next."""
    page = int(request.query.get("page[number]", 0))
    status, body = _list(describe(element) for element in elements[page * _PAGE:(page + 1) * _PAGE])
    if len(elements) > (page + 1) * _PAGE:
        body["links"] = {"next": {"href": f"{request.origin}{request.path}?page[number]={page + 1}"}}
    return status, body


def _conflict(name):
    return 409, {"errors": [{"status": "409", "code": "CONFLICT", "detail": f"{name} exists already"}]}


def _by_id(places, id):
    return next(place for place in places if place.id == id)


def _find_folder(project, id):
    waiting = [project]
    while waiting:
        place = waiting.pop()
        if place.folder_id == id:
            return place
        waiting += place.places()
    raise KeyError(id)


def _files_below(place):
    return place.files() + [file for inside in place.places() for file in _files_below(inside)]


def _place(place, type):
    """A folder names its parent; that of a project's top folder lists nothing."""
    attributes = {"name": place.name, "displayName": place.name}
    if type != "folders":
        return {"type": type, "id": place.id, "attributes": attributes}
    parent = {"data": {"type": "folders", "id": place.parent.folder_id}}
    return {"type": type, "id": place.folder_id, "attributes": attributes, "relationships": {"parent": parent}}


def _display_name(file):
    return file.name if file.extension in _FUSION else f"{file.name}.{file.extension}"


def _time_text(at):
    return time.strftime("%Y-%m-%dT%H:%M:%S", time.gmtime(at)) + f".{int(at % 1 * 1e7):07}Z"


def _times(file, number):
    versions = file.record()["versions"]
    return {
        "createTime": _time_text(versions[0]["at"]),
        "createUserName": _EDITOR,
        "lastModifiedTime": _time_text(versions[number - 1]["at"]),
        "lastModifiedUserName": _EDITOR,
    }


def _item(file):
    return {
        "type": "items",
        "id": file.id,
        "attributes": {"displayName": _display_name(file), **_times(file, file.version)},
        "relationships": {
            "tip": {"data": {"type": "versions", "id": file.version_id(file.version)}},
            "parent": {"data": {"type": "folders", "id": file.parent.folder_id}},
        },
    }


def _version(file, number, settings):
    stored = f"{file.id.rpartition(':')[2]}.v{number}"
    return {
        "type": "versions",
        "id": file.version_id(number),
        "attributes": {
            "displayName": _display_name(file),
            "name": f"{file.name}.{file.extension}",
            "versionNumber": number,
            "storageSize": len(file.read(number)),
            **_times(file, number),
        },
        "relationships": {
            "storage": {"data": {"type": "objects", "id": f"urn:adsk.objects:os.object:{_BUCKET}/{stored}"}},
            **_thumbnail(file, number, settings["thumbnail_seconds"]),
        },
    }


def _thumbnail(file, number, seconds):
    """The cloud takes that long to draw a version of one of Fusion's files; with None it never does."""
    saved_at = file.record()["versions"][number - 1]["at"]
    if file.extension not in _FUSION or seconds is None or clock.now() < saved_at + seconds:
        return {}
    id = base64.urlsafe_b64encode(file.version_id(number).encode()).decode().rstrip("=")
    return {"thumbnails": {"data": {"type": "thumbnails", "id": id}}}
