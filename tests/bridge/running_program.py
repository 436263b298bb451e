"""The built program beside a simulated Fusion, for tests that post verbs to it. ZURN_PROGRAM names it."""

import email.message
import json
import os
import re
import subprocess
import sys
import tempfile
import time
import unittest
import urllib.request
from pathlib import Path

TOP = Path(__file__).resolve().parents[2]
README = (TOP / "README.md").read_text("utf-8")
sys.path.insert(0, str(TOP / "simulator"))  # for tests that lay files into the simulated cloud


class ProgramTest(unittest.TestCase):
    caller = None  # the agent's own name for itself

    def setUp(self):
        """As ./start does, but waits are ten times as short, and the program works in a folder of its own: not in the
        tree, and not in Fusion's."""
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory(ignore_cleanup_errors=True)))
        command = [sys.executable, TOP / "simulator/run.py", "--home", self.folder / "home"]
        command += ["--start-fusion", "--speed", "10"]
        simulator = self.enterContext(subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE))
        ready = json.loads(simulator.stdout.readline())
        self.control_url, env = ready["control"], {**os.environ, **ready["env"]}
        command = [os.environ["ZURN_PROGRAM"], "--port", "0"]
        program = subprocess.Popen(command, cwd=self.folder, env=env, stderr=subprocess.PIPE, text=True)
        self.enterContext(program)
        self.addCleanup(program.kill)
        addresses = (re.search(r"listens on (\S+)", line) for line in program.stderr)
        self.address = next(found[1] for found in addresses if found)
        deadline = time.monotonic() + 300
        while not (state := self.post('{"command": "fusion_get_app_state"}'))["success"]:
            self.assertLess(time.monotonic(), deadline, state)
            time.sleep(0.2)

    def post(self, body):
        """As Windows PowerShell does: both ways it takes ISO-8859-1 unless a charset is named, and "?" for the rest."""
        headers = email.message.Message()
        headers["Content-Type"] = re.search("-ContentType '([^']*)'", README)[1]
        if self.caller:
            headers["X-Zurn-Caller-Thread"] = self.caller
        request = urllib.request.Request(
            f"http://{self.address}/command",
            body.encode(headers.get_content_charset("latin-1"), "replace"),
            {"User-Agent": "Mozilla/5.0 (Windows NT; en-US) WindowsPowerShell/5.1.19041.1", **headers},
        )
        opener = urllib.request.build_opener(urllib.request.ProxyHandler({}))
        with opener.open(request) as answer:
            return json.loads(answer.read().decode(answer.headers.get_content_charset("latin-1")))

    def control(self, do, **args):
        """What should happen on the simulated desktop, or what has (simulator/desktop/control.py)."""
        with urllib.request.urlopen(self.control_url, json.dumps({"do": do, **args}).encode()) as answer:
            return json.load(answer)

    def ask(self, verb, **args):
        return self.post(json.dumps({"command": f"fusion_{verb}", "args": args}))
