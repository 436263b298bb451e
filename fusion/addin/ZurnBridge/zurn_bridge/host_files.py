"""Files on Fusion's machine, for the add-in and for the modules that are sent to it."""

import itertools
import os
import re
import tempfile
import time
import uuid

PAUSE = 0.05  # seconds
TRIES = 40


def temp_folder():
    return os.environ.get("TEMP") or tempfile.gettempdir()


def file_stem(name):
    """A design's name in that of a file. Only one without any ASCII letter or digit keeps those of its own script."""
    letters = "A-Za-z0-9_" if re.search("[A-Za-z0-9]", name) else r"\w"
    return re.sub(f"[^{letters}.-]", "_", name)


def plain_temp_folder():
    """A folder for temporary files without a blank in its path, where a text command would end it.

    The user's own temporary folder has one when the user's name does.
    """
    own, public = os.environ.get("LOCALAPPDATA"), os.environ.get("PUBLIC")
    candidates = [temp_folder(), own, public, os.path.abspath(os.sep)]
    return next((folder for folder in candidates if folder and " " not in folder and takes_folders(folder)), None)


def takes_folders(folder):
    """Tries it: on Windows, os.access says yes to every folder."""
    probe = os.path.join(folder, f"zurn-probe-{uuid.uuid4().hex}")
    try:
        os.mkdir(probe)
        os.rmdir(probe)
    except OSError:
        return False
    return True


def move_over(temporary, path):
    """os.replace, with patience: Windows refuses while anybody has either file open, as virus scanners briefly do."""
    for tries_left in reversed(range(TRIES)):
        try:
            return os.replace(temporary, path)
        except PermissionError as error:
            if not tries_left:
                reason = "it is write-protected, or another program holds it open"
                raise PermissionError(error.errno, reason, path) from error
            time.sleep(PAUSE)


def free_path(wanted):
    """NAME.ext, NAME-2.ext, NAME-3.ext …: the first that doesn't exist."""
    return next(path for path in _numbered(wanted) if not os.path.lexists(path))


def _numbered(wanted):
    stem, extension = os.path.splitext(wanted)
    return itertools.chain([wanted], (f"{stem}-{number}{extension}" for number in itertools.count(2)))


def written_once(wanted, data):
    """The path of a file that holds this, and will keep it: one with other content isn't written over."""
    for path in _numbered(wanted):
        try:
            with open(path, "xb") as file:
                file.write(data)
                return path
        except FileExistsError:
            with open(path, "rb") as file:
                if file.read() == data:
                    return path


def write_keeping_old(path, data):
    """For a file that may hold a user's work: other content stays beside it as NAME.bak, then NAME-2.bak …

    Returns that path, or None.
    """
    backup = None
    if os.path.exists(path):
        with open(path, "r+b") as file:  # raises for a write-protected one, which could be moved
            if file.read() == data:
                return None
        backup = free_path(f"{path}.bak")
        move_over(path, backup)
    with open(path, "wb") as file:
        file.write(data)
    return backup
