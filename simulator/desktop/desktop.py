"""The one state that everybody on the desktop shares."""

import itertools
import threading
import time

from desktop.browser import CLASS_NAME, Browser, Page
from desktop.cloud_services import CloudServices
from desktop.conversion import Conversion
from desktop.dialogs import DIALOGS
from desktop.faults import Asked, Faults
from desktop.fusion import Fusion
from desktop.notices import Notices
from desktop.screenshots import Screenshots
from desktop.signin_page import PATH as SIGNIN_PATH
from desktop.signin_page import SigninPage
from desktop.windows import Windows

_NAMES = {"className": "class_name"}  # What the link calls otherwise than Window does.
_CHANGEABLE = {
    "title",
    "class_name",
    "role",
    "image",
    "rect",
    "texts",
    "controls",
    "owner",
    "visible",
    "minimized",
    "maximized",
    "hung",
    "unreadable",
    "stubborn",
    "topmost",
    "blocks_fusion",
}


class Desktop:
    """`lock` guards everything but Fusion's processes; nobody holds it while a process is asked something."""

    def __init__(self, installation):
        self.installation = installation
        self.lock = threading.RLock()
        self.windows = Windows()
        self.faults = Faults()
        self.asked = Asked()
        self.notices = Notices()
        self.browser = Browser(installation.environment["LOCALAPPDATA"])
        self.browser.make_page = self._make_page
        self.cloud = CloudServices(installation.environment["ZURN_SIM_CLOUD"])
        self.conversion = Conversion()
        self.clips = []  # The sound files that were played, and by which process.
        self.answers = []  # How the dialogs were answered that a test raised.
        self.touched = []  # What was done to windows that are nobody's business but the user's.
        self.taskbar = {}  # hwnd -> what its taskbar button shows
        self.pointer = {}  # The window under it, and where, as fractions of its size.
        self.screenshots = Screenshots(installation.temp / "screenshots")
        self.settings = {
            "answers_in": "top",  # Where the agent puts the keys of its answers: "top", "data" or "output".
            "keys_left_out": [],  # Of its window records.
            "shell_approved": True,  # The agent may start programs without asking the user.
            "shell_answer": "approve",  # What the user answers otherwise.
            "wisp_login": False,  # The automated browser has a stored login.
            "approves_cloud": True,  # The user approves the sign-in to the cloud in a page that opens.
            "cloud_takes_tokens": True,  # Otherwise it refuses them all, new ones too.
            "cloud_app_has_product": True,  # The application may use the cloud's services for files.
            "cloud_not_indexed": [],  # Names of files that the cloud's index doesn't know yet.
            "thumbnail_seconds": 15,  # How long the cloud takes to draw a file's thumbnail; None: for ever.
            "launch_seconds": None,  # How long a Fusion takes that the launcher starts; None: as long as usual.
            "titles": {},  # What Fusion's windows are called in the user's language, by their English titles.
            "conversion_seconds": 5,  # How long a model takes to become a GLB file; None: for ever.
        }
        self._foreign_pids = itertools.count(5_000_000)  # Beyond every real process id.
        self.fusion = Fusion(self, installation)
        own_work = ["The user's own work."]
        self.open_foreign_window("Quarterly figures - Notepad", "Notepad", "notepad.exe", texts=own_work)

    def next_foreign_pid(self):
        return next(self._foreign_pids)

    # Links

    def open_link(self, url):
        """What the system does with a link of Fusion's: it takes the default browser, whoever is signed in there."""
        browser, profile_folder = self.browser.opens_links
        page = self.browser.page_at(url)
        image = {"edge": "msedge.exe"}.get(browser, "chrome.exe")
        self.open_foreign_window(page.title, CLASS_NAME, image, texts=page.texts, controls=page.controls)
        self.browser.note_visit(browser, profile_folder, url)

    def _make_page(self, url):
        if SIGNIN_PATH in url:
            return SigninPage(url, self.fusion.sign_in)
        return Page(url, f"{url} - Google Chrome")

    # Windows

    def open_fusion_window(self, pid, args):
        with self.lock:
            options = self._options(args)
            options.setdefault("image", "Fusion360.exe")
            options["title"] = self.settings["titles"].get(options["title"], options["title"])
            window = self.windows.open(pid=pid, answered_by_fusion=True, **options)
        self._update_blocked(window)
        return window.hwnd

    def open_foreign_window(self, title, class_name, image, role="main", **more):
        """A window of another program."""
        with self.lock:
            pid = self.next_foreign_pid()
            return self.windows.open(title, class_name, role, pid, image, foreign=True, **more)

    def raise_dialog(self, category, **changes):
        """Shows one of the dialogs of dialogs.py; a dialog of Fusion belongs to its process, when there is one."""
        dialog = DIALOGS[category]
        pids = self.fusion.main_pids() if dialog.image == "Fusion360.exe" else []
        buttons = [{"name": name, "role": "Button"} for name in changes.pop("buttons", dialog.buttons)]
        with self.lock:
            main = next((w for w in self.windows if pids and w.pid == pids[0] and w.role == "main"), None)
            options = {
                "title": dialog.title,
                "class_name": dialog.class_name,
                "role": "dialog",
                "texts": [dialog.text] if dialog.text else [],
                "controls": [dict(control) for control in dialog.controls] + buttons,
                "unreadable": not dialog.text and not dialog.controls,
                "owner": main.hwnd if main else 0,
                "rect": self._centred(main, dialog.size),
                **self._options(changes),
            }
            window = self.windows.open(
                pid=pids[0] if pids else self.next_foreign_pid(),
                image=dialog.image,
                category=category,
                blocks_fusion=dialog.blocks,
                **options,
            )
        self._update_blocked(window)
        return window

    def change_window(self, hwnd, what):
        with self.lock:
            window = self.windows.find(hwnd)
            for name, value in self._options(what).items() if window else ():
                setattr(window, name, value)

    def close_window(self, hwnd):
        with self.lock:
            window = self.windows.find(hwnd)
            if not window:
                return
            self.windows.close(window)
        self._update_blocked(window)

    def wait_window_gone(self, hwnd, seconds):
        """A short real wait, since a process needs a moment to close its dialog."""
        deadline = time.monotonic() + seconds
        while self.windows.find(hwnd) and time.monotonic() < deadline:
            time.sleep(0.005)

    def is_hung(self, window):
        return window.hung or self.fusion.is_hung(window.pid)

    # What Fusion's processes have to do with it

    def process_ended(self, pid):
        with self.lock:
            for window in self.windows:
                if window.pid == pid:
                    self.windows.close(window)

    def has_blocking_dialog(self, pid):
        with self.lock:
            return any(window.pid == pid and window.blocks_fusion for window in self.windows)

    def show_ghosts(self, pid):
        """Windows puts a ghost in place of a window that has stopped answering."""
        with self.lock:
            for window in self.windows:
                if window.pid == pid and window.role == "main":
                    title = window.title + " (Not Responding)"
                    self.windows.open(title, "Ghost", "main", self.next_foreign_pid(), "dwm.exe", window.rect)

    def remove_ghosts(self):
        with self.lock:
            for window in self.windows:
                if window.class_name == "Ghost":
                    self.windows.close(window)

    def request_seen(self, where, command, args, **more):
        """Records the request; the fault to make, or None."""
        with self.lock:
            self.asked.add(where, command, args, **more)
            fault = self.faults.take(where, command)
        return fault and {"kind": fault.kind, "seconds": fault.seconds, "answer": fault.answer}

    def _update_blocked(self, window):
        if window.blocks_fusion:
            self.fusion.update_blocked(window.pid)

    def _centred(self, main, size):
        if not main:
            return None
        left, top, width, height = main.rect
        return (left + (width - size[0]) // 2, top + (height - size[1]) // 2, *size)

    @staticmethod
    def _options(args):
        options = {_NAMES.get(name, name): value for name, value in args.items()}
        unknown = options.keys() - _CHANGEABLE
        if unknown:
            raise ValueError(f"a window has no {', '.join(sorted(unknown))}")
        if options.get("rect"):
            options["rect"] = tuple(options["rect"])
        if "owner" in options:
            options["owner"] = options["owner"] or 0
        return options
