"""The user's browsers, as far as the agent reaches them: profiles, their logins, and the pages that were opened.

No script runs in a page. A test says what the scripts sent to it answer; Autodesk's sign-in (signin_page.py) knows it.
"""

import itertools
import sqlite3
import threading
import urllib.request
from dataclasses import dataclass, field
from pathlib import Path

import clock

IMAGE = "chrome.exe"
CLASS_NAME = "Chrome_WidgetWin_1"

_HISTORIES = {"chrome": "Google/Chrome", "edge": "Microsoft/Edge"}
_SECONDS_FROM_1601 = 11_644_473_600


@dataclass
class Page:
    """What stands at an address. `results` are the answers to the scripts, one each; the last one stays."""

    url: str = ""
    title: str = "New page"
    results: list = field(default_factory=list)
    texts: list = field(default_factory=list)
    controls: list = field(default_factory=list)

    def evaluate(self, expression):
        if len(self.results) > 1:
            return self.results.pop(0)
        return self.results[0] if self.results else None

    def press(self, text):
        """Whether something there bears the text."""
        return True


@dataclass
class Tab:
    id: int
    session: str
    profile: str
    url: str
    page: Page
    hwnd: int
    clicked: list = field(default_factory=list)


class Browser:
    def __init__(self, local_folder):
        self._local_folder = Path(local_folder)
        self.opens_links = ("edge", "Default")  # The browser that the system takes for links, and its profile.
        self.extension_installed = True
        self.profiles = [
            {
                "profile": "chrome:alex@example.com",
                "email": "alex@example.com",
                "browser": "chrome",
                "displayName": "Chrome (Alex)",
                "profileDir": "Default",
                "live": True,
                "active": True,
                "extensionInstalled": True,
            }
        ]
        self.logins = {}  # profile -> {"loggedIn", "confidence", "cookieCount"}
        self.make_page = None  # The desktop's: address -> page
        self.pages = []  # The first whose `url` is a part of the address shows there.
        self.tabs = []
        self._numbers = itertools.count(1)

    def page_at(self, url):
        return next((page for page in self.pages if page.url in url), None) or self.make_page(url)

    def add_tab(self, session, profile, url, page, hwnd):
        tab = Tab(next(self._numbers), session, profile, url, page, hwnd)
        self.tabs.append(tab)
        return tab

    def note_visit(self, browser, profile_folder, url):
        """In the history that the browser keeps on disk."""
        folder = self._local_folder / _HISTORIES[browser] / "User Data" / profile_folder
        folder.mkdir(parents=True, exist_ok=True)
        history = sqlite3.connect(folder / "History")
        history.execute("CREATE TABLE IF NOT EXISTS urls (url TEXT, last_visit_time INTEGER)")
        visited_at = int((clock.now() + _SECONDS_FROM_1601) * 1e6)
        history.execute("INSERT INTO urls VALUES (?, ?)", (url, visited_at))
        history.commit()
        history.close()

    def visit(self, url):
        """The cloud's sign-in is a real page: the browser asks for it and goes where it sends it."""
        if "/authentication/v2/authorize" in url:
            threading.Thread(target=_follow, args=(url,), daemon=True).start()

    def tab(self, session=None, tab_id=None):
        """The latest tab of a session, or the tab of that id; None when there is none."""
        tabs = reversed(self.tabs)
        return next((t for t in tabs if t.id == tab_id or (session and t.session == session)), None)


def _follow(url):
    try:
        urllib.request.urlopen(url).close()
    except OSError:  # An error page is a page, too.
        pass
