"""The schematic editor: commands typed into Fusion change the drawing as Fusion's editor would."""

import re
from unittest import mock

from support import LIBRARY_FILE, SCHEMATIC_FILE, FusionTest


class SchematicEditor(FusionTest):
    """R1 has its pins at (15.24 50.8) and (25.4 50.8), R2 at (35.56 50.8) and (45.72 50.8)."""

    def setUp(self):
        super().setUp()
        self.open("amp.sch", SCHEMATIC_FILE)

    def run_line(self, line):
        return self.app.executeTextCommand("Electron.run " + line)

    @property
    def sheet(self):
        return self.copy().content.find("sheets/sheet")

    def nets(self):
        """{net: its pins, each as R1.2}; a net without a pin has an empty list."""
        nets = {}
        for net in self.sheet.iterfind("nets/net"):
            refs = [f"{ref.get('part')}.{ref.get('pin')}" for ref in net.iter("pinref")]
            nets[net.get("name")] = sorted(refs)
        return nets

    def wires(self, net):
        wires = self.sheet.iterfind(f"nets/net[@name='{net}']/segment/wire")
        return sorted(tuple(float(wire.get(key)) for key in ("x1", "y1", "x2", "y2")) for wire in wires)

    def test_a_line_changes_what_it_says(self):
        """Each row: a command line, a path from the sheet or the schematic, and what is there afterwards."""
        cases = [
            ("TEXT 'it''s' R90 (1mm 2mm)", ".//plain/text", {"x": "1", "y": "2", "rot": "R90", "layer": "97"}),
            ("CHANGE ALIGN center; CHANGE SIZE 3mm; TEXT a (1 1)", ".//plain/text", {"size": "3", "align": "center"}),
            ("VALUE 'R1' '4k7'", "parts/part[@name='R1']", {"value": "4k7"}),
            ("ATTRIBUTE 'R1' 'mpn' 'A;B'", "parts/part[@name='R1']/attribute", {"name": "MPN", "value": "A;B"}),
            ("ATTRIBUTE * 'REV' 'B'", "attributes/attribute", {"name": "REV", "value": "B"}),
            ("MOVE 'R1' (10mm 20mm)", ".//instance[@part='R1']", {"x": "10", "y": "20"}),
            ("ROTATE =R90 'R1'", ".//instance[@part='R1']", {"rot": "R90"}),
            ("ROTATE R90 R1; ROTATE R90 R1", ".//instance[@part='R1']", {"rot": "R180"}),
            ("NAME R1 r9", ".//instance[@part='R9']", {"x": "20.32"}),
            ("ADD 'R-0603@parts' 'r7' R90 (1inch 1inch)", ".//instance[@part='R7']", {"x": "25.4", "rot": "R90"}),
            ("ADD 'R-0603@parts' (1 1)", "parts/part[@name='R3']", {"deviceset": "R", "device": "-0603"}),
            ("LABEL XREF (30mm 50.8mm) (31mm 52mm)", ".//net[@name='MID']//label", {"x": "31", "xref": "yes"}),
            ("BUS 'D[0..3]' (0 0) (1 0)", "sheets/sheet/busses/bus/segment/wire", {"x2": "25.4", "layer": "92"}),
        ]
        for line, path, expected in cases:
            with self.subTest(line):
                before = self.copy().text()
                self.run_line(line)
                found = self.copy().content.find(path)
                self.assertIsNotNone(found)
                self.assertEqual({key: found.get(key) for key in expected}, expected)
                while self.copy().text() != before:
                    self.assertNotIn("Nothing", self.run_line("UNDO;"))

    def test_wires_join_what_they_meet(self):
        for name, net, pins in [("Out", "OUT", ["R1.1"]), ("mid", "MID", ["R1.1", "R1.2", "R2.1"])]:
            self.run_line(f"NET '{name}' (15.24mm 50.8mm) (15.24mm 40mm)")
            self.assertEqual(self.nets()[net], pins)
            self.run_line("UNDO")
        self.assertEqual(self.desk.asked, [])

    def test_a_pin_leaves_its_net_with_the_wire_end_that_is_dragged_away(self):
        """That Fusion does so is a guess."""
        self.run_line("MOVE (25.4mm 50.8mm) (25.4mm 60mm)")
        self.assertEqual(self.nets()["MID"], ["R2.1"])

    def test_parts_and_nets_inside_modules_have_names_of_their_own(self):
        inside = """<modules><module name="M">
<parts><part name="R1" library="parts" deviceset="R" device="-0603"/></parts>
<sheets><sheet><instances><instance part="R1" gate="G$1" x="0" y="0"/></instances>
<nets><net name="MID" class="0"/></nets></sheet></sheets></module></modules><parts>"""
        self.open("modules.sch", SCHEMATIC_FILE.replace("<parts>", inside))
        self.run_line("NAME R1 R9; NAME MID OUT; NAME N$1 MID")
        module = self.copy().content.find("modules/module")
        self.assertEqual((module.find(".//instance").get("part"), module.find(".//net").get("name")), ("R1", "MID"))
        self.assertEqual(self.nets(), {"OUT": ["R2.1", "R9.2"], "MID": ["R2.2"]})
        self.assertEqual(self.desk.asked, [])

    def test_two_nets_become_one_only_when_the_answer_is_yes(self):
        """From the wire of MID to the automatically named one."""
        line = "NET (30mm 50.8mm) (30mm 60mm) (50mm 60mm) (50mm 50.8mm)"
        before = self.copy().text()
        self.run_line(line)
        self.assertEqual(self.desk.asked, ["Connect net N$1 and MID?"])
        self.assertEqual(self.copy().text(), before)
        self.run_line(f"SET CONFIRM YES; {line}; SET CONFIRM OFF;")
        self.assertEqual(self.nets(), {"MID": ["R1.2", "R2.1", "R2.2"]})
        self.run_line("SET CONFIRM YES")
        self.run_line("UNDO; NAME MID N$1")
        self.assertEqual(len(self.desk.asked), 2, "SET CONFIRM holds for its own line only")

    def test_a_name_means_the_part_before_a_gate(self):
        """Gate 1 of GND1 would be called GND11 as well."""
        self.run_line("ADD 'GND@parts' GND1 (1 1); ADD 'GND@parts' GND11 (2 2); MOVE GND11 (3mm 3mm)")
        self.assertEqual(self.sheet.find(".//instance[@part='GND11']").get("x"), "3")
        self.run_line("DELETE GND11; MOVE GND11 (4mm 4mm)")
        self.assertEqual(self.sheet.find(".//instance[@part='GND1']").get("x"), "4")

    def test_a_part_takes_its_wires_along(self):
        self.run_line("MOVE R2 (40.64mm 60.96mm)")
        self.assertEqual(self.wires("MID"), [(25.4, 50.8, 35.56, 60.96)])
        self.assertEqual(self.nets(), {"MID": ["R1.2", "R2.1"], "N$1": ["R2.2"]})

    def test_a_group_moves_as_a_whole(self):
        self.run_line("GROUP (22mm 40mm) (60mm 40mm) (60mm 60mm) (22mm 60mm) (22mm 40mm)")
        self.run_line("MOVE (C>40.64mm 50.8mm) (40.64mm 48.26mm)")
        self.assertEqual(self.wires("N$1"), [(45.72, 48.26, 55.88, 48.26)])
        self.assertEqual(self.wires("MID"), [(25.4, 50.8, 35.56, 48.26)])

    def test_a_junction_splits_a_wire(self):
        self.run_line("JUNCTION (30mm 50.8mm)")
        self.assertEqual(self.wires("MID"), [(25.4, 50.8, 30, 50.8), (30, 50.8, 35.56, 50.8)])

    def test_deleting(self):
        self.run_line("JUNCTION (30mm 50.8mm); NET MID (30mm 50.8mm) (30mm 60mm); LABEL (30mm 60mm) (30mm 60mm)")
        cases = [
            ("DELETE (30mm 50.8mm)", 2, 1),  # a click on the dot takes a wire, as long as three meet there
            ("DELETE (30.2mm 50.6mm)", 3, 0),  # beside the wires it takes the dot
            ("DELETE R1", 3, 1),
        ]
        for line, wires, junctions in cases:
            with self.subTest(line):
                self.run_line(line)
                self.assertEqual((len(self.wires("MID")), len(list(self.sheet.iter("junction")))), (wires, junctions))
                self.run_line("UNDO")
        self.run_line("DELETE (30mm 55mm); DELETE (27mm 50.8mm); DELETE (33mm 50.8mm)")
        self.assertEqual(self.nets(), {"N$1": ["R2.2"]})

    def test_a_device_comes_from_a_library_in_use(self):
        (self.home / "more.lbr").write_text(LIBRARY_FILE)
        with self.assertRaisesRegex(RuntimeError, "Device not found"):
            self.run_line("ADD 'R-0603@more' 'R5' (1 1)")
        self.run_line(f"USE '{self.home}/more.lbr'; ADD 'R-0603@more' 'R5' (1 1)")
        libraries = self.copy().content.findall("libraries/library")
        self.assertEqual([library.get("name") for library in libraries], ["parts", "more"])
        self.assertEqual([package.get("name") for package in libraries[1].iter("package")], ["0603"])
        self.run_line("UNDO")
        self.assertEqual(len(self.copy().content.findall("libraries/library")), 1)

    def test_replacing_keeps_place_and_wires(self):
        (self.home / "more.lbr").write_text(LIBRARY_FILE.replace('prefix="R"', 'prefix="RN"'))
        self.run_line(f"USE '{self.home}/more.lbr'; REPLACE R2 'R-0603@more'")
        self.assertEqual(self.nets()["MID"], ["R1.2", "RN1.1"], "the new device's prefix gives it a new name")

    def test_a_test_says_what_replacing_keeps(self):
        """The other resistor has the names of its pins exchanged, not their pads, and a value of its own."""
        exchanged = re.sub('(<pin name|pad)="(.)"', lambda found: f'{found[1]}="{3 - int(found[2])}"', LIBRARY_FILE)
        value = '<technology name=""><attribute name="VALUE" value="1M"/></technology>'
        (self.home / "more.lbr").write_text(exchanged.replace('<technology name=""/>', value, 1))
        self.run_line(f"USE '{self.home}/more.lbr'; ATTRIBUTE R2 MPN 'RC1'")
        cases = [
            ({"replace_keeps_value": False}, "1M", 1, ["R1.2", "R2.2"]),
            ({"replace_keeps_attributes": False}, "22k", 0, ["R1.2", "R2.2"]),
            ({"replace_keeps_wires_by": "place"}, "22k", 1, ["R1.2", "R2.2"]),
            ({"replace_keeps_wires_by": "pad"}, "22k", 1, ["R1.2", "R2.2"]),
            ({"replace_keeps_wires_by": "pin"}, "22k", 1, ["R1.2"]),
            ({"replace_keeps_wires_by": "none"}, "22k", 1, ["R1.2"]),
        ]
        for guesses, value, attributes, pins in cases:
            with self.subTest(guesses), mock.patch.multiple(self.session.guesses, **guesses):
                self.run_line("REPLACE R2 'R-0603@more'")
                part = self.copy().content.find("parts/part[@name='R2']")
                self.assertEqual((part.get("value"), len(part)), (value, attributes))
                self.assertEqual(self.nets()["MID"], pins)
                self.run_line("UNDO")

    def test_another_variant_of_the_same_component(self):
        more = '<device name="-0603(1608)" package="0603"><technologies><technology name=""/></technologies></device>'
        self.open("more.sch", SCHEMATIC_FILE.replace("</devices>", f"{more}</devices>", 1))
        for line in ("CHANGE PACKAGE '-0603(1608)' R2", "CHANGE PACKAGE R1 -0603(1608)"):
            self.run_line(line)
        parts = self.copy().content.iterfind("parts/part")
        self.assertEqual([part.get("device") for part in parts], ["-0603(1608)"] * 2)
        self.assertEqual(self.nets()["MID"], ["R1.2", "R2.1"])
        with self.assertRaisesRegex(RuntimeError, "no variant"):
            self.run_line("CHANGE PACKAGE '-0805' R2")

    def test_what_the_electrical_rule_check_finds(self):
        def found():
            self.run_line("ERC;")
            return sorted(self.found())

        self.assertEqual(found(), ["Only one pin on net N$1"])
        self.run_line("NET 'MID' (30mm 50.8mm) (30mm 60mm)")
        self.assertEqual(found(), ["Missing junction in net MID", "Only one pin on net N$1"])
        self.run_line("JUNCTION (30mm 50.8mm); VALUE R1 ''; DELETE (50mm 50.8mm)")
        self.assertEqual(found(), ["Part R1 has no value"])

    def test_a_net_may_be_given_the_name_that_it_has(self):
        before = self.nets()
        self.run_line("NAME 'MID' (30mm 50.8mm)")
        self.assertEqual(self.nets(), before)

    def test_a_copy_has_sets_of_attributes_in_place_of_technologies(self):
        technology = '<technology name="X"><attribute name="MPN" value="RC1" constant="no"/></technology>'
        (self.home / "more.lbr").write_text(LIBRARY_FILE.replace('<technology name=""/>', technology, 1))
        self.run_line(f"USE '{self.home}/more.lbr'; ADD 'RX-0603@more' R7 (1 1)")
        library = self.copy().content.find("libraries/library[@name='more']")
        self.assertEqual([one.attrib for one in library.iterfind("atts/att")], [{"name": "MPN"}])
        self.assertEqual(library.find(".//att_sets/att_set[@name='X']/att_value").get("value"), "RC1")
        self.assertNotIn("<technolog", self.copy().text())

    def test_what_is_refused(self):
        for line in ["FROBNICATE", "MOVE R77 (1 1)", "TEXT 'a' (1 x)", "VALUE R1", "EDIT .s3", "ADD 'X@parts' (1 1)"]:
            with self.subTest(line), self.assertRaises(RuntimeError):
                self.run_line(line)

    def test_a_sheet_is_made_on_demand(self):
        self.run_line("SET CONFIRM NO; EDIT .s2")
        self.assertEqual(len(self.copy().content.findall("sheets/sheet")), 1)
        self.run_line("SET CONFIRM YES; EDIT .s2; TEXT here (1 1)")
        sheets = self.copy().content.findall("sheets/sheet")
        self.assertEqual([len(sheet.findall("plain/text")) for sheet in sheets], [0, 1])


if __name__ == "__main__":
    import unittest

    unittest.main()
