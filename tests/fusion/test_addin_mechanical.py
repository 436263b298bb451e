"""The add-in's mechanical operations, carried out in a simulated Fusion within the test's own process."""

import json
import unittest.mock
import uuid
from pathlib import Path

from commands_support import CommandsTest
from support import SCHEMATIC_FILE

import adsk.fusion
from zurn_bridge import folders
from zurn_bridge.commands import mechanical


def change(action, name, expression=None):
    return {"action": action, "name": name, "expression": expression}


class Mechanical(CommandsTest):
    def setUp(self):
        super().setUp()
        self.done("new_design", name="Case", box={"width": 40, "height": 20, "depth": 5})

    def target(self):
        return self.run_command("mechanical", op="inspect").get("target")

    def read(self, op, **args):
        return self.ask("mechanical", op=op, target=self.target(), **args)

    def dispatch(self, op, **args):
        envelope = {"sessionId": mechanical.session.ID, "operationId": "one", "target": self.target()}
        envelope["_dispatch"] = {"dispatchId": uuid.uuid4().hex}
        return self.run_command("mechanical", op=op, **{**envelope, **args})

    def done(self, op, **args):
        result = self.dispatch(op, **args)["result"]
        self.assertTrue(result["success"], result)
        return result["data"]

    def never_begun(self, op, **args):
        """The code of a refusal that comes before the claim."""
        claims = set(self.journal().glob("dispatch/*"))
        answer = self.dispatch(op, **args)
        self.assertEqual((answer["nativeExecutionStarted"], set(self.journal().glob("dispatch/*"))), (False, claims))
        return answer["result"]["errorCode"]

    def journal(self):
        return Path(folders.journal_folder())

    def expressions(self):
        return {row["name"]: row["expression"] for row in self.read("inspect")["parameters"]}

    def test_the_users_command_is_left_alone(self):
        self.session.active_command = "SketchCreate"
        self.read("inspect")
        self.assertEqual(self.never_begun("component_create", sessionId="earlier"), "session_mismatch")
        self.assertEqual(self.never_begun("component_create", name="Lid"), "user_command_running")
        self.assertEqual(self.session.active_command, "SketchCreate")
        self.session.active_command = "SelectCommand"  # he has finished it
        self.done("component_create", name="Lid")
        self.assertFalse(self.session.changed_under_command)

    def test_a_write_is_for_the_session_and_design_that_its_caller_saw(self):
        seen = self.target()
        self.assertEqual(self.never_begun("new_design", sessionId="earlier"), "session_mismatch")
        self.assertEqual(self.never_begun("transaction_probe", target=None), "invalid_input")
        self.app.activeProduct.allParameters.itemByName("d1").expression = "6 mm"
        self.assertEqual(self.never_begun("transaction_probe", target=seen), "stale_revision")
        seen = self.target()
        self.done("new_design", name="Case", box={"width": 40, "height": 20, "depth": 6})
        self.assertEqual(self.never_begun("transaction_probe", target=seen), "document_mismatch")
        self.app.activeProduct.designType = adsk.fusion.DesignTypes.DirectDesignType
        self.assertEqual(self.never_begun("parameter_set", name="d1", expression="1"), "not_parametric")
        self.open("amp.sch", SCHEMATIC_FILE)
        self.assertEqual(self.never_begun("transaction_probe", target=seen), "no_3d_design")

    def test_a_dispatch_runs_once_and_nothing_is_written_without_one(self):
        once = {"dispatchId": "a" * 32}
        self.done("new_design", name="Lid", _dispatch=once)
        self.assertEqual(self.never_begun("new_design", name="Lid", _dispatch=once), "dispatch_taken")
        astray = {"dispatchId": "../x"}
        self.assertEqual(self.dispatch("new_design", name="Lid", _dispatch=astray)["errorCode"], "bad_args")
        self.assertEqual(self.refused("mechanical", op="new_design", name="Lid")["errorCode"], "dispatch_required")
        self.assertEqual(self.names().count("Lid"), 1)

    def test_a_new_design_that_fails_goes_and_no_other(self):
        before = self.names()
        self.assertFalse(self.dispatch("new_design", name="Case", box={"width": 1})["success"])
        self.assertEqual(self.names(), before)

    def test_parameters_drive_the_body(self):
        self.done("parameter_create", name="wall", expression="0.2 cm", comment="all round")
        changes = [change("create", "spare", "1"), change("set", "d1", "4 * wall"), change("delete", "spare")]
        self.assertEqual([row["valueMm"] for row in self.done("parameter_batch", changes=changes)["parameters"]], [8])
        body = self.read("inspect")["bodies"][0]
        self.assertEqual(self.read("inspect_entity", entity=body["entity"])["volumeMm3"], 6400)
        self.assertTrue(self.done("health", recompute=True)["healthy"])

        self.done("parameter_set", name="wall", expression="3 mm")
        refusal = self.refused("mechanical", op="inspect_entity", target=self.target(), entity=body["entity"])
        self.assertEqual(refusal["errorCode"], "stale_revision")

    def test_a_batch_that_fails_leaves_nothing_whether_or_not_fusion_aborts(self):
        self.done("parameter_batch", changes=[change("create", "wall", "2 mm"), change("create", "old", "1 mm")])
        before = self.expressions()
        good = [change("create", "gap", "1 mm"), change("set", "wall", "2 * gap"), change("delete", "old")]
        for abort in (None, {"kind": "silent"}):
            for last, code in [
                (change("set", "d1", "0 mm"), "feature_broken"),
                (change("set", "d1", "nonsense"), "parameter_refused"),
                (change("set", "nobody", "1"), "parameter_not_found"),
                (change("create", "wall", "1"), "parameter_exists"),
                (change("delete", "gap"), "parameter_in_use"),
            ]:
                with self.subTest(abort=abort, code=code):
                    self.desk.faults["PTransaction.Abort"] = abort
                    result = self.dispatch("parameter_batch", changes=[*good, last])["result"]
                    self.assertEqual((result["errorCode"], result["rolledBack"]), (code, True))
                    self.assertEqual(self.expressions(), before)
                    if abort:
                        self.app.executeTextCommand("PTransaction.Commit")  # it was left open

    def test_a_change_that_stayed_is_not_called_taken_back(self):
        self.desk.faults.update({"PTransaction.Commit": {"kind": "error"}, "PTransaction.Abort": {"kind": "silent"}})
        result = self.dispatch("component_create", name="Screw")["result"]
        self.assertEqual((result["success"], result["rolledBack"]), (False, False))

    def test_health_tells_of_a_broken_feature_which_blocks_no_other_change(self):
        self.app.activeProduct.allParameters.itemByName("d1").expression = "0 mm"
        self.assertEqual([problem["severity"] for problem in self.read("health")["problems"]], ["error"])
        self.done("parameter_create", name="wall", expression="2 mm")

    def test_the_probe_announces_whether_fusion_aborts(self):
        before = self.expressions()
        for abort, verified in ((None, True), ({"kind": "silent"}, False)):
            self.desk.faults["PTransaction.Abort"] = abort
            self.assertEqual(self.done("transaction_probe")["verified"], verified)
            announced = json.loads((self.journal() / "session.json").read_text())
            self.assertEqual(announced["transactions"]["verified"], verified)
            self.assertEqual(self.expressions(), before)

    def test_an_export_replaces_a_file_only_when_told_and_only_with_a_whole_one(self):
        path = self.home / "out/case.stl"
        path.parent.mkdir()
        path.write_text("mine")
        self.assertEqual(self.never_begun("export", format="stl", path=str(path)), "file_exists")
        self.assertEqual(self.never_begun("export", format="skp", path=str(path)), "format_not_available")
        self.assertEqual(self.never_begun("export", format="stl", path="case.stl"), "invalid_input")
        with unittest.mock.patch.object(adsk.fusion.ExportManager, "execute", return_value=True):
            self.assertFalse(self.dispatch("export", format="stl", path=str(path), overwrite=True)["success"])
        self.assertEqual(path.read_text(), "mine")
        self.assertEqual(self.done("export", format="stl", path=str(path), overwrite=True)["bytes"], 84 + 12 * 50)
        self.assertEqual(list(path.parent.iterdir()), [path])

    def test_an_export_is_done_even_if_its_draft_folder_stays(self):
        path = self.home / "case.step"
        with unittest.mock.patch("os.rmdir", side_effect=OSError("in use")):
            self.assertEqual(self.done("export", format="step", path=str(path))["bytes"], path.stat().st_size)

    def test_components_make_a_bill_of_materials(self):
        lid = self.done("component_create", name="Lid", placement={"translation": [0, 0, 5]})
        screw = self.done("component_create", name="Screw", parent=lid["entity"])
        self.done("component_metadata", component=screw["entity"], changes={"partNumber": "M3x8"})
        items = self.read("bom")["items"]
        self.assertEqual([(item["name"], item["quantity"]) for item in items], [("Lid", 1), ("Screw", 1)])
        self.assertEqual(items[1]["partNumber"], "M3x8")
        self.assertEqual(self.read("inspect")["occurrences"][0]["translationMm"], [0, 0, 5])


if __name__ == "__main__":
    unittest.main()
