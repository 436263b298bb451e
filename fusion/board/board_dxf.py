"""Writes layers of the board as DXF files: what is drawn there, on the board and in its footprints, with the texts.

    board_dxf  layers ["F.SilkS", "tDocu", "21", ...], outputDir, units? "mm" or "in", contours? (joins lines that meet)
               -> files [{layer, path, entities}], units, notes, empty: the layers on which nothing is drawn
"""

import os
import re
import tempfile

from board_arguments import bad_args
from board_geometry import Placement, rectangle_points
from board_outline import Edge, loops_of, without_repeats
from board_parts import mirrored_layer, read_parts
from dxf_file import DxfFile
from eagle_form import number
from host_files import file_stem
from refusals import Refused

# The names that board tools share, and EAGLE's layers for them.
_LAYERS = {
    "Edge.Cuts": (20,),
    "SilkS": (21, 25),
    "Silkscreen": (21, 25),
    "Mask": (29,),
    "Paste": (31,),
    "Adhes": (35,),
    "CrtYd": (39,),
    "Courtyard": (39,),
    "Fab": (51, 27),
    "Dwgs.User": (48,),
    "Cmts.User": (49,),
}
_OPENINGS = {29, 30, 31, 32}  # of masks and paste


def write_dxf(board, args):
    names = args.get("layers")
    names = [str(name) for name in names if isinstance(name, (str, int))] if isinstance(names, list) else []
    if not names:
        raise bad_args('layers is ["F.SilkS", "F.Fab", ...]: names or numbers of layers')
    numbers = {name: _layer_numbers(board, name) for name in names}
    units = args.get("units") or "mm"
    if units not in ("mm", "in"):
        raise bad_args(f"units is mm or in, not {units}")
    folder = args.get("outputDir")
    folder = folder if isinstance(folder, str) else os.path.join(tempfile.gettempdir(), "zurn-board-dxf")
    folder = folder.replace("\\", "/")
    stem = file_stem(board.keys["documentName"])
    files = []
    for name in names:
        drawing = DxfFile(name, units)
        _draw(drawing, board, numbers[name], args.get("contours") is True)
        path = f"{folder}/{stem}-{_file_name(name)}.dxf"
        _write(path, drawing.content())
        files.append({"layer": name, "path": path, "entities": drawing.entities})
    drawn_only = [name for name in names if numbers[name] & _OPENINGS]
    why = "Fusion makes the pads' openings itself, and they are in no DXF: take masks and stencils from the Gerbers"
    return {
        "files": files,
        "units": units,
        "notes": [{"drawnOnly": drawn_only, "why": why}] if drawn_only else [],
        "empty": [file["layer"] for file in files if not file["entities"]],
        "_hint": "What is drawn on the layers, texts included.",
    }


def _layer_numbers(board, name):
    side, _, kind = name.partition(".")
    if name in _LAYERS:
        return set(_LAYERS[name])
    if side in ("F", "B") and kind in _LAYERS:
        return {mirrored_layer(layer, side == "B") for layer in _LAYERS[kind]}
    if name in board.model["copperLayers"]:
        return {board.rules.layer_number(name)}
    wanted = name.removeprefix("L")
    for layer in board.drawing.iterfind("layers/layer"):
        if layer.get("number") == wanted or layer.get("name") == name:
            return {int(layer.get("number"))}
    raise Refused("invalid_layer", f"The board has no layer {name}", _hint="F.SilkS, B.Fab ..., or its own: tDocu, 51")


def _file_name(layer):
    return f"L{layer}" if layer.isdigit() else re.sub(r"[^A-Za-z0-9_-]", "_", layer)


def _write(path, text):
    try:
        os.makedirs(os.path.dirname(path), exist_ok=True)
        with open(path, "w", encoding="utf-8", newline="\n") as file:
            file.write(text)
    except OSError as error:
        raise Refused("write_failed", f"{path}: {error.strerror}") from None


# Drawing


def _draw(drawing, board, layers, joined):
    lines = {}  # width: edges
    for shape, placement, texts in _shapes(board, layers):
        if shape.tag == "wire":
            start, end = (placement.point((number(shape, f"x{i}"), number(shape, f"y{i}"))) for i in (1, 2))
            curve = number(shape, "curve")
            edge = Edge(start, end, -curve if placement.mirrored else curve)
            lines.setdefault(0.0 if joined else number(shape, "width"), []).append(edge)
        elif shape.tag in _DRAWN:
            _DRAWN[shape.tag](drawing, shape, placement)
        elif shape.tag in ("text", "attribute"):
            _draw_text(drawing, shape, placement, texts)
    for width, edges in lines.items():
        loops, loose = loops_of(without_repeats(edges)) if joined else ([], edges)
        for loop in loops:
            drawing.polyline([(edge.start, edge.curve) for edge in loop], width, closed=True)
        for edge in loose:
            drawing.polyline([(edge.start, edge.curve), (edge.end, 0.0)], width)


def _shapes(board, layers):
    """(shape, where its drawing stands, what its placeholders say) of all that is on these layers."""
    names = {"DRAWING_NAME": board.keys["documentName"]}
    for shape in (*board.content.iterfind("plain/*"), *board.content.iterfind("signals/signal/*")):
        if int(number(shape, "layer")) in layers:
            yield shape, Placement(), names
    for part in read_parts(board.content):
        attributes = part.element.findall("attribute")
        texts = {one.get("name", "").upper(): one.get("value", "") for one in attributes}
        texts |= {"NAME": part.ref, "VALUE": part.element.get("value", "")}
        smashed = part.element.get("smashed") == "yes"
        for shape in part.package:
            own_place = smashed and shape.tag == "text" and (shape.text or "").startswith(">")
            if shape.get("layer") and part.layer(shape) in layers and not own_place:
                yield shape, part.placement, texts
        for label in attributes if smashed else ():
            if label.get("x") and label.get("display") != "off" and int(number(label, "layer")) in layers:
                yield label, Placement(), texts


def _circle(drawing, circle, placement):
    center, radius = placement.point((number(circle, "x"), number(circle, "y"))), number(circle, "radius")
    width = number(circle, "width")
    # Without a width it is a disc.
    drawing.circle(center, *((radius, width) if width else (radius / 2, radius)))


def _rectangle(drawing, rectangle, placement):
    drawing.polyline([(point, 0.0) for point in rectangle_points(rectangle, placement)], closed=True)


def _polygon(drawing, polygon, placement):
    sense = -1 if placement.mirrored else 1
    corners = [
        (placement.point((number(one, "x"), number(one, "y"))), sense * number(one, "curve"))
        for one in polygon.findall("vertex")
    ]
    drawing.polyline(corners, number(polygon, "width"), closed=True)


_DRAWN = {"circle": _circle, "rectangle": _rectangle, "polygon": _polygon}


def _draw_text(drawing, text, placement, texts):
    content = f">{text.get('name')}" if text.tag == "attribute" else (text.text or "")
    if content.startswith(">"):
        content = texts.get(content[1:].upper(), "")
    place = placement.placed(Placement.of(text))
    degrees, align = place.degrees % 360, text.get("align", "bottom-left")
    if 90 < degrees <= 270 and "S" not in text.get("rot", ""):  # texts never stand on their head
        degrees, align = degrees - 180, _opposite(align)
    turn = -degrees if place.mirrored else degrees
    for line, words in enumerate(content.splitlines()):
        below = Placement(place.x, place.y, degrees, place.mirrored).point((0.0, -1.5 * line * number(text, "size")))
        drawing.text(words, below, number(text, "size"), turn, align, place.mirrored)


def _opposite(align):
    turned = {"bottom": "top", "top": "bottom", "left": "right", "right": "left", "center": "center"}
    return "-".join(turned[side] for side in align.split("-"))
