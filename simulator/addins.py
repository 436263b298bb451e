"""Loads and unloads the add-ins that lie in Fusion's add-in folders."""

import importlib.util
import json
import os
import sys
import traceback
from pathlib import Path


def addin_folders():
    roaming = Path(os.environ["APPDATA"])
    return [roaming / "Autodesk/Autodesk Fusion 360/API/AddIns", roaming / "Autodesk/FusionAddins"]


def start_addins():
    """Runs every add-in whose manifest says `runOnStartup`, and answers their modules.

    A guess: one that lies in both folders runs twice.
    """
    manifests = [manifest for folder in addin_folders() for manifest in sorted(folder.glob("*/*.manifest"))]
    started = (_start(manifest.with_name(f"{manifest.parent.name}.py")) for manifest in filter(_runs, manifests))
    return [module for module in started if module]


def stop_addins(running):
    for module in running:
        if hasattr(module, "stop"):
            try:
                module.stop({"IsApplicationClosing": True})
            except Exception:
                print(f"add-in {module.__file__} failed to stop", file=sys.stderr)
                traceback.print_exc()


def _runs(manifest):
    try:
        return json.loads(manifest.read_text("utf-8-sig")).get("runOnStartup") is True
    except (OSError, ValueError, AttributeError):
        print(f"unreadable manifest {manifest}", file=sys.stderr)
        return False


def _start(path):
    """None when the add-in can't be loaded or its run() raises: Fusion then goes on without it."""
    try:
        spec = importlib.util.spec_from_file_location(path.as_posix(), path)
        module = importlib.util.module_from_spec(spec)
        # Fusion puts an add-in's own folder on the path, so that it can import its neighbours.
        sys.path.insert(0, str(path.parent))
        sys.modules[module.__name__] = module
        spec.loader.exec_module(module)
        module.run({"IsApplicationStartup": True})
        return module
    except Exception:
        print(f"add-in {path} failed to start", file=sys.stderr)
        traceback.print_exc()
        return None
