"""The add-in from its start to its end."""

import json
import os

import adsk.core

from . import kept_notes, closing, cloud, commands
from .main_thread import MainThread
from .server import Server

EVENT = "zurn-bridge-command"

serving = False  # read by other copies of the add-in in this Fusion


class Bridge:
    def __init__(self, folder):
        self._app = adsk.core.Application.get()
        self._port = int(os.environ.get("ZURN_ADDIN_PORT") or 8774)
        # The program may replace the files while Fusion runs; this stays the version of the code that was loaded.
        self._version = manifest_version(folder)
        self._main_thread = MainThread(lambda: self._app.fireCustomEvent(EVENT))
        self._server = None
        self._event = None
        self._handler = TakeUp(self._main_thread)  # Fusion keeps no reference to handlers.

    def start(self):
        """Raises when it can't, and then leaves nothing behind."""
        global serving
        self._server = Server(self._port, self._run_command, self._status, self._health)
        try:
            self._app.unregisterCustomEvent(EVENT)  # one that a stopped copy left behind
            self._event = self._app.registerCustomEvent(EVENT)
            self._event.add(self._handler)
            commands.mechanical.announce_session()
            kept_notes.read()
        except Exception:
            self._server.server_close()
            self._app.unregisterCustomEvent(EVENT)
            raise
        self._server.start()
        serving = True

    def stop(self):
        global serving
        serving = False
        self._server.stop()
        self._event.remove(self._handler)
        self._app.unregisterCustomEvent(EVENT)
        self._main_thread.stop()
        commands.banner.remove(self._app)

    def _run_command(self, name, args, caller, caller_waits):
        return commands.run(self._app, self._main_thread, name, args, caller, caller_waits)

    def _status(self):
        running = self._main_thread.running()
        name, elapsed = running or (None, None)
        return {
            "success": True,
            "addinReady": True,
            "version": self._version,
            "port": self._port,
            "pid": os.getpid(),
            "busy": running is not None,
            "busyCommand": name,
            "elapsedSeconds": elapsed,
            "walkProgress": cloud.walk_progress,
            "discarding": closing.discarding,
        }

    def _health(self):
        return {
            "status": "ok",
            "version": self._version,
            "main_thread": self._main_thread.state(),
            "pending_commands": self._main_thread.pending(),
        }


class TakeUp(adsk.core.CustomEventHandler):
    def __init__(self, main_thread):
        super().__init__()
        self._main_thread = main_thread

    def notify(self, args):
        self._main_thread.take_up()


def manifest_version(folder):
    with open(os.path.join(folder, "ZurnBridge.manifest"), encoding="utf-8-sig") as file:
        return json.load(file)["version"]
