"""Draws a net's tracks and vias.

    route_net  net, layer, width, viaSize, viaDrill, paths [[{pad: "U1.3"} or {x, y, layer}, ...], ...]
               -> tracks, vias, lengthMm, unconnected; alreadyThere: tracks that lay there and aren't drawn again

A track runs on the layer of its stops; a via comes where two stops one after the other have one place and two layers.
Pours are no obstacles, as Fusion pours them round the new copper. But a route that cuts one of them in two is undone.
"""

import json
import math
from dataclasses import dataclass, field

from argument_values import check_members
from board_arguments import bad_args, layer, length, named, net, point
from board_changes import covers, unexpected
from board_clearances import Clearances
from board_copper import (
    EVERY_LAYER,
    drawn_pour,
    ends_of,
    gap,
    new_via_copper,
    own_tracks,
    pads_copper,
    place_of,
    point_distance,
    track_copper,
)
from board_geometry import rounded
from eagle_form import place_of_layer
from editor_commands import at_points, quoted, straight
from refusals import Refused

DEFAULT_WIDTH_MM, DEFAULT_DRILL_MM = 0.25, 0.3
MOST_LISTED = 20
_STOP = '{pad: "U1.3"} or {x, y, layer}'
_VIA_FIRST = (
    "{} has a pour on the other side, too: give {} a via to it first, right beside the pad, with fusion_route_net "
    '{{"net": {}, "paths": [[{{"pad": {}}}, {{x, y}}, {{x, y, layer}}]]}}.'
)


@dataclass
class Route:
    """What is to be drawn, as records of the board model."""

    net: str
    width: float
    via_size: float
    via_drill: float
    tracks: list = field(default_factory=list)
    vias: list = field(default_factory=list)
    end_pads: list = field(default_factory=list)


def route_net(edit, args):
    route = read_route(edit.board, args)
    # A wider track will do as well.
    there = [{**one, "width": route.width} for one in own_tracks(edit.board.model) if one["width"] >= route.width]
    tracks = [track for track in route.tracks if not covers(there, [track])]
    if tracks or route.vias:
        draw(edit, tracks, route.vias, route.end_pads)
    return {
        "net": route.net,
        "tracks": len(tracks),
        "vias": len(route.vias),
        "lengthMm": round(sum(math.dist(*ends_of(track)) for track in tracks), 3),
        "alreadyThere": len(route.tracks) - len(tracks),
        "mutated": bool(tracks or route.vias),
        "unconnected": edit.board.connections["unconnected"],
        "_hint": "Drawn and read back. fusion_repour lets the pours join and clear, fusion_run_drc is the proof.",
    }


def draw(edit, tracks, vias, end_pads):
    """Draws all as one set, which keeps clear of other nets and leaves their pours whole, and reads it back.

    `end_pads` are those that the tracks lead to.
    """
    copper = [track_copper(track) for track in tracks]
    copper += [piece for via in vias for piece in new_via_copper(edit.board, via)]
    refuse_conflicts(Clearances(edit.board).conflicts(copper, pads_copper(edit.board.model, end_pads)))
    crossed = _crossed_pours(edit.board, copper)
    pads_before = _apart(edit, crossed) if crossed else {}
    edit.run(track_lines(edit.board, tracks) + via_lines(edit.board, vias))
    wrong = unexpected(edit.before.model, edit.board.model, {"tracks": tracks, "vias": vias})
    if wrong:
        edit.undo(wrong[0].upper() + wrong[1:])
    if crossed:
        for name, pads in _apart(edit, crossed).items():
            if len(pads) > max(len(pads_before[name]), 1):
                why = f"The route splits the pour of {name}: its pads would lie on {len(pads)} separate pieces"
                layers = {zone["layer"] for zone in edit.board.zones if zone["net"] == name}
                edit.undo(why, _hint=_how_to_join(name, pads, pads_before[name], layers))


def refuse_conflicts(conflicts):
    if conflicts:
        first = conflicts[0]
        raise Refused(
            "too_close",
            f"The {first['kind']} of {first['net']} at {first['at']} would be {first['gapMm']} mm from {first['with']}"
            f", less than {first['clearanceMm']} mm. Nothing was changed",
            conflicts=conflicts[:MOST_LISTED],
            _hint="fusion_plan_route finds a way round.",
        )


def _apart(edit, nets):
    """A pad of each separate piece of these nets, once the pours go round all that is there by now."""
    edit.pour()
    split = {entry["net"]: entry["pads"] for entry in edit.board.connections["splitNets"]}
    return {name: split.get(name, []) for name in nets}


def _how_to_join(name, pads, pads_before, layers):
    """`layers` are those of its pours: a via leads from one to the other, where a track would be in the way."""
    cut_off = next((pad for pad in pads[1:] if pad not in pads_before), pads[1])
    ends = json.dumps({"net": name, "from": cut_off, "to": pads[0]})
    ways = [f"Join {name} by a track of its own first, as fusion_plan_route {ends} plans it."]
    if len(layers) > 1:
        ways.insert(0, _VIA_FIRST.format(name, cut_off, json.dumps(name), json.dumps(cut_off)))
    return f"{' Or: '.join(ways)} Then plan this route again."


def _crossed_pours(board, copper):
    """The nets whose pours a track of another net runs through."""
    tracks = [piece for piece in copper if piece.kind == "wire"]
    pours = [drawn_pour(zone) for zone in board.zones if zone["net"]]
    return {
        pour.net
        for pour in pours
        for track in tracks
        if pour.net != track.net and pour.shares_layer(track) and gap(pour, track, 0.001) < 0.001
    }


# The commands


def track_lines(board, tracks):
    """One command for tracks that follow each other."""
    chains = []  # [((net, layer, width), points)]
    for track in tracks:
        start, end = ends_of(track)
        kind = (track["net"], track["layer"], track["width"])
        last_kind, last_points = chains[-1] if chains else (None, None)
        if kind == last_kind and start == last_points[-1]:
            last_points.append(end)
        else:
            chains.append((kind, [start, end]))
    lines = []
    for (name, on_layer, width), points in chains:
        drawn = f"LINE {quoted(name)} {width:.4f}mm {at_points(points)}"
        lines.append(f"LAYER {board.layer_called(on_layer)}; {straight(drawn)}")
    return lines


def via_lines(board, vias):
    """One command for all vias of a net that are alike."""
    through = "-".join(str(place_of_layer(board.layer_called(side))) for side in ("F.Cu", "B.Cu"))
    alike = {}
    for via in vias:
        alike.setdefault((via["net"], via["size"], via["drill"]), []).append(place_of(via))
    return [
        f"CHANGE DRILL {drill:.4f}mm; VIA {quoted(name)} {size:.4f}mm ROUND {through} {at_points(places)}"
        for (name, size, drill), places in alike.items()
    ]


# Records of the board model


def track_record(name, on_layer, width, start, end):
    ends = {key: {"x": place[0], "y": place[1]} for key, place in (("start", start), ("end", end))}
    return {"net": name, "layer": on_layer, "width": width, **ends}


def via_record(board, name, place, size, drill):
    """As it will read back: the design rules make a ring that is too narrow wider."""
    size = board.rules.diameter(drill, "Via", size)
    position = {"x": place[0], "y": place[1]}
    return {"net": name, "position": position, "size": size, "drill": drill, "layers": ["F.Cu", "B.Cu"]}


# Reading the arguments


def usual_drill(board, name):
    """Of a via that is given none: what the board's rules ask for, or the net's class where that is more."""
    return max(board.rules.length("msDrill") or DEFAULT_DRILL_MM, board.classes.drill(name))


def read_route(board, args):
    paths = args.get("paths")
    if not isinstance(paths, list) or not paths or not all(isinstance(path, list) and len(path) > 1 for path in paths):
        raise bad_args(f"paths is [[{_STOP}, ...], ...], each with two stops or more")
    name = net(board, args.get("net"))
    least_width = max(board.rules.length("msWidth", DEFAULT_WIDTH_MM), board.classes.width(name))
    drill = length(args, "viaDrill", usual_drill(board, name))
    size = length(args, "viaSize", board.rules.diameter(drill, "Via"))
    if drill >= size and args.get("viaDrill") is not None:  # else the rules' ring comes round their drill
        raise bad_args("viaDrill must be smaller than viaSize")
    route = Route(name, length(args, "width", least_width), size, drill)
    for path in paths:
        _add_path(board, route, path, args.get("layer"))
    return route


def _add_path(board, route, path, default_layer):
    stops = [_stop(board, route, stop, default_layer) for stop in path]
    for (start, start_layer), (end, end_layer) in zip(stops, stops[1:]):
        changes_layer = start_layer and end_layer and start_layer != end_layer
        if math.dist(start, end) < 1e-6:
            if changes_layer:
                _add_via(board, route, start)
            continue
        if changes_layer:
            raise bad_args(f"From {list(start)} to {list(end)} the layer changes: a via needs two stops at one place")
        on_layer = start_layer or end_layer or layer(board, default_layer)
        route.tracks.append(track_record(route.net, on_layer, route.width, start, end))


def _stop(board, route, stop, default_layer):
    """((x, y), layer); a pad that goes through the board leaves the layer to its neighbours."""
    if isinstance(stop, str):  # as fusion_netlist lists it
        stop = {"pad": stop}
    if not isinstance(stop, dict):
        raise bad_args(f"A stop of a path is {_STOP}")
    if "key" in stop:  # as fusion_routing_state lists it
        stop = {"pad": stop["key"]}
    if "pad" in stop:
        check_members(stop, "paths", ("pad",))
        key = named("pad", stop["pad"], [pad["key"] for pad in board.model["pads"]])
        if key is None:
            raise Refused("unknown_pad", f"The board has no pad {stop['pad']}")
        pad = next(pad for pad in board.model["pads"] if pad["key"] == key)
        if pad["net"] != route.net:
            raise Refused("wrong_net", f"{pad['key']} is on {pad['net'] or 'no net'}, not on {route.net}")
        route.end_pads.append(pad)
        return (pad["x"], pad["y"]), None if pad["layer"] == EVERY_LAYER else pad["layer"]
    check_members(stop, "paths", ("x", "y", "layer"))
    x, y = point(stop, "paths")
    return (rounded(x), rounded(y)), layer(board, stop.get("layer") or default_layer)


def _add_via(board, route, place):
    """Not where the net goes through the board already, by another via or by a pad."""
    vias = [via for via in board.model["vias"] + route.vias if via["net"] == route.net]
    there = [place_of(via) for via in vias if via["layers"] == ["F.Cu", "B.Cu"]]
    new = via_record(board, route.net, place, route.via_size, route.via_drill)
    if not any(math.dist(place, other) < 0.01 for other in there) and not drills_into_pad(board, new):
        route.vias.append(new)


def drills_into_pad(board, via):
    """Whether its hole would meet that of a pad, by which its net goes through the board already."""
    pads = [pad for pad in board.model["pads"] if pad["net"] == via["net"] and pad["layer"] == EVERY_LAYER]
    # A route to a pad ends in the middle of its copper, and the hole may lie beside that.
    return any(
        point_distance(place_of(via), pad["at"], (pad["x"], pad["y"])) < (pad["drill"] + via["drill"]) / 2
        for pad in pads
    )
