"""The program starts the sidecar that lies beside it, and forwards to it. ZURN_PROGRAM names the built program."""

import json
import os
import re
import shutil
import socket
import subprocess
import sys
import tempfile
import time
import unittest
import urllib.request
from pathlib import Path

SIDECAR = """
import http.server, json, os, sys

class Handler(http.server.BaseHTTPRequestHandler):
    def do_POST(self):
        request = json.loads(self.rfile.read(int(self.headers["Content-Length"])))
        if request["command"] == "end":
            os._exit(0)
        answer = {"success": True, "request": request, "thread": self.headers["X-Zurn-Caller-Thread"]}
        self.send_response(200)
        self.end_headers()
        self.wfile.write(json.dumps({**answer, "port": self.server.server_port}).encode())

print("at your service", flush=True)
http.server.HTTPServer(("127.0.0.1", int(sys.argv[sys.argv.index("--port") + 1])), Handler).serve_forever()
"""


def eventually(condition):
    deadline = time.monotonic() + 120
    while not condition() and time.monotonic() < deadline:
        time.sleep(0.05)
    return condition()


def listens(port):
    with socket.socket() as probe:
        return probe.connect_ex(("127.0.0.1", port)) == 0


class Sidecar(unittest.TestCase):
    def setUp(self):
        self.home = Path(self.enterContext(tempfile.TemporaryDirectory()))
        self.settings = self.home / ".zurn/velquin"
        self.settings.mkdir(parents=True)
        (self.home / "server.py").write_text(SIDECAR)

    def start(self, **variables):
        own = {name: str(self.home) for name in ("HOME", "USERPROFILE", "APPDATA", "LOCALAPPDATA", "TEMP")}
        self.program = subprocess.Popen(
            [shutil.copy(os.environ["ZURN_PROGRAM"], self.home), "--port", "0"],
            env={**own, "ZURN_SIDECAR_PYTHON": sys.executable, **variables},
            stderr=subprocess.PIPE,
            text=True,
        )
        self.enterContext(self.program)
        self.addCleanup(self.program.kill)
        addresses = (re.search(r"listens on (\S+)", line) for line in self.program.stderr)
        self.address = next(found[1] for found in addresses if found)

    def post(self, command, **args):
        body = json.dumps({"command": command, "args": args}).encode()
        request = urllib.request.Request(f"http://{self.address}/command", body, {"X-Zurn-Caller-Thread": "thread-7"})
        with urllib.request.build_opener(urllib.request.ProxyHandler({})).open(request) as answer:
            return json.load(answer)

    def test_it_stays_absent_unless_it_is_wanted(self):
        self.start()
        self.assertEqual(self.post("fusion_novelty")["errorCode"], "unknown_verb")
        self.assertFalse((self.settings / "sidecar.log").exists())

    def test_it_serves_unknown_verbs_and_ends_with_the_program(self):
        self.start(ZURN_FUSION_SIDECAR="1")
        self.assertTrue(eventually(lambda: self.post("fusion_novelty")["success"]))
        answer = self.post("fusion_novelty", size=3)
        self.assertEqual(answer["request"], {"command": "fusion_novelty", "args": {"size": 3}})
        self.assertEqual(answer["thread"], "thread-7")
        self.assertNotIn("request", self.post("fusion_show_schematic"))
        self.assertIn("at your service", (self.settings / "sidecar.log").read_text())
        self.program.kill()
        self.assertTrue(eventually(lambda: not listens(answer["port"])))

    def test_a_preference_hands_verbs_to_it_and_its_end_is_told(self):
        (self.settings / "prefs.json").write_text('{"addinOwner": "sidecar"}')
        self.start()
        self.assertTrue(eventually(lambda: self.post("show_schematic")["success"]))
        self.assertEqual(self.post("show_schematic")["request"]["command"], "fusion_show_schematic")
        self.assertEqual(self.post("end")["errorCode"], "sidecar_unreachable")
        self.assertTrue(eventually(lambda: self.post("show_schematic")["errorCode"] == "sidecar_exited"))


if __name__ == "__main__":
    unittest.main()
