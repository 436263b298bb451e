"""Folders and files that the add-in shares with the program."""

import os
import tempfile
import uuid

from .replies import to_json


def temp_folder():
    return os.environ.get("TEMP") or tempfile.gettempdir()


def plain_temp_folder():
    """A folder for temporary files without a blank in its path, where a text command would end it.

    The user's own temporary folder has one when the user's name does.
    """
    own, public = os.environ.get("LOCALAPPDATA"), os.environ.get("PUBLIC")
    candidates = [temp_folder(), own, public, os.path.abspath(os.sep)]
    return next((folder for folder in candidates if folder and " " not in folder and os.access(folder, os.W_OK)), None)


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
        os.replace(temporary, path)
    except OSError:
        if os.path.exists(temporary):
            os.remove(temporary)
        raise
