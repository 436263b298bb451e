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
    """Runs every add-in whose manifest says `runOnStartup`, each name once. Answers {name: module}."""
    running = {}
    for folder in addin_folders():
        for manifest in sorted(folder.glob("*/*.manifest")):
            name = manifest.parent.name
            if name in running or not _runs_on_startup(manifest):
                continue
            module = _start(name, manifest.parent / (name + ".py"))
            if module:
                running[name] = module
    return running


def stop_addins(running):
    for name, module in running.items():
        if hasattr(module, "stop"):
            try:
                module.stop({"IsApplicationClosing": True})
            except Exception:
                print(f"add-in {name} failed to stop", file=sys.stderr)
                traceback.print_exc()


def _runs_on_startup(manifest):
    try:
        return json.loads(manifest.read_text("utf-8-sig")).get("runOnStartup") is True
    except (OSError, ValueError, AttributeError):
        print(f"unreadable manifest {manifest}", file=sys.stderr)
        return False


def _start(name, path):
    """Null when the add-in can't be loaded or its run() raises: Fusion then goes on without it."""
    try:
        spec = importlib.util.spec_from_file_location(name, path)
        module = importlib.util.module_from_spec(spec)
        # Fusion puts an add-in's own folder on the path, so that it can import its neighbours.
        sys.path.insert(0, str(path.parent))
        sys.modules[name] = module
        spec.loader.exec_module(module)
        module.run({"IsApplicationStartup": True})
        return module
    except Exception:
        print(f"add-in {name} failed to start", file=sys.stderr)
        traceback.print_exc()
        return None
