"""Edits of texts, junctions, wires and connections, in a simulated Fusion.

R1 has its pins at (15.24, 50.8) and (25.4, 50.8), R2 at (35.56, 50.8) and (45.72, 50.8), with MID between them.
"""

import unittest

from schematic_support import SCHEMATIC, SchematicTest


def _overlap(box, symbol):
    """`symbol` has y pointing down. What only touches its edge doesn't count."""
    x1, y1, x2, y2 = symbol
    return box[0] < x2 - 0.1 and x1 + 0.1 < box[2] and box[1] < -y1 - 0.1 and -y2 + 0.1 < box[3]


class WiringTest(SchematicTest):
    def net(self, pin):
        """The net of a pin such as R1.2."""
        ref, name = pin.split(".")
        return next(row["net"] for row in self.verb("sch_pins", refs=ref)["pins"] if row["pin"] == name)

    def items(self, kind):
        return [item["id"] for item in self.verb("sch_items", kinds=[kind])[kind]]


class Texts(WiringTest):
    def test_a_text_can_hold_what_it_wants(self):
        text = "it's 5V; DELETE 'R1' (1 2)"
        self.verb("sch_text", text=text, at=["10", 10], sizeMm="2", angle=450, align="center")
        self.assertEqual(self.verb("sch_items", kinds=["texts"])["texts"][1]["text"], text)
        self.assertEqual(self.verb("schematic_data")["count"], 6)

    def test_what_no_command_can_take_is_refused(self):
        cases = [{"text": text} for text in ("two\nlines", " ", "a\ufffe", "a\uffff")]
        cases += [{"align": "center; DELETE R1"}, {"at": ["1,5", 2]}, {"at": [1e308, 0]}]
        for case in [*cases, {"sizeMm": 1e308}, {"sizeMm": -2}]:
            with self.subTest(case):
                self.assertEqual(self.refusal("sch_text", **{"text": "a", "at": [1, 1], **case}), "bad_args")
        self.assertEqual(self.typed, [])


class Junctions(WiringTest):
    def test_only_where_they_join_one_net(self):
        self.type("NET 'X' (27mm 60mm) (27mm 40mm); NET 'MID' (30mm 50.8mm) (30mm 60mm);")
        answer = self.verb("sch_junction", points=[[30, 50.8], [30, 50.8], [33, 50.8]])
        self.assertEqual((answer["added"], answer["notNeeded"]), ([[30.0, 50.8]], [[33.0, 50.8]]))
        self.assertEqual([row["why"] for row in answer["skipped"]], ["a junction is already there"])
        self.assertEqual(self.net("R1.2"), "MID")
        self.assertEqual(self.verb("sch_junction", remove=["junction:30,50.8"])["removed"], [[30.0, 50.8]])
        self.assertEqual(self.items("junctions"), [])
        self.verb("sch_junction", points=[[30, 50.8]])
        self.assertEqual(self.refusal("sch_junction", remove=7), "bad_args")
        self.assertEqual(self.verb("sch_junction", remove="junction:30,50.8")["removed"], [[30.0, 50.8]])


class Wires(WiringTest):
    def test_what_is_listed_on_a_sheet_is_meant_there(self):
        """The first sheet has a wire, a label and a junction at the same places."""
        line = '<wire x1="25.4" y1="50.8" x2="35.56" y2="50.8" width="0.1524" layer="91"/>'
        label = '<label x="30.48" y="50.8" size="1.778" layer="95"/><junction x="30.48" y="50.8"/>'
        other = f'<net name="FAR" class="0"><segment>{line}{label}</segment></net><net name="VIN" class="0">'
        twins = SCHEMATIC.replace('<net name="VIN" class="0">', other).replace(line, line + label, 1)
        self.open("twins.sch", twins)
        first, second = (self.verb("sch_items", sheet=sheet) for sheet in (1, 2))
        mid, far = first["wires"][0], next(row for row in second["wires"] if row["net"] == "FAR")
        self.assertEqual(mid["id"], far["id"])
        self.assertEqual(self.refusal("sch_delete_wire", ids=[mid, far]), "bad_args")
        self.assertEqual(self.refusal("sch_delete_wire", ids=[{**far, "sheet": 1}]), "not_found")  # of another net
        self.verb("sch_junction", remove=second["junctions"])
        label = next(row for row in second["labels"] if row["net"] == "FAR")
        self.verb("sch_edit_label", edits=[{**label, "moveTo": [33.02, 50.8]}])
        self.verb("sch_delete_wire", ids=[far])
        self.assertEqual(self.verb("sch_items", sheet=1), {**first, "revision": self.revision()})

    def test_a_place_means_the_only_sheet_that_has_something_there(self):
        """R3.1 is on GND at (50.8, 45.72) of sheet 2. Then sheet 1 gets the same wire, bus and label."""
        bus = "BUS 'D[0..3]' (10mm 90mm) (60mm 90mm);"
        self.type(f"EDIT .s2; LABEL (50.8mm 40mm) (50.8mm 40mm); JUNCTION (50.8mm 43.18mm); {bus} EDIT .s1;")
        wire, spot = "wire:50.8,43.18,50.8,45.72", [50.8, 45]
        cases = [
            ("sch_delete_wire", {"at": spot}),
            ("sch_delete_wire", {"ids": wire}),
            ("sch_delete_wire", {"from": [50.8, 43.18], "to": [50.8, 45.72]}),
            ("sch_split_wire", {"at": spot}),
            ("sch_split_wire", {"id": wire}),
            ("sch_junction", {"points": [spot], "force": True}),
            ("sch_junction", {"remove": "junction:50.8,43.18"}),
            ("sch_edit_label", {"edits": [{"at": [50.8, 40], "by": [1, 0]}]}),
            ("sch_bus_entry", {"entries": [{"at": [20, 92.54], "member": "D1"}]}),
            ("sch_trace_point", {"at": spot}),
        ]
        for action, args in cases:
            with self.subTest(action, **args):
                self.assertEqual(self.verb(action, **args, dryRun=True)["sheet"], 2)
        self.type(f"NET 'X' (50.8mm 45.72mm) (50.8mm 38.1mm); LABEL (50.8mm 40mm) (50.8mm 40mm); {bus}")
        self.type("JUNCTION (50.8mm 43.18mm);")
        for action, args in cases:
            with self.subTest(action, **args, twins=True):
                refused = self.run_verb(action, **args)
                self.assertEqual([len(one["has"]) for one in refused["candidates"]], [1, 1])
                for candidate in refused["candidates"]:
                    self.assertEqual(self.verb(action, **args, **candidate, dryRun=True)["sheet"], candidate["sheet"])

    def test_the_last_wire_takes_its_label_along(self):
        answer = self.verb("sch_delete_wire", at=[75, 76.2])
        self.assertEqual(answer["deleted"], ["wire:71.12,76.2,78.74,76.2"])
        self.assertEqual(answer["labelsRemoved"], ["label:78.74,76.2"])
        self.assertEqual(self.refusal("sch_delete_wire", at=[75, 76.2]), "not_found")

    def test_all_pins_that_leave_their_net_are_told(self):
        """R1.2 goes, and takes along what hangs on its wire: R2.1."""
        self.type("NET 'MID' (45.72mm 50.8mm) (45.72mm 60mm) (25.4mm 60mm) (25.4mm 55mm);")  # R2.2 stays on MID
        answer = self.verb("sch_delete_wire", at=[26, 50.8])
        self.assertEqual(answer["disconnected"], [{"pin": "R1.2", "net": "MID"}, {"pin": "R2.1", "net": "MID"}])
        self.verb("sch_connect", connections=answer["disconnected"])
        self.assertEqual((self.net("R1.2"), self.net("R2.1")), ("MID", "MID"))

    def test_a_point_where_nets_cross_names_no_wire(self):
        self.type("NET 'X' (30.48mm 60mm) (30.48mm 40mm);")
        refused = self.run_verb("sch_delete_wire", at=[30.48, 50.8])
        self.assertEqual([one["net"] for one in refused["candidates"]], ["MID", "X"])

    def test_a_junction_that_joins_nothing_goes_too(self):
        self.type("NET 'MID' (30mm 50.8mm) (30mm 60mm); JUNCTION (30mm 50.8mm);")
        answer = self.verb("sch_delete_wire", **{"from": [30, 60], "to": [30, 50.8]})
        self.assertEqual(answer["junctionsRemoved"], ["junction:30,50.8"])

    def test_a_click_never_takes_a_wire_that_crosses(self):
        self.type("NET 'X' (30.48mm 60mm) (30.48mm 40mm);")
        self.verb("sch_delete_wire", ids=["wire:25.4,50.8,35.56,50.8"])
        self.assertIn("wire:30.48,40,30.48,60", self.items("wires"))

    def test_splitting(self):
        self.type("MOVE 'R2' (40.64mm 57.3mm);")  # now the wire is slanted
        wire = next(wire for wire in self.items("wires") if wire.startswith("wire:25.4"))
        answer = self.verb("sch_split_wire", id=wire)
        self.assertTrue(set(answer["ids"]) <= set(self.items("wires")))
        cases = [
            ("unsupported", {"id": wire, "junction": False}),
            ("not_found", {"at": [1, 1]}),
            ("bad_args", {"at": [25.4, 50.8]}),
        ]
        for code, args in cases:
            self.assertEqual(self.refusal("sch_split_wire", **args), code)
        self.type("NET 'X' (80mm 65mm) (60mm 65mm); NET 'Y' (70mm 70mm) (70mm 60mm);")
        self.assertEqual(self.refusal("sch_split_wire", at=[70, 65]), "would_join_nets")


class Connections(WiringTest):
    def test_from_pin_to_pin(self):
        pairs = [{"from": "U1.3", "to": "R1.1"}, {"from": "R2.2", "to": "GND1.gnd"}]
        answer = self.verb("sch_connect_pins", pairs=pairs)
        self.assertEqual(answer["routes"][0]["points"], [[55.88, 76.2], [15.24, 76.2], [15.24, 50.8]])
        self.assertEqual([answer["routes"][0][key] for key in ("from", "fromPin", "fromPad")], ["U1.3", "U1.IN", "3"])
        self.assertEqual(self.net("R1.1"), self.net("U1.IN"))
        self.assertEqual((self.net("R2.2"), answer["routes"][1]["merged"]), ("GND", []))
        self.assertEqual(answer["junctionsAdded"], [[88.9, 63.5]])
        self.assertEqual(self.desk.asked, [])

    def test_two_nets_are_joined_but_for_supplies(self):
        self.verb("sch_connect", connections=[{"designator": "U1", "pin": "V+", "net": "VCC"}])
        route = self.verb("sch_connect_pins", pairs=[{"from": "U1.OUT", "to": "GND1.GND"}])["routes"][0]
        self.assertEqual((route["net"], route["merged"], self.net("U1.OUT")), ("GND", ["OUT"], "GND"))
        short = [{"from": "R1.2", "to": "U1.V+"}, {"from": "U1.IN", "to": "R2.2"}, {"from": "R2.1", "to": "U1.OUT"}]
        answer = self.verb("sch_connect_pins", pairs=short)
        self.assertIn("R2.1 to U1.OUT would make one net of GND and VCC, everywhere", answer["failed"][0]["error"])
        self.assertEqual((answer["wired"], self.net("R2.1"), self.net("U1.OUT")), (2, "VCC", "GND"))

    def test_a_ground_symbol_puts_what_meets_it_on_its_net(self):
        self.type("ADD 'GND@parts' 'GND2' (50.8mm 40.64mm); ADD 'GND@parts' 'GND3' (15.24mm 40.64mm);")
        self.type("NET (15.24mm 50.8mm) (15.24mm 43.5mm);")  # from R1.1 to almost GND3
        answer = self.verb("sch_connect_pins", pairs=[{"from": "R2.2", "to": "GND2.GND"}])
        self.assertEqual((answer["routes"][0]["net"], answer["routes"][0]["merged"]), ("GND", []))
        self.verb("sch_fix_connectivity", dryRun=False)
        self.assertEqual((self.net("R2.2"), self.net("R1.1"), self.net("U1.GND@1")), ("GND", "GND", "GND"))

    def test_a_pin_can_go_back_to_the_ground_symbol_beside_it(self):
        ground = next(row for row in self.verb("sch_pins", refs="U1")["pins"] if row["pin"] == "GND@1")
        self.verb("sch_delete_wire", ids=ground["wires"])
        self.verb("sch_connect", connections=[{"designator": "U1", "pin": "GND", "net": "GND", "stubMil": 200}])
        self.assertEqual((self.net("U1.GND@1"), self.net("GND1.GND")), ("GND", "GND"))

    def test_a_chosen_route_over_a_strangers_pin_is_undone(self):
        self.type("MOVE 'R2' (10.16mm 76.2mm);")  # its right pin is where the corner comes
        before = self.revision()
        answer = self.run_verb("sch_connect_pins", pairs=[{"from": "U1.3", "to": "R1.1", "first": "h"}])
        self.assertEqual(answer["errorCode"], "readback_mismatch")
        self.assertIn("A route also joined pins of other nets (R2.2)", answer["error"])
        self.assertEqual(self.revision(), before)
        meant = {"from": "U1.3", "to": "R1.1", "via": [[15.24, 76.2]]}
        self.assertEqual(self.verb("sch_connect_pins", pairs=[meant])["wired"], 1)

    def test_a_stub_with_a_label(self):
        connections = [
            {"designator": "U1", "pin": "5", "net": "VCC", "kind": "power", "stubMil": 100},
            {"designator": "R2", "pin": 2, "net": "OUT", "kind": "port"},
        ]
        answer = self.verb("sch_connect", connections=connections)
        self.assertEqual([row["endMm"] for row in answer["results"]], [[88.9, 86.36], [50.8, 50.8]])
        self.assertEqual((self.net("U1.V+"), self.net("R2.2"), self.net("R1.2")), ("VCC", "OUT", "MID"))
        labels = self.verb("sch_items", kinds=["labels"])["labels"]
        self.assertIn(("VCC", "local", [88.9, 86.36]), [(one["text"], one["kind"], one["at"]) for one in labels])

    def test_a_label_is_never_that_of_a_wire_which_crosses_the_stub(self):
        for left_over in "", "NET 'VCC' (45.72mm 50.8mm) (53.34mm 50.8mm);":  # as a part leaves that was taken away
            with self.subTest(left_over):
                self.open("amp.sch", self.source)
                self.type(f"NET 'X' (48.26mm 45mm) (48.26mm 55mm);{left_over}")
                self.verb("sch_connect", connections=[{"designator": "R2", "pin": 2, "net": "VCC", "stubMil": 200}])
                labels = self.verb("sch_items", kinds=["labels"])["labels"]
                self.assertEqual([one["text"] for one in labels if one["at"] == [50.8, 50.8]], ["VCC"])

    def test_labels_point_away_from_their_part(self):
        """Each row: a pin, and the turn of its label, whose text begins at the wire's end."""
        self.type("ROTATE =R90 'R2';")
        cases = [("R1", "1", "R180"), ("U1", "IN", "R180"), ("U1", "V+", "R90"), ("R2", "2", "R90"), ("R3", "2", "R90")]
        for ref, pin, turn in cases[:-1]:
            with self.subTest(ref, pin=pin):
                net = f"{ref}_{pin}"
                self.verb("sch_connect", connections=[{"designator": ref, "pin": pin, "net": net}])
                labels = {one["text"]: one["rotation"] for one in self.verb("sch_items", kinds=["labels"])["labels"]}
                self.assertEqual(labels[net.upper()], float(turn[1:]))

    def lies_on(self):
        """What wires and labels lie on: the symbols, and the pins of other nets."""
        pins, items = self.verb("sch_pins")["pins"], self.verb("sch_items")
        boxes = self.verb("schematic_data", drawing=True)["sheetDrawing"][0]["symbols"]  # with y down
        found = set()
        for wire in items["wires"]:
            (x1, x2), (y1, y2) = (sorted(ends) for ends in zip(wire["from"], wire["to"]))
            found |= {
                f"{pin['ref']}.{pin['pin']}"
                for pin in pins
                if pin["net"] != wire["net"] and x1 <= pin["at"][0] <= x2 and y1 <= pin["at"][1] <= y2
            }
            found |= {one["ref"] for one in boxes if _overlap([x1, y1, x2, y2], one["box"])}
        for label in items["labels"]:
            (x, y), run = label["at"], len(label["text"]) * 1.778 * 0.8
            text = {0: [x, y, x + run, y + 1], 180: [x - run, y - 1, x, y], 90: [x - 1, y, x, y + run]}
            text[270] = [x, y - run, x + 1, y]
            found |= {one["ref"] for one in boxes if _overlap(text[label["rotation"]], one["box"])}
        return found

    def test_wires_and_labels_keep_clear_of_symbols_and_strangers(self):
        """R1 and R2 stand in a row, with MID between them; R4 stands where the text of R1.1's label would be."""
        self.type("ADD 'R-0603@parts' 'R4' (2.54mm 50.8mm);")
        start = self.revision()
        cases = [
            ("sch_connect_pins", {"pairs": [{"from": "R1.1", "to": "R2.2"}]}),
            ("sch_connect_pins", {"pairs": [{"from": "U1.IN", "to": "U1.V+"}, {"from": "R4.1", "to": "U1.3"}]}),
            ("sch_connect", {"connections": [{"designator": "R1", "pin": 1, "net": "A_NAME_OF_SOME_LENGTH"}]}),
            ("sch_connect_to_bus", {"pins": ["R1.1", "R2.2", "U1.IN"]}),
        ]
        for action, args in cases:
            with self.subTest(action):
                self.assertNotIn("liesOn", str(self.verb(action, **args)))
                self.assertEqual((self.lies_on(), self.net("R1.2"), self.net("R2.1")), (set(), "MID", "MID"))
                while self.revision() != start:
                    self.type("UNDO;")
        chosen = self.verb("sch_connect_pins", pairs=[{"from": "R4.2", "to": "U1.OUT", "first": "v"}])["routes"][0]
        self.assertEqual(chosen["liesOn"], ["pin U1.IN"])

    def test_wires_run_neither_through_texts_nor_along_symbols(self):
        """R7.2 and R8.1 face each other at y 25.4, with free room round them."""
        self.verb("sch_create")
        for name, x in (("R7", 1000), ("R8", 3000)):
            self.verb("sch_place_part", sheet=3, library="parts", symbol="R", designator=name, x=x, y=1000)
        on_the_way = [
            (None, 2),
            ("TEXT 'Twenty letters of it' R0 (68mm 25mm); CHANGE ALIGN bottom-right (68mm 25mm);", 4),  # to its left
            ("ADD 'LMV321@chips' 'U7' (50.8mm 20.32mm);", 4),  # its upper edge
        ]
        for command, corners in on_the_way:
            with self.subTest(command):
                start = self.revision()
                if command:
                    self.type(f"EDIT .s3; {command} EDIT .s1;")
                pair = {"from": "R7.2", "to": "R8.1"}
                route = self.verb("sch_connect_pins", sheet=3, pairs=[pair], dryRun=True)["routes"][0]
                self.assertEqual(len(route["points"]), corners)
                while self.revision() != start:
                    self.type("UNDO;")

    def test_wires_go_round_modules(self):
        self.type("EDIT .s2; ADD 'R-0603@parts' 'R4' (139.7mm 55.88mm); EDIT .s1;")  # PSU1 stands before it
        pair = {"from": "R3.2", "to": "R4.1"}
        route = self.verb("sch_connect_pins", sheet=2, pairs=[pair], dryRun=True)["routes"][0]
        self.assertEqual(len(route["points"]), 4)
        chosen = self.verb("sch_connect_pins", sheet=2, pairs=[{**pair, "first": "h"}])["routes"][0]
        self.assertEqual(chosen["liesOn"], ["module PSU1"])

    def test_pins_that_no_wire_can_join_get_labels(self):
        """PSU1 stands between them, 200 mm high."""
        self.open("high.sch", self.source.replace('dx="30.48" dy="20.32"', 'dx="30.48" dy="200"'))
        self.type("EDIT .s2; ADD 'R-0603@parts' 'R4' (139.7mm 55.88mm); EDIT .s1;")
        route = self.verb("sch_connect_pins", sheet=2, pairs=[{"from": "R3.2", "to": "R4.1"}])["routes"][0]
        self.assertEqual((route["net"], route["points"], len(route["labels"])), ("R3_2", [], 2))
        nets = {row["name"]: row["net"] for row in self.verb("sch_pins", sheet=2, refs=["R4"])["pins"]}
        self.assertEqual(nets, {"1": "R3_2", "2": None})
        self.type("EDIT .s2; ADD 'R-0603@parts' 'R5' (149.86mm 55.88mm); EDIT .s1;")  # its pin 1 is on R4's pin 2
        route = self.verb("sch_connect_pins", sheet=2, pairs=[{"from": "R4.2", "to": "R5.1"}])["routes"][0]
        self.assertEqual((route["net"], len(route["labels"])), ("R4_2", 1))

    def test_a_stub_that_ends_on_another_pin_is_undone(self):
        self.type("MOVE 'R1' (55.88mm 50.8mm);")  # its left pin is 5.08 mm from the right one of R2
        answer = self.run_verb("sch_connect", connections=[{"designator": "R2", "pin": 2, "net": "X", "stubMil": 200}])
        self.assertRegex(answer["error"], "pins of other nets moved: R1.1, .*; every command was undone")

    def test_new_wiring_that_ends_or_bends_on_other_wiring_is_undone(self):
        """Each row: what the user drew, the edit, and what it would short. No other pin of sheet 1 changes its net."""
        first = {"from": "U1.3", "to": "R1.1", "first": "h"}  # with a corner at (15.24, 76.2)
        second = {"from": "R2.2", "to": "U1.5", "via": [[45.72, 76.2], [45.72, 90]]}
        stub = {"designator": "R2", "pin": 2, "net": "X", "stubMil": 200}  # to (50.8, 50.8)
        cases = [
            ("NET 'GND' (10mm 76.2mm) (15.24mm 76.2mm);", "sch_connect_pins", {"pairs": [first]}, "GND and U1.IN"),
            ("", "sch_connect_pins", {"pairs": [first, second]}, "R2.2 and U1.IN"),
            ("NET 'VIN' (50.8mm 45mm) (50.8mm 55mm);", "sch_connect", {"connections": [stub]}, "VIN and X"),
        ]
        for drawn, action, args, short in cases:
            with self.subTest(short):
                self.type(drawn)
                before = self.revision()
                error = self.run_verb(action, **args).get("error", "")
                self.assertTrue(error.endswith(f"would short {short}; every command was undone"), error)
                self.assertEqual(self.revision(), before)
                if drawn:
                    self.type("UNDO;")

    def test_routes_that_share_a_pin_are_one_net(self):
        pairs = [{"from": "U1.3", "to": "R1.1"}, {"from": "R1.1", "to": "R1.2", "via": [[15.24, 45], [25.4, 45]]}]
        self.verb("sch_connect_pins", pairs=pairs)
        self.assertEqual(self.net("U1.IN"), "MID")

    def test_a_pin_on_a_net_without_a_name_can_be_renamed(self):
        self.type("NET (15.24mm 50.8mm) (15.24mm 60mm);")  # above R1.1
        failed = self.run_verb("sch_connect", connections=[{"designator": "R1", "pin": "1", "net": "IN"}])["failed"][0]
        self.assertIn("or name that net IN (fusion_sch_edit_label, rename)", failed["error"])
        self.verb("sch_edit_label", edits=[{"net": self.net("R1.1"), "rename": "IN"}])
        self.assertEqual(self.net("R1.1"), "IN")


class NearMisses(WiringTest):
    def test_loose_ends_move_onto_what_they_almost_touch(self):
        self.type("NET (15.24mm 50.5mm) (15.24mm 40mm);")  # below R1.1
        plan = self.verb("sch_fix_connectivity")
        self.assertEqual([move["to"] for move in plan["moves"]], [[15.24, 50.8]])
        self.assertIsNone(self.net("R1.1"))
        self.verb("sch_fix_connectivity", dryRun=False)
        self.assertEqual(self.net("R1.1"), "N$1")
        self.assertFalse(self.verb("sch_fix_connectivity", dryRun=False)["mutated"])

    def test_a_short_stub_is_not_folded_onto_its_own_start(self):
        self.type("NET (15.24mm 50.8mm) (15.24mm 50.5mm);")  # from R1.1
        self.assertEqual(self.verb("sch_fix_connectivity")["moves"], [])

    def test_two_named_nets_are_left_to_the_caller(self):
        self.type("NET 'X' (78.74mm 76.5mm) (78.74mm 90mm);")  # above the end of OUT
        self.type("NET 'Y' (60mm 20mm) (60mm 10mm); NET (60.3mm 20mm) (70mm 20mm);")
        answer = self.verb("sch_fix_connectivity", dryRun=False)
        self.assertEqual([row["net"] for row in answer["unresolved"]], ["X"])
        self.assertEqual([move["joins"] for move in answer["moves"]], ["N$1"])

    def test_a_wire_without_a_name_does_not_bridge_two_named_nets(self):
        self.type("NET (78.74mm 75.9mm) (78.74mm 63.5mm) (88.6mm 63.5mm);")  # from almost OUT to almost GND
        answer = self.verb("sch_fix_connectivity", dryRun=False)
        self.assertEqual((len(answer["moves"]), len(answer["unresolved"])), (1, 1))
        self.assertEqual((self.net("U1.OUT"), self.net("GND1.GND")), ("OUT", "GND"))


if __name__ == "__main__":
    unittest.main()
