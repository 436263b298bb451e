"""Draws what the editor shows."""

from editor.shapes import Disc, Label, Line, shapes
from picture import Canvas

MM_PER_INCH = 25.4
_MOST_PIXELS = 60_000_000

# EAGLE's palette on white paper, by the colour number of a layer.
_COLOURS = [
    (0, 0, 0), (0, 0, 180), (0, 140, 0), (0, 140, 140),
    (180, 0, 0), (150, 0, 150), (150, 120, 0), (110, 110, 110),
    (160, 160, 160), (60, 60, 255), (0, 200, 0), (0, 200, 200),
    (255, 60, 60), (255, 0, 255), (210, 190, 0), (60, 60, 60),
]  # fmt: skip


def picture(editor, dpi, box=None, monochrome=False):
    """The whole drawing or a box of it, (x1, y1, x2, y2) in mm, on white; None when that is too large a picture."""
    x1, y1, x2, y2 = box or editor.extent()
    scale = dpi / MM_PER_INCH
    width, height = round((x2 - x1) * scale), round((y2 - y1) * scale)
    if width * height > _MOST_PIXELS:
        return None
    canvas = Canvas(width, height)
    _draw(canvas, editor, (x1, y2), scale, monochrome)
    return canvas


def view(editor, width, height, background=(255, 255, 255)):
    """What the editor's window shows, fitted into that many pixels."""
    canvas = Canvas(width, height, background)
    x1, y1, x2, y2 = editor.visible_box()
    scale = 0.96 * min(width / max(x2 - x1, 0.1), height / max(y2 - y1, 0.1))
    left = (x1 + x2) / 2 - width / 2 / scale
    top = (y1 + y2) / 2 + height / 2 / scale
    _draw(canvas, editor, (left, top), scale)
    return canvas


def _draw(canvas, editor, corner, scale, monochrome=False):
    """`corner` is the point of the drawing at the picture's upper left."""

    def pixel(point):
        return (point[0] - corner[0]) * scale, (corner[1] - point[1]) * scale

    layers = {int(layer.get("number")): layer for layer in editor.drawing.root.iterfind("drawing/layers/layer")}
    for shape in shapes(editor):
        layer = layers.get(shape.layer)
        if layer is not None and layer.get("visible") == "no":
            continue
        colour = (0, 0, 0) if monochrome or layer is None else _COLOURS[int(layer.get("color")) % 16]
        if isinstance(shape, Line):
            canvas.line(*pixel(shape.start), *pixel(shape.end), colour, max(round(shape.width * scale), 1))
        elif isinstance(shape, Disc):
            canvas.disc(*pixel(shape.centre), shape.radius * scale, colour)
        elif isinstance(shape, Label):
            canvas.turned_text(*pixel(shape.centre), shape.text, shape.height * scale, shape.angle, colour)
