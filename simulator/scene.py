"""Draws a 3D design as its viewport shows it: boxes, the nearest over the others."""

import math
from dataclasses import dataclass, replace
from typing import NamedTuple

import matrices
import solids
from matrices import cross, dot, unit
from picture import Canvas

_BACKGROUND = (225, 230, 236)
_EDGE, _HIDDEN_EDGE, _MARK = (40, 40, 40), (150, 150, 150), (215, 215, 215)
_TINTS = [(90, 140, 80), (70, 70, 75), (150, 130, 90), (110, 120, 140)]
_TOUCHING = 1e-6
_MOST_ROUNDS = 8  # of a body; more are its fillets

SHADED_WITH_EDGES = 2
# By Fusion's number of the style: whether faces have a colour, whether edges show, and the colour of hidden ones.
_STYLES = [
    (True, False, None),
    (True, True, _HIDDEN_EDGE),
    (True, True, None),
    (False, True, _EDGE),
    (False, True, _HIDDEN_EDGE),
    (False, True, None),
]


class _Face(NamedTuple):
    order: tuple
    corners: list  # to the right, upwards and towards the eye
    colour: tuple


@dataclass(frozen=True)
class CameraState:
    """An orthographic camera; `extents` is how many cm the picture's height shows."""

    eye: tuple = (100.0, -100.0, 100.0)
    target: tuple = (0.0, 0.0, 0.0)
    up: tuple = (0.0, 0.0, 1.0)
    extents: float = 20.0

    def axes(self):
        """The picture's right, its up, and the direction towards the eye; None when these can't be told."""
        to_eye = unit([a - b for a, b in zip(self.eye, self.target)])
        right = to_eye and unit(cross(self.up, to_eye))
        return right and (right, cross(to_eye, right), to_eye)


def fitted(camera, model):
    """The same view, with all of the model in it."""
    box = solids.box(_shown(model)) if model else None
    if box is None:
        return camera
    centre = tuple((low + high) / 2 for low, high in zip(*box))
    by = [a - b for a, b in zip(centre, camera.target)]
    size = math.dist(*box)
    return replace(camera, target=centre, eye=tuple(a + b for a, b in zip(camera.eye, by)), extents=1.1 * size or 1.0)


def draw(model, camera, width, height, style=SHADED_WITH_EDGES):
    """`style` is one of Fusion's visual styles."""
    canvas = Canvas(width, height, _BACKGROUND)
    axes = camera.axes()
    if model is None or axes is None:
        return canvas
    filled, edges, hidden_edges = _STYLES[style]
    scale = height / camera.extents

    def pixels(corners):
        return [(width / 2 + x * scale, height / 2 - y * scale) for x, y, _ in corners]

    def outline(corners, colour):
        points = pixels(corners)
        for start, end in zip(points, points[1:] + points[:1]):
            canvas.line(*start, *end, colour)

    faces = _faces(model, camera, axes)
    for face in faces:
        if _area(face.corners) > 0:
            canvas.polygon(pixels(face.corners), face.colour if filled else _BACKGROUND)
            if edges:
                outline(face.corners, _EDGE)
    for face in faces:
        if hidden_edges and _area(face.corners) <= 0:
            outline(face.corners, hidden_edges)
    return canvas


def _shown(model):
    return [(body, matrix, shown) for body, matrix, shown in model.walk() if shown] + [
        (pad, matrices.IDENTITY, True) for pad in model.footprint
    ]


def _faces(model, camera, axes):
    """In the order in which they are painted.

    The distance of its middle says little about a board that carries everything else. So the widest body comes after
    all that lies beyond it, and before all that lies on the camera's side.
    """

    def seen(matrix, points):
        places = ([a - b for a, b in zip(matrices.apply(matrix, point), camera.target)] for point in points)
        return [[dot(place, axis) for axis in axes] for place in places]

    bodies = _shown(model)
    boxes = [solids.box([row]) for row in bodies]
    eye_side = math.copysign(1, axes[2][2])  # 1 when the eye is above
    widest = max(boxes, key=lambda box: (box[1][0] - box[0][0]) * (box[1][1] - box[0][1]), default=None)
    faces = []
    for number, ((body, matrix, _), box) in enumerate(zip(bodies, boxes)):
        corners = seen(matrix, body.corners())
        order = _side(box, widest) * eye_side, sum(corner[2] for corner in corners)
        tint = body.colour or _TINTS[number % len(_TINTS)]
        for side, face in enumerate(solids.BOX_FACES):
            colour = tuple(min(int(part * (1.25 - 0.12 * side)), 255) for part in tint)
            faces.append(_Face(order, [corners[corner] for corner in face], colour))
        for edge in body.rounds[:_MOST_ROUNDS]:
            faces.append(_Face(order, seen(matrix, edge.points(12)), _MARK))
    return sorted(faces, key=lambda face: face.order)


def _side(box, widest):
    """1 for a body that lies above the widest one, -1 for one below it, 0 for that one itself and those beside it."""
    is_above = box[0][2] >= widest[1][2] - _TOUCHING
    is_below = box[1][2] <= widest[0][2] + _TOUCHING
    if is_above == is_below:
        return 0
    return 1 if is_above else -1


def _area(corners):
    """Positive for corners that go round counter-clockwise."""
    return sum(a[0] * b[1] - b[0] * a[1] for a, b in zip(corners, corners[1:] + corners[:1]))
