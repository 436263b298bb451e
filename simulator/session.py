"""What the running Fusion knows: its user, its open documents and the workspace that is shown."""

import os
from dataclasses import dataclass


@dataclass(frozen=True)
class WorkspaceInfo:
    id: str
    name: str
    product_type: str


WORKSPACES = [
    WorkspaceInfo("FusionSolidEnvironment", "Design", "DesignProductType"),
    WorkspaceInfo("ElectronEcadDesignEnvironment", "Electronics Design", "EcadDesignProductType"),
    WorkspaceInfo("ElectronSchEnvironment", "Schematic Editor", "SchematicProductType"),
    WorkspaceInfo("ElectronPcbEnvironment", "PCB Editor", "BoardProductType"),
    WorkspaceInfo("ElectronLbrEnvironment", "Electronics Library", "ElectronLibraryProductType"),
]


@dataclass
class UserInfo:
    user_name: str = "alex.sample"
    display_name: str = "Alex Sample"
    email: str = "alex.sample@example.com"
    user_id: str = "SIM0ALEX0001"


class OpenDocument:
    """One tab of Fusion."""

    def __init__(self, name, product_type):
        self.name = name
        self.product_type = product_type
        self.modified = False
        self.cloud_file = None


class Session:
    version = "2704.1.23"

    def __init__(self, main_thread, windows, user):
        self.main_thread = main_thread
        self.windows = windows
        self.user = user
        self.process_id = os.getpid()
        self.started = False
        self.offline = False
        self.documents = []
        self.active = None
        self.workspaces = WORKSPACES
        self.workspace = None
        self.text_commands_output = []

    def log(self, message):
        self.text_commands_output.append(message)

    def uploading(self):
        return False

    def new_design(self):
        taken = {document.name for document in self.documents}
        name = next(name for name in _untitled_names() if name not in taken)
        return self.add(OpenDocument(name, "DesignProductType"))

    def add(self, document):
        self.documents.append(document)
        self.activate(document)
        return document

    def activate(self, document):
        self.active = document
        self.workspace = next(w for w in self.workspaces if w.product_type == document.product_type)
        self.show_title()

    def activate_workspace(self, workspace):
        """A workspace only opens on a document that it can edit."""
        if self.active is None or self.active.product_type != workspace.product_type:
            return False
        self.workspace = workspace
        return True

    def close(self, document, save_changes):
        index = self.documents.index(document)
        self.documents.remove(document)
        if not self.documents:
            # Fusion never stands without a document.
            self.new_design()
        elif document is self.active:
            self.activate(self.documents[max(index - 1, 0)])
        return True

    def show_title(self):
        changed = "*" if self.active.modified else ""
        self.windows.show_main(f"{self.active.name}{changed} - Autodesk Fusion")


def _untitled_names():
    yield "Untitled"
    number = 1
    while True:
        yield f"Untitled({number})"
        number += 1
