"""A part's STEP model on the footprint of the design in front: importing, measuring, turning, placing, hiding layers.

Lengths are in cm, as in Fusion, unless a name says mm.
"""

import contextlib
import math

import adsk.core

X, Y, Z = (1, 0, 0), (0, 1, 0), (0, 0, 1)
_GROUP_PREFIX = "Zurn."
_DEEPEST = 6


def import_model(app, design, path):
    """The occurrence that the model has become."""
    root = design.rootComponent
    before = root.occurrences.count
    app.importManager.importToTarget(app.importManager.createSTEPImportOptions(path), root)
    if root.occurrences.count == before:  # The last one would be the footprint.
        raise RuntimeError(f"Fusion imported nothing from {path}")
    return root.occurrences.item(root.occurrences.count - 1)


def extents(model):
    box = model.boundingBox
    return [high - low for low, high in zip(box.minPoint.asArray(), box.maxPoint.asArray())]


def in_mm(lengths):
    return [round(length * 10, 2) for length in lengths]


def face_boxes(model):
    """(low, high) of each face, in mm, as the model lies now."""
    return [
        tuple([length * 10 for length in corner.asArray()] for corner in (box.minPoint, box.maxPoint))
        for body in bodies(model)
        for face in body.faces
        if (box := face.boundingBox)
    ]


def bodies(occurrence, depth=0):
    """An occurrence's bodies lie where the model lies now; its component's would lie as they did in the file."""
    yield from occurrence.bRepBodies
    if depth < _DEEPEST:
        for child in occurrence.childOccurrences:
            yield from bodies(child, depth + 1)


def turn(model, axis, angle):
    """About that axis through the origin."""
    _transform(model, _rotation(axis, angle))


def move(model, *by_mm):
    matrix = adsk.core.Matrix3D.create()
    matrix.translation = adsk.core.Vector3D.create(*(length / 10 for length in by_mm))
    _transform(model, matrix)


def _transform(model, by):
    matrix = model.transform2
    matrix.transformBy(by)
    model.transform2 = matrix


def _rotation(axis, angle):
    matrix = adsk.core.Matrix3D.create()
    matrix.setToRotation(angle, adsk.core.Vector3D.create(*axis), adsk.core.Point3D.create(0, 0, 0))
    return matrix


def place(model, translation_mm, rotation_deg):
    """Puts the model where its maker says; answers what was asked and what Fusion made of it."""
    matrix = adsk.core.Matrix3D.create()
    for axis, degrees in zip((X, Y, Z), rotation_deg):
        if degrees:
            matrix.transformBy(_rotation(axis, math.radians(degrees)))
    matrix.translation = adsk.core.Vector3D.create(*(length / 10 for length in translation_mm))
    wanted = list(matrix.asArray())
    model.transform2 = matrix
    applied = list(model.transform2.asArray())
    cells = [round(cell * 10 if at in (3, 7, 11) else cell, 6) for at, cell in enumerate(applied)]
    return {
        "requested": {
            "translationMm": translation_mm,
            "rotationDeg": rotation_deg,
            "scale": 1,
            "order": "rotate about X, then Y, then Z (extrinsic, about the origin), then translate",
        },
        "appliedMatrix": [cells[row:row + 4] for row in range(0, 16, 4)],
        "matrixUnits": "row-major 4x4; rotation part unitless, translation column in mm",
        "verification": "verified" if all(abs(a - b) <= 1e-6 for a, b in zip(wanted, applied)) else "mismatch",
        "heuristics": {"orient": False, "centering": False, "pin1": "skipped"},
    }


def keep_position(design):
    """Fusion puts a moved component back at the next change of the design, unless its position was captured."""
    with contextlib.suppress(Exception):  # A design without a timeline has no snapshots, and needs none.
        if design.snapshots.hasPendingSnapshot:
            design.snapshots.add()


def hide_layers(model, layers_off):
    """Hides the groups and bodies of these names -> layersError?, bodies, layersHidden: each as "group/body"."""
    walk = _LayerWalk(layers_off)
    report = {}
    try:
        walk.visit(model.component, group="", is_hidden=False)
    except Exception as error:
        report["layersError"] = str(error)[:120]
    return {**report, "bodies": walk.bodies, "layersHidden": walk.hidden}


class _LayerWalk:
    def __init__(self, layers_off):
        self.off = {name for name in layers_off if name.startswith(_GROUP_PREFIX)}
        self.bodies = []
        self.hidden = []

    def visit(self, component, group, is_hidden):
        for body in component.bRepBodies:
            label = f"{group}/{body.name}"
            self.bodies.append(label)
            if is_hidden or _without_counter(body.name) in self.off:
                with contextlib.suppress(Exception):
                    body.isLightBulbOn = False
                    self.hidden.append(label)
        for child in component.occurrences:
            name = _without_counter(child.component.name or child.name)
            starts_hiding = not is_hidden and name in self.off
            if starts_hiding:
                with contextlib.suppress(Exception):
                    child.isLightBulbOn = False
            own_group = name if name.startswith(_GROUP_PREFIX) else ""
            self.visit(child.component, group or own_group, is_hidden or starts_hiding)


def _without_counter(name):
    return name.split(":")[0]
