"""Reads the arguments of the schematic's verbs; what doesn't fit is refused."""

from argument_values import check_members, in_own_words, length_in_mm, number_in, whole_number_in
from refusals import Refused, the_one
from sch_geometry import MIL
from sch_reading import SchError, sfail

_PART_KEYS = ("designator", "ref", "references", "refs", "pins", "from", "to")  # each names parts, or pins as U1.3


def require(args, *names):
    for name in names:
        if args.get(name) in (None, "", [], {}):
            sfail("bad_args", f"{name} is required")


def number_of(args, name, expected, default=None):
    """The number under this name, `default` when it is missing or null."""
    number = default if args.get(name) is None else number_in(args[name])
    if number is None:
        sfail("bad_args", expected)
    return float(number)


def quarter_turn_of(args, name):
    """In degrees, from 0 on: parts and labels stand in no other way on a sheet."""
    expected = f"{name} is 0, 90, 180 or 270"
    degrees = number_of(args, name, expected) % 360
    if degrees % 90:
        sfail("bad_args", expected)
    return degrees


def lengths_of(args, names, default=None):
    """In mm. `x` is in mil, and `xMm`, as answers tell places, in mm."""
    in_mm = [length_in_mm(args, name, MIL) for name in names]
    expected = f"{' and '.join(names)} are numbers, in mil"
    return [
        number_of(args, name, expected, default) * MIL if length is None else length
        for name, length in zip(names, in_mm)
    ]


def text_of(value):
    """Empty for none. The number 0 is a text like any other: a resistor can have that value."""
    if isinstance(value, bool):
        return "true" if value else "false"
    return "" if value is None else str(value)


def point_of(value, expected):
    """[x, y] or {x, y}"""
    if isinstance(value, dict):
        value = [value.get("x"), value.get("y")]
    return tuple(numbers_of(value, 2, expected))


def numbers_of(value, count, expected):
    numbers = [number_in(one) for one in value] if isinstance(value, (list, tuple)) else []
    if len(numbers) != count or None in numbers:
        sfail("bad_args", expected)
    return [float(number) for number in numbers]


def names_of(value):
    """A list of names, or one name alone. A row that lists a pin counts as its name."""
    if value is None or value == "":
        return []
    return [pin_word(name) for name in (value if isinstance(value, (list, tuple)) else [value])]


def pin_word(said):
    """U1.VIN for the row of that pin in whichever answer; a text stays as it is."""
    if not isinstance(said, dict):
        return text_of(said)
    part = text_of(said.get("designator") or said.get("ref"))
    told = [said[name] for name in ("pin", "key", "id", "pad", "number") if said.get(name) is not None]
    pin = text_of(told[0] if told else None)
    if not part or pin.startswith(f"{part}."):
        return pin
    return f"{part}.{said['gate']}.{pin}" if said.get("gate") else f"{part}.{pin}"


def listed(said, number):
    """(identifier, net) of what is meant on the sheet of that number: by a row of sch_items, or by the former alone.

    The same identifier can mean something else on another sheet.
    """
    if not isinstance(said, dict):
        return text_of(said), None
    if whole_number_in(said.get("sheet")) not in (None, number):
        sfail(
            "bad_args",
            f"{said.get('id')} is on sheet {said['sheet']}, and sheet {number} is meant here: post what is on each "
            "sheet in a call of its own",
        )
    return text_of(said.get("id")), said.get("net")


def rows_of(value, expected, members=None):
    """A list of objects with something in it, or one alone; other members than these are ignored.

    `expected` is "NAME is [{...}]".
    """
    value = [value] if value and isinstance(value, dict) else value
    if not isinstance(value, list) or not value or not all(isinstance(row, dict) for row in value):
        sfail("bad_args", expected)
    if members:
        value = [in_own_words(row, members) for row in value]
        name = expected.split()[0]
        for index, row in enumerate(value):
            check_members(row, f"{name}[{index}]", members)
    return value


def each_of(rows, plan, told):
    """(what `plan` makes of the rows, the `failed` ones): a row that it refuses is told by `told`, with the reason."""
    planned, failed = [], []
    for row in rows:
        try:
            planned.append(plan(row))
        except Refused as refused:
            failed.append({**told(row), **reason(refused.answer)})
    return planned, failed


def reason(answer):
    """What a row of `failed` has of a refusal."""
    more = {key: value for key, value in answer.items() if key not in ("success", "error", "errorCode")}
    return {"error": answer["error"], "code": answer["errorCode"], **more}


def errors_of(failed):
    return "; ".join(dict.fromkeys(row["error"].rstrip(".") for row in failed))


def refuse_all(nothing, failed):
    """Where nothing of a list can be done. `nothing` says so in words."""
    raise SchError("nothing_to_do", f"{nothing}: {errors_of(failed)}", failed=failed)


def pick_sheet(sheets, args):
    """The number of the sheet that the call tells, else of one with the parts or nets that it names."""
    number = told_sheet(sheets, args)
    return _sheet_with_what_is_named(sheets, args) if number is None else number


def told_sheet(sheets, args):
    """The number of the sheet that `sheet` names, or the listed rows do; None where the call tells none."""
    if not sheets:
        sfail("no_sheet", "The schematic has no sheets")
    wanted = args.get("sheet")
    if wanted is None:
        told = {whole_number_in(row.get("sheet")) for row in _rows_in(args)} - {None}
        if len(told) != 1:
            return None
        number = told.pop()  # as sch_items has it in its rows
    elif isinstance(wanted, str) and wanted.strip() and whole_number_in(wanted) is None:
        number = _sheet_described_as(sheets, wanted)
    else:
        number = whole_number_in(wanted)
    if number is None:
        sfail("no_sheet", f"sheet is the sheet number (1 to {len(sheets)}) or its description")
    if not 1 <= number <= len(sheets):
        sfail("no_sheet", f"Sheet {number} does not exist: the schematic has {len(sheets)} sheet(s)")
    return number


def _sheet_described_as(sheets, wanted):
    """Its number; None without one."""
    descriptions = {number: (sheet.findtext("description") or "").strip() for number, sheet in enumerate(sheets, 1)}
    found = [number for number, text in descriptions.items() if text.lower() == wanted.strip().lower()]

    def told(number):
        return {"sheet": number, "description": descriptions[number]}

    return the_one("sheet", wanted, found, told, "Pass the number of the sheet.")


def _sheet_with_what_is_named(sheets, args):
    """The number of the first sheet with all parts that the call names, else with any of them.

    Where it names no parts, the same with nets. Without either it is 1.
    """
    rows = _rows_in(args)
    named = {name.split(".")[0] for row in rows for key in _PART_KEYS for name in names_of(row.get(key))}
    named |= {pin_word(row).split(".")[0] for row in rows if "." in text_of(row.get("pin"))}
    names_on = _parts_on
    if not named:
        named = {name.upper() for row in rows for name in names_of(row.get("net"))}
        names_on = _nets_on
    with_all = [number for number, sheet in enumerate(sheets, 1) if named <= names_on(sheet)]
    with_any = [number for number, sheet in enumerate(sheets, 1) if named & names_on(sheet)]
    return next(iter(with_all + with_any), 1)


def _rows_in(args):
    """The arguments themselves, and the rows that they list."""
    rows = [args]
    for value in args.values():
        rows += [row for row in (value if isinstance(value, list) else [value]) if isinstance(row, dict)]
    return rows


def _parts_on(sheet):
    return {instance.get("part") for instance in sheet.findall("instances/instance")}


def _nets_on(sheet):
    """Of nets and buses, in capitals."""
    return {line.get("name").upper() for line in (*sheet.iter("net"), *sheet.iter("bus"))}
