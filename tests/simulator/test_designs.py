"""3D designs: models come in, stand where they are put, and go out again."""

import math
import re
import struct
import time
import zlib
from pathlib import Path
from unittest import mock

from support import LIBRARY_FILE, FusionTest, adsk

import adsk.fusion
import matrices
import solids
import step_files


class Designs(FusionTest):
    def setUp(self):
        super().setUp()
        chip = solids.Component("chip")
        chip.bodies.append(solids.Body("Body", (0, 0, 0), (0.4, 0.2, 0.1)))
        self.model = self.home / "chip.step"
        step_files.write(self.model, chip)

    @property
    def design(self):
        return adsk.fusion.Design.cast(self.app.activeProduct)

    def import_model(self):
        manager = self.app.importManager
        manager.importToTarget(manager.createSTEPImportOptions(str(self.model)), self.design.rootComponent)
        return self.design.rootComponent.occurrences.item(0)

    def box(self, thing):
        box = thing.boundingBox
        return [round(value, 6) for point in (box.minPoint, box.maxPoint) for value in point.asArray()]

    def test_a_model_is_turned_and_moved(self):
        chip = self.import_model()
        self.assertEqual(self.box(chip), [0, 0, 0, 0.4, 0.2, 0.1])
        turn = adsk.core.Matrix3D.create()
        turn.setToRotation(math.pi / 2, adsk.core.Vector3D.create(0, 0, 1), adsk.core.Point3D.create(0, 0, 0))
        matrix = chip.transform2
        matrix.transformBy(turn)
        matrix.translation = adsk.core.Vector3D.create(1, 0, 0)
        chip.transform2 = matrix
        self.assertEqual(self.box(chip), [0.8, 0, 0, 1, 0.4, 0.1])
        self.assertEqual(self.box(chip.bRepBodies.item(0)), [0.8, 0, 0, 1, 0.4, 0.1])
        along, across = adsk.core.Vector3D.create(0, 1, 0), adsk.core.Vector3D.create(-1, 0, 0)
        measured = self.app.measureManager.getOrientedBoundingBox(chip.bRepBodies.item(0), along, across)
        self.assertAlmostEqual(measured.length, 0.4)

    def test_a_body_from_a_file_has_the_faces_that_it_has_there(self):
        chip = solids.Component("chip")
        chip.bodies.append(solids.Body("Body", (0, 0, 0), (0.4, 0.2, 0.1), [((0.1, 0.1, 0.1), (0, 0, 1), 0.02)]))
        step_files.write(self.model, chip)
        faces = [self.box(face) for face in self.import_model().bRepBodies.item(0).faces]
        self.assertEqual(len(faces), 7)
        self.assertIn([0.08, 0.08, 0.1, 0.12, 0.12, 0.1], faces)

    def test_a_design_survives_the_cloud(self):
        self.import_model()
        document = self.app.activeDocument
        document.saveAs("chip", self.app.data.activeFolder, "", "")
        file = document.dataFile
        document.close(False)
        self.app.documents.open(file)
        self.assertEqual(self.box(self.design.rootComponent), [0, 0, 0, 0.4, 0.2, 0.1])

    def test_a_design_is_exported(self):
        self.import_model()
        exports = self.design.exportManager
        self.assertTrue(exports.execute(exports.createSTEPExportOptions(str(self.home / "out.stp"))))
        self.assertEqual(solids.box(step_files.read(self.home / "out.stp", "x").walk())[1], (0.4, 0.2, 0.1))
        options = exports.createSTLExportOptions(self.design.rootComponent, str(self.home / "a.stl"))
        options.sendToPrintUtility = False
        self.assertTrue(exports.execute(options))
        self.assertEqual((self.home / "a.stl").stat().st_size, 84 + 12 * 50)

    def test_the_picture_follows_the_camera(self):
        """How many pixels the chip takes up: from the top it shows its largest side."""
        self.import_model()
        viewport = self.app.activeViewport
        covered = []
        for orientation in ["TopViewOrientation", "FrontViewOrientation", "RightViewOrientation"]:
            camera = viewport.camera
            camera.viewOrientation = getattr(adsk.core.ViewOrientations, orientation)
            camera.isFitView = True
            viewport.camera = camera
            picture = self.session.draw(200, 100)
            background = picture._pixels[0]
            covered.append(sum(pixel != background for pixel in picture._pixels))
        self.assertGreater(covered[0], covered[1])
        self.assertGreater(covered[1], covered[2])
        self.assertTrue(viewport.saveAsImageFile(str(self.home / "view.png"), 200, 100))
        self.assertFalse(viewport.saveAsImageFile(str(self.home / "no/view.png"), 200, 100))

    def alpha(self, path):
        """Of the first pixel and of the middle one."""
        data = path.read_bytes()
        width, height, _, colour_type = struct.unpack(">IIBB", data[16:26])
        self.assertEqual(colour_type, 6)
        rows = zlib.decompress(data[data.index(b"IDAT") + 4:-16])
        return rows[4], rows[(height // 2) * (4 * width + 1) + 4 * (width // 2) + 4]

    def test_pictures_can_do_without_a_background(self):
        self.import_model()
        self.app.activeViewport.fit()
        path = self.home / "view.png"
        options = adsk.core.SaveImageFileOptions.create(str(path))
        options.isBackgroundTransparent = True
        self.app.activeViewport.saveAsImageFileWithOptions(options)
        self.assertEqual(self.alpha(path), (0, 255))

        rendering = self.design.renderManager.rendering
        rendering.isBackgroundTransparent = True
        rendering.renderQuality = 25
        with mock.patch("clock.SPEED", 1000):
            renders = [rendering.startLocalRender(str(self.home / name)) for name in ("traced.png", "no/traced.png")]
            states = adsk.fusion.LocalRenderStates
            self.assertEqual(
                [render.renderState for render in renders],
                [states.ProcessingLocalRenderState, states.QueuedLocalRenderState],
            )
            while self.session.renders:
                time.sleep(0.01)
                adsk.doEvents()
        self.assertEqual(
            [render.renderState for render in renders],
            [states.FinishedLocalRenderState, states.FailedLocalRenderState],
        )
        self.assertEqual(self.alpha(self.home / "traced.png"), (0, 255))

    def test_a_3d_package_is_bound_to_its_footprint_when_it_is_saved(self):
        with self.assertRaisesRegex(RuntimeError, "Please run the command in library document"):
            self.app.executeTextCommand("Electron.Create3DPackage x")
        self.open("parts.lbr", LIBRARY_FILE)
        for button, bound in [("Cancel", 0), ("Save", 1)]:
            self.app.executeTextCommand("UI.SwitchToTab 1")
            self.app.executeTextCommand(f"Electron.Create3DPackage {self.home}/parts.lbr")
            self.assertEqual(self.app.activeDocument.name, "0603")
            self.import_model()
            self.assertTrue(self.app.userInterface.commandDefinitions.itemById("Package3DStop").execute())
            self.session.main_thread.run_pending()
            self.desk.dialogs[0]("click", button)
            self.session.main_thread.run_pending()
            self.app.executeTextCommand("UI.SwitchToTab 1")
            packages = self.copy().content.findall("packages3d/package3d")
            self.assertEqual(len(packages), bound)
        urn = packages[0].get("wip_urn")
        self.assertEqual(self.app.data.findFileById(urn).name, "0603")
        device = self.copy().content.find(".//device[@package='0603']")
        self.assertEqual(next(device.iter("package3dinstance")).get("package3d_urn"), urn)

    def test_an_assembly_keeps_its_components_places_and_round_edges(self):
        chip, lead = solids.Component("chip"), solids.Component("It's #2")
        lead.bodies.append(solids.Body("Lead", (0, 0, 0), (0.2, 0.1, 0.1), [((0.1, 0.05, 0.1), (0, 0, 1), 0.02)]))
        chip.place(lead)
        chip.place(lead, matrices.move(matrices.rotation(math.pi / 2, (0, 0, 1)), (1, 0, 0)))
        step_files.write(self.model, chip)
        first, second = self.import_model().childOccurrences
        self.assertEqual((second.name, second.component), ("It's #2:2", first.component))
        self.assertEqual(self.box(second), [0.9, 0, 0, 1, 0.2, 0.1])
        for holder, centre in [(second.component, (0.1, 0.05, 0.1)), (second, (0.95, 0.1, 0.1))]:
            curves = [adsk.core.Circle3D.cast(edge.geometry) for edge in holder.bRepBodies.item(0).edges]
            [circle] = filter(None, curves)
            self.assertTrue(circle.center.isEqualTo(adsk.core.Point3D.create(*centre)))
            self.assertAlmostEqual(circle.radius, 0.02)

    def test_an_assembly_that_contains_itself_is_damaged(self):
        board, chip, lead = map(solids.Component, ["board", "chip", "lead"])
        chip.bodies.append(solids.Body("Body", (0, 0, 0), (0.4, 0.2, 0.1)))
        chip.place(lead)
        board.place(chip)
        step_files.write(self.model, board)
        text = self.model.read_text()
        for usages in [1, 2]:  # the chip in itself, then the board, too
            looped = re.sub(r"('',#(\d+),)#\d+,\$\)", r"\1#\2,$)", text, count=usages)
            with self.assertRaises(step_files.UnreadableModel):
                step_files.parse(looped, "board")

    def test_a_taken_name_is_refused_for_a_design_and_shared_by_libraries(self):
        folder = self.app.data.activeFolder
        self.app.activeDocument.saveAs("chip", folder, "", "")
        with self.assertRaisesRegex(RuntimeError, "CB_NAE"):
            self.app.documents.add(0).saveAs("chip", folder, "", "")
        for _ in range(2):
            self.open("parts.lbr", LIBRARY_FILE).saveAs("parts", folder, "", "")
        self.app.activeDocument.save("")
        files = [(file.name, file.versionNumber) for file in folder.dataFiles]
        self.assertEqual(files, [("chip", 1), ("parts", 1), ("parts", 2)])

    def test_a_new_file_has_no_urn_until_it_is_uploaded(self):
        self.session.save_seconds = 100
        document = self.app.activeDocument
        document.saveAs("chip", self.app.data.activeFolder, "", "")
        self.assertTrue(self.app.hasActiveJobs)
        self.assertTrue(Path(document.dataFile.id).is_file())
        with mock.patch("clock.now", return_value=time.time() + 101):
            self.assertFalse(self.app.hasActiveJobs)
            self.assertIn("dm.lineage:", document.dataFile.id)

    def test_the_generator_has_its_own_workspace_and_no_body(self):
        self.open("parts.lbr", LIBRARY_FILE)
        self.app.executeTextCommand("Electron.Create3DPackage x")
        interface = self.app.userInterface
        self.assertEqual(interface.activeWorkspace.id, "Package3DEnvironment")
        self.assertIsNone(self.design.rootComponent.boundingBox)
        self.assertTrue(interface.workspaces.itemById("FusionSolidEnvironment").activate())
        self.assertEqual(self.app.executeTextCommand("DebugCommands.ActiveWorkspace"), "Design")

    def test_every_visual_style_looks_different(self):
        self.import_model()
        pictures = set()
        for style in range(6):
            self.app.activeViewport.visualStyle = style
            pictures.add(self.session.draw(200, 100).png())
        self.assertEqual(len(pictures), 6)

    def test_what_is_no_model_is_refused(self):
        self.model.write_text("nothing")
        with self.assertRaisesRegex(RuntimeError, "holds no solid"):
            self.import_model()


if __name__ == "__main__":
    import unittest

    unittest.main()
