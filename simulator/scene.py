"""Draws a 3D design as its viewport shows it: boxes, the nearest over the others."""

import math
from dataclasses import dataclass, replace

import matrices
import solids
from picture import Canvas
from step_files import BOX_FACES

_BACKGROUND = (225, 230, 236)
_EDGE = (40, 40, 40)


@dataclass(frozen=True)
class CameraState:
    """An orthographic camera; `extents` is how many cm the picture's height shows."""

    eye: tuple = (100.0, -100.0, 100.0)
    target: tuple = (0.0, 0.0, 0.0)
    up: tuple = (0.0, 0.0, 1.0)
    extents: float = 20.0

    def axes(self):
        """The picture's right, its up, and the direction towards the eye; None when these can't be told."""
        to_eye = _unit([a - b for a, b in zip(self.eye, self.target)])
        right = to_eye and _unit(_cross(self.up, to_eye))
        return right and (right, _cross(to_eye, right), to_eye)


def fitted(camera, model):
    """The same view, with all of the model in it."""
    shown = [row for row in model.walk() if row[2]] if model else []
    box = solids.box(shown)
    if box is None:
        return camera
    centre = tuple((low + high) / 2 for low, high in zip(*box))
    by = [a - b for a, b in zip(centre, camera.target)]
    size = math.dist(*box)
    return replace(camera, target=centre, eye=tuple(a + b for a, b in zip(camera.eye, by)), extents=1.1 * size or 1.0)


def draw(model, camera, width, height):
    canvas = Canvas(width, height, _BACKGROUND)
    axes = camera.axes()
    if model is None or axes is None:
        return canvas
    scale = height / camera.extents
    faces = []
    for number, (body, matrix, shown) in enumerate(model.walk()):
        if shown:
            faces += _faces(body, matrix, number, camera, axes)
    for _, corners, colour in sorted(faces, key=lambda face: face[0]):
        points = [(width / 2 + x * scale, height / 2 - y * scale) for x, y in corners]
        canvas.polygon(points, colour)
        for start, end in zip(points, points[1:] + points[:1]):
            canvas.line(*start, *end, _EDGE)
    return canvas


def _faces(body, matrix, number, camera, axes):
    """(how near, the corners in the picture, the colour) for the sides that look at the camera."""
    right, up, to_eye = axes
    seen = []
    for corner in body.corners():
        place = [a - b for a, b in zip(matrices.apply(matrix, corner), camera.target)]
        seen.append([_dot(place, axis) for axis in (right, up, to_eye)])
    tint = body.colour or [(90, 140, 80), (70, 70, 75), (150, 130, 90), (110, 120, 140)][number % 4]
    for side, face in enumerate(BOX_FACES):
        corners = [seen[corner] for corner in face]
        if _area(corners) > 0:
            light = 1.25 - 0.12 * side
            colour = tuple(min(int(part * light), 255) for part in tint)
            yield sum(corner[2] for corner in corners) / 4, [corner[:2] for corner in corners], colour


def _area(corners):
    """Positive for corners that go round counter-clockwise."""
    return sum(a[0] * b[1] - b[0] * a[1] for a, b in zip(corners, corners[1:] + corners[:1]))


def _dot(a, b):
    return sum(x * y for x, y in zip(a, b))


def _cross(a, b):
    return a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]


def _unit(vector):
    size = math.sqrt(_dot(vector, vector))
    return tuple(part / size for part in vector) if size > 1e-9 else None
