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

    def test_a_rule_for_a_class_is_put_into_that(self):
        """As planned for each layer: its nets stay in it, where the next rule looks for them."""
        for layer, width in (("F.Cu", 0.3), ("B.Cu", 0.2)):
            rule = {"name": f"50 ohm {layer}", "scope": "InNetClass('power')", "layer": layer, "min": width}
            self.assertEqual(self.read("add_rule", **rule)["nets"], ["GND"])
        self.assertEqual(self.classes()["Power"], (0.2, 0.4, ["GND"]))

    def test_a_class_is_written_by_name(self):
        self.assertEqual(self.read("net_classes", name="Fast", nets=["OUT_N"])["mutated"], True)
        self.assertEqual(self.classes()["Fast"], (0, 0, ["OUT_N"]))
        self.assertEqual(self.read("net_classes", name="Fast", nets=["OUT_N"])["mutated"], False)

    def test_a_listed_class_is_taken_as_it_is(self):
        [_, power] = self.read("net_classes")["classes"]
        sizes = {"width": power["widthMm"], "drill": power["drillMm"]}  # which the program calls so
        self.assertEqual(self.read("net_classes", **power, **sizes)["mutated"], False)
        self.read("net_classes", **{**power, **sizes, "clearances": {"1": 0.4}})
        self.assertEqual(self.read("net_classes")["classes"][1]["clearances"], {"1": 0.4})

    def test_a_net_that_only_joins_pins_and_vias_is_taken_at_one(self):
        pin = '<contactref element="J1" pad="1"/>'
        via = '<signal name="HOLE"><via x="20" y="15" extent="1-16" drill="0.3"/></signal>'
        text = BOARD.replace(pin, "").replace("<signals>", f'<signals><signal name="PIN">{pin}</signal>{via}')
        self.open("pins.brd", text)
        self.read("net_classes", name="Fast", nets=["PIN"])
        self.read("add_rule", name="Fast", min=0.2, nets=["HOLE"])
        self.assertEqual(self.classes()["Fast"], (0.2, 0, ["HOLE", "PIN"]))

    def test_a_net_is_taken_at_a_pad_that_stands_alone(self):
        # J2 still stands on J1.
        part = '<element name="{}" library="parts" package="PIN" value="" x="{}" y="5"/>'
        parts = part.format("J2", 25) + part.format("J3", 15) + "</elements>"
        net = '<signal name="TWO"><contactref element="J2" pad="1"/><contactref element="J3" pad="1"/></signal>'
        text = BOARD.replace("</elements>", parts).replace("</signals>", net + "</signals>")
        self.open("stacked.brd", text)
        self.read("net_classes", name="Fast", nets=["TWO"])
        self.assertEqual(self.classes()["Fast"], (0, 0, ["TWO"]))

    def test_refusals(self):
        cases = [
            ("add_rule", {"name": "A", "kind": "length", "min": 1}, "not_supported"),
            ("add_rule", {"name": "A", "nets": ["IN"]}, "bad_args"),
            ("add_rule", {"min": 1, "nets": ["IN"]}, "bad_args"),
            ("add_rule", {"name": "A", "min": 1, "nets": ["VCC"]}, "unknown_net"),
            ("add_rule", {"name": "A", "min": 1, "scope": "InNetClass('RF')"}, "empty_scope"),
            ("diff_pairs", {"pos": "IN", "neg": "GND"}, "not_supported"),
        ]
        for action, args, code in cases:
            with self.subTest(args):
                self.assertEqual(self.refuse(action, **args), code)


class Checks(BoardTest):
    def test_design_rules(self):
        drc = self.read("run_drc", expectedRevision="anything")
        self.assertEqual((drc["errors"], drc["airwires"], drc["violations"]), (0, 2, []))
        close = '<signal name="X"><wire x1="6" y1="10.3" x2="13" y2="10.3" width="0.25" layer="1"/>'
        close += '<wire x1="6" y1="10.3" x2="6" y2="12" width="0.25" layer="1"/></signal>'
        self.open("amp.brd", BOARD.replace("</signals>", close + "</signals>"))
        drc = self.read("run_drc", limit=1)
        self.assertEqual((drc["violationCount"] >= 1, len(drc["violations"])), (True, 1))
        violation = drc["violations"][0]
        self.assertEqual((violation["layer"], violation["severity"], violation["approved"]), ("F.Cu", "error", False))
        self.assertEqual(len(set(violation["objects"])), 2, violation)
        routing = self.read("routing_drc")
        self.assertEqual((routing["unconnected"], routing["splitNets"][0]["net"]), (2, "GND"))

    def test_the_gap_is_measured_where_two_pieces_are_too_close(self):
        track = '<wire x1="8" y1="10.4" x2="12" y2="10.4" width="0.25" layer="1"/>'
        self.open("amp.brd", BOARD.replace("</signals>", f'<signal name="X">{track}</signal></signals>'))
        [violation] = self.read("run_drc")["violations"]
        self.assertEqual((sorted(violation["objects"]), violation["gapMm"]), (["a wire of IN", "a wire of X"], 0.15))

    def test_a_text_in_copper_joins_what_it_lies_across(self):
        """IN's track runs at y = 10 from R1.2 to R2.1; R1.1 is at (4.15, 10)."""
        cases = [
            ("over a track and a pad", 'x="3.5" y="9.5" size="1"', ["pad R1.1", "pad R1.2"]),
            ("the same from its other end", 'x="6.5" y="9.5" size="1" align="bottom-right"', ["pad R1.1", "pad R1.2"]),
            ("over one net", 'x="7" y="9.5" size="1"', None),
            ("above them", 'x="3.5" y="10.7" size="1"', None),
            ("on the other side", 'x="3.5" y="9.5" size="1" rot="MR180"', None),
        ]
        for name, where, objects in cases:
            with self.subTest(name):
                text = f'<text {where} layer="{16 if "M" in where else 1}">V12</text>'
                self.open("amp.brd", BOARD.replace("</plain>", text + "</plain>"))
                drc = self.read("run_drc")
                self.assertEqual(drc["errors"], 1 if objects else 0, drc["violations"])
                if objects:
                    self.assertEqual(drc["violations"][0]["objects"], objects)

    def test_a_pour_that_is_drawn_too_thin_is_named(self):
        """Its first corner lies beside R2's pads."""
        corners = "".join(f'<vertex x="{x}" y="{y}"/>' for x, y in ((15, 10.7), (20, 10.7), (20, 14), (15, 14)))
        pour = f'<signal name="GND" class="1"><polygon width="0.05" layer="1">{corners}</polygon>'
        self.open("amp.brd", BOARD.replace('<signal name="GND" class="1">', pour))
        [violation] = self.read("run_drc")["violations"]
        self.assertEqual((violation["rule"], violation["objects"]), ("Width", ["a pour of GND"]))

    def test_what_was_approved_hides_no_error(self):
        lines = [f'<wire x1="{x}" y1="10.3" x2="{x + 2}" y2="10.3" width="0.25" layer="1"/>' for x in (6, 11)]
        board = BOARD.replace("</signals>", f'<signal name="X">{"".join(lines)}</signal></signals>')
        self.open("amp.brd", board)
        self.read("run_drc")
        *approved, left = [one.signature for one in self.session.active.editor.findings if one.severity == "error"]
        self.assertTrue(approved)
        approvals = "".join(f'<approved hash="{one}"/>' for one in approved)
        self.open("amp.brd", board.replace("</signals>", f"</signals><errors>{approvals}</errors>"))
        drc = self.read("run_drc", limit=1)
        self.assertEqual((drc["errors"], drc["violations"][0]["approved"]), (1, False))

    def test_no_result_is_no_clean_board(self):
        cases = [
            ("the check did not run", lambda line: line.replace("DRC;", "SHOW;")),
            ("its result can't be asked for", lambda line: "Electron.run SHOW;" if " RUN " in line else line),
        ]
        for name, change in cases:
            with self.subTest(name):
                self.interfere(change)
                self.assertEqual(self.act("run_drc")["errorCode"], "drc_failed")

    def test_approvals_are_no_result(self):
        close = '<signal name="X"><wire x1="6" y1="10.3" x2="13" y2="10.3" width="0.25" layer="1"/></signal>'
        approved = '<errors><approved hash="4,1,b3121c5e676e0d23"/></errors>'
        self.open("amp.brd", BOARD.replace("</signals>", close + "</signals>" + approved))
        self.assertGreater(self.read("run_drc")["errors"], 0)

    def test_electrical_rules(self):
        self.assertEqual(self.act("run_erc")["errorCode"], "no_schematic")
        self.open("pre.sch", SCHEMATIC_FILE)
        self.ask("show_2d_board", make=True)
        self.ask("save_to_cloud")  # its tab is called "pre v1" then
        erc = self.read("run_erc", expectDocument="pre")
        self.assertEqual(erc["messageCount"], len(erc["messages"]))
        self.assertEqual(sum(erc["byCode"].values()), erc["messageCount"])
        self.assertEqual((erc["schematic"], self.app.activeProduct.productType), ("pre", "BoardProductType"))
        for name, code in [("amp", "no_schematic"), ("nobody", "wrong_document"), ("", "wrong_document")]:
            self.assertEqual(self.act("run_erc", expectDocument=name)["errorCode"], code)


class RuleFiles(BoardTest):
    def apply(self, name, text):
        (self.home / name).write_text(text)
        return self.run_command("set_design_rules", expectDocument=self.board, druPath=str(self.home / name))

    def rules(self, *names):
        rules = self.ask("set_design_rules", action="show")["rules"]
        return [rules.get(name) for name in names]

    def test_the_rules_before_can_be_loaded_again(self):
        """Also after others were loaded in between: the file that an answer named stays as it is."""
        before = [self.apply("a.dru", f"msWidth = 0.{number}mm")["data"]["previousRules"] for number in (2, 3, 2, 3)]
        self.assertEqual((before[1], len(set(before))), (before[3], 3))
        for path, width in zip(before, ("0.15mm", "0.2mm", "0.3mm")):
            self.run_command("set_design_rules", expectDocument=self.board, druPath=path)
            self.assertEqual(self.rules("msWidth"), [width])

    def test_a_file_changes_what_it_names_and_takes_no_layer_away(self):
        xml = '<designrules><param name="msWidth" value="5mil"/>{}</designrules>'
        two, four, six = "(1*16)", "(1+2*15+16)", "(1+2*3+14*15+16)"
        cases = [
            ("a.dru", "description[en] = Mine\nmsWidth = 5mil", four),
            ("a.dru", f"layerSetup = {two}\r\nmsWidth = 5mil\r\n", four),
            ("a.dru", "layerSetup = (1+2*15+16+64)\nmsWidth = 5mil", four),
            ("a.dru", f"layerSetup = {six}\nmsWidth = 5mil", six),
            ("a.edru", xml.format(""), four),
            ("a.edru", xml.format(f'<param name="layerSetup" value="{two}"/>'), four),
        ]
        for name, text, setup in cases:
            with self.subTest(text):
                self.open("amp.brd", BOARD.replace(two, four))
                answer = self.apply(name, text)
                self.assertTrue(answer["success"], answer)
                self.assertEqual(self.rules("msWidth", "mdWireWire", "layerSetup"), ["5mil", "0.2mm", setup])
                self.assertEqual("notes" in answer["data"], "layerSetup" in text)

    def test_misspelt_rules_are_refused_and_those_of_other_versions_told(self):
        cases = [
            ("mtCooper = 0.035mm 0.035mm", "mtCooper (is it mtCopper?)"),
            ("msWidth = 5mil\nmdwirewire = 5mil", "mdwirewire (is it mdWireWire?)"),
            ("tracks = 5mil", "no design rule tracks."),
        ]
        for text, named in cases:
            with self.subTest(text):
                answer = self.apply("a.dru", text)
                self.assertEqual((answer["errorCode"], answer["mutated"]), ("unknown_rule", False), answer)
                self.assertIn(named, answer["error"])
                self.assertNotIn("5mil", self.rules("msWidth"))
        answer = self.apply("a.dru", "msWidth = 5mil\ncheckGrid = 0")
        self.assertEqual(answer["data"]["notes"], ["Fusion knows no rule checkGrid."])

    def test_rules_that_fusion_did_not_take_are_a_failure(self):
        self.assertEqual(self.apply("a.edru", "<designrules>")["errorCode"], "dru_not_rules")
        self.interfere(lambda line: "Electron.run SHOW;" if " DRC " in line else line)
        answer = self.apply("a.dru", "msWidth = 5mil\nmdWireWire = 200mic")
        self.assertEqual((answer["errorCode"], answer["mutated"]), ("readback_mismatch", False))
        self.assertTrue(answer["error"].endswith(": msWidth."), answer)


class Board3d(BoardTest):
    def test_an_open_one_is_shown_without_its_command(self):
        self.assertNotIn("_hint", self.run_command("show_3d_board"))
        self.ask("show_2d_board")
        self.interfere(lambda line: line.replace("Switch3DPcbDocCmd", "NoSuchCmd"))
        self.assertIn("update it", self.run_command("show_3d_board")["_hint"])
        self.assertEqual(self.app.activeProduct.productType, "DesignProductType")


if __name__ == "__main__":
    unittest.main()
