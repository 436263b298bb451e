"""The module that tells of the open documents and pictures the 3D board."""

import os
import struct
import unittest
import unittest.mock

from board_support import BOARD
from commands_support import ModulesTest
from support import LIBRARY_FILE, SCHEMATIC_FILE

import adsk.fusion
import textcommands
from bundle import bundle


class DocumentsTest(ModulesTest):
    def act(self, action, **args):
        """Whatever the action answers."""
        return self.run_module("documents/document_reads.py", f"result = handle(app, {args!r}, {action!r})")

    def do(self, action, **args):
        answer = self.act(action, **args)
        self.assertTrue(answer["success"], answer)
        return answer

    def refuse(self, action, **args):
        answer = self.act(action, **args)
        self.assertFalse(answer["success"], answer)
        return answer["errorCode"]

    def open_saved(self, *files):
        """EAGLE files that are kept in the folder Audio of the cloud."""
        for name, text in files:
            self.open(name, text)
        for name in dict.fromkeys(name.partition(".")[0] for name, _ in files):
            self.ask("save_to_cloud", documentName=name, name=name, folderPath="Audio")


class Facts(DocumentsTest):
    def test_the_document_in_front(self):
        self.open("scratch.sch", SCHEMATIC_FILE)
        answer = self.do("document_info")
        self.assertEqual((answer["name"], answer["kind"], answer["saved"]), ("scratch", "schematic", False))
        self.assertEqual((answer.get("path"), answer.get("version"), answer["project"]), (None, None, None))
        self.open_saved(("parts.lbr", LIBRARY_FILE))
        answer = self.do("document_info")
        self.assertEqual((answer["kind"], answer["version"]), ("library", 1))
        self.assertTrue(answer["path"].endswith("/Audio/parts.flbr"), answer["path"])

    def test_a_design_is_its_tabs_and_its_cloud_files(self):
        self.open_saved(("amp.sch", SCHEMATIC_FILE), ("amp.brd", BOARD))
        self.ask("close_document")  # the board
        schematic, board = self.do("project_files", expectDocument="amp")["files"]
        self.assertEqual((schematic["kind"], schematic["open"], schematic["tab"]), ("schematic", True, 1))
        self.assertEqual((board["kind"], board["open"], board["version"]), ("board", False, 1))
        self.assertGreater(board["modifiedAt"], 0)
        self.assertEqual(self.act("project_files", expectDocument="nope")["open"], ["Untitled", "amp"])

    def test_the_files_of_a_design_bear_versions_of_their_own(self):
        self.open_saved(("amp.sch", SCHEMATIC_FILE), ("amp.brd", BOARD))
        self.ask("show_schematic")
        self.ask("save_to_cloud")
        self.assertEqual(self.names(), ["Untitled", "amp v2", "amp v1"])
        design = self.do("project_files")
        self.assertEqual((design["name"], [row["open"] for row in design["files"]]), ("amp", [True, True]))
        for name, fits in [("amp", True), ("Amp", True), ("amp v1", False), ("am", False)]:
            asked = f"result = handle(app, {{'expectDocument': {name!r}}}, 'routing_state')"
            answer = self.run_module("board/live_board.py", asked)
            # The next save changes the version, so callers get a name that they can go on with.
            self.assertEqual((answer["success"], answer.get("documentName")), (fits, "amp" if fits else None), name)

    def test_two_designs_of_one_name_stay_apart(self):
        self.open_saved(("amp.sch", SCHEMATIC_FILE), ("amp.brd", BOARD))
        self.open("amp.sch", SCHEMATIC_FILE)
        files = self.do("project_files")["files"]
        self.assertEqual([(row["kind"], row["saved"]) for row in files], [("schematic", False)])
        self.assertEqual(self.refuse("project_files", expectDocument="amp"), "ambiguous_document")
        saved = next(one for one in self.ask("document_info")["openDocuments"] if one["isSaved"])
        files = self.do("project_files", expectDocument=saved["documentId"])["files"]
        self.assertEqual([(row["kind"], row["saved"]) for row in files], [("schematic", True), ("board", True)])

    def test_a_library_that_is_saved_is_no_design_of_its_name(self):
        """Else the later steps of saving it would go to another person's design."""
        self.open_by_hand("amp.sch", SCHEMATIC_FILE)
        self.open("amp.lbr", LIBRARY_FILE)
        self.assertIsNone(self.do("design_to_save", expectDocument=self.id_in_front())["design"])
        design = self.do("asked_design", documentName="amp")
        self.assertEqual(self.do("design_to_save", expectDocument=design["documentId"]), design)

    def test_nothing_is_done_to_another_document_than_the_one_meant(self):
        """However Fusion counts its tabs, and whenever it shows them."""
        self.app.documents.add(0, False)
        for name in ("first", "second"):
            self.open(f"{name}.sch", SCHEMATIC_FILE.replace("MID", name.upper()))
        documents, post = self.session.documents, self.session.main_thread.post
        cases = [
            ("counts all", lambda session, tab: session.activate(documents[int(tab)]), True),
            ("shows it later", lambda session, tab: post(lambda: session.activate(session.tabs()[int(tab)])), True),
            ("shows nothing", lambda session, tab: None, False),
        ]
        for name, switch, works in cases:
            with self.subTest(name), unittest.mock.patch.dict(textcommands._COMMANDS, {"UI.SwitchToTab": switch}):
                self.session.activate(documents[-1])
                saved = self.run_command("export_eagle_source", documentName="first", outputPath=f"{self.home}/a.lbr")
                self.assertEqual(saved["success"] and "FIRST" in (self.home / "a.lbr").read_text(), works, saved)
                asked = "result = handle(app, {'expectDocument': 'first'}, 'sch_page')"
                if works:
                    self.assertEqual(self.run_module("schematic/schematic.py", asked)["documentName"], "first")
                else:
                    self.assertEqual(self.run_module("schematic/schematic.py", asked)["errorCode"], "tab_not_shown")


class Pictures(DocumentsTest):
    def setUp(self):
        super().setUp()
        bound = '<package3d name="R" urn="urn:r"><packageinstances><packageinstance name="0603"/></packageinstances>'
        self.open("amp.brd", BOARD.replace("</packages>", f"</packages><packages3d>{bound}</package3d></packages3d>"))
        self.path = str(self.home / "new folder/board.png")

    def draw(self, **args):
        return self.do("render_board_3d", **{"outputPath": self.path, "width": 300, "height": 200, **args})

    def camera(self):
        return next(document for document in self.session.documents if document.name == "amp" and document.model).camera

    def test_the_3d_board_is_needed_first(self):
        self.assertEqual(self.refuse("render_board_3d"), "no_3d_board")
        self.assertEqual(self.refuse("render_board_3d", expectDocument="nope"), "no_3d_board")

    def test_every_side_and_parts_framed(self):
        self.ask("show_3d_board")
        self.ask("show_2d_board")
        answer = self.draw()
        self.assertEqual((answer["path"], answer["design"], answer["framed"]), (self.path, "amp", None))
        with open(self.path, "rb") as file:
            self.assertEqual(struct.unpack(">II", file.read(24)[16:]), (300, 200))
        whole = self.camera()
        self.assertEqual(self.app.activeProduct.productType, "BoardProductType")
        answer = self.draw(side="Bottom", refs=["r1", "X9"], marginMm=1)
        self.assertEqual((answer["framed"]["refs"], answer["framed"]["missing"]), (["R1"], ["X9"]))
        self.assertAlmostEqual(answer["framed"]["pivot"][0], 5, 1)
        near = self.camera()
        self.assertLess(near.extents, whole.extents)
        self.assertLess(near.eye[2], near.target[2])
        self.draw(side="bottom", refs=["R1"], marginMm=1, zoom=2, rotate="180,0,0")
        turned = self.camera()
        self.assertAlmostEqual(turned.extents, near.extents / 4)
        self.assertGreater(turned.eye[2], turned.target[2])

    def test_the_ray_tracer_leaves_the_users_settings(self):
        self.ask("show_3d_board")
        rendering = adsk.fusion.Design.cast(self.app.activeProduct).renderManager.rendering
        rendering.resolutionWidth = 640
        self.ask("show_2d_board")
        answer = self.draw(quality="high", background="transparent")
        self.assertEqual((answer["quality"], answer["background"]), ("high", "transparent"))
        with open(self.path, "rb") as file:
            picture = file.read()
        self.assertEqual(struct.unpack(">II", picture[16:24]), (300, 200))
        self.assertEqual(rendering.resolutionWidth, 640)
        late = {"outputPath": self.path, "quality": "high", "renderQuality": 100, "renderSeconds": 0.1}
        self.assertEqual(self.refuse("render_board_3d", **late), "render_timeout")
        self.assertEqual(rendering.resolutionWidth, 640)
        with open(self.path, "rb") as file:
            self.assertEqual(file.read(), picture)
        self.assertEqual(self.app.activeProduct.productType, "BoardProductType")
        os.remove(self.path)
        self.draw(quality="high")  # waits for the late one, whose picture comes to nothing
        self.assertEqual(os.listdir(os.path.dirname(self.path)), ["board.png"])

    def test_the_user_works_on_while_the_ray_tracer_draws(self):
        self.ask("show_3d_board")
        self.open("his.sch", SCHEMATIC_FILE)
        args = {"expectDocument": "amp", "outputPath": self.path, "quality": "high"}
        script = bundle("documents/document_reads.py") + f"result = handle(app, {args!r}, 'render_board_3d')"
        turn = {"id": "picture", "keepsTab": True, "givesBack": True}
        serve, seen = adsk.doEvents, set()

        def see_and_serve():
            seen.add(self.app.activeDocument.name)
            serve()

        with unittest.mock.patch("adsk.doEvents", side_effect=see_and_serve):
            answer = self.ask("run_modeling_script", script=script, turn=turn)["result"]
        self.assertTrue(answer["success"], answer)
        self.assertEqual(seen, {"his"})

    def test_a_failed_render_is_not_waited_for(self):
        self.ask("show_3d_board")
        self.session.renders_fail = True
        self.assertEqual(self.refuse("render_board_3d", outputPath=self.path, quality="high"), "render_failed")

    def test_an_old_picture_is_not_taken_for_a_new_one(self):
        self.ask("show_3d_board")
        self.draw()
        with open(self.path, "rb") as file:
            before = file.read()
        self.session.draw = unittest.mock.Mock(side_effect=OSError("no graphics"))
        self.assertEqual(self.refuse("render_board_3d", outputPath=self.path), "render_failed")
        with open(self.path, "rb") as file:
            self.assertEqual(file.read(), before)

    def test_refusals(self):
        self.ask("show_3d_board")
        self.ask("show_2d_board")
        for args, code in [
            ({"side": "inside"}, "bad_args"),
            ({"rotate": "1,2"}, "bad_args"),
            ({"rotate": "a,b,c"}, "bad_args"),
            ({"format": "png/../x"}, "bad_args"),
            ({"width": 1e9}, "bad_args"),
            ({"refs": ["LOGO"]}, "unknown_parts"),
        ]:
            with self.subTest(args):
                self.assertEqual(self.refuse("render_board_3d", outputPath=self.path, **args), code)
                self.assertEqual(self.app.activeProduct.productType, "BoardProductType")


if __name__ == "__main__":
    unittest.main()
