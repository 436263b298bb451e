"""What the live board module reads of the open board."""

import unittest

from board_support import BOARD, BoardTest
from support import SCHEMATIC_FILE

# A pour of GND that has been poured in two islands: one holds R2, R3 lies below it, the other holds J1.
_SQUARE = '<vertex x="{0}" y="{1}"/><vertex x="{2}" y="{1}"/><vertex x="{2}" y="{3}"/><vertex x="{0}" y="{3}"/>'


def ring(tag, *box):
    return f'<{tag}>{_SQUARE.format(*box)}<vertex x="{box[0]}" y="{box[1]}"/></{tag}>'


def poured(islands):
    edges = [ring("polygonoutlinesegments", *box) + holes for *box, holes in islands]
    shapes = [f'<polygonshape layer="1">{edge}</polygonshape>' for edge in edges]
    fill = f"<polygonfilldetails>{''.join(shapes)}</polygonfilldetails>" if islands else ""
    corners = f"<polygonoutlineobjects>{_SQUARE.format(1, 1, 29, 19)}</polygonoutlineobjects>"
    area = f'<polygonpour width="0.2" layer="1">{corners}{fill}</polygonpour>'
    return BOARD.replace('<signal name="GND" class="1">', '<signal name="GND" class="1">' + area)


class Reads(BoardTest):
    def test_the_board_must_be_named(self):
        for wrong in ("am", "", None):
            answer = self.act("routing_state", expectDocument=wrong)
            self.assertEqual((answer["errorCode"], answer["success"]), ("wrong_document", False))
        self.assertEqual(self.act("fly")["errorCode"], "unknown_action")

    def test_the_board_needs_not_be_in_front(self):
        for users_tab in ("its schematic", "another design"):
            with self.subTest(users_tab):
                if users_tab == "its schematic":
                    self.ask("show_schematic")
                else:
                    self.open("other.sch", SCHEMATIC_FILE)
                front = self.app.activeDocument
                self.assertEqual(self.read("netlist")["netCount"], 4)
                self.read("move_parts", parts=[{"ref": "R1", "x": 8 + len(users_tab) / 10, "y": 8}])
                self.assertEqual(self.app.activeDocument, front)

    def test_routing_state_counts_what_the_copper_does_not_join(self):
        state = self.read("routing_state")
        self.assertEqual((state["documentName"], state["mutated"], state["outlineClosed"]), ("amp", False, True))
        self.assertEqual((state["unconnected"], state["counts"]["pads"]), (2, 9))
        self.assertEqual(state["splitNets"], [{"net": "GND", "pieces": 3, "pads": ["R2.2", "R3.1", "J1.1"]}])

    def test_poured_copper_joins_what_lies_in_it(self):
        hole = f"<polygonholelist>{ring('polygonholesegments', 23, 3, 27, 7)}</polygonholelist>"
        cases = [
            ("not poured", [], 2),
            ("one island", [(1, 1, 29, 19, "")], 1),  # R3 lies at the bottom
            ("two islands", [(1, 1, 20, 19, ""), (21, 1, 29, 19, "")], 2),
            ("a hole round the pin", [(1, 1, 29, 19, hole)], 2),
        ]
        for name, islands, unconnected in cases:
            with self.subTest(name):
                self.open("amp.brd", poured(islands))
                self.assertEqual(self.read("routing_state")["unconnected"], unconnected)
                zone = self.read("pour_state")["zones"][0]
                self.assertEqual((zone["filled"], len(zone["fills"])), (bool(islands), len(islands)))

    def test_sections_are_chosen_and_cut(self):
        everything = self.read("read_board")
        self.assertEqual(everything["data"]["nets"]["nets"], ["GND", "IN", "OUT_N", "OUT_P"])
        copper = everything["data"]["occupancy"]["copperLayersInUse"]
        self.assertEqual([row["name"] for row in copper], ["F.Cu", "B.Cu"])
        some = self.read("read_board", sections="components, outline", limit=2)
        self.assertEqual(list(some["data"]), ["components", "outline"])
        self.assertEqual([row["ref"] for row in some["data"]["components"]["components"]], ["R1", "R2"])
        self.assertEqual(some["counts"]["components"], 6)
        self.assertEqual(self.act("read_board", sections="wires")["errorCode"], "bad_args")

    def test_companions(self):
        inputs = self.read("check_inputs")
        self.assertEqual(inputs["routeLimits"], {"clearanceMm": 0.3, "edgeClearanceMm": 0.5})
        self.assertEqual(inputs["revision"], self.read("routing_state")["revision"])
        self.assertEqual(inputs["silk"]["texts"], self.read("silk_state")["texts"])
        self.assertEqual(inputs["rules"]["rules"], self.read("read_rules")["rules"])
        self.assertEqual(self.read("layer_stack")["copperLayers"], 2)
        self.assertEqual(self.read("netlist")["nets"]["GND"], ["J1.1", "R2.2", "R3.1"])
        self.assertEqual(self.read("diff_pairs")["pairs"], [{"name": "OUT", "pos": "OUT_P", "neg": "OUT_N"}])
        power = self.read("net_classes")["classes"][1]
        self.assertEqual((power["name"], power["widthMm"], power["clearances"]), ("Power", 0.5, {"1": 0.3}))
        self.assertEqual(power["nets"], ["GND"])
        self.assertIn('<element name="R3"', self.read("board_source")["source"])

    def test_of_pads_that_are_one_pin_any_is_enough(self):
        two = '<contactref element="R3" pad="{}" route="any" routetag="{}"/>'
        for tags, unconnected in ((("0", "0"), 2), (("0", "1"), 3)):
            with self.subTest(tags):
                pads = "".join(two.format(pad, tag) for pad, tag in zip("12", tags))
                board = BOARD.replace('<contactref element="R3" pad="1"/>', pads)
                self.open("amp.brd", board.replace('<contactref element="R3" pad="2"/>', ""))
                self.assertEqual(self.read("routing_state")["unconnected"], unconnected)


class BillOfMaterials(BoardTest):
    def test_one_line_a_part_number(self):
        bill = self.read("board_bom")
        self.assertEqual([line["designators"] for line in bill["lines"]], [["J1"], ["R1", "R2"], ["R3"]])
        self.assertEqual((bill["lines"][1]["mpn"], bill["lines"][1]["lcsc"]), ("RC10K", ""))
        self.assertEqual(bill["excluded"], ["R10"])
        parts = self.read("routing_state")["components"]
        self.assertEqual([part["ref"] for part in parts if part.get("fitted") is False], ["R10"])
        self.assertNotIn("files", bill)

    def test_a_mounting_hole_that_its_library_keeps_off_the_bill(self):
        mark = '<attribute name="BOM" value="EXCLUDE" x="0" y="0" size="1" layer="27" display="off"/>'
        hole = f'<element name="MD1" library="parts" package="0603" value="" x="1" y="2">{mark}</element>'
        self.open("holes.brd", BOARD.replace("<elements>", f"<elements>{hole}"))
        bill = self.read("board_bom", expectDocument="holes")
        self.assertEqual(bill["excluded"], ["MD1", "R10"])
        self.assertEqual([line["designators"] for line in bill["lines"]], [["J1"], ["R1", "R2"], ["R3"]])

    def test_parts_that_are_ordered_by_different_numbers_stay_apart(self):
        board = BOARD.replace('"MPN" value="RC10K"', '"LCSC" value="C1"')
        self.open("two.brd", board.replace('"mpn" value="RC10K"', '"LCSC" value="C2"'))
        lines = self.read("board_bom", expectDocument="two")["lines"]
        self.assertEqual([(line["designators"], line["lcsc"]) for line in lines[1:3]], [(["R1"], "C1"), (["R2"], "C2")])

    def test_one_part_number_does_not_hide_what_tells_parts_apart(self):
        lcsc = '"MPN" value="RC10K"/><attribute name="LCSC" value="{}"'.format
        for i, (first, second, value, lines) in enumerate([
            ("C1", "C2", "10k", [(["R1"], "C1"), (["R2"], "C2")]),
            ("C1", "", "100R", [(["R1"], "C1"), (["R2"], "")]),
            ("", "C2", "10k", [(["R1", "R2"], "C2")]),
        ]):
            with self.subTest(first=first, second=second, value=value):
                board = BOARD.replace('"MPN" value="RC10K"', lcsc(first)).replace('"mpn" value="RC10K"', lcsc(second))
                self.open(f"b{i}.brd", board.replace('value="10k"', f'value="{value}"', 1))
                bill = self.read("board_bom", expectDocument=f"b{i}")["lines"]
                self.assertEqual([(line["designators"], line["lcsc"]) for line in bill if line["mpn"]], lines)

    def test_parts_without_value_or_number_are_one_line_only_with_their_own_kind(self):
        parts = "".join(
            f'<element name="{name}" library="parts" package="0603" value="" x="{x}" y="2"/>'
            for x, name in enumerate(("D1", "Q1", "D2"))
        )
        self.open("bare.brd", BOARD.replace("<elements>", f"<elements>{parts}"))
        lines = [line["designators"] for line in self.read("board_bom", expectDocument="bare")["lines"]]
        self.assertEqual([line for line in lines if line[0][0] in "DQ"], [["D1", "D2"], ["Q1"]])

    def test_files(self):
        files = self.read("board_bom", outputDir=str(self.home / "made" / "bom"))["files"]
        self.assertEqual(list(files), ["bom.csv", "bom-jlcpcb.csv"])
        with open(files["bom-jlcpcb.csv"], encoding="utf-8") as file:
            self.assertEqual(file.read().splitlines()[2], '10k,"R1,R2",0603,')
        (self.home / "taken").write_text("")
        self.assertEqual(self.act("board_bom", outputDir=str(self.home / "taken"))["errorCode"], "write_failed")


if __name__ == "__main__":
    unittest.main()
