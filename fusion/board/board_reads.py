"""Reads of the open board. Each takes the board and the arguments, and answers what it adds to the board's keys.

    routing_state  -> the board model, unconnected, splitNets; its `parts` are for the bill, which says who is bought
                   (eda-checks/fabrication/bom_records.h)
    check_inputs   -> board, stack, pours, rules, routeLimits, silk: all that the check engine reads, from one copy
    board_source   -> source: the board's EAGLE XML; drawing: another one when anything that is drawn has changed
    read_board     sections? "components,nets,layers,copper,rules,occupancy,outline", limit? (rows of each list)
                   -> counts, data {section: ...}
    layer_stack    -> copperLayers, totalUm, layers
    pour_state     -> zones, each with the copper that Fusion computed for it
    silk_state     -> components, lines, texts
    read_rules     -> rules
    netlist        -> nets {net: ["U1.3", ...]}, netCount
    net_classes    -> count, classes [{name, number, widthMm, drillMm, clearances, nets}]
    diff_pairs     pos?, neg?: whether these two are a pair -> count, pairs [{name, pos, neg}]
"""

from collections import Counter

from board_arguments import limit_in, texts
from board_companions import design_rules, layer_stack, netlist, silk_state
from refusals import Refused


def read_routing_state(board, args):
    return {
        **board.model,
        **board.connections,
        "_hint": "unconnected counts the connections still to route, as the copper is; splitNets names the nets whose "
        "pads lie on separate pieces. A pour joins its net once it is poured (fusion_repour).",
    }


def read_netlist(board, args):
    nets = netlist(board)
    return {
        "nets": nets,
        "netCount": len(nets),
        "source": "the board (Fusion keeps board and schematic in sync): Designator.Pad",
        "_hint": "Every net with its pads as Designator.Pad. Compare with the schematic intent, or feed it to a "
        "schematic review.",
    }


def read_diff_pairs(board, args):
    """Fusion makes a pair of the nets NAME_P and NAME_N."""
    names = set(board.model["nets"])
    pairs = [
        {"name": name.removesuffix("_P"), "pos": name, "neg": f"{name.removesuffix('_P')}_N"}
        for name in board.model["nets"]
        if name.endswith("_P") and f"{name.removesuffix('_P')}_N" in names
    ]
    pos, neg = args.get("pos"), args.get("neg")
    if (pos or neg) and (pos, neg) not in [(pair["pos"], pair["neg"]) for pair in pairs]:
        raise Refused(
            "not_supported",
            f"{pos} and {neg} are no pair to Fusion: it pairs nets by their names, NAME_P with NAME_N",
            _hint="Give them such names in the schematic; the board follows.",
        )
    return {"count": len(pairs), "pairs": pairs}


# read_board


def read_sections(board, args):
    names = [name.strip() for text in texts(args, "sections") for name in text.split(",") if name.strip()]
    unknown = [name for name in names if name not in _SECTIONS]
    if unknown:
        raise Refused("bad_args", f"No section {unknown[0]}: sections are {', '.join(_SECTIONS)}")
    limit = limit_in(args, None)
    data = {name: _cut_lists(_SECTIONS[name](board), limit) for name in names or _SECTIONS}
    return {"counts": board.model["counts"], "data": data}


def _cut_lists(section, limit):
    return {key: value[:limit] if isinstance(value, list) else value for key, value in section.items()}


def _members(*names):
    """A section that has these members of the board model."""
    return lambda board: {name: board.model[name] for name in names}


def _rule_rows(board):
    return {**design_rules(board), "parameters": board.rules.values}


def _occupancy(board):
    """How much is drawn on each layer, footprints included; holes go through all of them and count nowhere."""
    drawn = Counter(layer for _, layer in board.shapes())
    rows = [
        {"layerId": layer, "name": board.name_of_layer(layer), "primitives": count}
        for layer, count in sorted(drawn.items())
    ]
    copper = [row for row in rows if row["layerId"] in board.copper_names]
    return {"copperLayersInUse": copper, "layersWithPrimitives": rows}


_SECTIONS = {
    "components": _members("components", "parts"),
    "nets": _members("nets"),
    "layers": _members("copperLayers"),
    "copper": _members("pads", "tracks", "arcs", "vias", "polygons"),
    "rules": _rule_rows,
    "occupancy": _occupancy,
    "outline": _members("outline", "outlineClosed", "outlineProblem", "outlineCutouts"),
}

READS = {
    "routing_state": read_routing_state,
    "check_inputs": lambda board, args: board.check_inputs(),
    "board_source": lambda board, args: {"source": board.source.decode("utf-8"), "drawing": board.drawing()},
    "read_board": read_sections,
    "layer_stack": lambda board, args: layer_stack(board),
    "pour_state": lambda board, args: {"zones": board.zones},
    "silk_state": lambda board, args: silk_state(board),
    "read_rules": lambda board, args: design_rules(board),
    "netlist": read_netlist,
    "net_classes": lambda board, args: {"count": len(board.classes.rows), "classes": board.classes.rows},
    "diff_pairs": read_diff_pairs,
}
