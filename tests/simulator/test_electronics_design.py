"""Schematic and board of one design: Fusion switches between them and keeps the board in step."""

from xml.etree.ElementTree import SubElement

from support import SCHEMATIC_FILE, FusionTest
from documents import OpenDocument


class ElectronicsDesign(FusionTest):
    def setUp(self):
        super().setUp()
        self.open("amp.sch", SCHEMATIC_FILE)

    def switch(self, command):
        self.app.executeTextCommand(f"Commands.Start {command}")
        self.session.main_thread.run_pending()

    def on_schematic(self, line):
        """Types it into the schematic; the board stays in front."""
        self.app.executeTextCommand("UI.SwitchToTab 1")
        self.app.executeTextCommand("Electron.run " + line)
        self.app.executeTextCommand("UI.SwitchToTab 2")

    def board(self):
        """The parts, and the pads of each signal."""
        board = self.copy().content
        signals = {
            signal.get("name"): sorted(f"{ref.get('element')}.{ref.get('pad')}" for ref in signal.iter("contactref"))
            for signal in board.iterfind("signals/signal")
        }
        return {element.get("name") for element in board.iterfind("elements/element")}, signals

    def test_the_board_is_made_and_follows_the_schematic(self):
        self.switch("SwitchPcbDocCmd")
        self.assertEqual(self.app.activeProduct.productType, "BoardProductType")
        self.assertEqual(self.board(), ({"R1", "R2"}, {"MID": ["R1.2", "R2.1"], "N$1": ["R2.2"]}))
        steps = [
            ("ADD 'R-0603@parts' R3 (1 1)", {"R1", "R2", "R3"}, {"MID": ["R1.2", "R2.1"], "N$1": ["R2.2"]}),
            ("ADD 'GND@parts' (2 2)", {"R1", "R2", "R3"}, {"MID": ["R1.2", "R2.1"], "N$1": ["R2.2"]}),
            ("NAME R2 R9", {"R1", "R9", "R3"}, {"MID": ["R1.2", "R9.1"], "N$1": ["R9.2"]}),
            ("NAME MID SIG", {"R1", "R9", "R3"}, {"SIG": ["R1.2", "R9.1"], "N$1": ["R9.2"]}),
            ("DELETE R9", {"R1", "R3"}, {"SIG": ["R1.2"]}),
            ("UNDO", {"R1", "R9", "R3"}, {"SIG": ["R1.2", "R9.1"], "N$1": ["R9.2"]}),
        ]
        for line, parts, signals in steps:
            with self.subTest(line):
                self.on_schematic(line)
                self.assertEqual(self.board(), (parts, signals))

    def test_the_board_takes_over_a_part_of_a_cloud_library(self):
        """Its pads are found only by the library's name and urn together."""
        in_cloud = SCHEMATIC_FILE.replace('<library name="parts"', '<library name="parts" urn="urn:lib"')
        in_cloud = in_cloud.replace('library="parts"', 'library="parts" library_urn="urn:lib"')
        number = '<technology name=""><attribute name="MPN" value="RC1"/></technology>'
        self.open("cloud.sch", in_cloud.replace('<technology name=""/>', number, 1))
        self.switch("SwitchPcbDocCmd")
        steps = [
            ("ADD 'R-0603@parts' R3 (1 1); VALUE R3 1k", "1k", {"MPN": "RC1"}),
            ("ATTRIBUTE R3 MPN 'RC2'; ATTRIBUTE R3 LCSC C1", "1k", {"MPN": "RC2", "LCSC": "C1"}),
            ("ATTRIBUTE R3 MPN DELETE; ATTRIBUTE R3 LCSC DELETE", "1k", {"MPN": "RC1"}),
        ]
        for line, value, attributes in steps:
            with self.subTest(line):
                self.app.executeTextCommand("UI.SwitchToTab 2")
                self.app.executeTextCommand("Electron.run " + line)
                self.app.executeTextCommand("UI.SwitchToTab 3")
                part = self.copy().content.find("elements/element[@name='R3']")
                self.assertEqual((part.get("library_urn"), part.get("value")), ("urn:lib", value))
                self.assertEqual({one.get("name"): one.get("value") for one in part}, attributes)
        self.assertEqual([one.get("urn") for one in self.copy().content.iterfind("libraries/library")], ["urn:lib"])

    def test_net_classes_are_shared(self):
        self.switch("SwitchPcbDocCmd")
        self.on_schematic("CLASS 2 'Power' 0.5mm 0.2mm 0.3mm; CHANGE CLASS 2 (30mm 50.8mm)")
        self.assertEqual(self.copy().content.find("classes/class[@name='Power']").get("width"), "0.5")
        self.assertEqual(self.copy().content.find("signals/signal[@name='MID']").get("class"), "2")

    def test_a_signal_without_pads_outlives_a_change_of_class(self):
        self.switch("SwitchPcbDocCmd")
        SubElement(self.session.active.drawing.content.find("signals"), "signal", name="SPARE")
        self.app.executeTextCommand("Electron.run CLASS 2 'Power' 0.5mm 0.2mm 0.3mm")
        self.assertIn("SPARE", self.board()[1])

    def test_the_3d_board_has_a_body_for_each_part_with_a_3d_package(self):
        self.switch("SwitchPcbDocCmd")
        drawing = self.session.active.drawing
        drawing.content.find("elements/element[@name='R2']").set("package3d_urn", "urn:adsk.eagle:package:1")
        drawing.content.find("elements/element[@name='R2']").attrib.update(x="10", y="20", rot="MR90")
        self.switch("Switch3DPcbDocCmd")
        root = self.app.activeProduct.rootComponent
        board, packages = root.occurrences
        self.assertAlmostEqual(board.boundingBox.maxPoint.x, 10)
        parts = {part.name.split(":")[-1]: part.boundingBox for part in packages.childOccurrences}
        self.assertIsNone(parts["R1"])
        self.assertAlmostEqual(parts["R2"].maxPoint.z, 0)
        self.assertAlmostEqual(parts["R2"].maxPoint.y - parts["R2"].minPoint.y, 0.27)
        self.assertGreater(2.2, parts["R2"].maxPoint.y)

    def test_a_saved_design_has_one_3d_board(self):
        self.switch("SwitchPcbDocCmd")
        for document in self.session.documents[1:]:
            self.session.save_as(document, "amp", self.session.active_project)
        for command in ("Switch3DPcbDocCmd", "SwitchPcbDocCmd", "Switch3DPcbDocCmd", "Switch3DPcbDocCmd"):
            self.switch(command)
        self.assertEqual(self.app.activeProduct.productType, "DesignProductType")
        self.assertEqual([document.name for document in self.app.documents], ["Untitled", "amp v1", "amp v1", "amp"])

    def test_each_board_is_shown_in_3d_by_itself_and_an_enclosure_of_its_name_is_none(self):
        self.switch("SwitchPcbDocCmd")
        (self.home / "amp.brd").write_text(self.copy().text())
        older = self.session.active
        newer, enclosure = self.session.open_file(self.home / "amp.brd"), self.session.new_design()
        for document in (older, newer, enclosure):
            self.session.save_as(document, "amp", self.session.active_project)
        for board in (newer, older, newer):
            self.session.activate(board)
            self.switch("Switch3DPcbDocCmd")
            self.assertIs(self.session.active.board, board)
            self.assertIsNot(self.session.active, enclosure)
        self.assertEqual(len([one for one in self.session.documents if one.board]), 2)

    def test_a_second_version_of_a_sheet_leaves_the_board_to_the_first(self):
        self.switch("SwitchPcbDocCmd")
        first, board = self.session.documents[1:]
        second = self.session.open_file(self.home / "amp.sch")
        for document in (first, board, second):
            self.session.save_as(document, "amp", self.session.active_project)
        for schematic, parts in ((second, {"R1", "R2"}), (first, {"R1", "R9"})):
            self.session.activate(schematic)
            self.app.executeTextCommand("Electron.run NAME R2 R9")
            self.session.activate(board)
            self.assertEqual(self.board()[0], parts)

    def test_where_nobody_has_seen_it_a_design_is_saved_closed_and_linked_as_a_test_chooses(self):
        self.switch("SwitchPcbDocCmd")
        schematic, board = self.session.documents[1:]
        project = OpenDocument("amp", "EcadDesignProductType")
        project.opened_from = schematic.opened_from
        self.session.add(project, beside=self.session.documents[0])
        self.session.guesses.designs_stay_together = True
        self.session.save_as(schematic, "amp", self.session.active_project)
        self.assertEqual([one.version for one in (project, schematic, board)], [1, 1, 1])

        self.session.activate(board)
        (self.home / "amp.brd").write_text(self.copy().text())
        corrected = self.session.open_file(self.home / "amp.brd")
        self.session.guesses.saves_over_names = False
        self.session.save_as(corrected, "amp", self.session.active_project)
        self.assertNotEqual(corrected.cloud_file, board.cloud_file)
        self.assertEqual(self.app.activeProduct.linkedSchematic.parentDocument.name, "amp v1")
        self.session.guesses.links_are_told = False
        self.assertIsNone(self.app.activeProduct.linkedSchematic)

        self.session.close(project)
        self.assertEqual(self.session.documents[1:], [corrected])

    def test_the_import_asks_for_both_files(self):
        self.switch("SwitchPcbDocCmd")
        (self.home / "amp.brd").write_text(self.copy().text())
        self.switch("ImportSCHAndBRDCmd")
        as_on_windows = f"{self.home}/amp.sch".replace("/", "\\")
        for path, open_dialogs in [(f"{self.home}/no.sch", 1), (as_on_windows, 1), (f"{self.home}/amp.brd", 0)]:
            [dialog] = self.desk.dialogs
            dialog("set", {"name": "File name:", "value": path})
            dialog("click", "Open")
            self.session.main_thread.run_pending()
            self.assertEqual(len(self.desk.dialogs), open_dialogs)
        self.assertEqual(self.app.activeProduct.productType, "BoardProductType")
        self.switch("SwitchSchDocCmd")
        self.assertEqual((self.app.activeDocument.name, self.app.documents.count), ("Untitled(1)", 6))

    def test_switching_finds_the_view_that_is_there(self):
        self.switch("SwitchPcbDocCmd")
        self.switch("SwitchSchDocCmd")
        self.assertEqual(self.app.executeTextCommand("DebugCommands.ActiveWorkspace"), "Schematic Editor")
        self.assertEqual([document.name for document in self.app.documents], ["Untitled", "amp", "amp"])
        with self.assertRaises(RuntimeError):
            self.switch("NoSuchCmd")


if __name__ == "__main__":
    import unittest

    unittest.main()
