"""Reads of one sheet. Positions are in mm with y up.

  sch_items         kinds? [wires, buses, busEntries, labels, powerPorts, junctions, noConnects, texts, sheets] -> one
                    list for each kind, counts
  sch_pins          references? (or refs), connections? -> pins, count, notOnThisSheet?, withoutPins?
  sch_trace_point   at [x, y], toleranceMm? -> items, nets, crossingWithoutJunction, nearest
  sch_page          -> paper, widthMm, heightMm, orientation, frame, titleBlock, changed
  sch_sheet_pins    sheetSymbol?, validate? -> pins, problems, added, saved
"""

import math
from typing import NamedTuple

from board_geometry import bounds
from sch_arguments import names_of, number_of, point_of
from sch_geometry import at, rounded, same
from sch_library import named, transform
from sch_reading import sfail
from sch_sheet import degrees, pin_key, pin_name, pins_on, point_id, sheet_with, wire_id

# What a page could be told to be: a request with any of these wants to change it.
PAGE_KEYS = ("paper", "orientation", "widthMm", "heightMm", "title", "date", "rev", "company", "comments")
_PAPERS = {
    "A4": (297, 210),
    "A3": (420, 297),
    "A2": (594, 420),
    "A1": (841, 594),
    "A0": (1189, 841),
    "A": (279.4, 215.9),
    "B": (431.8, 279.4),
    "C": (558.8, 431.8),
    "D": (863.6, 558.8),
    "E": (1117.6, 863.6),
}


# Items


def sch_items(design, sheet, args):
    kinds = names_of(args.get("kinds")) or list(_KINDS)
    unknown = [kind for kind in kinds if kind not in _KINDS]
    if unknown:
        sfail("bad_args", f"kinds has {', '.join(unknown)}: the kinds are {', '.join(_KINDS)}")
    found = {kind: [{**row, "sheet": sheet.number} for row in _KINDS[kind](design, sheet)] for kind in kinds}
    return {**found, "counts": {kind: len(rows) for kind, rows in found.items()}}


def _wires(design, sheet):
    return [{"id": w.id, "net": w.net, "from": rounded(w.start), "to": rounded(w.end)} for w in sheet.wires]


def _buses(design, sheet):
    return [{"id": w.id, "bus": w.net, "from": rounded(w.start), "to": rounded(w.end)} for w in sheet.buses]


def bus_entries(sheet):
    """Fusion has no entries of its own: they are short wires at 45 degrees with an end on a bus."""
    rows = []
    for wire in sheet.wires:
        dx, dy = abs(wire.end[0] - wire.start[0]), abs(wire.end[1] - wire.start[1])
        if dx <= 1e-6 or abs(dx - dy) > 1e-6:
            continue
        for on_bus, other in ((wire.start, wire.end), (wire.end, wire.start)):
            if any(bus.distance(on_bus) <= 1e-4 for bus in sheet.buses):
                entry = wire_id("entry", wire.start, wire.end)
                rows.append({"id": entry, "net": wire.net, "at": rounded(on_bus), "end": rounded(other)})
                break
    return rows


def _labels(design, sheet):
    rows = [
        {
            "id": label.id,
            "text": label.net,
            "net": label.net,
            "kind": "global" if label.xref == "yes" else "local",
            "at": rounded(label.at),
            "rotation": degrees(label.element),
            "onBus": label.bus,
        }
        for label in sheet.labels
    ]
    for segment in sheet.segments:
        for port in segment.element.findall("portref"):
            instance, name = port.get("moduleinst"), port.get("port")
            rows.append(
                {
                    "id": f"port:{instance}:{name}",
                    "text": segment.net,
                    "kind": "hierarchical",
                    "at": None,
                    "rotation": None,
                    "onBus": segment.bus,
                    "moduleinst": instance,
                    "port": name,
                }
            )
    return rows


def _power_ports(design, sheet):
    rows = []
    for instance in sheet.instances:
        part = design.lib.parts.get(instance.get("part"))
        if part is None or not design.lib.is_supply(part):
            continue
        ref = part.get("name")
        pins = [pin for pin in sheet.pins if (pin["ref"], pin["gate"]) == (ref, instance.get("gate"))]
        where, net = (pins[0]["at"], pins[0]["net"]) if pins else (rounded(at(instance)), None)
        text = part.get("value") or part.get("deviceset")
        rows.append({"id": f"power:{ref}", "ref": ref, "net": net or text, "at": where, "text": text})
    return rows


def _junctions(design, sheet):
    return [{"id": point_id("junction", point), "net": net, "at": rounded(point)} for net, point in sheet.junctions]


def _texts(design, sheet):
    return [
        {
            "id": text.id,
            "text": text.text,
            "at": rounded(text.at),
            "sizeMm": float(text.element.get("size", 1.778)),
            "rotation": degrees(text.element),
            "layer": int(text.element.get("layer", 97)),
        }
        for text in sheet.texts
    ]


def _module_instances(design, sheet):
    rows = []
    for instance in sheet.element.findall("moduleinsts/moduleinst"):
        name, module = instance.get("name"), instance.get("module")
        rows.append(
            {
                "id": f"sheet:{name}",
                "name": name,
                "module": module,
                "at": rounded(at(instance)),
                "sizeMm": module_size(named(design.schematic, "modules/module", module)),
            }
        )
    return rows


def module_size(module):
    return [0.0, 0.0] if module is None else [float(module.get("dx", 0)), float(module.get("dy", 0))]


_KINDS = {
    "wires": _wires,
    "buses": _buses,
    "busEntries": lambda design, sheet: bus_entries(sheet),
    "labels": _labels,
    "powerPorts": _power_ports,
    "junctions": _junctions,
    "noConnects": lambda design, sheet: [],  # EAGLE has no such marker: an unused pin has the direction "nc"
    "texts": _texts,
    "sheets": _module_instances,
}


# Pins


def sch_pins(design, sheet, args):
    wanted = names_of(args.get("references") or args.get("refs"))
    placed = {instance.get("part") for instance in sheet.instances}
    missing = [name for name in wanted if name not in placed]
    if wanted and missing == wanted:
        names = ", ".join(wanted)
        sfail("designator_not_found", f"No part {names} on sheet {sheet.number}{sheet.elsewhere(*wanted)}")
    rows = [dict(pin) for pin in sheet.pins if not wanted or pin["ref"] in wanted]
    if args.get("connections") is not False:
        for row in rows:
            row.update(_connections(sheet, row))
    pinless = [name for name in wanted if name in placed and not any(row["ref"] == name for row in rows)]
    return {
        "pins": rows,
        "count": len(rows),
        **({"notOnThisSheet": missing} if missing else {}),
        **({"withoutPins": pinless} if pinless else {}),
        "_hint": "pin is the symbol pin name and number the pad(s) it maps to; at is the connection point (mm, y up); "
        "side is where it leaves the body. connectedPins are the pins on the same wire segment. name is what the edits "
        "take as pin: with its gate where the name alone could mean another pin.",
    }


def _connections(sheet, row):
    key = pin_key(row)
    for segment in sheet.segments:
        pins = pins_on(segment.element)
        if key in pins:
            wires = [wire for wire in sheet.all_wires if wire.segment is segment.element and wire.passes(row["at"])]
            return {
                "wires": [wire.id for wire in wires],
                "labels": [segment.net] if segment.element.find("label") is not None else [],
                "connectedPins": [sheet.lib.pin_name(*pin) for pin in pins if pin != key],
            }
    return {"wires": [], "labels": [], "connectedPins": []}


# What is joined at a point


class _Seen(NamedTuple):
    distance: float
    bus: bool
    item: dict


def sch_trace_point(design, sheet, args):
    point = point_of(args.get("at"), "at is [x, y] in mm")
    tolerance = number_of(args, "toleranceMm", "toleranceMm is a number", 0.01)

    def here_on(one):
        return [seen for seen in _seen_from(one, point, tolerance) if seen.distance <= tolerance]

    def named_on(one):
        return {f"at {point[0]:g},{point[1]:g}": [seen.item["net"] or seen.item["id"] for seen in here_on(one)]}

    sheet = sheet_with(design, args, named_on)
    here = here_on(sheet)
    joined = {(seen.item["net"], seen.bus) for seen in here if seen.item["net"] is not None}
    return {
        "sheet": sheet.number,
        "items": [seen.item for seen in here],
        "nets": [_net_at(design, sheet, net, bus) for net, bus in sorted(joined)],
        # They touch on the screen, but no junction joins them.
        "crossingWithoutJunction": len({seen.item["net"] for seen in here if seen.item["kind"] == "wire"}) > 1,
        "nearest": None if here else _nearest(_seen_from(sheet, point, tolerance)),
    }


def _seen_from(sheet, point, tolerance):
    """All lines, marks and pins of the sheet."""
    lines = [_wire_seen(wire, point, tolerance) for wire in sheet.all_wires]
    marks = [
        _Seen(math.dist(where, point), False, {"kind": "junction", "id": point_id("junction", where), "net": net})
        for net, where in sheet.junctions
    ] + [
        _Seen(math.dist(label.at, point), label.bus, {"kind": "label", "id": label.id, "net": label.net})
        for label in sheet.labels
    ]
    pins = [
        _Seen(
            math.dist(pin["at"], point),
            False,
            {"kind": "pin", "id": pin_name(pin), "number": pin["number"], "net": pin["net"]},
        )
        for pin in sheet.pins
    ]
    return lines + marks + pins


def _wire_seen(wire, point, tolerance):
    at_end = same(wire.start, point, tolerance) or same(wire.end, point, tolerance)
    item = {"kind": "bus" if wire.bus else "wire", "id": wire.id, "net": wire.net, "atEnd": at_end}
    return _Seen(wire.distance(point), wire.bus, item)


def _nearest(seen_from_there):
    """Of the wires, buses and pins."""
    candidates = [seen for seen in seen_from_there if seen.item["kind"] in ("wire", "bus", "pin")]
    if not candidates:
        return None
    names = ("kind", "id", "net")
    nearest = min(candidates, key=lambda seen: (seen.distance, *(seen.item[name] or "" for name in names)))
    return {**{name: nearest.item[name] for name in names}, "distanceMm": round(nearest.distance, 4)}


def _net_at(design, sheet, net, bus):
    path = "busses/bus" if bus else "nets/net"
    return {
        "name": net,
        "bus": bus,
        "pins": [] if bus else [pin_name(pin) for pin in sheet.pins if pin["net"] == net],
        "sheets": [number for number, one in enumerate(design.sheets, 1) if named(one, path, net) is not None],
    }


# The page


def sch_page(design, sheet, args):
    if any(key in args for key in PAGE_KEYS):
        sfail("unsupported", "Setting the page is not built yet in the Velquin: this answers the page as it is")
    frame = frame_of(design, sheet)
    paper = width = height = orientation = None
    if frame:
        x1, y1, x2, y2 = frame["rect"]
        width, height = round(x2 - x1, 4), round(y2 - y1, 4)
        orientation = "landscape" if width >= height else "portrait"
        paper = _paper(width, height)
    attributes = design.lib.global_attributes
    return {
        "paper": paper,
        "widthMm": width,
        "heightMm": height,
        "orientation": orientation,
        "frame": frame,
        "titleBlock": {
            "title": attributes.get("DRAWING_NAME") or attributes.get("TITLE"),
            "rev": attributes.get("REVISION") or attributes.get("REV"),
            "date": attributes.get("DATE"),
            "company": attributes.get("COMPANY") or attributes.get("AUTHOR"),
            "attributes": attributes,
        },
        "changed": False,
    }


def frame_of(design, sheet):
    for instance in sheet.instances:
        symbol = design.lib.symbol_of(instance)
        frame = None if symbol is None else symbol.find("frame")
        if frame is not None:
            corners = [transform(instance, at(frame, "x1", "y1")), transform(instance, at(frame, "x2", "y2"))]
            return {
                "ref": instance.get("part"),
                "symbol": symbol.get("name"),
                "deviceset": design.lib.parts[instance.get("part")].get("deviceset"),
                "rect": rounded(bounds(corners)),
            }
    return None


def _paper(width, height):
    for name, (long, short) in _PAPERS.items():
        if any(abs(width - w) <= 8 and abs(height - h) <= 8 for w, h in ((long, short), (short, long))):
            return name
    return None


# Module instances


def sch_sheet_pins(design, sheet, args):
    if args.get("action", "list") != "list" or "import" in args:
        sfail(
            "unsupported",
            "Fusion sheet symbols are module instances whose pins are the module ports: add, rename or delete the port "
            "in the module (Fusion's PORT command); this verb lists and validates",
        )
    wanted = str(args.get("sheetSymbol") or "").removeprefix("sheet:")
    wired = {
        (port.get("moduleinst"), port.get("port"))
        for segment in sheet.segments
        for port in segment.element.findall("portref")
    }
    pins, problems = [], []
    for instance in sheet.element.findall("moduleinsts/moduleinst"):
        name = instance.get("name")
        if wanted and name != wanted:
            continue
        module = named(design.schematic, "modules/module", instance.get("module"))
        if module is None:
            problems.append({"sheetSymbol": name, "pin": None, "problem": "no_module"})
            continue
        for port in ports_of(module):
            connected = (name, port["name"]) in wired
            pins.append({"id": f"port:{name}:{port['name']}", "sheetSymbol": name, **port, "connected": connected})
            if args.get("validate") and not connected:
                problems.append({"sheetSymbol": name, "pin": port["name"], "problem": "not_wired"})
    return {"pins": pins, "added": [], "problems": problems, "saved": False}


def ports_of(module):
    return [
        {
            "name": port.get("name"),
            "kind": port.get("direction", "io"),
            "side": port.get("side"),
            "coord": float(port.get("coord", 0)),
        }
        for port in module.findall("ports/port")
    ]


SHEET_READS = {
    "sch_items": sch_items,
    "sch_page": sch_page,
    "sch_pins": sch_pins,
    "sch_sheet_pins": sch_sheet_pins,
    "sch_trace_point": sch_trace_point,
}
