"""The board editor: design rules from a file, and the files that a CAM job asks for."""

import json

from support import FusionTest

BOARD_FILE = """<eagle version="9.6.2"><drawing><board><plain>
<wire x1="0" y1="0" x2="20" y2="0" width="0" layer="20"/></plain>
<libraries><library name="parts"><packages><package name="TWO">
<pad name="1" x="-1" y="0" drill="0.8"/><smd name="2" x="1" y="0" dx="1" dy="2" layer="1"/></package></packages></library></libraries>
<designrules name="old"><param name="msWidth" value="1mm"/><param name="mdDrill" value="2mm"/></designrules>
<elements><element name="J1" library="parts" package="TWO" value="" x="10" y="5" rot="MR0"/></elements>
<signals><signal name="GND"><wire x1="0" y1="1" x2="5" y2="1" width="0.25" layer="1"/>
<via x="5" y="1" extent="1-16" drill="0.3"/></signal></signals></board></drawing></eagle>"""


class BoardEditor(FusionTest):
    def setUp(self):
        super().setUp()
        self.open("amp.brd", BOARD_FILE)

    def run_line(self, line):
        return self.app.executeTextCommand("Electron.run " + line)

    def rules(self):
        return {param.get("name"): param.get("value") for param in self.copy().content.iterfind("designrules/param")}

    def test_design_rules_are_loaded(self):
        cases = [
            ("a.dru", 'description[en] = "Mine"\nmsWidth = 0.2mm\n', {"msWidth": "0.2mm", "mdDrill": "2mm"}),
            ("b.edru", '<eagle><designrules><param name="a" value="1"/></designrules></eagle>', {"a": "1"}),
        ]
        for name, text, rules in cases:
            (self.home / name).write_text(text)
            self.run_line(f"DRC LOAD '{self.home / name}'")
            self.assertEqual(self.rules(), rules)
            self.run_line("UNDO")
        (self.home / "c.dru").write_text("hello")
        with self.assertRaises(RuntimeError):
            self.run_line(f"DRC LOAD '{self.home}/c.dru'")

    def test_a_cam_job_writes_its_files(self):
        layers = {"GTL": [1, 17, 18], "GBL": [16, 17, 18], "GTS": [29], "GBS": [30], "GKO": [20]}
        gerbers = [{"filename_format": f"%N.{ending}", "layers": numbers} for ending, numbers in layers.items()]
        outputs = [
            {"output_type": "gerber", "outputs": gerbers},
            {"output_type": "drill", "outputs": [{"filename_format": "%N.XLN"}]},
        ]
        (self.home / "job.cam").write_text(json.dumps({"outputs": outputs}))
        self.run_line(f"CAM '{self.home}/job.cam' '{self.home}/out'")
        written = {path.suffix[1:]: path.read_text() for path in (self.home / "out").iterdir()}
        # What is drawn or flashed on each layer: the part lies at the bottom, so its pads are mirrored and down there.
        drawn = {name: text.count("D01*") + text.count("D03*") for name, text in written.items()}
        self.assertEqual(drawn, {"GTL": 3, "GBL": 3, "GTS": 1, "GBS": 2, "GKO": 1, "XLN": 0})
        self.assertIn("X110000Y50000D03*", written["GBS"])
        self.assertIn("T1C0.800\nT2C0.300\n%\nT1\nX11.000Y5.000\nT2\nX5.000Y1.000\n", written["XLN"])


if __name__ == "__main__":
    import unittest

    unittest.main()
