"""What is in an open schematic or board: a fresh copy that Fusion writes."""

import os
import tempfile
import zipfile

from front_tab import in_front
from host_files import plain_temp_folder
from open_documents import kind_of
from refusals import Refused

EXTENSIONS = {"schematic": ("fsch", ".sch"), "board": ("fbrd", ".brd")}


def eagle_copy(app, document):
    """The document's EAGLE XML, in bytes; the tab that was in front comes back."""
    copied, extension = EXTENSIONS[kind_of(document)]
    with tempfile.TemporaryDirectory("", "zurn-copy-", plain_temp_folder(), ignore_cleanup_errors=True) as folder:
        path = os.path.join(folder, f"snapshot.{copied}").replace("\\", "/")
        with in_front(app, document):
            app.executeTextCommand(f"Document.CopyToDesktop {path}")
        if not os.path.exists(path):
            raise Refused("export_failed", f"Fusion did not write a copy of {document.name}")
        with zipfile.ZipFile(path) as archive:
            names = [name for name in archive.namelist() if name.lower().endswith(extension)]
            if len(names) != 1:
                raise Refused("invalid_file", f"Expected one {extension} in Fusion's copy, found {len(names)}")
            return archive.read(names[0])
