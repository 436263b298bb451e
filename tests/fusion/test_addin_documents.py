"""The add-in's commands that open and close documents: whose work each one holds, and what becomes of that."""

import ast
import io
import itertools
import json
import os
import pathlib
import shutil
import unittest
import zipfile
from unittest import mock

from commands_support import BOARD_FILE, CommandsTest
from support import LIBRARY_FILE, SCHEMATIC_FILE

import adsk.core
import hub_designs
from zurn_bridge import closing, files_on_disk, open_documents, unsaved_work
from zurn_bridge.design_documents import design_of
from zurn_bridge.open_documents import identity


class Documents(CommandsTest):
    def test_state_and_rows(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        state = self.ask("get_app_state")
        self.assertEqual((state["activeDocument"], state["isElectronics"]), ("amp", True))
        self.assertIn("Schematic", state["activeWorkspace"])
        row = self.ask("document_info")["openDocuments"][1]
        self.assertEqual((row["name"], row["isSaved"], row["isModified"]), ("amp", False, True))
        self.ask("save_to_cloud", name="amp")
        row = self.ask("document_info")["openDocuments"][1]
        self.assertEqual((row["name"], row["title"]), ("amp", "amp v1"))

    def test_a_document_is_found_as_callers_write_its_name(self):
        self.open("Amp.sch", SCHEMATIC_FILE)
        self.open("Other.sch", SCHEMATIC_FILE)
        for name in ["Amp", "amp", " AMP "]:
            self.ask("activate_document", name="Other")
            self.assertEqual(self.ask("activate_document", name=name)["activeDocument"], "Amp")
        self.assertEqual(self.refused("activate_document", name="Am")["errorCode"], "document_not_open")
        self.ask("save_to_cloud", documentName="Amp", name="Amp v2")
        for name in ["amp v2", "Amp v2", "AMP_v2"]:
            self.ask("activate_document", name="Other")
            self.assertEqual(self.ask("activate_document", name=name)["activeDocument"], "Amp v2")

    def test_who_names_a_document_as_answers_tell_its_file_learns_its_id(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        file = self.ask("save_to_cloud", folderPath="Boards")
        path = f"{file['project']}/Boards/{file['fileName']}"
        for name in (path, file["fileName"], file["fileId"], file["versionId"], "amp v1", str(self.home / "amp.sch")):
            with self.subTest(name):
                refusal = self.refused("activate_document", name=name)
                self.assertEqual([row["documentId"] for row in refusal["candidates"]], [self.id_in_front()])
        self.assertNotIn("candidates", self.refused("activate_document", name="amp v2"))

    def test_closing_loses_nothing_that_was_not_given_up(self):
        cases = [
            ({}, "name", "unsaved_changes"),
            ({"save": True}, "name", "not_saved_yet"),
            ({"save": False}, "name", "unsaved_changes"),  # it fits what a person calls his own
            ({"save": False}, "active", "unsaved_changes"),
            ({"save": False}, "documentId", None),
        ]
        self.open("amp.sch", SCHEMATIC_FILE)
        for flags, named_by, code in cases:
            with self.subTest(flags, named_by=named_by):
                names = {"name": "amp", "documentId": self.id_in_front()}
                args = {key: value for key, value in names.items() if key == named_by}
                answer = self.run_command("close_document", **args, **flags)
                self.assertEqual((answer.get("errorCode"), "amp" in self.names()), (code, code is not None))
                self.assertEqual(self.desk.asked, [])

    def test_the_3d_board_in_front_stands_for_its_design(self):
        self.open_by_hand("his.brd", BOARD_FILE)
        self.ask("show_3d_board")
        self.assertEqual(self.ask("save_to_cloud", name="amp")["fileName"], "amp.fbrd")
        for _ in range(2):
            self.assertEqual(self.ask("close_document")["closed"], "amp")

    def test_where_the_user_draws_only_a_document_id_closes(self):
        cases = [
            ({"name": "his"}, True),
            ({"name": "ours"}, False),
            ({"name": "his", "userAtWork": False}, False),
            ({"documentId": "his"}, False),
        ]
        for args, is_refused in cases:
            with self.subTest(args):
                self.open("ours.sch", SCHEMATIC_FILE)
                self.assertEqual(self.ask("document_info", usersTab=True)["usersTab"], [])
                self.open_by_hand("his.brd", BOARD_FILE)
                self.ask("show_3d_board")  # a verb has shown it, which doesn't make it a verb's
                self.ask("show_2d_board")
                his = self.ask("document_info", usersTab=True)["usersTab"]
                self.assertEqual((len(his), self.id_in_front() in his), (2, True))
                asked = {**args, "documentId": self.id_in_front()} if "documentId" in args else args
                answer = self.run_command("close_document", **{"userAtWork": True, **asked})
                self.assertEqual(answer.get("errorCode") == "user_at_work", is_refused, answer)
                for row in self.ask("document_info")["openDocuments"]:
                    self.run_command("close_document", documentId=row["documentId"], save=False)

    def test_whatever_is_given_up_leaves_a_copy(self):
        def model():
            self.app.documents.add(0).name = "case"
            self.app.activeProduct.rootComponent.occurrences.addNewComponent(adsk.core.Matrix3D.create())

        def design():
            self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)
            self.ask("show_schematic")
            self.session.mark_modified(self.session.active)
            self.ask("activate_document", name="charger", productType="EcadDesignProductType")

        cases = [
            ("a schematic", lambda: self.open("amp.sch", SCHEMATIC_FILE), ["amp.fsch"]),
            ("a library", lambda: self.open("amp.lbr", LIBRARY_FILE), ["amp.flbr"]),
            ("a 3D design", model, ["case.f3d"]),
            ("a design's project", design, ["charger.fsch"]),
            ("one without changes", lambda: self.app.documents.add(0), []),
        ]
        close = self.session.close

        def close_design(document):  # whether Fusion does that is not known
            together = [one for one in self.session.documents if one.name == document.name]
            for one in together if document.product_type == "EcadDesignProductType" else [document]:
                close(one)

        self.session.close = close_design
        rescued = self.home / ".zurn/recovery/fusion"
        for case, bring_up, copies in cases:
            with self.subTest(case):
                shutil.rmtree(rescued, ignore_errors=True)
                bring_up()
                self.ask("close_document", documentId=self.id_in_front(), save=False)
                self.assertEqual([path.name for path in rescued.glob("*/*")], copies)
                lines = [json.loads(line) for line in (rescued / "actions.jsonl").open()] if copies else []
                self.assertEqual([line["files"] for line in lines], [1] * len(copies))

    def test_what_a_callers_script_closes_leaves_a_copy(self):
        self.open("amp.brd", BOARD_FILE)
        self.ask("run_modeling_script", script="app.activeDocument.close(False)", fromCaller=True)
        self.assertEqual(len(list(self.home.glob(".zurn/recovery/fusion/*/amp.fbrd"))), 1)

    def test_what_can_not_be_copied_is_not_closed(self):
        recovery = self.home / ".zurn/recovery"
        recovery.mkdir(parents=True)
        (recovery / "fusion").write_text("a file where the folder belongs")
        self.open("amp.lbr", LIBRARY_FILE)
        refusal = self.refused("close_document", documentId=self.id_in_front(), save=False)
        self.assertEqual((refusal["errorCode"], "amp" in self.names()), ("changes_not_copied", True))

    def test_fusion_asks_about_changes_when_the_program_may_not_decide(self):
        copies = 0
        for button, stays_open in [("Cancel", True), ("Don't Save", False)]:
            self.open("amp.sch", SCHEMATIC_FILE)
            self.desk.answers = [button]
            answer = self.refused("close_document", name="amp", save=False, saveToClose=True)
            self.assertEqual(answer["errorCode"], "save_prompt_shown")
            self.assertEqual("amp" in self.names(), stays_open)
            copies += not stays_open
            for found in ("*/", "*/*"):
                self.assertEqual(len(list(self.home.glob(f".zurn/recovery/fusion/{found}"))), copies)
            if stays_open:
                self.ask("close_document", documentId=self.id_in_front(), save=False)
                copies += 1
        self.assertEqual(len(self.desk.asked), 2)

    def test_closing_all_saves_and_closes_all_or_nothing(self):
        self.open("kept.sch", SCHEMATIC_FILE)
        self.ask("save_to_cloud", name="kept")
        self.session.mark_modified(self.session.active)
        self.open("drawn.sch", SCHEMATIC_FILE)
        drawn = self.id_in_front()
        for force, saved, version in [(False, [], 1), (True, ["kept"], 2)]:
            with self.subTest(force=force):
                answer = self.ask("close_all_documents", save=True, force=force)
                self.assertEqual(answer, {"closed": [], "saved": saved, "wouldPrompt": ["drawn"]})
                self.assertEqual(self.ask("list_cloud_files")["files"][0]["versionNumber"], version)
        self.ask("close_document", documentId=drawn, save=False)
        self.assertIn("kept", self.ask("close_all_documents", save=True)["closed"])

    def test_what_fusion_only_says_it_saved_stays_open(self):
        self.open("kept.sch", SCHEMATIC_FILE)
        self.ask("save_to_cloud", name="kept")
        self.session.mark_modified(self.session.active)
        self.desk.faults["save"] = {"kind": "silent"}
        self.refused("close_document", name="kept", save=True)
        self.refused("close_all_documents", save=True)
        self.assertIn("kept v1", self.names())

    def test_a_design_is_not_closed_around_its_changed_board(self):
        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)
        self.ask("show_schematic")
        self.ask("show_2d_board")
        self.app.executeTextCommand("Electron.run MOVE 'U1' (3 3);")
        design = [row for row in self.ask("document_info")["openDocuments"] if row["name"] == "charger"]
        self.assertEqual([row["isModified"] for row in design].count(False), 2)
        for row in design:
            self.refused("close_document", documentId=row["documentId"])
        self.ask("activate_document", name="Untitled")
        for flags in [{}, {"save": False, "saveToClose": True}]:
            self.refused("close_document", name="charger", **flags)  # the project, which stands first
        self.assertEqual(self.ask("close_all_documents")["wouldPrompt"], ["charger"])
        self.assertEqual(self.names().count("charger v1"), 3)
        self.assertEqual(self.ask("close_all_documents", save=True)["closed"].count("charger"), 3)

    def test_a_hubs_design_closes_with_its_schematic_and_board(self):
        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)
        self.assertEqual(self.names().count("charger v1"), 3)
        self.ask("close_document", name="charger")
        self.assertNotIn("charger v1", self.names())


class Scratch(CommandsTest):
    POUR = '<polygonpour><polygonoutlineobjects><vertex x="{}" y="0"/></polygonoutlineobjects>{}</polygonpour>'

    KINDS = {"brd": "BoardProductType", "sch": "SchematicProductType", "lbr": "ElectronLibraryProductType"}

    def open_scratch(self, name, text):
        (self.home / name).write_text(text, "utf-8")
        opens = {"productType": self.KINDS[name[-3:]], "whose": "program"}
        command = f"Document.newDesignFromLocal {self.home / name}"
        return self.ask("execute_text_command", command=command, opens=opens).get("openedId")

    def test_renamed_scratch_stays(self):
        scratch = self.open_scratch("amp.brd", BOARD_FILE)
        self.app.activeDocument.name = "Keeper"
        self.assertEqual(self.refused("close_document", documentId=scratch)["errorCode"], "unsaved_changes")

    def test_what_fusion_computes_is_no_work(self):
        def copy_with(copper):
            text = BOARD_FILE.replace('<signal name="GND"/>', f'<signal name="GND">{copper}</signal>')
            return mock.patch.object(unsaved_work, "eagle_copy", return_value=text.encode())

        drawn = self.POUR.format(0, "")
        cases = [
            ("poured", self.POUR.format(0, "\n<polygonfilldetails><polygonshape/></polygonfilldetails>\n"), None),
            ("an airwire", drawn + '<wire x1="0" y1="0" x2="1" y2="0" layer="19"/>', None),
            ("a track", drawn + '<wire x1="0" y1="0" x2="1" y2="0" layer="1"/>', "unsaved_changes"),
            ("a corner moved", self.POUR.format(1, ""), "unsaved_changes"),
            ("unreadable", "<", "unsaved_changes"),
        ]
        for name, copper, code in cases:
            with self.subTest(name):
                with copy_with(drawn):
                    board = self.open_scratch("amp.brd", BOARD_FILE)
                with copy_with(copper):
                    self.assertEqual(self.run_command("close_document", documentId=board).get("errorCode"), code)

    def test_a_board_stays_with_a_schematic_that_holds_work(self):
        board = self.open_scratch("amp.brd", BOARD_FILE)
        self.open("amp.sch", SCHEMATIC_FILE)
        self.assertEqual(self.refused("close_document", documentId=board)["errorCode"], "unsaved_changes")
        self.ask("close_document", documentId=self.id_in_front(), save=False)
        self.ask("close_document", documentId=board)

    def test_the_views_that_fusion_makes_of_scratch_are_scratch(self):
        self.open_scratch("amp.sch", SCHEMATIC_FILE)
        for view in ("2d_board", "3d_board", "3d_board"):
            self.ask(f"show_{view}", make=view == "2d_board")
            self.session.mark_modified(self.session.active)
        self.assertEqual(self.ask("close_all_documents")["wouldPrompt"], [])

    def test_of_two_new_documents_none_is_noted(self):
        open_file = self.session.open_file

        def open_twice(path):
            open_file(path)
            open_file(path)

        self.session.open_file = open_twice
        self.assertIsNone(self.open_scratch("ours.lbr", LIBRARY_FILE))
        self.assertFalse(self.ask("document_info")["openDocuments"][-1]["asOpened"])

    def test_an_empty_design_in_place_of_a_file_is_told_as_such(self):
        self.session.open_file = lambda path: self.app.documents.add(0)
        opens = {"productType": "ElectronLibraryProductType"}
        opened = self.ask("execute_text_command", command=f"Document.newDesignFromLocal {__file__}", opens=opens)
        self.assertNotIn("openedId", opened)
        self.assertEqual(opened["blankId"], self.ask("get_app_state")["documentId"])

    def test_scratch_is_noted_before_anybody_can_work_in_it(self):
        scratch = self.open_scratch("amp.brd", BOARD_FILE)
        self.app.executeTextCommand("Electron.run MOVE 'R1' (3 3);")
        self.assertEqual(self.refused("close_document", documentId=scratch)["errorCode"], "unsaved_changes")

    def test_a_document_that_comes_up_late_is_noted_too(self):
        open_file, late = self.session.open_file, []
        self.session.open_file = late.append

        def process_events():
            if late:
                open_file(late.pop())

        with mock.patch("adsk.doEvents", side_effect=process_events):
            self.assertIsNotNone(self.open_scratch("amp.lbr", LIBRARY_FILE))

    def test_the_programs_own_step_does_not_make_work_its_own(self):
        step = "app.activeProduct.rootComponent.occurrences.addNewComponent(adsk.core.Matrix3D.create())"
        self.open("parts.lbr", LIBRARY_FILE)
        opens = {"productType": "DesignProductType", "whose": "program"}
        opened = self.ask("execute_text_command", command="Electron.Create3DPackage x", opens=opens)
        for own_step_in, untouched in [(opened["openedId"], True), (None, False), (opened["openedId"], False)]:
            self.ask("run_modeling_script", script=step, ownStepIn=own_step_in)
            rows = self.ask("document_info", compare=True)["openDocuments"]
            self.assertEqual([row["asOpened"] for row in rows].count(True), untouched)

    def test_a_prompt_may_be_answered_only_while_scratch_without_a_namesake_closes(self):
        told, close = [], self.session.close

        def note_and_close(document):
            told.append(closing.discarding)
            close(document)

        self.session.close = note_and_close
        self.open("coil.lbr", LIBRARY_FILE)
        self.ask("save_to_cloud", name="coil")  # "coil v1" to Fusion, but maybe not in its prompt
        self.session.mark_modified(self.session.active)
        self.open("mixer.lbr", LIBRARY_FILE)
        for name in ("amp.brd", "coil.brd", "mixer.brd"):
            self.ask("close_document", documentId=self.open_scratch(name, BOARD_FILE))
        self.open("Coil.lbr", LIBRARY_FILE)
        second = self.id_in_front()
        self.ask("save_to_cloud", documentId=second, name="Coil", folderPath="other")
        self.ask("close_document", documentId=second)  # unchanged, but a prompt may be about the other one
        self.assertEqual([*told, closing.discarding], ["amp", None, None, None, None])

    def test_invisible_documents_are_neither_listed_nor_closed(self):
        hidden = self.app.documents.add(0, False)
        hidden.name = "bracket"
        self.open("amp.lbr", LIBRARY_FILE)
        self.assertEqual([row["name"] for row in self.ask("get_app_state")["documents"]], ["Untitled", "amp"])
        self.assertEqual(self.refused("close_document", name="bracket")["errorCode"], "document_not_open")
        self.ask("activate_document", name="Untitled")
        self.assertEqual(self.ask("activate_document", name="amp")["activeDocument"], "amp")
        self.ask("close_document", documentId=self.id_in_front(), save=False)
        self.assertEqual(self.ask("close_all_documents")["closed"], ["Untitled"])
        self.assertTrue(hidden.isValid)


class LocalFiles(CommandsTest):
    def test_a_file_is_not_opened_beside_its_changed_document(self):
        def path(name, folder=".", text=BOARD_FILE):
            file = self.home / folder / name
            file.parent.mkdir(exist_ok=True)
            file.write_text(text, "utf-8")
            return str(file)

        def by_verb(name):
            self.ask("open_board", filePath=path(name))

        def by_hand(name):
            self.open(name, BOARD_FILE)

        def changed(name):
            by_verb(name)
            self.app.executeTextCommand("Electron.run MOVE 'R1' (3 3);")

        def saved(name):
            changed(name)
            self.ask("save_to_cloud", documentId=self.id_in_front(), name=name[:-4])

        cases = [
            ("unchanged", by_verb, ".", None, False),
            ("changed", changed, ".", "open_document_has_changes", False),
            ("changed, and saved to the cloud", saved, ".", None, False),
            ("changed, of another folder", changed, "other", None, False),
            ("opened by hand", by_hand, ".", None, True),
        ]
        for number, (case, bring_up, folder, code, told) in enumerate(cases):
            with self.subTest(case):
                bring_up(f"amp{number}.brd")
                first = self.app.activeDocument
                self.open("other.lbr", LIBRARY_FILE)
                file = path(f"amp{number}.brd", folder, BOARD_FILE.replace("22k", "33k"))
                answer = self.run_command("open_board", filePath=file)
                self.assertEqual(answer.get("errorCode"), code)
                self.assertEqual(identity(first) in str(answer.get("warnings")), told)
                if code:
                    self.assertEqual(answer["documentId"], identity(first))
                    beside = self.ask("open_board", filePath=file, beside=True)
                    self.assertNotEqual(beside["documentId"], identity(first))
                    self.assertTrue(first.isValid)

    def test_a_file_that_is_open_unchanged_is_not_opened_twice(self):
        path = self.home / "amp.brd"
        path.write_text(BOARD_FILE, "utf-8")
        first, again = (self.ask("open_board", filePath=str(path))["documentId"] for _ in range(2))
        self.assertEqual(again, first)
        path.write_text(BOARD_FILE.replace("10k", "22k"), "utf-8")
        self.assertNotEqual(self.ask("open_board", filePath=str(path))["documentId"], first)
        self.assertEqual(self.names(), ["Untitled", "amp"])

    def test_the_file_of_a_corrected_board_is_not_taken_for_the_earlier_one(self):
        path = self.home / "amp.brd"
        opens = {"productType": "BoardProductType", "whose": "caller", "file": str(path), "replaces": True}
        for value in ("10k", "22k"):
            path.write_text(BOARD_FILE.replace("10k", value), "utf-8")
            built = self.ask("execute_text_command", command=f"Document.newDesignFromLocal {path}", opens=opens)
            self.ask("replace_earlier", documentId=built["openedId"], file=str(path))
            self.app.executeTextCommand("Electron.run MOVE 'R1' (3 3);")
        self.assertEqual(self.names(), ["Untitled", "amp (earlier)", "amp"])
        self.assertEqual(self.refused("open_board", filePath=str(path))["documentId"], built["openedId"])
        path.write_text(BOARD_FILE.replace("10k", "33k"), "utf-8")
        self.assertIn("written anew", self.refused("open_board", filePath=str(path))["_hint"])

        def is_newer():
            rows = self.ask("document_info")["openDocuments"]
            return next(row["fileIsNewer"] for row in rows if row["documentId"] == built["openedId"])

        self.assertTrue(is_newer())
        told = self.run_command("board_info", expectDocument=built["openedId"], turn={"id": "gerbers"})
        self.assertIn("written anew", told["versionWarning"])
        path.write_text(BOARD_FILE.replace("10k", "22k"), "utf-8")
        self.assertFalse(is_newer(), "it holds what it held")
        path.write_text(BOARD_FILE, "utf-8")
        self.ask("export_eagle_source", documentName="amp", outputPath=str(path))
        self.assertFalse(is_newer())

    def test_fusion_gets_no_file_that_it_cannot_read(self):
        archive = io.BytesIO()
        with zipfile.ZipFile(archive, "w") as file:
            file.writestr("readme.txt", "")
        cases = [
            ("empty.brd", b"", "it is empty"),
            ("broken off.brd", BOARD_FILE[:900].encode(), "breaks off"),
            ("other.brd", b'(kicad_pcb (version 20240108) (generator "pcbnew"))', "KiCad"),
            ("sheet.brd", SCHEMATIC_FILE.encode(), "it holds no board"),
            ("archive.fbrd", archive.getvalue(), "without a drawing"),
        ]
        for name, data, why in cases:
            path = self.home / name.replace(" ", "_")
            path.write_bytes(data)
            for command, args in [
                ("open_board", {"filePath": str(path)}),
                ("execute_text_command", {"command": f"Document.newDesignFromLocal {path}"}),
            ]:
                with self.subTest(name, command=command):
                    refusal = self.refused(command, **args)
                    self.assertEqual(refusal["errorCode"], "unreadable_design")
                    self.assertIn(why, refusal["error"])
        self.assertEqual(self.desk.asked, [])

    def test_a_document_is_as_its_file_holds_it_once_it_was_written_there(self):
        file = self.home / "amp.brd"
        file.write_text(BOARD_FILE)
        self.ask("open_board", filePath=str(file))
        self.ask("electron_run", command="MOVE 'R1' (3 3);", confirm="yes")
        self.ask("export_eagle_source", documentName="amp", outputPath=str(file))
        written = self.id_in_front()
        self.assertEqual(self.ask("open_board", filePath=str(file))["documentId"], written)
        file.write_text(file.read_text().replace("22k", "47k"))
        corrected = self.ask("open_board", filePath=str(file))["documentId"]
        self.assertNotEqual(corrected, written)
        self.ask("close_document", documentId=corrected, save=False, fromCaller=True)  # it is no good
        self.assertEqual(self.run_command("set_design_rules", documentName="amp")["documentId"], written)

    def test_a_corrected_file_has_the_name_of_its_design_in_the_cloud(self):
        """Also for callers who don't say who they are. The earlier one has it again when the correction is no good."""
        file = self.home / "amp.brd"
        for is_exported, is_from_cloud in ((True, False), (True, True), (False, False)):
            with self.subTest(is_exported=is_exported, is_from_cloud=is_from_cloud):
                file.write_text(BOARD_FILE)
                earlier = self.ask("open_board", filePath=str(file))["documentId"]
                saved = self.ask("save_to_cloud", folderPath=f"{is_exported} {is_from_cloud}")
                if is_from_cloud:
                    self.ask("close_document", documentId=earlier)
                    earlier = self.ask("open_by_urn", fileId=saved["fileId"])["documentId"]
                self.ask("electron_run", command="MOVE 'R1' (3 3);", confirm="yes")
                if is_exported:
                    self.ask("export_eagle_source", documentName=earlier, outputPath=str(file))
                file.write_text(BOARD_FILE.replace("10k", "22k"))
                opens = {"productType": "BoardProductType", "whose": "caller", "file": str(file), "replaces": True}
                command = f"Document.newDesignFromLocal {file}"
                corrected = self.ask("execute_text_command", command=command, opens=opens)["openedId"]
                self.ask("replace_earlier", documentId=corrected, file=str(file))
                self.assertEqual(self.run_command("board_info", expectDocument="amp")["documentId"], corrected)
                refusal = self.refused("close_document", documentId=corrected, save=True)
                self.assertEqual(refusal["errorCode"], "not_saved_yet")
                self.ask("close_document", documentId=corrected, save=False)
                self.assertEqual(self.run_command("board_info", expectDocument="amp")["documentId"], earlier)
                self.assertEqual(self.refused("close_document", documentId=earlier)["errorCode"], "unsaved_changes")
                self.ask("close_document", documentId=earlier, save=False)

    def test_a_correction_that_is_no_good_leaves_the_design_whole(self):
        """With what was changed before its export, and never saved. Saved, the correction takes its place."""
        _, _, board = self.saved_design("Boards")
        for is_good, written_to in itertools.product((False, True), ("amp.brd", "out/amp.brd")):
            with self.subTest(written_to, is_good=is_good):
                earlier = self.ask("show_2d_board", documentName="amp")["documentId"]
                self.ask("electron_run", command=f"MOVE 'R1' (3 {len(written_to) + is_good});")
                self.ask("export_eagle_source", documentName="amp", outputPath=str(board))
                opened = self.run_command("open_board", filePath=self.corrected(board, written_to))
                self.assertNotIn("warnings", opened)
                corrected = opened["data"]["documentId"]
                self.assertEqual(self.run_command("board_info", expectDocument="amp")["documentId"], corrected)
                self.ask("show_3d_board", documentName="amp")
                if is_good:
                    file = open_documents.identified(self.app, earlier).dataFile.id
                    self.ask("save_to_cloud", documentName="amp", nextVersionOf=file)
                    self.assertIsNone(open_documents.identified(self.app, earlier))
                else:
                    self.ask("close_document", documentId=corrected, save=False)
                    self.assertEqual(self.ask("show_2d_board", documentName="amp")["documentId"], earlier)
                    self.assertTrue(self.ask("show_schematic", documentName="amp"))
                    kinds = design_of(self.app, open_documents.identified(self.app, earlier)).keys()
                    self.assertNotIn(open_documents.MODEL, kinds)
                    self.assertEqual(self.refused("close_document", name="amp")["errorCode"], "unsaved_changes")

    def test_a_correction_that_becomes_a_variant_leaves_the_design_as_it_is(self):
        _, _, board = self.saved_design("Boards")
        earlier = open_documents.identity(self.app.activeDocument)
        self.ask("electron_run", command="MOVE 'R1' (3 3);")
        self.ask("export_eagle_source", documentName="amp", outputPath=str(board))
        self.ask("open_board", filePath=self.corrected(board, "amp.brd"))
        self.ask("save_to_cloud", documentName="amp", name="amp-lite")
        self.assertEqual(self.run_command("set_design_rules", documentName="amp")["documentId"], earlier)

    def test_each_correction_that_is_no_good_leads_back_to_the_one_before(self):
        for is_in_cloud, written_to in itertools.product((True, False), ("amp.brd", "out/amp.brd")):
            with self.subTest(written_to, is_in_cloud=is_in_cloud):
                self.caller = f"{written_to} {is_in_cloud}"
                board = self.home / "amp.brd"
                board.write_text(BOARD_FILE)
                documents = [self.ask("open_board", filePath=str(board))["documentId"]]
                if is_in_cloud:
                    self.ask("save_to_cloud", folderPath=self.caller)
                self.ask("electron_run", command="MOVE 'R1' (3 3);")
                self.ask("export_eagle_source", documentName="amp", outputPath=str(board))
                for value in ("33k", "47k"):
                    path = self.corrected(board, written_to)
                    pathlib.Path(path).write_text(board.read_text() + f"<!-- {value} -->")
                    documents.append(self.ask("open_board", filePath=path)["documentId"])
                while documents:
                    self.assertEqual(self.run_command("board_info", expectDocument="amp")["documentId"], documents[-1])
                    self.ask("close_document", documentId=documents.pop(), save=False, fromCaller=True)

    def test_what_is_saved_or_finished_takes_all_corrections_before_it_along(self):
        board = self.home / "amp.brd"
        ends = (("close_document", {}, []), ("save_to_cloud", {"folderPath": "Boards"}, ["amp v1"]))
        for command, args, left in ends:
            with self.subTest(command):
                board.write_text(BOARD_FILE)
                self.ask("open_board", filePath=str(board))
                self.ask("electron_run", command="MOVE 'R1' (3 3);")
                for number in range(4):
                    self.ask("export_eagle_source", documentName="amp", outputPath=str(board))
                    self.ask("show_3d_board", documentName="amp")
                    board.write_text(board.read_text() + f"<!-- {number} -->")
                    self.ask("open_board", filePath=str(board))
                self.ask(command, documentName="amp", **args)
                self.assertEqual(self.names(), ["Untitled", *left])

    def test_last_years_file_is_no_correction_of_todays_export(self):
        _, _, board = self.saved_design("Boards")
        own = open_documents.identity(self.app.activeDocument)
        self.ask("export_eagle_source", documentName="amp", outputPath=str(board))
        last_years = pathlib.Path(self.corrected(board, "2025/amp.brd"))
        os.utime(last_years, (0, 0))
        looked_at = self.ask("open_board", filePath=str(last_years))["documentId"]
        self.ask("close_document", documentId=looked_at, fromCaller=True)
        self.assertEqual(self.run_command("set_design_rules", documentName="amp")["documentId"], own)

    def test_a_correction_is_known_after_an_update_in_another_fusion(self):
        """What the earlier program has noted of the export lacks what this one adds."""
        _, _, board = self.saved_design("Boards")
        self.ask("export_eagle_source", documentName="amp", outputPath=str(board))
        before = [(path, {**known, "since": None}) for path, known in ast.literal_eval(files_on_disk.as_text())]
        for _, known in before:
            del known["since"]
        files_on_disk._known.texts.clear()
        files_on_disk.from_text(repr(before))
        corrected = self.ask("open_board", filePath=self.corrected(board, "out/amp.brd"))["documentId"]
        self.assertIn("nextVersionOf", self.refused("save_to_cloud", documentId=corrected))

    def test_after_an_accepted_correction_the_next_one_may_be_no_good(self):
        _, _, board = self.saved_design("Boards")
        for value in ("33k", "47k"):
            self.ask("export_eagle_source", documentName="amp", outputPath=str(board))
            board.write_text(board.read_text().replace("10k", value).replace("33k", value))
            corrected = self.ask("open_board", filePath=str(board))["documentId"]
            if value == "33k":
                self.ask("save_to_cloud", documentName="amp")
        self.ask("close_document", documentId=corrected, save=False, fromCaller=True)
        answer = self.run_command("board_info", expectDocument="amp")
        self.assertEqual(open_documents.identified(self.app, answer["documentId"]).name, "amp v2")

    def test_what_was_saved_between_export_and_correction_lacks_nothing(self):
        for is_closed in (False, True):
            for written_to in ("amp.brd", "out/amp.brd"):
                with self.subTest(written_to, is_closed=is_closed):
                    self.caller = f"{written_to} {is_closed}"
                    _, _, board = self.saved_design(self.caller)
                    self.ask("electron_run", command="MOVE 'R1' (3 3);", expectDocument="amp")
                    self.ask("export_eagle_source", documentName="amp", outputPath=str(board))
                    self.ask("save_to_cloud", documentName="amp")
                    if is_closed:
                        self.ask("close_document", name="amp", fromCaller=True)
                    opened = self.run_command("open_board", filePath=self.corrected(board, written_to))
                    self.assertNotIn("warnings", opened)
                    refusal = self.run_command("save_to_cloud", documentName="amp")
                    self.assertNotIn("lacks", str(refusal))
                    self.ask("close_document", name=opened["data"]["documentId"], save=False)

    def test_a_corrected_half_gets_the_other_one_with_its_changes(self):
        for is_saved in (False, True):
            with self.subTest(is_saved=is_saved):
                sheets, drawing = [str(self.home / f"amp{is_saved}.{ending}") for ending in ("sch", "brd")]
                (self.home / sheets).write_text(SCHEMATIC_FILE)
                (self.home / drawing).write_text(BOARD_FILE)
                self.ask("open_schematic", filePath=sheets)
                board = self.ask("open_board", filePath=drawing)["documentId"]
                self.ask("electron_run", command="MOVE 'R1' (3 3);", confirm="yes")
                if is_saved:
                    self.ask("save_to_cloud")
                (self.home / sheets).write_text(SCHEMATIC_FILE.replace("10k", "22k"))
                corrected = self.ask("open_schematic", filePath=sheets)["documentId"]
                self.assertEqual(self.ask("show_2d_board", documentName=corrected)["documentId"], board)
                self.assertEqual(self.ask("show_schematic", documentName=board)["documentId"], corrected)

    def test_a_board_that_was_only_checked_is_no_work_beside_its_corrected_schematic(self):
        """Else it stays open, and the corrected sheet isn't saved with the new board."""
        files = [self.home / "amp.sch", self.home / "amp.brd"]
        for file, text in zip(files, (SCHEMATIC_FILE, BOARD_FILE)):
            file.write_text(text)
            self.ask("open_design", filePath=str(file))
        saved = self.ask("save_to_cloud", folderPath="Boards")
        self.ask("close_document", name="amp", fromCaller=True)
        self.ask("open_design", name="amp")
        self.ask("show_2d_board")
        self.ask("electron_run", command="RATSNEST;")
        self.session.mark_modified(self.session.active)  # as it does where there are pours
        for file in files:
            file.write_text(file.read_text().replace("10k", "33k"))
            self.assertNotIn("warnings", self.run_command("open_design", filePath=str(file)))
        self.ask("save_to_cloud", documentName="amp", nextVersionOf=saved["fileId"])
        rows = [row for row in self.ask("document_info")["openDocuments"] if row["name"] == "amp"]
        self.assertEqual([(row["title"], row["isModified"]) for row in rows], [("amp v2", False)] * 2)

    def saved_design(self, folder):
        """Its schematic's file in the cloud, and both files on the disk, from which the program exported them."""
        files = [self.home / "amp.sch", self.home / "amp.brd"]
        for file, text in zip(files, (SCHEMATIC_FILE, BOARD_FILE)):
            file.write_text(text)
            self.ask("open_design", filePath=str(file))
        return self.ask("save_to_cloud", folderPath=folder)["fileId"], *files

    def corrected(self, file, written_to):
        """What a tool makes of it there."""
        path = self.home / written_to
        path.parent.mkdir(exist_ok=True)
        path.write_text(file.read_text().replace("10k", "33k"))
        return str(path)

    def test_the_other_halfs_changes_are_saved_with_a_correction(self):
        """Wherever the tool has written it, and whichever half it is."""
        self.caller = "A"
        earlier, *files = self.saved_design("Boards")
        self.ask("close_document", name="amp", fromCaller=True)
        for version, (file, folder) in enumerate(itertools.product(files, (".", "out")), 2):
            with self.subTest(file.name, folder=folder):
                self.ask("open_design", name="amp")
                self.ask("show_2d_board" if file.suffix == ".sch" else "show_schematic")
                line = f"MOVE 'R1' ({version} 3);" if file.suffix == ".sch" else f"NET N{version} (0 0) (1 0);"
                self.ask("electron_run", command=line)
                self.ask("export_eagle_source", documentName="amp", outputPath=str(file))
                self.ask("open_design", filePath=self.corrected(file, f"{folder}/{file.name}"))
                self.ask("save_to_cloud", documentName="amp", nextVersionOf=earlier)
                rows = [row for row in self.ask("document_info")["openDocuments"] if row["name"] == "amp"]
                self.assertEqual([row["isModified"] for row in rows], [False] * 2, rows)
                self.ask("close_document", name="amp", fromCaller=True)

    def test_a_correction_tells_what_it_lacks_of_the_newest_version(self):
        """Also after another export of that: the tool had the earlier one."""
        for written_to in ("amp.brd", "out/amp.brd", "amp_routed.brd"):
            with self.subTest(written_to):
                self.caller = written_to
                _, _, board = self.saved_design(written_to)
                self.ask("export_eagle_source", documentName="amp", outputPath=str(board))
                self.ask("electron_run", command="MOVE 'R1' (3 3);", expectDocument="amp")
                self.ask("save_to_cloud", documentName="amp")
                self.ask("export_eagle_source", documentName="amp", outputPath=str(self.home / "amp/amp.brd"))
                opened = self.run_command("open_board", filePath=self.corrected(board, written_to), beside=True)
                args = {"documentId": opened["data"]["documentId"], "name": "amp", "folderPath": written_to}
                self.assertIn("lacks", self.refused("save_to_cloud", **args)["error"])
                for tab in open_documents.open_tabs(self.app):
                    if tab.isValid:
                        tab.close(False)

    def test_what_was_written_elsewhere_and_corrected_there_takes_the_designs_place(self):
        sheets, drawing, elsewhere = self.home / "amp.sch", self.home / "amp.brd", self.home / "corrected" / "amp.brd"
        sheets.write_text(SCHEMATIC_FILE)
        drawing.write_text(BOARD_FILE)
        schematic = self.ask("open_schematic", filePath=str(sheets))["documentId"]
        self.ask("open_board", filePath=str(drawing))
        self.ask("electron_run", command="MOVE 'R1' (3 3);", confirm="yes")
        elsewhere.parent.mkdir()
        self.ask("export_eagle_source", documentName="amp", outputPath=str(elsewhere))
        elsewhere.write_text(elsewhere.read_text().replace("22k", "47k"))
        corrected = self.ask("open_board", filePath=str(elsewhere))["documentId"]
        self.assertEqual(self.ask("show_schematic", documentName="amp")["documentId"], schematic)
        self.ask("electron_run", command="MOVE 'R1' (3 3);", confirm="yes")
        self.assertEqual(self.ask("show_2d_board", documentName="amp")["documentId"], corrected)
        self.ask("save_to_cloud", folderPath="Corrected")
        self.ask("open_board", filePath=str(elsewhere))

    def test_who_wants_a_file_of_the_disk_saved_learns_where_it_is(self):
        file = self.home / "amp.brd"
        file.write_text(BOARD_FILE)
        self.ask("open_board", filePath=str(file))
        closed = self.run_command("close_document", documentName="amp", save=True)
        self.assertIn(f"kept in {file}", closed["_hint"])

    def test_a_design_is_opened_whole_also_where_half_of_it_is_open(self):
        for name, text in (("amp.sch", SCHEMATIC_FILE), ("amp.brd", BOARD_FILE)):
            (self.home / name).write_text(text)
            self.ask("open_design", filePath=str(self.home / name))
        self.ask("save_to_cloud", folderPath="Halves")
        self.ask("show_schematic", documentName="amp")
        self.ask("close_document", documentId=self.id_in_front())
        self.ask("open_design", fileName="amp")
        self.assertEqual(self.ask("show_schematic", documentName="amp")["documentName"], "amp")

    def test_who_gives_changes_up_learns_of_all_halves_that_have_some(self):
        halves, changes = [], (("amp.sch", SCHEMATIC_FILE, "VALUE R1 1k"), ("amp.brd", BOARD_FILE, "MOVE R1 (3 3)"))
        for name, text, command in changes:
            (self.home / name).write_text(text)
            halves.append(self.ask("open_design", filePath=str(self.home / name))["documentId"])
            self.ask("electron_run", command=f"{command};", confirm="yes")
        refusal = self.refused("close_document", documentName="amp", save=False)
        for half in halves:
            self.assertIn(half, refusal["_hint"])
        closed = self.run_command("close_document", documentId=halves[1], save=False)
        self.assertIn(halves[0], closed["_hint"])

    def test_a_variant_is_a_design_of_its_own(self):
        self.open_saved_board("Variants")
        variant = self.home / "amp-mini.brd"
        original = self.id_in_front()
        self.ask("export_eagle_source", documentName="amp", outputPath=str(variant))
        variant.write_text(variant.read_text().replace("10k", "22k"))
        self.ask("open_board", filePath=str(variant))
        self.assertEqual(self.run_command("board_info", expectDocument="amp")["documentId"], original)
        self.assertEqual(self.ask("save_to_cloud", documentName="amp-mini")["fileName"], "amp-mini.fbrd")

    def test_no_correction_covers_what_only_the_cloud_has(self):
        """Such as what was done in Fusion before the first save: the file on the disk lacks it."""
        file = self.open_saved_board("Corrections", "MOVE 'R1' (3 3);")
        file.write_text(BOARD_FILE.replace("10k", "22k"))
        self.ask("open_board", filePath=str(file))
        refusal = self.refused("save_to_cloud", folderPath="Corrections")
        self.assertEqual(refusal["errorCode"], "name_taken")
        self.assertIn("version 1 has changes that this one lacks", refusal["error"])

        # Who makes the file anew leaves them out on purpose.
        opens = {"productType": "BoardProductType", "whose": "caller", "file": str(file), "replaces": True}
        made = self.ask("execute_text_command", command=f"Document.newDesignFromLocal {file}", opens=opens)["openedId"]
        self.assertEqual(self.ask("replace_earlier", documentId=made, file=str(file))["warnings"], [])
        refusal = self.refused("save_to_cloud", folderPath="Corrections")
        self.assertNotIn("lacks", refusal["error"])

    def open_saved_board(self, folder, command=None):
        """From the cloud, to which it was saved from a file, with what the command has done before."""
        file = self.home / "amp.brd"
        file.write_text(BOARD_FILE)
        self.ask("open_board", filePath=str(file))
        if command:
            self.ask("electron_run", command=command, confirm="yes")
        saved = self.ask("save_to_cloud", folderPath=folder)
        self.ask("close_document", documentId=self.id_in_front())
        self.ask("open_by_urn", fileId=saved["fileId"])
        return file

    def test_no_empty_half_is_made_where_the_design_has_one_on_the_disk(self):
        (self.home / "amp.brd").write_text(BOARD_FILE)
        (self.home / "amp.sch").write_text(SCHEMATIC_FILE)
        self.ask("open_schematic", filePath=str(self.home / "amp.sch"))
        refusal = self.refused("show_2d_board", make=True)
        self.assertEqual(refusal["errorCode"], "no_board")
        self.assertIn(str(self.home / "amp.brd"), refusal["_hint"])

    def test_a_namesake_that_came_up_meanwhile_is_not_the_file(self):
        file = self.home / "ours.brd"
        file.write_text(BOARD_FILE)
        for text, code in ((BOARD_FILE, None), (BOARD_FILE.replace("R2", "R7"), "another_document")):
            with self.subTest(code):
                self.open_by_hand("amp.brd", text)
                late = identity(self.app.activeDocument)
                answer = self.run_command("replace_earlier", documentId=late, file=str(file))
                self.assertEqual(answer.get("errorCode"), code, answer)
                self.assertEqual(answer.get("data", {}).get("openedId"), None if code else late)


if __name__ == "__main__":
    unittest.main()
