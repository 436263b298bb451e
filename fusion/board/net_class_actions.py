"""Net classes, which hold Fusion's rules for single nets: a least width, clearance and drill.

    add_rule     name, kind "width" (also "diffpair", "clearance", "drill"), min, nets or scope "InNet('A') Or ..."
                 or "InNetClass('C')", which then holds the rule itself
                 -> class, number, nets, notHeld: what of the rule a class has no place for
    net_classes  name, nets?, width?, clearance?, drill?: makes the class or changes it -> class, number, nets
"""

import math
import re

from board_arguments import bad_args, named, net, number_of, texts
from board_changes import unexpected
from board_copper import EVERY_LAYER, ends_of, own_tracks, place_of
from board_drawing import AIRWIRES, PADS, VIAS
from board_edit import on_layers
from editor_commands import at_point, in_mm, quoted
from refusals import Refused

_MOST_CLASSES = 16
_LENGTHS = ("width", "clearance", "drill")  # of a class, in the order in which CLASS takes them

# For each kind of rule the class's member, and the arguments that can hold its value, the first one that is there.
_KINDS = {
    "width": ("width", ("min", "minWidth", "preferred", "width")),
    "diffpair": ("width", ("minWidth", "min", "width")),
    "clearance": ("clearance", ("min", "clearance")),
    "drill": ("drill", ("min", "drill")),
    "hole size": ("drill", ("min", "drill")),
}
_NOT_HELD = ("preferred", "max", "gap", "minGap", "maxGap", "maxWidth", "layer")


def add_rule(edit, args):
    kind = str(args.get("kind", "width")).lower()
    if kind not in _KINDS:
        raise Refused("not_supported", f"Fusion's net classes hold no {kind} rule: kind is {', '.join(_KINDS)}")
    member, arguments = _KINDS[kind]
    given = next((argument for argument in arguments if args.get(argument) is not None), "min")
    value = number_of(args, given, what=f"the least {member} in mm")
    if value < 0:
        raise bad_args(f"{given} is the least {member} in mm, not {value}")
    name, nets = args.get("name"), texts(args, "nets")
    scope = str(args.get("scope1") or args.get("scope") or "")
    if scope and not nets:
        name, nets = _covered(edit.board, scope, name)
    if args.get("layer") and name is not None:
        # One class serves all layers, so it holds the least that any of them asks for.
        name = str(name).removesuffix(f" {args.get('toolLayer') or args['layer']}")
        held = next((row[member] for row in _classes(edit.board) if row["name"] == name and row[member]), value)
        value = min(value, held)
    answer = _write_class(edit, name, nets, {member: value})
    return {**answer, "notHeld": [name for name in _NOT_HELD if args.get(name) is not None]}


def _covered(board, scope, name):
    """The class for a rule called `name`, and its nets. A net has one class, so a rule for a class is put into that."""
    nets = re.findall(r"InNet\('([^']+)'\)", scope)
    in_class = re.fullmatch(r"InNetClass\('([^']+)'\)", scope.strip())
    if in_class:
        classes = {row["name"]: row["nets"] for row in board.classes.rows}
        name = named("net_class", in_class[1], list(classes))
        nets = classes.get(name)
    if not nets:
        raise Refused(
            "empty_scope",
            f"The scope {scope} covers no net",
            _hint="scope is InNet('A') Or InNet('B'), or InNetClass('C'); fusion_net_classes lists the classes' nets.",
        )
    return name, nets


def write_net_class(edit, args):
    listed = args.get("clearances")
    if args.get("clearance") is None and isinstance(listed, dict):
        args = {**args, "clearance": listed.get(str(args.get("number")))}
    names = [name for name in _LENGTHS if args.get(name) is not None]
    values = {name: number_of(args, name, what="a length in mm") for name in names}
    if any(value < 0 for value in values.values()):
        raise bad_args("width, clearance and drill are lengths in mm")
    return _write_class(edit, args.get("name"), texts(args, "nets", "net"), values)


def _classes(board):
    """The classes with their own clearance among their lengths."""
    return [
        {
            **row,
            "width": row["widthMm"],
            "drill": row["drillMm"],
            "clearance": row["clearances"].get(str(row["number"]), 0.0),
        }
        for row in board.classes.rows
    ]


def _write_class(edit, name, nets, values):
    """Makes the class, or changes it, and puts the nets into it. `values` are its new lengths, {member: mm}."""
    if not isinstance(name, str) or not name.strip():
        raise bad_args("name is the net class's name")
    nets = [net(edit.board, one) for one in nets]
    classes = {row["number"]: row for row in _classes(edit.board)}
    number = _number_of_class(classes, name)
    unused = {"name": name, **dict.fromkeys(_LENGTHS, 0.0), "nets": []}
    old = classes.get(number, unused)
    new = {**old, **{member: round(value, 4) for member, value in values.items()}}
    lines = []
    if number not in classes or new != old:
        lengths = " ".join(in_mm(new[member]) for member in _LENGTHS)
        lines.append(f"CLASS {number} {quoted(old['name'])} {lengths}")
    joining = [one for one in nets if one not in old["nets"]]
    lines += [_on_net(edit.board, one, f"CHANGE CLASS {number}") for one in joining]
    edit.run(lines)
    _check(edit, number, new, joining)
    return {"class": old["name"], "number": number, "nets": sorted({*old["nets"], *joining}), "mutated": bool(lines)}


def _number_of_class(classes, name):
    """That of the class with this name, else the first free one."""
    known = named("net_class", name, [row["name"] for row in classes.values()])
    for number, row in classes.items():
        if row["name"] == known:
            return number
    for number in range(1, _MOST_CLASSES):
        if number not in classes:
            return number
    raise Refused("no_free_class", f"The board has {len(classes)} net classes already, and can't have more")


def _on_net(board, name, command):
    """A click on something that only belongs to this net."""
    tracks = [track for track in own_tracks(board.model) if track["net"] == name]
    if tracks:  # the middle of a long one lies farthest from other things
        track = max(tracks, key=lambda track: math.dist(*ends_of(track)))
        middle = tuple(sum(coordinates) / 2 for coordinates in zip(*ends_of(track)))
        return on_layers([track["layerId"]], f"{command} {at_point(middle)}")
    pad = _free_pad(board.model["pads"], name)
    if pad:
        layer = PADS if pad["layer"] == EVERY_LAYER else board.layer_called(pad["layer"])
        return on_layers([layer, AIRWIRES], f"{command} {at_point(pad['at'])}")
    via = next((via for via in board.model["vias"] if via["net"] == name), None)
    if via:
        return on_layers([VIAS], f"{command} {at_point(place_of(via))}")
    raise Refused("empty_net", f"{name} has no pad and no copper, so it can't join a class")


def _free_pad(pads, net_name):
    """The net's pad that lies farthest from those of other nets: unplaced parts may stand in each other."""
    others = [pad["at"] for pad in pads if pad["net"] != net_name]
    own = [pad for pad in pads if pad["net"] == net_name]
    return max(own, key=lambda pad: min((math.dist(pad["at"], at) for at in others), default=0), default=None)


def _check(edit, number, wanted, joining):
    """Undoes the edit unless that class is as wanted, and the others have only lost the nets that joined it."""
    before = {row["number"]: row for row in _classes(edit.before)}
    after = {row["number"]: row for row in _classes(edit.board)}
    before.pop(number, None)
    for row in before.values():
        row["nets"] = [one for one in row["nets"] if one not in joining]
    written = after.pop(number, None)
    is_as_wanted = (
        written is not None
        and all(abs(written[member] - wanted[member]) < 1e-3 for member in _LENGTHS)
        and set(written["nets"]) == {*wanted["nets"], *joining}
    )
    if after != before or not is_as_wanted:
        edit.undo("The net classes did not read back as asked")
    wrong = unexpected(edit.before.model, edit.board.model)
    if wrong:
        edit.undo(wrong)


CLASS_ACTIONS = {"add_rule": add_rule, "net_classes": write_net_class}
