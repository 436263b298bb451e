"""The desktop's end of the link to a Fusion process (the other end is link.py)."""

import itertools
import json
import os
import queue
import socketserver
import threading


class LinkServer(socketserver.ThreadingTCPServer):
    daemon_threads = True
    allow_reuse_address = True

    def __init__(self, desktop):
        super().__init__(("127.0.0.1", 0), FusionLink)
        self.desktop = desktop


class FusionLink(socketserver.StreamRequestHandler):
    """One connection, read on a thread of its own."""

    disable_nagle_algorithm = True

    def setup(self):
        super().setup()
        self.pid = None
        self._sending = threading.Lock()
        self._numbers = itertools.count(1)
        self._waiting = {}  # number of a delivery -> queue that takes the answer

    def handle(self):
        try:
            for line in self.rfile:
                message = json.loads(line)
                if "delivered" in message:
                    self._waiting.pop(message["delivered"]).put(message["answer"])
                else:
                    self.send({"number": message["number"], "answer": self._answer(message["do"], message["args"])})
                    if message["do"] == "hello":
                        self.server.desktop.fusion.connected(self)
        except OSError:
            pass  # The process has ended.
        finally:
            if self.pid:
                self.server.desktop.fusion.disconnected(self)

    def send(self, message):
        try:
            with self._sending:
                self.wfile.write((json.dumps(message) + "\n").encode())
        except OSError:
            pass

    def deliver(self, do, args, seconds):
        """The answer, or None when there is none in time."""
        answer = queue.Queue()
        number = next(self._numbers)
        self._waiting[number] = answer
        self.send({"number": number, "deliver": do, "args": args})
        try:
            return answer.get(timeout=seconds)
        except queue.Empty:
            return None

    def _answer(self, do, args):
        desktop = self.server.desktop
        try:
            if do == "hello":
                self.pid = args["pid"]
                return {"pid": os.getpid()}
            if do == "open_window":
                return {"hwnd": desktop.open_fusion_window(self.pid, args)}
            if do == "change_window":
                desktop.change_window(args["hwnd"], args["what"])
            elif do == "close_window":
                desktop.close_window(args["hwnd"])
            elif do == "open_link":
                desktop.open_link(args["url"])
            elif do == "asked":
                return {"fault": desktop.request_seen(args["where"], args["command"], args["args"])}
            else:
                return {"error": f"no request {do!r}"}
            return {}
        except (KeyError, TypeError, ValueError) as error:
            return {"error": f"{type(error).__name__}: {error}"}
