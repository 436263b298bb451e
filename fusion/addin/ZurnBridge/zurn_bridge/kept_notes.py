"""What outlives Fusion: what callers mean by their names, and of which files in the cloud those on the disk are copies.

No step fails for it. What can't be written is tried again after the next one, and what can't be read is no list.
"""

import ast
import contextlib
import os

from . import files_on_disk, folders, meant

_written = None


def read():
    with contextlib.suppress(Exception):
        with open(_path(), encoding="utf-8") as file:
            callers, files = map(ast.literal_eval, file)
        meant.from_text(callers)
        files_on_disk.from_text(files)


def write():
    """Only when something has changed. Without patience: Fusion's main thread runs this after every step."""
    global _written
    text = f"{meant.as_text()}\n{files_on_disk.as_text()}\n"
    if text == _written:
        return
    with contextlib.suppress(OSError):
        folders.make(folders.state_folder())
        with open(f"{_path()}.tmp", "w", encoding="utf-8") as file:
            file.write(text)
        os.replace(file.name, _path())
        _written = text


def _path():
    return os.path.join(folders.state_folder(), "documents_known.txt")
