"""What a click takes."""

from typing import NamedTuple
from xml.etree.ElementTree import Element

from editor import layers, polygons
from editor.command_line import CommandError
from editor.geometry import NEAR, at, distance, distance_to_line, ends, same, sides

CATCH = 1.27  # mm: farther away a click takes nothing. A guess; in Fusion it depends on the zoom.
_JUNCTION_RADIUS = 0.508


class Item(NamedTuple):
    """`kind` is "wire", "junction", "label", "text", "attribute" or "instance" on a sheet.

    On a board it is "track", "via", "polygon", "drawing" (of no signal), "text", "attribute" or "element".
    """

    kind: str
    element: Element
    owner: Element  # what holds it: a segment, a signal, a part, or the section of the drawing
    distance: float


def pick(editor, point, kinds):
    """The nearest item of these kinds; of several at the same distance the one whose kind stands first."""
    near = [
        Item(kind, element, owner, to(point))
        for kind, element, owner, to in items(editor)
        if kind in kinds and to(point) <= CATCH
    ]
    if not near:
        raise CommandError(f"Nothing to take at ({point.x:g} {point.y:g})")
    return min(near, key=lambda item: (round(item.distance, 3), kinds.index(item.kind)))


def pick_to_delete(editor, point):
    """On a sheet. A junction's dot lies below the wires that it joins: a click on its middle takes a wire.

    Only a dot that joins nothing any more, with fewer than three wire ends on it, can be taken there.
    """
    for kind, junction, segment, to in items(editor):
        if kind != "junction" or to(point) > _JUNCTION_RADIUS:
            continue
        wires = segment.findall("wire")
        on_top = sum(same(end, at(junction)) for wire in wires for end in ends(wire)) < 3
        if on_top or all(distance_to_line(point, *ends(wire)) > NEAR for wire in wires):
            return Item(kind, junction, segment, to(point))
    return pick(editor, point, ["wire", "label", "text", "attribute", "instance"])


def items(editor):
    """Everything that a click can take, as (kind, element, owner, function that tells its distance to a point)."""
    if editor.drawing.kind == "sch":
        return _on_sheet(editor.sheet)
    return _on_board(editor)


def _on_sheet(sheet):
    for segment in sheet.iterfind("*/*/segment"):
        for element in segment:
            if element.tag == "wire":
                yield element.tag, element, segment, _to_line(element)
            elif element.tag in ("junction", "label"):
                yield element.tag, element, segment, _to_origin(element)
    yield from _parts(sheet.find("instances"), "instance")
    for text in sheet.iterfind("plain/text"):
        yield "text", text, sheet.find("plain"), _to_origin(text)


def _on_board(editor):
    """Only what is on a visible layer; a part can always be taken."""
    hidden = hidden_layers(editor)
    board = editor.drawing.content
    found = [*_parts(board.find("elements"), "element")]
    for signal in board.iterfind("signals/signal"):
        for element in signal:
            if element.tag == "wire" and element.get("layer") != str(layers.AIRWIRES):
                found.append(("track", element, signal, _to_line(element)))
            elif element.tag == polygons.POUR:
                found.append(("polygon", element, signal, _to_edge(element)))
            elif element.tag == "via":
                found.append(("via", element, signal, _to_origin(element)))
    plain = board.find("plain")
    for element in [] if plain is None else plain:
        if element.tag in ("wire", "rectangle"):
            found.append(("drawing", element, plain, _to_line(element)))
        elif element.tag in ("circle", "hole"):
            found.append(("drawing", element, plain, _to_rim(element)))
        elif element.tag in polygons.TAGS:
            found.append(("polygon", element, plain, _to_edge(element)))
        elif element.tag == "text":
            found.append(("text", element, plain, _to_origin(element)))
    layer_of_kind = {"via": str(layers.VIAS), "element": None}
    return [item for item in found if layer_of_kind.get(item[0], item[1].get("layer")) not in hidden]


def hidden_layers(editor):
    """Their numbers, as texts."""
    listed = editor.drawing.root.iterfind("drawing/layers/layer")
    return {layer.get("number") for layer in listed if layer.get("visible") == "no"}


def _parts(section, kind):
    for part in [] if section is None else section:
        yield kind, part, section, _to_origin(part)
        for attribute in part.iterfind("attribute"):
            if attribute.get("x") and attribute.get("display") != "off":
                yield "attribute", attribute, part, _to_origin(attribute)


def _to_origin(element):
    return lambda point: distance(point, at(element))


def _to_line(wire):
    return lambda point: distance_to_line(point, *ends(wire))


def _to_rim(circle):
    radius = float(circle.get("radius") or float(circle.get("drill")) / 2)
    return lambda point: abs(distance(point, at(circle)) - radius)


def _to_edge(polygon):
    edges = sides(polygons.ring(polygon))
    return lambda point: min(distance_to_line(point, *edge) for edge in edges)
