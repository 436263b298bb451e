"""Which document a caller's name means, and that a verb's steps stay with it."""

import unittest
from unittest import mock

import surroundings  # noqa: F401
from support import SCHEMATIC_FILE
from test_addin_commands import BOARD_FILE, CommandsTest

from zurn_bridge import open_documents


class OpenDocumentsTest(CommandsTest):
    def open_saved(self, name, folder, text=BOARD_FILE, versions=1):
        """Its documentId."""
        self.open("saved.brd", text)
        for _ in range(versions):
            self.ask("save_to_cloud", name=name, folderPath=folder)
        return self.in_front()

    def in_front(self):
        return open_documents.identity(self.app.activeDocument)

    def found(self, name, **more):
        return open_documents.identity(open_documents.find_design(self.app, name, **more))


class Names(OpenDocumentsTest):
    def test_names_that_differ_by_a_version_or_a_file_mean_one_design_each(self):
        second = self.open_saved("amp", "Audio", versions=2)
        called_v2 = self.open_saved("amp v2", "Audio")
        self.open("psu.brd", BOARD_FILE)
        unsaved = self.in_front()
        saved = self.open_saved("psu", "Power")
        cases = [
            ("amp", second),
            ("AMP v2*", second),  # as Fusion shows it
            ("amp v2 v1", called_v2),
            ("Amp v2 v9", called_v2),  # it was saved since
            ("psu", unsaved),
            ("psu v1", saved),
            (saved, saved),
        ]
        for front in ("amp v2", "amp v2 v1", "psu", "psu v1"):
            self.ask("activate_document", name=front)
            for name, meant in cases:
                with self.subTest(name, front=front):
                    self.assertEqual(self.found(name), meant)
        for document in open_documents.open_tabs(self.app)[1:]:
            told = open_documents.callers_name(self.app, document)
            self.assertEqual(self.found(told), open_documents.identity(document), "an answer's name leads back")

    def test_of_two_that_fit_the_one_in_front_is_edited_and_none_is_saved_or_closed(self):
        first, second = self.open_saved("amp", "Audio"), self.open_saved("amp", "Video")
        self.assertEqual(self.found("amp"), second)
        self.ask("activate_document", name=first)
        self.assertEqual(self.found("amp"), first)
        with self.assertRaises(open_documents.Refused):
            self.found("amp", careful=True)
        refusal = self.refused("close_document", name="amp", save=False)
        self.assertEqual(refusal["errorCode"], "ambiguous_document")
        self.assertEqual([one["folder"] for one in refusal["candidates"]], ["Audio", "Video"])
        self.session.new_design()
        self.assertEqual(self.refused("board_info", expectDocument="amp")["errorCode"], "ambiguous_document")
        self.ask("close_document", name=refusal["candidates"][1]["documentId"])
        self.assertEqual(self.found("amp"), first)

    def test_two_unsaved_designs_of_one_name_keep_their_own_halves(self):
        halves = []
        for folder in ("old", "new"):
            (self.home / folder).mkdir()
            for name, kind, text in (("amp.sch", "Schematic", SCHEMATIC_FILE), ("amp.brd", "Board", BOARD_FILE)):
                path = self.home / folder / name
                path.write_text(text, "utf-8")
                opens = {"productType": f"{kind}ProductType", "file": str(path)}
                self.ask("execute_text_command", command=f"Document.newDesignFromLocal {path}", opens=opens)
                halves.append(self.app.activeDocument)
        for told_by_fusion in (open_documents._linked, lambda document: []):  # older ones tell nothing
            with mock.patch.object(open_documents, "_linked", told_by_fusion):
                for index, document in enumerate(halves):
                    design = open_documents.design_of(self.app, document)
                    self.assertEqual(set(map(halves.index, design.values())), {index, index ^ 1})

    def test_letter_case_tells_the_agents_board_from_the_users_schematic(self):
        self.open("Amp.brd", BOARD_FILE)
        self.open("amp.sch", SCHEMATIC_FILE)
        self.ask("close_document", name="Amp", save=False)
        self.assertEqual(self.names(), ["Untitled", "amp"])


class Turns(OpenDocumentsTest):
    def setUp(self):
        super().setUp()
        self.board = self.open_saved("amp", "Audio")
        self.open("other.brd", BOARD_FILE)
        self.users_tab = self.in_front()

    def step(self, command, keepsTab=True, document="amp", **args):
        return self.run_command(command, turn={"id": self.id(), "keepsTab": keepsTab, "document": document}, **args)

    def test_later_steps_go_to_the_same_document(self):
        self.assertEqual(self.step("board_info")["documentName"], "amp")
        self.open("amp.brd", BOARD_FILE)  # which the name fits better from now on
        namesake = self.in_front()
        self.assertEqual(self.step("board_info", expectDocument="amp")["data"]["summary"]["name"], "amp v1")
        self.ask("close_document", name=self.board)
        self.assertEqual(self.step("board_info")["errorCode"], "document_not_open")
        self.assertEqual(self.found("amp"), namesake)

    def test_without_a_name_all_steps_go_to_what_was_in_front_at_first(self):
        self.assertEqual(self.step("board_info", document=None)["documentName"], "other")
        self.ask("activate_document", name="amp")
        self.assertEqual(self.step("board_info", document=None)["documentName"], "other")

    def test_the_users_tab_comes_back_once(self):
        for he_goes_elsewhere, in_front_afterwards in [(False, self.users_tab), (True, None)]:
            with self.subTest(he_goes_elsewhere=he_goes_elsewhere):
                self.ask("activate_document", name=self.users_tab)
                self.assertTrue(self.step("board_info")["movedTab"])
                self.assertEqual(self.in_front(), self.board)
                if he_goes_elsewhere:
                    self.ask("activate_document", name="Untitled")
                    in_front_afterwards = self.in_front()
                self.ask("end_turn", id=self.id())
                self.assertEqual(self.in_front(), in_front_afterwards)

    def test_a_single_step_gives_the_tab_back_itself(self):
        self.step("board_info", keepsTab=False)
        self.assertEqual(self.in_front(), self.users_tab)


if __name__ == "__main__":
    unittest.main()
