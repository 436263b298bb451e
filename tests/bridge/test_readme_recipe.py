"""The README's recipe, posted as Windows PowerShell would post it: to an order, saved, corrected and saved."""

import csv
import json
import re
import unittest
import zipfile
from xml.etree import ElementTree

from running_program import README, ProgramTest

FIRST_VALUE = "10 kΩ"
LIBRARY_STEPS = {"fusion_footprint_from_land_pattern", "fusion_create_symbol", "fusion_set_models"}


class Recipe(ProgramTest):
    def follow(self, value):
        """The answers to the recipe's steps, with resistors of that value."""
        answers = {}
        for body in re.findall(r"^post '([^']*)'$", README.replace("10k", value), re.MULTILINE):
            verb = json.loads(body)["command"]
            if verb in LIBRARY_STEPS and value != FIRST_VALUE:
                continue
            answer = answers[verb] = self.post(body)
            self.assertTrue(answer["success"], (body, answer))
        return answers

    def test_a_land_pattern_becomes_an_order(self):
        answers = self.follow(FIRST_VALUE)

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
        corrected = self.follow("12k")
        self.assertEqual(corrected["fusion_jlcpcb_order"]["issues"], order["issues"])
        taken = self.ask("save_to_cloud", expectDocument="divider")
        self.assertEqual(taken["errorCode"], "name_taken", taken)
        again = self.ask("save_to_cloud", expectDocument="divider", nextVersionOf=taken["nextVersionOf"])
        self.assertEqual((again["success"], again["data"]["versionNumber"]), (True, 2), again)


if __name__ == "__main__":
    unittest.main()
