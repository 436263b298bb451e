"""An EAGLE drawing: a schematic, a board or a library, as the XML that its file holds."""

import copy
import io
import xml.etree.ElementTree as ElementTree
import zipfile

KINDS = {"schematic": "sch", "board": "brd", "library": "lbr"}
_HEADER = '<?xml version="1.0" encoding="utf-8"?>\n<!DOCTYPE eagle SYSTEM "eagle.dtd">\n'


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
        self.revision = 0  # counts the changes, also those that are taken back
        self._undo = []
        self._redo = []

    @property
    def content(self):
        return next(self.root.find(f"drawing/{tag}") for tag, kind in KINDS.items() if kind == self.kind)

    def text(self):
        """The file's text. EAGLE writes <a/>, without the blank that Python puts in; no value can hold " />"."""
        return _HEADER + ElementTree.tostring(self.root, "unicode").replace(" />", "/>") + "\n"

    def packed(self, name):
        """The drawing as Fusion's own document (.fsch, .fbrd, .flbr): an archive with the EAGLE file in it."""
        archive = io.BytesIO()
        with zipfile.ZipFile(archive, "w", zipfile.ZIP_DEFLATED) as members:
            members.writestr(f"{name}.{self.kind}", self.text())
        return archive.getvalue()

    # History

    def snapshot(self):
        """The tree as it is now. A schematic's libraries are big and change rarely: see `own_libraries`."""
        shared = self.root.find("drawing/schematic/libraries")
        return copy.deepcopy(self.root, {} if shared is None else {id(shared): shared})

    def own_libraries(self):
        """To be called before a schematic's libraries are changed, since snapshots share them."""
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
