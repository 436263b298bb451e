"""Fusion's windows on the simulated desktop."""

from desktop.dialogs import FUSION_CLASS

_TOOL_CLASS = "Qt683QWindowToolSaveBits"


class Windows:
    """Without a desktop (`link` None) nobody sees a window, and a question gets its last answer: No or Cancel."""

    def __init__(self, link):
        self._link = link
        self.main = None
        self._listeners = {}  # hwnd of a dialog -> what hears of the clicks in it

    def show_main(self, title, **more):
        if not self._link:
            return
        if self.main is None:
            self.main = self._link.open_window(title, FUSION_CLASS, **more)
        else:
            self._link.change_window(self.main, title=title, **more)

    def show_palette(self, title, texts, width, height):
        """None without a desktop."""
        rect = (0, 0, width, height)
        return self._link and self._link.open_window(title, _TOOL_CLASS, "palette", (), texts, rect, self.main)

    def change(self, window, **what):
        self._link.change_window(window, **what)

    def close(self, window):
        self._link.close_window(window)

    def ask(self, title, text, buttons):
        """Shows a dialog and waits for one of its buttons. Closing the window counts as its last one."""
        answer = self._link and self._link.ask(title, text, buttons, self.main)
        return answer or buttons[-1]

    def open_link(self, url):
        if self._link:
            self._link.open_link(url)

    def hear_main(self, on_input):
        """on_input(kind, detail) hears what is done to the main window."""
        self._listeners[self.main] = on_input

    def open_dialog(self, title, controls, size, on_input, class_name=FUSION_CLASS, **more):
        """A dialog beside which Fusion goes on working; on_input(kind, detail) hears what is done to it."""
        if not self._link:
            return None
        rect = (40, 40, *size)
        hwnd = self._link.open_window(title, class_name, "dialog", controls, rect=rect, owner=self.main, **more)
        self._listeners[hwnd] = on_input
        return hwnd

    def change_dialog(self, hwnd, **what):
        self._link.change_window(hwnd, **what)

    def close_dialog(self, hwnd):
        del self._listeners[hwnd]
        self._link.close_window(hwnd)

    def input(self, hwnd, kind, detail):
        if hwnd in self._listeners:
            self._listeners[hwnd](kind, detail)

    def fault(self, command, args):
        """Tells the desktop what Fusion is about to do; answers the fault that a test wants there, or None."""
        return self._link and self._link.asked("fusion", command, args)

    def wait_while_blocked(self):
        """Holds Fusion's main thread up while a dialog or a hang that a test asked for stands."""
        if self._link:
            self._link.wait_while_blocked()
