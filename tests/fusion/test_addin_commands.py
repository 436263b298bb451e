"""The add-in's commands for what is in front: editors, boards, sources, models, and the banner."""

import re
import unittest
from pathlib import Path
from unittest import mock

import surroundings
from commands_support import BOARD_FILE, CommandsTest
from support import LIBRARY_FILE, SCHEMATIC_FILE

import hub_designs
from zurn_bridge import commands, design_views, png
from zurn_bridge.refusals import Refused


class Table(CommandsTest):
    def test_the_program_has_rows_for_no_other_commands(self):
        table = (surroundings.TOP / "core/channels/addin_commands.cpp").read_text()
        views = {f"show_{what}" for what in ("3d_package", "footprint", "library", "project", "symbol")}
        self.assertEqual(set(re.findall(r'\.name = "(\w+)"', table)) - views - set(commands.COMMANDS), set())


class Banner(CommandsTest):
    def test_the_banner_shows_the_last_state_and_goes(self):
        self.ask("activity_banner", action="show", title="Importing", percent=None, etaSec=5, tone="working")
        self.ask("activity_banner", action="update", title="Importing", percent=40, tone="working")
        palette = self.app.userInterface.palettes.itemById("zurn-bridge-banner")
        self.assertTrue(palette.isVisible)
        self.assertFalse(self.ask("activity_banner", action="hide", title="")["visible"])
        self.assertFalse(palette.isVisible)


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
        self.assertEqual(self.show("2d_board"), ("charger", "BoardProductType"))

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
                self.assertEqual("order numbers" in answer.get("_hint", ""), command.startswith("VALUE"))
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

    def test_a_script_that_changes_the_persons_3d_design_names_it(self):
        self.open("ours.brd", BOARD_FILE)
        self.session.new_design()
        his = self.id_in_front()
        root = "adsk.fusion.Design.cast(app.activeProduct).rootComponent"
        box = f"{root}.occurrences.addNewComponent(adsk.core.Matrix3D.create())"
        cases = [
            (f"result = {root}.name == 'x'", {}, None),
            (f"{root}.name = 'x'", {}, "document_not_named"),
            (box, {}, "document_not_named"),
            ("app.documents.add(0)\n" + box, {}, None),
            ("app.executeTextCommand('UI.SwitchToTab 1')", {}, None),
            (box, {"expectDocument": his}, None),
        ]
        for script, names, code in cases:
            with self.subTest(script, **names):
                answer = self.run_command("run_modeling_script", script=script, fromCaller=True, **names)
                self.assertEqual(answer.get("errorCode"), code, answer)

    def test_who_only_looks_need_not_say_at_which_drawing(self):
        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)
        for command, args in [
            ("electron_select", {"names": ["R1"]}),
            ("electron_zoom", {"fit": True}),
            ("electron_run", {"command": "SHOW R1"}),
        ]:
            self.ask("activate_document", name="charger", productType="EcadDesignProductType")
            self.ask(command, expectDocument="charger", **args)
        self.ask("activate_document", name="charger", productType="EcadDesignProductType")
        refusal = self.refused("electron_run", expectDocument="charger", command="MOVE R1 (1 1);")
        self.assertEqual(refusal["errorCode"], "ambiguous_document")

    def test_a_designs_other_documents_stand_for_its_drawings(self):
        self.open("amp.brd", BOARD_FILE)
        self.ask("show_3d_board")
        self.ask("electron_run", command="RATSNEST;", expectDocument=self.id_in_front())
        project = self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)["documentId"]
        refusal = self.refused("electron_run", command="MOVE 'R1' (1 1);", expectDocument=project)
        self.assertEqual([one["kind"] for one in refusal["candidates"]], ["schematic", "board"])

    def test_a_command_that_one_drawing_knows_goes_there_whichever_is_in_front(self):
        project = self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)["documentId"]
        drawings = {kind: self.ask(f"show_{kind}")["documentId"] for kind in ("schematic", "2d_board")}
        text = "LAYER 21; TEXT 'x' (1mm 1mm);"
        for front in (project, *drawings.values()):
            for line, kind in (("ratsnest;", "2d_board"), (text, "2d_board"), ("NET N1 (0 0) (0 1);", "schematic")):
                with self.subTest(line, front=front):
                    self.ask("activate_document", name=front)
                    answer = self.run_command("electron_run", command=line, expectDocument="charger", fromCaller=True)
                    self.assertEqual((answer["success"], answer.get("documentId")), (True, drawings[kind]), answer)
                    self.assertEqual(self.id_in_front(), front)
        self.ask("show_schematic")
        for names in ({}, {"expectDocument": drawings["schematic"]}):
            refusal = self.refused("electron_run", command=text, **names)
            self.assertIn(drawings["2d_board"], refusal["_hint"])

    def test_a_sheet_alone_takes_nothing_for_a_boards_layers(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        for names in ({}, {"expectDocument": "amp"}):
            self.refused("electron_run", command="LAYER 21; TEXT 'x' (1mm 1mm);", **names)
        self.assertIsNone(self.copy().content.find("sheets/sheet/plain/text"))

    def test_a_failed_command_leaves_the_users_questions_alone(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        with mock.patch.object(self.app, "executeTextCommand", wraps=self.app.executeTextCommand) as typed:
            self.refused("electron_run", command="NONSENSE", confirm="yes")
        typed.assert_called_with("Electron.run SET CONFIRM OFF;")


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

    def test_a_library_as_a_script_names_its_parts_first(self):
        self.open("parts.lbr", LIBRARY_FILE)
        exported = self.ask("export_lbr", outputPath=f"{self.home}/parts.scr")
        self.assertIn("'R.sym'", exported["preview"][:500])
        self.refused("export_lbr", outputPath=f"{self.home}/parts.lbr")
        self.open_by_hand("his.lbr", LIBRARY_FILE)
        refusal = self.refused("export_lbr", outputPath=f"{self.home}/his.scr", fromCaller=True)
        self.assertEqual(refusal["errorCode"], "document_not_named")
        self.assertTrue((self.home / "parts.lbr").read_text().startswith("<?xml"))
        self.open("amp.sch", SCHEMATIC_FILE)
        self.assertEqual(self.refused("export_lbr", outputPath=f"{self.home}/x.scr")["errorCode"], "no_library")

    def test_without_a_design_the_answer_says_what_is_open(self):
        self.open("parts.lbr", LIBRARY_FILE)
        answer = self.refused("show_schematic")
        self.assertIn("open or create an electronics design", answer["error"])
        self.assertEqual([row["name"] for row in answer["documentHygiene"]["documents"]], ["Untitled", "parts"])


class Boards(CommandsTest):
    def test_board_facts(self):
        self.open("amp.brd", BOARD_FILE)
        summary = self.ask("board_info")["summary"]
        self.assertEqual((summary["componentCount"], summary["copperLayers"]), (4, 4))
        placed = self.ask("export_cpl", outputPath=f"{self.home}/cpl.csv", parts=["R1", "R2"])
        self.assertEqual((placed["topCount"], placed["bottomCount"]), (1, 1))
        self.assertEqual(
            Path(placed["path"]).read_text(),
            "Designator,Mid X,Mid Y,Layer,Rotation\nR1,9.1500mm,5.0000mm,Top,0\nR2,19.9926mm,4.6500mm,Bottom,90.5\n",
        )
        rules = self.ask("set_design_rules", action="show")
        self.assertEqual((rules["description"], rules["rules"]["msWidth"]), ("My 'rules'", "0.15mm"))
        exported = self.ask("set_design_rules", action="export", outputPath=f"{self.home}/r.dru")
        self.assertIn("msWidth = 0.15mm\n", Path(exported["path"]).read_text())

    def test_pictures_of_board_layers(self):
        self.open("amp.brd", BOARD_FILE)
        wanted = {"outputPath": f"{self.home}/b.png", "preset": "top", "dpi": 150, "mirror": True}
        answer = self.run_command("export_board_image", **wanted)
        self.assertEqual((answer["success"], answer["dpi"]), (True, 150), answer)
        self.assertTrue(Path(answer["data"]["path"]).read_bytes().startswith(png.SIGNATURE))
        self.assertIn("board_outline", self.ask("export_board_image", listPresets=True)["presets"])
        for wrong in ({"preset": "nope"}, {"dpi": -5}):
            self.assertEqual(self.refused("export_board_image", outputPath="x.png", **wrong)["errorCode"], "bad_args")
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

    def test_a_3d_board_goes_out_as_its_board_is_now(self):
        self.open("amp.brd", BOARD_FILE)
        board = self.session.active
        self.ask("show_3d_board")
        view, case, step = self.session.active, self.session.new_design(), self.home / "amp.step"

        def export(width, in_front, is_renewed, command="SelectCommand"):
            self.ask("electron_run", command=f"LAYER 20; LINE 0 (0mm 0mm) ({width}mm 9mm)", expectDocument="amp")
            self.session.activate(in_front)
            self.session.active_command = command
            answer = self.run_command("export_step", documentName="amp", outputPath=str(step))
            self.assertEqual(("warnings" not in answer, self.session.active), (is_renewed, in_front), answer)
            self.assertEqual(f"({width}." in step.read_text(), is_renewed)

        for width, tab in [(41, board), (42, view), (43, case)]:
            export(width, tab, is_renewed=True)
        export(44, case, is_renewed=False, command="SketchCreate")
        with mock.patch.object(design_views, "switch_command", side_effect=Refused("view_not_shown", "")):
            export(45, view, is_renewed=False)
        self.session.close(board)
        for tab, warns in [(view, True), (case, False)]:
            self.session.activate(tab)
            self.assertEqual("warnings" in self.run_command("export_step", outputPath=str(step)), warns)

    def test_pictures_of_what_is_shown(self):
        for name, text in [(None, None), ("amp.sch", SCHEMATIC_FILE)]:
            if name:
                self.open(name, text)
            path = self.ask("take_screenshot", outputPath=f"{self.home}/shown.png")["path"]
            self.assertTrue(Path(path).read_bytes().startswith(png.SIGNATURE))
        self.open("amp.brd", BOARD_FILE)
        self.session.new_design()  # somebody else's, and in front
        self.ask("take_screenshot", expectDocument="amp", outputPath=f"{self.home}/shown.png")

    def test_a_3d_design_is_needed(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        for command in ["inspect_bodies", "export_step", "export_dxf"]:
            self.refused(command, outputPath=f"{self.home}/x")
        self.session.new_design()  # somebody else's, and in front
        for name in ["amp", "case"]:
            self.refused("export_step", documentName=name, outputPath=f"{self.home}/x")


if __name__ == "__main__":
    unittest.main()
