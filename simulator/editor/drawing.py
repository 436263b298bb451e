"""A schematic, a board or a library, as the XML that Fusion writes of it."""

import copy
import io
import uuid
import xml.etree.ElementTree as ElementTree
import zipfile

from editor import design_rules, fusion_form, polygons

KINDS = {"schematic": "sch", "board": "brd", "library": "lbr"}
_HEADER = '<?xml version="1.0" encoding="utf-8"?>\n<!DOCTYPE eagle SYSTEM "eagle.dtd">\n'
# The folder in a document is named in the user's language. The words are a guess: the real files are all in English.
_FOLDERS = {"sch": "Schéma", "brd": "Carte de circuit imprimé", "lbr": "Bibliothèque"}


class UnreadableDrawing(Exception):
    pass


class Drawing:
    """The element tree with its history. `kind` is "sch", "brd" or "lbr"; `content` the element of that kind."""

    def __init__(self, data):
        """`data` is the content of a file: EAGLE's XML, or a Fusion document, which is an archive that holds it."""
        try:
            self.root = ElementTree.fromstring(_unpack(data))
        except (ElementTree.ParseError, ValueError) as error:
            raise UnreadableDrawing(str(error)) from None
        self.kind = next((kind for tag, kind in KINDS.items() if self.root.find(f"drawing/{tag}") is not None), None)
        if self.root.tag != "eagle" or self.kind is None:
            raise UnreadableDrawing("no schematic, board or library in it")
        fusion_form.convert(self.root)
        if self.kind == "brd":
            design_rules.complete(self.content)
        self.revision = 0  # counts the changes, also those that are taken back
        self._undo = []
        self._redo = []

    @property
    def content(self):
        return next(self.root.find(f"drawing/{tag}") for tag, kind in KINDS.items() if kind == self.kind)

    def text(self):
        """The file's text. EAGLE writes <a/>, without the blank that Python puts in; no value can hold " />"."""
        return _HEADER + ElementTree.tostring(self.root, "unicode").replace(" />", "/>") + "\n"

    def packed(self):
        """The drawing as Fusion's own document (.fsch, .fbrd, .flbr): an archive with the XML among other files."""
        archive = io.BytesIO()
        folder = f"{_FOLDERS[self.kind]}[Actif]"
        with zipfile.ZipFile(archive, "w", zipfile.ZIP_DEFLATED, compresslevel=1) as members:
            for name in (f"{folder}/", f"{folder}/electron.BlobParts/", "Manifest.dat", f"{folder}/Manifest.dat"):
                members.writestr(name, b"")
            members.writestr(f"{folder}/electron.BlobParts/ExtFile.{uuid.uuid4()}.{self.kind}", self.text())
            members.writestr(f"{folder}/Previews/small.png", b"")
        return archive.getvalue()

    # History

    def snapshot(self):
        """The tree as it is now. What is big is shared: libraries (see `own_libraries`), and the copper of pours,
        which is only ever replaced whole.
        """
        shared = self.content.findall("libraries") + self.content.findall(f"signals/signal/*/{polygons.FILL}")
        return copy.deepcopy(self.root, {id(element): element for element in shared})

    def own_libraries(self):
        """To be called before a change of the libraries that UNDO takes back, since snapshots share them."""
        libraries = self.content.find("libraries")
        own = copy.deepcopy(libraries)
        self.content[list(self.content).index(libraries)] = own
        return own

    def remember(self, before):
        """Makes one step that `undo` takes back, from a snapshot that was made before it."""
        self._undo.append(before)
        self._redo.clear()
        self.revision += 1

    def forget_change(self):
        """Takes back a change that stopped in the middle, as if it had never begun."""
        self.root = self._undo.pop()

    def undo(self):
        """False when there is nothing to undo."""
        return self._travel(self._undo, self._redo)

    def redo(self):
        return self._travel(self._redo, self._undo)

    def _travel(self, source, target):
        if not source:
            return False
        grid = self.root.find("drawing/grid")
        target.append(self.root)
        self.revision += 1
        self.root = source.pop()
        if grid is not None:  # GRID is no step of its own, and nobody expects UNDO to bring an old grid back.
            self.root.find("drawing/grid").attrib.update(grid.attrib)
        return True


def _unpack(data):
    if not zipfile.is_zipfile(io.BytesIO(data)):
        return data
    with zipfile.ZipFile(io.BytesIO(data)) as archive:
        members = [name for name in archive.namelist() if name.lower().endswith(tuple(f".{k}" for k in KINDS.values()))]
        if len(members) != 1:
            raise ValueError(f"{len(members)} drawings in one document")
        return archive.read(members[0])
