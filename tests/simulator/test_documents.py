"""Documents: opened from disk, kept in the cloud with versions, closed with or without a question."""

from support import LIBRARY_FILE, SCHEMATIC_FILE, FusionTest


class Documents(FusionTest):
    def names(self):
        return [document.name for document in self.app.documents]

    def test_an_opened_file_changes_document_workspace_and_title_together(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        self.assertEqual(self.app.activeProduct.productType, "SchematicProductType")
        self.assertEqual(self.app.executeTextCommand("DebugCommands.ActiveWorkspace"), "Schematic Editor")
        self.assertEqual(self.desk.title, "amp* - Autodesk Fusion")
        self.open("parts.lbr", LIBRARY_FILE)
        self.assertEqual(self.app.userInterface.activeWorkspace.name, "Electronics Library")
        self.app.executeTextCommand("UI.SwitchToTab 1")
        self.assertEqual((self.app.activeDocument.name, self.desk.title), ("amp", "amp* - Autodesk Fusion"))

    def test_a_copy_holds_the_whole_drawing(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        copied = self.copy()
        self.assertEqual([part.get("value") for part in copied.content.iter("part")], ["10k", "22k"])
        self.assertIn("&gt;NAME</text>", copied.text())

    def test_a_broken_file_leaves_an_error_and_an_empty_design(self):
        document = self.open("bad.lbr", "<eagle><drawing>")
        self.assertIn("bad.lbr has errors and cannot be opened.", self.desk.asked[0])
        self.assertEqual(document.products.item(0).productType, "DesignProductType")
        with self.assertRaisesRegex(RuntimeError, "File not found"):
            self.app.executeTextCommand("Document.newDesignFromLocal /no/such.lbr")

    def test_saving_makes_versions_that_open_again(self):
        document = self.open("amp.sch", SCHEMATIC_FILE)
        for refused in (lambda: document.dataFile, lambda: document.save("it has no place yet")):
            self.assertRaises(RuntimeError, refused)
        folder = self.app.data.activeProject.rootFolder.dataFolders.add("Audio")
        document.saveAs("Amplifier", folder, "first", "")
        document.save("second")
        file = document.dataFile
        self.assertEqual(
            (file.name, file.fileExtension, file.versionNumber, file.versions.item(1).description),
            ("Amplifier", "fsch", 2, "first"),
        )
        self.assertEqual(file.parentFolder, folder)
        self.assertEqual(self.desk.title, "Amplifier v2 - Autodesk Fusion")
        document.close(False)
        self.assertNotIn("Amplifier", self.names())
        self.assertFalse(document.isValid)
        self.assertRaises(RuntimeError, lambda: document.name)
        again = self.app.documents.open(self.app.data.findFileById(file.id))
        self.assertEqual((again.name, again.isModified), ("Amplifier v2", False))
        self.assertEqual(len(list(self.copy().content.iter("part"))), 2)

    def test_the_user_is_asked_about_changes(self):
        cases = [("Don't Save", False, 0), ("Save", False, 1), ("Cancel", True, 1)]
        for answer, stays_open, saved in cases:
            with self.subTest(answer):
                self.open("amp.sch", SCHEMATIC_FILE)
                self.desk.answers = [answer]
                self.session.close_as_user(self.session.active)
                self.assertEqual("amp" in self.names(), stays_open)
                self.assertEqual(self.app.data.activeFolder.dataFiles.count, saved)

    def test_faults_in_fusion_itself(self):
        """Each row: the fault, whether the caller is told of it, whether the document gets a version."""
        document = self.open("amp.sch", SCHEMATIC_FILE)
        document.saveAs("amp", self.app.data.activeFolder, "", "")
        for kind, fails, saved in [("error", True, 0), ("silent", False, 0), ("drop", True, 1), ("slow", False, 1)]:
            with self.subTest(kind):
                before = self.app.data.activeFolder.dataFiles.item(0).versionNumber
                self.desk.faults = {"save": {"kind": kind, "seconds": 0.001}}
                try:
                    document.save("")
                    failed = False
                except RuntimeError:
                    failed = True
                after = self.app.data.activeFolder.dataFiles.item(0).versionNumber
                self.assertEqual((failed, after - before), (fails, saved))
        self.desk.faults = {"DebugCommands.ActiveWorkspace": {"kind": "error", "answer": {"error": "Not now"}}}
        with self.assertRaisesRegex(RuntimeError, "Not now"):
            self.app.executeTextCommand("DebugCommands.ActiveWorkspace")

    def test_one_document_always_stays(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        for document in list(self.app.documents):
            document.close(False)
        self.assertEqual(self.names(), ["Untitled"])


if __name__ == "__main__":
    import unittest

    unittest.main()
