"""A new design. It is the caller's work from the start, and nobody's scratch."""

import adsk.core
import adsk.fusion

from ..models import MM
from .inspection import inspect
from .model import Model


def create(app, args):
    document = app.documents.add(adsk.core.DocumentTypes.FusionDesignDocumentType)
    try:
        design = adsk.fusion.Design.cast(document.products.itemByProductType("DesignProductType"))
        design.designType = adsk.fusion.DesignTypes.ParametricDesignType
        if args.get("name"):
            document.name = args["name"]
        if "box" in args:
            add_box(design.rootComponent, **args["box"])
        return inspect(Model(app), {})
    except Exception:
        document.close(False)  # this very document, which nobody else has had a chance to work in
        raise


def add_box(component, width, height, depth):
    sketch = component.sketches.add(component.xYConstructionPlane)
    corners = adsk.core.Point3D.create(0, 0, 0), adsk.core.Point3D.create(width / MM, height / MM, 0)
    sketch.sketchCurves.sketchLines.addTwoPointRectangle(*corners)
    component.features.extrudeFeatures.addSimple(
        sketch.profiles.item(0),
        adsk.core.ValueInput.createByReal(depth / MM),
        adsk.fusion.FeatureOperations.NewBodyFeatureOperation,
    )
