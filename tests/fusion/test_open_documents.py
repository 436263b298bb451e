"""Which document a caller's name means, which documents are one design, and that a verb's steps stay with it."""

import itertools
import pathlib
import unittest
from unittest import mock

from commands_support import BOARD_FILE, CommandsTest
from support import LIBRARY_FILE, SCHEMATIC_FILE

import hub_designs
from zurn_bridge import (
    callers_work,
    callers_work_file,
    clock,
    design_documents,
    files_on_disk,
    meant_by_name,
    meant_without_name,
    open_documents,
)
from zurn_bridge.refusals import Refused

AMBIGUOUS = "ambiguous_document"
ASKED = ["document_not_named"] * 2
REFUSED = [AMBIGUOUS] * 2
REOPENED = ["Boards/amp", AMBIGUOUS]
PSU = ["Boards/psu"] * 2
OWN = ["Boards/amp"] * 2
OLD = ["Old/amp"] * 2


class OpenDocumentsTest(CommandsTest):
    def open_saved(self, name, folder, text=BOARD_FILE, versions=1):
        """Its documentId."""
        self.open("saved.lbr" if text == LIBRARY_FILE else "saved.brd", text)
        for _ in range(versions):
            self.ask("save_to_cloud", documentId=self.in_front(), name=name, folderPath=folder)
        return self.in_front()

    def open_from(self, folder, name, text):
        """As the program opens files of the disk."""
        path = self.home / folder / name
        path.parent.mkdir(exist_ok=True)
        path.write_text(text, "utf-8")
        self.ask("open_design", filePath=str(path))
        return self.app.activeDocument

    def in_front(self):
        return open_documents.identity(self.app.activeDocument)

    def found(self, name):
        """A documentId, or the code of the refusal."""
        try:
            document = meant_by_name.verbs_design(self.app, name)
        except Refused as refused:
            return refused.answer["errorCode"]
        return document and open_documents.identity(document)


class Names(OpenDocumentsTest):
    def test_a_name_means_one_design_whatever_is_in_front(self):
        saved = self.open_saved("amp", "Audio", versions=2)
        called_v2 = self.open_saved("amp v2", "Audio")
        self.open("Head_Amp.brd", BOARD_FILE)  # as Fusion opens "Head Amp.brd"
        head = self.in_front()
        self.open("psu.lbr", LIBRARY_FILE)
        psu = self.open_saved("psu", "Power")
        cases = [
            ("amp", saved),
            ("amp v2", called_v2),  # and the title of the first one's tab
            ("AMP_v2", called_v2),
            ("Amp", saved),
            ("amp v1", None),
            ("amp v2 v1", None),
            ("Head Amp", head),
            ("psu", psu),  # a library is no rival
            (saved, saved),
            ("am", None),
        ]
        for front in (saved, called_v2, psu):
            self.ask("activate_document", name=front)
            for name, meant in cases:
                with self.subTest(name, front=front):
                    self.assertEqual(self.found(name), meant)
            self.assertEqual(self.found(None), front)

    def test_every_command_refuses_a_name_of_two_designs_and_lists_them(self):
        first, second = self.open_saved("amp", "Audio"), self.open_saved("amp", "Video")
        self.session.mark_modified(self.session.active)
        cases = [
            ("board_info", {"expectDocument": "amp"}),
            ("export_step", {"documentName": "amp", "outputPath": f"{self.home}/amp.step"}),
            ("activate_document", {"name": "amp"}),
            ("save_to_cloud", {"documentName": "amp"}),
            ("close_document", {"name": "amp", "save": False}),
        ]
        for command, args in cases:
            with self.subTest(command):
                refusal = self.refused(command, **args)
                self.assertEqual(refusal["errorCode"], AMBIGUOUS)
                told = [(one["documentId"], one["isModified"], one["inFront"]) for one in refusal["candidates"]]
                self.assertEqual(told, [(first, False, False), (second, True, True)])
        self.assertEqual(refusal["candidates"][0]["folder"], "Audio")
        self.ask("close_document", name=refusal["candidates"][1]["documentId"], save=False)
        self.assertEqual(self.found("amp"), first)

    def test_of_one_designs_documents_the_command_takes_its_kind(self):
        self.open_from("old", "amp.sch", SCHEMATIC_FILE)
        self.open_from("old", "amp.brd", BOARD_FILE)
        self.assertEqual(self.ask("board_info", documentName="amp")["summary"]["componentCount"], 4)
        answer = self.ask("activate_document", name="amp", productType="SchematicProductType")
        self.assertEqual(answer["productType"], "SchematicProductType")

    def called(self, name):
        return [row for row in self.ask("document_info")["openDocuments"] if row["name"] == name]

    def test_a_designs_name_closes_all_of_it_or_nothing(self):
        for name in ("amp", "psu"):
            self.open_from("old", f"{name}.sch", SCHEMATIC_FILE)
            self.open_from("old", f"{name}.brd", BOARD_FILE)
        self.ask("show_schematic")
        self.ask("electron_run", command="VALUE 'R1' '2k';", expectDocument="psu", fromCaller=True)
        for flags in ({}, {"save": True}, {"save": False}):
            self.refused("close_document", name="psu", **flags)
        self.ask("close_document", name="amp")
        self.assertEqual((len(self.called("amp")), len(self.called("psu"))), (0, 2))

    def test_without_a_name_both_halves_of_the_callers_design_close(self):
        self.open_from("old", "amp.sch", SCHEMATIC_FILE)
        self.open_from("old", "amp.brd", BOARD_FILE)
        self.ask("close_document", fromCaller=True)
        self.assertEqual(self.called("amp"), [])

        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "amp").id)
        self.ask("show_schematic")
        self.ask("electron_run", command="NET N1 (0 0) (1 0);")
        self.ask("show_2d_board")
        self.assertIn("amp", self.ask("close_document", save=True, fromCaller=True)["saved"])
        self.assertEqual(self.called("amp"), [])

    def test_letter_case_tells_the_agents_board_from_the_users_schematic(self):
        self.open("Amp.brd", BOARD_FILE)
        self.open("amp.sch", SCHEMATIC_FILE)
        self.assertEqual(self.ask("activate_document", name="Amp")["productType"], "BoardProductType")

    def test_a_file_that_is_opened_anew_takes_the_place_of_its_copy(self):
        """Once all that was done there is saved."""
        self.open_from("old", "amp.sch", SCHEMATIC_FILE)
        self.open_from("old", "amp.brd", BOARD_FILE)
        self.ask("show_3d_board")
        self.ask("show_2d_board")
        self.ask("electron_run", command="MOVE 'R1' (3 3);")
        self.ask("save_to_cloud", folderPath="Audio")
        self.ask("electron_run", command="RATSNEST;")
        self.session.mark_modified(self.session.active)  # as it does where there are pours
        new = open_documents.identity(self.open_from("old", "amp.brd", BOARD_FILE.replace("22k", "33k")))
        self.assertEqual(self.run_command("board_info", documentName="amp")["documentId"], new)
        self.assertEqual(len(open_documents.open_tabs(self.app)), 3, "its schematic stays")
        self.ask("save_to_cloud", folderPath="Video")
        self.ask("electron_run", command="MOVE 'R1' (3 3);")
        for is_saved in (False, True):  # the file is still the older version
            with self.subTest(is_saved=is_saved):
                refusal = self.refused("open_board", filePath=f"{self.home}/old/amp.brd")
                self.assertEqual((refusal["errorCode"], refusal["documentId"]), ("open_document_has_changes", new))
                self.ask("save_to_cloud", documentId=new)

    def test_a_corrected_board_stays_when_its_schematics_file_is_opened_again(self):
        self.open_from("old", "amp.sch", SCHEMATIC_FILE)
        self.open_from("old", "amp.brd", BOARD_FILE)
        board = self.in_front()
        self.ask("electron_run", command="MOVE 'R1' (3 3);")
        self.ask("save_to_cloud")
        refusal = self.refused("open_schematic", filePath=f"{self.home}/old/amp.sch")
        self.assertEqual(refusal["errorCode"], "open_document_has_changes")
        self.assertTrue(open_documents.identified(self.app, board))

    def test_a_library_gives_way_to_a_design_but_not_to_another_persons(self):
        """Else closing or saving his library hits a design that he has never seen."""
        self.open_by_hand("amp.brd", BOARD_FILE)
        self.open_from("old", "amp.lbr", LIBRARY_FILE)

        def shows():
            self.ask("activate_document", name="amp")
            return open_documents.kind_of(self.app.activeDocument)

        self.assertEqual(self.refused("close_document", name="amp")["errorCode"], AMBIGUOUS)  # whose it is isn't known
        self.caller = "A"
        self.assertEqual(shows(), "board")
        callers_work._noted.notes.clear()
        self.open_from("old", "amp.lbr", LIBRARY_FILE)
        self.assertEqual(shows(), "library")
        self.ask("set_design_rules", documentName="amp")  # a library has none
        self.assertEqual(shows(), "board")

    def test_the_name_of_a_closed_design_means_nobodys_enclosure_or_library(self):
        """Else his half-done work is saved or closed."""

        def enclosure():
            self.app.documents.add(0)
            folders = self.app.data.activeProject.rootFolder.dataFolders
            self.app.activeDocument.saveAs("amp", folders.add(f"Cases {folders.count}"), "", "")

        def by_agent(board):
            for tab in open_documents.open_tabs(self.app):  # he has looked at all that is open
                self.ask("activate_document", name=open_documents.identity(tab))
            self.ask("close_document", documentId=board, save=False, fromCaller=True)

        def by_person(board):
            open_documents.identified(self.app, board).close(False)

        steps = (
            ("save_to_cloud", {"documentName": "amp"}),
            ("export_step", {"documentName": "amp", "outputPath": f"{self.home}/amp.step"}),
            ("close_document", {"name": "amp", "save": True, "fromCaller": True}),
        )
        cases = itertools.product(("A", ""), (enclosure, lambda: self.open_by_hand("amp.lbr", LIBRARY_FILE)), (0, 1))
        for self.caller, opens_his, is_there_before in cases:
            for closes in (by_agent, by_person):
                with self.subTest(caller=self.caller, his=opens_his, first=is_there_before, closed=closes):
                    callers_work._noted.notes.clear()
                    if is_there_before:
                        opens_his()
                    closes(open_documents.identity(self.open_from("old", "amp.brd", BOARD_FILE)))
                    if not is_there_before:
                        opens_his()
                    self.session.mark_modified(self.session.active)
                    his = self.app.activeDocument
                    for command, args in steps:
                        refusal = self.refused(command, **args)
                        told = [one["documentId"] for one in refusal["candidates"]]
                        self.assertEqual((refusal["errorCode"], told), (AMBIGUOUS, [open_documents.identity(his)]))
                    self.assertTrue(his.isModified)
                    self.ask("activate_document", name=open_documents.identity(his))
                    self.ask("activate_document", name="amp")  # which means his from then on
                    his.close(False)

    def test_the_callers_import_comes_before_his_enclosure_of_that_name(self):
        for self.caller in ("A", ""):
            with self.subTest(self.caller):
                self.app.documents.add(0)
                folders = self.app.data.activeProject.rootFolder.dataFolders
                self.app.activeDocument.saveAs("amp", folders.add(f"Cases {folders.count}"), "", "")
                self.ask("inspect_bodies", documentName="amp")
                enclosure = self.app.activeDocument
                self.open_by_hand("Untitled7.brd", BOARD_FILE)
                imported = self.in_front()
                self.ask("note_opened", documentId=imported, calledAs="amp")
                self.assertEqual(self.ask("open_design", name="amp")["documentId"], imported)
                saved = self.run_command("save_to_cloud", documentName="amp", folderPath=f"For {self.caller or 0}")
                self.assertEqual(saved["documentId"], imported)
                for document in (enclosure, self.app.activeDocument):
                    document.close(False)

    def test_a_variant_that_another_caller_has_saved_is_not_what_one_works_on(self):
        self.caller = "Ann"
        self.open_saved("amp", "Boards")
        self.ask("set_design_rules", documentName="amp")
        self.caller = "Bob"
        self.ask("save_to_cloud", documentName="amp", name="amp mini")
        self.caller = "Ann"
        refusal = self.refused("set_design_rules")
        self.assertEqual((refusal["errorCode"], refusal["closed"]["name"]), ("document_not_named", "amp"))
        self.assertIn("fusion_open_design", self.refused("set_design_rules", documentName="amp")["_hint"])

    def test_the_callers_library_is_meant_beside_a_persons_board_of_that_name(self):
        self.caller = "A"
        self.open_by_hand("amp.brd", BOARD_FILE)
        board = self.in_front()
        self.open("amp.lbr", LIBRARY_FILE)
        library = self.in_front()
        self.ask("activate_document", name=library)
        steps = (
            ("take_screenshot", {"outputPath": f"{self.home}/shown.png"}),
            ("electron_run", {"command": "WINDOW FIT;"}),
            ("save_to_cloud", {"folderPath": "Libraries"}),
        )
        for command, args in steps:
            self.run_command(command, expectDocument="amp", **args)
            self.assertFalse(open_documents.identified(self.app, board).isSaved, command)
        self.assertTrue(open_documents.identified(self.app, library).isSaved)
        self.ask("close_document", name="amp", fromCaller=True)
        self.assertEqual(self.refused("close_document", name="amp", fromCaller=True)["errorCode"], AMBIGUOUS)

    def test_a_library_is_no_rival_of_a_design_that_a_verb_has_opened(self):
        """Whichever came later: who has merely looked into it would save or close that in the design's place."""
        opens = {
            "board": lambda: self.open_from("old", "amp.brd", BOARD_FILE),
            "library": lambda: self.open_from("old", "amp.lbr", LIBRARY_FILE),
        }
        for self.caller, order in itertools.product(("A", ""), (("board", "library"), ("library", "board"))):
            with self.subTest(caller=self.caller, order=order):
                callers_work._noted.notes.clear()
                ids = {kind: open_documents.identity(opens[kind]()) for kind in order}
                answer = self.run_command("save_to_cloud", documentName="amp", folderPath=f"{self.caller} {order}")
                self.assertEqual(answer.get("documentId"), ids["board"], answer)
                for document in ids.values():
                    self.ask("close_document", documentId=document, save=False, fromCaller=True)

    def test_what_the_caller_has_closed_is_opened_again_from_its_file(self):
        """Unless he has only looked at it, and the cloud has a namesake, which may be the one that he means."""
        hub_designs.put(self.home / "cloud", "amp")
        for self.caller, is_changed in itertools.product(("A", ""), (True, False)):
            with self.subTest(caller=self.caller, is_changed=is_changed):
                own = open_documents.identity(self.open_from("old", "amp.brd", BOARD_FILE))
                if is_changed:
                    self.ask("electron_run", command="MOVE 'R1' (3 3);", fromCaller=True)
                self.ask("close_document", documentId=own, save=False, fromCaller=True)
                opens = {"name": "amp"}
                if not is_changed:
                    refusal = self.refused("open_design", **opens)
                    self.assertEqual([one["name"] for one in refusal["candidates"]], ["amp.fprj"])
                    opens = {"filePath": refusal["closed"]["filePath"]}
                again = open_documents.identified(self.app, self.ask("open_design", **opens)["documentId"])
                self.assertEqual(files_on_disk.opened_from(again), str(self.home / "old/amp.brd"))
                self.ask("close_document", documentId=open_documents.identity(again), save=False, fromCaller=True)

    def test_closing_the_earlier_version_leaves_the_name_to_the_correction(self):
        self.caller = "A"
        earlier = self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "amp").id)["documentId"]
        self.ask("set_design_rules", documentName="amp")
        corrected = open_documents.identity(self.open_from("out", "amp.brd", BOARD_FILE))
        self.ask("close_document", documentId=earlier, save=False, fromCaller=True)
        self.assertEqual(self.run_command("set_design_rules", documentName="amp")["documentId"], corrected)

    def test_after_a_correction_that_is_no_good_a_persons_design_is_meant_again(self):
        self.caller = "A"
        self.app.documents.open(self.app.data.findFileById(hub_designs.put(self.home / "cloud", "amp").id), True)
        his = open_documents.open_tabs(self.app)
        self.ask("export_eagle_source", documentName="amp", outputPath=str(self.home / "amp.brd"))
        no_good = open_documents.identity(self.open_from("out", "amp.brd", (self.home / "amp.brd").read_text()))
        self.ask("close_document", documentId=no_good, save=False, fromCaller=True)
        found = self.ask("open_design", name="amp")["documentId"]
        self.assertIn(open_documents.identified(self.app, found), his)

    def test_closing_a_correction_that_is_no_good_leaves_the_name_to_the_design(self):
        """Also where all of that has given way to the correction."""
        self.caller = "A"
        opens = {
            "project": lambda: self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "amp").id),
            "board": lambda: self.open_saved("amp", "Audio"),
        }
        for kind, open_own in opens.items():
            with self.subTest(kind):
                open_own()
                file = self.app.activeDocument.dataFile
                place = file.parentFolder.name, file.name
                exported = self.home / f"{kind}/amp.brd"
                exported.parent.mkdir()
                self.ask("export_eagle_source", documentName="amp", outputPath=str(exported))
                no_good = open_documents.identity(self.open_from("out", "amp.brd", exported.read_text()))
                self.ask("close_document", documentId=no_good, save=False, fromCaller=True)
                self.ask("open_design", name="amp")
                file = self.app.activeDocument.dataFile
                self.assertEqual((file.parentFolder.name, file.name), place)
                self.ask("close_document", name="amp", fromCaller=True)

    def test_whose_library_was_closed_doesnt_mean_the_board_in_front(self):
        self.open("parts.lbr", LIBRARY_FILE)
        library = self.in_front()
        self.ask("activate_document", name=library)
        open_documents.identified(self.app, library).close(False)
        self.open_by_hand("his.brd", BOARD_FILE)
        refusal = self.refused("electron_run", command="MOVE 'R1' (3 3);", fromCaller=True)
        self.assertEqual(refusal["errorCode"], "document_not_named")

    def test_a_refused_opening_gives_the_caller_nobodys_board(self):
        self.caller = "Ann"
        anns = self.open_from("x", "amp.brd", BOARD_FILE)
        self.ask("electron_run", command="MOVE 'R1' (3 3);")
        corrected = self.home / "x/amp.brd"
        corrected.write_text(BOARD_FILE.replace("22k", "47k"))
        self.caller = "Bob"
        refusal = self.refused("open_board", filePath=str(corrected), calledAs="amp")
        self.assertEqual(refusal["documentId"], open_documents.identity(anns))
        bobs = self.ask("open_board", filePath=str(corrected), calledAs="amp", beside=True)["documentId"]
        self.ask("close_document", documentId=bobs, save=False, fromCaller=True)
        self.assertEqual(self.refused("set_design_rules", documentName="amp")["errorCode"], AMBIGUOUS)

    def test_an_export_tells_the_document_that_it_wrote(self):
        amp = open_documents.identity(self.open_from("old", "amp.brd", BOARD_FILE))
        self.open_by_hand("his.brd", BOARD_FILE)
        for name in ("amp.brd", "amp.xml"):
            answer = self.run_command("export_eagle_source", documentName="amp", outputPath=f"{self.home}/{name}")
            self.assertEqual(answer["documentId"], amp, name)

    def test_saving_by_the_name_of_another_open_design_is_asked_about(self):
        """His board in front doesn't become the "amp" that the caller means."""
        amp = self.open_saved("amp", "Audio")
        self.open_by_hand("his.brd", BOARD_FILE)
        his = self.in_front()
        refusal = self.refused("save_to_cloud", name="Amp")
        self.assertEqual(refusal["errorCode"], "document_not_named")
        self.assertEqual([one["documentId"] for one in refusal["candidates"]], [amp, his])
        self.ask("save_to_cloud", name="amp", documentId=his, folderPath="Video")


class Callers(OpenDocumentsTest):
    """An agent posts verbs, and he, the person at the desk, has designs of his own."""

    # What has happened; what the agent calls the design; which one is meant if he says who he is, and if he doesn't.
    # Where a design has its folder, the agent goes by its documentId.
    edited = (
        ("he opens Boards/amp", "amp v2", "document_not_open", "document_not_open"),
        ("he opens Boards/amp, he opens Boards/amp v2", "amp v2", "Boards/amp v2", "Boards/amp v2"),
        ("he opens Boards/amp, he opens Old/amp", "amp", AMBIGUOUS, AMBIGUOUS),
        ("agent opens Boards/amp, he opens Old/amp", "amp", "Boards/amp", AMBIGUOUS),
        ("he opens Boards/amp, agent reads amp, he opens Old/amp", "amp", "Boards/amp", AMBIGUOUS),
        ("he opens Boards/amp, agent reads AMP, he opens Old/amp", "AMP", "Boards/amp", AMBIGUOUS),
        ("agent edits Boards/amp, he opens Old/Amp", "Amp", "Old/Amp", "Old/Amp"),
        ("agent opens Boards/amp, agent reads AMP, agent edits Old/amp", "AMP", *REOPENED),
        ("he opens Boards/amp, agent reads Boards/amp, he opens Old/amp", "amp", AMBIGUOUS, AMBIGUOUS),
        ("agent edits Boards/amp, he closes Boards/amp, he opens Old/amp", "amp", AMBIGUOUS, AMBIGUOUS),
        ("agent edits Boards/amp, he closes Boards/amp, he opens Old/amp, he opens Boards/amp", "amp", *REOPENED),
        ("agent edits Boards/amp, agent restarts Fusion, he opens Old/amp", "amp", AMBIGUOUS, AMBIGUOUS),
        ("agent edits Boards/amp, he loses Fusion, he opens Old/amp, he opens Boards/amp", "amp", *REOPENED),
        ("agent edits Boards/amp, agent closes amp, he opens Old/amp", "amp", AMBIGUOUS, AMBIGUOUS),
        ("agent opens Boards/amp, he opens Old/amp, agent closes Boards/amp", "amp", AMBIGUOUS, AMBIGUOUS),
        ("agent edits Boards/amp, agent closes amp, agent edits Old/amp", "amp", "Old/amp", "Old/amp"),
        ("agent edits Boards/amp, agent closes amp, he opens Old/amp, agent finds amp", "amp", *REOPENED),
        ("agent edits Boards/amp, agent closes amp, agent finds amp", "amp", *OWN),
        ("agent edits Boards/amp, agent saves amp as amp 6, he opens Old/amp, agent finds amp", "amp", *REOPENED),
        ("agent edits Boards/amp, he closes Boards/amp, agent edits Old/amp", "amp", "Old/amp", "Old/amp"),
        ("agent edits Boards/amp, agent edits Old/amp, agent closes Old/amp, he opens Old/amp", "amp", *REFUSED),
        ("agent edits Boards/amp, agent reads amp, agent edits Old/amp, agent saves Old/amp as amp 4", "amp", *OWN),
        ("agent edits Boards/amp, agent saves amp, he saves amp as amp 7, agent finds amp", "amp", *OWN),
        # A person's design at which the agent has only looked is no substitute for his own.
        ("he opens Old/amp, agent shows amp, agent edits Boards/amp, agent closes Boards/amp", "amp", *REFUSED),
        ("he opens Old/amp, agent shows amp, agent edits Boards/amp, agent closes Boards/amp", None, *ASKED),
        ("agent edits Boards/amp, he opens Old/amp, agent shows Old/amp, agent closes Boards/amp", None, *ASKED),
        ("he opens Old/amp, agent edits amp, agent edits Boards/amp, agent closes Boards/amp", "amp", *REFUSED),
        ("agent loads Old/amp, agent edits amp, agent edits Boards/amp, agent closes Boards/amp", "amp", *REFUSED),
        ("agent opens Old/amp, agent edits Boards/amp, agent closes Boards/amp", "amp", *REFUSED),
        ("agent opens Old/amp, agent opens Boards/amp, agent closes Old/amp", "amp", *OWN),
        ("agent edits Boards/amp, agent opens Old/amp, agent closes Old/amp", "amp", *OWN),
        ("agent opens Boards/amp, agent opens Old/amp, agent closes Old/amp", "amp", *OWN),
        ("agent opens Old/amp, agent closes Old/amp, agent finds amp", "amp", *["document_not_open"] * 2),
        (
            "agent edits Boards/amp, agent closes Boards/amp, agent opens Old/amp, agent closes Old/amp, "
            "agent finds amp",
            "amp",
            *OWN,
        ),
        (
            "agent opens Boards/amp, agent reads amp, he opens Old/amp, agent shows Old/amp, "
            "agent saves Boards/amp as amp 5",
            "amp",
            *REFUSED,
        ),
        # Files, which Fusion may call otherwise
        ("agent loads Boards/amp v2, he opens Old/amp v2", "amp v2", "Boards/amp_v2", AMBIGUOUS),
        ("agent loads Boards/amp v2, agent reads amp v2, agent loads Old/amp v2", "amp v2", "Old/amp_v2", AMBIGUOUS),
        # The last one is refused, for what was changed in the copy that is open.
        (
            "agent loads Boards/amp, agent edits amp, agent loads Old/amp, agent loads Boards/amp",
            "amp",
            "Old/amp",
            AMBIGUOUS,
        ),
        ("agent loads Boards/amp v2, agent opens Old/amp v2, agent edits amp_v2", "amp v2", *["Old/amp v2"] * 2),
        ("agent loads Boards/amp, agent saves amp as amp 2, agent loads Old/amp, agent edits amp 2", "amp", *OLD),
        ("agent loads Old/amp, agent edits amp, agent saves amp as amp 3, agent loads Old/amp", "amp", *OLD),
        (
            "he opens Boards/amp, agent reads amp, he opens Old/amp, he closes Boards/amp, agent opens Boards/Amp, "
            "agent saves Amp as amp",
            "amp",
            "Saved by A/Amp",
            AMBIGUOUS,
        ),
        ("he opens Boards/amp, agent makes amp", "amp", "new/amp-2", AMBIGUOUS),
        ("he opens Boards/amp, agent imports amp, agent reads Boards/amp", "amp", "Untitled7", AMBIGUOUS),
        ("he opens Boards/amp, agent makes psu", "psu", "new/psu-2", "new/psu-2"),
        # Without a name
        ("he opens Boards/psu", None, "Boards/psu", "Boards/psu"),
        ("agent edits Boards/amp, he closes Boards/amp, he opens Boards/amp", None, "Boards/amp", "Boards/amp"),
        ("agent opens Boards/psu, he opens Boards/amp, he shows Boards/psu, agent edits amp", None, *ASKED),
        ("agent opens Boards/psu, he opens Boards/amp, he shows Boards/psu, agent saves amp", None, *ASKED),
        ("agent opens Boards/psu, he opens Boards/amp, he shows Boards/psu, agent reads amp", None, *PSU),
        ("he opens Boards/psu, agent opens Boards/amp, he shows Boards/psu", None, *ASKED),
        ("he opens Boards/psu, agent opens Boards/amp, agent closes amp", None, "Boards/psu", "Boards/psu"),
        ("he opens Boards/psu, agent opens Boards/amp, agent keeps psu", None, "Boards/amp", "Boards/amp"),
        ("he opens Boards/psu, agent edits Boards/amp, he closes Boards/amp", None, *ASKED),
        ("agent edits Boards/amp, agent restarts Fusion, he opens Boards/psu", None, *ASKED),
        ("agent opens Boards/amp, agent misses amp", "amp", *REFUSED),
        ("agent opens Boards/amp, agent misses amp, agent edits Boards/amp", "amp", *OWN),
        ("agent misses amp, he opens Boards/amp", "amp", *OWN),
        ("he opens Boards/psu, agent finds amp", None, *ASKED),
        ("he opens Boards/psu, agent finds amp, agent edits psu", None, *PSU),
        ("he opens Boards/psu, agent finds amp, agent edits psu, agent opens Boards/amp, agent closes amp", None, *PSU),
        ("he opens Boards/psu, agent awaits amp", None, *ASKED),
        ("he opens Boards/psu, agent awaits amp, agent forgoes amp", None, *PSU),
        ("he opens Boards/psu, agent awaits amp, agent edits psu", None, *PSU),
        ("agent edits Boards/amp, he sleeps since, he opens Boards/psu", None, *["Boards/psu"] * 2),
        ("he opens Boards/amp, agent reads amp, he opens Old/amp", None, *ASKED),
        ("he opens Boards/amp, agent reads amp, he opens Old/amp, he shows Boards/amp", None, *OWN),
        ("he opens Old/amp, agent opens Boards/amp, agent closes Boards/amp", None, *ASKED),
        ("agent opens Boards/amp, agent closes amp, he opens Boards/amp", None, *OWN),
        ("he opens Boards/amp, agent opens Boards/psu, agent shows amp", None, "Boards/amp", "Boards/amp"),
    )

    def test_which_design_is_meant(self):
        for happened, name, known, unknown in self.edited:
            for self.caller, meant in (("A", known), ("", unknown)):
                with self.subTest(happened, name=name, caller=self.caller):
                    callers_work._noted.notes.clear()
                    for tab in open_documents.open_tabs(self.app):
                        if tab.isValid:
                            tab.close(False)
                    for event in happened.split(", "):
                        who, does, design = event.split(" ", 2)
                        getattr(self, f"{who}_{does}")(design)
                    self.assertEqual(self.edit(name), meant)

    def edit(self, name):
        """Folder and name of the design in which the agent's edit ended, or the refusal's code."""
        answer = self.run_command("set_design_rules", **({"documentName": name} if name else {}))
        if not answer["success"]:
            return answer["errorCode"]
        document = open_documents.identified(self.app, answer["documentId"])
        if not document.isSaved and not files_on_disk.opened_from(document):
            return document.name
        if not document.isSaved:
            return "/".join(pathlib.Path(files_on_disk.opened_from(document)).with_suffix("").parts[-2:])
        return f"{document.dataFile.parentFolder.name}/{document.dataFile.name}"

    def file(self, design):
        folder, name = design.split("/")
        return self.app.data.findFileById(hub_designs.put(self.home / "cloud", name, folder=folder).id)

    def documents(self, design):
        file = self.file(design)
        return [
            tab
            for tab in open_documents.open_tabs(self.app)
            if tab.isSaved and (tab.dataFile.parentFolder.id, tab.dataFile.name) == (file.parentFolder.id, file.name)
        ]

    def called(self, design):
        """A name, or for a design with its folder its documentId."""
        return open_documents.identity(self.documents(design)[0]) if "/" in design else design

    def he_opens(self, design):
        self.app.documents.open(self.file(design), True)
        self.he_shows(design)

    def he_shows(self, design):
        board = next(one for one in self.documents(design) if open_documents.kind_of(one) == "board")
        board.activate()

    def he_saves(self, board):
        name, _, new_name = board.partition(" as ")
        tabs = [tab for tab in open_documents.open_tabs(self.app) if open_documents.plain_name(tab) == name]
        board = next(tab for tab in tabs if open_documents.kind_of(tab) == "board")
        board.saveAs(new_name, board.dataFile.parentFolder, "", "")

    def he_closes(self, design):
        for document in self.documents(design):
            if document.isValid:
                document.close(False)

    def he_loses(self, fusion):
        """A crash, after which it starts again."""
        for tab in open_documents.open_tabs(self.app):
            if tab.isValid:
                tab.close(False)
        callers_work._noted.notes.clear()
        callers_work_file.read()

    def he_sleeps(self, since):
        with mock.patch.object(callers_work, "now", lambda: clock.now() + 13 * 3600):
            self.he_loses("Fusion")

    def agent_restarts(self, fusion):
        self.ask("close_all_documents", save=True)
        self.he_loses(fusion)

    def agent_opens(self, design):
        self.ask("open_by_urn", urn=self.file(design).id)
        self.ask("show_2d_board")

    def agent_loads(self, design, called=None):
        """A file of the disk. It comes forward where it is open with changes."""
        path = self.home / f"{design}.brd".replace(" ", "_")
        path.parent.mkdir(exist_ok=True)
        if not path.exists():
            path.write_text(BOARD_FILE, "utf-8")
        self.run_command("open_board", filePath=str(path), calledAs=called or design.split("/")[1])

    def agent_makes(self, name):
        self.agent_loads(f"new/{name}-2", name)

    def agent_imports(self, name):
        """Into a new design, which Fusion calls otherwise."""
        self.open_by_hand("Untitled7.brd", BOARD_FILE)
        self.ask("note_opened", documentId=self.in_front(), calledAs=name)

    def agent_awaits(self, name):
        """An import in the background."""
        self.ask("note_opening", runId=name)

    def agent_forgoes(self, name):
        self.ask("note_opening", runId=name, hasEnded=True)

    def agent_finds(self, name):
        self.run_command("open_design", fileName=name)

    def agent_reads(self, design):
        self.ask("board_info", expectDocument=self.called(design))

    def agent_edits(self, design):
        if "/" in design and not self.documents(design):
            self.he_opens(design)
        self.ask("set_design_rules", documentName=self.called(design))

    def agent_saves(self, design):
        name, _, new_name = design.partition(" as ")
        place = {"name": new_name, "folderPath": f"Saved by {self.caller or 'several'}"} if new_name else {}
        self.ask("save_to_cloud", documentName=self.called(name), **place)

    def agent_misses(self, design):
        """A file that isn't there."""
        self.refused("open_board", filePath=f"{self.home}/gone/{design}.brd")

    def agent_keeps(self, design):
        """A save that is refused."""
        self.refused("save_to_cloud", documentName=design, nextVersionOf="urn:none")

    def agent_shows(self, design):
        self.ask("show_2d_board", documentName=self.called(design))

    def agent_closes(self, design):
        self.ask("close_document", name=self.called(design), save=True, fromCaller=True)


class WithoutAName(OpenDocumentsTest):
    edits = (
        ("set_design_rules", {}),
        ("electron_run", {"command": "MOVE 'R1' (3 3);", "fromCaller": True}),
        ("execute_text_command", {"command": "Electron.run MOVE 'R1' (4 3);", "fromCaller": True}),
        ("save_to_cloud", {}),
        ("close_document", {}),
    )

    def open_board(self, name, caller=""):
        """His `documentId`."""
        self.caller = caller
        return open_documents.identity(self.open_from("old", f"{name}.brd", BOARD_FILE))

    def assert_asked(self, *candidates):
        for command, args in self.edits:
            with self.subTest(command):
                refusal = self.refused(command, **args)
                self.assertEqual(refusal["errorCode"], "document_not_named")
                self.assertEqual([one["documentId"] for one in refusal["candidates"]], list(candidates))

    def assert_done(self, design):
        for command, args in self.edits:
            with self.subTest(command):
                answer = self.run_command(command, **args)
                self.assertEqual(answer.get("documentId"), design, answer)

    def test_what_a_person_has_in_front_is_meant(self):
        self.open_by_hand("his.brd", BOARD_FILE)
        self.assert_done(self.in_front())

    def test_the_caller_is_asked_once_somebody_else_has_changed_tabs(self):
        self.open_by_hand("his.brd", BOARD_FILE)
        his = self.in_front()
        self.open("parts.lbr", LIBRARY_FILE)
        amp = self.open_board("amp")
        self.session.activate(self.session.documents[-3])  # he clicks on his tab
        self.assertEqual(self.in_front(), his)
        self.assert_asked(amp, his)
        self.ask("board_info", expectDocument="his")
        self.ask("activate_document", name="his", comesBack=True)  # a verb that only looked
        self.assert_asked(amp, his)
        self.ask("show_2d_board")  # which only tells what he has brought there
        self.assert_asked(amp, his)
        self.ask("activate_document", name="his")
        self.assert_done(his)

    def test_the_caller_is_asked_after_work_on_his_library(self):
        his = self.open_board("his")
        self.open("parts.lbr", LIBRARY_FILE)
        library = self.in_front()
        open_documents.identified(self.app, his).activate()
        for command in ("save_to_cloud", "close_document"):
            refusal = self.refused(command)
            self.assertEqual([one["documentId"] for one in refusal["candidates"]], [library, his])
        self.assertTrue(self.run_command("set_design_rules")["success"])  # which a library has none of

    def test_a_design_is_meant_as_long_as_any_of_it_is_in_front(self):
        board = self.open_board("amp")
        self.ask("show_3d_board")
        self.app.activeDocument.close(False)  # by a person
        self.session.activate(self.session.documents[-1])
        self.assertEqual(self.in_front(), board)
        self.assert_done(board)

    def test_a_3d_board_is_told_by_the_folder_of_its_board(self):
        self.open_saved("amp", "Audio")
        self.ask("show_3d_board")
        view = meant_without_name.told_apart(self.app, self.app.activeDocument)
        self.assertEqual((view["kind"], view["folder"]), ("model", "Audio"))

    def test_after_a_restart_the_blank_design_takes_new_work_and_is_not_saved_for_the_last_one(self):
        self.open_saved("amp", "Audio")
        self.ask("close_all_documents")
        self.assertEqual(self.refused("save_to_cloud", name="new")["closed"]["name"], "amp")
        answer = self.run_command("execute_text_command", command="Commands.Start Draw", fromCaller=True)
        self.assertNotEqual(answer.get("errorCode"), "document_not_named")

    def test_each_agent_means_his_own(self):
        amp, psu = self.open_board("amp", "A"), self.open_board("psu", "B")
        self.caller = "A"
        self.assert_asked(amp, psu)
        self.caller = "B"
        self.assert_done(psu)
        self.caller = "A"
        self.ask("activate_document", name="amp")
        self.assert_done(amp)

    def test_what_the_caller_has_closed_himself_is_over(self):
        self.open_by_hand("his.brd", BOARD_FILE)
        his = self.in_front()
        for closed_by, is_asked in [("a person", True), ("his verb", False)]:
            with self.subTest(closed_by):
                amp = self.open_board("amp")
                if closed_by == "a person":
                    open_documents.identified(self.app, amp).close(False)
                else:
                    self.ask("close_document", documentId=amp, save=False, fromCaller=True)
                self.ask("activate_document", name="his", comesBack=True)
                if is_asked:
                    self.assert_asked(his)
                else:
                    self.assert_done(his)

    def test_a_refusal_tells_what_opens_the_callers_own_again(self):
        for place, opens in (("Audio", "fileId"), ("old", "filePath")):
            with self.subTest(place):
                amp = self.open_saved("amp", place) if opens == "fileId" else self.open_board("amp")
                self.ask("set_design_rules", documentName="amp")
                open_documents.identified(self.app, amp).close(False)  # by a person, who opens a namesake
                self.open_by_hand("amp.brd", BOARD_FILE)
                his = self.in_front()
                for names in ({}, {"documentName": "amp"}):
                    refusal = self.refused("set_design_rules", **names)
                    self.assertEqual([one["documentId"] for one in refusal["candidates"]], [his])
                own = self.ask("open_design", **{opens: refusal["closed"][opens]})["documentId"]
                self.assertEqual(self.run_command("set_design_rules", documentName=own)["documentId"], own)
                for document in (own, his):
                    self.ask("close_document", documentId=document, save=False, fromCaller=True)


class Designs(OpenDocumentsTest):
    def designs(self, documents):
        """For each document those that make up its design, by their places in the list."""
        found = [design_documents.design_of(self.app, document).values() for document in documents]
        return [sorted(documents.index(one) for one in design) for design in found]

    def test_two_designs_of_one_name_keep_their_own_halves(self):
        halves = [
            self.open_from(folder, name, text)
            for folder in ("old", "new")
            for name, text in (("amp.sch", SCHEMATIC_FILE), ("amp.brd", BOARD_FILE))
        ]
        for told_by_fusion in (design_documents._linked, lambda document: []):  # older ones tell nothing
            with mock.patch.object(design_documents, "_linked", told_by_fusion):
                self.assertEqual(self.designs(halves), [[0, 1], [0, 1], [2, 3], [2, 3]])

    def test_a_half_that_a_person_saves_by_itself_stays_with_the_other(self):
        halves = [self.open_from("old", "amp.sch", SCHEMATIC_FILE), self.open_from("old", "amp.brd", BOARD_FILE)]
        self.session.save_as(self.session.active, "amp 2", self.session.active_project)
        self.assertEqual([half.isSaved for half in halves], [False, True])
        self.assertEqual(self.designs(halves), [[0, 1]] * 2)
        again = self.open_from("old", "amp.brd", BOARD_FILE)
        self.assertEqual(self.designs([*halves, again]), [[0, 1], [0, 1], [2]])

    def test_a_library_beside_a_design_is_no_half_of_it(self):
        """Else what is done to the design by its name may go to the library."""
        ids = [self.open_saved("amp", "Audio"), self.open_saved("amp", "Audio", LIBRARY_FILE)]
        self.assertEqual(self.designs([open_documents.identified(self.app, one) for one in ids]), [[0], [1]])

    def test_neighbouring_tabs_of_one_name_are_no_design(self):
        documents = [self.open_from("old", "amp.brd", BOARD_FILE), self.open_from("new", "amp.sch", SCHEMATIC_FILE)]
        self.open("amp.sch", SCHEMATIC_FILE)  # by hand
        documents.append(self.app.activeDocument)
        self.assertEqual(self.designs(documents), [[0], [1], [2]])

    def test_a_file_opened_by_hand_joins_no_namesake_behind_another_designs_project(self):
        """Saving the agent's schematic would save the person's board with it."""
        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "psu").id)
        documents = [self.open_from("old", "amp.sch", SCHEMATIC_FILE)]
        self.open_by_hand("amp.brd", BOARD_FILE)
        documents.append(self.app.activeDocument)
        self.assertEqual(self.designs(documents), [[0], [1]])

    def test_a_case_is_no_3d_board_of_its_namesake(self):
        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)
        self.ask("show_3d_board")
        view = self.app.activeDocument
        self.ask("export_step", outputPath=f"{self.home}/charger.step")
        self.ask("import_step", filePath=f"{self.home}/charger.step")
        case = self.app.activeDocument
        self.assertEqual(self.designs([*open_documents.open_tabs(self.app)]), [[0], *[[1, 2, 3, 4]] * 4, [5]])
        self.ask("show_2d_board", documentName=open_documents.identity(view))
        self.ask("close_document", name=open_documents.identity(view), save=False)
        design = design_documents.design_of(self.app, self.app.activeDocument)
        self.assertNotIn(case, design.values())


class Turns(OpenDocumentsTest):
    def setUp(self):
        super().setUp()
        self.board = self.open_saved("amp", "Audio")
        self.open("other.brd", BOARD_FILE)
        self.users_tab = self.in_front()

    def step(self, command, keepsTab=True, document="amp", **args):
        return self.run_command(command, turn={"id": self.id(), "keepsTab": keepsTab, "document": document}, **args)

    def test_later_steps_go_to_the_same_document(self):
        self.assertEqual(self.step("board_info")["documentId"], self.board)
        self.open("amp.brd", BOARD_FILE)  # which the name fits as well from now on
        namesake = self.in_front()
        self.assertEqual(self.step("board_info", expectDocument="amp")["data"]["summary"]["name"], "amp")
        self.ask("close_document", name=self.board)
        self.assertEqual(self.step("board_info")["errorCode"], "document_not_open")
        self.assertEqual(self.found("amp"), namesake)

    def test_without_a_name_all_steps_go_to_what_was_in_front_at_first(self):
        self.assertEqual(self.step("board_info", document=None)["documentName"], "other")
        self.ask("activate_document", name="amp")
        self.assertEqual(self.step("board_info", document=None)["documentName"], "other")

    def test_a_name_that_nothing_has_is_not_what_is_in_front(self):
        self.app.documents.add(0)  # a 3D design of the user's
        self.assertEqual(self.step("inspect_bodies", document="apm")["errorCode"], "document_not_open")

    def test_the_users_tab_comes_back_once(self):
        for he_goes_elsewhere, in_front_afterwards in [(False, self.users_tab), (True, None)]:
            with self.subTest(he_goes_elsewhere=he_goes_elsewhere):
                self.ask("activate_document", name=self.users_tab)
                self.assertTrue(self.step("board_info")["movedTab"])
                self.assertEqual(self.in_front(), self.board)
                if he_goes_elsewhere:
                    self.ask("activate_document", name="Untitled")
                    in_front_afterwards = self.in_front()
                self.ask("end_turn", id=self.id(), turn={"id": self.id(), "keepsTab": True, "givesBack": True})
                self.assertEqual(self.in_front(), in_front_afterwards)

    def test_a_single_step_gives_the_tab_back_itself(self):
        self.step("board_info", keepsTab=False)
        self.assertEqual(self.in_front(), self.users_tab)


if __name__ == "__main__":
    unittest.main()
