"""Fusion's generator of package bodies, and texts on their faces."""

import importlib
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

    def test_a_text_stands_on_the_top_face(self):
        root = self.generate("soic")
        body = root.bRepBodies.itemByName("Body")
        top = next(face for face in body.faces if face.geometry.normal.z > 0.9)
        self.assertAlmostEqual(top.area, 0.39 * 0.49)
        sketch = root.sketches.add(top)
        self.assertAlmostEqual(sketch.modelToSketchSpace(top.centroid).z, 0)
        texts = sketch.sketchTexts
        wanted = texts.createInput2("AB\nC D", 0.05)
        corners = [adsk.core.Point3D.create(*corner, 0) for corner in ((-0.1, -0.2), (0.1, 0.2))]
        wanted.setAsMultiLine(
            *corners,
            adsk.core.HorizontalAlignments.CenterHorizontalAlignment,
            adsk.core.VerticalAlignments.MiddleVerticalAlignment,
            0,
        )
        flat = texts.add(wanted).boundingBox
        wanted.angle = 1.5708
        text = texts.add(wanted)
        self.assertAlmostEqual(text.boundingBox.maxPoint.y, flat.maxPoint.x)

        extrusions = root.features.extrudeFeatures
        raised = extrusions.createInput(text, adsk.fusion.FeatureOperations.NewBodyFeatureOperation)
        raised.setDistanceExtent(False, adsk.core.ValueInput.createByReal(0.003))
        letters = extrusions.add(raised).bodies
        self.assertEqual(letters.count, 4)
        self.assertAlmostEqual(letters.item(0).boundingBox.minPoint.z, 0.175)
        self.assertAlmostEqual(root.boundingBox.maxPoint.z, 0.178)

        volume = body.volume
        cut = extrusions.createInput(text, adsk.fusion.FeatureOperations.CutFeatureOperation)
        cut.setDistanceExtent(False, adsk.core.ValueInput.createByReal(-0.003))
        cut.participantBodies = [body]
        extrusions.add(cut)
        self.assertLess(body.volume, volume)


if __name__ == "__main__":
    unittest.main()
