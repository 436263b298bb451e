"""The add-in in a simulated Fusion of its own process: installed, started, asked over HTTP, and ended."""

import http.client
import json
import os
import shutil
import socket
import subprocess
import sys
import tempfile
import threading
import time
import unittest
from pathlib import Path

TOP = Path(__file__).resolve().parents[2]


def free_port():
    with socket.create_server(("127.0.0.1", 0)) as server:
        return server.getsockname()[1]


class AddinInFusion(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.home = Path(folder.name)
        self.addin = self.home / "Roaming/Autodesk/FusionAddins/ZurnBridge"
        shutil.copytree(TOP / "fusion/addin/ZurnBridge", self.addin)
        self.port = free_port()
        self.failure = self.home / "zurn-fusion/addin-start-failed.json"

    def start(self):
        env = dict(
            os.environ,
            APPDATA=str(self.home / "Roaming"),
            LOCALAPPDATA=str(self.home / "Local"),
            TEMP=str(self.home),
            ZURN_ADDIN_PORT=str(self.port),
            ZURN_SIM_FUSION_START_SECONDS="0",
        )
        fusion = subprocess.Popen([sys.executable, TOP / "simulator/fusion360.py"], env=env, stderr=subprocess.DEVNULL)
        self.addCleanup(fusion.wait)
        self.addCleanup(fusion.kill)
        return fusion

    def ask(self, method, path, **body):
        connection = http.client.HTTPConnection("127.0.0.1", self.port, timeout=30)
        connection.request(method, path, json.dumps(body) if body else None)
        return json.loads(connection.getresponse().read())

    def run_script(self, script):
        return self.ask("POST", "/command", command="run_modeling_script", args={"script": script})

    def until(self, condition):
        end = time.monotonic() + 20
        while True:
            try:
                if condition():
                    return
            except OSError:
                pass  # not listening yet
            self.assertLess(time.monotonic(), end)
            time.sleep(0.02)

    def test_scripts_run_on_fusions_main_thread_one_after_the_other(self):
        fusion = self.start()
        self.until(lambda: self.ask("GET", "/health")["status"] == "ok")
        status = self.ask("GET", "/status")
        self.assertEqual((status["addinReady"], status["version"], status["busy"]), (True, "1.13.54", False))
        session = json.loads((self.home / "Local/Zurn/Velquin/mechanical/session.json").read_text())
        self.assertEqual((session["protocol"], session["pid"]), ("exe-journal-1", fusion.pid))

        # The first script lets Fusion process events; the second must wait for its end all the same.
        busy = """
import threading, time
assert threading.current_thread() is threading.main_thread()
app.steps = ["begins"]
end = time.monotonic() + 1
while time.monotonic() < end:
    adsk.doEvents()
app.steps.append("ends")
"""
        first = threading.Thread(target=self.run_script, args=[busy])
        first.start()
        self.until(lambda: self.ask("GET", "/status")["busyCommand"] == "run_modeling_script")
        self.assertEqual(self.run_script("result = app.steps + ['next']")["data"]["result"], ["begins", "ends", "next"])
        first.join()

        fusion.terminate()
        self.assertEqual(fusion.wait(10), 0)
        self.assertFalse(self.failure.exists())

    def test_of_two_copies_the_first_one_serves(self):
        """The program installs the add-in into each of Fusion's folders."""
        shutil.copytree(self.addin, self.home / "Roaming/Autodesk/Autodesk Fusion 360/API/AddIns/ZurnBridge")
        fusion = self.start()
        self.until(lambda: self.run_script("result = 1")["success"])
        self.assertFalse(self.failure.exists())
        fusion.terminate()
        self.assertEqual(fusion.wait(10), 0)

    def test_a_session_that_cant_be_announced_stops_nothing_and_is_announced_later(self):
        session = self.home / "Local/Zurn/Velquin/mechanical/session.json"
        session.mkdir(parents=True)
        fusion = self.start()
        self.until(lambda: self.run_script("result = 1")["success"])
        session.rmdir()
        self.ask("POST", "/command", command="get_app_state")
        self.assertEqual(json.loads(session.read_text())["pid"], fusion.pid)

    def test_a_start_that_fails_says_so_and_holds_up_nothing(self):
        """Neither the end of Fusion nor, while that runs, whoever asks the port."""
        taken = socket.create_server(("127.0.0.1", self.port))
        self.addCleanup(taken.close)
        fusion = self.start()
        self.until(lambda: "Address already in use" in self.failure.read_text())
        taken.close()
        fusion.terminate()
        self.assertEqual(fusion.wait(10), 0)
        self.failure.unlink()

        with open(self.addin / "zurn_bridge/commands/mechanical/__init__.py", "a") as file:
            file.write("\n\ndef announce_session():\n    raise RuntimeError('in the middle')\n")
        fusion = self.start()
        self.until(lambda: "in the middle" in self.failure.read_text())
        self.assertRaises(ConnectionRefusedError, self.ask, "GET", "/health")
        fusion.terminate()
        self.assertEqual(fusion.wait(10), 0)

    def test_a_broken_copy_says_so(self):
        (self.addin / "zurn_bridge/server.py").write_text("half a fi")
        self.start()
        self.until(self.failure.exists)
        self.until(lambda: self.failure.read_text())
        marker = json.loads(self.failure.read_text())
        self.assertEqual(marker["addinDir"], self.addin.as_posix())
        self.assertIn("SyntaxError", marker["error"])


if __name__ == "__main__":
    unittest.main()
