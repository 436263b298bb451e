"""What the check engine reads beside the board model, as far as the EAGLE board holds it."""

from board_geometry import Placement, bounds, degrees_within_turn, rounded, rounded_point
from board_model import board_model, polygon_record
from board_parts import body_box, read_parts
from board_rules import CLEARANCES, DesignRules, NetClasses
from eagle_form import number

_SILK_SIDES = {"21": "top", "25": "top", "22": "bottom", "26": "bottom"}


def check_inputs(drawing, model=None):
    """Everything that the check engine reads and that the board file holds."""
    board = drawing.find("board")
    rules = design_rules(board)
    return {
        "board": model or board_model(board),
        "stack": layer_stack(drawing),
        "pours": pour_state(board),
        "rules": {**rules, **copper_rules(board)},
        "routeLimits": route_limits(board, rules),
        "silk": silk_state(board),
        "netlist": netlist(board),
    }


def layer_stack(drawing):
    """`drawing` is the element around the board, which names the layers."""
    rules = DesignRules(drawing.find("board"))
    names = {layer.get("number"): layer.get("name") for layer in drawing.findall("layers/layer")}
    layers = []
    for copper in drawing.findall("board/stack/copper"):
        layer_id = int(copper.get("layer"))
        layer = {
            "name": names.get(str(layer_id), rules.copper_layer(layer_id)),
            "layer": rules.copper_layer(layer_id),
            "layerId": layer_id,
            "kind": "signal",
        }
        layers.append(layer | _build(copper, is_last=layer_id == rules.copper_numbers[-1]))
    thicknesses = [layer[key] for layer in layers for key in ("copperUm", "dielectricUm") if key in layer]
    return {
        "copperLayers": len(layers),
        "totalUm": None if None in thicknesses else rounded(sum(thicknesses)),
        "layers": layers,
        "source": "the board's design rules",
    }


def _build(copper, is_last):
    """A thickness that the board doesn't tell is None."""
    known = {name: rounded(number(copper, name) * 1000) for name in copper.attrib}
    below = {} if is_last else {"dielectricUm": known.get("dielectricMm")}
    return {"copperUm": known.get("copperMm"), **below, **({"dk1000": known["dk"]} if "dk" in known else {})}


def pour_state(board):
    """The pours as drawn, and the copper that was computed from them, when the file has it: one fill an island."""
    rules = DesignRules(board)
    drawn = [(signal.get("name", ""), shape) for signal in board.findall("signals/signal") for shape in signal]
    drawn += [("", shape) for shape in board.findall("plain/*")]
    zones = []
    for net, shape in drawn:
        layer_id = int(number(shape, "layer"))
        is_pour = shape.tag == "polygon" and shape.get("pour") != "cutout" and not shape.get("fixed")
        if is_pour and rules.copper_layer(layer_id):
            on_layer = {"layer": rules.copper_layer(layer_id), "layerId": layer_id, "net": net}
            fills = [_fill(fill) for fill in shape.findall("fill")]
            switches = {"thermals": shape.get("thermals") != "no", "orphans": shape.get("orphans") == "yes"}
            drawing = polygon_record(shape, on_layer, "pour")
            zones.append({**drawing, **switches, "filled": bool(fills), "fills": fills})
    return {"zones": zones}


def _fill(fill):
    # Tens of thousands of corners, with straight edges between them.
    outline, *holes = ([[float(one.get("x")), float(one.get("y"))] for one in ring] for ring in fill)
    return {"outline": outline, "holes": holes}


def design_rules(board):
    rules = DesignRules(board)
    records = [
        {"kind": "clearance", "clearanceMm": rules.length(key), "name": " to ".join(kinds), "enabled": True}
        for kinds, key in CLEARANCES.items()
        if rules.length(key) is not None
    ]
    for net_class in board.findall("classes/class"):
        for clearance in net_class.findall("clearance"):
            name = net_class.get("name", "")
            records.append(
                {
                    "kind": "clearance",
                    "clearanceMm": number(clearance, "value"),
                    "name": f"net class {name}",
                    "enabled": number(clearance, "value") > 0,
                    "scope1": name or net_class.get("number", ""),
                }
            )
    drill = rules.length("msDrill")
    if drill:
        records.append({"kind": "via", "sizeMm": rules.diameter(drill, "Via"), "drillMm": drill})
        records.append({"kind": "hole size", "minMm": drill})
    if rules.length("msWidth") is not None:
        records.append({"kind": "width", "minMm": rules.length("msWidth")})
    return {"rules": records}


def copper_rules(board):
    """What new copper keeps: distances by kind and net class, to the edge and between holes; and the rings of vias."""
    rules = DesignRules(board)
    return {
        "edgeMm": rules.edge_clearance,
        "clearances": [{"between": list(kinds), "mm": mm} for kinds, mm in rules.clearances().items()],
        "classes": NetClasses(board).table(),
        "holeWallMm": rules.length("mdDrill", 0.0),
        "viaRings": {"outer": rules.ring("ViaOuter"), "inner": rules.ring("ViaInner")},
    }


def route_limits(board, rules):
    """The largest distances: what keeps them from everything is always right."""
    clearances = [r["clearanceMm"] for r in rules["rules"] if r["kind"] == "clearance" and r["enabled"]]
    return {"clearanceMm": max(clearances, default=0.2), "edgeClearanceMm": DesignRules(board).edge_clearance}


def silk_state(board):
    lines, texts = [], []
    for shape in board.findall("plain/*"):
        side = _SILK_SIDES.get(shape.get("layer"))
        if side and shape.tag == "wire":
            ends = {name: number(shape, name) for name in ("x1", "y1", "x2", "y2")}
            lines.append({**ends, "width": number(shape, "width"), "side": side})
        elif side and shape.tag == "text":
            texts.append(_label(shape, shape.text or "", Placement.of(shape), side))
    return {"components": [_silk_part(part) for part in read_parts(board)], "lines": lines, "texts": texts}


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
    """A smashed part has its labels as attributes of its own, another one those of its package."""
    if part.element.get("smashed") == "yes":
        for label in part.element.findall("attribute"):
            if label.get("name") == attribute and label.get("x") is not None:
                shown = label.get("display", "value") != "off" and label.get("layer") in _SILK_SIDES
                return {**_label(label, text, Placement.of(label), part.side), "shown": shown}
        return {"text": text, "shown": False}
    for label in part.package.findall("text"):
        if (label.text or "").strip().upper() == f">{attribute}":
            layer = part.layer(label)
            place = part.placement.placed(Placement.of(label))
            return {**_label(label, text, place, part.side), "shown": str(layer) in _SILK_SIDES}
    return {"text": text, "shown": False}


def _label(label, text, place, side):
    size = number(label, "size", 1.27)
    width = size * max(len(text), 1) * 0.8
    align = label.get("align", "bottom-left")
    left = -width if "right" in align else 0.0 if "left" in align else -width / 2
    low = -size if "top" in align else 0.0 if "bottom" in align else -size / 2
    # Readers take a text to be aligned at its lower left, so it is told that way.
    x, y = rounded_point(place.point((left, low)))
    corners = [place.point((left + w, low + h)) for w in (0.0, width) for h in (0.0, size)]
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
    """Every net with its pads as REF.PAD."""
    return {
        "nets": {
            signal.get("name", ""): sorted(f"{c.get('element')}.{c.get('pad')}" for c in signal.findall("contactref"))
            for signal in board.findall("signals/signal")
            if signal.find("contactref") is not None
        }
    }
