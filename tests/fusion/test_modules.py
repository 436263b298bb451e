"""The Python modules that the program sends to Fusion, run there as it runs them: bundled, with a line at the end."""

import re
import unittest
from pathlib import Path

from commands_support import BOARD_FILE, ModulesTest
from support import LIBRARY_FILE, SCHEMATIC_FILE

import hub_designs
from bundle import bundle


class PassedOnVerbs(ModulesTest):
    def test_each_has_an_action_of_its_name(self):
        for verbs, module in (
            ("boards/board_verbs.cpp", "board/live_board.py"),
            ("schematic/schematic_verbs.cpp", "schematic/schematic.py"),
        ):
            source = (Path(__file__).parents[2] / "bridge" / verbs).read_text("utf-8")
            tables = re.findall(r"string_view k\w+\[\] = \{(.*?)\};", source, re.DOTALL)
            actions = re.findall(r'"(\w+)"', "".join(tables))
            self.assertGreater(len(actions), 20)
            codes = f"{{action: handle(app, {{}}, action).get('errorCode') for action in {actions!r}}}"
            answers = self.run_module(module, f"result = {codes}")
            unknown = {action for action, code in answers.items() if code == "unknown_action"}
            self.assertLessEqual(unknown, {"render_schematic"})  # the program compares the picture of sch_render


class Checks(ModulesTest):
    def test_whoever_only_checks_a_design_changes_nothing(self):
        project = hub_designs.put(self.home / "cloud", "charger")
        cases = [("", {}, []), ("", {"save": True}, []), ("MOVE 'U1' (3 3);", {"save": True}, ["charger"])]
        for edit, flags, saved in cases:
            with self.subTest(edit, **flags):
                self.ask("open_by_urn", urn=project.id)
                check = "result = handle(app, {'expectDocument': 'charger'}, 'run_drc')"
                self.assertTrue(self.run_module("board/live_board.py", check)["success"])
                if edit:
                    self.ask("show_2d_board")
                    self.ask("electron_run", command=edit)
                    self.assertEqual(self.refused("close_document", name="charger")["errorCode"], "unsaved_changes")
                self.assertEqual(self.ask("close_document", name="charger", **flags)["saved"], saved)
                self.assertEqual(self.names(), ["Untitled"])


class SaveDocument(ModulesTest):
    def save(self, **args):
        return self.run_module("documents/save_document.py", f"result = handle(app, {args!r}, 'save_document')")

    def saved_design(self):
        """A schematic and a board of one name in one folder."""
        self.open("amp.sch", SCHEMATIC_FILE)
        self.open("amp.brd", BOARD_FILE)
        self.ask("save_to_cloud", name="amp", folderPath="Audio")

    def test_every_changed_document_of_the_design_gets_a_version(self):
        self.saved_design()
        self.assertEqual(self.save()["saved"], False)
        schematic, board = [document for document in self.session.documents if document.name == "amp"]
        self.session.mark_modified(schematic)
        answer = self.save(documentName="amp", comment="two parts moved")
        self.assertEqual((answer["success"], answer["saved"], answer["linkedBoard"]), (True, True, "amp"))
        self.assertEqual(answer["design"], "amp")
        self.assertEqual(answer["versions"]["schematic"], {"before": 1, "after": 2})
        self.assertEqual(answer["versions"]["board"], {"before": 1, "after": 1})
        self.assertTrue(answer["files"][0]["path"].endswith("/Audio/amp.fsch"))
        self.assertEqual(self.app.documents.item(1).dataFile.description, "two parts moved")

    def test_a_board_is_not_saved_over_a_newer_version(self):
        self.saved_design()
        board = self.session.active
        board.cloud_file.add_version(BOARD_FILE.encode(), "a colleague's")
        self.session.mark_modified(board)
        for names in ({}, {"documentName": "amp"}):
            refusal = self.save(**names)
            self.assertEqual((refusal["errorCode"], board.modified), ("newer_version", True))
        edited = self.save(documentId=refusal["documentId"], edited="schematic")
        self.assertEqual((edited["errorCode"], board.modified), ("newer_version", True))
        named = self.save(documentId=refusal["documentId"])
        self.ask("save_to_cloud", **{key: named[key] for key in ("documentId", "nextVersionOf")})
        self.session.mark_modified(board)
        self.assertNotIn("warnings", self.save(documentName="amp"))

    def test_a_3d_board_without_a_file_keeps_nothing_from_being_saved(self):
        self.saved_design()
        board = self.session.active
        self.ask("show_3d_board")
        self.session.mark_modified(board)
        self.assertEqual([file["kind"] for file in self.save(documentName="amp")["files"]], ["board"])

    def test_of_two_designs_of_one_name_none_is_saved_by_a_guess(self):
        for name, text, folder in [("amp.brd", BOARD_FILE, "Video"), ("amp.sch", SCHEMATIC_FILE, "Audio")]:
            self.open(name, text)
            self.ask("save_to_cloud", documentId=self.id_in_front(), name="amp", folderPath=folder)
            self.session.mark_modified(self.session.active)
        refusal = self.save(documentName="amp")
        self.assertEqual(refusal["errorCode"], "ambiguous_document")
        self.assertEqual([one["kind"] for one in refusal["candidates"]], ["board", "schematic"])
        saved = self.save(documentName=refusal["candidates"][0]["documentId"])
        self.assertEqual([file["kind"] for file in saved["files"]], ["board"])

    def test_a_verb_saves_the_design_that_it_was_about(self):
        """Also when the user has gone to a document of his own since."""
        self.saved_design()
        self.session.mark_modified(self.session.active)
        verb = {"id": self.id()}
        self.ask("detect_layers", turn=verb)
        self.open_by_hand("his.sch", SCHEMATIC_FILE)
        script = bundle("documents/save_document.py") + "result = handle(app, {}, 'save_document')"
        saved = self.ask("run_modeling_script", script=script, turn=verb)["result"]
        self.assertEqual([file["kind"] for file in saved["files"]], ["board"])

    def test_a_save_without_a_new_version_is_a_failure(self):
        self.saved_design()
        board = self.session.active
        self.session.mark_modified(board)
        self.session.save = lambda document, description: None  # Fusion says yes and does nothing
        answer = self.save()
        self.assertEqual((answer["success"], answer["saved"], answer["errorCode"]), (False, False, "readback_mismatch"))

    def test_refusals(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        self.assertEqual(self.save()["errorCode"], "not_saved_yet")
        self.open_by_hand("his.sch", SCHEMATIC_FILE)
        self.assertEqual(self.save()["errorCode"], "document_not_named")
        self.assertEqual(self.save(expectDocument="other")["errorCode"], "wrong_document")
        self.open("parts.lbr", LIBRARY_FILE)
        self.assertEqual(self.save()["errorCode"], "not_an_electronics_design")


class ElectronicsQuery(ModulesTest):
    def query(self, **args):
        return self.run_module("documents/electronics_query.py", f"result = handle(app, {args!r}, 'electronics_query')")

    def test_placed_parts_of_schematic_and_board(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        answer = self.query(entity="Instance", fields=["name", "value", "x", "package"], limit=1)
        self.assertEqual(answer["items"], [{"name": "R1", "value": "10k", "x": 20.32, "xMm": 20.32, "package": "0603"}])
        self.assertEqual(answer["total"], 2)
        self.assertEqual(self.query(entity="Element")["errorCode"], "no_board")
        self.assertEqual(self.query(entity="Wire")["errorCode"], "bad_args")
        for fields in ["name", 7, ["name", {}]]:
            self.assertEqual(self.query(entity="Instance", fields=fields).get("errorCode"), "bad_args", fields)
        self.open("amp.brd", BOARD_FILE)
        answer = self.query(entity="Element", fields=["name", "y", "yMm", "rotation", "side"])
        self.assertEqual(answer["items"][0], {"name": "R2", "y": 5.5, "yMm": 5.5, "rotation": 90.5, "side": "bottom"})
        self.assertEqual(self.query(entity="Instance")["documentName"], "amp")
        self.assertEqual(self.app.activeProduct.productType, "BoardProductType")

    def test_the_parts_of_a_saved_design_while_its_3d_board_is_in_front(self):
        self.session.open_cloud_file(hub_designs.put(self.home / "cloud", "charger"))
        self.app.executeTextCommand("Commands.Start Switch3DPcbDocCmd")
        self.session.main_thread.run_pending()
        self.assertEqual(self.query(entity="Element")["total"], 6)
        self.assertEqual(self.app.activeProduct.productType, "DesignProductType")


PLAIN = """<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE eagle SYSTEM "eagle.dtd">
<!-- by hand -->
<eagle version="9.6.2">
<drawing>
<library>
<description>It's &lt;b&gt;mine&lt;/b&gt;</description>
<packages>
<package name="A&quot;1">
<text x="0" y="0" size="1" layer="25">&gt;NAME</text>
</package>
</packages>
<packages3d>
<package3d name="GOOD" urn="urn:1" type="model">
<packageinstances>
<packageinstance name="A&quot;1"/>
</packageinstances>
</package3d>
</packages3d>
</library>
</drawing>
</eagle>
"""
DEAD = """<package3d name="OLD" urn="urn:2">
<packageinstances><packageinstance name="GONE"/></packageinstances>
</package3d>
"""


class UseLibrary(ModulesTest):
    def use(self, data):
        """Whether the file was rewritten, what it holds then, and the 3D entries that were dropped."""
        path = self.home / "it's.lbr"
        path.write_bytes(data)
        loaded = []
        self.app.executeTextCommand = loaded.append
        self.addCleanup(self.app.__dict__.pop, "executeTextCommand", None)
        line = f"removed = []\nresult = [use_library(app, {str(path)!r}, removed), removed]"
        rewritten, removed = self.run_module("library/use_library.py", line)
        self.assertEqual(loaded, [f"Electron.run USE '{self.home}/it''s.lbr';"])
        copies = list(self.home.glob("it's.lbr?*"))
        self.assertEqual([copy.read_bytes() for copy in copies], [data] if removed else [])
        for copy in copies:
            copy.unlink()
        return rewritten, path.read_bytes().decode(), removed

    def test_files_that_fusion_would_misread_are_rewritten(self):
        single = PLAIN.replace('name="A&quot;1"', "name='A\"1'").replace("='A\"1'/>", "='A\"1' />")
        cases = [
            ("as Fusion likes it", PLAIN.encode(), False, []),
            ("byte-order mark", b"\xef\xbb\xbf" + PLAIN.encode(), True, []),
            ("single quotes", single.encode(), True, []),
            ("several elements on a line", PLAIN.replace(">\n<pack", "> <pack").encode(), True, []),
            ("a 3D entry without use", PLAIN.replace("</packages3d>", DEAD + "</packages3d>").encode(), True, ["OLD"]),
            ("another encoding", PLAIN.replace("utf-8", "iso-8859-1").encode(), True, []),
        ]
        for name, data, rewritten, removed in cases:
            with self.subTest(name):
                answer = self.use(data)
                self.assertEqual((answer[0], answer[2]), (rewritten, removed))
                self.assertEqual(answer[1].replace(" />", "/>"), PLAIN)

    def test_a_file_that_may_not_be_written(self):
        path = self.home / "parts.lbr"
        path.write_text("\ufeff" + PLAIN, "utf-8")
        Path(f"{path}.zurn-tmp").mkdir()  # so that nothing can be written beside it
        script = bundle("library/use_library.py") + f"use_library(app, {str(path)!r})"
        answer = self.refused("run_modeling_script", script=script)
        self.assertTrue(answer["error"].startswith("library_not_writable: "))
        self.assertEqual(path.read_text("utf-8"), "\ufeff" + PLAIN)


if __name__ == "__main__":
    unittest.main()
