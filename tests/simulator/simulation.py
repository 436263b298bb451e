"""A whole simulation as a process of its own, and what the program and a test would ask of it."""

import json
import subprocess
import sys
import tempfile
import time
import unittest
import urllib.error
import urllib.request
from pathlib import Path

RUN = Path(__file__).resolve().parents[2] / "simulator/run.py"
SPEED = 50


class Simulation:
    def __init__(self, home):
        self.home = Path(home)
        command = [sys.executable, RUN, "--home", home, "--speed", str(SPEED), "--slower-when-busy"]
        self.process = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        ready = json.loads(self.process.stdout.readline())
        self.env, self._control = ready["env"], ready["control"]

    def end(self):
        self.process.stdin.close()
        self.process.wait(30)
        self.process.stdout.close()

    def control(self, do, **args):
        return post(self._control, {"do": do, **args})

    def agent(self, verb, token=None, **args):
        headers = {"X-Zurn-Token": token or self.env["ZURN_BRIDGE_TOKEN"]}
        return post(self.env["ZURN_DIRECT_API_URL"] + "/command", {"command": verb, "args": args}, headers)

    def window_facts(self, hwnd):
        with urllib.request.urlopen(f"{self.env['ZURN_SIM_WINDOWS_URL']}/{hwnd}", timeout=30) as answer:
            return json.load(answer)

    def start_fusion(self):
        """Returns when its main window shows a document."""
        self.control("start_fusion", start_seconds=0)
        return wait_until(lambda: self.find_window("Untitled - Autodesk Fusion"))

    def titles(self):
        return [window["title"] for window in self.agent("desktop_list_windows")["windows"]]

    def find_window(self, title):
        """None when no window has exactly this title."""
        windows = self.agent("desktop_list_windows")["windows"]
        return next((window["hwnd"] for window in windows if window["title"] == title), None)


class SimulationTest(unittest.TestCase):
    def setUp(self):
        self.simulation = self.start_simulation()

    def start_simulation(self):
        home = tempfile.TemporaryDirectory(ignore_cleanup_errors=True)
        self.addCleanup(home.cleanup)
        simulation = Simulation(home.name)
        self.addCleanup(simulation.end)
        return simulation


def post(url, body, headers=None):
    """The JSON answer, whatever its status."""
    request = urllib.request.Request(url, json.dumps(body).encode(), headers or {})
    try:
        with urllib.request.urlopen(request, timeout=30) as answer:
            return json.load(answer)
    except urllib.error.HTTPError as error:
        with error:
            return json.load(error)


def wait_until(condition, seconds=20):
    """What the condition answers as soon as it is true."""
    end = time.monotonic() + seconds
    while time.monotonic() < end:
        result = condition()
        if result:
            return result
        time.sleep(0.01)
    raise AssertionError("it never happened")
