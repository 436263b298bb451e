"""Fusion's windows on the simulated desktop."""

CLASS_NAME = "Qt683QWindowIcon"


class Windows:
    """Without a desktop (`link` None) nobody sees a window, and a question gets its last answer: No or Cancel."""

    def __init__(self, link):
        self._link = link
        self.main = None

    def show_main(self, title, **more):
        if not self._link:
            return
        if self.main is None:
            self.main = self._link.open_window(title, CLASS_NAME, **more)
        else:
            self._link.change_window(self.main, title=title, **more)

    def ask(self, title, text, buttons):
        """Shows a dialog and waits for one of its buttons. Closing the window counts as its last one."""
        answer = self._link and self._link.ask(title, [text], buttons, CLASS_NAME, self.main)
        return answer or buttons[-1]

    def wait_while_blocked(self):
        """Holds Fusion's main thread up while a dialog or a hang that a test asked for stands."""
        if self._link:
            self._link.wait_while_blocked()
