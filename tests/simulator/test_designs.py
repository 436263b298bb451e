"""3D designs: models come in, stand where they are put, and go out again."""

import math

from support import FusionTest, adsk

import adsk.fusion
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
        along = adsk.core.Vector3D.create
        measured = self.app.measureManager.getOrientedBoundingBox(chip.bRepBodies.item(0), along(0, 1, 0), along(-1, 0, 0))
        self.assertAlmostEqual(measured.length, 0.4)

    def test_a_design_survives_the_cloud_and_a_file(self):
        self.import_model()
        document = self.app.activeDocument
        document.saveAs("chip", self.app.data.activeFolder, "", "")
        file = document.dataFile
        document.close(False)
        self.app.documents.open(file)
        self.assertEqual(self.box(self.design.rootComponent), [0, 0, 0, 0.4, 0.2, 0.1])
        exports = self.design.exportManager
        self.assertTrue(exports.execute(exports.createSTEPExportOptions(str(self.home / "out.stp"))))
        self.assertEqual(step_files.read(self.home / "out.stp", "x").bodies[0].high, (0.4, 0.2, 0.1))
        self.assertTrue(exports.execute(exports.createSTLExportOptions(self.design.rootComponent, str(self.home / "a.stl"))))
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

    def test_what_is_no_model_is_refused(self):
        self.model.write_text("nothing")
        with self.assertRaisesRegex(RuntimeError, "holds no solid"):
            self.import_model()


if __name__ == "__main__":
    import unittest

    unittest.main()
