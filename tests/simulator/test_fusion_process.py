"""The simulated Fusion as a process: it loads add-ins, which reach it through Fusion's Python interface."""

import json
import os
import subprocess
import sys
import tempfile
import time
import unittest
from pathlib import Path

SIMULATOR = Path(__file__).resolve().parents[2] / "simulator"

ADDIN = """
import adsk.core, json, os, threading

class Ask(adsk.core.CustomEventHandler):
    def notify(self, args):
        app = adsk.core.Application.get()
        answer = {
            "asked": args.additionalInfo,
            "on_main_thread": threading.current_thread() is threading.main_thread(),
            "document": app.activeDocument.name,
            "workspace": app.executeTextCommand("DebugCommands.ActiveWorkspace"),
        }
        try:
            app.executeTextCommand("Make.Coffee now")
        except RuntimeError as error:
            answer["unknown"] = str(error)
        with open(os.environ["REPORT"] + ".part", "w") as report:
            json.dump(answer, report)
        os.rename(os.environ["REPORT"] + ".part", os.environ["REPORT"])

handler = Ask()

def run(context):
    app = adsk.core.Application.get()
    app.registerCustomEvent("ask").add(handler)
    threading.Thread(target=lambda: app.fireCustomEvent("ask", "hello")).start()

def stop(context):
    open(os.environ["REPORT"] + ".stopped", "w").close()
"""


def wait_for(path):
    end = time.monotonic() + 20
    while not path.exists():
        if time.monotonic() > end:
            raise AssertionError(f"{path.name} never came")
        time.sleep(0.02)


class FusionProcess(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.home = Path(folder.name)
        self.report = self.home / "report"
        self.env = dict(
            os.environ,
            USERPROFILE=str(self.home),
            APPDATA=str(self.home / "Roaming"),
            LOCALAPPDATA=str(self.home / "Local"),
            REPORT=str(self.report),
            ZURN_SIM_FUSION_START_SECONDS="0",
        )

    def install(self, folder, name, source, on_startup=True):
        place = self.home / "Roaming" / folder / name
        place.mkdir(parents=True)
        (place / f"{name}.py").write_text(source)
        (place / f"{name}.manifest").write_text(json.dumps({"runOnStartup": on_startup}))

    def start(self):
        fusion = subprocess.Popen([sys.executable, SIMULATOR / "fusion360.py"], env=self.env)
        self.addCleanup(fusion.wait)
        self.addCleanup(fusion.kill)
        return fusion

    def test_an_addin_works_on_the_main_thread_and_is_stopped(self):
        self.install("Autodesk/FusionAddins", "Asker", ADDIN)
        self.install("Autodesk/FusionAddins", "Broken", "raise SystemError('not mine')")
        self.install("Autodesk/FusionAddins", "Sleeper", "open('/nowhere/at/all')", on_startup=False)
        fusion = self.start()
        wait_for(self.report)
        self.assertEqual(
            json.loads(self.report.read_text()),
            {
                "asked": "hello",
                "on_main_thread": True,
                "document": "Untitled",
                "workspace": "Design",
                "unknown": "3 : There is no command Make.Coffee",
            },
        )
        fusion.terminate()
        self.assertEqual(fusion.wait(10), 0)
        self.assertTrue(Path(f"{self.report}.stopped").exists())


if __name__ == "__main__":
    unittest.main()
