"""Reads the arguments of the schematic's verbs; what doesn't fit is refused."""

from argument_values import number_in
from sch_reading import sfail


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


def rows_of(value, expected):
    """A list of objects with something in it."""
    if not isinstance(value, list) or not value or not all(isinstance(row, dict) for row in value):
        sfail("bad_args", expected)
    return value
