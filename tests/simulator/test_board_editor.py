"""The board editor: copper, parts, pours, and the files that it reads and writes."""

import json
import zipfile

from support import FusionTest, adsk

from editor import polygons
from editor.design_rules import TOLD
from editor.geometry import distance_to_line, inside, sides

BOARD_FILE = """<eagle version="9.6.2"><drawing><grid unit="inch"/><layers>
<layer number="1" name="Top" color="4" fill="1" visible="yes" active="yes"/>
<layer number="25" name="tNames" color="7" fill="1" visible="yes" active="yes"/></layers><board><plain>
<wire x1="0" y1="0" x2="20" y2="0" width="0" layer="20"/></plain>
<libraries><library name="parts"><packages><package name="TWO">
<text x="0" y="2" size="1" layer="25">&gt;NAME</text><pad name="1" x="-1" y="0" drill="0.8"/>
<smd name="2" x="1" y="0" dx="1" dy="2" layer="1"/></package></packages></library></libraries>
<designrules name="old"><param name="msWidth" value="1mm"/><param name="mdDrill" value="2mm"/></designrules>
<elements><element name="J1" library="parts" package="TWO" value="" x="10" y="5" rot="MR0"/></elements>
<signals><signal name="GND"><contactref element="J1" pad="1"/><wire x1="0" y1="1" x2="5" y2="1" width="0.25" layer="1"/>
<via x="5" y="1" extent="1-16" drill="0.3"/></signal></signals></board></drawing></eagle>"""


_SQUARE = '<vertex x="1" y="1"/><vertex x="9" y="1"/><vertex x="9" y="9"/><vertex x="1" y="9"/>'
_RINGS = f"""<polygonoutlineobjects>{_SQUARE}</polygonoutlineobjects>
<polygonoutlinesegments>{_SQUARE}<vertex x="1" y="1"/></polygonoutlinesegments>"""
_LAYERS = "".join(f'<layer number="{number}" name="L{number}" whitecolor="0xcc0000ff"/>' for number in (1, 2, 303, 304))
_EDGES = sides([(0, 0), (20, 0), (20, 10), (0, 10)])

# As Fusion writes a board of four layers. R1 lies at the bottom, in a pour; a polygon makes its pad 1 longer.
FUSION_BOARD = f"""<eagle version="9.7.0"><drawing><settings><setting extendedlayers="yes"/></settings>
<grid unit="mm"/><layers>{_LAYERS}</layers><board><plain>
{"".join('<wire x1="%s" y1="%s" x2="%s" y2="%s" width="0" layer="20"/>' % (*a, *b) for a, b in _EDGES)}</plain>
<libraries><library name="parts"><packages><package name="R">
<smd name="1" x="1" y="0" dx="1" dy="1" layer="1" solderPaste="off"/>
<smd name="2" x="-1" y="0" dx="1" dy="1" layer="1"/>
<polygonshape width="0.2" layer="1"><polygonoutlineobjects><vertex x="1" y="0"/><vertex x="3" y="0"/>
<vertex x="3" y="1"/></polygonoutlineobjects></polygonshape></package></packages></library></libraries>
<designrules name="mine"><rules><rule builtin_ruleid="14" value="0.15mm"/></rules><param name="msWidth" value="0.15mm"/>
<param name="layerSetup" value="(1+2*63+64)"/><param name="mdWirePad" value="0.2mm"/>
<param name="msDrill" value="0.2mm"/>
<layerstackup><layerdef type="Signal" layer="1"><material thickness="0.035mm"/></layerdef>
<layerdef type="Core"><material thickness="0.7mm"/></layerdef></layerstackup></designrules>
<elements><element name="R1" library="parts" package="R" value="" x="6" y="5" rot="MR0"/></elements>
<signals><signal name="VCC"><contactref element="R1" pad="2"/></signal>
<signal name="GND"><contactref element="R1" pad="1"/>
<polygonpour layer="304" width="0.2" thermalwidth="0.3"><polygonoutlineobjects>{_SQUARE}</polygonoutlineobjects>
<polygonfilldetails><polygonshape layer="304">{_RINGS}</polygonshape></polygonfilldetails></polygonpour>
<viastitch><template><via x="0" y="0" extent="1-64" drill="0.3"/></template>
<vias><pos x="3" y="8"/><pos x="15" y="8"/></vias></viastitch>
<wire x1="15" y1="8" x2="17" y2="8" width="0.2" layer="1"/>
<teardrop layer="1" vx="15" vy="8" bx="15.2" by="8" bl="0.5" tx="15.6" ty="8" tl="0.2"/>
</signal></signals></board></drawing></eagle>"""


class BoardTest(FusionTest):
    def run_line(self, line):
        return self.app.executeTextCommand("Electron.run " + line)

    def rules(self):
        """Without what every board has."""
        rules = {param.get("name"): param.get("value") for param in self.copy().content.iterfind("designrules/param")}
        return dict(rules.items() - TOLD.items())

    def board(self, path):
        return self.copy().content.findall(path)

    def islands(self):
        return [island for pour in self.board(".//polygonpour") for island in polygons.islands(pour)]


class BoardEditor(BoardTest):
    def setUp(self):
        super().setUp()
        self.open("amp.brd", BOARD_FILE)
        self.run_line("SET WIRE_BEND 2")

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
            ("REPOSITION J1; MIRROR J1", ".//attribute[@name='NAME']", {"layer": "25", "rot": None}),
            ("SMASH J1; ROTATE =R90 J1", ".//attribute[@name='NAME']", {"x": "8", "y": "5", "rot": "R90"}),
            ("CHANGE WIDTH 0.5mm (3mm 1mm)", ".//signal[@name='GND']/wire", {"width": "0.5"}),
            (
                "CHANGE POUR SOLID; CHANGE RANK 2; CHANGE ORPHANS ON; CHANGE THERMALS OFF; CHANGE ISOLATE 0.3mm;"
                "LAYER 16; POLYGON 'GND' 0.2mm (0 0) (9mm 0) (9mm 9mm) (0 0)",
                ".//polygonpour",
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
        for line, wires, vias in [
            ("RIPUP (2mm 1mm)", 0, 1),
            ("RIPUP (5mm 1mm)", 0, 1),
            ("RIPUP (4.5mm 1mm) (4.5mm 1mm)", 0, 0),
            ("RIPUP 'GND'", 0, 0),
        ]:
            with self.subTest(line):
                self.run_line(line)
                self.assertEqual((len(self.board(".//signal/wire")), len(self.board(".//via"))), (wires, vias))
                self.run_line("UNDO")
        with self.assertRaisesRegex(RuntimeError, "Nothing to take"):
            self.run_line("DISPLAY NONE; RIPUP (2mm 1mm)")

    def test_a_pour_keeps_away_from_other_signals(self):
        corners = "(0mm 0mm) (12mm 0mm) (12mm 8mm) (0mm 8mm) (0mm 0mm)"
        self.run_line("LAYER 1; LINE 'VCC' 0.5mm (8mm 0mm) (8mm 8mm); LINE 'VCC' 0.5mm (2mm 4mm) (4mm 4mm)")
        self.run_line(f"CHANGE ISOLATE 0.3mm; CHANGE THERMALS OFF; POLYGON 'GND' 0.2mm {corners}; RATSNEST;")
        # The long track cuts the pour in two; the part's pad holds the right piece. The short track makes a hole.
        self.assertEqual(sorted(len(island) - 1 for island in self.islands()), [0, 1])
        corners = [corner for island in self.islands() for ring in island for corner in ring]
        self.assertAlmostEqual(min(abs(x - 8) for x, _ in corners), 0.25 + 0.3, 5)
        self.assertAlmostEqual(min(y for _, y in corners), 1.016, 5)  # the design rules' distance to the board's edge
        self.assertAlmostEqual(max(y for _, y in corners), 8, 5)  # no line width is added
        self.run_line("DELETE J1; RATSNEST")
        self.assertEqual(len(self.islands()), 1)
        self.run_line("CHANGE ORPHANS ON (0mm 3mm); RATSNEST")
        self.assertEqual(len(self.islands()), 2)
        self.run_line("RIPUP @")
        self.assertEqual(self.board(".//polygonfilldetails"), [])

    def test_a_pour_keeps_away_from_the_rim_of_a_slot(self):
        corners = "(0mm 0mm) (12mm 0mm) (12mm 8mm) (0mm 8mm) (0mm 0mm)"
        self.run_line(f"LAYER 20; LINE 0.5mm (4mm 3mm) (4mm 6mm); LAYER 1; POLYGON 'GND' 0.2mm {corners}; RATSNEST;")
        edges = [side for island in self.islands() for ring in island for side in sides(ring)]
        self.assertAlmostEqual(min(distance_to_line((4, 4.5), *edge) for edge in edges), 0.25 + 1.016, 5)

    def test_a_polygon_follows_the_bend_and_goes_corner_by_corner(self):
        def corners():
            return [polygons.ring(pour) for pour in self.board(".//polygonpour")]

        self.run_line("GRID MM; SET WIRE_BEND 0; LAYER 1; POLYGON 'GND' 0.2 (2 2) (8 4) (6 8) (2 2)")
        self.assertEqual(corners(), [[(2, 2), (8, 2), (8, 4), (6, 4), (6, 8), (2, 8)]])
        self.run_line("DELETE (7 2)")
        self.assertEqual(corners(), [[(2, 2), (8, 4), (6, 4), (6, 8), (2, 8)]])
        self.run_line("DELETE (S 2 5)")
        self.assertEqual(corners(), [])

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
        self.run_line("DRC;")
        self.assertIn("Airwire", self.found())
        self.run_line("SET WIRE_BEND 2; LAYER 20; LINE 0 (0 0) (20mm 0) (20mm 15mm) (0 15mm) (0 0)")
        self.assertEqual(self.run_line("AUTO 'GND'"), "1 connections routed, 0 not")
        self.assertEqual(self.run_line("AUTO"), "0 connections routed, 0 not")
        self.run_line("DRC;")
        self.assertFalse(set(self.found()) & {"Airwire", "Clearance", "Overlap"})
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
            ("LAYER 1; POLYGON 'VCC' 0.1mm (1mm 3mm) (4mm 3mm) (4mm 5mm) (1mm 3mm)", ["Width"]),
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
            ("MERGE", "a.dru", 'description[en] = Mine\nmsWidth = 0.2mm\n', {"msWidth": "0.2mm", "mdDrill": "2mm"}),
            ("LOAD", "a.dru", "msWidth = 0.2mm\n", {"msWidth": "0.2mm"}),
            ("LOAD", "b.edru", '<eagle><designrules><param name="a" value="1"/></designrules></eagle>', {"a": "1"}),
        ]
        for how, name, text, rules in cases:
            (self.home / name).write_text(text)
            self.run_line(f"DRC {how} '{self.home / name}'")
            self.assertEqual(self.rules(), rules)
            self.run_line("UNDO")
        (self.home / "c.dru").write_text("hello")
        with self.assertRaises(RuntimeError):
            self.run_line(f"DRC LOAD '{self.home}/c.dru'")

    def test_a_copy_is_in_fusions_form(self):
        drawn = '<polygon width="0.2" layer="1"{}>' + _SQUARE + "</polygon>"
        text = BOARD_FILE.replace("</signal>", drawn.format("") + drawn.format(' pour="cutout"') + "</signal>")
        text = text.replace("</package>", drawn.format("") + "</package>")
        self.open("old.brd", text.replace("<smd", '<smd stop="no"'))
        self.run_line("DRC;")
        for path in ("signals/signal/polygonpour", "plain/polygoncutout", ".//package/polygonshape"):
            self.assertEqual([len(polygons.vertices(polygon)) for polygon in self.board(path)], [4])
        self.assertEqual(self.board(".//smd")[0].get("solderMask"), "off")
        with zipfile.ZipFile(self.home / "copy") as archive:
            [name] = [name for name in archive.namelist() if name.endswith(".brd")]
            self.assertRegex(name, r"^[^/]+/electron\.BlobParts/ExtFile\.[-0-9a-f]+\.brd$")
            self.assertNotRegex(archive.read(name).decode(), "<polygon |<error| color=")


class FusionsOwnBoard(BoardTest):
    def setUp(self):
        super().setUp()
        self.open("amp.brd", FUSION_BOARD)
        self.run_line("SET WIRE_BEND 2")

    def is_poured(self, point):
        return sum(inside(ring, point) for island in self.islands() for ring in island) % 2 == 1

    def cam(self, *groups):
        """{path below CAMOutputs: content}"""
        (self.home / "job.cam").write_text(json.dumps({"outputs": groups}))
        self.run_line(f"CAM '{self.home}/job.cam' '{self.home}/out'")
        folder = self.home / "out/CAMOutputs"
        return {path.relative_to(folder).as_posix(): path.read_bytes() for path in folder.glob("*/*")}

    def test_the_stored_copper_stays_until_it_is_poured_anew(self):
        self.run_line("CHANGE DRILL 0.3; VIA 'VCC' 0.6 (7 2)")
        self.assertEqual(self.board("signals/signal/via")[0].get("extent"), "1-64")
        self.assertTrue(self.is_poured((7, 2)))
        self.session.active.modified = False
        self.run_line("RATSNEST")
        self.assertFalse(self.is_poured((7, 2)))
        self.assertFalse(self.app.activeDocument.isModified)

    def test_a_pour_has_spokes_to_its_pads_and_keeps_off_the_corners_of_others(self):
        self.run_line("RATSNEST")
        places = {"spoke": (5, 5.6), "beside it": (5.3, 5.6), "at the pad's own polygon": (2.8, 5.5), "VCC": (7, 5)}
        poured = [name for name, point in places.items() if self.is_poured(point)]
        self.assertEqual(poured, ["spoke", "at the pad's own polygon"])
        edges = [side for island in self.islands() for ring in island for side in sides(ring)]
        for corner in ((7.5, 5.5), (7.5, 4.5)):
            self.assertAlmostEqual(min(distance_to_line(corner, *edge) for edge in edges), 0.2, 5)

    def test_a_spoke_narrows_beside_another_signal(self):
        self.run_line("LAYER 304; LINE 'X' 0.1 (5.33 5.8) (5.33 7); RATSNEST")
        self.assertEqual([self.is_poured((x, 5.6)) for x in (5, 5.08)], [True, False])

    def test_a_lower_rank_keeps_another_pour_away(self):
        self.run_line("CHANGE RANK 2; CHANGE ORPHANS ON; LAYER 304; POLYGON 'X' 0.2 (5 2) (25 2) (25 4) (5 4) (5 2)")
        self.run_line("RATSNEST")
        [[ring]] = polygons.islands(self.board(".//signal[@name='X']/polygonpour")[0])
        xs = [x for x, _ in ring]
        self.assertEqual((round(min(xs), 4), round(max(xs), 4)), (9.1524, 18.984))

    def test_what_the_check_finds_by_the_boards_own_layers(self):
        cases = [
            ("LAYER 304; LINE 'X' 0.2 (7 4) (7 6)", ["Overlap"]),
            ("LAYER 16; LINE 'X' 0.2 (7 4) (7 6)", []),
            ("LAYER 303; LINE 'X' 0.2 (15 7) (15 8)", ["Overlap"]),  # a via of the stitch
            ("LAYER 1; LINE 'X' 0.2 (15.4 8.42) (15.4 8.8)", ["Clearance", "Clearance"]),  # it, and its teardrop
            ("LAYER 304; LINE 'X' 0.2 (2.7 4) (2.7 7)", ["Clearance"]),  # half the polygon's line
            ("LAYER 304; LINE 'GND' 0.2 (2.7 4) (2.7 7)", []),
        ]
        for line, expected in cases:
            with self.subTest(line):
                self.run_line(line + "; DRC;")
                self.assertEqual(self.found(), expected)
                self.run_line("UNDO")

    def test_a_stitch_loses_its_unused_rings_where_the_rules_say_so(self):
        self.run_line("LAYER 303; LINE 'X' 0.2 (15.45 7) (15.45 8.5); DRC;")
        self.assertEqual(self.found(), ["Overlap"])
        (self.home / "a.dru").write_text("removeAnnularRing = 1")
        self.run_line(f"DRC MERGE '{self.home}/a.dru'; DRC;")
        self.assertEqual(self.found(), [])

    def test_merged_rules_change_in_both_places_and_loaded_ones_lose_the_stack(self):
        (self.home / "a.dru").write_text("msWidth = 0.3mm")
        self.run_line(f"DRC MERGE '{self.home}/a.dru'")
        self.assertEqual((self.board(".//rule")[0].get("value"), len(self.board(".//layerstackup"))), ("0.3mm", 1))
        self.run_line(f"DRC LOAD '{self.home}/a.dru'")
        self.assertEqual((self.rules(), self.board(".//layerstackup")), ({"msWidth": "0.3mm"}, []))

    def test_a_cam_job_writes_its_files(self):
        layers = {"GTL": [1, 17, 18], "G16": [16, 17, 18], "GBL": [304, 17, 18], "GBS": [30], "GBP": [32], "GKO": []}
        keys = {"config": {}, "advanced_options": {}}
        gerbers = [
            {"filename_format": f"%PREFIX/%N.{ending}", "layers": numbers, "board_outline": not numbers, **keys}
            for ending, numbers in layers.items()
        ]
        written = self.cam(
            {"output_type": "odb", "filename_prefix": ""},
            {"output_type": "gerber", "filename_prefix": "", "generate_job_file": True, "outputs": gerbers},
            {"output_type": "drill", "filename_prefix": "", "outputs": [{"type": "autodrills"}]},
        )
        # Flashes, and regions or lines. The stored copper is one region: nobody has poured it round the pads.
        drawn = {
            ending: tuple(written[f"GerberFiles/amp.{ending}"].count(operation) for operation in (b"D03*", b"D02*"))
            for ending in layers
        }
        expected = {"GTL": (2, 2), "G16": (0, 0), "GBL": (2, 7), "GBS": (0, 10), "GBP": (0, 1), "GKO": (0, 4)}
        self.assertEqual(drawn, expected)
        self.assertIn(b"T1C0.300\n%\nG90\nM71\nT1\nX3000Y8000\nX15000Y8000\n", written["DrillFiles/drill_1_64.xln"])
        overall = json.loads(written["GerberFiles/gerber_job.gbrjob"])["Overall"]
        self.assertEqual(overall, {"BoardThickness": 0.735, "LayerNumber": 4, "Size": {"X": 20, "Y": 10}})
        with zipfile.ZipFile(self.home / "out/CAMOutputs/ODBFiles/amp.zip") as archive:
            self.assertIn(b"L 15.0000 8.0000 17.0000 8.0000", archive.read("odb/steps/pcb/layers/top/features"))
            self.assertIn(b"NAME=INNER_303\n", archive.read("odb/matrix/matrix"))
        del gerbers[0]["config"]
        with self.assertRaisesRegex(RuntimeError, "Can't load CAM job"):
            self.cam({"output_type": "gerber", "filename_prefix": "", "outputs": gerbers})


if __name__ == "__main__":
    import unittest

    unittest.main()
