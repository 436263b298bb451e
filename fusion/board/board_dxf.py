"""Layers of the board as DXF files: what is drawn there, on the board and in its footprints, with the texts.

    board_dxf  layers ["F.SilkS", "tDocu", "21", ...], units? "mm" or "in", contours? (joins lines that meet)
               -> files [{layer, name, text, entities}], notes
"""

import re
from dataclasses import replace

from board_arguments import bad_args
from board_geometry import Placement, anchor_in_text, line_pitch
from board_outline import Edge, loops_of, without_repeats
from board_shapes import rectangle_points
from dxf_file import DxfFile
from eagle_board import mirrored_layer
from eagle_form import number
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
    names, units = _read_arguments(args)
    numbers = {name: _layer_numbers(board, name) for name in names}
    files = []
    for name in names:
        drawing = DxfFile(name, units)
        _draw(drawing, board, numbers[name], joined=args.get("contours") is True)
        file = {"name": f"{_file_name(name)}.dxf", "text": drawing.content(), "entities": drawing.entities}
        files.append({"layer": name, **file})
    drawn_only = [name for name in names if numbers[name] & _OPENINGS]
    why = "Fusion makes the pads' openings itself, and they are in no DXF: take masks and stencils from the Gerbers"
    return {"files": files, "notes": [{"drawnOnly": drawn_only, "why": why}] if drawn_only else []}


def _read_arguments(args):
    """(names of layers, units)"""
    layers = args.get("layers")
    names = [str(name) for name in layers if isinstance(name, (str, int))] if isinstance(layers, list) else []
    if not names:
        raise bad_args('layers is ["F.SilkS", "F.Fab", ...]: names or numbers of layers')
    units = args.get("units") or "mm"
    if units not in ("mm", "in"):
        raise bad_args(f"units is mm or in, not {units}")
    return names, units


def _layer_numbers(board, name):
    side, _, kind = name.partition(".")
    if name in _LAYERS:
        return set(_LAYERS[name])
    if side in ("F", "B") and kind in _LAYERS:
        return {mirrored_layer(layer, side == "B") for layer in _LAYERS[kind]}
    found = board.layer_called(name) or board.layer_called(name.removeprefix("L"))
    if found:
        return {found}
    raise Refused("invalid_layer", f"The board has no layer {name}", _hint="F.SilkS, B.Fab ..., or its own: tDocu, 51")


def _file_name(layer):
    return f"L{layer}" if layer.isdigit() else re.sub(r"[^A-Za-z0-9_-]", "_", layer)


# Drawing


def _draw(drawing, board, layers, joined):
    """`joined`: lines that meet become one outline, which has no width."""
    edges_of = {}  # by width
    for shape, placement, texts in _shapes(board, layers):
        if shape.tag == "wire":
            edge = Edge.of(shape, placement)
            if joined:
                edge = replace(edge, width=0.0)
            edges_of.setdefault(edge.width, []).append(edge)
        elif shape.tag in _DRAWN:
            _DRAWN[shape.tag](drawing, shape, placement)
        elif shape.tag in ("text", "attribute"):
            _draw_text(drawing, shape, placement, texts)
    for width, edges in edges_of.items():
        if joined:
            loops, edges = loops_of(without_repeats(edges))
            for loop in loops:
                drawing.polyline([(edge.start, edge.curve) for edge in loop], width, closed=True)
        for edge in edges:
            drawing.polyline([(edge.start, edge.curve), (edge.end, 0.0)], width)


def _shapes(board, layers):
    """(shape, where its drawing stands, {placeholder: text}) of all that is on these layers."""
    texts_of_board = {"DRAWING_NAME": board.keys["documentName"]}
    for shape in (*board.content.iterfind("plain/*"), *board.content.iterfind("signals/signal/*")):
        if int(number(shape, "layer")) in layers:
            yield shape, Placement(), texts_of_board
    for part in board.parts:
        yield from _shapes_of_part(part, layers)


def _shapes_of_part(part, layers):
    """A smashed part shows its name, value and attributes where these stand, and not where its package has them."""
    attributes = part.element.findall("attribute")
    texts = {one.get("name", "").upper(): one.get("value", "") for one in attributes}
    texts |= {"NAME": part.ref, "VALUE": part.element.get("value", "")}
    is_smashed = part.element.get("smashed") == "yes"
    for shape in part.package:
        is_placeholder = shape.tag == "text" and (shape.text or "").startswith(">")
        if shape.get("layer") and part.layer(shape) in layers and not (is_smashed and is_placeholder):
            yield shape, part.placement, texts
    if is_smashed:
        for label in attributes:
            is_shown = label.get("x") and label.get("display") != "off"
            if is_shown and int(number(label, "layer")) in layers:
                yield label, Placement(), texts


def _circle(drawing, circle, placement):
    center = placement.point((number(circle, "x"), number(circle, "y")))
    radius, width = number(circle, "radius"), number(circle, "width")
    if not width:  # a disc, drawn as a ring that reaches from its middle to its edge
        radius, width = radius / 2, radius
    drawing.circle(center, radius, width)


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
    degrees, align, (_, up) = place.degrees % 360, text.get("align", "bottom-left"), anchor_in_text(text)
    may_stand_on_its_head = "S" in text.get("rot", "")
    if 90 < degrees <= 270 and not may_stand_on_its_head:
        degrees, align, up = degrees - 180, _opposite(align), 1 - up
    anchor, size = Placement(place.x, place.y, degrees, place.mirrored), number(text, "size")
    lines, pitch = content.splitlines(), line_pitch(text, size)
    for index, line in enumerate(lines):
        above = (1 - up) * (len(lines) - 1) - index
        drawing.text(line, anchor.point((0.0, above * pitch)), size, anchor.turn, align, place.mirrored)


def _opposite(align):
    turned = {"bottom": "top", "top": "bottom", "left": "right", "right": "left", "center": "center"}
    return "-".join(turned[side] for side in align.split("-"))
