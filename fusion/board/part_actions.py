"""Parts of the board.

    move_parts    parts [{ref, x?, y?, rotation?, side?}] -> moved. What isn't given stays; `rotation` is a number of
                  degrees, or EAGLE's text such as "MR180", which tells the side as well; `side` is "top" or "bottom".
                  `conflicts` tells where the parts, or tracks that followed them, are too close to other copper now
    remove_parts  refs -> removed
"""

import re

from argument_values import number_in
from board_arguments import bad_args, number_of, rows, texts
from board_changes import alike, unexpected
from board_clearances import Clearances
from board_geometry import Placement
from editor_commands import at_point, quoted
from refusals import Refused
from route_net import MOST_LISTED

_TURN = re.compile(r"(S?)(M?)R([\d.]+)")
_PLACE = ("x", "y", "rotation", "side")
_FOLLOWING = ("pads", "tracks", "arcs", "polygons", "outlineEdges")  # what a part takes with it


def move_parts(edit, args):
    parts = {part["ref"]: part for part in edit.board.model["components"]}
    moves = {}  # {designator: (the part, where it is to stand)}
    for row in rows(args, "parts", "ref", *_PLACE):
        part = _part(parts, row.get("ref"))
        if len(row) > 1 and not any(name in row for name in _PLACE):
            raise bad_args(f"{part['ref']}: what is to change? {', '.join(_PLACE)}")
        _, asked = moves.get(part["ref"], (part, {}))  # a part may have several rows
        moves[part["ref"]] = (part, _target({**part, **asked}, row))
    lines = {ref: _lines(edit.board, *move) for ref, move in moves.items()}
    moves = {ref: move for ref, move in moves.items() if lines[ref]}  # the others stand there already
    if not moves:
        return {"moved": 0, "mutated": False}
    edit.run([line for of_part in lines.values() for line in of_part])
    _check(edit, moves)
    conflicts = Clearances(edit.board).conflicts_of_parts(moves)
    answer = {"moved": len(moves), "_hint": "fusion_placement_check tells whether parts meet."}
    if conflicts:
        answer["conflicts"] = conflicts[:MOST_LISTED]
        answer["warning"] = (
            f"In {len(conflicts)} places the moved parts, or tracks that followed them, are too close to other copper "
            "or to the board's edge."
        )
    if edit.before.model["tracks"] != edit.board.model["tracks"]:
        answer["_hint"] += (
            " Tracks followed their parts, whatever lies there. Take those in conflicts away (fusion_remove_items) and "
            "route them again; fusion_routing_drc is the proof."
        )
    return answer


def _part(parts, ref):
    part = parts.get(ref)
    if part is None:
        raise Refused("unknown_part", f"The board has no part {ref}", _hint="Names count letter by letter.")
    if part["locked"]:
        raise Refused("part_locked", f"{ref} is locked in Fusion, so it stays where it is")
    return part


def _target(part, row):
    """Where the part is to stand, as the board model tells it."""
    place = {axis: number_of(row, axis, part[axis], "a number, in mm") for axis in "xy"}
    side, rotation = row.get("side"), row.get("rotation")
    if side not in (None, "top", "bottom"):
        raise bad_args(f"{part['ref']}: side is top or bottom")
    if isinstance(rotation, str) and number_in(rotation) is None:
        match = _TURN.fullmatch(rotation.strip().upper())
        if not match:
            raise bad_args(f"{part['ref']}: rotation is a number of degrees, or a text such as R90 or MR180")
        side, rotation = side or ("bottom" if match[2] else "top"), float(match[3])
    else:
        rotation = number_of(row, "rotation", part["rotation"], "a number of degrees")
    turn = rotation % 360
    return {**{axis: round(value, 4) for axis, value in place.items()}, "rotation": turn, "side": side or part["side"]}


def _lines(board, part, target):
    name, lines = quoted(part["ref"]), []
    changes_side = target["side"] != part["side"]
    if changes_side:
        lines.append(f"MIRROR {name}")
    if changes_side or abs(target["rotation"] - part["rotation"]) > 1e-4:
        element = next(one for one in board.content.iterfind("elements/element") if one.get("name") == part["ref"])
        spin = "S" if element.get("rot", "").startswith("S") else ""  # its texts may stand on their head
        turned_to = Placement(degrees=target["rotation"], mirrored=target["side"] == "bottom")
        lines.append(f"ROTATE ={spin}{turned_to.rot} {name}")
    if abs(target["x"] - part["x"]) > 1e-4 or abs(target["y"] - part["y"]) > 1e-4:
        lines.append(f"MOVE {name} {at_point((target['x'], target['y']))}")
    return lines


def _check(edit, moves):
    before, after = edit.before.model, edit.board.model
    there = {part["ref"]: part for part in after["components"]}
    astray = [ref for ref, (_, target) in moves.items() if not alike(there.get(ref), target)]
    if astray:
        edit.undo(f"{', '.join(astray)} did not read back where asked")
    old = [part for part, _ in moves.values()]
    new = [{**part, **target, "middle": there[part["ref"]]["middle"]} for part, target in moves.values()]
    wrong = unexpected(before, after, {"components": new}, {"components": old}, free=_FOLLOWING)
    if wrong or _contacts(before, moves) != _contacts(after, moves):
        edit.undo(wrong or "Other pads moved, or the nets changed")


def _contacts(model, moves):
    """The net of every pad, and the places of those that must stay. Mounting holes have no net, and no key."""
    return {
        pad["key"]: (pad["net"], None if pad["ref"] in moves else pad["at"]) for pad in model["pads"] if pad["key"]
    }


def remove_parts(edit, args):
    parts = {part["ref"]: part for part in edit.board.model["components"]}
    gone = [_part(parts, ref) for ref in dict.fromkeys(texts(args, "refs", "parts", "ref"))]
    if not gone:
        raise bad_args("refs names the parts to remove")
    edit.run([f"DELETE {quoted(part['ref'])}" for part in gone])
    wrong = unexpected(edit.before.model, edit.board.model, removed={"components": gone}, free=_FOLLOWING)
    if wrong:
        edit.undo(wrong)
    return {"removed": [part["ref"] for part in gone]}


PART_ACTIONS = {"move_parts": move_parts, "remove_parts": remove_parts}
