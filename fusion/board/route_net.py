"""Draws a net's tracks and vias.

    route_net  net, layer, width, viaSize, viaDrill, paths [[{pad: "U1.3"} or {x, y, layer}, ...], ...]
               -> tracks, vias, lengthMm, unconnected

A track runs on the layer of its stops; a via comes where two stops one after the other have one place and two layers.
Pours are no obstacles, as Fusion pours them round the new copper. But a route that cuts one of them in two is undone.
"""

import math
from dataclasses import dataclass, field

from board_arguments import bad_args, layer, length, net, point
from board_changes import unexpected
from board_clearances import Clearances
from board_copper import EVERY_LAYER, drawn_pour, gap, pad_copper, track_copper, via_copper
from editor_lines import at_points, quoted
from open_design import Refused

DEFAULT_WIDTH_MM, DEFAULT_VIA_MM, DEFAULT_DRILL_MM = 0.25, 0.6, 0.3
MOST_LISTED = 20
_STOP = '{pad: "U1.3"} or {x, y, layer}'


@dataclass
class Route:
    """What is to be drawn, as records of the board model; `chains` are the same tracks as (layer, points)."""

    net: str
    width: float
    via_size: float
    via_drill: float
    chains: list = field(default_factory=list)
    vias: list = field(default_factory=list)
    end_pads: list = field(default_factory=list)

    @property
    def tracks(self):
        return [
            track_record(self.net, on_layer, self.width, start, end)
            for on_layer, points in self.chains
            for start, end in zip(points, points[1:])
        ]


def route_net(edit, args):
    route = read_route(edit.board, args)
    copper = [track_copper(track) for track in route.tracks]
    copper += [via_copper(via, edit.board.model["copperLayers"]) for via in route.vias]
    refuse_conflicts(Clearances(edit.board).conflicts(copper, [pad_copper(pad) for pad in route.end_pads]))
    crossed = _crossed_pours(edit.board, copper)
    draw(edit, [route], crossed)
    return {
        "net": route.net,
        "tracks": len(route.tracks),
        "vias": len(route.vias),
        "lengthMm": round(sum(math.dist(a, b) for _, points in route.chains for a, b in zip(points, points[1:])), 3),
        "unconnected": edit.board.connections["unconnected"],
        "_hint": "Drawn and read back. fusion_repour lets the pours join and clear, fusion_run_drc is the proof.",
    }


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


def draw(edit, routes, crossed=()):
    """Draws the routes as one set and reads them back; `crossed` are the nets whose pours must stay whole."""
    pieces = _pieces(edit, crossed) if crossed else {}
    edit.run([line for route in routes for line in _lines(edit.board, route)])
    added = {name: [one for route in routes for one in getattr(route, name)] for name in ("tracks", "vias")}
    wrong = unexpected(edit.before.model, edit.board.model, added)
    if wrong:
        edit.undo(wrong[0].upper() + wrong[1:])
    if crossed:
        edit.pour()
        for name, count in _pieces(edit, crossed).items():
            if count > pieces[name]:
                edit.undo(f"The route splits the pour of {name}: its pads would lie on {count} separate pieces")


def _pieces(edit, nets):
    """On how many pieces of copper the pads of these nets lie, once the pours are poured."""
    if not all(zone["filled"] for zone in edit.board.zones if zone["net"] in nets):
        edit.pour()
    split = {entry["net"]: entry["pieces"] for entry in edit.board.connections["splitNets"]}
    return {name: split.get(name, 1) for name in nets}


def _crossed_pours(board, copper):
    tracks = [piece for piece in copper if piece.kind == "wire"]
    return {
        zone["net"]
        for zone in board.zones
        if zone["net"] and zone["net"] != copper[0].net
        for pour in [drawn_pour(zone)]
        if any(pour.shares_layer(track) and gap(pour, track, 0.001) < 0.001 for track in tracks)
    }


# The commands


def _lines(board, route):
    lines = []
    for on_layer, points in route.chains:
        number = board.rules.layer_number(on_layer)
        drawn = f"LINE {quoted(route.net)} {route.width:.4f}mm {at_points(points)}"
        lines.append(f"LAYER {number}; SET WIRE_BEND 2; {drawn}; SET WIRE_BEND 0")
    return lines + via_lines(route.vias)


def via_lines(vias):
    """One command for all vias of a net that are alike."""
    alike = {}
    for via in vias:
        place = (via["position"]["x"], via["position"]["y"])
        alike.setdefault((via["net"], via["size"], via["drill"]), []).append(place)
    return [
        f"CHANGE DRILL {drill:.4f}mm; VIA {quoted(name)} {size:.4f}mm ROUND 1-16 {at_points(places)}"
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


def read_route(board, args):
    name = net(board, args.get("net"))
    size, drill = length(args, "viaSize", DEFAULT_VIA_MM), length(args, "viaDrill", DEFAULT_DRILL_MM)
    if drill >= size:
        raise bad_args("viaDrill must be smaller than viaSize")
    route = Route(name, length(args, "width", DEFAULT_WIDTH_MM), size, drill)
    paths = args.get("paths")
    if not isinstance(paths, list) or not paths or not all(isinstance(path, list) and len(path) > 1 for path in paths):
        raise bad_args(f"paths is [[{_STOP}, ...], ...], each with two stops or more")
    for path in paths:
        _add_path(board, route, path, args.get("layer"))
    return route


def _add_path(board, route, path, default_layer):
    stops = [_stop(board, route, stop, default_layer) for stop in path]
    for (start, start_layer), (end, end_layer) in zip(stops, stops[1:]):
        if math.dist(start, end) < 1e-6:
            if start_layer and end_layer and start_layer != end_layer:
                _add_via(board, route, start)
            continue
        if start_layer and end_layer and start_layer != end_layer:
            raise bad_args(f"From {list(start)} to {list(end)} the layer changes: a via needs two stops at one place")
        on_layer = start_layer or end_layer or layer(board, default_layer)
        last = route.chains[-1] if route.chains else None
        if last and last[0] == on_layer and last[1][-1] == start:
            last[1].append(end)
        else:
            route.chains.append((on_layer, [start, end]))


def _stop(board, route, stop, default_layer):
    """((x, y), layer); a pad that goes through the board leaves the layer to its neighbours."""
    if isinstance(stop, dict) and "pad" in stop:
        pad = next((pad for pad in board.model["pads"] if pad["key"].upper() == str(stop["pad"]).upper()), None)
        if pad is None:
            raise Refused("unknown_pad", f"The board has no pad {stop['pad']}")
        if pad["net"] != route.net:
            raise Refused("wrong_net", f"{pad['key']} is on {pad['net'] or 'no net'}, not on {route.net}")
        route.end_pads.append(pad)
        return (pad["x"], pad["y"]), None if pad["layer"] == EVERY_LAYER else pad["layer"]
    if not isinstance(stop, dict):
        raise bad_args(f"A stop of a path is {_STOP}")
    x, y = point(stop, "paths")
    return (round(x, 4), round(y, 4)), layer(board, stop.get("layer") or default_layer)


def _add_via(board, route, place):
    """None where the net already goes through the board."""
    there = [via["position"] for via in board.model["vias"] + route.vias if via["net"] == route.net]
    there += [pad for pad in board.model["pads"] if pad["layer"] == EVERY_LAYER and pad["net"] == route.net]
    if not any(math.dist(place, (one["x"], one["y"])) < 0.01 for one in there):
        route.vias.append(via_record(board, route.net, place, route.via_size, route.via_drill))
