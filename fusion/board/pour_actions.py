"""Pours: areas that a net fills, clear of all others. fusion_repour computes their copper.

    apply_pours      pours [{net, layer, points? (else the board's outline), name?, removeDead?, width?, isolate?,
                     rank?, thermals?}] -> applied, pours, alreadyThere: not drawn again
    change_pours     pours [{net, layer?, points?, isolate?, rank?, width?, removeDead?, thermals?}] -> changed
    remove_pours     nets, layer?, points?, or pours [{net, layer?, points?}]; only? "pours" or "teardrops" -> removed
    place_teardrops  teardrops [{net, layer, points, width?}] -> applied, failed, alreadyThere: not drawn again

pour_state lists a pour with `orphans`, which is the opposite of removeDead, and is taken for it. `outline` and `rect`,
as build_board has them, are taken for `points`.

Of two pours that overlap, the one with the lower rank gets the copper. With equal ranks none gives way.
"""

import math

from argument_values import check_members, number_in, whole_number_in
from board_arguments import bad_args, flag, layer, length, net, point, rows, texts
from board_changes import alike, unexpected
from board_copper import Copper, drawn_pour, gap, point_distance
from board_edit import on_layers
from editor_commands import at_point, at_points, quoted, straight
from refusals import Refused

_LAST_RANK = 6
_WIDTH_MM = 0.2
_SETTINGS = ("isolate", "rank", "width", "removeDead", "thermals")
_SHAPES = ("points", "outline", "rect")
_OF_LISTED_POUR = ("layerId", "kind", "pour", "orphans", "filled", "fills")  # what pour_state lists besides
_SAME_CORNER_MM = 0.002
_SAME_HEADING, _SAME_PLACE_MM = math.radians(15), 0.01


def apply_pours(edit, args):
    members = ("net", "layer", *_SHAPES, "name", *_SETTINGS)
    asked = rows(args, "pours", *members, listed=_OF_LISTED_POUR)
    for row in asked:
        _refuse_other_shapes(row, members)
    new = []
    for row in asked:
        if not _is_there_or_refused(edit.board, row, new):
            new.append(_pour(edit.board, row))
    already_there = len(asked) - len(new)
    if not new:
        return {"applied": 0, "pours": [], "alreadyThere": already_there, "mutated": False}
    others = list(edit.board.zones)
    for pour in new:
        taken = {zone["rank"] for zone in others if _compete(edit.board, pour, zone)}
        if pour["rank"] is None:
            pour["rank"] = max(taken, default=0) + 1  # what is there already keeps its copper
        if pour["rank"] in taken or pour["rank"] > _LAST_RANK:
            raise Refused(
                "no_free_rank",
                f"The pour of {pour['net']} on {pour['layer']} overlaps pours of other nets with the ranks "
                f"{sorted(taken)}: it needs another one, from 1 to {_LAST_RANK}",
                _hint="Give it a free rank, or change theirs with fusion_change_pours.",
            )
        others.append(pour)
    _draw(edit, new)
    return {
        "applied": len(new),
        "pours": [{name: pour[name] for name in ("net", "layer", "rank")} for pour in new],
        "alreadyThere": already_there,
        "_hint": "fusion_repour computes their copper; fusion_routing_drc checks it.",
    }


def _refuse_other_shapes(row, members):
    """The whole board is poured only where nothing else was meant."""
    other = [name for name, value in row.items() if name not in members and isinstance(value, (list, dict))]
    if other and _shape(row) is None:
        raise bad_args(f"A pour's area is points, [[x, y], ...] in mm, not {other[0]}")


def _shape(row):
    """The corners that a row gives its pour; None without any."""
    for name in ("points", "outline"):
        if row.get(name) is not None:
            return (_shape(row[name]) or []) if isinstance(row[name], dict) else row[name]
    if row.get("rect") is None:
        return None
    sides = [number_in(one) for one in row["rect"]] if isinstance(row["rect"], list) else []
    if len(sides) != 4 or None in sides:
        raise bad_args("rect is [x, y, width, height], in mm")
    x, y, width, height = sides
    return [[x, y], [x + width, y], [x + width, y + height], [x, y + height]]


def _is_there_or_refused(board, row, new):
    """Whether the net fills that very area already, as asked, or a `new` pour will."""
    pour = _pour(board, row)
    area = {name: pour[name] for name in ("net", "layer", "points")}
    found = next((zone for zone in [*board.zones, *new] if alike(zone, area)), None)
    if found is None:
        return False
    other = [name for name, value in _settings(row).items() if not alike(found[name], value)]
    if other:
        raise Refused(
            "place_taken",
            f"{pour['net']} fills that area on {pour['layer']} already, with other settings: {', '.join(other)}",
            _hint="fusion_change_pours changes them.",
        )
    return True


def _pour(board, row):
    """As it will read back; its `rank` is None where the row has none."""
    points = _shape(row)
    if points is None and not board.model["outlineClosed"]:
        raise Refused(
            "no_outline",
            f"A pour without points fills the whole board, whose edge is open: {board.model['outlineProblem']}",
            _hint="Give it points, [[x, y], ...] in mm, or close the edge on the layer Dimension; the hint of "
            "fusion_placement_check has a call that draws one.",
        )
    usual = {"width": _usual_width(board), "rank": None, "isolate": 0.0, "orphans": False, "thermals": True}
    return _new_pour(board, row, board.model["outline"] if points is None else points, {**usual, **_settings(row)})


def _usual_width(board):
    """Of the lines that areas are drawn with: thinner ones break the rules."""
    return round(board.rules.length("msWidth") or _WIDTH_MM, 4)


def _rank(value):
    rank = whole_number_in(value)
    if rank is None or not 1 <= rank <= _LAST_RANK:
        raise bad_args(f"rank is a whole number from 1 to {_LAST_RANK}, not {value}")
    return rank


def _new_pour(board, row, points, settings):
    corners = _corners(points) if isinstance(points, list) else []
    if len(corners) < 3:
        raise bad_args("points is [[x, y], ...] in mm, at least three")
    return {
        "net": net(board, row.get("net")),
        "layer": layer(board, row.get("layer")),
        "points": corners,
        "pour": "solid",
        **settings,
    }


def _corners(points):
    """Without those that all but repeat the one before or the first: the editor takes them for the same."""
    corners = []
    for one in points:
        corner = [round(coordinate, 4) for coordinate in point(one, "points")]
        if all(math.dist(corner, other) > _SAME_CORNER_MM for other in corners[:1] + corners[-1:]):
            corners.append(corner)
    return corners


def _compete(board, one, other):
    """Whether pours of two nets claim the same place, or lie closer than the rules allow: one has to give way."""
    if one["net"] == other["net"] or one["layer"] != other["layer"]:
        return False
    apart = max(board.rules.clearances()["wire", "wire"], one["isolate"], other["isolate"])
    apart += (one["width"] + other["width"]) / 2  # the lines that they are drawn with
    return gap(drawn_pour(one), drawn_pour(other), apart) < apart


def place_teardrops(edit, args):
    """They get the first rank, so pours of other nets that have it go one rank back."""
    board, teardrops = edit.board, args.get("teardrops")
    if not isinstance(teardrops, list) or not teardrops or not all(isinstance(row, dict) for row in teardrops):
        raise Refused("invalid_args", "teardrops is [{net, layer, points}, ...]")
    for index, row in enumerate(teardrops):
        check_members(row, f"teardrops[{index}]", ("net", "layer", "points", "width", "at"))
    usual = {"width": _usual_width(board), "rank": 1, "isolate": 0.0, "orphans": True, "thermals": False}
    asked = [_new_pour(board, row, row.get("points"), {**usual, **_width(row)}) for row in teardrops]
    new = _missing_teardrops(board, asked)
    counts = {"applied": len(new), "failed": 0, "alreadyThere": len(asked) - len(new)}
    if not new:
        return {**counts, "ranksRaised": 0, "mutated": False}
    planes = [zone for zone in board.zones if "teardrop" not in zone]
    in_the_way = [zone for zone in planes if zone["rank"] == 1 and any(_compete(board, one, zone) for one in new)]
    going_back = []
    for on_layer in sorted({zone["layer"] for zone in in_the_way}):
        going_back += _up_to_a_free_rank(planes, on_layer)
    _draw(edit, new, [(zone, {"rank": zone["rank"] + 1}) for zone in going_back])
    return {**counts, "ranksRaised": len(going_back)}


def _up_to_a_free_rank(planes, on_layer):
    """Those that must go one rank back for the first to be free."""
    there = [zone for zone in planes if zone["layer"] == on_layer]
    free = min({*range(1, _LAST_RANK + 2)} - {zone["rank"] for zone in there})
    if free > _LAST_RANK:
        raise Refused("no_free_rank", "The pours use all ranks, so none is left for teardrops")
    return [zone for zone in there if zone["rank"] < free]


def _missing_teardrops(board, asked):
    """Those whose track has none at that end yet: of Fusion's own, of those drawn before, or earlier in the list."""
    there = [area for area in board.model["polygons"] if "teardrop" in area]
    missing = []
    for record in asked:
        if not any(_same_teardrop(record, other) for other in there + missing):
            missing.append(record)
    return missing


def _same_teardrop(one, other):
    """They point the same way, and the tip of one lies in the other: their lengths and widths may differ."""
    if (one["net"], one["layer"]) != (other["net"], other["layer"]):
        return False
    (tip, heading), (other_tip, other_heading) = _tip(one), _tip(other)
    if math.cos(heading - other_heading) <= math.cos(_SAME_HEADING):
        return False
    return _lies_in(tip, other) or _lies_in(other_tip, one)


def _lies_in(place, teardrop):
    return gap(Copper("", "", None, [place]), drawn_pour(teardrop), _SAME_PLACE_MM) < _SAME_PLACE_MM


def _tip(teardrop):
    """The middle of its narrow end, and in which direction that lies."""
    points = teardrop["points"]
    if teardrop.get("kind") == "copper":  # Fusion's own, which begin at the pad
        narrow_end = points[2:4]
    else:
        narrow_end = min(_edges(points), key=lambda edge: math.dist(*edge))
    tip, middle = _middle(narrow_end), _middle(points)
    return tip, math.atan2(tip[1] - middle[1], tip[0] - middle[0])


def _middle(points):
    return tuple(sum(coordinates) / len(points) for coordinates in zip(*points))


def change_pours(edit, args):
    asked = {}  # by the pour, which several rows may name: it, and its new settings
    for row in rows(args, "pours", "net", "layer", *_SHAPES, *_SETTINGS, listed=_OF_LISTED_POUR):
        settings = _settings(row)
        if not settings:
            raise bad_args("What is to change? isolate, width, rank, removeDead or thermals")
        for zone in _zones_of(edit.board, [row.get("net")], row):
            if "rank" in settings:
                _refuse_taken_rank(edit.board, zone, settings["rank"])
            asked.setdefault(id(zone), (zone, {}))[1].update(settings)
    changes = [
        (zone, due)
        for zone, settings in asked.values()
        if (due := {name: value for name, value in settings.items() if zone[name] != value})
    ]
    if not changes:
        return {"changed": 0, "mutated": False}
    _draw(edit, [], changes)
    return {"changed": len(changes)}


def _refuse_taken_rank(board, zone, rank):
    if any(other["rank"] == rank and _compete(board, zone, other) for other in board.zones):
        raise Refused("no_free_rank", f"A pour of another net has the rank {rank} where they overlap")


def _width(row):
    return {} if row.get("width") is None else {"width": round(length(row, "width"), 4)}


def _settings(row):
    settings = _width(row)
    if row.get("isolate") is not None:  # 0 is what pours have without one of their own
        settings["isolate"] = 0.0 if number_in(row["isolate"]) == 0 else round(length(row, "isolate"), 4)
    if row.get("rank") is not None:
        settings["rank"] = _rank(row["rank"])
    settings |= {name: flag(row, name) for name in ("thermals", "orphans") if row.get(name) is not None}
    if row.get("removeDead") is not None:
        settings["orphans"] = not flag(row, "removeDead")
    return settings


def remove_pours(edit, args):
    if args.get("pours") is None:
        zones = _zones_of(edit.board, texts(args, "nets", "net"), args)
    else:
        asked = rows(args, "pours", "net", "layer", *_SHAPES, listed=(*_SETTINGS, *_OF_LISTED_POUR))
        named = [zone for row in asked for zone in _zones_of(edit.board, [row.get("net")], row)]
        zones = [zone for zone in edit.board.zones if zone in named]
    only = args.get("only")
    if only not in (None, "pours", "teardrops"):
        raise bad_args("only is pours or teardrops")
    teardrops = [zone for zone in zones if "teardrop" in zone]
    pours = [zone for zone in zones if "teardrop" not in zone]
    if only is None and teardrops and pours:
        raise Refused(
            "ambiguous",
            f"These nets have {len(teardrops)} teardrops and {len(pours)} other pours",
            _hint='Say which to remove: only "teardrops" or only "pours".',
        )
    gone = {None: zones, "pours": pours, "teardrops": teardrops}[only]
    if not gone:
        raise Refused("no_such_item", f"These nets have no {only}")
    edit.run([_at_edge(edit.board, zone, "DELETE", shift=True) for zone in gone])
    wrong = unexpected(edit.before.model, edit.board.model, removed={"polygons": list(map(_drawing, gone))})
    if wrong:
        edit.undo(f"Fusion took away something else: {wrong}")
    return {"removed": len(gone)}


def _zones_of(board, nets, row):
    """The pours of these nets: those on the row's layer, and where it tells corners, the one that has them."""
    nets, corners = {net(board, name) for name in nets}, _shape(row)
    wanted = {"layer": layer(board, row["layer"])} if row.get("layer") else {}
    if corners is not None:
        wanted["points"] = _corners(corners) if isinstance(corners, list) else corners
    found = [zone for zone in board.zones if zone["net"] in nets and alike(zone, wanted)]
    if not found:
        such = " with those corners" if corners is not None else ""
        raise Refused("no_such_item", f"There is no pour of {', '.join(sorted(nets)) or 'no net'}{such}")
    return found


# Drawing and changing


def _draw(edit, new, changes=()):
    """Draws new pours, and gives others new settings: `changes` are (the pour, settings)."""
    lines = [
        _at_edge(edit.board, zone, f"CHANGE {name.upper()} {_value(value)}")
        for zone, settings in changes
        for name, value in settings.items()
    ]
    edit.run(lines + [_line(edit.board, pour) for pour in new])
    removed, added = [], list(map(_drawing, new))
    for zone, settings in changes:
        old = _drawing(zone)
        settings = {name: value for name, value in settings.items() if name in old}
        if settings:
            removed.append(old)
            added.append({**old, **settings})
    wrong = unexpected(edit.before.model, edit.board.model, {"polygons": added}, {"polygons": removed})
    if wrong:
        edit.undo(wrong[0].upper() + wrong[1:])
    for zone, settings in changes:
        if not any(alike(now, {**_drawing(zone), **settings}) for now in edit.board.zones):
            edit.undo(f"The pour of {zone['net']} on {zone['layer']} doesn't have the settings asked for")


def _line(board, pour):
    """The command for a new pour."""
    settings = ("pour", "rank", "isolate", "orphans", "thermals")
    changes = "; ".join(f"CHANGE {name.upper()} {_value(pour[name])}" for name in settings)
    ring = at_points([*pour["points"], pour["points"][0]])
    drawn = f"POLYGON {quoted(pour['net'])} {pour['width']:.4f}mm {ring}"
    return f"{changes}; LAYER {board.layer_called(pour['layer'])}; {straight(drawn)}"


def _value(value):
    if isinstance(value, bool):
        return "ON" if value else "OFF"
    return f"{value:.4f}mm" if isinstance(value, float) else str(value).upper()


def _drawing(zone):
    """What is compared of a pour after an edit (board_changes.py)."""
    left_out = ("thermals", "orphans", "filled", "fills", "teardrop")
    return {name: value for name, value in zone.items() if name not in left_out}


def _at_edge(board, zone, command, shift=False):
    """A click on its edge, as far as can be from those of other pours. Without Shift, DELETE takes one corner."""
    others = [
        edge
        for other in board.zones
        if other is not zone and other["layer"] == zone["layer"]
        for edge in _edges(other["points"])
    ]
    middles = list(map(_middle, _edges(zone["points"])))
    best = max(middles, key=lambda place: min((point_distance(place, *edge) for edge in others), default=0.0))
    click = at_point(best).replace("(", "(S ") if shift else at_point(best)
    return on_layers([zone["layerId"]], f"{command} {click}")


def _edges(points):
    return zip(points, points[1:] + points[:1])


POUR_ACTIONS = {
    "apply_pours": apply_pours,
    "change_pours": change_pours,
    "place_teardrops": place_teardrops,
    "remove_pours": remove_pours,
}
