"""Managed libraries: the MANAGE tab of the library editor, its dialogs, and the service that keeps the copies.

Nothing on the tab can be found through UI Automation, and neither can the buttons of most of the dialogs.
"""

import copy
from dataclasses import dataclass
from pathlib import Path

import clock
from editor.drawing import Drawing

_POPUP_CLASS = "Qt683QWindow"
_SECTIONS = ("packages", "symbols", "devicesets")
_CREATE_SECONDS = 3

# Pixels from the corner of the window's client area: left, top, width, height.
_TAB = {"name": "MANAGE", "role": "TabItem", "rect": (262, 40, 68, 26), "hidden": True}
_OPEN_ICON = {"name": "OPEN", "role": "Button", "rect": (334, 68, 36, 34), "hidden": True}
_GROUP = {"name": "LIBRARY SERVICE", "role": "Button", "rect": (385, 106, 140, 16), "hidden": True}

_MERGE, _REPLACE = "Merge Latest Version", "Replace Local Library"
_MANAGER_TABS = ("Hub Libraries", "Private Libraries", "Public Libraries")


@dataclass
class ManagedLibrary:
    content: object  # the library's element
    folder: str
    description: str = ""
    version: int = 1


@dataclass
class _Link:
    name: str
    version: int = 0  # the one that the open library has


class ManagedLibraries:
    def __init__(self, session):
        self._session = session
        self._service = {}  # by name
        self._windows = session.windows
        self._links = {}  # by open document
        self._dropdown = None
        self._manager = None
        self._session.listeners.append(self._told)

    def publish(self, path, name=None, folder="shared", description=""):
        """Somebody else puts a library, or the next version of one, into the service."""
        name = name or Path(path).stem
        old = self._service.get(name)
        content = Drawing(Path(path).read_bytes()).content
        self._service[name] = ManagedLibrary(content, folder, description, old.version + 1 if old else 1)

    # The ribbon

    def _told(self, event, document):
        if event == "activated" and self._windows.main:
            is_library = document.product_type == "ElectronLibraryProductType"
            self._windows.hear_main(self._clicked_ribbon)
            self._windows.change(self._windows.main, controls=[_TAB] if is_library else [])

    def _clicked_ribbon(self, kind, detail):
        if self._dropdown:
            self._close_dropdown()
        if kind != "click":
            return
        if detail == "MANAGE":
            self._windows.change(self._windows.main, controls=[_TAB, _OPEN_ICON, _GROUP])
        elif detail == "OPEN":
            self._open_manager()
        elif detail == "LIBRARY SERVICE":
            self._open_dropdown()

    def _open_dropdown(self):
        """Four rows of the same height. What doesn't apply is grey, and takes no click."""
        commands = {"Push": self._push, "Pull": self._pull, "Link": self._link, "Unlink": self._unlink}
        linked = self._session.active in self._links
        grey = ("Link",) if linked else ("Pull", "Unlink")
        rows = [
            {"name": name, "role": "MenuItem", "at": (0.5, (row + 0.5) / 4), "hidden": True}
            for row, name in enumerate(commands)
        ]

        def on_input(kind, detail):
            if detail in commands and detail not in grey:
                self._close_dropdown()
                commands[detail](self._session.active)

        self._dropdown = self._windows.open_dialog("Fusion360", rows, (240, 96), on_input, _POPUP_CLASS, topmost=True)

    def _close_dropdown(self):
        self._windows.close_dialog(self._dropdown)
        self._dropdown = None

    # The commands

    def _push(self, document):
        if document.modified:
            self._session.app_log.alert("Save the library before you push changes.")
        elif document in self._links:
            self._ask_for_new_version(document)
        elif document.cloud_file:
            self._ask_for_new(document)

    def _ask_for_new_version(self, document):
        def answered(button):
            if button == "Create":
                self._push_version(document)

        self._ask("Create New Version", {"Create": 0.565, "Cancel": 0.818}, answered)

    def _push_version(self, document):
        link = self._links[document]
        library = self._service[link.name]
        library.content = copy.deepcopy(document.drawing.content)
        library.version += 1
        link.version = library.version

    def _ask_for_new(self, document):
        """The dialog stays while the library goes up, and then says under the same title that it is there."""
        fields = [{"name": "Name", "role": "Edit", "value": document.name}]
        buttons = [{"name": "Create", "role": "Button"}, {"name": "Cancel", "role": "Button"}]

        def on_input(kind, detail):
            if kind == "click" and detail == "Create":
                self._session.main_thread.post(create)
            elif kind in ("click", "close"):
                self._windows.close_dialog(dialog)

        def create():
            clock.sleep(_CREATE_SECONDS)
            self._service[document.name] = ManagedLibrary(copy.deepcopy(document.drawing.content), "my folder")
            self._links[document] = _Link(document.name, 1)
            done = [{"name": "OK", "role": "Button"}]
            self._windows.change_dialog(dialog, controls=done, texts=["The managed library has been created."])

        dialog = self._windows.open_dialog("Create Managed Library", fields + buttons, (640, 360), on_input)

    def _pull(self, document):
        if self._service[self._links[document].name].version > self._links[document].version:
            self._ask_to_update(document)
        else:
            self._ask("Up to Date", {"OK": 0.903}, lambda answer: None)

    def _ask_to_update(self, document):
        def answered(button):
            if button in (_MERGE, _REPLACE):
                self._update(document, replace=button == _REPLACE)

        self._ask("Update", {_MERGE: 0.396, _REPLACE: 0.689, "Cancel": 0.903}, answered)

    def _update(self, document, replace):
        """Elements of the same name are always replaced; with `replace` the others go as well."""
        link = self._links[document]
        managed = self._service[link.name]
        library = document.drawing.content

        def change():
            for section in _SECTIONS:
                own, theirs = library.find(section), managed.content.find(section)
                names = {element.get("name") for element in theirs}
                for element in list(own):
                    if replace or element.get("name") in names:
                        own.remove(element)
                own.extend(copy.deepcopy(list(theirs)))

        document.editor.apply(change)
        link.version = managed.version

    def _unlink(self, document):
        del self._links[document]

    def _link(self, document):
        """A table; its last column stays without a cell where there is no description."""
        cells = []
        for line, (name, library) in enumerate(self._service.items()):
            texts = (name, "Private", str(library.version), library.folder, library.description)
            cells += [
                {"name": text, "role": "TreeItem", "rect": (20 + 170 * column, 40 + 28 * line, 160, 24)}
                for column, text in enumerate(texts)
                if text
            ]
        buttons = [{"name": "OK", "role": "Button"}, {"name": "Cancel", "role": "Button"}]
        chosen = None

        def on_input(kind, detail):
            nonlocal chosen
            if kind == "click" and detail in self._service:
                chosen = detail
            elif kind == "close" or detail == "Cancel":
                self._windows.close_dialog(dialog)
            elif detail == "OK" and chosen:
                self._windows.close_dialog(dialog)
                self._links[document] = _Link(chosen)
                self._ask_to_update(document)

        dialog = self._windows.open_dialog("Select Managed Library", cells + buttons, (900, 560), on_input)

    def _ask(self, title, buttons, answered):
        """`buttons` tells where in the dialog's width each stands.

        answered(button) runs on the main thread, with None when the dialog was closed.
        """
        controls = [
            {"name": name, "role": "Button", "at": (place, 0.824), "hidden": True} for name, place in buttons.items()
        ]

        def on_input(kind, detail):
            if kind == "close" or detail in buttons:
                self._windows.close_dialog(dialog)
                self._session.main_thread.post(lambda: answered(detail))

        dialog = self._windows.open_dialog(title, controls, (900, 240), on_input)

    # Library Manager

    def _open_manager(self):
        """Its table is drawn by a web view: nobody can read it but from a picture."""
        if self._manager:
            return
        controls = [{"name": name, "role": "TabItem"} for name in _MANAGER_TABS]
        controls.append({"name": "Close", "role": "Button"})

        def on_input(kind, detail):
            if kind == "close" or detail == "Close":
                self._windows.close_dialog(self._manager)
                self._manager = None

        self._manager = self._windows.open_dialog("Library Manager", controls, (1100, 700), on_input)
        self._windows.change_dialog(self._manager, texts=["Select an item to see details here"])
