"""What the live board module reads of the open board."""

import unittest

from board_support import BOARD, BoardTest
from support import SCHEMATIC_FILE

from zurn_bridge.open_documents import identity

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
                    self.ask("show_schematic", make=True)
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

    def test_a_via_joins_the_layers_that_it_reaches(self):
        """Tracks lead to it from R2 at the top, and from J1 at the bottom."""
        tracks = '<wire x1="15.85" y1="10" x2="20" y2="10" width="0.3" layer="1"/>'
        tracks += '<wire x1="20" y1="10" x2="25" y2="5" width="0.3" layer="16"/>'
        for extent, unconnected in (("1-16", 1), ("1-2", 2)):
            with self.subTest(extent):
                copper = f'{tracks}<via x="20" y="10" extent="{extent}" drill="0.3"/><contactref element="R2" pad="2"/>'
                board = BOARD.replace("(1*16)", "(1*2+15*16)")
                self.open("amp.brd", board.replace('<contactref element="R2" pad="2"/>', copper))
                self.assertEqual(self.read("routing_state")["unconnected"], unconnected)

    def test_milling_cuts_the_poured_copper(self):
        """The pour holds R2.2 at (15.85, 10) and J1.1 at (25, 5)."""
        cases = [
            ("across", [(20, 0), (20, 20)], 1),
            ("slanted", [(17, 0), (24, 20)], 1),
            ("round the corner", [(20, 0), (20, 8), (30, 8)], 1),
            ("not all the way", [(20, 0), (20, 18)], 0),
            ("beside both", [(10, 0), (10, 20)], 0),
        ]
        for name, points, apart in cases:
            with self.subTest(name):
                wire = '<wire x1="%s" y1="%s" x2="%s" y2="%s" width="1" layer="46"/>'
                lines = "".join(wire % (*a, *b) for a, b in zip(points, points[1:]))
                self.open("amp.brd", poured([(1, 1, 29, 19, "")]).replace("</plain>", lines + "</plain>"))
                state = self.read("routing_state")
                self.assertEqual(state["unconnected"], 1 + apart)
                self.assertEqual(state["splitNets"][0].get("milledApart", 0), apart)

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
        self.assertEqual(self.act("read_board", sections=["wires"])["errorCode"], "bad_args")

    def test_the_inputs_of_a_check_hold_what_the_single_reads_tell(self):
        inputs = self.read("check_inputs")
        self.assertEqual(inputs["routeLimits"], {"clearanceMm": 0.3, "edgeClearanceMm": 0.5})
        self.assertEqual(inputs["revision"], self.read("routing_state")["revision"])
        self.assertEqual(inputs["silk"]["texts"], self.read("silk_state")["texts"])
        self.assertEqual(inputs["rules"]["rules"], self.read("read_rules")["rules"])
        self.assertEqual(inputs["stack"]["copperLayers"], self.read("layer_stack")["copperLayers"])

    def test_nets_with_their_pads_pairs_and_classes(self):
        self.assertEqual(self.read("netlist")["nets"]["GND"], ["J1.1", "R2.2", "R3.1"])
        self.assertEqual(self.read("diff_pairs")["pairs"], [{"name": "OUT", "pos": "OUT_P", "neg": "OUT_N"}])
        power = self.read("net_classes")["classes"][1]
        self.assertEqual((power["name"], power["widthMm"], power["clearances"]), ("Power", 0.5, {"1": 0.3}))
        self.assertEqual(power["nets"], ["GND"])

    def test_the_boards_own_text(self):
        self.assertIn('<element name="R3"', self.read("board_source")["source"])

    def test_of_pads_that_are_one_pin_any_is_enough(self):
        two = '<contactref element="R3" pad="{}" route="any" routetag="{}"/>'
        for tags, unconnected in ((("0", "0"), 2), (("0", "1"), 3)):
            with self.subTest(tags):
                pads = "".join(two.format(pad, tag) for pad, tag in zip("12", tags))
                board = BOARD.replace('<contactref element="R3" pad="1"/>', pads)
                self.open("amp.brd", board.replace('<contactref element="R3" pad="2"/>', ""))
                self.assertEqual(self.read("routing_state")["unconnected"], unconnected)


class Panels(BoardTest):
    """A panel is held against the board that it was made of, as that is now."""

    def test_know_their_board_from_a_corrected_one(self):
        hidden = '<attribute name="MPN" value="{}" x="0" y="0" size="1" layer="27" display="off"/>'
        board = poured([]).replace('<attribute name="MPN" value="RC10K"/>', hidden.format("RC10K"))
        self.open("amp.brd", board)
        drawing = self.read("board_source")["drawing"]
        cases = [
            ("an order number", hidden.format("RC10K"), hidden.format("RC22K"), True),
            ("its 3D body", 'value="22k"', 'value="22k" package3d_urn="urn:1"', True),
            ("the silkscreen", ">AMP<", ">OPAMP<", False),
            ("a milled line", "</plain>", '<wire x1="9" y1="3" x2="9" y2="5" width="1" layer="46"/></plain>', False),
            ("a footprint's mask", 'dy="1.1" layer="1"/>', 'dy="1.1" layer="1" stop="no"/>', False),
            ("a value", 'value="22k"', 'value="27k"', False),
            ("a designator that is taken off", 'value="22k"', 'value="22k" smashed="yes"', False),
            ("a name that is shown", hidden.format("RC10K"), hidden.format("A1").replace("off", "value"), False),
            ("the pours' distance", 'value="0.2mm"', 'value="0.3mm"', False),
        ]
        for name, old, new, is_same in cases:
            with self.subTest(name):
                self.assertIn(old, board)
                self.open("amp.brd", board.replace(old, new))
                self.assertEqual(self.read("board_source")["drawing"] == drawing, is_same)
        self.open("amp.brd", poured([(1, 1, 29, 19, "")]).replace('<attribute name="MPN" value="RC10K"/>', ""))
        self.read("run_drc")
        self.assertEqual(self.read("board_source")["drawing"], drawing, "poured and checked")
        self.read("apply_silkscreen", names=[{"ref": "R3", "x": 9, "y": 3}])
        self.assertEqual(self.read("board_source")["drawing"], drawing, "a designator was moved, as exports do")

    def test_have_the_board_that_they_were_made_of(self):
        """Another one that is drawn alike is open beside it."""
        path = self.home / "disk/amp.brd"
        path.parent.mkdir()
        path.write_text(BOARD, "utf-8")
        cases = [
            ("a file", None, True),
            ("a file", "amp", True),
            ("a file", "amp-lite", False),
            ("new", "psu", True),
            ("in the cloud", None, True),
            ("in the cloud", "amp-lite", False),
        ]
        for first, saved_as, is_found in cases:
            with self.subTest(first, saved_as=saved_as):
                if first == "a file":
                    self.ask("open_design", filePath=str(path))
                    self.board = identity(self.app.activeDocument)
                else:
                    self.open("amp.brd", BOARD)
                board, folder = self.board, f"{first}, {saved_as}"
                if first == "in the cloud":
                    self.ask("save_to_cloud", documentId=board, name="amp", folderPath=folder)
                of = self.read("board_source")
                if saved_as:
                    self.ask("save_to_cloud", documentId=board, name=saved_as, folderPath=folder)
                self.open("panel.brd", BOARD.replace("AMP", "PANEL"))
                request = {"of": {**of, "designs": [of["design"]]}}
                told = self.read("board_of_panel", **request)["board"]
                self.assertEqual(told and told["documentId"], board if is_found else None)
                self.ask("close_document", name=board, save=False)
                self.assertIsNone(self.read("board_of_panel", **request)["board"])


class PartsOfTheBill(BoardTest):
    def test_are_those_that_are_soldered(self):
        parts = {part["designator"]: part for part in self.read("board_look")["board"]["parts"]}
        self.assertEqual(list(parts), ["R1", "R2", "R3", "R10", "J1"])
        first = {"value": "10k", "footprint": "0603", "params": {"MPN": "RC10K"}, "populated": True}
        first["pads"] = [[4.15, 10.0], [5.85, 10.0]]
        self.assertEqual(parts["R1"], {"designator": "R1", **first})
        self.assertFalse(parts["R10"]["populated"])


if __name__ == "__main__":
    unittest.main()
