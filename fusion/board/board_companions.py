"""What the check engine reads beside the board model: stack, pours, rules, silkscreen and nets of an EAGLE board."""

from collections import defaultdict

from board_geometry import (
    Placement,
    anchor_in_text,
    bounds,
    degrees_within_turn,
    line_pitch,
    rounded,
    rounded_point,
)
from board_parts import body_box
from board_rules import CLEARANCES
from eagle_form import number

SILK_SIDES = {"21": "top", "25": "top", "22": "bottom", "26": "bottom"}
LOOSE_SILK = ("wire", "text", "circle", "rectangle")


def layer_stack(board):
    """The copper layers from the top, with what lies below each."""
    layers = []
    for copper in board.content.findall("stack/copper"):
        layer_id = int(copper.get("layer"))
        layer = board.copper_names[layer_id]
        layers.append(
            {
                "name": board.layer_names.get(layer_id, layer),
                "layer": layer,
                "layerId": layer_id,
                "kind": "signal",
                **_thicknesses(copper, is_last=layer == "B.Cu"),
            }
        )
    thicknesses = [layer[key] for layer in layers for key in ("copperUm", "dielectricUm") if key in layer]
    return {
        "copperLayers": len(layers),
        "totalUm": None if None in thicknesses else rounded(sum(thicknesses)),
        "layers": layers,
        "source": "the board's design rules",
    }


def _thicknesses(copper, is_last):
    """Of the copper, and of the dielectric below it; None where the board doesn't tell it."""
    known = {name: rounded(number(copper, name) * 1000) for name in copper.attrib}
    thicknesses = {"copperUm": known.get("copperMm")}
    if not is_last:
        thicknesses["dielectricUm"] = known.get("dielectricMm")
    if "dk" in known:
        thicknesses["dk1000"] = known["dk"]
    return thicknesses


def design_rules(board):
    rules = board.rules
    records = [
        {"kind": "clearance", "clearanceMm": rules.length(key), "name": " to ".join(kinds), "enabled": True}
        for kinds, key in CLEARANCES.items()
        if rules.length(key) is not None
    ]
    records += [
        {
            "kind": "clearance",
            "clearanceMm": mm,
            "name": f"net class {net_class['name']}",
            "enabled": mm > 0,
            "scope1": net_class["name"] or str(net_class["number"]),
        }
        for net_class in board.classes.rows
        for mm in net_class["clearances"].values()
    ]
    drill = rules.length("msDrill")
    if drill:
        records.append({"kind": "via", "sizeMm": rules.diameter(drill, "Via"), "drillMm": drill})
        records.append({"kind": "hole size", "minMm": drill})
    if rules.length("msWidth") is not None:
        records.append({"kind": "width", "minMm": rules.length("msWidth")})
    return {"rules": records}


def copper_rules(board):
    """What new copper keeps: distances by kind and net class, to the edge and between holes; and the rings of vias."""
    rules = board.rules
    return {
        "edgeMm": rules.edge_clearance,
        "clearances": [{"between": list(kinds), "mm": mm} for kinds, mm in rules.clearances().items()],
        "classes": board.classes.table(),
        "holeWallMm": rules.length("mdDrill", 0.0),
        "viaRings": {"outer": rules.ring("ViaOuter"), "inner": rules.ring("ViaInner")},
    }


def route_limits(board):
    """The largest distances of all that the rules tell: what keeps them from everything is always right."""
    rules = design_rules(board)["rules"]
    clearances = [rule["clearanceMm"] for rule in rules if rule["kind"] == "clearance" and rule["enabled"]]
    return {"clearanceMm": max(clearances, default=0.2), "edgeClearanceMm": board.rules.edge_clearance}


def silk_state(board):
    lines, texts = [], []
    for shape in board.content.findall("plain/*"):
        side = SILK_SIDES.get(shape.get("layer"))
        if side and shape.tag == "wire":
            ends = {name: number(shape, name) for name in ("x1", "y1", "x2", "y2")}
            lines.append({**ends, "width": number(shape, "width"), "side": side})
        elif side and shape.tag == "text":
            texts.append(silk_text(shape))
    return {"components": [_silk_part(part) for part in board.parts], "lines": lines, "texts": texts}


def silk_outside(board):
    """The loose silkscreen that lies wholly outside the box round the outline; None without one."""
    if not board.model["outline"]:
        return None
    left, low, right, top = bounds(board.model["outline"])
    outside = []
    for shape in board.content.iterfind("plain/*"):
        if shape.tag in LOOSE_SILK and shape.get("layer") in ("21", "22"):
            radius, ends = number(shape, "radius"), ("1", "2") if shape.get("x1") else ("",)
            xs, ys = ([number(shape, axis + end) for end in ends] for axis in "xy")
            if not _meet(xs, radius, left, right) or not _meet(ys, radius, low, top):
                outside.append({"kind": shape.tag, "x": xs[0], "y": ys[0]})
    return outside


def _meet(places, radius, start, end):
    return min(places) - radius <= end and max(places) + radius >= start


def silk_text(shape):
    """The row of a loose text."""
    return _label(shape, shape.text or "", Placement.of(shape), SILK_SIDES.get(shape.get("layer")))


def _silk_part(part):
    return {
        "ref": part.ref,
        "pattern": part.element.get("package", ""),
        "x": rounded(part.placement.x),
        "y": rounded(part.placement.y),
        "rotation": degrees_within_turn(part.placement.degrees),
        "side": part.side,
        "body": body_box(part),
        "name": _part_label(part, "NAME", part.ref),
        "comment": _part_label(part, "VALUE", part.element.get("value", "")),
        "smashed": part.element.get("smashed") == "yes",
    }


def _part_label(part, attribute, text):
    """Where the part shows its name or value. A smashed part has its labels as attributes, others in their package."""
    if part.element.get("smashed") == "yes":
        for label in part.element.findall("attribute"):
            if label.get("name") == attribute and label.get("x") is not None:
                shown = label.get("display", "value") != "off" and label.get("layer") in SILK_SIDES
                return {**_label(label, text, Placement.of(label), part.side), "shown": shown}
        return {"text": text, "shown": False}
    for label in part.package.findall("text"):
        if (label.text or "").strip().upper() == f">{attribute}":
            layer = part.layer(label)
            place = part.placement.placed(Placement.of(label))
            return {**_label(label, text, place, part.side), "shown": str(layer) in SILK_SIDES}
    return {"text": text, "shown": False}


def _label(label, text, place, side):
    size, lines = number(label, "size", 1.27), text.splitlines() or [""]
    width = size * max(1, *map(len, lines)) * 0.8
    height = size + (len(lines) - 1) * line_pitch(label, size)
    across, up = anchor_in_text(label)
    left, low = -across * width, -up * height
    # Readers take a text to be aligned at its lower left, so it is told that way.
    x, y = rounded_point(place.point((left, low)))
    corners = [place.point((left + w, low + h)) for w in (0.0, width) for h in (0.0, height)]
    return {
        "text": text,
        "x": x,
        "y": y,
        "size": size,
        "rotation": degrees_within_turn(place.degrees),
        "side": side,
        "box": [round(c, 3) for c in bounds(corners)],
    }


def netlist(board):
    """{net: its pads as REF.PAD}, of those that have any."""
    pads_of = defaultdict(list)
    for (ref, pad), net in board.net_of_pad.items():
        pads_of[net].append(f"{ref}.{pad}")
    return {net: sorted(pads) for net, pads in pads_of.items()}
