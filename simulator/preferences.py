"""Fusion's Preferences dialog.

Its pages stand at fixed places. Those below General are drawn only once General has been opened, and like everything
on a page they can be seen but not found through UI Automation.
"""

_SIZE = (1400, 836)

# Name, parent, and the middle of the entry as fractions of the dialog.
_PAGES = [
    ("General", None, (0.071, 0.092)),
    ("API", "General", (0.071, 0.135)),
    ("Design", "General", (0.071, 0.179)),
    ("Manufacture", "General", (0.071, 0.222)),
    ("Electronics", "General", (0.071, 0.265)),
    ("Render", "General", (0.071, 0.31)),
    ("Drawing", "General", (0.071, 0.353)),
    ("Material", None, (0.071, 0.483)),
    ("Graphics", None, (0.071, 0.527)),
    ("Network", None, (0.071, 0.57)),
    ("Preview Features", None, (0.071, 0.744)),
]
_BUTTONS = {"Apply": (0.839, 0.948), "OK": (0.894, 0.948), "Cancel": (0.951, 0.948)}

# Page -> (what a click sets, its place, option, value); None turns the option over.
_SWITCHES = {
    "General": [
        ("Y up", (0.35, 0.2), "sceneUpOptionId", "0"),
        ("Z up", (0.45, 0.2), "sceneUpOptionId", "1"),
    ],
    "API": [("Fusion MCP Server", (0.35, 0.2), "mcpServerOptionId", None)],
}


class Preferences:
    """`saved(options)` is called when changes are kept."""

    def __init__(self, windows, options, saved):
        self._windows = windows
        self._options = options
        self._saved = saved
        self._hwnd = None
        self._draft = {}  # the options as the open dialog shows them
        self._page = "General"
        self._expanded = False  # whether the pages below General are listed

    def open(self):
        if self._hwnd:
            return
        self._draft = self._options.read()
        self._page, self._expanded = "General", False
        self._hwnd = self._windows.open_dialog("Preferences", self._controls(), _SIZE, self._input)

    def _input(self, kind, detail):
        if kind == "close" or detail == "Cancel":
            self._close()
        elif kind == "click":
            self._click(detail)

    def _click(self, name):
        if name in ("Apply", "OK"):
            self._options.write(self._draft)
            self._saved(self._draft)
            if name == "OK":
                self._close()
                return
        elif name == "+":
            self._expanded = True
        elif name in [page for page, _, _ in _PAGES]:
            self._page = name
        for switch, _, option, value in _SWITCHES.get(self._page, []):
            if switch == name.removesuffix(" (on)"):
                self._draft[option] = value or ("0" if self._draft[option] == "1" else "1")
        self._windows.change_dialog(self._hwnd, controls=self._controls())

    def _close(self):
        self._windows.close_dialog(self._hwnd)
        self._hwnd = None

    def _controls(self):
        controls = [
            {"name": page, "role": "TreeItem", "at": place, "hidden": parent is not None}
            for page, parent, place in _PAGES
            if parent is None or self._expanded
        ]
        controls.append({"name": "+", "role": "Button", "at": (0.029, 0.092), "hidden": True})
        for name, place, option, value in _SWITCHES.get(self._page, []):
            on = " (on)" if self._draft[option] == (value or "1") else ""
            controls.append({"name": name + on, "role": "CheckBox", "at": place, "hidden": True})
        return controls + [{"name": name, "role": "Button", "at": place} for name, place in _BUTTONS.items()]
