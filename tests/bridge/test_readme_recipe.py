"""The README's recipes, posted as Windows PowerShell would post them: to an order, saved, corrected and saved."""

import csv
import json
import re
import unittest
import zipfile
from xml.etree import ElementTree

from running_program import README, ProgramTest

FIRST_VALUE = "10 kΩ"
LIBRARY_STEPS = {"fusion_footprint_from_land_pattern", "fusion_create_symbol", "fusion_set_models"}
FROM_LAND_PATTERN, FROM_SCHEMATIC = (
    re.findall(r"^post '([^']*)'$", section, re.MULTILINE) for section in README.split("\n### From a ")[1:]
)


class Recipe(ProgramTest):
    def follow(self, steps):
        """The answer to each step, by its verb."""
        answers = {}
        for body in steps:
            answer = answers[json.loads(body)["command"]] = self.post(body)
            self.assertTrue(answer["success"], (body, answer))
        return answers

    def order_divider(self, value):
        """Of resistors of that value; those for the first one make the library."""
        steps = [body.replace("10k", value) for body in FROM_LAND_PATTERN]
        if value != FIRST_VALUE:
            steps = [body for body in steps if json.loads(body)["command"] not in LIBRARY_STEPS]
        return self.follow(steps)

    def test_a_land_pattern_becomes_an_order(self):
        answers = self.order_divider(FIRST_VALUE)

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
        self.assertIn(FIRST_VALUE, (folder / "bom.csv").read_text("utf-8"))

        saved = self.ask("save_to_cloud", expectDocument="divider")
        self.assertTrue(saved["success"], saved)
        corrected = self.order_divider("12k")
        self.assertEqual(corrected["fusion_jlcpcb_order"]["issues"], order["issues"])
        taken = self.ask("save_to_cloud", expectDocument="divider")
        self.assertEqual(taken["errorCode"], "name_taken", taken)
        again = self.ask("save_to_cloud", expectDocument="divider", nextVersionOf=taken["nextVersionOf"])
        self.assertEqual((again["success"], again["data"]["versionNumber"]), (True, 2), again)

    def test_a_schematic_becomes_an_assembled_board(self):
        self.follow(body for body in FROM_LAND_PATTERN if json.loads(body)["command"] in LIBRARY_STEPS)
        answers = self.follow(FROM_SCHEMATIC)
        order = answers["fusion_jlcpcb_order"]
        self.assertEqual((order["ready"], order["issues"]), (True, []))
        self.assertIn("C25804", (self.folder / order["folder"] / "bom-jlcpcb.csv").read_text("utf-8"))

        new_edge = re.search("`(LAYER 20; DELETE .*; LINE 0) ...`", README)[1]
        lines = f"{new_edge} (0mm 0mm) (20mm 0mm) (20mm 10mm) (0mm 10mm) (0mm 0mm)"
        self.assertTrue(self.ask("electron_run", expectDocument="sensor", command=lines)["success"])
        board = self.ask("routing_state", expectDocument="sensor")
        self.assertEqual((board["outlineClosed"], max(board["outline"])), (True, [20, 10]))
        currents = json.loads(re.search("`({[^`]*\"nets\"[^`]*})`", README)[1])
        self.assertTrue(self.ask("current_capacity", **currents)["success"])


if __name__ == "__main__":
    unittest.main()
