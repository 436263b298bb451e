"""Designs that are corrected by files, imports and next versions, while a person has the earlier version open.

What is done to the corrected one leaves his documents as they are.
"""

import json
import re
import unittest

from running_program import TOP, ProgramTest

import solids
from cloud import Cloud
from editor.drawing import Drawing

SAMPLE = TOP / "simulator/samples/charger"
KINDS = {"Ecad": "project", "Schematic": "schematic", "Board": "board", "Design": "model"}  # by their product type
HIS = ["project 1", "schematic 1", "board 1"]
MOVE = {"parts": [{"ref": "C1", "x": 12, "y": 19}]}
MOVED = '<element name="C1" x="12"'


class WithHisDesign(ProgramTest):
    caller = "an agent"
    guesses = {}

    def setUp(self):
        """The corrected board is 44 mm wide in place of 40, C2 of the corrected schematic has 47u in place of 22u."""
        super().setUp()
        self.control("guess", **self.guesses)
        self.board, self.schematic = (SAMPLE.with_suffix(end).read_text() for end in (".brd", ".sch"))
        self.corrected = {
            "board": self.write("new/reg.brd", self.board.replace('"40"', '"44"')),
            "schematic": self.write("new/reg.sch", self.schematic.replace('"22u"', '"47u"')),
        }

    def write(self, name, text):
        path = self.folder / name
        path.parent.mkdir(exist_ok=True)
        path.write_text(text)
        return str(path)

    def he_opens_his_design(self):
        """The name of its C1 lies on a pad, which an agent's order would mend."""
        name = '<attribute name="NAME" x="11" y="19" size="1" layer="25"/>'
        board = re.sub('<element name="C1"(.*)/>', rf'<element name="C1" smashed="yes"\1>{name}</element>', self.board)
        design = self.control("put_design", name="reg", board=self.write("old/reg.brd", board))
        self.control("open_document", urn=design["urn"])

    def documents(self):
        """Each that is called reg, with its version, and * for unsaved changes: "board 1*"."""
        return [
            f"{next(KINDS[kind] for kind in KINDS if one['productType'].startswith(kind))} {one['version']}"
            + "*" * one["modified"]
            for one in self.control("documents")["documents"]
            if one["name"] == "reg"
        ]

    def folder_in_cloud(self):
        return Cloud(self.folder / "home/cloud").first_project().find("Boards")

    def in_cloud(self, extension):
        """The newest version."""
        files = [file for file in self.folder_in_cloud().files() if file.extension == extension]
        return Drawing(max(files, key=lambda file: file.record()["versions"][-1]["at"]).read()).text()

    def done(self, verb, **args):
        answer = self.ask(verb, **args)
        self.assertTrue(answer["success"], (verb, args, answer))
        return answer

    def refused(self, code, verb, **args):
        answer = self.ask(verb, **args)
        self.assertEqual((answer["success"], answer.get("errorCode")), (False, code), (verb, args, answer))
        return answer

    def correct(self, kind):
        """Opens the corrected file, and saves it as the design's next version. Its documentId."""
        document = self.done(f"open_{kind}", filePath=self.corrected[kind])["data"]["documentId"]
        self.save_over(document)
        return document

    def save_over(self, document):
        to = {"expectDocument": document, "name": "reg", "folderPath": "Boards"}
        earlier = self.ask("save_to_cloud", **to).get("nextVersionOf")  # a design's second half simply joins it
        if earlier:
            self.done("save_to_cloud", **to, nextVersionOf=earlier)


class NextVersions(WithHisDesign):
    def test_the_board(self):
        self.he_opens_his_design()
        new = {"expectDocument": self.correct("board")}
        self.assertEqual(self.done("board_info", expectDocument="reg")["documentId"], new["expectDocument"])
        self.done("move_parts", **new, **MOVE)
        self.done("save_document", **new)
        self.assertRegex(self.in_cloud("fbrd"), f'(?s)x2="44".*{MOVED}')
        self.assertTrue(self.done("cross_check", **new)["inStep"])
        order = json.dumps(self.done("jlcpcb_order", **new))
        self.assertIn('"dimensionsMm": [44.0, 26.0]', order)
        self.assertNotIn("no schematic", order)
        self.done("show_3d_board", **new)
        self.done("export_step", **new, outputPath=str(self.folder / "reg.step"))
        self.assertIn("(44.", (self.folder / "reg.step").read_text())
        self.assertEqual(self.documents()[:3], HIS)

    def test_the_schematic(self):
        self.he_opens_his_design()
        new = {"expectDocument": self.correct("schematic")}
        self.assertIn("47u", json.dumps(self.done("read_schematic", **new)))
        self.assertEqual([one["ref"] for one in self.done("cross_check", **new)["valuesDiffer"]], ["C2"])
        gerbers = {"outputDir": str(self.folder / "gerbers")}
        for verb in ("board_info", "read_board", "render_board_layers", "run_erc", "export_gerbers"):
            with self.subTest(verb):
                self.done(verb, **new, **(gerbers if verb == "export_gerbers" else {}))
        for verb, args in (("move_parts", MOVE), ("show_2d_board", {})):
            with self.subTest(verb):
                self.refused("another_version", verb, **new, **args)

    def test_both_while_his_sheet_is_half_done(self):
        self.he_opens_his_design()
        self.control("user_edits", name="reg", kind="sch")
        his = self.documents()
        self.assertIn("schematic 1*", his)
        new = [self.correct(kind) for kind in ("schematic", "board")]
        self.assertEqual((self.documents()[:3], len(self.documents())), (his, 5))
        self.done("move_parts", expectDocument=new[1], **MOVE)
        self.done("close_document", documentId=new[1], save=True)
        self.done("close_document", documentId=new[0])
        self.assertRegex(self.in_cloud("fbrd"), f'(?s)x2="44".*{MOVED}')
        self.assertEqual(self.documents(), his)

    def test_an_import(self):
        self.he_opens_his_design()
        imported = self.done("new_electronics_from_eagle", schPath=self.corrected["schematic"], wait=True)["documentId"]
        self.save_over(imported)
        self.done("move_parts", expectDocument=imported, **MOVE)
        self.done("save_document", expectDocument=imported)
        self.assertRegex(self.in_cloud("fbrd"), f'(?s)x2="44".*{MOVED}')
        self.assertEqual(self.documents()[:3], HIS)


class NextVersionsOtherwise(NextVersions):
    """In a Fusion that does the other thing wherever nobody has seen what it does."""

    guesses = {"links_are_told": False, "designs_stay_together": True, "saves_over_names": False}


class Beside(WithHisDesign):
    def test_a_corrected_board_that_is_closed_again(self):
        self.he_opens_his_design()
        self.done("close_document", documentId=self.correct("board"))
        self.assertEqual(self.documents(), HIS)
        for verb, args in (("move_parts", MOVE), ("save_document", {}), ("jlcpcb_order", {})):
            with self.subTest(verb):
                closed = self.refused("ambiguous_document", verb, expectDocument="reg", **args)["closed"]
        older = self.refused("older_version_open", "open_design", fileId=closed["fileId"])
        self.assertEqual(self.documents(), HIS)
        self.done("close_document", name=older["documentId"])
        self.done("open_design", fileId=closed["fileId"])
        self.assertEqual(self.documents(), ["project 1", "schematic 1", "board 2"])
        self.assertEqual(self.done("project_info", expectDocument="reg")["board"]["sizeMm"], [44, 26])

    def test_an_order_holds_a_corrected_board_against_its_saved_schematic(self):
        self.done("open_schematic", filePath=self.write("new/reg.sch", self.schematic))
        self.done("open_board", filePath=self.write("new/reg.brd", self.board))
        self.done("save_to_cloud", expectDocument="reg", folderPath="Boards")
        corrected = self.write("new/reg.brd", self.board.replace('"22u"', '"47u"'))
        board = self.done("open_board", filePath=corrected)["data"]["documentId"]
        order = self.done("jlcpcb_order", expectDocument=board)
        self.assertFalse(order["ready"])
        self.assertIn("cross_check", {one["from"] for one in order["issues"]})

    def test_his_enclosure(self):
        case = solids.Component("reg")
        case.bodies.append(solids.Body("Case", (0, 0, 0), (9, 9, 9)))
        design = self.control("put_design", name="reg")
        enclosure = self.folder_in_cloud().add("reg", "f3d", solids.save(case))
        self.control("open_document", urn=enclosure.id, modified=True)
        board = {"expectDocument": self.done("open_by_urn", urn=design["urn"])["data"]["documentId"]}
        step = str(self.folder / "reg.step")
        self.refused("no_3d_design", "export_step", **board, outputPath=step)
        self.done("show_3d_board", **board)
        self.done("export_step", **board, outputPath=step)
        self.assertNotIn("Case", (self.folder / "reg.step").read_text())
        for verb in ("save_document", "close_document"):
            self.done(verb, expectDocument="reg")
        self.assertEqual(self.documents(), ["model 1*"])

    def test_a_panel_of_the_corrected_board(self):
        self.he_opens_his_design()
        board = self.correct("board")
        panel = self.done("panelize", expectDocument=board, separation="vscore")["documentName"]
        issues = self.done("jlcpcb_order", expectDocument=panel)["issues"]
        self.assertEqual({one["from"] for one in issues}, {"run_drc", "panel", "assembly_check"})
        self.done("close_document", documentId=board)
        closed = self.done("jlcpcb_order", expectDocument=panel)["issues"]
        self.assertEqual([one["what"] for one in closed], [one["what"] for one in issues], "his older one is another")


class OldFiles(WithHisDesign):
    """What lies on the disk lacks what was done in Fusion since, and would cover it as the next version."""

    library = (
        "<eagle><drawing><library><packages><package name='C'><smd name='1' x='0' y='0' dx='1' dy='1' layer='1'/>"
        "</package></packages></library></drawing></eagle>"
    )

    def change_and_save(self, document):
        """Twice: the second time nothing has changed."""
        self.done("move_parts", expectDocument=document, **MOVE)
        for _ in range(2):
            self.done("save_to_cloud", documentId=document, folderPath="Boards")
        self.done("close_all_documents")

    def built(self):
        library, board = self.write("parts.lbr", self.library), str(self.folder / "reg.brd")
        size = {"outline": {"rect": [0, 0, 50, 50]}, "parts": [{"ref": "C1", "footprint": "C", "x": 5, "y": 5}]}
        built = self.done("build_board", libraryPath=library, pcbPath=board, **size)
        self.change_and_save(built["documentId"])
        return {"libraryPath": library, "pcbPath": board, "footprintName": "C"}

    def imported(self):
        sheet, board = (self.write(f"reg{end}", text) for end, text in ((".sch", self.schematic), (".brd", self.board)))
        design = self.done("new_electronics_from_eagle", schPath=sheet, wait=True)["documentId"]
        self.done("doc_params", expectDocument=design, set={"REV": "B"})
        self.change_and_save(design)
        return sheet, board

    def is_told(self):
        self.assertIn("has changes that this one lacks", self.refused("name_taken", "save_to_cloud")["error"])

    def test_a_board_in_which_a_footprint_is_swapped(self):
        self.done("swap_footprint", **self.built(), designator="C1")
        self.is_told()

    def test_a_board_to_which_parts_are_added(self):
        self.done("test_board", **self.built())
        self.is_told()

    def test_an_imported_design(self):
        for path in self.imported():
            self.done("open_design", filePath=path)
            self.is_told()
            self.done("close_all_documents")

    def test_an_export_with_another_name(self):
        self.he_opens_his_design()
        path = str(self.folder / "board.brd")
        self.done("export_eagle_source", expectDocument="reg", outputPath=path)
        self.change_and_save("reg")
        self.done("open_board", filePath=path)
        self.is_told()

    def test_a_design_that_is_renamed(self):
        renamed = self.done("project_rename", project=self.imported()[1], newName="psu")
        self.assertIn("Boards/reg.fbrd", str(renamed["warnings"]))


if __name__ == "__main__":
    unittest.main()
