"""The windows of the desktop: what each shows, how they lie over one another, and which one has the focus."""

import itertools
from dataclasses import dataclass, field

import clock

TITLE_BAR = 30  # Height in pixels; the client area begins below it.
_MINIMIZED_AT = -32000  # Where Windows keeps a minimised window.
_KINDS = {"main": "normal", "dialog": "dialog", "palette": "toolwindow"}
_SIZES = {"main": (1280, 800), "dialog": (560, 240), "palette": (300, 500)}


@dataclass
class Monitor:
    """All sizes in pixels. The taskbar takes the lowest 40."""

    left: int = 0
    top: int = 0
    width: int = 1920
    height: int = 1080
    dpi: int = 96
    primary: bool = True

    def contains(self, x, y):
        return self.left <= x < self.left + self.width and self.top <= y < self.top + self.height

    def work_area(self):
        return (self.left, self.top, self.width, self.height - 40)


@dataclass(eq=False)
class Window:
    hwnd: int
    title: str
    class_name: str
    role: str  # "main", "dialog" or "palette"
    pid: int
    image: str
    rect: tuple  # (left, top, width, height), also while the window is minimised or maximised
    texts: list = field(default_factory=list)
    # {"name", "role", "automationId", "value", "at", "rect", "hidden"}: where it lies is told in layout.py; what is
    # hidden shows in the picture only. All but the first two may be missing.
    controls: list = field(default_factory=list)
    owner: int = 0
    visible: bool = True
    minimized: bool = False
    maximized: bool = False
    hung: bool = False
    unreadable: bool = False  # Drawn by an embedded web view: nothing of it shows in the UI tree.
    topmost: bool = False  # A menu that dropped down: it lies above the others when it opens, and takes no focus.
    stubborn: bool = False  # Takes no notice of clicks and close requests.
    answered_by_fusion: bool = False  # The Fusion process opened it and decides what a click does.
    category: str = ""  # Of a dialog that a test raised, see dialogs.py.
    blocks_fusion: bool = False  # Fusion's main thread waits until it is closed.
    foreign: bool = False  # Neither Fusion's nor opened through the agent: nobody else may touch it.

    def control(self, name):
        """The control of exactly that name in any letter case, or None."""
        return next((c for c in self.controls if c["name"].lower() == name.lower()), None)


class Windows:
    """Not safe for threads: the desktop's lock guards it."""

    def __init__(self):
        self.monitors = [Monitor()]
        self.foreground = 0
        self.foreground_locked = False
        self.focus_log = []
        self._user_active_at = clock.now() - 3600  # nobody sits here until a test says so; None while they work on
        self._front_to_back = []
        self._numbers = itertools.count(0x10A2C, 2)

    def __iter__(self):
        """From front to back."""
        return iter(list(self._front_to_back))

    def find(self, hwnd):
        """None when there is no such window."""
        return next((window for window in self._front_to_back if window.hwnd == hwnd), None)

    def open(self, title, class_name, role, pid, image, rect=None, **more):
        """The window gets the focus when its program has it, or has just started."""
        rect = tuple(rect) if rect else self._default_rect(role, more.get("owner"))
        window = Window(next(self._numbers), title, class_name, role, pid, image, rect, **more)
        in_front = self.find(self.foreground)
        if window.topmost:
            self._front_to_back.insert(0, window)
            return window
        entitled = (in_front and in_front.pid == pid) or not any(other.pid == pid for other in self)
        if entitled and not (self.foreground_locked or window.minimized or role == "palette"):
            self._front_to_back.insert(0, window)
            self._focus(window, "opened")
        else:
            above = self.find(window.owner) or in_front
            self._front_to_back.insert(self._front_to_back.index(above) if above else 0, window)
        return window

    def close(self, window):
        """Closes its dialogs too."""
        if window not in self._front_to_back:
            return
        for owned in [other for other in self if other.owner == window.hwnd]:
            self.close(owned)
        self._front_to_back.remove(window)
        if self.foreground == window.hwnd:
            self._focus(self._topmost(), "the window in front closed")

    def bring_to_front(self, window, by):
        window.minimized = False
        self._front_to_back.remove(window)
        self._front_to_back.insert(0, window)
        self._focus(window, by)

    def send_behind(self, window):
        self._front_to_back.remove(window)
        self._front_to_back.append(window)
        if self.foreground == window.hwnd:
            self._focus(self._topmost(), "the window in front was sent behind")

    def minimize(self, window):
        window.minimized = True
        if self.foreground == window.hwnd:
            self._focus(self._topmost(), "the window in front was minimised")

    def at(self, x, y):
        """The topmost window at a point of the screen, or None."""
        shown = (window for window in self if window.visible and not window.minimized)
        return next((window for window in shown if _contains(self.shown_rect(window), x, y)), None)

    def monitor_of(self, window):
        left, top, width, height = window.rect
        centre = (left + width // 2, top + height // 2)
        return next((m for m in self.monitors if m.contains(*centre)), self.monitors[0])

    def shown_rect(self, window):
        """Where the window lies on the screen now."""
        if window.minimized:
            return (_MINIMIZED_AT, _MINIMIZED_AT, 160, TITLE_BAR)
        return self.monitor_of(window).work_area() if window.maximized else window.rect

    def idle_seconds(self):
        """How long the user has touched neither mouse nor keyboard."""
        return 0 if self._user_active_at is None else clock.now() - self._user_active_at

    def set_idle_seconds(self, seconds):
        """None: the user works on, and is never idle."""
        self._user_active_at = None if seconds is None else clock.now() - seconds

    def record(self, window):
        """The window as the agent lists it."""
        left, top, width, height = self.shown_rect(window)
        return {
            "hwnd": window.hwnd,
            "title": window.title,
            "className": window.class_name,
            "kind": _KINDS[window.role],
            "image": window.image,
            "pid": window.pid,
            "owner": window.owner,
            "rect": {"left": left, "top": top, "width": width, "height": height},
            "z": self._front_to_back.index(window),
            "visible": window.visible,
            "minimized": window.minimized,
            "maximized": window.maximized,
        }

    def _topmost(self):
        return next((w for w in self if w.visible and not w.minimized and w.role != "palette"), None)

    def _focus(self, window, why):
        self.foreground = window.hwnd if window else 0
        if window:
            entry = {"hwnd": window.hwnd, "title": window.title, "image": window.image, "why": why, "at": clock.now()}
            self.focus_log.append(entry)

    def _default_rect(self, role, owner):
        """Centred on the owner, else on the first monitor."""
        width, height = _SIZES[role]
        above = self.find(owner) if owner else None
        left, top, room_x, room_y = above.rect if above else self.monitors[0].work_area()
        return (left + (room_x - width) // 2, top + (room_y - height) // 2, width, height)


def _contains(rect, x, y):
    left, top, width, height = rect
    return left <= x < left + width and top <= y < top + height
