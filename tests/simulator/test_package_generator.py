"""Fusion's generator of package bodies, and texts on their faces."""

import importlib
import math
import sys
import unittest

from support import FusionTest, adsk

import adsk.fusion
from installation import install_package_generator


class PackageGenerator(FusionTest):
    def generate(self, family, **params):
        install_package_generator(self.home)
        sys.path.insert(0, str(self.home / "Api/InternalAddins"))
        self.addCleanup(sys.path.pop, 0)
        self.addCleanup(lambda: [sys.modules.pop(name) for name in list(sys.modules) if "PackageGenerator" in name])
        script = importlib.import_module(f"ElectronicsPackageGenerator.Scripts3d.{family}")
        self.app.documents.add(adsk.core.DocumentTypes.FusionDesignDocumentType)
        design = adsk.fusion.Design.cast(self.app.activeProduct)
        script.runWithInput(params, design)
        return design.rootComponent

    def test_every_family_is_as_large_as_asked(self):
        cases = [
            ("chip", {"D": 0.3, "E": 0.15}, (0.3, 0.15, 0.045), 3),
            ("soic", {"DPins": 14, "D": 0.87}, (0.6, 0.87, 0.175), 15),
            ("qfn", {"DPins": 4, "EPins": 4}, (0.5, 0.5, 0.1), 17),
        ]
        for family, params, size, bodies in cases:
            with self.subTest(family):
                root = self.generate(family, **params)
                box = root.boundingBox
                for low, high, extent in zip(box.minPoint.asArray(), box.maxPoint.asArray(), size):
                    self.assertAlmostEqual(high - low, extent)
                self.assertEqual(root.bRepBodies.count, bodies)

    def text_on_top(self, root, angle=0):
        """Two lines with four letters, in the middle of the body's upper face."""
        top = next(face for face in root.bRepBodies.itemByName("Body").faces if face.geometry.normal.z > 0.9)
        sketch = root.sketches.add(top)
        self.assertAlmostEqual(sketch.modelToSketchSpace(top.centroid).z, 0)
        text = sketch.sketchTexts.createInput2("AB\nC D", 0.05)
        corners = [adsk.core.Point3D.create(*corner, 0) for corner in ((-0.1, -0.2), (0.1, 0.2))]
        text.setAsMultiLine(
            *corners,
            adsk.core.HorizontalAlignments.CenterHorizontalAlignment,
            adsk.core.VerticalAlignments.MiddleVerticalAlignment,
            0,
        )
        text.angle = angle
        return sketch.sketchTexts.add(text)

    def extrusion(self, root, text, operation, distance):
        extrusion = root.features.extrudeFeatures.createInput(text, operation)
        extrusion.setDistanceExtent(False, adsk.core.ValueInput.createByReal(distance))
        return extrusion

    def test_a_text_can_be_turned(self):
        root = self.generate("soic")
        flat, turned = (self.text_on_top(root, angle).boundingBox for angle in (0, math.pi / 2))
        self.assertAlmostEqual(turned.maxPoint.y, flat.maxPoint.x)

    def test_a_raised_text_is_a_body_for_each_letter(self):
        root = self.generate("soic")
        operation = adsk.fusion.FeatureOperations.NewBodyFeatureOperation
        raised = self.extrusion(root, self.text_on_top(root), operation, 0.003)
        letters = root.features.extrudeFeatures.add(raised).bodies
        self.assertEqual(letters.count, 4)
        self.assertAlmostEqual(letters.item(0).boundingBox.minPoint.z, 0.175)
        self.assertAlmostEqual(root.boundingBox.maxPoint.z, 0.178)

    def test_an_engraved_text_takes_some_of_the_body_away(self):
        root = self.generate("soic")
        body = root.bRepBodies.itemByName("Body")
        volume = body.volume
        operation = adsk.fusion.FeatureOperations.CutFeatureOperation
        cut = self.extrusion(root, self.text_on_top(root), operation, -0.003)
        cut.participantBodies = [body]
        root.features.extrudeFeatures.add(cut)
        self.assertLess(body.volume, volume)


if __name__ == "__main__":
    unittest.main()
