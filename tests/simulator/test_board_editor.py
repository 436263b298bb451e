"""The board editor: copper, parts, pours, and the files that it reads and writes."""

import json

from support import FusionTest, adsk

BOARD_FILE = """<eagle version="9.6.2"><drawing><layers>
<layer number="1" name="Top" color="4" fill="1" visible="yes" active="yes"/>
<layer number="25" name="tNames" color="7" fill="1" visible="yes" active="yes"/></layers><board><plain>
<wire x1="0" y1="0" x2="20" y2="0" width="0" layer="20"/></plain>
<libraries><library name="parts"><packages><package name="TWO">
<text x="0" y="2" size="1" layer="25">&gt;NAME</text><pad name="1" x="-1" y="0" drill="0.8"/><smd name="2" x="1" y="0" dx="1" dy="2" layer="1"/></package></packages></library></libraries>
<designrules name="old"><param name="msWidth" value="1mm"/><param name="mdDrill" value="2mm"/></designrules>
<elements><element name="J1" library="parts" package="TWO" value="" x="10" y="5" rot="MR0"/></elements>
<signals><signal name="GND"><contactref element="J1" pad="1"/><wire x1="0" y1="1" x2="5" y2="1" width="0.25" layer="1"/>
<via x="5" y="1" extent="1-16" drill="0.3"/></signal></signals></board></drawing></eagle>"""


class BoardEditor(FusionTest):
    def setUp(self):
        super().setUp()
        self.open("amp.brd", BOARD_FILE)

    def run_line(self, line):
        return self.app.executeTextCommand("Electron.run " + line)

    def rules(self):
        return {param.get("name"): param.get("value") for param in self.copy().content.iterfind("designrules/param")}

    def board(self, path):
        return self.copy().content.findall(path)

    def test_a_line_changes_what_it_says(self):
        """Each row: a command line, a path from the board, and what is there afterwards. J1 lies at the bottom."""
        cases = [
            (
                "LAYER 1; LINE 'VCC' 0.25mm (1mm 1mm) (2mm 1mm)",
                "signals/signal[@name='VCC']/wire",
                {"x2": "2", "width": "0.25", "layer": "1"},
            ),
            (
                "CHANGE DRILL 0.3mm; VIA 'GND' 0.6mm ROUND 1-16 (3mm 4mm)",
                ".//via[@x='3']",
                {"y": "4", "drill": "0.3", "diameter": "0.6", "extent": "1-16"},
            ),
            ("LAYER 21; LINE 0.1mm (0 0) (1mm 0)", "plain/wire[@layer='21']", {"width": "0.1"}),
            ("MOVE 'J1' (12mm 6mm)", "elements/element", {"x": "12", "y": "6", "rot": "MR0"}),
            ("MIRROR J1", "elements/element", {"x": "10", "rot": None}),
            ("ROTATE =MR90 'J1'", "elements/element", {"rot": "MR90"}),
            ("SMASH J1", ".//attribute[@name='NAME']", {"x": "10", "y": "7", "layer": "26", "rot": "MR0"}),
            ("SMASH J1; MOVE (10mm 7mm) (11mm 9mm)", ".//attribute[@name='NAME']", {"x": "11", "y": "9"}),
            ("SMASH J1; MIRROR J1", ".//attribute[@name='NAME']", {"layer": "25", "rot": None}),
            ("SMASH J1; ROTATE =R90 J1", ".//attribute[@name='NAME']", {"x": "8", "y": "5", "rot": "R90"}),
            ("CHANGE WIDTH 0.5mm (3mm 1mm)", ".//signal[@name='GND']/wire", {"width": "0.5"}),
            (
                "CHANGE POUR SOLID; CHANGE RANK 2; CHANGE ORPHANS ON; CHANGE THERMALS OFF; CHANGE ISOLATE 0.3mm;"
                "LAYER 16; POLYGON 'GND' 0.2mm (0 0) (9mm 0) (9mm 9mm) (0 0)",
                ".//polygon",
                {"pour": None, "rank": "2", "orphans": "yes", "thermals": "no", "isolate": "0.3", "layer": "16"},
            ),
        ]
        for line, path, expected in cases:
            with self.subTest(line):
                before = self.copy().text()
                self.run_line(line)
                [found] = self.board(path)[:1]
                self.assertEqual({key: found.get(key) for key in expected}, expected)
                while self.copy().text() != before:
                    self.assertNotIn("Nothing", self.run_line("UNDO;"))

    def test_tracks_follow_a_part(self):
        """Its pad 1 is at (11 5): the part is mirrored."""
        self.run_line("LAYER 1; LINE 'GND' 0.25mm (5mm 1mm) (11mm 5mm); MOVE J1 (20mm 5mm)")
        self.assertEqual([wire.get("x2") for wire in self.board(".//signal/wire")], ["5", "21"])

    def test_taking_copper_away(self):
        for line, wires, vias in [("RIPUP (2mm 1mm)", 0, 1), ("RIPUP (5mm 1mm)", 0, 1), ("RIPUP 'GND'", 0, 0)]:
            with self.subTest(line):
                self.run_line(line)
                self.assertEqual((len(self.board(".//signal/wire")), len(self.board(".//via"))), (wires, vias))
                self.run_line("UNDO")
        with self.assertRaisesRegex(RuntimeError, "Nothing to take"):
            self.run_line("DISPLAY NONE; RIPUP (2mm 1mm)")

    def test_a_pour_keeps_away_from_other_signals(self):
        corners = "(0mm 0mm) (12mm 0mm) (12mm 8mm) (0mm 8mm) (0mm 0mm)"
        self.run_line("LAYER 1; LINE 'VCC' 0.5mm (8mm 0mm) (8mm 8mm); LINE 'VCC' 0.5mm (2mm 4mm) (4mm 4mm)")
        self.run_line(f"CHANGE ISOLATE 0.3mm; LAYER 1; POLYGON 'GND' 0.2mm {corners}; RATSNEST;")
        # The long track cuts the pour in two; the part's pad holds the right piece. The short track makes a hole.
        fills = self.board(".//polygon/fill")
        self.assertEqual(sorted(len(fill.findall("hole")) for fill in fills), [0, 1])
        near = min(abs(float(vertex.get("x")) - 8) for vertex in self.copy().content.iter("vertex"))
        self.assertAlmostEqual(near, 0.25 + 0.3, delta=0.1)
        low = min(float(vertex.get("y")) for fill in fills for vertex in fill.iter("vertex"))
        self.assertAlmostEqual(low, 1.016, delta=0.1)  # the design rules' distance to the board's edge
        self.run_line("DELETE J1; RATSNEST")
        self.assertEqual(len(self.board(".//polygon/fill")), 1)
        self.run_line("CHANGE ORPHANS ON (0mm 3mm); RATSNEST")
        self.assertEqual(len(self.board(".//polygon/fill")), 2)
        self.run_line("RIPUP @")
        self.assertEqual(self.board(".//polygon/fill"), [])
        self.run_line("DELETE (0mm 3mm)")
        self.assertEqual(self.board(".//polygon"), [])

    def test_a_class_goes_to_the_nearest_net(self):
        """The pad of GND is at (11 5), 0.6 mm in radius; the track of VCC passes it."""
        self.run_line("LAYER 16; LINE 'VCC' 0.2mm (0mm 6mm) (20mm 6mm); CLASS 1 'Power' 0.5mm 0 0.3mm")
        for point, name in [("(11mm 5.9mm)", "VCC"), ("(11mm 5.2mm)", "GND")]:
            self.run_line(f"CHANGE CLASS 1 {point}")
            self.assertEqual([signal.get("name") for signal in self.board(".//signal[@class='1']")], [name])
            self.run_line("UNDO")

    def test_the_autorouter_goes_round_what_is_in_the_way(self):
        """From the pad of J1 at (11 5) to that of J2 at (2 5), with a wall between them on both layers."""
        second = '<element name="J2" library="parts" package="TWO" value="" x="3" y="5"/></elements>'
        contact = '<contactref element="J2" pad="1"/><contactref element="J1"'
        self.open("two.brd", BOARD_FILE.replace("</elements>", second).replace('<contactref element="J1"', contact))
        for layer in (1, 16):
            self.run_line(f"LAYER {layer}; LINE 'VCC' 0.5mm (8mm 0.5mm) (8mm 7mm)")
        self.run_line("LAYER 20; LINE 0 (0 0) (20mm 0) (20mm 15mm) (0 15mm) (0 0)")
        self.assertEqual(self.run_line("AUTO 'GND'"), "1 connections routed, 0 not")
        self.assertEqual(self.run_line("AUTO"), "0 connections routed, 0 not")
        self.run_line("DRC;")
        self.assertFalse(set(self.found()) & {"Clearance", "Overlap"})
        self.run_line("UNDO")
        self.assertEqual(len(self.board(".//signal[@name='GND']/wire")), 1)

    def test_what_the_design_rule_check_finds(self):
        """Each row: what is drawn beside the track of GND, which lies at y = 1 and is 0.25 mm wide, and the errors."""
        rules = "mdWireWire = 0.2mm\nmdWireVia = 0.2mm\nmsWidth = 0.15mm\nmsDrill = 0.3mm\nmdCopperDimension = 0.3mm\n"
        (self.home / "a.dru").write_text(rules)
        self.run_line(f"DRC LOAD '{self.home}/a.dru'")
        cases = [
            ("LAYER 1; LINE 'VCC' 0.25mm (0mm 1.45mm) (4mm 1.45mm)", []),
            ("LAYER 1; LINE 'VCC' 0.25mm (0mm 1.44mm) (4mm 1.44mm)", ["Clearance"]),
            ("LAYER 16; LINE 'VCC' 0.25mm (0mm 1.2mm) (4mm 1.2mm)", []),
            ("LAYER 1; LINE 'VCC' 0.25mm (2mm 3mm) (2mm 0.6mm)", ["Overlap"]),
            ("LAYER 1; LINE 'GND' 0.25mm (2mm 3mm) (2mm 0.6mm)", []),
            ("LAYER 1; LINE 'VCC' 0.1mm (0mm 3mm) (4mm 3mm)", ["Width"]),
            ("LAYER 1; LINE 'VCC' 0.25mm (0mm 0.4mm) (4mm 0.4mm)", ["Copper to Dimension"]),
            ("CHANGE DRILL 0.2mm; VIA 'VCC' 0.6mm (2mm 3mm)", ["Drill Size"]),
            (
                "CLASS 1 'Wide' 0.5mm 0.4mm 0.3mm; CHANGE CLASS 1 (2mm 1mm);"
                "LAYER 1; LINE 'VCC' 0.25mm (0mm 1.6mm) (4mm 1.6mm)",
                ["Clearance"],
            ),
        ]
        before = self.copy().text()
        for line, expected in cases:
            with self.subTest(line):
                self.run_line(line + "; DRC;")
                self.assertEqual(self.found(), expected)
                while self.copy().text() != before:
                    self.assertNotIn("Nothing", self.run_line("UNDO;"))

    def test_a_program_and_the_interface_tell_what_the_check_found(self):
        (self.home / "errors.ulp").write_text(
            f'board(B) output("{self.home}/errors.txt") {{ printf("%d\\n", B.checked); B.errors(E) '
            'if (E.description == "Width") printf("%s %d %g", E.state == ERROR_STATE_APPROVED ? "approved" : "open", '
            "E.layer, u2mm(E.x)); }"
        )

        def told():
            self.run_line(f"RUN '{self.home}/errors.ulp'")
            return (self.home / "errors.txt").read_text()

        self.assertEqual(told(), "0\n")
        self.run_line("DRC;")
        self.assertEqual(told(), "1\nopen 1 2.5")
        self.assertIsNone(adsk.electron.Schematic.cast(self.app.activeProduct))
        board = adsk.electron.Board.cast(self.app.activeProduct)
        [error] = [error for error in board.errors if error.description == "Width"]
        self.assertEqual((board.checked, error.errorType, error.state, error.x), (True, 1, 0, 800000))
        self.run_line("MOVE J1 (12mm 5mm)")
        self.assertFalse(board.checked)
        approval = f'<errors><approved hash="{error.signature}"/></errors></board>'
        self.open("approved.brd", BOARD_FILE.replace("</board>", approval))
        self.run_line("DRC;")
        self.assertEqual(told(), "1\napproved 1 2.5")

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
            {"output_type": "odb"},
            {"output_type": "gerber", "outputs": gerbers},
            {"output_type": "drill", "outputs": [{"filename_format": "%N.XLN"}]},
        ]
        (self.home / "job.cam").write_text(json.dumps({"outputs": outputs}))
        self.run_line(f"CAM '{self.home}/job.cam' '{self.home}/out'")
        written = {path.suffix[1:]: path.read_text() for path in (self.home / "out").glob("amp.*")}
        # What is drawn or flashed on each layer: the part lies at the bottom, so its pads are mirrored and down there.
        drawn = {name: text.count("D01*") + text.count("D03*") for name, text in written.items()}
        self.assertEqual(drawn, {"GTL": 3, "GBL": 3, "GTS": 1, "GBS": 2, "GKO": 1, "XLN": 0})
        self.assertIn("X110000Y50000D03*", written["GBS"])
        top = (self.home / "out/steps/pcb/layers/top/features").read_text()
        self.assertIn("L 0.0000 1.0000 5.0000 1.0000", top)
        self.assertIn("NAME=TOP\n", (self.home / "out/matrix/matrix").read_text())
        self.assertIn("T1C0.800\nT2C0.300\n%\nT1\nX11.000Y5.000\nT2\nX5.000Y1.000\n", written["XLN"])


if __name__ == "__main__":
    import unittest

    unittest.main()
