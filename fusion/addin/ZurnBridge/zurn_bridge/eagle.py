"""What is in an open schematic, board or library, read from a fresh copy that Fusion writes."""

import os
import re
import tempfile
import zipfile

from . import documents, eagle_form
from .host_files import plain_temp_folder
from .replies import CommandFailed

# Extension of the copy, and of the EAGLE file in it.
FORMS = {
    documents.SCHEMATIC: ("fsch", "sch"),
    documents.BOARD: ("fbrd", "brd"),
    **{kind: ("flbr", "lbr") for kind in documents.LIBRARIES},
}


def source(app, document):
    """The document as EAGLE XML, in bytes."""
    copied, extension = FORMS[documents.product_type(document)]
    with tempfile.TemporaryDirectory("", "zurn-copy-", plain_temp_folder(), ignore_cleanup_errors=True) as folder:
        path = os.path.join(folder, f"snapshot.{copied}").replace("\\", "/")
        with documents.in_front(app, document):
            app.executeTextCommand(f"Document.CopyToDesktop {path}")
        return unpacked(path, extension)


def unpacked(path, extension):
    """Fusion's own format is a zip around the EAGLE file."""
    if not os.path.exists(path):
        raise CommandFailed("Fusion did not write a copy of the document.", "export_failed")
    if not zipfile.is_zipfile(path):
        with open(path, "rb") as file:
            return file.read()
    with zipfile.ZipFile(path) as archive:
        names = [name for name in archive.namelist() if name.lower().endswith("." + extension)]
        if len(names) != 1:
            raise CommandFailed(f"Expected one .{extension} in the copy, found {len(names)}.", "export_failed")
        return archive.read(names[0])


class Board:
    def __init__(self, xml):
        self._drawing = eagle_form.parse(xml).find("drawing")
        self._board = self._drawing.find("board")

    def parts(self):
        return [Part(element) for element in self._board.findall("elements/element")]

    def net_count(self):
        return len(self._board.findall("signals/signal"))

    def rules(self):
        """The design rules' element."""
        return self._board.find("designrules")

    def copper_layers(self):
        """The board's own numbers of the copper layers that are made, from top to bottom: 1, 2, 303, 304."""
        return list(self.copper_names())

    def copper_names(self):
        """{number: "F.Cu" ...}"""
        return eagle_form.copper_names(self._board)

    def packages_with_pads(self):
        """(library, package) of every package that has something to solder."""
        return {
            (library.get("name"), package.get("name"))
            for library in self._board.findall("libraries/library")
            for package in library.findall("packages/package")
            if package.find("pad") is not None or package.find("smd") is not None
        }


class Part:
    """A placed part; millimetres and degrees."""

    def __init__(self, element):
        rotation = element.get("rot", "R0")
        self.name = element.get("name")
        self.value = element.get("value", "")
        self.library = element.get("library")
        self.package = element.get("package")
        self.x = float(element.get("x"))
        self.y = float(element.get("y"))
        self.rotation = float(re.search(r"R([\d.]+)", rotation)[1])
        self.side = "bottom" if "M" in rotation else "top"
        self.populated = element.get("populate") != "no" and not any(
            attribute.get("name") in ("DNP", "EXCLUDE_FROM_POS")
            and attribute.get("value", "").lower() in ("yes", "true", "1")
            for attribute in element.findall("attribute")
        )

    def row(self):
        names = ("name", "value", "package", "x", "y", "rotation", "side")
        return {name: getattr(self, name) for name in names}
