"""What a click on a schematic sheet takes."""

from typing import NamedTuple
from xml.etree.ElementTree import Element

from editor.command_line import CommandError
from editor.geometry import NEAR, at, distance, distance_to_line, ends, same

CATCH = 1.27  # mm: farther away a click takes nothing
_JUNCTION_RADIUS = 0.508


class Item(NamedTuple):
    kind: str  # "wire", "junction", "label", "text", "attribute" or "instance"
    element: Element
    owner: Element  # the segment, the instance or the section that holds it
    distance: float


def items(sheet):
    """Everything on the sheet that a click can take, each with the function that tells its distance to a point."""
    for segment in sheet.iterfind("*/*/segment"):
        for element in segment:
            if element.tag == "wire":
                yield element.tag, element, segment, lambda point, wire=element: distance_to_line(point, *ends(wire))
            elif element.tag in ("junction", "label"):
                yield element.tag, element, segment, _to_origin(element)
    for instance in sheet.iterfind("instances/instance"):
        yield "instance", instance, sheet.find("instances"), _to_origin(instance)
        for attribute in instance.iterfind("attribute"):
            if attribute.get("x") and attribute.get("display") != "off":
                yield "attribute", attribute, instance, _to_origin(attribute)
    for text in sheet.iterfind("plain/text"):
        yield "text", text, sheet.find("plain"), _to_origin(text)


def pick(sheet, point, kinds):
    """The nearest item of these kinds; of several at the same distance the one whose kind stands first."""
    near = [
        Item(kind, element, owner, to(point))
        for kind, element, owner, to in items(sheet)
        if kind in kinds and to(point) <= CATCH
    ]
    if not near:
        raise CommandError(f"Nothing to take at ({point.x:g} {point.y:g})")
    return min(near, key=lambda item: (round(item.distance, 3), kinds.index(item.kind)))


def pick_to_delete(sheet, point):
    """A junction's dot lies below the wires that it joins: a click on its middle takes a wire.

    Only a dot that joins nothing any more, with fewer than three wire ends on it, can be taken there.
    """
    for kind, junction, segment, to in items(sheet):
        if kind != "junction" or to(point) > _JUNCTION_RADIUS:
            continue
        wires = segment.findall("wire")
        on_top = sum(same(end, at(junction)) for wire in wires for end in ends(wire)) < 3
        if on_top or all(distance_to_line(point, *ends(wire)) > NEAR for wire in wires):
            return Item(kind, junction, segment, to(point))
    return pick(sheet, point, ["wire", "label", "text", "attribute", "instance"])


def _to_origin(element):
    return lambda point: distance(point, at(element))
