"""Vias and tracks, placed, removed and changed as one set.

    place_planned_vias, place_vias  vias [{net, x, y, size, drill}] -> applied, failed, alreadyThere: not placed, as one
                     or a pin of the net goes through the board there
    remove_items     tracks [{net, layer, start {x, y}, end {x, y}}], vias [{net, x, y}] -> removed
    set_track_width  width, net or nets, layer? -> changed, noRoom: the tracks that stay as they are, and why
    autoroute        nets? (else all that is not routed) -> before, unconnected
    repour           -> poured, unconnected, splitNets
"""

import math

from argument_values import check_members
from board_arguments import bad_args, layer, length, net, number_of, point, rows, texts, with_own_place
from board_changes import alike, covers, unexpected
from board_clearances import Clearances
from board_copper import (
    arc_copper,
    ends_of,
    new_via_copper,
    own_tracks,
    pads_copper,
    place_of,
    point_distance,
    track_copper,
)
from board_drawing import VIAS
from board_edit import on_layers
from board_geometry import rounded, turned
from editor_commands import at_point, at_points, quoted, within_reach
from refusals import Refused
from route_net import (
    MOST_LISTED,
    drills_into_pad,
    refuse_conflicts,
    track_lines,
    usual_drill,
    via_lines,
    via_record,
)

_PLACES_TO_CLICK = (1 / 2, 1 / 4, 3 / 4, 1 / 16, 15 / 16)  # along a track, the best first
_FAR_ENOUGH_MM = 0.05
_SAME_PLACE_MM = 0.01
_HIDDEN_MM = 0.002  # a track that lies on another one like this is no nearer to any click

# What routing_state lists of them besides.
_OF_LISTED_TRACK = ("width", "layerId")
_OF_LISTED_VIA = ("size", "drill", "layers")
_OF_CONFLICT = ("kind", "at", "with", "gapMm", "clearanceMm")  # what `conflicts` has besides


def place_vias(edit, args):
    vias = args.get("vias")
    if not isinstance(vias, list) or not vias or not all(isinstance(via, dict) for via in vias):
        raise Refused("invalid_args", "vias is [{net, x, y, size, drill}, ...]")
    vias = [with_own_place(via, ("x", "y"), "vias") for via in vias]
    for index, via in enumerate(vias):
        check_members(via, f"vias[{index}]", ("net", "x", "y", *_OF_LISTED_VIA))
    planned, already_there = [], 0
    for row in vias:
        via = _planned_via(edit.board, row)
        is_there = any(_is_there_or_refused(via, other) for other in edit.board.model["vias"] + planned)
        if is_there or drills_into_pad(edit.board, via):
            already_there += 1
        else:
            planned.append(via)
    if not planned:
        return {"applied": 0, "failed": 0, "alreadyThere": already_there, "mutated": False}
    clearances = Clearances(edit.board)
    copper = [piece for via in planned for piece in new_via_copper(edit.board, via)]
    shorts = clearances.shorts(copper)
    if shorts:
        raise Refused(
            "short_circuit",
            f"The via of {shorts[0]['net']} at {shorts[0]['at']} would touch {shorts[0]['with']}. None was placed",
            conflicts=shorts[:MOST_LISTED],
        )
    refuse_conflicts(clearances.conflicts(copper))
    edit.run(via_lines(edit.board, planned))
    wrong = unexpected(edit.before.model, edit.board.model, {"vias": planned})
    if wrong:
        edit.undo(f"Of {len(planned)} vias, not all landed: {wrong}")
    return {"applied": len(planned), "failed": 0, "alreadyThere": already_there}


def _is_there_or_refused(one, other):
    """Whether the other via is there already: a second one would have its hole drilled twice.

    Another via of the same net in that place is refused.
    """
    if one["net"] != other["net"] or math.dist(place_of(one), place_of(other)) > _SAME_PLACE_MM:
        return False
    if other["layers"] != one["layers"] or any(abs(other[name] - one[name]) > 0.001 for name in ("size", "drill")):
        raise Refused(
            "place_taken",
            f"At {place_of(one)} {one['net']} has another via, of {other['size']} mm with a drill of {other['drill']} "
            "mm. None was placed",
            _hint="fusion_remove_items takes it away.",
        )
    return True


def _planned_via(board, via):
    if via.get("x") is None or via.get("y") is None:
        raise Refused("invalid_args", "Each via has a net, and x and y in mm")
    layers = texts(via, "layers")
    if not set(layers) <= {"F.Cu", "B.Cu"}:
        raise Refused("invalid_args", f"Vias go through the whole board here, not from {' to '.join(layers)}")
    name = net(board, via.get("net"))
    drill = number_of(via, "drill", usual_drill(board, name))
    size = number_of(via, "size", board.rules.diameter(drill, "Via"))
    is_wide_enough = via.get("drill") is None or drill < size  # the rules' ring comes round their drill
    if not (drill > 0 and size > 0 and is_wide_enough):
        raise Refused("invalid_args", "A via's drill is above 0 mm and smaller than its size")
    x, y = point(via, "vias")
    return via_record(board, name, (rounded(x), rounded(y)), within_reach(size), drill)


def remove_items(edit, args):
    board = edit.board
    tracks, vias = [], []
    if args.get("tracks"):
        for row in rows(args, "tracks", "net", "layer", "start", "end", listed=_OF_LISTED_TRACK + _OF_CONFLICT):
            tracks += [track for track in _tracks_there(board, row) if track not in tracks]
    if args.get("vias"):
        listed = rows(args, "vias", "net", "x", "y", listed=_OF_LISTED_VIA + _OF_CONFLICT)
        for row in listed:
            vias += [via for via in [_via_there(board, row)] if via not in vias]
    if not tracks and not vias:
        raise bad_args("tracks is [{net, layer, start, end}, ...], vias is [{net, x, y}, ...]: name one at least")
    edit.run(_ripping_up(board, tracks) + [on_layers([VIAS], f"RIPUP {at_point(place_of(via))}") for via in vias])
    wrong = unexpected(edit.before.model, edit.board.model, removed={"tracks": tracks, "vias": vias})
    if wrong:
        named = "; ".join([*map(_called, tracks), *(f"via of {via['net']} at {place_of(via)}" for via in vias)])
        edit.undo(f"Fusion didn't take away just what was named ({named}): {wrong}")
    return {"removed": len(tracks) + len(vias), "unconnected": edit.board.connections["unconnected"]}


def _tracks_there(board, row):
    """Several where they lie on each other: who names one of them means what he sees there."""
    wanted = {"net": net(board, row.get("net")), "layer": layer(board, row.get("layer"))}
    ends = [point(row.get(end), end) for end in ("start", "end")]
    there = [track for track in own_tracks(board.model) if alike(track, wanted)]
    found = [track for track in there if alike(ends_of(track), ends) or alike(ends_of(track)[::-1], ends)]
    if not found:
        start, end = ({"x": x, "y": y} for x, y in ends)
        raise Refused("no_such_item", f"There is no {_called({**wanted, 'start': start, 'end': end})}")
    return found


def _called(track):
    start, end = ends_of(track)
    return f"track of {track['net']} on {track['layer']} from {start} to {end}"


def _ripping_up(board, tracks):
    """The commands that take these tracks away.

    Where one lies on another, no click can tell the two apart: all that lie there go, and those that weren't named are
    drawn again.
    """
    lines, gone, again = [], [], []
    for track in tracks:
        if any(one is track for one in gone):
            continue
        click = _click(board.model, track)
        there = [
            one
            for one in own_tracks(board.model)
            if alike(one, {"net": track["net"], "layer": track["layer"]})
            and point_distance(click, *ends_of(one)) < _HIDDEN_MM
            and not any(one is other for other in gone)
        ]
        lines += [on_layers([track["layerId"]], f"RIPUP {at_point(click)}")] * len(there)
        gone += there
        again += [one for one in there if one not in tracks]
    return lines + track_lines(board, again)


def _via_there(board, row):
    name, place = net(board, row.get("net")), point(row, "vias")
    found = next((v for v in board.model["vias"] if v["net"] == name and alike(place_of(v), place)), None)
    if found is None:
        raise Refused("no_such_item", f"There is no via of {name} at {place}")
    return found


def _click(model, track):
    """Where a click means this track or arc: in its middle, unless another track of its net is near there."""
    if "center" in track:
        sweep = (track["endAngle"] - track["startAngle"]) % 360 or 360
        x, y = turned((track["radius"], 0), track["startAngle"] + sweep / 2)
        return track["center"]["x"] + x, track["center"]["y"] + y
    same_net = {"net": track["net"], "layer": track["layer"]}
    others = [ends_of(other) for other in model["tracks"] if other is not track and alike(other, same_net)]

    def room(place):
        """How far the others are away, as far as that counts."""
        return min([_FAR_ENOUGH_MM, *(point_distance(place, *ends) for ends in others)])

    (x0, y0), (x1, y1) = ends_of(track)
    places = [(x0 + part * (x1 - x0), y0 + part * (y1 - y0)) for part in _PLACES_TO_CLICK]
    return max(places, key=room)


def set_track_width(edit, args):
    width = length(args, "width")
    nets = {net(edit.board, name) for name in texts(args, "nets", "net")}
    if not nets:
        raise bad_args("net or nets names whose tracks are to change")
    only = layer(edit.board, args["layer"]) if args.get("layer") else None

    def to_change(model):
        """The tracks and arcs that have another width, without those that footprints draw."""
        return [
            track
            for track in model["tracks"] + model["arcs"]
            if "ref" not in track
            and track["net"] in nets
            and only in (None, track["layer"])
            and abs(track["width"] - width) > 1e-4
        ]

    asked = to_change(edit.board.model)
    if not asked:
        return {"changed": 0, "mutated": False}
    without_room = _without_room(edit.board, asked, width, nets)
    staying = [track for track, _ in without_room]
    tracks = [track for track in asked if track not in staying]
    if not tracks:
        refuse_conflicts([conflict for _, conflict in without_room])
    clicks = {}  # by layer
    for track in tracks:
        clicks.setdefault(track["layerId"], []).append(_click(edit.board.model, track))
    edit.run([on_layers([number], f"CHANGE WIDTH {width:.4f}mm {at_points(at)}") for number, at in clicks.items()])
    left = [track for track in to_change(edit.board.model) if track not in staying]
    wrong = _unexpected_widths(edit, nets, tracks, left, width)
    if wrong:
        edit.undo(wrong[0].upper() + wrong[1:])
    answer = {"changed": len(tracks) - len(left)}
    if without_room:
        answer["noRoom"] = [{**conflict, "width": track["width"]} for track, conflict in without_room[:MOST_LISTED]]
        answer["warning"] = (
            f"{len(staying)} of {len(asked)} tracks stay as wide as they were: other copper is too close."
        )
    return answer


def _without_room(board, tracks, width, nets):
    """(the track, what is too close) for those that can't be that wide beside the others."""
    clearances = Clearances(board)
    pads = pads_copper(board.model, [pad for pad in board.model["pads"] if pad["net"] in nets])
    without_room = []
    for track in tracks:
        if track["width"] < width:
            wide = {**track, "width": width}
            copper = arc_copper(wide) if "center" in wide else track_copper(wide)
            conflicts = clearances.conflicts([copper], pads)
            if conflicts:
                without_room.append((track, conflicts[0]))
            else:
                clearances.keep(copper)
    return without_room


def _unexpected_widths(edit, nets, changed, left, width):
    """What is other than asked; `left` are the tracks that still have another width.

    A track that lies in another one of its net may stay narrower: no click can tell it from that one, and the copper is
    as wide as asked.
    """
    before, after = edit.before.model, edit.board.model
    old = [track for track in before["tracks"] if track["net"] in nets]
    new = [track for track in after["tracks"] if track["net"] in nets]
    asked = [{**track, "width": width} if track in changed else track for track in old]
    is_too_wide = any(track["width"] > width for track in left)
    if is_too_wide or not covers(new, asked) or not covers(old + asked, new):
        return "tracks read back other than asked"
    old_arcs = [arc for arc in before["arcs"] if arc in changed]
    new_arcs = [{**arc, "width": width} for arc in old_arcs]
    others_before, others_after = _without_tracks(before, nets), _without_tracks(after, nets)
    return unexpected(others_before, others_after, {"arcs": new_arcs}, {"arcs": old_arcs})


def _without_tracks(model, nets):
    return {**model, "tracks": [track for track in model["tracks"] if track["net"] not in nets]}


def autoroute(edit, args):
    nets = [net(edit.board, name) for name in texts(args, "nets", "net")]
    if not nets and args.get("nets") is not None:
        raise bad_args("nets names no net; without it all are routed")
    before = edit.before.connections["unconnected"]
    edit.run([" ".join(["AUTO", *map(quoted, nets)])])
    wrong = unexpected(edit.before.model, edit.board.model, free=("tracks", "arcs", "vias"))
    if wrong or not covers(edit.board.model["tracks"], edit.before.model["tracks"]):
        edit.undo(f"The autorouter changed what was there: {wrong or 'tracks are gone'}")
    edit.pour()
    return {"before": before, **edit.board.connections}


def repour(edit, args):
    edit.pour()
    zones = edit.board.zones
    return {"pours": len(zones), "poured": sum(zone["filled"] for zone in zones), **edit.board.connections}


COPPER_ACTIONS = {
    "autoroute": autoroute,
    "place_planned_vias": place_vias,
    "place_vias": place_vias,
    "remove_items": remove_items,
    "repour": repour,
    "set_track_width": set_track_width,
}
