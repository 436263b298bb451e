"""Fusion's application log: <local application data>/Autodesk/Autodesk Fusion 360/<user>/logs/AppLogFile*.log."""

import os
import time
from pathlib import Path

import clock


class AppLog:
    def __init__(self, user_id):
        local = os.environ.get("LOCALAPPDATA")
        self._path = None
        if local:
            folder = Path(local) / "Autodesk/Autodesk Fusion 360" / (user_id or "Guest") / "logs"
            folder.mkdir(parents=True, exist_ok=True)
            self._path = folder / f"AppLogFile{self._stamp()}.log"

    def write(self, text):
        if self._path:
            with self._path.open("a", encoding="utf-8") as log:
                log.write(f"{self._stamp()} {text}\n")

    def alert(self, text):
        """What Fusion draws inside its canvas, where no window tells of it."""
        self.write(f"New Alert message: {text}")

    @staticmethod
    def _stamp():
        return time.strftime("%Y%m%dT%H%M%S", time.localtime(clock.now()))
