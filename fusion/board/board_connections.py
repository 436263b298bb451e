"""Which pads the board's copper joins, and what is still to be routed."""

from collections import defaultdict

from board_copper import fixed_copper, gap, poured_copper
from clusters import Clusters
from milled_pours import left_by_milling

_TOUCHING_MM = 0.001


def connections(model, zones):
    """{unconnected, splitNets}: how many connections are missing, and the nets whose pads lie on separate pieces.

    `milledApart` of a net says how many pieces there are more than before milling, which Fusion doesn't look at.
    """
    pours = poured_copper(zones)
    milled_pours = left_by_milling(pours, model["milledLines"])
    pieces_of = _pads_of_pieces(model, milled_pours)
    before_milling = pieces_of if milled_pours == pours else _pads_of_pieces(model, pours)
    split = []
    for net, pieces in sorted(pieces_of.items()):
        if len(pieces) == 1:
            continue
        entry = {"net": net, "pieces": len(pieces), "pads": [pads[0] for pads in pieces]}
        milled_apart = len(pieces) - len(before_milling[net])
        if milled_apart > 0:
            entry["milledApart"] = milled_apart
        split.append(entry)
    return {"unconnected": sum(entry["pieces"] - 1 for entry in split), "splitNets": split}


def _pads_of_pieces(model, pours):
    """{net: [[pad, ...], ...]}: the pads on each piece of the net's copper. Pieces without a pad are left out."""
    copper_of = defaultdict(list)
    for copper in fixed_copper(model) + pours:
        if copper.net:
            copper_of[copper.net].append(copper)
    pieces_of = {}
    for net, copper in copper_of.items():
        joined = _joined(copper)
        pads = defaultdict(list)  # by what stands for their piece
        for index, shape in enumerate(copper):
            if shape.kind == "pad":
                pads[joined.of(index)].append(shape.key)
        if pads:
            # A pad is there once for each size that it has on the layers.
            pieces_of[net] = [list(dict.fromkeys(keys)) for keys in pads.values()]
    return pieces_of


def _joined(copper):
    """What hangs together, by the places in the list."""
    joined = Clusters()
    first_of = {}
    for index, shape in enumerate(copper):
        if shape.record:
            # One record can be several shapes. Pads of one pin count as joined.
            key = shape.record.get("anyOf") or id(shape.record)
            joined.join(index, first_of.setdefault(key, index))

    # From left to right: only what overlaps in x is looked at together.
    near = []
    for index in sorted(range(len(copper)), key=lambda i: copper[i].box[0]):
        shape = copper[index]
        near = [other for other in near if copper[other].box[2] >= shape.box[0] - _TOUCHING_MM]
        for other in near:
            if joined.of(index) != joined.of(other) and shape.shares_layer(copper[other]):
                if gap(shape, copper[other], _TOUCHING_MM) < _TOUCHING_MM:
                    joined.join(index, other)
        near.append(index)
    return joined
