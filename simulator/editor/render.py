"""Draws what the editor shows."""

from editor.geometry import sides
from editor.regions import around
from editor.shapes import Area, Disc, Label, Line, fills, shapes
from picture import Canvas

MM_PER_INCH = 25.4
_MOST_PIXELS = 60_000_000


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
    # The copper of pours is paler, and lies below all else; that of the top is drawn last.
    poured = sorted(fills(editor.drawing.content), key=lambda area: -area.layer)
    for number, shape in enumerate(poured + shapes(editor)):
        layer = layers.get(shape.layer)
        if layer is not None and layer.get("visible") == "no":
            continue
        colour = (0, 0, 0) if monochrome or layer is None else _colour(layer, number < len(poured))
        if isinstance(shape, Line):
            canvas.line(*pixel(shape.start), *pixel(shape.end), colour, max(round(shape.width * scale), 1))
        elif isinstance(shape, Disc):
            canvas.disc(*pixel(shape.centre), shape.radius * scale, colour)
        elif isinstance(shape, Area):
            rings = [[pixel(point) for point in ring] for ring in (shape.points, *shape.holes)]
            canvas.area(rings, colour)
            _draw_border(canvas, rings[0], shape.radius * scale, colour)
        elif isinstance(shape, Label):
            canvas.turned_text(*pixel(shape.centre), shape.text, shape.height * scale, shape.angle, colour)


def _draw_border(canvas, ring, radius, colour):
    """At least one pixel, so that no small pad vanishes."""
    for (x1, y1), (x2, y2) in sides(ring):
        canvas.line(x1, y1, x2, y2, colour)
        if radius >= 1:
            canvas.area([around([(x1, y1), (x2, y2)], radius)], colour)


def _colour(layer, pale):
    """The one for white paper, written 0xAARRGGBB."""
    colour = bytes.fromhex(layer.get("whitecolor", "000000")[-6:])
    return tuple((value + 255) // 2 if pale else value for value in colour)
