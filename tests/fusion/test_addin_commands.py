"""The add-in's commands, carried out in a simulated Fusion within the test's own process."""

import io
import json
import re
import shutil
import unittest
import unittest.mock
import zipfile
from pathlib import Path
from unittest import mock
from xml.etree.ElementTree import Element, SubElement

import surroundings
from support import LIBRARY_FILE, SCHEMATIC_FILE, FusionTest

import adsk.core
import hub_designs
from zurn_bridge import closing, commands, meant_without_name, png, unsaved_work
from zurn_bridge.fitted_parts import has_solder, is_fitted
from zurn_bridge.open_documents import identity
from zurn_bridge.replies import AnswerFirst

# R1 lies on top, R2 at the bottom, J1 is not populated, LOGO has nothing to solder. Four copper layers.
BOARD_FILE = """<eagle version="9.6.2"><drawing><layers><layer number="1" name="Top" color="4" fill="1"/></layers>
<board>
<libraries><library name="parts"><packages>
<package name="0603"><smd name="1" x="-0.85" y="0" dx="1" dy="1.1" layer="1"/></package><package name="LOGO"/>
</packages></library></libraries>
<designrules name="mine"><description language="en">&lt;b&gt;My "rules"&lt;/b&gt;</description>
<param name="layerSetup" value="(1*2+3*16)"/><param name="msWidth" value="0.15mm"/></designrules>
<elements>
<element name="R2" library="parts" package="0603" value="22k" x="20" y="5.5" rot="MR90.5"/>
<element name="R1" library="parts" package="0603" value="10k" x="10" y="5"/>
<element name="J1" library="parts" package="0603" value="" x="0" y="0" populate="no"/>
<element name="LOGO" library="parts" package="LOGO" value="" x="0" y="0"/>
</elements>
<signals><signal name="GND"/></signals>
</board></drawing></eagle>
"""


class CommandsTest(FusionTest):
    caller = ""  # the agent for whom commands run

    def setUp(self):
        super().setUp()
        meant_without_name._noted.uses.clear()  # as in a Fusion that has just started

    def open(self, name, text):
        """As a step of a verb, though nobody notes what it holds."""
        with commands.noting(self.app, self.caller):
            return super().open(name, text)

    def open_by_hand(self, name, text):
        return super().open(name, text)

    def run_command(self, command, /, **args):
        """The answer; what the command does after it has answered is done too."""
        answer = commands.answer(commands.COMMANDS[command], self.app, args, self.caller)
        if isinstance(answer, AnswerFirst):
            answer.afterwards()
            answer = answer.answer
        return answer

    def ask(self, command, /, **args):
        answer = self.run_command(command, **args)
        self.assertTrue(answer["success"], answer)
        return answer["data"]

    def refused(self, command, /, **args):
        answer = self.run_command(command, **args)
        self.assertFalse(answer["success"])
        return answer

    def id_in_front(self):
        return self.ask("get_app_state")["documentId"]

    def names(self):
        return [document.name for document in self.app.documents]


class Table(CommandsTest):
    def test_the_program_has_rows_for_no_other_commands(self):
        table = (surroundings.TOP / "core/channels/addin_commands.cpp").read_text()
        views = {f"show_{what}" for what in ("3d_package", "footprint", "library", "project", "symbol")}
        self.assertEqual(set(re.findall(r'\.name = "(\w+)"', table)) - views - set(commands.COMMANDS), set())


class Documents(CommandsTest):
    def test_state_and_rows(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        state = self.ask("get_app_state")
        self.assertEqual((state["activeDocument"], state["isElectronics"]), ("amp", True))
        self.assertIn("Schematic", state["activeWorkspace"])
        row = self.ask("document_info")["openDocuments"][1]
        self.assertEqual((row["name"], row["isSaved"], row["isModified"]), ("amp", False, True))

    def test_a_document_is_found_as_callers_write_its_name(self):
        self.open("Amp.sch", SCHEMATIC_FILE)
        self.open("Other.sch", SCHEMATIC_FILE)
        for name in ["Amp", "amp*", " AMP "]:
            self.ask("activate_document", name="Other")
            self.assertEqual(self.ask("activate_document", name=name)["activeDocument"], "Amp")
        self.assertEqual(self.refused("activate_document", name="Am")["errorCode"], "document_not_open")
        self.ask("save_to_cloud", documentName="Amp", name="Amp v2")
        for name in ["amp v2", "Amp v2 v1", "AMP v2 v1"]:
            self.ask("activate_document", name="Other")
            self.assertEqual(self.ask("activate_document", name=name)["activeDocument"], "Amp v2 v1")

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
        self.assertIn("'amp' was closed 0 s ago", self.refused("activate_document", name="Amp")["error"])

    def test_the_3d_board_in_front_stands_for_its_design(self):
        self.open_by_hand("his.brd", BOARD_FILE)
        self.ask("show_3d_board")
        self.assertEqual(self.ask("save_to_cloud", name="amp")["fileName"], "amp.fbrd")
        self.assertEqual(self.ask("close_document")["closed"], "his")
        self.assertEqual(self.ask("close_document")["closed"], "amp v1")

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
        self.open("amp.brd", BOARD_FILE)
        self.ask("run_modeling_script", script="app.activeDocument.close(False)", fromCaller=True)
        self.assertEqual(len(list(rescued.glob("*/amp.fbrd"))), 1, "a caller's script closes documents too")
        shutil.rmtree(rescued, ignore_errors=True)
        rescued.write_text("a file where the folder belongs")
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
        for force, saved, version in [(False, [], 1), (True, ["kept v1"], 2)]:
            with self.subTest(force=force):
                answer = self.ask("close_all_documents", save=True, force=force)
                self.assertEqual(answer, {"closed": [], "saved": saved, "wouldPrompt": ["drawn"]})
                self.assertEqual(self.ask("list_cloud_files")["files"][0]["versionNumber"], version)
        self.ask("close_document", documentId=drawn, save=False)
        self.assertIn("kept v2", self.ask("close_all_documents", save=True)["closed"])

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
        design = [row for row in self.ask("document_info")["openDocuments"] if row["name"] == "charger v1"]
        self.assertEqual([row["isModified"] for row in design].count(False), 2)
        for row in design:
            self.refused("close_document", documentId=row["documentId"])
        self.ask("activate_document", name="Untitled")
        for flags in [{}, {"save": False, "saveToClose": True}]:
            self.refused("close_document", name="charger", **flags)  # the project, which stands first
        self.assertEqual(self.ask("close_all_documents")["wouldPrompt"], ["charger v1"])
        self.assertEqual(self.names().count("charger v1"), 3)
        self.assertEqual(self.ask("close_all_documents", save=True)["closed"].count("charger v1"), 3)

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
        self.session.open_file = lambda path: (open_file(path), open_file(path))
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
        with mock.patch("adsk.doEvents", side_effect=lambda: late and open_file(late.pop())):
            self.assertIsNotNone(self.open_scratch("amp.lbr", LIBRARY_FILE))

    def test_a_file_is_not_opened_beside_its_changed_document(self):
        def path(name, folder="."):
            file = self.home / folder / name
            file.parent.mkdir(exist_ok=True)
            file.write_text(BOARD_FILE, "utf-8")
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
            ("unchanged", by_verb, ".", None),
            ("changed", changed, ".", "open_document_has_changes"),
            ("changed, and saved to the cloud", saved, ".", None),
            ("changed, of another folder", changed, "other", None),
            ("opened by hand", by_hand, ".", "open_document_has_changes"),
        ]
        for number, (case, bring_up, folder, code) in enumerate(cases):
            with self.subTest(case):
                bring_up(f"amp{number}.brd")
                first = self.app.activeDocument
                self.open("other.lbr", LIBRARY_FILE)
                file = path(f"amp{number}.brd", folder)
                answer = self.run_command("open_board", filePath=file)
                self.assertEqual(answer.get("errorCode"), code)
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
        path.write_text(BOARD_FILE, "utf-8")
        self.assertIn("written anew", self.refused("open_board", filePath=str(path))["_hint"])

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
        self.session.close = lambda document: (told.append(closing.discarding), close(document))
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


class Banner(CommandsTest):
    def test_the_banner_shows_the_last_state_and_goes(self):
        self.ask("activity_banner", action="show", title="Importing", percent=None, etaSec=5, tone="working")
        self.ask("activity_banner", action="update", title="Importing", percent=40, tone="working")
        palette = self.app.userInterface.palettes.itemById("zurn-bridge-banner")
        self.assertTrue(palette.isVisible)
        self.assertFalse(self.ask("activity_banner", action="hide", title="")["visible"])
        self.assertFalse(palette.isVisible)


class Cloud(CommandsTest):
    def test_a_saved_design_is_found_and_opened_again(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        saved = self.ask("save_to_cloud", name="Amplifier", folderPath="Audio/2026", description="made")
        self.assertEqual((saved["fileName"], saved["versionNumber"]), ("Amplifier.fsch", 1))
        self.assertEqual(self.ask("save_to_cloud", name="Amplifier", folderPath="Audio/2026")["versionNumber"], 2)
        self.ask("close_document")
        cases = [
            ("open_by_urn", {"urn": saved["fileId"]}),
            ("open_by_urn", {"urn": saved["versionId"]}),
            ("open_cloud_file", {"fileName": "amplifier"}),
            ("open_cloud_file", {"fileName": "Amplifier", "folderPath": "audio/2026", "fileExtension": "fsch"}),
            ("open_cloud_file", {"fileName": "Amplifier", "wait": False}),
            ("open_design", {"name": "Amplifier"}),
        ]
        for command, args in cases:
            with self.subTest(args):
                self.ask(command, **args)
                self.assertEqual(self.app.activeDocument.name, "Amplifier v2")
                self.ask("close_document", name="Amplifier")
        missing = self.refused("open_cloud_file", fileName="Amplifier", fileExtension="fprj")
        self.assertIn("not found", missing["error"])
        missing = self.refused("open_by_urn", urn="urn:adsk.wipprod:dm.lineage:no")
        self.assertEqual(missing["errorCode"], "file_not_found")

    def test_a_schematic_and_a_board_without_a_project_open_together(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        urn = self.ask("save_to_cloud", name="amp")["fileId"]
        self.ask("close_document")
        self.open("amp.brd", BOARD_FILE)
        self.ask("save_to_cloud", name="amp", nextVersionOf=urn)
        self.ask("close_document")
        cases = [
            ("open_cloud_file", {"fileName": "amp"}, 2),
            ("open_design", {"fileName": "amp"}, 2),
            ("open_by_urn", {"urn": urn, "intent": "electronics"}, 2),
            ("open_by_urn", {"urn": urn}, 1),
            ("open_cloud_file", {"fileName": "amp.fsch"}, 1),
        ]
        for command, args, count in cases:
            with self.subTest(args):
                opened = self.ask(command, **args)["openedIds"]
                self.assertEqual(len(opened), count)
                for document in opened:
                    self.ask("close_document", documentId=document)

    def test_of_a_library_that_was_delivered_twice_neither_is_opened_untold(self):
        for folder in ("first", "second"):
            (self.home / folder).mkdir()
            self.open(f"{folder}/parts.lbr", LIBRARY_FILE)
            self.ask("save_to_cloud", name="parts")
            self.ask("close_document")
        refusal = self.refused("open_cloud_file", fileName="parts")
        self.assertEqual(refusal["errorCode"], "ambiguous_cloud_file")
        self.assertEqual(len({row["fileId"] for row in refusal["candidates"]}), 2)

    def test_a_model_is_opened_though_its_step_file_lies_beside(self):
        self.ask("save_to_cloud", documentName="Untitled", name="lid")
        self.app.data.activeProject.rootFolder._entity.save("lid", "step", b"")
        self.ask("open_cloud_file", fileName="lid")

    def test_the_way_to_the_newest_version_ends_in_a_whole_design(self):
        project = hub_designs.put(self.home / "cloud", "charger")
        self.ask("open_by_urn", urn=project.id)
        self.ask("show_2d_board")
        board = self.app.activeDocument.dataFile.id
        self.open("charger.brd", BOARD_FILE)
        corrected = self.id_in_front()
        self.ask("save_to_cloud", documentId=corrected, folderPath="Boards", nextVersionOf=board)
        self.ask("close_document", documentId=corrected)
        before = self.names()
        older = self.refused("open_by_urn", urn=project.id)["documentId"]
        self.ask("close_document", documentId=older, save=False)
        self.ask("open_by_urn", urn=project.id)
        self.assertEqual(self.names(), [*before[:-1], "charger v2"])

    def test_an_older_version_that_is_open_is_not_taken_for_the_newest(self):
        self.open("amp.brd", BOARD_FILE)
        saved = self.run_command("save_to_cloud", name="amp")
        urn, older = saved["data"]["fileId"], saved["documentId"]
        (self.home / "corrected").mkdir()
        self.open("corrected/amp.brd", BOARD_FILE)
        corrected = self.id_in_front()
        self.ask("save_to_cloud", documentId=corrected, name="amp", nextVersionOf=urn)
        self.ask("close_document", documentId=corrected)
        for command, args in [("open_by_urn", {"urn": urn}), ("open_cloud_file", {"fileName": "amp"})]:
            refusal = self.refused(command, **args)
            self.assertEqual((refusal["errorCode"], refusal["documentId"]), ("older_version_open", older))
        self.assertIn("version 2 is newer", self.run_command("board_info", turn={"id": "order"})["versionWarning"])
        self.assertNotIn("versionWarning", self.run_command("board_info", turn={"id": "order"}))
        self.app.executeTextCommand("Electron.run MOVE 'R1' (3 3);")
        self.assertEqual(self.refused("close_document", documentId=older, save=True)["errorCode"], "newer_version")
        self.assertEqual(self.refused("close_all_documents", save=True)["data"]["saved"], [])
        self.assertIn("version 2", str(self.run_command("save_to_cloud", documentId=older)["warnings"]))
        self.assertNotIn("warnings", self.run_command("save_to_cloud", documentId=older))
        self.app.executeTextCommand("Electron.run MOVE 'R1' (4 4);")
        self.ask("close_document", documentId=older, save=True)
        self.assertEqual(self.ask("open_by_urn", urn=urn)["activeDocument"], "amp v5")

    def test_only_a_design_that_was_not_open_counts_as_opened(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        urn = self.ask("save_to_cloud", name="amp")["fileId"]
        self.assertNotIn("openedId", self.ask("open_by_urn", urn=urn))
        self.ask("close_document")
        opened = self.ask("open_by_urn", urn=urn)
        self.assertEqual(opened["openedId"], opened["documentId"])

    def test_what_fusion_opens_along_with_a_design_counts_too(self):
        urn = hub_designs.put(self.home / "cloud", "charger").id
        new = [len(self.ask("open_by_urn", urn=urn).get("openedIds", [])) for _ in range(2)]
        new += [len(self.ask(f"show_{view}").get("openedIds", [])) for view in ("schematic", "3d_board", "3d_board")]
        self.assertEqual(new, [3, 0, 0, 1, 0])

    def test_saving_tells_of_a_file_that_was_corrected_meanwhile(self):
        file = self.home / "amp.brd"
        file.write_text(BOARD_FILE)
        self.ask("open_board", filePath=str(file))
        told = ["warnings" in self.run_command("save_to_cloud", name="amp")]
        file.write_text(BOARD_FILE + "\n")
        told.append("warnings" in self.run_command("save_to_cloud"))
        file.unlink()
        told.append("warnings" in self.run_command("save_to_cloud"))
        self.assertEqual(told, [False, True, False])

    def test_a_saved_design_is_saved_where_it_is(self):
        self.ask("create_cloud_folder", folderName="Audio/Boards")
        self.open("amp.sch", SCHEMATIC_FILE)
        project = self.ask("save_to_cloud", name="Amp", folderPath="Audio/Boards")["project"]
        cases = [
            ({}, "Audio/Boards", 2),
            ({"name": "Amp", "projectName": project}, "Audio/Boards", 3),  # as the catalogue's example does
            ({"name": "amp v3"}, "Audio/Boards", 4),  # as Fusion shows the name
            ({"folderPath": "audio/boards"}, "Audio/Boards", 5),
            ({"folderPath": "Audio/New"}, "Audio/New", 1),
            ({"name": "Amp 2"}, "", 1),
        ]
        for args, folder, version in cases:
            with self.subTest(args):
                saved = self.ask("save_to_cloud", **args)
                files = {file["id"]: file["folder"] for file in self.ask("walk_cloud_tree")["files"]}
                self.assertEqual((files[saved["fileId"]], saved["versionNumber"]), (folder, version))

    def test_files_in_the_cloud_that_share_a_name_are_asked_for(self):
        """Nothing is opened, and no design becomes another one's next version."""
        for folder in ("Audio", "Video"):
            self.open("PCB.brd", BOARD_FILE)
            self.ask("save_to_cloud", folderPath=folder)
            self.ask("close_document")
        refusal = self.refused("open_cloud_file", fileName="pcb")
        self.assertEqual(refusal["errorCode"], "ambiguous_cloud_file")
        audio, video = refusal["candidates"]
        self.assertTrue(audio["folder"].endswith("/Audio") and video["folder"].endswith("/Video"), refusal)
        self.ask("open_cloud_file", fileId=video["fileId"])
        self.ask("close_document")

        self.open("PCB.sch", SCHEMATIC_FILE)
        refusal = self.refused("save_to_cloud", folderPath="Audio")
        self.assertEqual((refusal["errorCode"], refusal["candidates"]), ("name_taken", [audio]))
        self.assertFalse(self.app.activeDocument.isSaved)
        self.open("PCB.brd", BOARD_FILE)
        saved = self.ask("save_to_cloud", folderPath="Audio", nextVersionOf=audio["fileId"])
        self.assertEqual((saved["fileId"], saved["versionNumber"]), (audio["fileId"], 2))

    def test_of_projects_that_share_a_name_one_is_asked_for(self):
        for name in ("Audio", "audio"):
            self.app.data.dataProjects.add(name)
        self.open("amp.sch", SCHEMATIC_FILE)
        refusal = self.refused("save_to_cloud", projectName="AUDIO")
        self.assertEqual(refusal["errorCode"], "ambiguous_project")
        wanted = refusal["candidates"][1]
        self.assertEqual(self.ask("save_to_cloud", projectName=wanted["id"])["project"], wanted["name"])

    def test_a_design_is_saved_whole_whatever_shows_it(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        self.ask("show_2d_board", make=True)
        for version, view in enumerate(("schematic", "2d_board", "3d_board"), 1):
            with self.subTest(view):
                self.ask(f"show_{view}")
                drawings = [one for one in self.session.documents if one.drawing]
                for document in drawings:
                    self.session.mark_modified(document)
                shown = self.id_in_front()
                self.ask("save_to_cloud", documentId=shown, **({"folderPath": "Audio"} if version == 1 else {}))
                self.assertEqual([(one.version, one.modified) for one in drawings], [(version, False)] * 2)
        self.ask("save_to_cloud", documentName="amp")  # so the 3D board is called, too
        self.assertIn("'copy' now", self.run_command("save_to_cloud", name="copy")["_hint"])
        files = {(file["name"], file["fileExtension"], file["folder"]) for file in self.ask("walk_cloud_tree")["files"]}
        places = [("amp", "Audio"), ("copy", "")]
        self.assertEqual(files, {(name, kind, folder) for name, folder in places for kind in ("fsch", "fbrd")})

    def test_a_board_that_is_made_for_a_saved_schematic_belongs_to_it(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        self.ask("save_to_cloud", folderPath="Audio")
        self.ask("show_2d_board", make=True)
        self.assertEqual(self.ask("board_info", documentName="amp")["summary"]["componentCount"], 2)
        self.assertEqual(self.ask("save_to_cloud")["folder"], "Audio")

    def test_a_version_keeps_the_region_of_its_hub(self):
        with unittest.mock.patch.object(type(self.app.data), "findFileById", return_value=None) as find:
            missing = self.refused("open_by_urn", urn="urn:adsk.wipemea:fs.file:vf.Ab?version=4")
        find.assert_called_once_with("urn:adsk.wipemea:dm.lineage:Ab")
        self.assertEqual(missing["errorCode"], "file_not_found")

    def test_folders_and_searches(self):
        self.assertFalse(self.ask("create_cloud_folder", folderName="A/B")["existed"])
        self.assertTrue(self.ask("create_cloud_folder", folderName="a/b")["existed"])
        self.open("amp.sch", SCHEMATIC_FILE)
        self.ask("save_to_cloud", folderPath="A/B")
        found = self.ask("search_cloud_files", query="AM")
        self.assertEqual([(file["name"], file["folder"]) for file in found["files"]], [("amp", "A/B")])
        self.assertTrue(found["complete"])
        self.assertEqual(self.ask("walk_cloud_tree", folderPath="A")["count"], 1)
        self.assertEqual(self.ask("list_installed_libraries")["libraries"], [])
        self.assertEqual(self.refused("save_to_cloud", projectName="Nowhere")["errorCode"], "project_not_found")

    def test_clean_up_deletes_nobodys_work(self):
        files = {}
        opens = {"productType": "SchematicProductType", "whose": "program"}
        saves = [
            ("ours", opens, [{}]),
            ("users", None, [{}]),
            ("edited", opens, [{"description": "Imported by Zurn"}, {"description": "my fix"}]),
            ("open", None, [{"description": "Imported by Zurn"}]),
        ]
        for name, opens, versions in saves:
            path = self.home / f"{name}.sch"
            path.write_text(SCHEMATIC_FILE, "utf-8")
            self.ask("execute_text_command", command=f"Document.newDesignFromLocal {path}", opens=opens)
            for version in versions:
                files[name] = self.ask("save_to_cloud", **version)["fileId"]
            if name != "open":
                self.ask("close_document", name=name)
        self.assertEqual({file["name"] for file in self.ask("cleanup_cloud_files")["candidates"]}, {"ours", "open"})
        cleaned = self.ask("cleanup_cloud_files", files=list(files.values()))
        self.assertEqual([file["name"] for file in cleaned["deleted"]], ["ours"])
        self.assertEqual(len(cleaned["kept"]), 3)


class Electronics(CommandsTest):
    def show(self, view, **args):
        """What is in front after the command; Fusion switches once its main thread has time."""
        answer = self.run_command(f"show_{view}", **args)
        self.assertEqual(answer["documentId"], self.id_in_front())
        return answer["data"]["activeDocument"], answer["data"]["productType"]

    def test_the_views_of_a_design(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        self.assertEqual(self.show("2d_board", make=True), ("amp", "BoardProductType"))
        self.assertEqual(self.show("schematic"), ("amp", "SchematicProductType"))
        self.assertEqual(self.show("3d_board"), ("amp", "DesignProductType"))
        self.assertEqual(self.ask("board_info")["summary"]["componentCount"], 2)
        self.assertEqual(self.ask("get_app_state")["productType"], "DesignProductType")
        self.open("parts.lbr", LIBRARY_FILE)
        self.assertEqual(self.show("2d_board", documentName="amp"), ("amp", "BoardProductType"))

    def test_looking_makes_no_drawing_that_the_design_lacks(self):
        for file, text, lacks in [
            ("pre.sch", SCHEMATIC_FILE, {"2d_board": "no_board", "3d_board": "no_board"}),
            ("amp.brd", BOARD_FILE, {"schematic": "no_schematic"}),
        ]:
            self.open(file, text)
            tabs = self.names()
            for saved in (False, True):
                for view, code in lacks.items():
                    with self.subTest(file, view=view, saved=saved):
                        answer = self.refused(f"show_{view}")
                        self.assertEqual(answer["errorCode"], code)
                        self.assertIn('"make": true', answer["_hint"])
                        self.assertEqual(len(self.names()), len(tabs))
                if not saved:
                    self.ask("save_to_cloud", documentId=self.id_in_front())
        self.assertEqual(self.show("schematic", make=True)[1], "SchematicProductType")

    def test_a_verb_that_only_reads_ends_no_command_of_the_users(self):
        self.open("amp.brd", BOARD_FILE)
        self.session.active_command = "ElectronMove"
        turn = {"id": "report", "keepsTab": True, "givesBack": True}
        self.assertEqual(self.refused("show_3d_board", turn=turn)["errorCode"], "user_command_running")
        self.assertEqual(self.session.active_command, "ElectronMove")
        self.ask("show_3d_board")  # for whoever asks for that view

    def test_the_way_back_from_the_3d_board_of_a_saved_design(self):
        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)
        self.show("3d_board")
        self.assertEqual(self.show("2d_board"), ("charger v1", "BoardProductType"))

    def test_editor_commands(self):
        error = self.refused("electron_run", command="EDIT x.sym")["error"]
        self.assertIn("not in electronics editor (current: design)", error.lower())
        self.open("amp.sch", SCHEMATIC_FILE)
        cases = [
            ("MOVE 'R1'", "interactive_command"),
            ("WINDOW FIT; add R;", "interactive_command"),
            ("MOVE 'R1' (10 20);", None),
            ("VALUE 'R1' 'a; ADD';", None),
        ]
        for command, code in cases:
            with self.subTest(command):
                answer = self.run_command("electron_run", command=command, confirm="yes")
                self.assertEqual(answer.get("errorCode"), code)
        self.assertEqual(self.copy().content.find("parts/part").get("value"), "a; ADD")
        with mock.patch.object(self.app, "executeTextCommand", wraps=self.app.executeTextCommand) as typed:
            self.assertEqual(self.ask("electron_select", names=["R1", "R2"])["selected"], ["R1", "R2"])
        typed.assert_called_with("Electron.run SHOW 'R1' 'R2'")
        self.assertEqual(self.ask("electron_zoom", factor=2, steps=3)["frames"], 3)

    def test_a_caller_names_the_persons_design_that_he_changes(self):
        self.open("ours.sch", SCHEMATIC_FILE)
        self.open_by_hand("his.sch", SCHEMATIC_FILE)
        cases = [
            ("WINDOW FIT; disp ALL", {}, None),
            ("WINDOW FIT; DELETE 'R1';", {}, "document_not_named"),
            ("VALUE 'R1' '2k';", {"expectDocument": "his"}, None),
        ]
        for command, names, code in cases:
            with self.subTest(command):
                answer = self.run_command("electron_run", command=command, fromCaller=True, **names)
                self.assertEqual(answer.get("errorCode"), code)

    def test_a_designs_other_documents_stand_for_its_drawings(self):
        self.open("amp.brd", BOARD_FILE)
        self.ask("show_3d_board")
        self.ask("electron_run", command="RATSNEST;", expectDocument=self.id_in_front())
        project = self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)["documentId"]
        refusal = self.refused("electron_run", command="RATSNEST;", expectDocument=project)
        self.assertEqual([one["kind"] for one in refusal["candidates"]], ["schematic", "board"])

    def test_a_failed_command_leaves_the_users_questions_alone(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        sent = []
        real = self.app.executeTextCommand
        self.app.executeTextCommand = lambda command: (sent.append(command), real(command))[1]
        self.addCleanup(self.app.__dict__.pop, "executeTextCommand")
        self.refused("electron_run", command="NONSENSE", confirm="yes")
        self.assertEqual(sent[-1], "Electron.run SET CONFIRM OFF;")


class Sources(CommandsTest):
    def test_the_source_of_what_the_extension_says(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        path = self.ask("export_eagle_source", outputPath=str(self.home / "new/copy.sch"))["path"]
        self.assertIn(b'<part name="R1"', Path(path).read_bytes())
        missing = self.refused("export_eagle_source", outputPath=f"{self.home}/x.brd")
        self.assertEqual(missing["errorCode"], "view_not_open")

    def test_an_export_that_is_refused_leaves_the_old_file_alone(self):
        self.open("parts.lbr", LIBRARY_FILE)
        old = self.home / "old.brd"
        old.write_text("yesterday's")
        for command in ["export_eagle_source", "export_step", "export_stl", "export_board_image"]:
            with self.subTest(command):
                self.refused(command, outputPath=str(old))
                self.assertEqual(old.read_text(), "yesterday's")

    def test_a_source_leaves_the_users_files_beside_it(self):
        self.open("amp.brd", BOARD_FILE)
        ours, users = self.home / "ours.brd", ["routed by hand", "routed again"]
        for text in users:
            ours.write_text(text)
            backup = self.ask("export_eagle_source", outputPath=str(ours))["backup"]
            self.assertEqual(Path(backup).read_text(), text)
        self.assertIsNone(self.ask("export_eagle_source", outputPath=str(ours))["backup"])
        self.assertEqual(sorted(path.read_text() for path in self.home.glob("ours.brd*.bak")), sorted(users))

    def test_board_facts(self):
        self.open("amp.brd", BOARD_FILE)
        summary = self.ask("board_info")["summary"]
        self.assertEqual((summary["componentCount"], summary["copperLayers"]), (4, 4))
        placed = self.ask("export_cpl", outputPath=f"{self.home}/cpl.csv")
        self.assertEqual((placed["topCount"], placed["bottomCount"]), (1, 1))
        self.assertEqual(
            Path(placed["path"]).read_text(),
            "Designator,Mid X,Mid Y,Layer,Rotation\nR1,9.1500mm,5.0000mm,Top,0\nR2,19.9926mm,4.6500mm,Bottom,90\n",
        )
        rules = self.ask("set_design_rules", action="show")
        self.assertEqual((rules["description"], rules["rules"]["msWidth"]), ("My 'rules'", "0.15mm"))
        exported = self.ask("set_design_rules", action="export", outputPath=f"{self.home}/r.dru")
        self.assertIn("msWidth = 0.15mm\n", Path(exported["path"]).read_text())

    def test_which_footprints_are_soldered(self):
        paste, bare, drawn = {"layer": "1"}, {"layer": "1", "cream": "no"}, {"layer": "31"}
        for name, shapes, soldered in (
            ("a chip", [("smd", paste), ("smd", bare)], True),
            ("a chip that draws its stencil", [("smd", bare), ("polygon", drawn)], True),
            ("a fiducial or test pad", [("smd", bare)], False),
            ("a card's edge with holes for its screw", [("smd", bare), ("pad", {"drill": "2.6"})], False),
            ("a plug", [("pad", {"drill": "1"}), ("pad", {"drill": "1"})], True),
            ("a wire's hole", [("pad", {"drill": "1"})], True),
            ("a screw's hole", [("pad", {"drill": "2.5"})], False),
        ):
            with self.subTest(name):
                package = Element("package")
                for tag, attributes in shapes:
                    SubElement(package, tag, attributes)
                self.assertEqual(has_solder(package), soldered)

    def test_which_parts_are_fitted(self):
        for case in json.loads((Path(__file__).parents[1] / "support/fitted_parts.json").read_text()):
            with self.subTest(**case):
                element = Element("element", name=case.get("name", "R1"), value=case.get("value", ""))
                for name, value in case["attributes"].items():
                    SubElement(element, "attribute", name=name, value=value)
                self.assertEqual(is_fitted(element, "EXCLUDE_FROM_POS"), case["fitted"])
                SubElement(element, "attribute", name="EXCLUDE_FROM_POS", value="yes")
                self.assertFalse(is_fitted(element, "EXCLUDE_FROM_POS"))
                self.assertFalse(is_fitted(Element("element", populate="no"), "EXCLUDE_FROM_POS"))

    def test_pictures_of_board_layers(self):
        self.open("amp.brd", BOARD_FILE)
        wanted = {"outputPath": f"{self.home}/b.png", "preset": "top", "dpi": 150, "mirror": True}
        answer = self.run_command("export_board_image", **wanted)
        self.assertEqual((answer["success"], answer["dpi"]), (True, 150), answer)
        self.assertTrue(Path(answer["data"]["path"]).read_bytes().startswith(png.SIGNATURE))
        self.assertIn("board_outline", self.ask("export_board_image", listPresets=True)["presets"])
        self.assertEqual(self.refused("export_board_image", outputPath="x.png", preset="nope")["errorCode"], "bad_args")
        self.ask("show_3d_board")
        silk = self.ask("take_silkscreen_screenshot", outputPath=f"{self.home}/silk.png", layer="bottom")
        self.assertTrue(Path(silk["path"]).exists())
        self.assertEqual(self.app.activeProduct.productType, "DesignProductType")

    def test_design_rules_are_loaded(self):
        self.open("amp.brd", BOARD_FILE)
        board = self.id_in_front()
        self.ask("show_3d_board")
        applied = self.run_command("set_design_rules")
        self.assertIn("JLCPCB, 4 copper layers", applied["data"]["description"])
        self.assertEqual(applied["documentId"], board)
        rules = self.ask("set_design_rules", action="show")["rules"]
        self.assertEqual((rules["msWidth"], rules["layerSetup"]), ("0.1mm", "(1*2+3*16)"))
        self.open_by_hand("his.brd", BOARD_FILE)
        self.assertEqual(self.refused("set_design_rules")["errorCode"], "document_not_named")
        self.assertEqual(self.ask("set_design_rules", action="show")["rules"]["msWidth"], "0.15mm")
        self.ask("set_design_rules", expectDocument="his")

    def test_a_library_as_a_script_names_its_parts_first(self):
        self.open("parts.lbr", LIBRARY_FILE)
        exported = self.ask("export_lbr", outputPath=f"{self.home}/parts.scr")
        self.assertIn("'R.sym'", exported["preview"][:500])
        self.refused("export_lbr", outputPath=f"{self.home}/parts.lbr")
        self.assertTrue((self.home / "parts.lbr").read_text().startswith("<?xml"))
        self.open("amp.sch", SCHEMATIC_FILE)
        self.assertEqual(self.refused("export_lbr", outputPath=f"{self.home}/x.scr")["errorCode"], "no_library")

    def test_without_a_design_the_answer_says_what_is_open(self):
        self.open("parts.lbr", LIBRARY_FILE)
        answer = self.refused("show_schematic")
        self.assertIn("open or create an electronics design", answer["error"])
        self.assertEqual([row["name"] for row in answer["documentHygiene"]["documents"]], ["Untitled", "parts"])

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


class Models(CommandsTest):
    def test_a_model_goes_out_and_comes_in_again(self):
        self.open("amp.brd", BOARD_FILE)
        self.ask("show_3d_board")
        bodies = self.ask("inspect_bodies")
        self.assertGreater(bodies["bodies"], 0)
        exported = self.ask("export_step", outputPath=f"{self.home}/out/amp.step")
        self.assertGreater(exported["fileSize"], 0)
        self.assertGreater(self.ask("export_stl", outputPath=f"{self.home}/amp.stl")["fileSize"], 0)
        self.ask("import_step", filePath=exported["path"])
        here = self.ask("inspect_bodies")["items"][0]
        self.ask("import_step", filePath=exported["path"], at=[10, 0, 5], rotation=[0, 0, 90])
        there = self.ask("inspect_bodies")["items"][0]
        self.assertAlmostEqual(there["minMm"][2], here["minMm"][2] + 5, 3)
        self.assertAlmostEqual(there["sizeMm"][0], here["sizeMm"][1], 3)
        self.assertEqual(self.refused("import_step", filePath="/no/such.step")["errorCode"], "file_not_found")

    def test_nobody_passes_on_the_persons_model_by_naming_none(self):
        self.open("amp.brd", BOARD_FILE)
        self.ask("show_3d_board")
        asked = {"outputPath": f"{self.home}/amp.step", "fromCaller": True}
        self.ask("export_step", **asked)
        self.session.new_design()
        self.assertEqual(self.refused("export_step", **asked)["errorCode"], "document_not_named")
        self.ask("export_step", **asked, documentName="amp")

    def test_pictures_of_what_is_shown(self):
        for name, text in [(None, None), ("amp.sch", SCHEMATIC_FILE)]:
            if name:
                self.open(name, text)
            path = self.ask("take_screenshot", outputPath=f"{self.home}/shown.png")["path"]
            self.assertTrue(Path(path).read_bytes().startswith(png.SIGNATURE))

    def test_a_3d_design_is_needed(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        for command in ["inspect_bodies", "export_step", "export_dxf"]:
            self.refused(command, outputPath=f"{self.home}/x")
        self.session.new_design()  # somebody else's, and in front
        for name in ["amp", "case"]:
            self.refused("export_step", documentName=name, outputPath=f"{self.home}/x")


if __name__ == "__main__":
    unittest.main()
