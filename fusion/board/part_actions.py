"""Parts of the board.

    move_parts    parts [{ref, x?, y?, rotation?, side?}], allowShorts? -> moved. What isn't given stays; `rotation` is
                  a number of degrees, or EAGLE's text such as "MR180", which tells the side as well; `side` is "top" or
                  "bottom". No pad comes to lie on copper of another net, and without allowShorts no track that follows.
                  `conflicts` tells what else is too close now
    remove_parts  refs -> removed
"""

import copy
import re

from argument_values import number_in
from board_arguments import bad_args, flag, number_of, rows, texts
from board_changes import alike, unexpected
from board_clearances import BOARD_EDGE, Clearances
from board_copper import fixed_copper, hangs_on, touch
from board_model import board_model
from editor_lines import at_point, quoted
from open_design import Refused
from route_net import MOST_LISTED

_TURN = re.compile(r"(S?)(M?)R([\d.]+)")
_FOLLOWING = ("pads", "tracks", "arcs", "polygons", "outlineEdges")  # what a part takes with it


def move_parts(edit, args):
    allows_shorts = flag(args, "allowShorts")
    parts = {part["ref"]: part for part in edit.board.model["components"]}
    moves = {}
    for row in rows(args, "parts", "ref", "x", "y", "rotation", "side"):
        part = _part(parts, row.get("ref"))
        moves[part["ref"]] = (part, _target(part, row))
    lines = {ref: _lines(edit.board, *move) for ref, move in moves.items()}
    moves = {ref: move for ref, move in moves.items() if lines[ref]}  # the others stand there already
    if not moves:
        return {"moved": 0, "mutated": False}
    _refuse_short_circuits(edit.board, {ref: target for ref, (_, target) in moves.items()})
    edit.run([line for of_part in lines.values() for line in of_part])
    _check(edit, moves)
    conflicts = Clearances(edit.board).conflicts_of_parts(moves)
    if not allows_shorts:
        _undo_short_circuits(edit, moves, conflicts)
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


def _refuse_short_circuits(board, targets):
    """Tracks that hang on the parts follow them, and are not in the way."""
    elements = board.content.find("elements")
    moved = copy.copy(board.content)
    moved[:] = [_moved_elements(elements, targets) if section is elements else section for section in moved]
    before, after = (fixed_copper(model) for model in (board.model, board_model(moved)))
    pads = [piece for piece in before if piece.part in targets]
    staying = [piece for piece in after if piece.part or not any(hangs_on(piece, pad) for pad in pads)]
    known = {(str(piece), other.net) for piece, other in _short_circuits(pads, before)}
    found = [
        (str(piece), str(other))
        for piece, other in _short_circuits([piece for piece in after if piece.part in targets], staying)
        if (str(piece), other.net) not in known
    ]
    if found:
        raise Refused(
            "short_circuit",
            f"{found[0][0]} would lie on {found[0][1]}. No part was moved",
            conflicts=[{"copper": piece, "with": other} for piece, other in found[:MOST_LISTED]],
            _hint="fusion_find_space finds free places. Parts that make room for each other move in one call.",
        )


def _undo_short_circuits(edit, moves, conflicts):
    """Where a track leads after its part has moved, only Fusion knows."""

    def shorts(conflicts):
        return [one for one in conflicts if one["gapMm"] == 0 and one["with"] != BOARD_EDGE]

    found = shorts(conflicts)
    if found:
        known = {(one["net"], one["with"]) for one in shorts(Clearances(edit.before).conflicts_of_parts(moves))}
        found = [one for one in found if (one["net"], one["with"]) not in known]
    if found:
        edit.undo(
            f"Tracks follow their parts, and one of {found[0]['net']} would touch {found[0]['with']}",
            "short_circuit",
            conflicts=[{name: one[name] for name in ("net", "at", "with")} for one in found[:MOST_LISTED]],
            _hint="Take the parts' tracks away first (fusion_remove_items). Or pass allowShorts: then conflicts names "
            "the tracks to take away afterwards.",
        )


def _moved_elements(elements, targets):
    moved = copy.copy(elements)
    for index, element in enumerate(elements):
        target = targets.get(element.get("name"))
        if target:
            moved[index] = copy.deepcopy(element)  # a shallow one shares its attributes with the board as it was
            side = "M" if target["side"] == "bottom" else ""
            moved[index].attrib.update(x=str(target["x"]), y=str(target["y"]), rot=f"{side}R{target['rotation']:g}")
    return moved


def _short_circuits(pieces, others):
    """Pairs that touch, of two nets and not of one part."""
    return [
        (piece, other)
        for piece in pieces
        for other in others
        if piece.net != other.net and piece.part != other.part and touch(piece, other)
    ]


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
    name = quoted(part["ref"])
    lines = [f"MIRROR {name}"] if target["side"] != part["side"] else []
    if lines or abs(target["rotation"] - part["rotation"]) > 1e-4:
        element = next(one for one in board.content.iterfind("elements/element") if one.get("name") == part["ref"])
        spin = "S" if element.get("rot", "").startswith("S") else ""  # its texts may stand on their head
        side = "M" if target["side"] == "bottom" else ""
        lines.append(f"ROTATE ={spin}{side}R{target['rotation']:g} {name}")
    if abs(target["x"] - part["x"]) > 1e-4 or abs(target["y"] - part["y"]) > 1e-4:
        lines.append(f"MOVE {name} {at_point((target['x'], target['y']))}")
    return lines


def _check(edit, moves):
    before, after = edit.before.model, edit.board.model
    there = {part["ref"]: part for part in after["components"]}
    astray = [ref for ref, (_, target) in moves.items() if not alike(there.get(ref), target)]
    if astray:
        edit.undo(f"{', '.join(astray)} did not read back where asked")
    moved = [(part, {**part, **target}) for part, target in moves.values()]
    changed = {"components": [new for _, new in moved]}, {"components": [old for old, _ in moved]}
    wrong = unexpected(before, after, *changed, free=_FOLLOWING)
    if wrong or _contacts(before, moves) != _contacts(after, moves):
        edit.undo(wrong or "Other pads moved, or the nets changed")


def _contacts(model, moves):
    """The net of every pad, and the places of those that must stay."""
    return {pad["key"]: (pad["net"], None if pad["ref"] in moves else pad["at"]) for pad in model["pads"]}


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
