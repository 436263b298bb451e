"""The add-in's commands that open and close documents: whose work each one holds, and what becomes of that."""

import io
import json
import shutil
import unittest
import zipfile
from unittest import mock

from commands_support import BOARD_FILE, CommandsTest
from support import LIBRARY_FILE, SCHEMATIC_FILE

import adsk.core
import hub_designs
from zurn_bridge import closing, open_documents, unsaved_work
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
                self.assertIn(self.id_in_front(), [row["documentId"] for row in refusal["candidates"]])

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
    def write(self, text, folder="."):
        """Into the board's file, as a tool does."""
        path = self.home / folder / "amp.brd"
        path.parent.mkdir(exist_ok=True)
        path.write_text(text, "utf-8")
        return str(path)

    def test_a_file_that_is_opened_anew_closes_what_verbs_had_opened_of_it(self):
        """Unless that is somebody else's, or has unsaved changes of which the file wasn't made.

        Then both stay open, and the answer says so.
        """

        def opened():
            self.ask("open_board", filePath=self.write(BOARD_FILE))

        def changed():
            opened()
            self.ask("electron_run", command="MOVE 'R1' (3 3);")

        def exported():  # to the file that a tool then replaces
            changed()
            self.ask("export_eagle_source", documentName=self.id_in_front(), outputPath=str(self.home / "amp.brd"))

        def saved():
            changed()
            self.ask("save_to_cloud", documentId=self.id_in_front(), folderPath="Audio")

        def by_hand():
            self.open_by_hand("amp.brd", BOARD_FILE)

        def by_another_agent():
            self.caller = "Ann"
            opened()
            self.caller = "Bob"

        gives_way, kept = (opened, exported, saved), (changed, by_hand, by_another_agent)
        known = set()
        for bring_up, stays in (*((one, False) for one in gives_way), *((one, True) for one in kept)):
            with self.subTest(bring_up.__name__):
                bring_up()
                first, first_id = self.app.activeDocument, self.id_in_front()
                path = self.write(BOARD_FILE.replace("22k", "33k"))
                answer = self.run_command("open_board", filePath=path)
                self.assertEqual((first.isValid, first_id in str(answer.get("warnings"))), (stays, stays))
                copies = {path.parent for path in (self.home / ".zurn/recovery/fusion").glob("*/amp.fbrd")}
                self.assertEqual(len(copies - known), bring_up == exported)
                known |= copies
                self.assertEqual(self.ask("open_board", filePath=path)["documentId"], answer["data"]["documentId"])
                for tab in open_documents.open_tabs(self.app)[1:]:
                    tab.close(False)

    def test_who_works_on_is_told_that_the_file_was_written_anew(self):
        path = self.write(BOARD_FILE)
        self.ask("open_board", filePath=path)
        for text, is_newer in ((BOARD_FILE.replace("10k", "33k"), True), (BOARD_FILE, False)):
            self.write(text)
            self.assertEqual(self.ask("document_info")["openDocuments"][1]["fileIsNewer"], is_newer)
            told = self.run_command("board_info", expectDocument="amp", turn={"id": text})
            self.assertEqual("written anew" in told.get("versionWarning", ""), is_newer)
        self.ask("electron_run", command="MOVE 'R1' (3 3);")
        written = self.ask("export_eagle_source", documentName="amp", outputPath=path)
        self.assertEqual(self.ask("open_board", filePath=written["path"])["documentId"], self.id_in_front())

    def test_a_correction_becomes_the_next_version_of_its_design(self):
        """Wherever the tool has written it. What it takes the place of closes, and its schematic stays."""
        for folder in (".", "out"):
            with self.subTest(folder):
                for name, text in (("amp.sch", SCHEMATIC_FILE), ("amp.brd", BOARD_FILE)):
                    (self.home / name).write_text(text)
                    self.ask("open_design", filePath=str(self.home / name))
                self.ask("save_to_cloud", folderPath=f"Boards {folder}")
                self.ask("export_eagle_source", documentName="amp", outputPath=str(self.home / "amp.brd"))
                corrected = self.write((self.home / "amp.brd").read_text().replace("10k", "33k"), folder)
                document = self.ask("open_board", filePath=corrected)["documentId"]
                self.assertEqual(self.refused("board_info", documentName="amp")["errorCode"], "ambiguous_document")
                taken = self.refused("save_to_cloud", documentId=document, folderPath=f"Boards {folder}")
                self.ask("save_to_cloud", documentId=document, nextVersionOf=taken["nextVersionOf"])
                self.assertEqual(self.names(), ["Untitled", "amp v1", "amp v2"])
                self.assertEqual(self.run_command("board_info", documentName="amp")["documentId"], document)
                self.ask("close_document", name="amp", fromCaller=True)

    def test_who_saves_a_correction_learns_what_it_lacks_of_the_cloud(self):
        """Such as what was done in Fusion after the file was opened."""
        path = self.write(BOARD_FILE)
        self.ask("open_board", filePath=path)
        self.ask("electron_run", command="MOVE 'R1' (3 3);")
        self.ask("save_to_cloud", folderPath="Boards")
        self.write(BOARD_FILE.replace("10k", "22k"))
        corrected = self.ask("open_board", filePath=path)["documentId"]
        refusal = self.refused("save_to_cloud")
        self.assertEqual((refusal["errorCode"], refusal["candidates"][0]["folder"]), ("name_taken", "Boards"))
        self.assertIn("version 1 has changes that this one lacks", refusal["error"])
        self.ask("replace_earlier", documentId=corrected, file=path, madeAnew=True)  # what it lacks was left out
        self.assertNotIn("lacks", self.refused("save_to_cloud")["error"])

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
