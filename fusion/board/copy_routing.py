"""Routes further channels of a circuit like the first one, once their parts stand like its parts.

    copy_routing  source ["R1", "U1", ...], targets [["R11", "U11", ...], ...] each in the same order, anchor? (a part
                  of the source; the first) -> copied [{target, tracks, vias}], unconnected

Of nets that also leave the channel, such as supplies, the copper within the box round its pads is copied. Arcs, and
vias that don't go through the whole board, are left out; `_hint` then says so. A channel on the other side of the board
is the mirror image of the source, with its layers in reverse.
"""

import math

from board_arguments import bad_args, named
from board_changes import alike
from board_copper import arc_copper, ends_of, own_tracks, place_of
from board_geometry import Placement, bounds, turned
from refusals import Refused
from route_net import draw, track_record, via_record

_SAME_PLACE_MM = 0.02
_MARGIN_MM = 0.5
_THROUGH = ["F.Cu", "B.Cu"]


class Move:
    """From the source's anchor to that of a target."""

    def __init__(self, source, target, layers):
        self._start, self._end = _placement(source), _placement(target)
        changes_side = source["side"] != target["side"]
        self._layers = dict(zip(layers, reversed(layers) if changes_side else layers))

    def layer(self, name):
        """A pad that goes through the board is on every layer there as well."""
        return self._layers.get(name, name)

    def point(self, point):
        """First as the source's anchor itself has it, then as the target's puts it."""
        x, y = point[0] - self._start.x, point[1] - self._start.y
        x, y = turned((-x if self._start.mirrored else x, y), -self._start.degrees)
        x, y = self._end.point((x, y))
        return round(x, 4), round(y, 4)


def _placement(part):
    return Placement(part["x"], part["y"], part["rotation"], part["side"] == "bottom")


def copy_routing(edit, args):
    board = edit.board
    source, targets, anchor = _read_channels(board, args)
    refs = [part["ref"] for part in source]
    tracks, vias, copied, left_out = [], [], [], 0
    for target in targets:
        move = Move(source[anchor], target[anchor], board.model["copperLayers"])
        nets = _matching_nets(board, source, target, move)
        new_tracks, new_vias, not_copied = _copies(board, refs, nets, move)
        tracks += new_tracks
        vias += new_vias
        left_out = max(left_out, not_copied)
        copied.append({"target": [part["ref"] for part in target], "tracks": len(new_tracks), "vias": len(new_vias)})
    answer = {"copied": copied}
    if left_out:
        answer["_hint"] = f"{left_out} arcs and blind or buried vias of the source were not copied: draw them by hand."
    if not tracks and not vias:
        return {**answer, "mutated": False, **board.connections}
    placed = {part["ref"] for target in targets for part in target}
    draw(edit, tracks, vias, [pad for pad in board.model["pads"] if pad["ref"] in placed])
    return {**answer, **edit.board.connections}


def _read_channels(board, args):
    """(the source's parts, those of each target, the anchor's place in these lists)"""
    parts = {part["ref"]: part for part in board.model["components"]}
    targets = args.get("targets")
    if not isinstance(targets, list) or not targets:
        raise bad_args("targets is [[refs], ...], each in the same order as source")
    source = _channel(parts, args.get("source"), "source")
    targets = [_channel(parts, target, "each target") for target in targets]
    refs = [part["ref"] for part in source]
    anchor = named("part", args.get("anchor", refs[0]), refs)
    if anchor is None:
        raise bad_args(f"anchor {args['anchor']} is not in source")
    for target in targets:
        if len(target) != len(source):
            raise bad_args(f"A target has {len(target)} parts, the source {len(source)}")
    return source, targets, refs.index(anchor)


def _channel(parts, refs, what):
    if not isinstance(refs, list) or not refs or not all(isinstance(ref, str) for ref in refs):
        raise bad_args(f"{what} is a list of designators")
    found = {ref: named("part", ref, list(parts)) for ref in refs}
    missing = [ref for ref in refs if found[ref] is None]
    if missing:
        raise bad_args(f"not on the board: {', '.join(missing)}")
    return [parts[found[ref]] for ref in refs]


def _matching_nets(board, source, target, move):
    """{net of the source: net of the target}, by the pads, which must lie where the source's come to lie."""
    pads = {pad["key"]: pad for pad in board.model["pads"]}
    names = {part["ref"]: other["ref"] for part, other in zip(source, target)}
    nets, astray = {}, []
    for pad in board.model["pads"]:
        if pad["ref"] not in names:
            continue
        other = pads.get(f"{names[pad['ref']]}.{pad['name']}")
        if other is None or not _is_copy(pad, other, move):
            astray.append(names[pad["ref"]])
        elif pad["net"] and nets.setdefault(pad["net"], other["net"]) != other["net"]:
            raise Refused("nets_differ", f"{pad['key']} and {other['key']} are not connected alike in the two channels")
    if astray:
        raise Refused(
            "layout_differs",
            f"{', '.join(dict.fromkeys(astray))} do not stand like their source parts",
            _hint="fusion_replicate_layout places them first.",
        )
    return {net: other for net, other in nets.items() if other}


def _is_copy(pad, other, move):
    is_near = math.dist(move.point((pad["x"], pad["y"])), (other["x"], other["y"])) <= _SAME_PLACE_MM
    return is_near and move.layer(pad["layer"]) == other["layer"]


def _copies(board, refs, nets, move):
    """The channel's tracks and vias at their new places, but for those that are there already.

    The third is how much of its copper can't be copied.
    """
    own_pads = [pad for pad in board.model["pads"] if pad["ref"] in refs]
    leaving = {pad["net"] for pad in board.model["pads"] if pad["ref"] not in refs}
    x0, y0, x1, y1 = bounds([(pad["x"], pad["y"]) for pad in own_pads])

    def is_inside(point):
        x, y = point
        return x0 - _MARGIN_MM <= x <= x1 + _MARGIN_MM and y0 - _MARGIN_MM <= y <= y1 + _MARGIN_MM

    def belongs(net, points):
        return net in nets and (net not in leaving or all(map(is_inside, points)))

    tracks = [track for track in own_tracks(board.model) if belongs(track["net"], ends_of(track))]
    vias = [via for via in board.model["vias"] if belongs(via["net"], [place_of(via)])]
    through_vias = [via for via in vias if via["layers"] == _THROUGH]
    arcs = [arc for arc in board.model["arcs"] if "ref" not in arc and belongs(arc["net"], arc_copper(arc).points)]

    new_tracks = [
        track_record(
            nets[track["net"]], move.layer(track["layer"]), track["width"], *map(move.point, ends_of(track))
        )
        for track in tracks
    ]
    new_vias = [
        via_record(board, nets[via["net"]], move.point(place_of(via)), via["size"], via["drill"])
        for via in through_vias
    ]
    left_out = len(arcs) + len(vias) - len(through_vias)
    return _new(new_tracks, board.model["tracks"]), _new(new_vias, board.model["vias"]), left_out


def _new(records, there):
    return [record for record in records if not any(alike(one, record) for one in there)]
