"""Parameters, the timeline, and transactions that take changes back."""

import math
import unittest
import zipfile
from xml.etree import ElementTree

from support import FusionTest, adsk

import adsk.fusion


class ParametricDesigns(FusionTest):
    def setUp(self):
        super().setUp()
        self.design = self.app.activeProduct
        self.root = self.design.rootComponent

    def parameter(self, name, expression, unit="mm"):
        return self.design.userParameters.add(name, adsk.core.ValueInput.createByString(expression), unit, "")

    def box(self, distance):
        sketch = self.root.sketches.add(self.root.xYConstructionPlane)
        corners = [adsk.core.Point3D.create(*corner, 0) for corner in ((0, 0), (2, 3))]
        sketch.sketchCurves.sketchLines.addTwoPointRectangle(*corners)
        height = adsk.core.ValueInput.createByString(distance)
        operation = adsk.fusion.FeatureOperations.NewBodyFeatureOperation
        return self.root.features.extrudeFeatures.addSimple(sketch.profiles.item(0), height, operation).bodies.item(0)

    def test_expressions(self):
        self.parameter("wall", "2 mm")
        cases = [
            ("10", "mm", 1),
            ("1 in - 4mm", "mm", 2.14),
            ("-(wall + 3) * 2", "mm", -1),
            ("wall / 1 mm", "", 2),
            ("90", "deg", math.pi / 2),
            ("wall * wall", "mm", None),
            ("wall + 1 deg", "mm", None),
            ("1 / 0", "mm", None),
            ("floor", "mm", None),
            ("__import__('os')", "mm", None),
        ]
        for number, (expression, unit, value) in enumerate(cases):
            with self.subTest(expression):
                if value is None:
                    self.assertRaises(RuntimeError, self.parameter, f"p{number}", expression, unit)
                else:
                    self.assertAlmostEqual(self.parameter(f"p{number}", expression, unit).value, value)

    def test_parameters_stay_whole(self):
        wall = self.parameter("wall", "2 mm")
        double = self.parameter("double", "2 * wall")
        for name in ("wall", "mm", "2x"):
            self.assertRaises(RuntimeError, self.parameter, name, "1")
        with self.assertRaises(RuntimeError):
            wall.expression = "double"
        self.assertEqual(wall.expression, "2 mm")
        self.assertEqual([one.deleteMe() for one in (wall, double, wall)], [False, True, True])

    def test_a_body_follows_its_parameter(self):
        height = self.parameter("height", "10 mm")
        body = self.box("height")
        revision = self.root.revisionId
        height.expression = "20 mm"
        self.assertAlmostEqual(body.volume, 12)
        self.assertNotEqual(self.root.revisionId, revision)
        self.assertEqual(self.design.findEntityByToken(body.entityToken), [body])
        self.assertEqual(body.parentComponent, self.root)
        self.design.allParameters.itemByName("d1").expression = "0"
        health = [(one.name, one.healthState) for one in self.design.timeline]
        self.assertEqual(health, [("Sketch1", 0), ("Extrude1", 2)])
        self.design.designType = adsk.fusion.DesignTypes.DirectDesignType
        self.assertRaises(RuntimeError, getattr, self.design, "timeline")

    def test_a_transaction_is_taken_back_or_kept(self):
        height = self.parameter("height", "10 mm")
        body = self.box("height")
        for end, expected in [("Abort", (6, 1, 2)), ("Commit", (12, 2, 4))]:
            self.app.executeTextCommand('PTransaction.Start "two boxes"')
            height.expression = "20 mm"
            self.box("1")
            self.app.executeTextCommand(f"PTransaction.{end}")
            self.assertEqual((body.volume, self.root.bRepBodies.count, self.design.timeline.count), expected)
        self.assertRaises(RuntimeError, self.app.executeTextCommand, "PTransaction.Abort")

    def test_an_archive_comes_back_and_a_3mf_file_is_one_closed_mesh(self):
        self.box("10")
        exports, imports = self.design.exportManager, self.app.importManager
        mesh = exports.createC3MFExportOptions(self.root, str(self.home / "a.3mf"))
        mesh.sendToPrintUtility = False
        self.assertTrue(exports.execute(mesh))
        with zipfile.ZipFile(self.home / "a.3mf") as archive:
            model = ElementTree.fromstring(archive.read("3D/3dmodel.model"))
        self.assertEqual([len(model.findall(f".//{{*}}{tag}")) for tag in ("vertex", "triangle")], [8, 12])
        exports.execute(exports.createFusionArchiveExportOptions(str(self.home / "a.f3d")))
        imports.importToNewDocument(imports.createFusionArchiveImportOptions(str(self.home / "a.f3d")))
        self.assertEqual(self.app.activeProduct.rootComponent.boundingBox.maxPoint.asArray(), (2, 3, 1))


if __name__ == "__main__":
    unittest.main()
