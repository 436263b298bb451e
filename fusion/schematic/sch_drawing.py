"""What a sheet looks like, for the check engine: mm with y pointing down, as on a screen."""

import math

from board_geometry import Placement, bounds, turned
from sch_geometry import at, distance_to_line, ends, nearest_on_line, rounded, same
from sch_library import transform
from sch_sheet import all_sheets

PIN_LENGTHS = {"point": 0.0, "short": 2.54, "middle": 5.08, "long": 7.62}


def sheet_drawing(design):
    return [_drawing(design, sheet) for sheet in all_sheets(design)]


def _drawing(design, sheet):
    pins, power = [], []
    for pin in sheet.pins:
        part = design.lib.parts[pin["ref"]]
        if design.lib.is_supply(part):
            power.append({"text": part.get("value") or part.get("deviceset"), "kind": "power", "at": _down(pin["at"])})
        else:
            pins.append({"ref": pin["ref"], "number": pin["number"] or pin["pin"], "at": _down(pin["at"])})
    return {
        "sheet": str(sheet.number),
        "wires": [{"a": _down(wire.start), "b": _down(wire.end)} for wire in sheet.wires],
        "buses": [{"a": _down(wire.start), "b": _down(wire.end)} for wire in sheet.buses],
        "junctions": [_down(point) for segment in sheet.segments for point in _joined_points(segment.element)],
        "noConnects": [],
        "labels": _labels(sheet) + power,
        "pins": pins,
        "symbols": [row for instance in sheet.instances if (row := _symbol(design, instance))],
    }


def _down(point):
    return rounded((point[0], -point[1]))


def _joined_points(segment):
    """The drawn junctions, and every wire end on the middle of another wire: EAGLE joins those as well."""
    wires = [ends(wire) for wire in segment.findall("wire")]
    points = [at(junction) for junction in segment.findall("junction")]
    for end in (end for wire in wires for end in wire):
        if any(distance_to_line(end, a, b) <= 1e-3 and not same(end, a) and not same(end, b) for a, b in wires):
            points.append(end)
    return [point for i, point in enumerate(points) if not any(same(point, before) for before in points[:i])]


def _labels(sheet):
    """Each on its wire. EAGLE lets the text stand elsewhere, since a label belongs to its segment."""
    rows = []
    for segment in sheet.segments:
        wires = [ends(wire) for wire in segment.element.findall("wire")]
        for label in segment.element.findall("label"):
            point = at(label)
            if wires:
                point = min((nearest_on_line(point, *wire) for wire in wires), key=lambda on: math.dist(on, at(label)))
            kind = "global" if label.get("xref") == "yes" else "local"
            rows.append({"text": segment.net, "kind": kind, "at": _down(point)})
    return rows


def _symbol(design, instance):
    """None for a supply symbol, and for one without anything drawn."""
    part = design.lib.parts.get(instance.get("part"))
    symbol = design.lib.symbol_of(instance)
    if symbol is None or design.lib.is_supply(part):
        return None
    points = [transform(instance, point) for point in outline_points(symbol)]
    if not points:
        return None
    name, gate = part.get("name"), instance.get("gate")
    x1, y1, x2, y2 = bounds(points)
    ref = f"{name}.{gate}" if len(design.lib.gates(part)) > 1 else name
    return {"ref": ref, "box": rounded((x1, -y2, x2, -y1))}


def outline_points(symbol):
    """Points of the symbol's own drawing whose box holds all of it but its texts."""
    points = body_points(symbol)
    for pin in symbol.findall("pin"):
        length = PIN_LENGTHS.get(pin.get("length", "long"), PIN_LENGTHS["long"])
        x, y = at(pin)
        dx, dy = turned((length, 0.0), Placement.of(pin).degrees)
        points += [(x, y), (x + dx, y + dy)]
    return points


def body_points(symbol):
    """The same without its pins."""
    points = []
    for wire in symbol.findall("wire"):
        points += ends(wire)
    for rectangle in symbol.findall("rectangle"):
        (x1, y1), (x2, y2) = ends(rectangle)
        points += [(x1, y1), (x2, y1), (x2, y2), (x1, y2)]
    for circle in symbol.findall("circle"):
        (x, y), radius = at(circle), float(circle.get("radius"))
        points += [(x + dx * radius, y + dy * radius) for dx in (-1, 1) for dy in (-1, 1)]
    for polygon in symbol.findall("polygon"):
        points += [at(vertex) for vertex in polygon.findall("vertex")]
    return points
