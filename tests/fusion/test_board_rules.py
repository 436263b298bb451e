"""Net classes and checks of the open board."""

import unittest

from board_support import BOARD, BoardTest
from support import SCHEMATIC_FILE


class NetClasses(BoardTest):
    def classes(self):
        rows = self.read("net_classes")["classes"]
        return {row["name"]: (row["widthMm"], row["drillMm"], row["nets"]) for row in rows}

    def test_rules_become_classes(self):
        answer = self.read("add_rule", name="Signals", kind="width", min=0.2, preferred=0.25, nets=["IN", "out_p"])
        self.assertEqual((answer["class"], answer["nets"]), ("Signals", ["IN", "OUT_P"]))
        self.assertEqual(answer["notHeld"], ["preferred"])
        self.assertEqual(self.classes()["Signals"], (0.2, 0, ["IN", "OUT_P"]))
        self.read("add_rule", name="power", min=0.8, nets=["IN"])
        self.assertEqual(self.classes()["Power"], (0.8, 0.4, ["GND", "IN"]))
        self.assertEqual(self.classes()["Signals"], (0.2, 0, ["OUT_P"]))

    def test_one_class_serves_all_layers(self):
        rule = {"kind": "width", "scope": "InNet('IN') Or InNet('OUT_P')"}
        self.read("add_rule", name="50 ohm F.Cu", layer="F.Cu", toolLayer="F.Cu", min=0.3, **rule)
        self.read("add_rule", name="50 ohm B.Cu", layer="B.Cu", toolLayer="B.Cu", min=0.2, **rule)
        self.read("add_rule", name="50 ohm F.Cu", layer="F.Cu", toolLayer="F.Cu", min=0.3, **rule)
        self.assertEqual(self.classes()["50 ohm"], (0.2, 0, ["IN", "OUT_P"]))

    def test_a_class_is_written_by_name(self):
        self.assertEqual(self.read("net_classes", name="Fast", nets=["OUT_N"])["mutated"], True)
        self.assertEqual(self.classes()["Fast"], (0, 0, ["OUT_N"]))
        self.assertEqual(self.read("net_classes", name="Fast", nets=["OUT_N"])["mutated"], False)

    def test_refusals(self):
        cases = [
            ("add_rule", {"name": "A", "kind": "length", "min": 1}, "not_supported"),
            ("add_rule", {"name": "A", "nets": ["IN"]}, "bad_args"),
            ("add_rule", {"min": 1, "nets": ["IN"]}, "bad_args"),
            ("add_rule", {"name": "A", "min": 1, "nets": ["VCC"]}, "unknown_net"),
            ("diff_pairs", {"pos": "IN", "neg": "GND"}, "not_supported"),
        ]
        for action, args, code in cases:
            with self.subTest(args):
                self.assertEqual(self.refuse(action, **args), code)


class Checks(BoardTest):
    def test_design_rules(self):
        drc = self.read("run_drc", expectedRevision="anything")
        self.assertEqual((drc["errors"], drc["airwires"], drc["violations"]), (0, 2, []))
        close = '<signal name="X"><wire x1="6" y1="10.3" x2="13" y2="10.3" width="0.25" layer="1"/></signal>'
        self.open("amp.brd", BOARD.replace("</signals>", close + "</signals>"))
        drc = self.read("run_drc", limit=1)
        self.assertEqual((drc["violationCount"] >= 1, len(drc["violations"])), (True, 1))
        violation = drc["violations"][0]
        self.assertEqual((violation["layer"], violation["severity"], violation["approved"]), ("F.Cu", "error", False))
        self.assertIn("a wire of X", violation["objects"])
        routing = self.read("routing_drc")
        self.assertEqual((routing["unconnected"], routing["splitNets"][0]["net"]), (2, "GND"))

    def test_no_result_is_no_clean_board(self):
        run = type(self.app).executeTextCommand
        self.app.executeTextCommand = lambda line: run(self.app, line.replace("DRC;", "SHOW;"))
        self.addCleanup(self.app.__dict__.pop, "executeTextCommand", None)
        self.assertEqual(self.act("run_drc")["errorCode"], "drc_failed")

    def test_electrical_rules(self):
        self.assertEqual(self.act("run_erc")["errorCode"], "no_schematic")
        self.open("pre.sch", SCHEMATIC_FILE)
        self.ask("show_2d_board")
        erc = self.read("run_erc", expectDocument="pre")
        self.assertEqual(erc["messageCount"], len(erc["messages"]))
        self.assertEqual(sum(erc["byCode"].values()), erc["messageCount"])
        self.assertEqual((erc["schematic"], self.app.activeProduct.productType), ("pre", "BoardProductType"))
        self.assertEqual(self.act("run_erc", expectDocument="amp")["errorCode"], "wrong_document")


if __name__ == "__main__":
    unittest.main()
