"""A corrected design beside its earlier version: whose documents are read, changed, saved and closed."""

import itertools
import json
import re
import unittest

from board_support import BOARD
from commands_support import ModulesTest
from support import SCHEMATIC_FILE

import hub_designs
from zurn_bridge.design_documents import design_of
from zurn_bridge.open_documents import identity, kind_of, open_tabs, plain_name

CORRECTED = BOARD.replace('name="R2"', 'name="R7"')


class VersionsTest(ModulesTest):
    caller = "A"
    fusion = {}  # what nobody has seen of the real one

    def setUp(self):
        super().setUp()
        for guess, is_so in self.fusion.items():
            setattr(self.session.guesses, guess, is_so)
        (self.home / "amp.sch").write_text(SCHEMATIC_FILE)
        (self.home / "amp.brd").write_text(BOARD)
        files = {"schematic": self.home / "amp.sch", "board": self.home / "amp.brd"}
        self.project = hub_designs.put(self.home / "cloud", "amp", folder="Audio", **files)

    def open_design(self, by_hand):
        """{kind: document} of the earlier version, with its board in front."""
        before = open_tabs(self.app)
        if by_hand:
            self.app.documents.open(self.app.data.findFileById(self.project.id), True)
        else:
            self.ask("open_by_urn", urn=self.project.id)
        found = {kind_of(tab): tab for tab in open_tabs(self.app) if tab not in before}
        found["board"].activate()
        return found

    def open_file(self, name, text, **args):
        path = self.home / "corrected" / name
        path.parent.mkdir(exist_ok=True)
        path.write_text(text)
        self.ask("open_design", filePath=str(path), **args)
        return self.app.activeDocument

    def save_over(self, document):
        """As the next version of its namesake in the cloud."""
        args = {"documentId": identity(document), "folderPath": "Audio"}
        return self.ask("save_to_cloud", **args, nextVersionOf=self.refused("save_to_cloud", **args)["nextVersionOf"])

    def correct_board(self, by_hand=True):
        """The earlier version, and the corrected board, saved as the next one."""
        earlier = self.open_design(by_hand)
        corrected = self.open_file("amp.brd", CORRECTED)
        self.save_over(corrected)
        return earlier, corrected

    def mark_modified(self, document):
        self.session.mark_modified(document._entity)

    def act(self, module, action, **args):
        return self.run_module(module, f"result = handle(app, {args!r}, {action!r})")

    def sheet_lacks(self, name):
        """What only the board has, by the comparison of that design."""
        answer = self.act("schematic/schematic.py", "cross_check", expectDocument=name)
        return "R7" if "R7" in answer["onBoardNotOnSheet"] else answer

    def edit(self, module, name):
        """The code of the refusal."""
        action, args = {
            "schematic/schematic.py": ("sch_text", {"text": "x", "at": [1, 1]}),
            "board/live_board.py": ("net_classes", {"name": "power", "width": 0.5}),
        }[module]
        return self.act(module, action, expectDocument=name, **args).get("errorCode")

    def save_named(self, name, folder):
        """As its first version, or as the next one of what bears the name there."""
        args = {"documentName": name, "folderPath": folder}
        answer = self.run_command("save_to_cloud", **args)
        if "nextVersionOf" in answer:
            answer = self.run_command("save_to_cloud", **args, nextVersionOf=answer["nextVersionOf"])
        self.assertTrue(answer["success"], answer)


class Versions(VersionsTest):
    def test_a_text_that_was_corrected_into_another_folder_is_compared_with_its_schematic(self):
        self.open_design(by_hand=False)
        self.ask("export_eagle_source", documentName="amp", outputPath=str(self.home / "export" / "amp.brd"))
        self.open_file("amp.brd", (self.home / "export" / "amp.brd").read_text().replace('name="R2"', 'name="R7"'))
        self.assertEqual(self.sheet_lacks("amp"), "R7")
        self.assertIn("nextVersionOf", self.refused("save_to_cloud", documentName="amp"))

    def test_a_sheet_is_edited_once_a_correction_is_saved(self):
        """Before that, Fusion would carry the change over to the earlier board."""
        self.open_design(by_hand=False)
        for folder, name in itertools.product(("export", "corrected"), ("amp.brd", "amp.sch")):
            with self.subTest(name, folder=folder):
                path = self.home / folder / name
                path.parent.mkdir(exist_ok=True)
                self.ask("export_eagle_source", documentName="amp", outputPath=str(path))
                self.open_file(name, path.read_text() + f"<!-- {folder} -->")
                text = {"text": "x", "at": [1, 1], "expectDocument": "amp"}
                refusal = self.act("schematic/schematic.py", "sch_text", **text)
                self.assertEqual(refusal["errorCode"], "correction_not_saved")
                self.ask("save_to_cloud", **json.loads(re.search("{.*}", refusal["_hint"])[0]))
                answer = self.act("schematic/schematic.py", "sch_text", **text)
                self.assertTrue(answer["success"], answer)
                self.ask("save_to_cloud", documentName="amp")

    def test_who_saves_a_correction_in_place_learns_what_it_corrects(self):
        self.open_design(by_hand=False)
        path = self.home / "corrected" / "amp.brd"
        path.parent.mkdir()
        self.ask("export_eagle_source", documentName="amp", outputPath=str(path))
        self.open_file("amp.brd", path.read_text().replace('name="R2"', 'name="R7"'))
        answer = self.act("documents/save_document.py", "save_document", expectDocument="amp")
        self.assertIn("nextVersionOf", answer["_hint"])
        self.assertNotIn("user_at_work", str(self.run_command("save_to_cloud", documentName="amp", userAtWork=True)))

    def test_a_corrected_board_stays_meant_when_its_schematic_is_opened_again(self):
        earlier = self.open_design(by_hand=True)
        path = self.home / "corrected" / "amp.brd"
        path.parent.mkdir()
        self.ask("export_eagle_source", documentName="amp", outputPath=str(path))
        corrected = self.open_file("amp.brd", path.read_text().replace('name="R2"', 'name="R7"'))
        self.sheet_lacks("amp")
        file = earlier["schematic"].dataFile
        earlier["schematic"].close(False)
        self.app.documents.open(file, True)
        self.assertEqual(self.ask("activate_document", name="amp")["documentId"], identity(corrected))

    def test_a_half_that_was_put_back_unchanged_is_saved_with_the_other_one(self):
        self.open_design(by_hand=False)
        for name in ("amp.sch", "amp.brd"):
            self.ask("export_eagle_source", documentName="amp", outputPath=str(self.home / "snapshot" / name))
        self.ask("electron_run", command="MOVE 'R1' (3 3);", expectDocument="amp", fromCaller=True)
        self.ask("save_to_cloud", documentName="amp")
        for name in ("amp.sch", "amp.brd"):
            self.ask("open_design", filePath=str(self.home / "snapshot" / name))
        taken = self.refused("save_to_cloud", documentName="amp")
        self.ask("save_to_cloud", documentName="amp", nextVersionOf=taken["nextVersionOf"])
        drawings = [tab for tab in open_tabs(self.app) if kind_of(tab) in ("schematic", "board")]
        self.assertEqual([tab.isSaved for tab in drawings], [True, True])

    def test_files_that_are_corrected_one_after_the_other_stay_one_design(self):
        """Whichever half comes first, and whether each is saved at once, with the other one, or not at all."""
        texts = {
            "amp.sch": (SCHEMATIC_FILE, SCHEMATIC_FILE.replace("22k", "47k")),
            "amp.brd": (BOARD, CORRECTED),
        }
        is_saved = (True, False)
        cases = itertools.product(("A", ""), itertools.permutations(texts), is_saved, is_saved, is_saved)
        for number, (self.caller, order, is_in_cloud, *saves) in enumerate(cases):
            with self.subTest(caller=self.caller, order=order, is_in_cloud=is_in_cloud, saves=saves):
                for name in order:
                    self.open_file(name, texts[name][0])
                if is_in_cloud:
                    self.save_named("amp", f"Boards {number}")
                corrected = []
                for name, is_now_saved in zip(order, saves, strict=True):
                    corrected.append(self.open_file(name, texts[name][1]))
                    if is_now_saved:
                        self.save_named("amp", f"Boards {number}")
                    self.assertEqual(len(open_tabs(self.app)), 3, "its other half stays open, and nothing else")
                self.assertCountEqual(design_of(self.app, corrected[0]).values(), corrected)
                self.assertEqual(self.sheet_lacks("amp"), "R7")
                for half in corrected:
                    if half.isValid:
                        self.ask("close_document", documentId=identity(half), save=False, fromCaller=True)
                self.assertEqual(len(open_tabs(self.app)), 1)

    def test_a_corrected_file_leaves_another_agents_design_alone(self):
        for is_in_cloud in (True, False):
            with self.subTest(is_in_cloud=is_in_cloud):
                self.caller = "A"
                hers = [self.open_file("amp.sch", SCHEMATIC_FILE), self.open_file("amp.brd", BOARD)]
                if is_in_cloud:
                    self.save_named("amp", "Boards")
                self.caller = "B"
                corrected = self.open_file("amp.brd", CORRECTED)
                self.assertEqual(self.sheet_lacks("amp"), "R7")
                self.assertEqual(list(design_of(self.app, corrected).values()), [corrected])
                self.assertCountEqual(design_of(self.app, hers[0]).values(), hers)
                for document in (corrected, *hers):
                    document.close(False)

    def test_a_corrected_board_takes_its_place_beside_another_agents_sheet(self):
        sheet = self.open_file("amp.sch", SCHEMATIC_FILE)
        self.caller = "B"
        for text in (BOARD, CORRECTED):
            board = self.open_file("amp.brd", text)
            self.assertCountEqual(design_of(self.app, sheet).values(), [sheet, board])
        self.assertEqual((plain_name(sheet), len(open_tabs(self.app))), ("amp", 3))

    def test_a_schematic_joins_the_board_that_was_opened_beside_its_changed_copy(self):
        """Whichever of them Fusion calls its board."""
        changed = self.open_file("amp.brd", BOARD)
        self.app.executeTextCommand("Electron.run MOVE 'R1' (3 3);")
        corrected = self.open_file("amp.brd", CORRECTED, beside=True)
        schematic = self.open_file("amp.sch", SCHEMATIC_FILE)
        self.assertEqual(list(design_of(self.app, changed).values()), [changed])
        self.assertCountEqual(design_of(self.app, schematic).values(), [schematic, corrected])
        self.assertEqual(self.run_command("board_info", documentName="amp")["documentId"], identity(corrected))

    def test_what_verbs_have_opened_gives_way_to_the_next_version(self):
        earlier, corrected = self.correct_board(by_hand=False)
        self.assertEqual([one.isValid for one in earlier.values()], [True, True, False])
        self.assertEqual(self.sheet_lacks("amp"), "R7")
        self.assertEqual(self.ask("show_schematic", documentName="amp")["documentId"], identity(earlier["schematic"]))
        self.assertEqual(self.ask("show_2d_board")["documentId"], identity(corrected))
        self.ask("close_document", name="amp", fromCaller=True)
        self.assertFalse(earlier["schematic"].isValid or corrected.isValid)

    def test_another_agents_version_does_not(self):
        earlier = self.open_design(by_hand=False)
        self.caller = "B"
        corrected = self.open_file("amp.brd", CORRECTED)
        self.save_over(corrected)
        for self.caller, meant in (("A", earlier["board"]), ("B", corrected), ("C", None)):
            with self.subTest(self.caller):
                found = self.run_command("board_info", documentName="amp")
                self.assertEqual(found.get("documentId"), meant and identity(meant), found.get("errorCode"))

    def test_a_persons_version_is_read_and_left_alone(self):
        earlier, corrected = self.correct_board()
        self.mark_modified(earlier["schematic"])
        self.assertEqual(self.sheet_lacks("amp"), "R7")
        self.assertEqual(self.edit("schematic/schematic.py", "amp"), "older_version_open")
        for make in (False, True):
            refusal = self.refused("show_schematic", documentName="amp", make=make)
            told = refusal["errorCode"], refusal["documentId"], refusal["isModified"]
            self.assertEqual(told, ("older_version_open", identity(earlier["project"]), True))
            self.assertNotIn("save false", refusal["_hint"])
        self.mark_modified(corrected)
        self.act("documents/save_document.py", "save", expectDocument="amp")
        self.ask("save_to_cloud", documentName="amp")
        self.assertEqual((earlier["schematic"].isModified, corrected.isModified), (True, False))
        self.ask("close_document", name="amp", fromCaller=True)
        self.assertEqual(([one.isValid for one in earlier.values()], corrected.isValid), ([True] * 3, False))

    def test_once_the_persons_version_is_another_design_the_refused_call_works(self):
        earlier, corrected = self.correct_board()
        self.mark_modified(earlier["schematic"])
        named = self.refused("show_schematic", documentName="amp")["documentId"]
        self.ask("save_to_cloud", documentId=named, name="his amp")
        shown = self.ask("show_schematic", documentName=identity(corrected))
        self.assertNotEqual(shown["documentId"], identity(earlier["schematic"]))
        self.assertEqual({plain_name(one) for one in earlier.values()}, {"his amp"})

    def test_the_older_version_is_not_taken_for_the_corrected_one_that_was_closed(self):
        for self.caller in ("A", ""):
            with self.subTest(self.caller):
                earlier, corrected = self.correct_board()
                self.ask("close_document", documentId=identity(corrected), fromCaller=True)
                refusal = self.refused("board_info", documentName="amp")
                self.assertEqual((refusal["errorCode"], "fileId" in refusal["closed"]), ("ambiguous_document", True))
                for document in filter(lambda one: one.isValid, earlier.values()):
                    document.close(False)

    def test_a_corrected_schematic_borrows_the_persons_board(self):
        earlier = self.open_design(by_hand=True)
        corrected = self.open_file("amp.sch", SCHEMATIC_FILE)
        self.save_over(corrected)
        self.assertEqual(self.run_command("board_info", documentName="amp")["documentId"], identity(earlier["board"]))
        self.assertEqual(self.edit("board/live_board.py", "amp"), "older_version_open")
        line = "LAYER 21; TEXT 'x' (1 1);"
        for command, args in (("electron_run", {"command": line}), ("set_design_rules", {}), ("show_3d_board", {})):
            names = {"documentName": "amp", "expectDocument": "amp"}
            self.assertEqual(self.refused(command, **names, **args)["errorCode"], "older_version_open", command)

    def test_a_persons_enclosure_is_left_alone(self):
        earlier = self.open_design(by_hand=False)
        self.app.documents.add(0)
        enclosure = self.app.activeDocument
        enclosure.saveAs("amp", self.app.data.findFileById(self.project.id).parentFolder, "", "")
        self.mark_modified(enclosure)
        self.assertNotIn(enclosure, design_of(self.app, earlier["board"]).values())
        self.ask("show_3d_board", documentName="amp")
        self.assertNotEqual(self.app.activeDocument, enclosure)
        self.ask("close_document", name="amp", fromCaller=True)
        self.assertTrue(enclosure.isModified)


class Saving(VersionsTest):
    def test_saving_the_sheet_puts_no_old_board_over_the_corrected_one(self):
        earlier, corrected = self.correct_board()
        file = corrected.dataFile
        newest = file.latestVersionNumber
        sheet = identity(earlier["schematic"])
        for saves in (
            lambda: self.act("documents/save_document.py", "save", documentId=sheet),
            lambda: self.run_command("save_to_cloud", documentId=sheet),
        ):
            for half in ("schematic", "board"):
                self.mark_modified(earlier[half])
            answer = saves()
            self.assertTrue(answer["success"], answer)
            self.assertFalse(earlier["schematic"].isModified)
            self.assertEqual((file.latestVersionNumber, earlier["board"].isModified), (newest, True))
            self.assertIn("newer", str(answer["warnings"]))
            self.assertTrue(corrected.isValid)
        board = identity(earlier["board"])
        self.assertTrue(self.act("documents/save_document.py", "save", documentId=board)["saved"])


class LinksAreUntold(Versions):
    fusion = {"links_are_told": False}


class DesignsStayTogether(Versions):
    fusion = {"designs_stay_together": True}


class NamesAreShared(Versions):
    fusion = {"saves_over_names": False}


if __name__ == "__main__":
    unittest.main()
