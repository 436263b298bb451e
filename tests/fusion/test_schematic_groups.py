"""Edits of buses and labels, and moves of regions, in a simulated Fusion."""

import unittest

from test_schematic_wiring import WiringTest


class Buses(WiringTest):
    def test_members(self):
        """They are listed where a net is none of them."""
        cases = [
            ("D[0..3],CLK", "D0, D1, D2, D3, CLK"),
            ("{A[3..1] RD}", "A3, A2, A1, RD"),
            ("ATBUS:A[0..1]X,!RESET", "A0X, A1X, !RESET"),
            ("A[0..999999999]", "A[0..999999999]"),
        ]
        for name, members in cases:
            with self.subTest(name):
                self.type(f"NAME '{name}' (50mm 20.32mm);")
                reply = self.run_verb("sch_bus_entry", entries=[{"at": [43.18, 22.86], "member": "none"}])
                self.assertEqual(reply["error"], f"none is not a member of bus {name} ({members})")

    def test_a_slanted_bus_is_drawn_as_asked(self):
        answer = self.verb("sch_bus", points=[[120, 20], [120, 80], [130, 100]], label="a[0..3]")
        self.assertEqual(answer["ids"], ["bus:120,20,120,80", "bus:120,80,130,100"])
        self.assertTrue(set(answer["ids"]) <= set(self.items("buses")))
        onto_it = self.run_verb("sch_bus", points=[[120, 50], [140, 50]], label="B[0..3]")
        self.assertEqual((onto_it["errorCode"], self.desk.asked), ("readback_mismatch", []))

    def test_an_entry_leads_a_member_off_the_bus(self):
        entry = {"at": [43.18, 22.86], "member": "D2"}
        added = self.verb("sch_bus_entry", entries=[entry])["added"]
        self.assertEqual(added[0]["onBus"], "bus:10.16,20.32,101.6,20.32")
        self.assertEqual(len(self.items("busEntries")), 2)
        cases = [
            ("entry_off_bus", {"sizeMm": 3}),
            ("not_a_member", {"member": "D4"}),
            ("not_a_member", {"member": 1}),
            ("bad_args", {"member": None, "at": [50.8, 22.86]}),
            ("bad_args", {"direction": "up"}),
        ]
        for code, change in cases:
            with self.subTest(change):
                self.assertEqual(self.refusal("sch_bus_entry", entries=[{**entry, **change}]), code)
        beside = self.run_verb("sch_bus_entry", entries=[{**entry, "at": [50.8, 22.5]}])["error"]
        self.assertIn("passes 0.36 mm beside it. An entry at [50.8, 22.86] ends on the bus", beside)

    def test_pins_are_fanned_onto_a_bus(self):
        answer = self.verb("sch_connect_to_bus", pins=["R1.1", "U1.IN"], start=1, entry="left")
        self.assertEqual([row["member"] for row in answer["connected"]], ["D1", "D2"])
        self.assertEqual((self.net("R1.1"), self.net("U1.IN")), ("D1", "D2"))
        self.assertTrue({row["entryId"] for row in answer["connected"]} <= set(self.items("busEntries")))
        self.type("MOVE 'R1' (104.14mm 50.8mm);")  # its left pin stands near the end of the bus
        self.assertEqual(self.refusal("sch_connect_to_bus", pins=["R2.2"], members=["D3", "D1"]), "bad_args")
        self.type("MOVE 'R2' (160.02mm 50.8mm);")
        self.assertEqual(self.refusal("sch_connect_to_bus", pins=["R2.2"]), "entry_off_bus")
        self.assertEqual(self.refusal("sch_connect_to_bus", pins=["R2.1"]), "pin_on_other_net")

    def test_a_member_gets_its_label_where_another_wire_crosses_its_own(self):
        """The middle of the wire from R1.1 to the bus is at (15.24, 36.83)."""
        self.type("NET 'X' (10mm 36.83mm) (20mm 36.83mm);")
        self.verb("sch_connect_to_bus", pins=["R1.1"], members=["D1"])
        labels = self.verb("sch_items", kinds=["labels"])["labels"]
        self.assertEqual([label["text"] for label in labels], ["OUT", "D1"])


class Labels(WiringTest):
    def labels(self):
        """{net: the points of its labels}"""
        found = {}
        for label in self.verb("sch_items", kinds=["labels"])["labels"]:
            found.setdefault(label["text"], []).append(label["at"])
        return found

    def test_moving_turning_and_renaming(self):
        answer = self.verb("sch_edit_label", edits=[{"net": "out", "by": [0, 2.54], "rotation": 450}])
        self.assertEqual((answer["edited"][0]["to"], answer["edited"][0]["rotation"]), ([78.74, 78.74], 90.0))
        answer = self.verb("sch_edit_label", edits=[{"id": "label:78.74,78.74", "rename": "MID"}])
        self.assertEqual(answer["netsJoined"], ["MID"])
        self.assertEqual((self.net("U1.OUT"), self.net("R1.2"), self.desk.asked), ("MID", "MID", []))
        self.assertEqual(self.refusal("sch_edit_label", edits=[{"net": "MID", "rotation": 90}]), "nothing_to_do")

    def test_what_is_named_is_what_moves(self):
        self.type("LABEL (73.66mm 76.2mm) (73.66mm 76.2mm);")
        ends, middle = [78.74, 76.2], [73.66, 76.2]
        refused = self.run_verb("sch_edit_label", edits=[{"net": "OUT", "moveTo": [75, 80]}])
        self.assertEqual([one["at"] for one in refused["failed"][0]["candidates"]], [ends, middle])
        other = {"net": "MID", "at": ends, "by": [1, 1]}
        self.assertEqual(self.refusal("sch_edit_label", edits=[other]), "label_not_found")
        self.verb("sch_edit_label", edits=[{"net": "OUT", "at": middle, "moveTo": [75, 80]}])
        self.assertEqual(self.labels()["OUT"], [ends, [75, 80]])

    def test_a_net_is_renamed_on_all_its_sheets_with_or_without_labels(self):
        self.type("NET 'SIG' (15.24mm 50.8mm) (15.24mm 60mm); LABEL (15.24mm 55mm) (15.24mm 55mm);")
        self.type("LABEL (15.24mm 55mm) (15.24mm 58mm);")
        self.type("EDIT .s2; NET 'SIG' (50.8mm 55.88mm) (50.8mm 63.5mm); EDIT .s1;")
        rename = {"edits": [{"net": "SIG", "rename": "AUDIO"}, {"at": [15.24, 58], "by": [2.54, 0]}]}
        self.tamper = lambda line: line.replace("NAME 'SIG' 'AUDIO'", "NAME 'AUDIO' (15.24mm 55mm)")  # on one sheet
        self.assertIn("Pins of SIG would no longer be on one net", self.run_verb("sch_edit_label", **rename)["error"])
        self.tamper = lambda line: line.replace("NAME 'SIG'", "NAME 'OUT'")
        self.assertIn("every command was undone", self.run_verb("sch_edit_label", **rename)["error"])
        self.tamper = lambda line: line
        self.assertNotIn("netsJoined", self.verb("sch_edit_label", **rename))
        self.assertEqual(self.labels()["AUDIO"], [[15.24, 55], [17.78, 58]])
        for net, new in (("MID", "R3"), ("R3", "HALF")):  # a part is called so, too
            edited = self.verb("sch_edit_label", edits=[{"net": net, "rename": new}])["edited"]
            self.assertEqual([(row["net"], row["id"], row["rename"]) for row in edited], [(net, None, new)])
        pins = self.verb("sch_pins", references=["R3"], sheet=2)["pins"]
        self.assertEqual((self.net("R1.1"), self.net("R1.2"), pins[1]["net"]), ("AUDIO", "HALF", "AUDIO"))

    def test_a_regulators_output_shows_no_nets_name(self):
        """Its pin is a supply, as that of a ground symbol is."""
        self.open("regulator.sch", self.source.replace('direction="out"', 'direction="sup"'))
        self.verb("sch_edit_label", edits=[{"net": "OUT", "rename": "3V3"}])
        self.verb("sch_connect", connections=[{"designator": "U1", "pin": "OUT", "net": "3V3"}])
        self.assertEqual(self.net("U1.OUT"), "3V3")

    def test_nets_exchange_their_names(self):
        """R1.1 is on RX, R2.2 on TX, which sheet 2 has as well, and R3.2 there on CTS."""
        self.type("NET 'RX' (15.24mm 50.8mm) (15.24mm 60mm); NET 'TX' (45.72mm 50.8mm) (45.72mm 60mm);")
        self.type("NET 'RX_1' (10mm 90mm) (20mm 90mm); EDIT .s2; NET 'TX' (10mm 90mm) (20mm 90mm);")
        self.type("NET 'CTS' (50.8mm 55.88mm) (50.8mm 63.5mm); EDIT .s1;")
        start = self.revision()
        cases = [
            ({"RX": "TX", "TX": "RX"}, ("TX", "RX", "CTS")),
            ({"RX": "tx", "tx": "rx"}, ("TX", "RX", "CTS")),
            ({"RX": "CTS", "CTS": "RX"}, ("CTS", "TX", "RX")),
            ({"RX": "TX", "TX": "CTS", "CTS": "RX"}, ("TX", "CTS", "RX")),
            ({"RX": "TX", "TX": "RTS"}, ("TX", "RTS", "CTS")),
        ]
        for names, nets in cases:
            with self.subTest(names):
                answer = self.verb("sch_edit_label", edits=[{"net": net, "rename": new} for net, new in names.items()])
                self.assertNotIn("netsJoined", answer)
                r3 = self.verb("sch_pins", references=["R3"])["pins"][1]["net"]
                self.assertEqual((self.net("R1.1").upper(), self.net("R2.2").upper(), r3), nets)
                while self.revision() != start:
                    self.type("UNDO;")
        self.tamper = lambda line: line.replace("NAME 'RX_2'", "NAME 'TX'")
        exchange = [{"net": "RX", "rename": "TX"}, {"net": "TX", "rename": "RX"}]
        self.assertIn("every command was undone", self.run_verb("sch_edit_label", edits=exchange)["error"])

    def test_names_that_can_not_be_given(self):
        start = self.revision()
        cases = [
            ("named_by_symbols", [{"net": "GND", "rename": "AGND"}]),  # GND1 would go on saying GND
            ("named_by_symbols", [{"net": "GND", "rename": "MID"}, {"net": "MID", "rename": "GND"}]),  # not one net
            ("label_not_found", [{"net": "NONE", "rename": "X"}]),
        ]
        for code, edits in cases:
            with self.subTest(edits):
                self.assertEqual((self.refusal("sch_edit_label", edits=edits), self.revision()), (code, start))


class Regions(WiringTest):
    def parts(self):
        rows = self.verb("schematic_data", sheet=1)["components"]
        return {row["designator"]: (row["xMm"], row["yMm"]) for row in rows}

    def test_a_box_moves_with_all_it_holds(self):
        """The label of OUT has a cross-reference, which a group leaves behind."""
        before = self.parts()
        answer = self.verb("sch_move_region", box=[50.8, 58.42, 101.6, 101.6], by=[2.54, 5.08])
        self.assertEqual(answer["moved"]["parts"], ["GND1", "U1"])
        after = self.parts()
        self.assertEqual((after["GND1"], after["R1"]), ((91.44, 66.04), before["R1"]))
        self.assertEqual(self.items("labels"), ["label:81.28,81.28"])
        self.assertEqual(self.net("U1.GND@1"), "GND")

    def test_labels_in_a_column_keep_their_nets(self):
        """Each comes to where the next one was."""
        for net, y in (("A", 91.44), ("B", 93.98), ("C", 96.52)):
            self.type(f"NET '{net}' (15.24mm {y}mm) (20.32mm {y}mm); LABEL XREF (20.32mm {y}mm) (20.32mm {y}mm);")
        self.verb("sch_move_region", box=[12.7, 88.9, 22.86, 99.06], by=[0, 2.54])
        labels = {one["text"]: one["at"][1] for one in self.verb("sch_items", kinds=["labels"])["labels"]}
        self.assertEqual(labels, {"OUT": 76.2, "A": 93.98, "B": 96.52, "C": 99.06})

    def test_a_declined_move_is_not_made_piece_by_piece(self):
        """The end of OUT, where its label stands, would come onto the wire of X."""
        self.type("NET 'X' (78.74mm 81.28mm) (78.74mm 91.44mm);")
        before = self.revision()
        code = self.refusal("sch_move_region", box=[50.8, 71.12, 81.28, 78.74], by=[0, 7.62])
        self.assertEqual((code, self.revision()), ("would_join_nets", before))

    def test_a_box_off_the_grid_must_take_the_same_parts(self):
        box = [10.16, 40.64, 40.6, 60.96]  # R2 stands at 40.64
        reply = self.run_verb("sch_move_region", box=box, by=[0, 2.54])
        self.assertEqual(reply["errorCode"], "box_edge_off_grid")
        self.assertIn("which takes R2 and leaves no part out", reply["error"])
        self.assertEqual(self.typed, [])

    def test_nets_are_never_joined_by_a_move(self):
        self.type("NET 'X' (30.48mm 91.44mm) (40.64mm 91.44mm);")
        before = self.revision()
        cases = [
            ("would_join_nets", {"box": [0, 45.72, 50.8, 55.88], "by": [5.08, 40.64]}),  # R1.2 comes to the wire of X
            ("nothing_to_do", {"box": [0, 2.54, 5.08, 5.08], "by": [1, 1]}),
            ("bad_args", {"box": [0, 0, 1, 1], "by": [1, 1]}),
            ("bad_args", {"box": [0, 45.72, 50.8, 55.88], "by": [0, 0]}),
            ("unsupported", {"box": [0, 45.72, 50.8, 55.88], "by": [1, 1], "labels": False}),
        ]
        for code, args in cases:
            with self.subTest(args):
                self.assertEqual(self.refusal("sch_move_region", **args), code)
                self.assertEqual(self.revision(), before)
        self.assertEqual(self.desk.asked, [])


if __name__ == "__main__":
    unittest.main()
