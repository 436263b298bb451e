"""How the schematic's edits keep their promise: all of an edit or nothing, and never the user's own work."""

import unittest

from schematic_support import SCHEMATIC, SchematicTest
from support import LIBRARY_FILE

TEXTS = [{"text": name, "at": [10, 10 * number]} for number, name in enumerate("abc", 1)]


class EditTest(SchematicTest):
    def setUp(self):
        super().setUp()
        self.type("VALUE 'R1' '47k';")  # the user's own edit, which no UNDO may take
        self.start = self.revision()
        self.typed.clear()

    def count(self, line):
        return self.typed.count(line)

    def failure(self, action, /, **args):
        """The code and the text of a refusal."""
        reply = self.run_verb(action, **args)
        return reply.get("errorCode"), reply.get("error", "")


class OneEdit(EditTest):
    def test_a_dry_run_types_nothing(self):
        plan = self.verb("sch_text", texts=TEXTS, dryRun=True)
        self.assertEqual((plan["mutated"], len(plan["commands"]), self.typed), (False, 3, []))
        self.assertIn("TEXT 'a' R0 (10.0000mm 10.0000mm);", plan["commands"][0])

    def test_a_schematic_of_somebody_else_is_only_edited_by_its_name(self):
        """Who has clicked on his tab since the caller's last edit."""
        text = {"text": "a", "at": [10, 10]}
        cases = [
            ("sch_text", text, True),
            ("doc_params", {"set": {"REV": "B"}}, True),
            ("sch_batch", {"ops": [{"op": "sch_text", **text}]}, True),
            ("sch_fix_connectivity", {"dryRun": False}, True),
            ("sch_fix_connectivity", {}, False),
            ("sch_text", {**text, "dryRun": True}, False),
            ("doc_params", {}, False),
        ]
        self.open_by_hand("his.sch", self.source)
        for action, args, is_edit in cases:
            with self.subTest(action, **args):
                answer = self.run_verb(action, expectDocument=None, **args)
                self.assertEqual(answer.get("errorCode"), "document_not_named" if is_edit else None)
        self.assertEqual(self.typed, [])
        self.assertEqual(self.verb("sch_text", **text, expectDocument="his")["documentName"], "his")
        self.verb("sch_text", **text, expectDocument="amp")

    def test_sheet_and_tab_are_left_as_they_were(self):
        self.ask("show_2d_board", make=True)
        self.verb("sch_text", sheet="Power", text="hot", at=[1, 1])
        self.assertEqual(self.app.activeDocument.products.item(0).productType, "BoardProductType")
        self.assertEqual(self.verb("sch_items", sheet=2, kinds=["texts"])["texts"][0]["text"], "hot")
        self.ask("show_schematic")
        self.type("TEXT here (2mm 2mm);")
        self.assertEqual(self.verb("sch_items", kinds=["texts"])["texts"][-1]["text"], "here")

    def test_without_a_sheet_the_one_with_the_named_parts_is_meant(self):
        cases = [
            ("sch_pins", {"references": ["R3"]}, 2),
            ("sch_edit", {"edits": [{"designator": "R3", "action": "comment", "text": "1k"}]}, 2),
            ("sch_connect_pins", {"pairs": [{"from": "R3.2", "to": "R3.1"}], "dryRun": True}, 2),
            ("sch_connect", {"connections": [{"designator": "R3", "pin": "2", "net": "OUT"}]}, 2),
            ("sch_pins", {"references": ["R1"]}, 1),
            ("sch_text", {"text": "R3", "at": [1, 1]}, 1),
        ]
        for action, args, sheet in cases:
            with self.subTest(action):
                self.assertEqual(self.verb(action, **args)["sheet"], sheet)
        for rename, sheet in [({"net": "VIN", "rename": "VBUS"}, 2), ({"net": "MID", "rename": "HALF"}, 1)]:
            self.assertEqual(self.verb("sch_edit_label", edits=[rename])["sheet"], sheet)
        both = [{"designator": name, "action": "rotate", "degrees": 90} for name in ("R1", "R3")]
        self.assertIn("R3 is on sheet 2", self.verb("sch_edit", edits=both, sheet=1)["failed"][0]["error"])

    def test_what_fusion_declines_is_not_undone(self):
        self.tamper = lambda line: None if "TEXT" in line else line
        code, error = self.failure("sch_text", texts=TEXTS)
        self.assertEqual(code, "readback_mismatch")
        self.assertTrue(error.endswith("Fusion made no change, so nothing was undone"), error)
        self.assertEqual((self.count("UNDO;"), self.revision()), (0, self.start))

    def test_every_command_of_a_wrong_edit_is_undone(self):
        """Each row: what happens to the second of three commands."""
        def refuse(line):
            raise RuntimeError("no such layer")

        cases = [
            ("another text", lambda line: line.replace("'b'", "'B'")),
            ("nothing", lambda line: None),
            ("an error", refuse),
            ("two changes", lambda line: line + line.replace("'b'", "'B'")),
        ]
        for name, change in cases:
            with self.subTest(name):
                self.tamper = lambda line: change(line) if "'b'" in line else line
                code, error = self.failure("sch_text", texts=TEXTS)
                self.assertEqual((code, error.split("; ")[-1]), ("readback_mismatch", "every command was undone"))
                self.assertEqual(self.revision(), self.start)

    def test_no_undo_reaches_past_the_edit(self):
        """Only one of three commands makes a step. What the user did before need not show in the schematic."""
        self.tamper = lambda line: None if "'b'" in line or "'c'" in line else line
        self.assertIn("every command was undone", self.failure("sch_text", texts=TEXTS)[1])
        self.assertEqual((self.count("UNDO;"), self.count("REDO;"), self.revision()), (1, 0, self.start))

    def test_a_refusal_after_the_first_pass_undoes_it(self):
        """No command can give the part its old value back."""
        self.open("odd.sch", SCHEMATIC.replace('value="10k"', 'value="10k&#10;1%"'))
        self.tamper = lambda line: line + "VALUE 'R1' '1k';" if "REPLACE" in line else line
        start = self.revision()
        error = self.failure("sch_swap_part", designator="R1", library="parts", symbol="R", keepComment=True)[1]
        self.assertRegex(error, "line break.*every command was undone")
        self.assertEqual(self.revision(), start)

    def test_global_attributes_are_undone_too(self):
        """They are no part of the revision."""
        self.tamper = lambda line: line + "ATTRIBUTE * 'REV' 'Z';" if "TEXT" in line else line
        self.failure("sch_text", text="a", at=[1, 1], angle=45)
        self.assertEqual(self.verb("sch_page")["titleBlock"]["rev"], "Z")  # the text itself was right
        self.tamper = lambda line: "ATTRIBUTE * 'REV' 'Y';" if "TEXT" in line else line
        self.assertIn("every command was undone", self.failure("sch_text", text="b", at=[1, 1])[1])
        self.assertEqual(self.verb("sch_page")["titleBlock"]["rev"], "Z")

    def test_an_edit_that_stays_is_reported(self):
        self.tamper = lambda line: line.replace("'b'", "'B'") if "TEXT" in line else None if line == "UNDO;" else line
        code, error = self.failure("sch_text", texts=TEXTS)
        self.assertEqual(code, "readback_mismatch")
        self.assertIn("the edit is left in place. What stays is changed on sheet 1: texts. Check it in Fusion", error)

    def test_a_schematic_that_changed_meanwhile_is_left_alone(self):
        self.type("VALUE 'R1' '1k';")
        self.assertEqual(self.refusal("sch_text", text="a", at=[1, 1], expectedRevision=self.start), "stale_schematic")

    def test_what_can_be_done_of_a_list_is_done(self):
        """Each row: an edit of two, and what its answer says of the one that can't be done. A batch needs both."""
        wire, stub = "wire:25.4,50.8,35.56,50.8", {"designator": "R1", "pin": 1, "net": "X"}
        other = {"designator": "R9", "action": "comment", "text": "1k"}
        no_part, joins = "No part R9 on this sheet", "already on net {}: wiring it to D1 would join the two"
        cases = [
            ("sch_connect", {"connections": [{**stub, "designator": "R9"}, stub]}, no_part),
            ("sch_connect", {"connections": [stub, {**stub, "pin": 2}]}, "R1.2 is already on MID"),
            ("sch_connect", {"connections": [stub, {**stub, "net": "Y"}]}, "R1.1 can't be on both X and Y"),
            ("sch_connect", {"connections": [{**stub, "kind": "noErc"}, stub]}, "Fusion has no No-ERC marker"),
            ("sch_connect_pins", {"pairs": [{"from": ref, "to": "U1.3"} for ref in ("R9.1", "R1.1")]}, no_part),
            ("sch_connect_to_bus", {"pins": ["R1.1", "R2.1"]}, joins.format("MID")),
            ("sch_connect_to_bus", {"pins": ["R1.1", "R1.1"]}, joins.format("D0")),
            ("sch_edit_label", {"edits": [{"at": [1, 1], "by": [1, 1]}, {"net": "OUT", "by": [1, 1]}]}, "no label"),
            ("sch_edit", {"edits": [other, {**other, "designator": "R1"}]}, "no part R9 on this sheet"),
            ("sch_delete_wire", {"ids": [wire, "wire:1,1,2,2"]}, "wire:1,1,2,2"),
            ("sheet_params", {"designators": ["R9", "R1"], "params": {"MPN": "A"}}, "R9"),
        ]
        for action, args, missing in cases:
            with self.subTest(action, missing=missing):
                ops = [{"op": "sch_text", "text": "a", "at": [1, 1]}, {"op": action, **args}]
                reply = self.run_verb("sch_batch", ops=ops)
                self.assertEqual((reply["errorCode"], self.revision()), ("batch_failed", self.start))
                self.assertIn(missing, reply["opError"]["error"])
                plan, answer = self.verb(action, **args, dryRun=True), self.verb(action, **args)
                left = answer["notFound"] if "notFound" in answer else [row["error"] for row in answer["failed"]]
                self.assertEqual((len(left), left[0][:len(missing)], answer["mutated"]), (1, missing, True))
                self.assertEqual(plan.get("failed", plan.get("notFound")), answer.get("failed", answer.get("notFound")))
                while self.revision() != self.start:
                    self.type("UNDO;")

    def test_a_list_of_which_nothing_can_be_done_has_failed(self):
        reply = self.run_verb("sch_connect_pins", pairs=[{"from": "R1.1", "to": "R3.2"}, {"from": "R1", "to": "R2.2"}])
        self.assertEqual((reply["errorCode"], self.typed), ("nothing_to_do", []))
        self.assertEqual([row["code"] for row in reply["failed"]], ["on_two_sheets", "bad_args"])
        self.assertRegex(reply["error"], "^No pair could be routed: R1.1 and R3.2 are .*; A pin is Ref.Pin, .*$")

    def test_a_misspelt_member_is_refused(self):
        stub = {"designator": "R1", "pin": 1, "net": "X"}
        cases = [
            ("sch_connect", {"connections": [{**stub, "stub": 100}]}),
            ("sch_connect_pins", {"pairs": [{"from": "R1.1", "to": "U1.3", "vias": [[1, 1]]}]}),
            ("sch_edit_label", {"edits": [{"net": "OUT", "by": [1, 1], "renameTo": "X"}]}),
            ("sch_edit", {"edits": [{"designator": "R1", "action": "moveBy", "dX": 100}]}),
            ("sch_text", {"texts": [{"text": "a", "at": [1, 1], "size": 3}]}),
            ("sch_bus_entry", {"entries": [{"at": [43.18, 22.86], "member": "D2", "size": 2.54}]}),
        ]
        for action, args in cases:
            with self.subTest(action):
                self.assertEqual((self.refusal(action, **args), self.typed), ("bad_args", []))

    def test_a_file_is_not_edited_nor_the_open_design_in_its_place(self):
        file, library = str(self.home / "amp.sch"), self.home / "more.lbr"
        library.write_text(LIBRARY_FILE, "utf-8")
        text = {"op": "sch_text", "text": "a", "at": [1, 1]}
        cases = [
            ("sch_text", {**text, "filePath": file}),
            ("sch_place_part", {"library": str(library), "symbol": "R", "filePath": file}),
            ("doc_params", {"set": {"REV": "B"}, "filePath": file}),
            ("sch_batch", {"ops": [text], "filePath": file}),
            ("sch_batch", {"ops": [text, {**text, "filePath": file}]}),
        ]
        for action, args in cases:
            with self.subTest(action):
                self.assertEqual((self.refusal(action, **args), self.typed), ("unsupported", []))
        self.assertEqual(self.verb("doc_params", filePath=file)["source"], "file")


class Batch(EditTest):
    def texts(self):
        return [text["text"] for text in self.verb("sch_items", kinds=["texts"])["texts"]]

    def test_every_op_sees_what_the_ones_before_it_did(self):
        ops = [
            {"op": "fusion_sch_junction", "points": [[30, 50.8]], "force": True},
            {"op": "sch_delete_wire", "from": [30, 50.8], "to": [35.56, 50.8]},
        ]
        plan = self.verb("sch_batch", ops=ops, dryRun=True)
        self.assertEqual([row["output"]["success"] for row in plan["results"]], [True, False])
        self.assertEqual(self.revision(), self.start)
        done = self.verb("sch_batch", ops=ops)
        self.assertEqual(done["results"][1]["output"]["deleted"], ["wire:30,50.8,35.56,50.8"])

    def test_a_failed_op_undoes_those_before_it(self):
        ops = [{"op": "sch_text", "texts": TEXTS}, {"op": "sch_text", "text": "d", "at": [5, 5]}]
        for last in [{"op": "sch_delete_wire", "ids": ["wire:0"]}, {"op": "sch_text", "text": "e", "at": "nowhere"}]:
            reply = self.run_verb("sch_batch", ops=[*ops, last])
            self.assertEqual((reply["errorCode"], reply["failedOp"], reply["mutated"]), ("batch_failed", 2, False))
            self.assertEqual((reply["undoneSteps"], len(reply["results"])), (4, 2))
            self.assertEqual((self.revision(), reply["revision"]), (self.start, self.start))

    def test_deleted_parts_come_back_to_their_place_on_the_board(self):
        self.ask("show_2d_board", make=True)
        self.type("MOVE 'R1' (30mm 20mm); ROTATE =R90 'R1'; MOVE 'R2' (40mm 25mm); MIRROR 'R2'; ROTATE =MR45 'R2';")
        self.ask("show_schematic")
        places = [row["board"] for row in self.verb("cross_probe")["matches"]]
        delete = [{"designator": name, "action": "delete"} for name in ("R1", "R2")]
        ops = [{"op": "sch_edit", "edits": delete}, {"op": "sch_text", "text": "a", "at": "nowhere"}]
        reply = self.run_verb("sch_batch", ops=ops)
        self.assertIn("Nothing is changed: the ops before it were undone", reply["error"])
        self.assertEqual([row["board"] for row in self.verb("cross_probe")["matches"]], places)
        self.tamper = lambda line: None if "DELETE 'R2'" in line else line
        self.assertRegex(self.failure("sch_edit", edits=delete)[1], "every command was undone$")
        self.assertEqual([row["board"] for row in self.verb("cross_probe")["matches"]], places)
        self.tamper = lambda line: None if "MOVE 'R2'" in line else line
        reply = self.run_verb("sch_batch", ops=ops)
        self.assertEqual((reply["errorCode"], reply["mutated"], self.revision()), ("batch_failed", True, self.start))
        self.assertRegex(reply["error"], "were undone, but on the board, these parts aren't where they were: R2$")

    def test_a_long_batch_is_undone_with_few_readings(self):
        texts = [{"text": "a", "at": [x, 1]} for x in range(100)]
        self.copies = 0
        reply = self.run_verb("sch_batch", ops=[{"op": "sch_text", "texts": texts}, {"op": "sch_text"}])
        self.assertLess(self.copies, 20)
        self.assertEqual((reply["errorCode"], reply["undoneSteps"], self.revision()), ("batch_failed", 100, self.start))

    def test_commands_that_made_no_step_cost_the_user_none(self):
        """Each row: how many of 30 commands make a step. The user's last edit doesn't show in the schematic."""
        self.type("VALUE 'R1' '47k';")
        stay = {"designator": "R1", "action": "moveBy"}
        self.tamper = lambda line: None if "MOVE 'R1'" in line else line
        for steps in (1, 19, 20):
            with self.subTest(steps):
                moves = [stay] * (30 - steps) + [{"designator": "GND1", "action": "moveBy", "dx": 100}] * steps
                reply = self.run_verb("sch_batch", ops=[{"op": "sch_edit", "edits": moves}, {"op": "sch_text"}])
                self.assertEqual((reply["errorCode"], self.revision()), ("batch_failed", self.start))
                self.type("UNDO;")
                self.assertEqual(self.revision(), self.start)
                self.type("REDO;")

    def test_what_can_not_be_undone_is_named(self):
        def refuse(line):
            if line == "UNDO;":
                raise RuntimeError("3 : UNDO is not available")
            return line

        add = {"op": "sch_place_part", "library": "parts", "symbol": "R", "designator": "R7", "y": 4000}
        ops = [add, {"op": "sch_text", "text": "a", "at": [5, 5]}, {"op": "sch_delete_wire", "ids": ["wire:0"]}]
        for tamper, why in [
            (lambda line: None if line == "UNDO;" else line, "UNDO did not bring the schematic back"),
            (refuse, "UNDO ended with: 3 : UNDO is not available"),
        ]:
            with self.subTest(why):
                self.tamper = tamper
                reply = self.run_verb("sch_batch", ops=ops)
                self.assertEqual((reply["errorCode"], reply["ranOps"]), ("batch_partial", [0, 1]))
                self.assertIn(f"{why}. What stays is new parts: R7; changed on sheet 1: texts, parts.", reply["error"])
                self.assertEqual(reply["revision"], self.revision())
                self.tamper = lambda line: line
                self.type("UNDO; UNDO;")

    def test_ops_that_changed_nothing_are_not_undone(self):
        ops = [{"op": "doc_params", "set": {"REV": "A"}}, {"op": "sch_delete_wire", "ids": ["wire:0"]}]
        self.assertEqual(self.refusal("sch_batch", ops=ops), "batch_failed")
        self.assertEqual((self.count("UNDO;"), self.revision()), (0, self.start))

    def test_all_ops_edit_one_schematic(self):
        self.open("other.sch", SCHEMATIC)
        ops = [{"op": "sch_text", "text": "a", "at": [1, 1], "expectDocument": "amp"}]
        self.assertEqual((self.refusal("sch_batch", ops=ops), self.typed), ("bad_args", []))
        self.assertEqual(self.verb("sch_batch", ops=ops, expectDocument="amp")["documentName"], "amp")

    def test_nothing_runs_when_one_op_is_unknown(self):
        for ops in ([], "sch_text", [{"op": "sch_text", "text": "a", "at": [1, 1]}, {"op": "sch_items"}], [{}]):
            self.assertEqual(self.refusal("sch_batch", ops=ops), "bad_args")
        self.assertEqual(self.typed, [])


if __name__ == "__main__":
    unittest.main()
