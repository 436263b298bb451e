"""Reads the arguments of the schematic's verbs; what doesn't fit is refused."""

from argument_values import check_members, number_in, whole_number_in
from open_design import Refused
from refusals import the_one
from sch_reading import SchError, sfail

_PART_KEYS = ("designator", "references", "refs", "pins", "from", "to")  # each names parts, or pins as U1.3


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
    """A list of names, or one name alone."""
    if value is None or value == "":
        return []
    return [str(name) for name in value] if isinstance(value, (list, tuple)) else [str(value)]


def rows_of(value, expected, members=None):
    """A list of objects with something in it; other members than these are ignored. `expected` is "NAME is [{...}]"."""
    if not isinstance(value, list) or not value or not all(isinstance(row, dict) for row in value):
        sfail("bad_args", expected)
    for index, row in enumerate(value if members else []):
        check_members(row, f"{expected.split()[0]}[{index}]", members)
    return value


def all_of(rows, plan):
    """What `plan` makes of each row. Where one can't be done, none is: the refusal lists those, with their reasons."""
    planned, failed = [], []
    for row in rows:
        try:
            planned.append(plan(row))
        except Refused as refused:
            failed.append((row, refused.answer))
    if failed:
        refuse_all(failed, len(rows))
    return planned


def refuse_all(failed, count):
    """`failed` has (row, its refusal's answer), of a list of so many rows."""
    failed = [(row, {key: value for key, value in why.items() if key != "success"}) for row, why in failed]
    first = failed[0][1]
    codes = {why["errorCode"] for _, why in failed}
    error = "; ".join(dict.fromkeys(why["error"].rstrip(".") for _, why in failed))
    if count > 1:
        error += f". So none of the {count} was done"
    raise SchError(
        first["errorCode"] if len(codes) == 1 else "nothing_done",
        error,
        **{key: value for key, value in first.items() if len(failed) == 1 and key not in ("errorCode", "error")},
        failed=[{**row, **why} for row, why in failed],
    )


def pick_sheet(sheets, args):
    """The number and the element of the sheet that `sheet` names, else of the one with the parts that are named."""
    if not sheets:
        sfail("no_sheet", "The schematic has no sheets")
    wanted = args.get("sheet")
    if wanted is None:
        wanted = _sheet_with_parts(sheets, args)
    if isinstance(wanted, str):
        described = [(sheet.findtext("description") or "").strip() for sheet in sheets]
        if whole_number_in(wanted) is None and wanted.strip():
            found = [i + 1 for i, text in enumerate(described) if text.lower() == wanted.strip().lower()]
            told = "Pass the number of the sheet."
            wanted = the_one("sheet", wanted, found, lambda i: {"sheet": i, "description": described[i - 1]}, told)
    wanted = whole_number_in(wanted)
    if wanted is None:
        sfail("no_sheet", f"sheet is the sheet number (1 to {len(sheets)}) or its description")
    if not 1 <= wanted <= len(sheets):
        sfail("no_sheet", f"Sheet {wanted} does not exist: the schematic has {len(sheets)} sheet(s)")
    return wanted, sheets[wanted - 1]


def _sheet_with_parts(sheets, args):
    """The only sheet that has all parts that the call names; else the first one."""
    rows = [args, *(row for rows in args.values() if isinstance(rows, list) for row in rows if isinstance(row, dict))]
    named = {name.split(".")[0] for row in rows for key in _PART_KEYS for name in names_of(row.get(key))}
    having = [
        number
        for number, sheet in enumerate(sheets, 1)
        if named <= {instance.get("part") for instance in sheet.findall("instances/instance")}
    ]
    return having[0] if len(having) == 1 else 1
