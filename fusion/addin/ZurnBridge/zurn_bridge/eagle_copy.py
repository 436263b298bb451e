"""What is in an open schematic, board or library: its EAGLE XML, from a fresh copy that Fusion writes.

For the add-in and for the modules that are sent to it, which bring this file along.
"""

import contextlib
import os
import tempfile
import zipfile

from .front_tab import in_front
from .host_files import plain_temp_folder
from .open_documents import BOARD, LIBRARIES, SCHEMATIC, plain_name, product_type
from .refusals import Refused

# Extension of the copy, and of the EAGLE file in it.
FORMS = {
    SCHEMATIC: ("fsch", "sch"),
    BOARD: ("fbrd", "brd"),
    **dict.fromkeys(LIBRARIES, ("flbr", "lbr")),
}


def eagle_copy(app, document):
    """The document as EAGLE XML, in bytes; the tab that was in front comes back."""
    with copied(app, document) as path:
        return unpacked(path, FORMS[product_type(document)][1])


@contextlib.contextmanager
def copied(app, document):
    """Path of a copy in Fusion's own form, for the length of the block."""
    extension = FORMS[product_type(document)][0]
    with tempfile.TemporaryDirectory("", "zurn-copy-", plain_temp_folder(), ignore_cleanup_errors=True) as folder:
        path = os.path.join(folder, f"snapshot.{extension}").replace("\\", "/")
        with in_front(app, document):
            app.executeTextCommand(f"Document.CopyToDesktop {path}")
        if not os.path.exists(path):
            raise Refused("export_failed", f"Fusion did not write a copy of '{plain_name(document)}'.")
        yield path


def unpacked(path, extension):
    """The EAGLE file in one of Fusion's own form, which is a zip around it; an EAGLE file itself as it is."""
    if not zipfile.is_zipfile(path):
        with open(path, "rb") as file:
            return file.read()
    with zipfile.ZipFile(path) as archive:
        names = [name for name in archive.namelist() if name.lower().endswith(f".{extension}")]
        if len(names) != 1:
            raise Refused("invalid_file", f"Expected one .{extension} in {os.path.basename(path)}, found {len(names)}.")
        return archive.read(names[0])
