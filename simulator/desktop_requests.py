"""What the desktop wants of Fusion: a test's wishes, and what the user does to the main window."""

import concurrent.futures
import dataclasses
import os
from pathlib import Path
from xml.etree.ElementTree import Element

import clock
import screen
import textcommands
from session import UserInfo

# Seconds of this machine, for a main thread that is busy.
_PATIENCE = 60
_PICTURE_PATIENCE = 2


class DesktopRequests:
    """Everything here is called on a thread of the link."""

    def __init__(self, session):
        self._session = session
        self._picture = None
        self._picture_task = concurrent.futures.Future()
        self._picture_task.set_result(None)

    def answer(self, do, args):
        handler = getattr(self, f"_do_{do}", None)
        if handler is None:
            return {"success": False, "error": f"Fusion doesn't know {do!r}."}
        return {"success": True} | (handler(**args) or {})

    def input(self, window, kind, detail):
        if kind == "close" and window == self._session.windows.main:
            if self._session.user is None:
                os._exit(0)  # The main thread still waits for the sign-in, and there is nothing to save.
            self._session.main_thread.post(self._session.quit)
        self._session.windows.input(window, kind, detail)

    def _on_main_thread(self, task):
        def run():
            self._session.company.come_back()
            return task()

        return self._session.main_thread.call(run, _PATIENCE)

    def _documents(self):
        return [document for document in self._session.documents if not document.is_namesake]

    def _do_started(self):
        return {"started": self._session.started}

    def _do_documents(self):
        session = self._session
        rows = [
            {
                "name": document.name,
                "productType": document.product_type,
                "saved": document.cloud_file is not None,
                "version": document.version,
                "modified": document.modified,
                "active": document is session.active,
                "tab": session.tabs().index(document) if document.visible else None,
            }
            for document in self._documents()
        ]
        return {"documents": rows, "workspace": session.workspace and session.workspace.name}

    def _do_picture(self, hwnd, width, height):
        """The inside of the main window. A window whose program is busy keeps showing what was there."""
        if hwnd != self._session.windows.main:
            return {}
        if self._picture_task.done():
            self._picture_task = self._session.main_thread.start(lambda: screen.draw(self._session, width, height))
        try:
            self._picture = self._picture_task.result(_PICTURE_PATIENCE)
        except TimeoutError:
            pass
        return {"picture": self._picture.pack()} if self._picture else {}

    def _do_open_document(self, path=None, urn=None, modified=None, visible=True):
        """The user opens a local EAGLE file, or one of the cloud."""

        def open_it():
            if urn:
                document = self._session.open_cloud_file(self._session.find_file(urn), visible)
            else:
                document = self._session.open_file(Path(path), visible)
            if modified is not None:
                document.modified = modified
                self._session.show_title()

        self._on_main_thread(open_it)

    def _do_user_edits(self, name, kind=None):
        """The user rewrites the description of a library, schematic or board; `kind` is "lbr", "sch" or "brd"."""

        def edit():
            named = [document for document in self._documents() if document.name == name and document.drawing]
            document = next(document for document in named if kind in (None, document.drawing.kind))
            text = Element("description")
            text.text = "by hand"
            document.editor.apply(lambda: document.drawing.content.insert(0, text))

        self._on_main_thread(edit)

    def _do_text_command(self, command):
        return {"output": self._on_main_thread(lambda: textcommands.run(self._session, command))}

    def _do_guess(self, **ways):
        """What Fusion does where nobody has seen it, such as {"replace_keeps_value": false}; see `Guesses`."""
        for name, way in ways.items():
            setattr(self._session.guesses, name, way)

    def _do_sign_in(self, **user):
        self._session.sign_in(UserInfo(**user))

    def _do_upload(self, seconds):
        """Fusion uploads something for that long: it says so, and refuses to save."""
        self._session.uploads_until = clock.now() + seconds

    def _do_slow_saves(self, seconds):
        """From now on a save is followed by an upload of that length: an active job, and a new file has no urn yet."""
        self._session.save_seconds = seconds

    def _do_blank_canvas(self, blank=True):
        self._session.paints = not blank

    def _do_view(self):
        """What the document in front shows: the box of an editor in mm, or the camera of a design in cm."""

        def view():
            document = self._session.active
            if document.editor:
                return {"box": document.editor.visible_box(), "edited": document.editor.edited}
            return dataclasses.asdict(document.camera) | {"style": self._session.visual_style}

        return self._on_main_thread(view)

    def _do_alert(self, text):
        self._session.app_log.alert(text)

    def _do_managed_library(self, **library):
        """Puts a file into the service that keeps managed libraries: a new one, or the next version of one."""
        self._on_main_thread(lambda: self._session.managed_libraries.publish(**library))
