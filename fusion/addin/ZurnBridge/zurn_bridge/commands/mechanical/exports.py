"""The design as a file, which appears whole or not at all."""

import contextlib
import os
import shutil
import uuid
from typing import NamedTuple

import adsk.fusion

from ... import arguments, folders, host_files
from ...replies import CommandFailed
from ..models import mesh_options


class Format(NamedTuple):
    options: str  # the export manager's method
    extension: str
    is_mesh: bool = False  # those take the geometry first


# Fusion's interface exports neither FBX nor SketchUp files.
FORMATS = {
    "step": Format("createSTEPExportOptions", ".step"),
    "stl": Format("createSTLExportOptions", ".stl", is_mesh=True),
    "3mf": Format("createC3MFExportOptions", ".3mf", is_mesh=True),
    "f3d": Format("createFusionArchiveExportOptions", ".f3d"),
    "iges": Format("createIGESExportOptions", ".igs"),
    "sat": Format("createSATExportOptions", ".sat"),
    "smt": Format("createSMTExportOptions", ".smt"),
    "usdz": Format("createUSDExportOptions", ".usdz"),
}


def formats():
    """Those that this Fusion has."""
    return [name for name, kind in FORMATS.items() if hasattr(adsk.fusion.ExportManager, kind.options)]


def check(model, args):
    if args["format"] not in formats():
        error = f"This Fusion's interface exports no {args['format']} files."
        raise CommandFailed(error, "format_not_available", exportFormats=formats())
    destination(args)


def destination(args):
    path = arguments.plain_path(args["path"])
    if not os.path.isabs(path) or path.endswith("/") or os.path.isdir(path):
        raise CommandFailed(f"'{path}' is not the absolute path of a file.", "invalid_input")
    if os.path.lexists(path) and args.get("overwrite") is not True:
        raise CommandFailed(f"There is a file at {path} already.", "file_exists", "Pass overwrite true to replace it.")
    return path


@contextlib.contextmanager
def draft_folder(parent):
    """Not one of tempfile's: on Windows, what is made in those stays closed to other users wherever it is moved."""
    folder = folders.make(os.path.join(parent, f".zurn-export-{uuid.uuid4().hex[:12]}"))
    try:
        yield folder
    finally:
        shutil.rmtree(folder, ignore_errors=True)  # a virus scanner may hold it; the export is done all the same


def export(model, args):
    kind, manager = FORMATS[args["format"]], model.design.exportManager
    folder, name = os.path.split(destination(args))
    with draft_folder(folder) as beside:
        draft = os.path.join(beside, os.path.splitext(name)[0] + kind.extension)  # Fusion adds one that is missing
        create = getattr(manager, kind.options)
        done = manager.execute(mesh_options(create, model.design, draft) if kind.is_mesh else create(draft))
        size = os.path.getsize(draft) if done and os.path.isfile(draft) else 0
        if not size:
            raise CommandFailed(f"Fusion did not write {name}.", "export_failed")
        with open(draft, "r+b") as file:
            os.fsync(file.fileno())
        path = destination(args)  # an export can take minutes, and somebody may have taken the name
        host_files.move_over(draft, path)
    return {"path": path, "format": args["format"], "bytes": size}
