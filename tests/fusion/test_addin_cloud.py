"""The add-in's commands for files in the user's Autodesk hub."""

import unittest
from unittest import mock

from commands_support import BOARD_FILE, CommandsTest
from support import LIBRARY_FILE, SCHEMATIC_FILE

import hub_designs
from zurn_bridge import files_on_disk, kept_notes, open_documents
from zurn_bridge.commands import cloud_files
from zurn_bridge.open_documents import identity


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

    def test_saving_a_design_succeeds_only_if_its_changes_are_saved(self):
        """A colleague has saved a newer version of the board."""
        self.ask("open_by_urn", urn=hub_designs.put(self.home / "cloud", "charger").id)
        self.ask("show_2d_board")
        board = self.session.active
        board.cloud_file.add_version(BOARD_FILE.encode(), "a colleague's")
        self.session.mark_modified(board)
        refusal = self.refused("save_to_cloud", documentName="charger")
        self.assertEqual((refusal["errorCode"], refusal["documentId"]), ("newer_version", self.id_in_front()))

    def test_of_a_library_that_was_delivered_twice_neither_is_opened_untold(self):
        (self.home / "second").mkdir()
        self.open("parts.lbr", LIBRARY_FILE)
        self.ask("save_to_cloud", name="parts")
        self.ask("close_document")
        self.open("second/parts.lbr", LIBRARY_FILE)
        taken = self.refused("save_to_cloud", name="parts")
        self.assertEqual(taken["errorCode"], "name_taken")
        saved = self.run_command("save_to_cloud", name="parts", nextVersionOf=taken["nextVersionOf"])
        self.assertIn("another file of that name", saved["warnings"][0])
        self.ask("close_document")
        refusal = self.refused("open_cloud_file", fileName="parts")
        self.assertEqual(refusal["errorCode"], "ambiguous_cloud_file")
        self.assertEqual(len({row["fileId"] for row in refusal["candidates"]}), 2)

    def test_a_model_is_opened_though_its_step_file_lies_beside(self):
        for code in (None, "name_taken"):
            self.app.documents.add(0)
            saved = self.run_command("save_to_cloud", documentId=self.id_in_front(), name="lid")
            self.assertEqual(saved.get("errorCode"), code)
        self.app.data.activeProject.rootFolder._entity.save("lid", "step", b"")
        self.ask("open_cloud_file", fileName="lid")

    def test_the_way_to_the_newest_version_ends_in_a_whole_design(self):
        project = hub_designs.put(self.home / "cloud", "charger")
        self.ask("open_by_urn", urn=project.id)
        self.ask("show_2d_board")
        board = self.app.activeDocument.dataFile.id
        self.open("charger.brd", BOARD_FILE)
        corrected = self.id_in_front()
        before = self.names()
        self.ask("save_to_cloud", documentId=corrected, folderPath="Boards", nextVersionOf=board)
        self.assertEqual(self.names(), [*before[:-2], "charger v2"])
        self.assertEqual(self.ask("show_schematic", documentName=corrected)["activeDocument"], "charger")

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
            ({"name": "amp.fsch"}, "Audio/Boards", 4),
            ({"name": "amp.sch", "folderPath": "audio/boards"}, "Audio/Boards", 5),
            ({"folderPath": "Audio/New"}, "Audio/New", 1),
            ({"name": "Amp v1"}, "Audio/New", 1),  # no version of this one, whatever Fusion's tab shows
            ({"name": "Amp 2", "projectName": project}, "Audio/New", 1),
            ({"name": "Amp 3", "projectName": project, "folderPath": ""}, "", 1),  # as answers tell the top
        ]
        for args, folder, version in cases:
            with self.subTest(args):
                saved = self.ask("save_to_cloud", **args)
                files = {file["id"]: file["folder"] for file in self.ask("walk_cloud_tree")["files"]}
                self.assertEqual((files[saved["fileId"]], saved["versionNumber"]), (folder, version))

    def test_a_file_has_no_id_until_it_is_uploaded(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        for upload_seconds, is_there in ((100, False), (1, True)):
            self.session.save_seconds = upload_seconds
            with self.subTest(upload_seconds), mock.patch.object(cloud_files, "UPLOAD_SECONDS", 3):
                saved = self.ask("save_to_cloud", name=f"amp {upload_seconds}")
                in_cloud = [file["id"] for file in self.ask("walk_cloud_tree")["files"]]
                self.assertEqual(saved["fileId"] in in_cloud, is_there)
                self.assertEqual(saved.get("uploading", False), not is_there)

    def test_a_design_stays_in_its_project_whichever_is_active(self):
        """Another hub has a project of the same name, and the active project another folder of that name."""
        data = self.app.data
        active = data.activeProject.name
        own, other = (data.dataProjects.add(name) for name in ("Lab", "lab"))
        self.open("amp.sch", SCHEMATIC_FILE)
        self.ask("save_to_cloud", name="amp", projectName=own.id, folderPath="Boards/2026")
        cases = [
            ({"name": "amp 2"}, (own.name, "Boards/2026")),
            ({"name": "amp 3", "projectName": "LAB"}, (own.name, "Boards/2026")),
            ({"name": "amp 3", "projectName": "LAB"}, (own.name, "Boards/2026")),  # its next version
            ({"name": "amp 4", "folderPath": "Boards/2027"}, (own.name, "Boards/2027")),
            ({"name": "amp 4", "projectName": active}, (active, "")),
        ]
        for args, place in cases:
            with self.subTest(args):
                saved = self.ask("save_to_cloud", **args)
                self.assertEqual((saved["project"], saved["folder"]), place)
        self.assertEqual(list(other.rootFolder.dataFiles), [])

    def test_nothing_new_is_made_from_a_word_for_a_folder_that_exists(self):
        for name in ("Audio", "Video"):
            self.app.data.dataProjects.add(name)
        self.ask("create_cloud_folder", projectName="Audio", folderName="Boards/2026")
        self.ask("create_cloud_folder", folderName="Old/Audio")
        active = self.app.data.activeProject.name
        cases = [
            ({"folderPath": "Audio/Boards"}, ("Audio", "Boards")),
            ({"folderPath": "audio/boards/2026"}, ("Audio", "Boards/2026")),
            ({"folderPath": f"{active}/New"}, (active, "New")),
            ({"folderPath": "Old/Audio"}, (active, "Old/Audio")),
            ({"folderPath": active}, (active, "")),
            ({"folderPath": "Video"}, "ambiguous_cloud_folder"),
            ({"folderPath": "Video", "projectName": active}, (active, "Video")),
            ({"folderPath": "Video"}, (active, "Video")),  # now that it is there
            ({"folderPath": "Audio/Later"}, "ambiguous_cloud_folder"),
            ({"folderPath": "Video/2027"}, (active, "Video/2027")),  # below that one
            ({"folderPath": "urn:adsk.wipprod:fs.folder:co.Ab"}, "bad_args"),
            ({"folderPath": self.app.data.activeProject.id}, "bad_args"),
            ({"folderPath": identity(self.open("amp.sch", SCHEMATIC_FILE))}, "bad_args"),
            ({"folderPath": {"id": "7", "project": "Audio", "folder": "Boards"}}, ("Audio", "Boards")),
            ({"projectName": {"id": self.app.data.activeProject.id, "name": "?"}}, (active, "")),
            ({"folderPath": {"colour": "red"}}, "bad_args"),
            ({"projectName": ["Audio"]}, "bad_args"),
            ({"nextVersionOf": {"name": "amp"}}, "bad_args"),
        ]
        for args, place in cases:
            self.open("amp.sch", SCHEMATIC_FILE)
            with self.subTest(args):
                answer = self.run_command("save_to_cloud", name=f"amp {cases.index((args, place))}", **args)
                told = answer.get("data", {})
                self.assertEqual(answer.get("errorCode") or (told["project"], told["folder"]), place, answer)

    def test_a_corrected_design_is_saved_over_the_earlier_one_in_one_more_call(self):
        saved = []
        for folder in ("first", "second"):
            (self.home / folder).mkdir()
            self.open(f"{folder}/amp.sch", SCHEMATIC_FILE)
            saved.append(self.id_in_front())
        self.ask("save_to_cloud", documentId=saved[0], folderPath="Audio")
        refusal = self.refused("save_to_cloud", documentId=saved[1], folderPath="Audio")
        self.assertEqual(refusal["errorCode"], "name_taken")
        earlier = {"documentId": saved[1], "nextVersionOf": refusal["candidates"][0]}
        self.assertEqual(self.refused("save_to_cloud", **earlier, folderPath="Video")["errorCode"], "bad_args")
        answer = self.ask("save_to_cloud", **earlier)
        self.assertEqual((answer["folder"], answer["versionNumber"]), ("Audio", 2))

    def test_a_variant_leaves_its_design_to_the_user_who_draws_in_it(self):
        self.open_by_hand("amp.brd", BOARD_FILE)
        first = self.ask("save_to_cloud", folderPath="Boards")["fileId"]
        refusal = self.refused("save_to_cloud", documentName="amp", name="amp mini", userAtWork=True)
        self.assertEqual(refusal["errorCode"], "user_at_work")
        self.assertEqual(self.ask("save_to_cloud", documentName="amp", userAtWork=True)["fileId"], first)
        self.ask("show_3d_board")
        self.ask("save_to_cloud", documentId=refusal["documentId"], name="amp mini", userAtWork=True)
        self.assertNotIn("amp", [row["name"] for row in self.ask("get_app_state")["documents"]])
        self.ask("close_document", name="amp mini")

    def test_a_library_that_bears_a_persons_boards_name_is_asked_about(self):
        self.open_by_hand("amp.brd", BOARD_FILE)
        self.ask("save_to_cloud", documentName="amp", folderPath="Boards")
        self.open("amp.lbr", LIBRARY_FILE)
        self.ask("activate_document", name=self.id_in_front())
        refusal = self.refused("save_to_cloud", documentName="amp", folderPath="Libraries")
        self.assertEqual([one["kind"] for one in refusal["candidates"]], ["board", "library"])
        self.ask("save_to_cloud", documentId=refusal["candidates"][1]["documentId"], folderPath="Libraries")

    def write_board(self):
        (self.home / "amp.brd").write_text(BOARD_FILE)
        return self.home / "amp.brd"

    def test_a_closed_half_is_opened_again_with_its_design(self):
        hub_designs.put(self.home / "cloud", "amp")
        for args in ({}, {"folderPath": "Boards"}):
            with self.subTest(args):
                self.ask("open_design", fileName="amp", **args)
                self.ask("close_document", name=self.ask("show_2d_board", documentName="amp")["documentId"])
                self.ask("open_design", fileName="amp", **args)
                self.assertTrue(self.ask("board_info", documentName="amp"))

    def test_a_name_means_the_clouds_design_before_an_open_enclosure(self):
        hub_designs.put(self.home / "cloud", "amp")
        self.app.documents.add(0)
        self.app.activeDocument.saveAs("amp", self.app.data.activeProject.rootFolder.dataFolders.add("Cases"), "", "")
        self.assertNotEqual(self.ask("open_design", name="amp")["productType"], "DesignProductType")

    def test_a_corrected_file_finds_its_design_in_the_cloud(self):
        file = self.home / "amp.brd"
        file.write_text(BOARD_FILE)

        def saved_before():
            self.ask("open_board", filePath=str(file))
            self.ask("save_to_cloud", folderPath="Boards")

        def exported():
            self.ask("open_cloud_file", fileName="amp")
            self.ask("export_eagle_source", documentName="amp", outputPath=str(file))

        def exported_yesterday():
            exported()
            kept_notes.write()
            files_on_disk._known.in_cloud.clear()
            kept_notes.read()

        for number, came_from in enumerate((saved_before, exported, exported_yesterday)):
            with self.subTest(came_from.__name__):
                came_from()
                file.write_text(BOARD_FILE.replace("22k", f"{number}k"))
                self.ask("open_board", filePath=str(file))
                taken = self.refused("save_to_cloud")
                self.assertEqual(taken["candidates"][0]["folder"], "Boards")
                self.assertNotIn("lacks", taken["error"])
                saved = self.ask("save_to_cloud", nextVersionOf=taken["nextVersionOf"])
                self.assertEqual((saved["folder"], saved["versionNumber"]), ("Boards", number + 2))
                self.ask("close_document", name="amp")
                files_on_disk._known.in_cloud.clear()

    def test_a_variant_stays_when_the_first_designs_text_is_corrected(self):
        path = self.home / "fix" / "amp.brd"
        path.parent.mkdir()
        for number, elsewhere in enumerate(({"name": "amp mini"}, {"folderPath": "Variants"})):
            with self.subTest(elsewhere):
                folder = f"Boards {number}"
                design = hub_designs.put(self.home / "cloud", "amp", folder=folder, board=self.write_board())
                self.ask("open_by_urn", urn=design.id)
                self.ask("show_2d_board")
                variant = self.id_in_front()
                self.ask("export_eagle_source", documentName=variant, outputPath=str(path))
                self.ask("save_to_cloud", documentId=variant, **elsewhere)
                path.write_text(path.read_text().replace("22k", "47k"))
                self.ask("open_board", filePath=str(path))
                self.assertIsNotNone(open_documents.identified(self.app, variant))
                taken = self.refused("save_to_cloud", documentId=self.id_in_front())
                self.assertEqual(taken["candidates"][0]["folder"], folder)
                self.ask("close_all_documents", force=True)
                for tab in open_documents.open_tabs(self.app):
                    tab.close(False)

    def test_a_designs_name_means_its_drawing_in_front_and_its_newest_version(self):
        design = hub_designs.put(self.home / "cloud", "amp", board=self.write_board())
        self.ask("open_by_urn", urn=design.id)
        for show in ("show_schematic", "show_2d_board"):
            shown = self.ask(show)["documentId"]
            self.ask("electron_run", command="TEXT 'x' (10 10);", expectDocument="amp", fromCaller=True)
            self.assertTrue(open_documents.identified(self.app, shown).isModified)
        self.ask("save_to_cloud", documentId=shown)
        self.ask("close_document", name="amp", save=True)
        for version, is_told in ((1, True), (2, False)):
            answer = self.run_command("open_design", name="amp", versionNumber=version)
            self.assertEqual("You named version" in str(answer.get("warnings")), is_told, answer)

    def test_a_copy_of_unsaved_work_is_from_its_design(self):
        design = hub_designs.put(self.home / "cloud", "amp", board=self.write_board())
        self.ask("open_by_urn", urn=design.id)
        self.ask("show_2d_board")
        self.ask("electron_run", command="MOVE 'R1' (3 3);")
        self.ask("copy_work")
        self.ask("close_all_documents", save=True)
        copy = next((self.home / ".zurn" / "recovery" / "fusion").glob("*/amp.fbrd"))
        self.ask("open_design", filePath=str(copy))
        self.assertIn("nextVersionOf", self.refused("save_to_cloud"))

    def test_a_corrected_file_covers_no_newer_version_untold(self):
        file = self.home / "amp.brd"
        file.write_text(BOARD_FILE)
        self.ask("open_board", filePath=str(file))
        self.ask("save_to_cloud")
        self.session.active.cloud_file.add_version(BOARD_FILE.encode(), "a colleague's")
        self.ask("close_document")
        file.write_text(BOARD_FILE.replace("22k", "47k"))
        self.ask("open_board", filePath=str(file))
        taken = self.refused("save_to_cloud")
        self.assertIn("version 2 has changes that this one lacks", taken["error"])

    def test_who_saves_the_next_version_learns_that_the_one_before_is_still_open(self):
        """A person may save that when he closes it: then it is the newest."""
        board = hub_designs.put(self.home / "cloud", "amp", board=self.write_board())
        self.app.documents.open(self.app.data.findFileById(board.id), True)
        his = self.ask("show_2d_board")["documentId"]
        self.open("amp.brd", BOARD_FILE)
        saved = self.run_command("save_to_cloud", nextVersionOf=open_documents.identified(self.app, his).dataFile.id)
        self.assertIn(f"board {his}", str(saved["warnings"]))

    def test_a_design_under_another_name_has_what_was_open(self):
        design = hub_designs.put(self.home / "cloud", "amp", folder="Boards", board=self.write_board())
        self.ask("open_by_urn", urn=design.id)
        self.ask("close_document", documentId=self.ask("show_2d_board")["documentId"])
        for name, is_told in (("copy", True), ("second copy", False)):
            answer = self.run_command("save_to_cloud", documentName="amp" if is_told else "copy", name=name)
            self.assertEqual("Boards/amp.fbrd was not open" in str(answer.get("warnings")), is_told, answer)

    def test_files_in_the_cloud_that_share_a_name_are_asked_for(self):
        """Nothing is opened, and no design becomes another one's next version."""
        for folder in ("Audio", "Video"):
            self.open("PCB.brd", BOARD_FILE)
            self.ask("save_to_cloud", folderPath=folder)
            self.ask("close_document")
        refusal = self.refused("open_cloud_file", fileName="pcb")
        self.assertEqual(refusal["errorCode"], "ambiguous_cloud_file")
        audio, video = refusal["candidates"]
        self.assertEqual((audio["folder"], video["folder"]), ("Audio", "Video"))
        self.ask("open_cloud_file", fileId=video["fileId"])
        self.ask("close_document")

        self.open("PCB.sch", SCHEMATIC_FILE)
        refusal = self.refused("save_to_cloud", folderPath="Audio")
        self.assertEqual((refusal["errorCode"], refusal["candidates"]), ("name_taken", [audio]))
        self.assertFalse(self.app.activeDocument.isSaved)
        self.open("PCB.brd", BOARD_FILE)
        saved = self.ask("save_to_cloud", folderPath="Audio", nextVersionOf=refusal["nextVersionOf"])
        self.assertEqual((saved["fileId"], saved["versionNumber"]), (audio["fileId"], 2))

    def test_a_file_keeps_its_blanks(self):
        """Fusion opens a copy without them."""
        (self.home / "Line_Driver.brd").write_text(BOARD_FILE)
        self.ask("open_board", filePath=str(self.home / "Line_Driver.brd"), calledAs="Line Driver")
        self.assertEqual(self.ask("save_to_cloud")["fileName"], "Line Driver.fbrd")
        self.ask("close_document")
        for name in ("Line Driver", "Line_Driver"):
            self.ask("open_design", fileName=name)
            self.ask("close_document")

    def test_a_name_opens_what_is_called_exactly_so(self):
        places = [("Old", "amp"), ("Old", "psu"), ("", "psu"), *(("Boards", name) for name in ("amp", "Amp", "amp v2"))]
        ids = {place: hub_designs.put(self.home / "cloud", place[1], folder=place[0]).id for place in places}
        cases = [
            (("Old", "amp"), {"name": "amp"}, ("Old", "amp")),
            (("Old", "amp"), {"name": "amp", "folderPath": "Boards"}, ("Boards", "amp")),
            (("Old", "amp"), {"name": "amp v2"}, ("Boards", "amp v2")),
            (("Old", "amp"), {"name": "Amp"}, ("Boards", "Amp")),
            (("Old", "amp"), {"name": "AMP"}, ("Old", "amp")),
            (("Old", "amp"), {"name": "psu", "folderPath": ""}, ("", "psu")),
        ]
        for is_open, args, opened in cases:
            with self.subTest(args):
                self.ask("open_by_urn", urn=ids[is_open])
                self.ask("open_design", **args)
                file = self.app.activeDocument.dataFile
                self.assertEqual((file.parentFolder.id, file.name), self.place_of(ids[opened]))
                self.ask("close_all_documents")
        self.caller = "another"  # who has opened none of them
        self.assertEqual(self.refused("open_design", name="amp")["errorCode"], "ambiguous_cloud_file")
        self.assertEqual(self.refused("open_design", name="amp v3")["errorCode"], "file_not_found")

    def place_of(self, urn):
        file = self.app.data.findFileById(urn)
        return file.parentFolder.id, file.name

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
        places = [("amp", "Audio"), ("copy", "Audio")]
        self.assertEqual(files, {(name, kind, folder) for name, folder in places for kind in ("fsch", "fbrd")})

    def test_a_board_that_is_made_for_a_saved_schematic_belongs_to_it(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        self.ask("save_to_cloud", folderPath="Audio")
        self.ask("show_2d_board", make=True)
        self.assertEqual(self.ask("board_info", documentName="amp")["summary"]["componentCount"], 2)
        self.assertEqual(self.ask("save_to_cloud")["folder"], "Audio")

    def test_a_version_keeps_the_region_of_its_hub(self):
        with mock.patch.object(type(self.app.data), "findFileById", return_value=None) as find:
            missing = self.refused("open_by_urn", urn="urn:adsk.wipemea:fs.file:vf.Ab?version=4")
        find.assert_called_once_with("urn:adsk.wipemea:dm.lineage:Ab")
        self.assertEqual(missing["errorCode"], "file_not_found")

    def test_folders_and_searches(self):
        self.app.data.activeProject.rootFolder.dataFolders.add("Boards ")
        for path, new in (("A/B", "A"), ("a/b ", None), ("A/C", "A/C"), ("boards", None), ("Baords/2026", "Baords")):
            answer = self.ask("create_cloud_folder", folderName=path)
            self.assertEqual((answer["existed"], answer.get("newFolder")), (not new, new))
        self.open("amp.sch", SCHEMATIC_FILE)
        self.assertNotIn("newFolder", self.ask("save_to_cloud", folderPath="A/B"))
        self.assertEqual(self.ask("save_to_cloud", name="copy", folderPath="Amps")["newFolder"], "Amps")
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
                files[name] = self.ask("save_to_cloud", documentId=self.id_in_front(), **version)["fileId"]
            if name != "open":
                self.ask("close_document", name=name)
        candidates = self.ask("cleanup_cloud_files")["candidates"]
        self.assertEqual({file["name"] for file in candidates}, {"ours", "open"})
        others = [id for id in files.values() if id not in [file["id"] for file in candidates]]
        cleaned = self.ask("cleanup_cloud_files", files=[*candidates, *others])
        self.assertEqual([file["name"] for file in cleaned["deleted"]], ["ours"])
        self.assertEqual(len(cleaned["kept"]), 3)


class OlderVersion(CommandsTest):
    """A person has a board open as version 1 while its file has version 2."""

    def setUp(self):
        super().setUp()
        self.open_by_hand("amp.brd", BOARD_FILE)
        saved = self.run_command("save_to_cloud", name="amp")
        self.urn, self.older = saved["data"]["fileId"], saved["documentId"]
        (self.home / "corrected").mkdir()
        self.open("corrected/amp.brd", BOARD_FILE)
        corrected = self.id_in_front()
        self.ask("save_to_cloud", documentId=corrected, name="amp", nextVersionOf=self.urn)
        self.ask("close_document", documentId=corrected)

    def change(self):
        self.app.executeTextCommand("Electron.run MOVE 'R1' (3 3);")

    def test_it_is_not_taken_for_the_newest(self):
        cases = [
            ("open_by_urn", {"urn": self.urn}),
            ("open_cloud_file", {"fileName": "amp"}),
            ("open_design", {"name": "amp"}),
            ("open_design", {"name": self.older}),
        ]
        for command, args in cases:
            with self.subTest(command):
                refusal = self.refused(command, **args)
                self.assertEqual((refusal["errorCode"], refusal["documentId"]), ("older_version_open", self.older))

    def test_a_verb_is_warned_once(self):
        self.assertIn("version 2 is newer", self.run_command("board_info", turn={"id": "order"})["versionWarning"])
        self.assertNotIn("versionWarning", self.run_command("board_info", turn={"id": "order"}))

    def test_closing_covers_no_newer_version(self):
        self.change()
        self.assertEqual(self.refused("close_document", documentId=self.older, save=True)["errorCode"], "newer_version")
        self.assertEqual(self.refused("close_all_documents", save=True)["data"]["saved"], [])

    def test_saving_tells_what_it_covers_and_makes_it_the_newest(self):
        self.change()
        self.caller = "who hasn't worked on the newest"
        for names in ({}, {"documentName": "amp"}, {"documentId": self.older}):
            refusal = self.refused("save_to_cloud", **names)
            self.assertEqual((refusal["errorCode"], refusal["documentId"]), ("newer_version", self.older))
        asked = {key: refusal[key] for key in ("documentId", "nextVersionOf")}
        self.assertIn("version 2", str(self.run_command("save_to_cloud", **asked)["warnings"]))
        self.assertNotIn("warnings", self.run_command("save_to_cloud", documentId=self.older))
        self.assertEqual(self.ask("open_by_urn", urn=self.urn)["activeDocument"], "amp")


if __name__ == "__main__":
    unittest.main()
