"""Projects and folders in the cloud: the words that answers have for them, and what a caller means by such a word.

Answers tell a place as `project`, the project's name, and `folder`, the path below its top: "Boards/2026", or "" for
the top itself. Callers post the same as projectName and folderPath. A file's `path` begins with the name of its
project, so a folderPath may do that, too.
"""

from .clock import sleep
from .open_documents import identity, open_tabs
from .refusals import Refused, several_fit, the_one

WHICH_PROJECT = "Pass the id of the one that you mean as projectName."
WHICH_FOLDER = "Pass the `project` of the one that you mean as projectName, and its `folder` as folderPath."


def told(folder):
    """{project, folder}, as every answer tells a place; both are None while the cloud is out of reach."""
    try:
        names, place = [], folder
        while not place.isRoot:
            names.insert(0, place.name)
            place = place.parentFolder
        return {"project": folder.parentProject.name, "folder": "/".join(names)}
    except RuntimeError:
        return {"project": None, "folder": None}


def inside(place, folder):
    """The same for a folder right below the `place` that was told."""
    return {**place, "folder": f"{place['folder']}/{folder.name}".lstrip("/")}


def path_of(file):
    """Where a file lies in the cloud, as "Project/folder/name.fsch"; None while the cloud is out of reach."""
    place = whole_path(file.parentFolder)
    return place and f"{place}/{full_name(file)}"


def whole_path(folder):
    """The same for a folder, for texts."""
    place = told(folder)
    return place["project"] and "/".join(filter(None, place.values()))


def full_name(file):
    return f"{file.name}.{file.fileExtension}"


def hubs(app):
    return list(app.data.dataHubs)


def projects(app):
    """Those of the active hub first."""
    active = app.data.activeHub
    ordered = sorted(hubs(app), key=lambda hub: hub.id != active.id)
    return [project for hub in ordered for project in hub.dataProjects]


def project(app, name=None, home=None):
    """The project of that name, or with that id; without a name `home`, else the active one.

    `home` is also meant where another hub has a project of its name.
    """
    if not name:
        return home or app.data.activeProject
    wanted = name.strip()
    everywhere = [(hub, one) for hub in hubs(app) for one in hub.dataProjects]
    named = [pair for pair in everywhere if wanted in (pair[1].id, pair[1].name)]
    named = named or [pair for pair in everywhere if _same(pair[1].name, wanted)]
    own = [pair for pair in named if home and pair[1].id == home.id]
    found = the_one("project", name, own or named, _project_row, WHICH_PROJECT)
    if not found:
        raise Refused(
            "project_not_found",
            f"No project named '{name}' in this Autodesk hub.",
            _hint="fusion_list_cloud_projects shows the exact names.",
        )
    return found[1]


def _project_row(found):
    hub, one = found
    return {"id": one.id, "name": one.name, "hub": hub.name}


def find_folder(app, project_name=None, path=None, home=None):
    """The folder that a caller means, or None. For `home` see project()."""
    return _find(app, project_name, path, home)[0]


def folder(app, project_name=None, path=None):
    found, start, names = _find(app, project_name, path)
    if not found:
        raise Refused("folder_not_found", f"Cloud folder '{'/'.join(names)}' not found in '{start.name}'.")
    return found


def make_folder(app, project_name=None, path=None, home=None):
    """Like folder(), but makes what is missing. Returns the folder, and {newFolder} for the answer, if any was made.

    That is the topmost of them, so that a caller sees which one he has misspelt.
    """
    found, start, names = _find(app, project_name, path, home, is_new=True)
    if found:
        return found, {}
    found, new = start.rootFolder, {}
    for name in names:
        there = child(found, name)
        found = there or made_child(found, name)
        if not there:
            new = new or {"newFolder": told(found)["folder"]}
    return found, new


def _find(app, project_name, path, home=None, is_new=False):
    """The folder or None, and where it would be made: its project and the names of the way there.

    A new folder's name may be that of another project. The caller is asked then: nothing is made for what exists.
    Where the way begins with a folder of the project, that is meant.
    """
    start = project(app, project_name, home)
    names = _steps(path)
    found = _below(start, names)
    if found:
        return found, start, names
    everywhere = projects(app)
    if names[0] in [one.id for one in everywhere]:
        raise Refused("bad_args", f"{names[0]} is a project's id, and no folder.", _hint="Pass it as projectName.")
    if names[0] in map(identity, open_tabs(app)):
        raise Refused("bad_args", f"{names[0]} is a document's id, and no folder.", _hint="Pass it as documentId.")
    others = [one for one in ([start] if project_name else everywhere) if _same(one.name, names[0])]
    near = [one for one in (start, app.data.activeProject) if one.id in [other.id for other in others]]
    certain = near[:1] if is_new and not names[1:] else others
    there = list(filter(None, (_below(one, names[1:]) for one in certain)))
    found = the_one("cloud_folder", path, there, told, WHICH_FOLDER)
    begins_here = is_new and child(start.rootFolder, names[0])
    if begins_here and (project_name or not found):
        return None, start, names
    if near:
        start, names = near[0], names[1:]
    elif others and is_new and (begins_here or not found):
        places = [(start, names), *((one, names[1:]) for one in others)]
        rows = [{"project": one.name, "folder": "/".join(below)} for one, below in places]
        raise several_fit("cloud_folder", path, rows, WHICH_FOLDER)
    return found, start, names


def _steps(path):
    path = (path or "").strip()
    if path.startswith("urn:"):
        raise Refused(
            "bad_args",
            f"{path} is an id, and a folder is named by its path, such as Boards/2026.",
            _hint="fusion_list_cloud_files lists the `folders` of a project as folderPath takes them.",
        )
    return [name.strip() for name in path.replace("\\", "/").split("/") if name.strip()]


def _below(project, names):
    """The folder at that path, or that of the file there; None without one."""
    folder = project.rootFolder
    for number, name in enumerate(names, 1):
        next_folder = child(folder, name)
        if not next_folder:
            is_file = number == len(names) and "." in name and name in map(full_name, folder.dataFiles)
            return folder if is_file else None
        folder = next_folder
    return folder


def child(folder, name):
    """The folder of that name inside; with another letter case or blanks round it only where none is called so."""
    folders = list(folder.dataFolders)
    exact = [one for one in folders if one.name == name]
    return next(iter(exact or [one for one in folders if _same(one.name, name)]), None)


def made_child(folder, name):
    """The same, made when it is missing. The cloud may know of a folder for some seconds before it lists it."""
    import adsk  # not at the top: this file's errors are answered where there is no Fusion too

    for _ in range(4):
        if found := child(folder, name):
            return found
        try:
            return folder.dataFolders.add(name)
        except RuntimeError as error:
            if not is_name_taken(error):
                raise
        adsk.doEvents()
        sleep(2)
    raise RuntimeError(f"cloud folder {name} exists but cannot be resolved")


def is_name_taken(error):
    return "CB_NAE" in str(error) or "same name" in str(error)


def _same(name, other):
    return name.strip().casefold() == other.strip().casefold()
