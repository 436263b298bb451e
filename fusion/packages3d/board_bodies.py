"""Where the parts of the open board stand in its 3D model.

handle(app, {expectDocument (else the design in front)}, action) -> board, parts, document; or error
  board   the board's own box
  parts   [{ref, package, box, boxes, visible, rotation, turned}]; boxes has a row for each body or sub-assembly

A box is [minX, minY, minZ, maxX, maxY, maxZ] in mm. A part that stands askew also has `turned`, the rectangle along
its own axes seen from above: [cx, cy, w, h]; its boxes end with the same four numbers.
"""

import math

import adsk.core
import adsk.fusion
from front_tab import in_front
from open_design import asked_design
from open_documents import plain_name
from refusals import Refused

_MM = 10  # Fusion measures in cm
_ASKEW_DEGREES = 0.5


def handle(app, args, action):
    try:
        model = asked_design(app, args).get("model")
        if not model:
            return {"error": "the design has no 3D PCB open"}
        with in_front(app, model):
            return _read(app)
    except Refused as refused:
        return {"error": str(refused)}


def _read(app):
    design = adsk.fusion.Design.cast(app.activeProduct)
    if not design:
        product = app.activeProduct.productType if app.activeProduct else "none"
        return {"error": f"the 3D PCB is not in front (active product: {product})"}
    tops = {occurrence.component.name: occurrence for occurrence in design.rootComponent.occurrences}
    packages = tops["Packages"].childOccurrences if "Packages" in tops else []
    return {
        "board": _board_box(tops.get("Board")),
        "parts": [_part(app, occurrence) for occurrence in packages],
        "document": plain_name(app.activeDocument),
    }


def _board_box(occurrence):
    bodies = list(occurrence.bRepBodies) if occurrence else []
    board = next((body for body in bodies if body.name == "Board"), bodies[0] if bodies else None)
    return _box([board.boundingBox]) if board else None


def _part(app, occurrence):
    package, _, ref = occurrence.name.rpartition(":")
    turn = _turn(occurrence)
    askew = abs(turn - 90 * round(turn / 90)) > _ASKEW_DEGREES
    groups = list(_groups_of_bodies(occurrence))

    def turned(bodies):
        return _turned_rectangle(app, bodies, turn) if askew else None

    return {
        "ref": ref,
        "package": package or ref,
        "box": _box([occurrence.boundingBox]),
        "boxes": [_box(body.boundingBox for body in bodies) + (turned(bodies) or []) for bodies in groups],
        "visible": occurrence.isLightBulbOn,
        "rotation": round(turn, 3),
        "turned": turned([body for bodies in groups for body in bodies]),
    }


def _turn(occurrence):
    """The angle of its own x axis in the board's plane."""
    try:
        matrix = occurrence.transform2
        return math.degrees(math.atan2(matrix.getCell(1, 0), matrix.getCell(0, 0)))
    except RuntimeError:
        return 0.0


def _groups_of_bodies(occurrence):
    """The bodies that are shown, together for each sub-assembly."""
    bodies = [body for body in occurrence.bRepBodies if body.isLightBulbOn and body.boundingBox]
    if bodies:
        yield bodies
    for child in occurrence.childOccurrences:
        if child.isLightBulbOn:
            yield from _groups_of_bodies(child)


def _box(boxes):
    """Around all of them; None when there is none."""
    boxes = [box for box in boxes if box]
    if not boxes:
        return None
    low = [min(values) for values in zip(*(box.minPoint.asArray() for box in boxes))]
    high = [max(values) for values in zip(*(box.maxPoint.asArray() for box in boxes))]
    return _in_mm(low + high)


def _turned_rectangle(app, bodies, turn):
    """Around the bodies, along the part's own axes; None when one of them can't be measured so."""
    if not bodies:
        return None
    angle = math.radians(turn)
    u, v = (math.cos(angle), math.sin(angle)), (-math.sin(angle), math.cos(angle))
    axes = [adsk.core.Vector3D.create(*axis, 0) for axis in (u, v)]
    spans = []
    for body in bodies:
        box = app.measureManager.getOrientedBoundingBox(body, *axes)
        if not box:
            return None
        centre = box.centerPoint
        along = [centre.x * axis[0] + centre.y * axis[1] for axis in (u, v)]
        spans.append([(at - size / 2, at + size / 2) for at, size in zip(along, (box.length, box.width))])
    (u0, u1), (v0, v1) = ((min(low for low, _ in side), max(high for _, high in side)) for side in zip(*spans))
    middle_u, middle_v = (u0 + u1) / 2, (v0 + v1) / 2
    return _in_mm([middle_u * u[0] + middle_v * v[0], middle_u * u[1] + middle_v * v[1], u1 - u0, v1 - v0])


def _in_mm(lengths):
    return [round(length * _MM, 4) for length in lengths]
