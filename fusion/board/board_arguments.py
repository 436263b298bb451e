"""The arguments of the board's actions: refusals tell the caller what was wrong, with the real names."""

from argument_values import (
    check_members,
    flag_in,
    has_unit,
    ignore,
    in_own_words,
    length_in_mm,
    number_in,
    text_in,
    whole_number_in,
)
from editor_commands import within_reach
from refusals import Refused, the_one


def bad_args(problem):
    return Refused("bad_args", problem)


def rows(args, name, *members, listed=()):
    """The argument `name`: a list of objects with these members, which isn't empty, or one object.

    Callers may pass rows on as another verb has listed them: `listed` are members that such rows have, and that nobody
    reads here. Others are ignored, and the answer tells them.
    """
    found = args.get(name)
    found = [found] if found and isinstance(found, dict) else found
    is_list = isinstance(found, list) and found and all(isinstance(row, dict) for row in found)
    found = [with_own_place(in_own_words(row, members), members, name) for row in found] if is_list else []
    # A part that is called by a number, as 7, may be named by that number.
    found = [{**row, "ref": text_in(row["ref"])} if "ref" in row else row for row in found]
    if not found or any(row.get("ref", "") is None for row in found):
        raise bad_args(f"{name} is [{{{', '.join(members)}}}, ...]")
    for index, row in enumerate(found):
        if "rotation" in members and {"gates", "gate"} & row.keys() and {"rotation", "x", "y"} & row.keys():
            raise bad_args(
                f"{name}[{index}] is listed by a schematic, and its place is that on the sheet: "
                "pass only ref and what is to change on the board"
            )
        check_members(row, f"{name}[{index}]", members + tuple(listed))
    return found


def texts(args, *names):
    """One text or a list of texts, under the first of these names that is there; else none."""
    given = next((args[name] for name in names if args.get(name) is not None), [])
    if not isinstance(given, list):
        given = [given]
    found = [text_in(one) for one in given]
    if None in found:
        raise bad_args(f"{names[0]} is a text or a list of texts")
    return found


def length(args, name, default=None):
    """A length above 0, in mm."""
    value = default if args.get(name) is None else number_in(args[name])
    if value is None or value <= 0:
        raise bad_args(f"{name} is a length in mm, above 0")
    return within_reach(value)


def number_of(args, name, default=None, what="a number"):
    value = default if args.get(name) is None else number_in(args[name])
    if value is None:
        raise bad_args(f"{name} is {what}, not {args.get(name)}")
    return value


def flag(args, name):
    """True or False; None without it."""
    value = args.get(name)
    if value is not None and flag_in(value) is None:
        raise bad_args(f"{name} is true or false, not {value}")
    return flag_in(value)


def limit_in(args, default):
    """How many rows to list; `default` without a `limit`, and for what can't be one."""
    given = args.get("limit")
    if given is None:
        return default
    if has_unit(given):
        raise bad_args(f"limit is a whole number above 0, not {given}")
    count = whole_number_in(given)
    if count is None or count < 1:
        ignore("limit")
        return default
    return count


def point(value, name="x and y"):
    """{x, y} or [x, y] in mm."""
    pair = [value.get("x"), value.get("y")] if isinstance(value, dict) else value
    numbers = [number_in(one) for one in pair] if isinstance(pair, list) else []
    if len(numbers) != 2 or None in numbers:
        raise bad_args(f"{name}: a place on the board is two numbers, in mm")
    return within_reach(numbers[0]), within_reach(numbers[1])


def with_own_place(row, members, name):
    """The row with x and y, which answers also tell as xMm and yMm, as `position` or `at`."""
    if not {"x", "y"} <= set(members):
        return row
    in_mm = {axis: length_in_mm(row, axis) for axis in "xy" if row.get(f"{axis}Mm") is not None}
    row = {member: value for member, value in row.items() if member not in ("xMm", "yMm")} | in_mm
    place = next((word for word in ("position", "at") if row.get(word) is not None), None)
    is_word = isinstance(row.get(place), str) and None not in (row.get("x"), row.get("y"))  # such as "above"
    if place is None or is_word:
        return row
    x, y = point(row[place], name)
    said = {member: value for member, value in row.items() if member != place and value is not None}
    return {"x": x, "y": y, **said}


def named(kind, name, known):
    """The one of the `known` names that is meant: letter by letter, else in any case. None without any."""
    if known.count(name) == 1:
        return name
    found = [one for one in known if one.upper() == str(name).upper()]
    return the_one(kind, name, found, lambda one: {kind: one}, "Names that differ only in case count letter by letter.")


def net(board, name):
    """The net as the board spells it."""
    found = named("net", name, board.model["nets"])
    if found is None:
        raise Refused("unknown_net", f"The board has no net {name}", _hint="fusion_netlist lists its nets.")
    return found


def layer(board, name):
    """The copper layer's name, such as F.Cu; the editor's own names and numbers are understood too."""
    found = board.copper_names.get(board.layer_called(name))
    if found is None:
        raise Refused("invalid_layer", f"{name} is no copper layer here: {', '.join(board.model['copperLayers'])}")
    return found
