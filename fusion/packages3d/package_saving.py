"""Saving a 3D package straight into the cloud, into a folder of the program's own. No dialog comes up."""

import contextlib
import time

import adsk

from clock import sleep
from cloud_places import is_name_taken, made_child, make_folder, told
from refusals import Refused

_DESCRIPTION = "3d package (footprint+chip)"
_NEW_PROJECT = "Zurn"


def destination(app, args, report):
    """The task's folder, made when missing. What went wrong on the way is noted in `report`."""
    task = args["task"]
    if not args["projectName"]:
        project = _usual_project(app, args["defaultProjectId"], report)
        return made_child(made_child(project.rootFolder, args["workFolder"]), task)
    try:
        folder, new = make_folder(app, args["projectName"], args["folderPath"].strip("/\\ ") or args["workFolder"])
    except Refused as refused:
        told_of = {key: refused.answer[key] for key in ("errorCode", "candidates") if key in refused.answer}
        report.update(told_of, projectName=args["projectName"])
        raise RuntimeError(str(refused)) from None
    if folder.name != task:  # else it is the place that an earlier package was told to be in
        folder = made_child(folder, task)
    report["savedTo"] = {**told(folder), **new}
    return folder


def save(document, name, folder, report):
    """Never over a file of that name: then the time is added to it, and the report has renamedTo."""
    later = name + time.strftime("-%m%d%H%M%S")
    for free_name in [name, later, *(f"{later}-{number}" for number in range(2, 10))]:
        try:
            saved = document.saveAs(free_name, folder, _DESCRIPTION, "")
            break
        except Exception as error:
            if not is_name_taken(error):
                raise
    else:
        raise RuntimeError(f"the folder has files called {name} already")
    if free_name != name:
        report["renamedTo"] = free_name
    if not saved:
        raise RuntimeError(f"Fusion did not save {free_name}")


def wait_for_cloud_id(document):
    """Until the upload is through, a file's id is the path of its local copy. That is answered after a minute."""
    file_id = None
    for _ in range(40):
        with contextlib.suppress(Exception):  # There is no file in the first moments.
            file_id = document.dataFile.id
        if file_id and "dm.lineage:" in file_id:
            break
        _pause(1.5)
    return file_id


def _pause(seconds):
    adsk.doEvents()
    sleep(seconds)


@contextlib.contextmanager
def _noting(report, key):
    try:
        yield
    except Exception as error:
        report[key] = str(error)[:60]


def _projects(app):
    for hub in app.data.dataHubs:
        yield from hub.dataProjects


def _usual_project(app, default_id, report):
    """The active one, the installation's, any that works, or a new one: a new account may have none."""
    with _noting(report, "projErr"):
        if project := app.data.activeProject:
            return project
    with _noting(report, "projErr"):
        for project in _projects(app):
            if project.id == default_id or project.name == "Main":
                return project
    with _noting(report, "projErr2"):
        for project in _projects(app):
            with contextlib.suppress(Exception):
                if project.rootFolder:
                    return project
        for hub in app.data.dataHubs:
            with _noting(report, "createErr"):
                if project := hub.dataProjects.add(_NEW_PROJECT):
                    return project
    report["errorCode"] = "no_cloud_project"
    raise RuntimeError("no usable cloud project on this account")
