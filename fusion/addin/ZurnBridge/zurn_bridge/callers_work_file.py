"""What callers have worked on outlives Fusion: after a crash or a restart they still mean their own designs.

So does which designs in the cloud the files on the disk are from: today's export may be corrected tomorrow.

No step fails for it. What can't be written is tried again after the next one, and what can't be read is no list.
"""

import contextlib
import os

from . import callers_work, files_on_disk, folders

_written = None


def read():
    with contextlib.suppress(Exception):
        with open(_path(), encoding="utf-8") as file:
            notes, _, files = file.read().partition("\n")
        files_on_disk.from_text(files or "[]")
        callers_work.from_text(notes)


def write():
    """Only when something has changed. Without patience: Fusion's main thread runs this after every step."""
    global _written
    text = f"{callers_work.as_text()}\n{files_on_disk.as_text()}"
    if text == _written:
        return
    with contextlib.suppress(OSError):
        folders.make(folders.state_folder())
        with open(f"{_path()}.tmp", "w", encoding="utf-8") as file:
            file.write(text)
        os.replace(file.name, _path())
        _written = text


def _path():
    return os.path.join(folders.state_folder(), "callers_work.txt")
