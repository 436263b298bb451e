"""What the desktop wants of Fusion: a test's wishes, and what the user does to the main window."""

from pathlib import Path

import clock
from session import UserInfo

_PATIENCE = 60  # seconds of this machine, for a main thread that is busy


class DesktopRequests:
    """Everything here is called on a thread of the link."""

    def __init__(self, session):
        self._session = session

    def answer(self, do, args):
        handler = getattr(self, f"_do_{do}", None)
        if handler is None:
            return {"success": False, "error": f"Fusion doesn't know {do!r}."}
        return {"success": True} | (handler(**args) or {})

    def input(self, window, kind, detail):
        if kind == "close" and window == self._session.windows.main:
            self._session.main_thread.post(self._session.quit)

    def _on_main_thread(self, task):
        return self._session.main_thread.call(task, _PATIENCE)

    def _do_documents(self):
        session = self._session
        rows = [
            {
                "name": document.name,
                "productType": document.product_type,
                "saved": document.cloud_file is not None,
                "modified": document.modified,
                "active": document is session.active,
            }
            for document in list(session.documents)
        ]
        return {"documents": rows, "workspace": session.workspace and session.workspace.name}

    def _do_open_document(self, path, modified=None):
        def open_it():
            document = self._session.open_file(Path(path))
            if modified is not None:
                document.modified = modified
                self._session.show_title()

        self._on_main_thread(open_it)

    def _do_sign_in(self, **user):
        self._session.sign_in(UserInfo(**user))

    def _do_upload(self, seconds):
        """Fusion uploads something for that long: it says so, and refuses to save."""
        self._session.uploads_until = clock.now() + seconds

    def _do_alert(self, text):
        self._session.app_log.alert(text)
