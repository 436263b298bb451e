"""Open documents: what one of Fusion's tabs holds, and how it is kept in the cloud."""

import clock
import scene
import solids
from editor.drawing import Drawing
from history import History

_PRODUCT_TYPES = {
    "fprj": "EcadDesignProductType",
    "fsch": "SchematicProductType",
    "fbrd": "BoardProductType",
    "flbr": "ElectronLibraryProductType",
    "f3d": "DesignProductType",
}
EXTENSIONS = {product_type: extension for extension, product_type in _PRODUCT_TYPES.items()}


class OpenDocument:
    """Electronics documents have a `drawing` and its `editor`, 3D designs a `model`.

    `cloud_file` is None until the document is saved.
    """

    def __init__(self, name, product_type, drawing=None):
        self.name = name
        self.product_type = product_type
        self.drawing = drawing
        self.editor = None
        self.modified = False
        self.visible = True  # False: open without a tab, as what another design refers to is
        self.model = solids.Component(name) if product_type == "DesignProductType" else None
        self.history = History()  # of the model; a file keeps only what has come of it
        self.camera = scene.CameraState()
        self.board = None  # of a 3D board: the document of the board that it shows
        self.render_settings = {}
        self.library_of_package = None  # while Fusion's 3D package generator works in this design
        self.workspace_id = None  # the one that it was last in; None for its usual one
        self.uploaded_at = 0  # until then the cloud doesn't have what was saved
        self.parts_before = {}  # of a schematic: its parts as the board knows them
        self.opened_from = None  # the folder of a local file
        self.is_namesake = False  # of a test's design, which knows nothing of it; see company.py
        self.cloud_file = None
        self.version = None

    @classmethod
    def from_data(cls, name, data):
        """From an EAGLE file or Fusion's archive of one; raises UnreadableDrawing."""
        drawing = Drawing(data)
        return cls(name, _PRODUCT_TYPES["f" + drawing.kind], drawing)

    @classmethod
    def from_cloud(cls, file):
        if file.extension in ("fsch", "fbrd", "flbr"):
            document = cls.from_data(file.name, file.read())
        elif file.extension in _PRODUCT_TYPES:
            document = cls(file.name, _PRODUCT_TYPES[file.extension])
            if document.model:
                document.model = solids.load(file.read())
                document.fit_view()
        else:
            raise RuntimeError(f"3 : Fusion can't open a .{file.extension} file.")
        document.cloud_file = file
        document.version = file.version
        return document

    @property
    def extension(self):
        return EXTENSIONS[self.product_type]

    def fit_view(self):
        self.camera = scene.fitted(self.camera, self.model)

    def is_uploading(self):
        return clock.now() < self.uploaded_at

    def is_file(self, name, folder):
        return self.cloud_file is not None and (self.cloud_file.name, self.cloud_file.parent) == (name, folder)

    def save(self, name, folder, description, over_names):
        """As the next version of its own file, or as a new file, whatever else bears that name there.

        The parts of an electronics design find each other by their name, so with `over_names` they take the place of
        their namesakes.
        """
        if self.drawing:
            data = self.drawing.packed()
        else:
            data = solids.save(self.model) if self.model else b"{}"
        if self.is_file(name, folder):
            self.cloud_file.add_version(data, description)
        elif over_names and self.extension in ("fprj", "fsch", "fbrd"):
            self.cloud_file = folder.save(name, self.extension, data, description)
        else:
            self.cloud_file = folder.add(name, self.extension, data, description)
        self.name = name
        self.version = self.cloud_file.version
        self.modified = False

    def title(self):
        """As the window and the tab show it."""
        version = f" v{self.version}" if self.version else ""
        return self.name + version + ("*" if self.modified else "")
