"""Folders and files that the add-in shares with the program."""

import os
import time
import uuid

from . import clock
from .host_files import free_path, move_over
from .replies import to_json


def make(folder):
    """The folder, made with all its parents when it is missing."""
    os.makedirs(folder or ".", exist_ok=True)
    return folder


def home():
    return os.environ.get("USERPROFILE") or os.environ.get("HOME") or os.path.expanduser("~")


def rescued_work():
    """Where copies of unsaved work lie, each rescue in a folder of its own."""
    return os.path.join(home(), ".zurn", "recovery", "fusion")


def replaced_rules():
    """Where the design rules lie that others have taken the place of."""
    return os.path.join(home(), ".zurn", "recovery", "rules")


def new_rescue_folder():
    stamp = time.strftime("%Y%m%d_%H%M%S", time.localtime(clock.now()))
    return make(free_path(os.path.join(rescued_work(), stamp)))


def note_rescue(what):
    """A line in the ledger there, from which the program's answers tell."""
    now = clock.now()
    at = time.strftime("%Y-%m-%d %H:%M:%S", time.localtime(now))
    line = {"at": at, "epoch": round(now, 1), "action": "work_copied", "pid": os.getpid(), **what}
    with open(os.path.join(rescued_work(), "actions.jsonl"), "a", encoding="utf-8") as file:
        file.write(to_json(line) + "\n")


def state_folder():
    """For what outlives Fusion, and is no user's."""
    local = os.environ.get("LOCALAPPDATA") or os.path.join(home(), "AppData", "Local")
    return os.path.join(local, "Zurn", "Velquin")


def journal_folder():
    """Where the program keeps the journal of mechanical operations."""
    return os.path.join(state_folder(), "mechanical")


def write_to_disk(file, value):
    file.write(to_json(value))
    file.flush()
    os.fsync(file.fileno())


def write_json(path, value):
    """Replaces the file in one step, so that a reader never sees half of it."""
    make(os.path.dirname(path))
    temporary = f"{path}.{uuid.uuid4().hex}.tmp"
    try:
        with open(temporary, "w", encoding="utf-8") as file:
            write_to_disk(file, value)
        move_over(temporary, path)
    except OSError:
        if os.path.exists(temporary):
            os.remove(temporary)
        raise
