"""What the running Fusion knows: its user, its open documents and the workspace that is shown."""

import itertools
import os
import threading
from dataclasses import dataclass
from pathlib import Path

import clock
import electronics_design
import fusion_commands
import package_3d
import scene
import solids
import step_files
from app_log import AppLog
from cloud import cloud_from_env
from company import Company
from documents import OpenDocument
from editor import render
from editor.board_from_schematic import board_parts
from editor.drawing import UnreadableDrawing
from editor.editor import Editor, Guesses
from editor.libraries import LibrariesInUse
from fusion_faults import carry_out
from history import Transactions
from managed_libraries import ManagedLibraries
from options import USER_ID, Options


@dataclass(frozen=True)
class WorkspaceInfo:
    id: str
    name: str
    product_type: str


# The ids of the electronics workspaces are guesses.
WORKSPACES = [
    WorkspaceInfo("FusionSolidEnvironment", "Design", "DesignProductType"),
    WorkspaceInfo("ElectronEcadDesignEnvironment", "Electronics Design", "EcadDesignProductType"),
    WorkspaceInfo("ElectronSchEnvironment", "Schematic Editor", "SchematicProductType"),
    WorkspaceInfo("ElectronPcbEnvironment", "PCB Editor", "BoardProductType"),
    WorkspaceInfo("ElectronLbrEnvironment", "Electronics Library", "ElectronLibraryProductType"),
    WorkspaceInfo(package_3d.WORKSPACE_ID, "3D Package", "DesignProductType"),
]

_SIGNIN_URL = (
    "https://signin.autodesk.com/as/authorize?response_type=code&client_id=fusion"
    "&redirect_uri=https%3A%2F%2Fsignin.autodesk.com%2Fidmgr%2Fcallback"
)


@dataclass
class UserInfo:
    user_name: str = "alex.sample"
    display_name: str = "Alex Sample"
    user_id: str = USER_ID


class Session:
    version = "2704.1.23"

    def __init__(self, main_thread, windows, user):
        self.main_thread = main_thread
        self.windows = windows
        self.user = user
        self._signed_in = threading.Event()
        self._signin_requests = itertools.count(1)
        self.started = False
        self.offline = False
        self.documents = []
        self.active = None
        self.workspaces = WORKSPACES
        self.workspace = None
        self.options = Options(USER_ID)
        self.app_log = AppLog(user and user.user_id)
        self.libraries = LibrariesInUse()
        self.guesses = Guesses()
        self.palettes = {}
        self.transactions = Transactions(self)
        self.visual_style = scene.SHADED_WITH_EDGES
        self.uploads_until = 0
        self.save_seconds = 0  # how long the upload goes on after a save
        self.paints = True  # False: the canvas stays blank, as when the graphics driver has failed
        self.renders = []  # those that aren't done; the first one is at work
        self.renders_fail = False
        self.active_command = fusion_commands.SELECT  # the id of the command that the user is in
        self.changed_under_command = False  # whether a design was changed while the user was in another command
        self.listeners = []  # told (event, document): "opened", "activated", "changed", "saved", "closed"
        self.company = Company(self)
        self.managed_libraries = ManagedLibraries(self)
        self.preferences = None  # their dialog, which fusion360.py sets: it also switches the MCP server
        self._cloud = cloud_from_env()
        self.active_project = self._cloud.first_project()

    def wait_for_sign_in(self):
        """Signed out, Fusion shows nothing but its welcome, and loads no add-in."""
        if self.user is None:
            self.windows.show_main("Welcome to Fusion", controls=[{"name": "Sign In", "role": "Button"}])
            self.windows.hear_main(self._ask_for_sign_in)
            self._signed_in.wait()
            self.windows.show_main("Autodesk Fusion", controls=[])

    def _ask_for_sign_in(self, kind, detail):
        if (kind, detail) == ("click", "Sign In"):
            self.windows.open_link(f"{_SIGNIN_URL}&request_id={next(self._signin_requests)}")

    def sign_in(self, user):
        """Called from any thread, when the user is done in the browser."""
        self.user = user
        self._signed_in.set()

    # The cloud

    def reach_cloud(self):
        if self.user is None or self.offline:
            raise RuntimeError("3 : Fusion is offline or nobody is signed in.")
        return self._cloud

    def find_file(self, urn):
        """None as well when the cloud is out of reach."""
        return None if self.user is None or self.offline else self._cloud.find_file(urn)

    def uploading(self):
        return clock.now() < self.uploads_until

    def has_jobs(self):
        return self.uploading() or any(document.is_uploading() for document in self.documents)

    def local_copy(self, file):
        """Where Fusion keeps a file until the cloud has it."""
        folder = Path(os.environ["LOCALAPPDATA"], "Autodesk/Autodesk Fusion 360/W.login/F")
        folder.mkdir(parents=True, exist_ok=True)
        path = folder / f"{file.name}.{file.extension}"
        path.write_bytes(file.read())
        return path

    # Documents: their order is that of Fusion's tabs

    def tabs(self):
        return [document for document in self.documents if document.visible]

    def new_design(self, visible=True):
        return self.add(OpenDocument(self.untitled(), "DesignProductType"), visible=visible)

    def document_of(self, component):
        holding = (one for one in self.documents if one.model and component in one.model.components())
        document = next(holding, None)
        if document is None:
            raise RuntimeError("4 : An API Object refers to a deleted Object")
        return document

    def untitled(self):
        taken = {document.name for document in self.documents}
        return next(name for name in _untitled_names() if name not in taken)

    def open_file(self, path, visible=True):
        """A local EAGLE file as a new document that isn't saved yet.

        Fusion reports success even for a file that it can't read: it shows an error and leaves an empty design.
        """
        path = Path(path)
        try:
            document = OpenDocument.from_data(path.stem, path.read_bytes())
        except UnreadableDrawing:
            self.new_design()
            text = f"{path.name} has errors and cannot be opened. Close the empty design file without saving."
            self.windows.ask("Error", text, ["OK"])
            return self.active
        document.modified = True
        document.opened_from = path.parent
        return self.add(document, visible=visible)

    def read_model(self, path):
        """A STEP file, or an archive of Fusion's own, as a component."""
        path = Path(path)
        try:
            return solids.load(path.read_bytes()) if path.suffix == ".f3d" else step_files.read(path, path.stem)
        except (OSError, ValueError, step_files.UnreadableModel) as error:
            raise RuntimeError(f"3 : The model can't be imported: {error}") from None

    def open_model(self, path):
        document = OpenDocument(Path(path).stem, "DesignProductType")
        document.history.keep(False)
        document.model.place(self.read_model(path))
        document.fit_view()
        document.modified = True
        return self.add(document)

    def draw(self, width, height):
        """What the document in front shows."""
        if self.active.editor:
            return render.view(self.active.editor, width, height)
        return scene.draw(self.active.model, self.active.camera, width, height, self.visual_style)

    def open_cloud_file(self, file, visible=True):
        """An electronics design brings its schematic and its board along; a file that is open comes to the front."""
        for document in self.documents:
            if document.cloud_file == file:
                if visible:
                    self.activate(document)
                return document
        opened = self.add(OpenDocument.from_cloud(file), visible=visible)
        if file.extension == "fprj" and visible:
            for extension in ("fsch", "fbrd"):
                part = file.parent.file(file.name, extension)
                if part:
                    self.add(OpenDocument.from_cloud(part))
            self.activate(opened)
        return opened

    def add(self, document, beside=None, visible=True):
        """As the last tab, or as the one after another document's."""
        self.documents.insert(self.documents.index(beside) + 1 if beside else len(self.documents), document)
        document.visible = visible
        if document.drawing:
            self._start_editor(document)
        self.tell("opened", document)
        if visible:
            self.activate(document)
        return document

    def _start_editor(self, document):
        def changed():
            self.mark_modified(document)
            if document.product_type == "SchematicProductType":
                electronics_design.schematic_changed(self, document)

        def ask(text, title, buttons):
            return self.windows.ask(title, text, buttons)

        document.editor = Editor(document.name, document.drawing, self.libraries, ask, changed, self.guesses)
        document.editor.partner = lambda: electronics_design.partner(self, document)
        if document.product_type == "SchematicProductType":
            document.parts_before = board_parts(document.drawing)

    def activate(self, document):
        self.active = document
        document.visible = True  # A guess: an invisible document gets a tab by this.
        fitting = [workspace for workspace in self.workspaces if workspace.product_type == document.product_type]
        self.workspace = next((workspace for workspace in fitting if workspace.id == document.workspace_id), fitting[0])
        self.show_title()
        self.tell("activated", document)

    def activate_workspace(self, workspace):
        """A workspace only opens on a document that it can edit."""
        if self.active is None or self.active.product_type != workspace.product_type:
            return False
        self.workspace = workspace
        self.active.workspace_id = workspace.id
        return True

    def save(self, document, description=""):
        """In place, as the next version."""
        if document.cloud_file is None:
            raise RuntimeError("3 : The document was never saved: it needs a name and a folder.")
        self.save_as(document, document.name, document.cloud_file.parent, description)

    def save_as(self, document, name, folder, description=""):
        self.reach_cloud()
        if self.uploading():
            self.windows.ask("Save", "Save was cancelled. The design cannot be saved while packages upload.", ["OK"])
            raise RuntimeError("2 : InternalValidationError : saved")
        others = electronics_design.held_together(self, document)
        saved = [document, *(one for one in others if one.modified or not one.is_file(name, folder))]

        def save():
            for one in saved:
                one.save(name, folder, description, self.guesses.saves_over_names)

        carry_out(self.windows, "save", {"name": name}, save)
        for one in saved:
            one.uploaded_at = clock.now() + self.save_seconds
            self.tell("saved", one)
        self.show_title()

    def close(self, document):
        """Without asking anybody."""
        if document.product_type == "EcadDesignProductType":
            for drawing in electronics_design.held_together(self, document):
                self.close(drawing)
        index = self.tabs().index(document) if document.visible else 0
        self.documents.remove(document)
        self.tell("closed", document)
        if not self.tabs():
            # Fusion never stands without a document.
            self.new_design()
        elif document is self.active:
            self.activate(self.tabs()[max(index - 1, 0)])

    def close_as_user(self, document):
        """Asks about unsaved changes; False when the answer is to keep the document open."""
        if document.modified:
            text = f"Do you want to save changes to '{document.name}' before closing?"
            answer = self.windows.ask("Save", text, ["Save", "Don't Save", "Cancel"])
            if answer == "Cancel":
                return False
            if answer == "Save":
                self.save_or_place(document)
        self.close(document)
        return True

    def save_or_place(self, document):
        """What the user's own save does with a document that has no place yet: it goes to the active project."""
        folder = document.cloud_file.parent if document.cloud_file else self.active_project
        self.save_as(document, document.name, folder)

    def quit(self):
        """What closing the main window does: every document with unsaved changes is asked about first."""
        for document in [document for document in self.tabs() if document.modified]:
            if not self.close_as_user(document):
                return
        self.main_thread.end()

    def mark_modified(self, document):
        self.changed_under_command |= self.active_command != fusion_commands.SELECT
        if not document.modified:
            document.modified = True
            self.show_title()
        self.tell("changed", document)

    def show_title(self):
        self.windows.show_main(f"{self.active.title()} - Autodesk Fusion")

    def tell(self, event, document):
        for listener in self.listeners:
            listener(event, document)


def _untitled_names():
    yield "Untitled"
    number = 1
    while True:
        yield f"Untitled({number})"
        number += 1
