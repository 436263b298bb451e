"""Which pads the board's copper joins, and what is still to be routed."""

from collections import defaultdict

from board_copper import fixed_copper, gap, poured_copper
from milled_pours import left_by_milling

_TOUCHING_MM = 0.001


def connections(model, zones):
    """{unconnected, splitNets}: how many connections are missing, and the nets whose pads lie on separate pieces.

    `milledApart` of a net says how many pieces there are more than before milling, which Fusion doesn't look at.
    """
    pours = poured_copper(zones)
    left = left_by_milling(pours, model["milledLines"])
    pieces_of = _pad_groups(model, left)
    whole = pieces_of if left == pours else _pad_groups(model, pours)
    split = [
        {
            "net": net,
            "pieces": len(groups),
            "pads": [group[0] for group in groups],
            **({"milledApart": len(groups) - len(whole[net])} if len(groups) > len(whole[net]) else {}),
        }
        for net, groups in sorted(pieces_of.items())
        if len(groups) > 1
    ]
    return {"unconnected": sum(entry["pieces"] - 1 for entry in split), "splitNets": split}


def _pad_groups(model, pours):
    """{net: [[pad, ...], ...]}: the pads of each piece of copper, those without a pad left out."""
    copper = defaultdict(list)
    for piece in fixed_copper(model) + pours:
        if piece.net:
            copper[piece.net].append(piece)
    groups = {}
    for net, of_net in copper.items():
        joined = defaultdict(dict)  # for the order of their keys
        for piece, group in zip(of_net, _joined(of_net)):
            if piece.kind == "pad":
                joined[group][piece.key] = None
        if joined:
            groups[net] = list(map(list, joined.values()))
    return groups


def _joined(copper):
    """For each piece the number of the group that it belongs to."""
    group, first = list(range(len(copper))), {}
    for i, piece in enumerate(copper):
        if piece.record:
            # Pads of one pin count as joined.
            group[i] = first.setdefault(piece.record.get("anyOf") or id(piece.record), i)

    def root(i):
        while group[i] != i:
            group[i] = group[group[i]]
            i = group[i]
        return i

    # From left to right: only pieces that overlap in x are looked at together.
    current = []
    for i in sorted(range(len(copper)), key=lambda i: copper[i].box[0]):
        left = copper[i].box[0] - _TOUCHING_MM
        current = [other for other in current if copper[other].box[2] >= left]
        for other in current:
            if root(i) != root(other) and copper[i].shares_layer(copper[other]):
                if gap(copper[i], copper[other], _TOUCHING_MM) < _TOUCHING_MM:
                    group[root(i)] = root(other)
        current.append(i)
    return [root(i) for i in range(len(copper))]
