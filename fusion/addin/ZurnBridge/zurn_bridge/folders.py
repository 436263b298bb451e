"""Folders and files that the add-in shares with the program."""

import os
import uuid

from .host_files import move_over
from .replies import to_json


def make(folder):
    """The folder, made with all its parents when it is missing."""
    os.makedirs(folder or ".", exist_ok=True)
    return folder


def journal_folder():
    """Where the program keeps the journal of mechanical operations."""
    home = os.environ.get("USERPROFILE") or os.environ.get("HOME") or os.path.expanduser("~")
    local = os.environ.get("LOCALAPPDATA") or os.path.join(home, "AppData", "Local")
    return os.path.join(local, "Zurn", "Velquin", "mechanical")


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
