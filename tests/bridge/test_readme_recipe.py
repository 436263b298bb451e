"""The README's recipe, posted to the program beside a simulated Fusion, as Windows PowerShell would post it.

ZURN_PROGRAM names the built program.
"""

import csv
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
import zipfile
from pathlib import Path
from xml.etree import ElementTree

TOP = Path(__file__).resolve().parents[2]
README = (TOP / "README.md").read_text("utf-8")


class Recipe(unittest.TestCase):
    def setUp(self):
        """As ./start does, but the program works in a folder of its own: not in the tree, and not in Fusion's."""
        self.folder = Path(self.enterContext(tempfile.TemporaryDirectory(ignore_cleanup_errors=True)))
        command = [sys.executable, TOP / "simulator/run.py", "--home", self.folder / "home", "--start-fusion"]
        simulator = self.enterContext(subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE))
        env = {**os.environ, **json.loads(simulator.stdout.readline())["env"]}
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
        """Both ways PowerShell takes ISO-8859-1 unless a charset is named, and "?" for what that lacks."""
        headers = email.message.Message()
        headers["Content-Type"] = re.search("-ContentType '([^']*)'", README)[1]
        request = urllib.request.Request(
            f"http://{self.address}/command",
            body.encode(headers.get_content_charset("latin-1"), "replace"),
            {"User-Agent": "Mozilla/5.0 (Windows NT; en-US) WindowsPowerShell/5.1.19041.1", **headers},
        )
        opener = urllib.request.build_opener(urllib.request.ProxyHandler({}))
        with opener.open(request) as answer:
            return json.loads(answer.read().decode(answer.headers.get_content_charset("latin-1")))

    def test_a_land_pattern_becomes_an_order(self):
        answers = {}
        for body in re.findall(r"^post '([^']*)'$", README.replace("10k", "10 kΩ"), re.MULTILINE):
            answer = answers[json.loads(body)["command"]] = self.post(body)
            self.assertTrue(answer["success"], (body, answer))

        library = ElementTree.parse(self.folder / answers["fusion_set_models"]["libraryPath"])
        connects = library.iterfind(".//deviceset[@name='RESISTOR']//device[@package='R0603']//connect")
        self.assertEqual({connect.get("pin"): connect.get("pad") for connect in connects}, {"A": "1", "B": "2"})

        self.assertEqual(answers["fusion_build_board"]["unconnected"], 1)
        self.assertEqual(answers["fusion_route_net"]["unconnected"], 0)
        check = answers["fusion_run_drc"]
        self.assertEqual((check["violations"], check["airwires"]), ([], 0))

        order = answers["fusion_jlcpcb_order"]
        self.assertEqual(["LCSC number" in issue["what"] for issue in order["issues"]], [True], order["issues"])
        self.assertEqual(order["orderForm"]["outerCopperOz"], 1)
        self.assertEqual((order["ready"], order["fab"]["ok"]), (False, True))
        folder = self.folder / order["folder"]
        files = {file.name for file in folder.iterdir()}
        self.assertEqual(files, {"divider-gerbers.zip", "bom.csv", "bom-jlcpcb.csv", "cpl-jlcpcb.csv"})
        with zipfile.ZipFile(folder / "divider-gerbers.zip") as gerbers:
            self.assertLessEqual({"divider.GTL", "divider.GBL", "divider.GKO"}, set(gerbers.namelist()))
        for name, designators in (("bom-jlcpcb.csv", ["R1,R2"]), ("cpl-jlcpcb.csv", ["R1", "R2"])):
            rows = csv.DictReader((folder / name).read_text("utf-8").splitlines())
            self.assertEqual([row["Designator"] for row in rows], designators)
        self.assertIn("10 kΩ", (folder / "bom.csv").read_text("utf-8"))


if __name__ == "__main__":
    unittest.main()
