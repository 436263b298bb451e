"""How the Fusion process talks to the desktop: it shows its windows there and hears what is done to them.

One connection for each process. The desktop takes the windows of a process away when its connection ends, and the
process ends when the desktop goes.
"""

import ctypes
import hashlib
import itertools
import json
import os
import queue
import signal
import socket
import threading

from desktop.dialogs import FUSION_CLASS


class DesktopLink:
    """Every method may be called on any thread."""

    def __init__(self):
        host, port = os.environ["ZURN_SIMULATED_DESKTOP"].rsplit(":", 1)
        self._socket = socket.create_connection((host, int(port)))
        self._lines = self._socket.makefile("r", encoding="utf-8")
        self._sending = threading.Lock()
        self._numbers = itertools.count(1)
        self._waiting = {}  # number of a request -> queue that takes its answer
        self._questions = {}  # hwnd of a dialog shown by ask() -> queue that takes the pressed button
        self._asking = threading.Lock()
        self._free = threading.Event()
        self._free.set()
        self._inputs = queue.Queue()
        self._input_callback = lambda hwnd, kind, detail: None
        self._request_callback = lambda do, args: {"success": False, "error": f"Fusion doesn't know {do!r}."}
        threading.Thread(target=self._read, name="desktop-link", daemon=True).start()
        threading.Thread(target=self._take_inputs, name="desktop-input", daemon=True).start()
        if self._request("hello", pid=os.getpid())["pid"] == os.getppid():
            _end_with_parent()

    # Windows

    def open_window(self, title, class_name, role="main", controls=(), texts=(), rect=None, owner=None, **more):
        """Shows a window and returns its hwnd.

        `role` is "main", "dialog" or "palette". `controls` are {"name", "role", "automationId"?, "value"?}; `texts` are
        shown above them. `rect` is (left, top, width, height).
        """
        return self._request(
            "open_window",
            title=title,
            className=class_name,
            role=role,
            controls=list(controls),
            texts=list(texts),
            rect=rect,
            owner=owner,
            **more,
        )["hwnd"]

    def change_window(self, hwnd, **what):
        """Changes anything that open_window() sets, by the same names ("className" for the class)."""
        self._request("change_window", hwnd=hwnd, what=what)

    def close_window(self, hwnd):
        """Takes the window away, with the dialogs that it owns."""
        self._request("close_window", hwnd=hwnd)

    def open_link(self, url):
        """In the browser that the system takes for links."""
        self._request("open_link", url=url)

    def ask(self, title, text, buttons, owner):
        """Shows a modal dialog and waits; returns the pressed button, or None when the dialog was closed."""
        controls = [{"name": name, "role": "Button"} for name in buttons]
        answered = queue.Queue()
        with self._asking:  # A click that comes at once waits until the dialog is registered.
            hwnd = self.open_window(title, FUSION_CLASS, "dialog", controls, [text], None, owner, blocks_fusion=True)
            self._questions[hwnd] = answered
        answer = answered.get()
        del self._questions[hwnd]
        self.close_window(hwnd)
        return answer

    # What comes from the desktop

    def on_input(self, callback):
        """callback(hwnd, kind, detail) for "click" (a control's name), "close", "key", "type" and "set".

        It runs on a thread of the link, in the order of the inputs; the desktop waits for it for a moment.
        """
        self._input_callback = callback

    def on_request(self, callback):
        """callback(do, args) -> JSON object, for what a test asks of Fusion and the desktop doesn't know itself.

        Each request has a thread of its own.
        """
        self._request_callback = callback

    def wait_while_blocked(self):
        """For Fusion's main thread, before each piece of work: a dialog that a test raised, or a hang, holds it up."""
        self._free.wait()

    # What others see of Fusion's ports

    def asked(self, where, command, args):
        """Records a request that reached `where` ("addin", "mcp", "fusion"); returns the fault to make, or None.

        A fault is {"kind": "drop" | "slow" | "silent" | "garbage" | "status_500" | "error" | "refuse", "seconds": N}.
        """
        return self._request("asked", where=where, command=command, args=args)["fault"]

    # The connection

    def _request(self, do, **args):
        answer = queue.Queue()
        number = next(self._numbers)
        self._waiting[number] = answer
        self._send({"number": number, "do": do, "args": args})
        result = answer.get()
        if "error" in result:
            raise RuntimeError(f"desktop: {result['error']}")
        return result

    def _send(self, message):
        with self._sending:
            self._socket.sendall((json.dumps(message) + "\n").encode())

    def _read(self):
        try:
            for line in self._lines:
                message = json.loads(line)
                if "answer" in message:
                    self._waiting.pop(message["number"]).put(message["answer"])
                elif "blocked" in message:
                    self._block(message["blocked"], message["busy"])
                elif message["deliver"] == "input":
                    self._inputs.put(message)
                else:
                    # It may wait for a dialog, whose answer comes as an input.
                    threading.Thread(target=self._take, args=[message], name="desktop-request", daemon=True).start()
        except OSError:
            pass
        os._exit(0)  # The desktop is gone: so is everything on it.

    def _block(self, blocked, busy):
        if not blocked:
            self._free.set()
        elif self._free.is_set():
            self._free.clear()
            if busy:
                threading.Thread(target=self._work_hard, name="busy", daemon=True).start()

    def _work_hard(self):
        """Uses the processor as a long operation does, while other threads go on."""
        block = bytes(1 << 20)
        while not self._free.is_set():
            hashlib.sha256(block).digest()

    def _take_inputs(self):
        while True:
            self._take(self._inputs.get())

    def _take(self, message):
        try:
            answer = self._handle(message["deliver"], message["args"])
        except Exception as error:  # A test must see what went wrong in Fusion, and Fusion must live on.
            answer = {"success": False, "error": f"{type(error).__name__}: {error}"}
        self._send({"delivered": message["number"], "answer": answer})

    def _handle(self, do, args):
        if do != "input":
            return self._request_callback(do, args)
        hwnd, kind, detail = args["hwnd"], args["kind"], args["detail"]
        with self._asking:
            question = self._questions.get(hwnd)
        if not question:
            self._input_callback(hwnd, kind, detail)
            return {}
        answered = kind == "close" or (kind == "click" and args["button"])
        if answered:
            question.put(detail if kind == "click" else None)
        return {"closing": answered}


def _end_with_parent():
    """A process that a test has frozen can't see the desktop go: Linux then kills it together with its parent."""
    PR_SET_PDEATHSIG = 1
    ctypes.CDLL(None).prctl(PR_SET_PDEATHSIG, signal.SIGKILL)
