"""Which document a caller means, which documents are one design, and that a verb's steps stay with it."""

import itertools
import unittest
from unittest import mock

from commands_support import BOARD_FILE, CommandsTest
from support import LIBRARY_FILE, SCHEMATIC_FILE

import hub_designs
from zurn_bridge import design_documents, kept_notes, meant, open_documents
from zurn_bridge.open_documents import identity, kind_of, open_tabs
from zurn_bridge.refusals import Refused

SEVERAL = "ambiguous_document"
ANOTHER = "document_not_named"
NOT_OPEN = "document_not_open"
CORRECTS = "tool corrects disk/amp, agent opens disk/amp"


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
        return identity(self.app.activeDocument)


class Names(OpenDocumentsTest):
    def found(self, name):
        """A documentId, or the code of the refusal."""
        try:
            document = meant.verbs_design(self.app, name)
        except Refused as refused:
            return refused.answer["errorCode"]
        return document and identity(document)

    def test_a_document_is_called_as_its_file_is(self):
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
            ("Head Amp", head),
            ("psu", psu),  # a library is no rival where only a design can be meant
            (saved, saved),
            ("am", None),
        ]
        for front in (saved, called_v2, psu):
            self.ask("activate_document", name=front)
            for name, expected in cases:
                with self.subTest(name, front=front):
                    self.assertEqual(self.found(name), expected)
            self.assertEqual(self.found(None), front)

    def test_a_name_that_fits_several_designs_is_refused_with_their_ids(self):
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
                self.assertEqual(refusal["errorCode"], SEVERAL)
                told = [(one["documentId"], one["isModified"], one["inFront"]) for one in refusal["candidates"]]
                self.assertEqual(told, [(first, False, False), (second, True, True)])
        self.assertEqual(refusal["candidates"][0]["folder"], "Audio")

    def test_of_one_designs_documents_the_command_takes_its_kind(self):
        self.open_from("old", "amp.sch", SCHEMATIC_FILE)
        self.open_from("old", "amp.brd", BOARD_FILE)
        self.assertEqual(self.ask("board_info", documentName="amp")["summary"]["componentCount"], 4)
        answer = self.ask("activate_document", name="amp", productType="SchematicProductType")
        self.assertEqual(answer["productType"], "SchematicProductType")

    def test_a_designs_name_closes_all_of_it_or_nothing(self):
        for name in ("amp", "psu"):
            self.open_from("old", f"{name}.sch", SCHEMATIC_FILE)
            self.open_from("old", f"{name}.brd", BOARD_FILE)
        self.ask("show_schematic")
        self.ask("electron_run", command="VALUE 'R1' '2k';", expectDocument="psu", fromCaller=True)
        for flags in ({}, {"save": True}, {"save": False}):
            self.refused("close_document", name="psu", **flags)
        self.ask("close_document", name="amp")
        self.assertEqual(self.names(), ["Untitled", "psu", "psu"])

    def test_saving_by_the_name_of_another_open_design_is_asked_about(self):
        """His board in front doesn't become the "amp" that the caller means."""
        amp = self.open_saved("amp", "Audio")
        self.open_by_hand("his.brd", BOARD_FILE)
        his = self.in_front()
        refusal = self.refused("save_to_cloud", name="Amp")
        self.assertEqual(refusal["errorCode"], ANOTHER)
        self.assertEqual([one["documentId"] for one in refusal["candidates"]], [amp, his])
        self.ask("save_to_cloud", name="amp", documentId=his, folderPath="Video")


class Callers(OpenDocumentsTest):
    """An agent posts verbs, and he, the person at the desk, has designs of his own."""

    # What has happened, what the agent asks for then, and which design that is about, or how he is refused. Where only
    # an agent who says who he is gets that, last how others are refused. A design in a folder is meant by its
    # documentId; those in "disk" are files of this machine, the others lie in the cloud.
    rules = (
        # 1. A document is called as its file is.
        ("he opens Boards/amp, he opens Old/Amp", "change amp", "Boards/amp"),
        ("he opens Boards/amp, he opens Old/psu", "change Amp", "Boards/amp"),
        # 2. Where a name fits several designs, it is the one on which he has worked.
        ("he opens Boards/amp, he opens Old/amp", "change amp", SEVERAL),
        ("agent edits Boards/amp, he opens Old/amp", "change amp", "Boards/amp", SEVERAL),
        ("agent edits Boards/amp, he opens Old/amp, agent reads Old/amp", "change amp", "Boards/amp", SEVERAL),
        ("agent edits Boards/amp, he opens Old/amp, agent shows Old/amp", "change amp", "Old/amp", SEVERAL),
        ("he opens Boards/amp, agent reads amp, he opens Old/amp", "change amp", SEVERAL),
        # 3. What somebody else has closed is no namesake, of whatever kind.
        ("agent edits Boards/amp, he closes Boards/amp", "change amp", NOT_OPEN),
        ("agent edits Boards/amp, he closes Boards/amp, he opens Old/amp", "change amp", SEVERAL),
        ("he opens Boards/amp, agent reads amp, he closes Boards/amp, he opens Old/amp", "change amp", SEVERAL),
        ("agent edits Boards/amp, he ends Fusion, he opens Old/amp", "change amp", SEVERAL),
        ("agent edits Boards/amp, agent saves amp, he renames Boards/amp, he opens Old/amp", "change amp", SEVERAL),
        ("agent edits Boards/amp, he closes Boards/amp, he opens Old/amp, agent shows Old/amp", "change amp",
         "Old/amp"),
        ("agent opens Old/amp, agent opens Boards/amp, agent closes Boards/amp", "change amp", "Old/amp"),
        ("he opens Old/amp, agent opens Boards/amp, agent closes Boards/amp", "change amp", SEVERAL),
        # 4. Opened again it is the same, unless that has lost the agent's changes.
        ("agent edits Boards/amp, agent saves amp, he closes Boards/amp, he opens Boards/amp", "change amp",
         "Boards/amp"),
        ("agent edits Boards/amp, he closes Boards/amp, he opens Boards/amp", "change amp", SEVERAL),
        ("agent edits Boards/amp, he closes Boards/amp, agent opens Boards/amp", "change amp", "Boards/amp"),
        # 5. Without a name it is the one in front, unless he has worked on another one last.
        ("he opens Boards/psu", "change it", "Boards/psu"),
        ("agent edits Boards/amp, he opens Boards/psu", "change it", ANOTHER),
        ("agent edits Boards/amp, he opens Boards/psu, agent reads psu", "change it", ANOTHER),
        ("agent edits Boards/amp, he opens Boards/psu, agent shows psu", "change it", "Boards/psu"),
        ("agent edits Boards/amp, he opens Boards/psu, he shows Boards/amp", "change it", "Boards/amp"),
        ("agent edits Boards/amp, he renames Boards/amp", "change it", ANOTHER),
        ("he opens Boards/psu, agent misses amp", "change it", ANOTHER),  # what he wanted opened isn't there
        ("he opens Boards/psu, agent awaits amp", "change it", ANOTHER),  # or not yet
        ("he opens Boards/psu, agent misses amp, agent edits psu", "change it", "Boards/psu"),
        # 6. What is opened anew closes what verbs had opened of its file, unless somebody's work is in it.
        ("agent opens disk/amp, " + CORRECTS, "list", "disk/amp"),
        ("agent opens disk/amp, agent edits amp, " + CORRECTS, "list", "disk/amp, disk/amp"),
        ("agent opens disk/amp, agent edits amp, agent exports disk/amp, " + CORRECTS, "list", "disk/amp"),
        ("he opens Boards/amp, agent exports disk/amp, " + CORRECTS, "list", "Boards/amp, disk/amp"),
        # 7. A name that is taken in the cloud is asked about.
        ("he opens Boards/amp, agent exports disk/amp, " + CORRECTS, "save Boards/amp", "name_taken"),
    )

    def test_which_design_is_meant(self):
        for (happened, asks, expected, *of_others), self.caller in itertools.product(self.rules, ("A", "")):
            with self.subTest(happened, asks=asks, caller=self.caller):
                meant._known.callers.clear()
                self.he_closes_all()
                for event in happened.split(", "):
                    who, does, design = event.split(" ", 2)
                    getattr(self, f"{who}_{does}")(design)
                found = getattr(self, f"asked_to_{asks.split(' ')[0]}")(*asks.split(" ")[1:])
                self.assertEqual(found, expected if self.caller or not of_others else of_others[0])

    def test_namesakes_are_told_apart_by_their_folders(self):
        self.agent_opens("Boards/amp")
        self.he_opens("Archive/amp")
        error = self.refused("set_design_rules")["error"]
        self.assertRegex(error, r"/Archive\) is in front, but you have worked with 'amp' \(.*/Boards\) last")

    def asked_to_change(self, name):
        answer = self.run_command("set_design_rules", **({} if name == "it" else {"documentName": name}))
        return answer.get("errorCode") or self.place(open_documents.identified(self.app, answer["documentId"]))

    def asked_to_save(self, design):
        folder, name = design.split("/")
        return self.refused("save_to_cloud", documentId=self.in_front(), name=name, folderPath=folder)["errorCode"]

    def asked_to_list(self):
        return ", ".join(self.place(tab) for tab in open_tabs(self.app) if kind_of(tab) == "board")

    def place(self, document):
        file = document.dataFile if document.isSaved else None
        return f"{file.parentFolder.name}/{file.name}" if file else f"disk/{open_documents.plain_name(document)}"

    def file(self, design):
        folder, name = design.split("/")
        return self.app.data.findFileById(hub_designs.put(self.home / "cloud", name, folder=folder).id)

    def documents(self, design):
        return [tab for tab in open_tabs(self.app) if self.place(tab) == design]

    def called(self, design):
        """A name, or for a design with its folder its documentId."""
        return identity(self.documents(design)[0]) if "/" in design else design

    def he_opens(self, design):
        self.app.documents.open(self.file(design), True)
        self.he_shows(design)

    def he_shows(self, design):
        next(one for one in self.documents(design) if kind_of(one) == "board").activate()

    def he_renames(self, design):
        """He goes on in another file."""
        for document in self.documents(design):
            document.saveAs("his amp", document.dataFile.parentFolder, "", "")

    def he_closes(self, design):
        for document in self.documents(design):
            if document.isValid:
                document.close(False)

    def he_closes_all(self):
        for tab in open_tabs(self.app):
            if tab.isValid:
                tab.close(False)

    def he_ends(self, fusion):
        self.he_closes_all()
        meant._known.callers.clear()
        kept_notes.read()

    def tool_corrects(self, file):
        path = self.home / f"{file}.brd"
        path.write_text(path.read_text().replace("<eagle", "<!-- corrected --><eagle", 1))

    def agent_opens(self, design):
        path = self.home / f"{design}.brd"
        if not design.startswith("disk/"):
            self.ask("open_design", fileId=self.file(design).id)
        elif path.exists() and "corrected" in path.read_text():
            self.ask("open_design", filePath=str(path))
        else:
            self.open_from("disk", path.name, BOARD_FILE)

    def agent_exports(self, file):
        (self.home / "disk").mkdir(exist_ok=True)
        self.ask("export_eagle_source", documentName=self.in_front(), outputPath=f"{self.home}/{file}.brd")

    def agent_reads(self, design):
        self.ask("board_info", expectDocument=self.called(design))

    def agent_edits(self, design):
        if "/" in design and not self.documents(design):
            self.he_opens(design)
        self.ask("set_design_rules", documentName=self.called(design))

    def agent_shows(self, design):
        self.ask("show_2d_board", documentName=self.called(design))

    def agent_saves(self, design):
        self.ask("save_to_cloud", documentName=design)

    def agent_closes(self, design):
        """All of it: its project takes the others along."""
        project = next(one for one in self.documents(design) if kind_of(one) == "project")
        self.ask("close_document", name=identity(project), save=True, fromCaller=True)

    def agent_misses(self, design):
        """A file that isn't there."""
        self.refused("open_board", filePath=f"{self.home}/gone/{design}.brd")

    def agent_awaits(self, design):
        """An import in the background."""
        self.ask("note_opening")

    def test_who_opens_a_design_again_is_told_that_his_changes_are_gone(self):
        for closes, is_told in ((self.he_closes, True), (self.agent_closes, False)):
            with self.subTest(is_told=is_told):
                self.agent_edits("Boards/amp")
                closes("Boards/amp")
                answers = [self.run_command("open_design", fileId=self.file("Boards/amp").id) for _ in range(2)]
                self.assertEqual(["make them again" in str(one) for one in answers], [is_told, False])
                self.he_closes_all()
        for is_written in (False, True):  # to the file from which it was opened
            with self.subTest(is_written=is_written):
                self.open_from("disk", "amp.brd", BOARD_FILE)
                self.agent_edits("amp")
                if is_written:
                    self.agent_exports("disk/amp")
                self.he_closes("disk/amp")
                answer = self.run_command("open_design", filePath=f"{self.home}/disk/amp.brd")
                self.assertEqual("make them again" in str(answer), not is_written)
                self.he_closes_all()

    def test_each_agent_who_says_who_he_is_means_his_own(self):
        changes = (
            ("set_design_rules", {}),
            ("electron_run", {"command": "MOVE 'R1' (3 3);", "fromCaller": True}),
            ("execute_text_command", {"command": "Electron.run MOVE 'R1' (4 3);", "fromCaller": True}),
            ("save_to_cloud", {}),
            ("close_document", {"fromCaller": True}),
        )
        for is_told in (True, False):
            self.caller = "A" * is_told
            amp = identity(self.open_from("old", "amp.brd", BOARD_FILE))
            self.caller = "B" * is_told
            psu = identity(self.open_from("old", "psu.brd", BOARD_FILE))
            self.caller = "A" * is_told
            for command, args in changes:
                with self.subTest(command, is_told=is_told):
                    answer = self.run_command(command, **args)
                    if is_told:
                        told = [one["documentId"] for one in answer["candidates"]]
                        self.assertEqual((answer["errorCode"], told), (ANOTHER, [amp, psu]))
                    else:
                        self.assertEqual(answer.get("documentId"), psu, answer)

    def test_the_name_of_a_closed_design_means_nobodys_enclosure_or_library(self):
        """Else his half-done work is saved or closed."""

        def enclosure():
            self.app.documents.add(0)
            folders = self.app.data.activeProject.rootFolder.dataFolders
            self.app.activeDocument.saveAs("amp", folders.add(f"Cases {folders.count}"), "", "")

        steps = (
            ("save_to_cloud", {"documentName": "amp"}),
            ("export_step", {"documentName": "amp", "outputPath": f"{self.home}/amp.step"}),
            ("close_document", {"name": "amp", "save": True, "fromCaller": True}),
        )
        for opens_his in (enclosure, lambda: self.open_by_hand("amp.lbr", LIBRARY_FILE)):
            own = identity(self.open_from("old", "amp.brd", BOARD_FILE))
            self.ask("close_document", documentId=own, save=False, fromCaller=True)
            opens_his()
            self.session.mark_modified(self.session.active)
            his = self.app.activeDocument
            for command, args in steps:
                with self.subTest(command, his=kind_of(his)):
                    refusal = self.refused(command, **args)
                    told = [one["documentId"] for one in refusal["candidates"]]
                    self.assertEqual((refusal["errorCode"], told), (SEVERAL, [identity(his)]))
            self.assertTrue(his.isModified)
            his.close(False)

    def test_a_refusal_tells_what_opens_the_callers_own_again(self):
        for opens, open_own in (
            ("fileId", lambda: self.open_saved("amp", "Audio")),
            ("filePath", lambda: identity(self.open_from("old", "amp.brd", BOARD_FILE))),
        ):
            with self.subTest(opens):
                open_documents.identified(self.app, open_own()).close(False)  # by a person, who opens a namesake
                self.open_by_hand("amp.brd", BOARD_FILE)
                his = self.in_front()
                for names in ({}, {"documentName": "amp"}):
                    refusal = self.refused("set_design_rules", **names)
                    self.assertEqual([one["documentId"] for one in refusal["candidates"]], [his])
                own = self.ask("open_design", **{opens: refusal["closed"][opens]})["documentId"]
                self.assertEqual(self.run_command("set_design_rules")["documentId"], own)
                for document in (own, his):
                    self.ask("close_document", documentId=document, save=False, fromCaller=True)

    def test_fusions_own_blank_design_takes_new_work_and_is_not_saved_for_the_last_one(self):
        self.open_saved("amp", "Audio")
        self.ask("close_all_documents")
        self.assertEqual(self.refused("save_to_cloud", name="new")["closed"]["name"], "amp")
        answer = self.run_command("execute_text_command", command="Commands.Start Draw", fromCaller=True)
        self.assertNotEqual(answer.get("errorCode"), ANOTHER)


class Designs(OpenDocumentsTest):
    def designs(self, documents):
        """For each document those that make up its design, by their places in the list."""
        found = [design_documents.design_of(self.app, document).values() for document in documents]
        return [sorted(documents.index(one) for one in design) for design in found]

    def test_halves_are_one_design_by_their_folder_and_name(self):
        halves = [
            self.open_from(folder, name, text)
            for folder in ("old", "new")
            for name, text in (("amp.sch", SCHEMATIC_FILE), ("amp.brd", BOARD_FILE))
        ]
        for told_by_fusion in (design_documents._linked, lambda document: []):  # older ones tell nothing
            with mock.patch.object(design_documents, "_linked", told_by_fusion):
                self.assertEqual(self.designs(halves), [[0, 1], [0, 1], [2, 3], [2, 3]])

    def test_what_only_shares_the_name_is_no_half(self):
        """Else saving the agent's schematic would save the person's board with it."""
        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "psu").id)
        documents = [self.open_from("old", "amp.sch", SCHEMATIC_FILE), self.open_from("new", "amp.brd", BOARD_FILE)]
        self.open_by_hand("amp.brd", BOARD_FILE)
        documents.append(self.app.activeDocument)
        for text in (BOARD_FILE, LIBRARY_FILE):
            documents.append(open_documents.identified(self.app, self.open_saved("amp", "Audio", text)))
        self.assertEqual(self.designs(documents), [[0], [1], [2], [3], [4]])

    def test_a_case_is_no_3d_board_of_its_namesake(self):
        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)
        self.ask("show_3d_board")
        view = self.app.activeDocument
        self.ask("export_step", outputPath=f"{self.home}/charger.step")
        self.ask("import_step", filePath=f"{self.home}/charger.step")
        case = self.app.activeDocument
        self.assertEqual(self.designs([*open_tabs(self.app)]), [[0], *[[1, 2, 3, 4]] * 4, [5]])
        self.ask("show_2d_board", documentName=identity(view))
        self.ask("close_document", name=identity(view), save=False)
        design = design_documents.design_of(self.app, self.app.activeDocument)
        self.assertNotIn(case, design.values())

    def test_a_half_that_a_design_lacks_is_read_from_beside_it_and_never_changed(self):
        """So a corrected schematic is held against the board, until both are saved as one design."""
        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "amp").id)
        board = self.ask("show_2d_board")["documentId"]
        exported = self.home / "amp.sch"
        self.ask("export_eagle_source", documentName="amp", outputPath=str(exported))
        corrected = identity(self.open_from(".", "amp.sch", exported.read_text() + "<!-- corrected -->"))
        self.assertEqual(self.run_command("board_info", documentName=corrected)["documentId"], board)
        refusals = [self.refused(one, documentName=corrected) for one in ("set_design_rules", "show_2d_board")]
        self.assertEqual([one["documentId"] for one in refusals], [board, board])
        own = design_documents.design_of(self.app, open_documents.identified(self.app, board))
        own[open_documents.SCHEMATIC].close(False)
        refusals.append(self.refused("show_schematic", documentName=board))
        for refusal in refusals:
            self.assertEqual(refusal["errorCode"], "another_version")
            self.assertIn(f'fusion_save_to_cloud {{"documentId": "{corrected}"}}', refusal["_hint"])
        taken = self.refused("save_to_cloud", documentId=corrected)
        self.ask("save_to_cloud", documentId=corrected, nextVersionOf=taken["nextVersionOf"])
        self.assertEqual(self.run_command("set_design_rules", documentName="amp")["documentId"], board)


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
        self.assertEqual(self.step("board_info", expectDocument="amp")["data"]["summary"]["name"], "amp")
        self.ask("close_document", name=self.board)
        self.assertEqual(self.step("board_info")["errorCode"], NOT_OPEN)

    def test_without_a_name_all_steps_go_to_what_was_in_front_at_first(self):
        self.assertEqual(self.step("board_info", document=None)["documentName"], "other")
        self.ask("activate_document", name="amp")
        self.assertEqual(self.step("board_info", document=None)["documentName"], "other")

    def test_a_name_that_nothing_has_is_not_what_is_in_front(self):
        self.app.documents.add(0)  # a 3D design of the user's
        self.assertEqual(self.step("inspect_bodies", document="apm")["errorCode"], NOT_OPEN)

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
