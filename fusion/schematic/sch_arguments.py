"""Reads the arguments of the schematic's verbs; what doesn't fit is refused."""

import math

from sch_reading import sfail


def is_number(value):
    return isinstance(value, (int, float)) and not isinstance(value, bool) and math.isfinite(value)


def number_of(value, expected):
    if not is_number(value):
        sfail("bad_args", expected)
    return float(value)


def text_of(value):
    """Empty for none. The number 0 is a text like any other: a resistor can have that value."""
    if isinstance(value, bool):
        return "true" if value else "false"
    return "" if value is None else str(value)


def point_of(value, expected):
    """[x, y] or {x, y}"""
    if isinstance(value, dict):
        value = [value.get("x"), value.get("y")]
    if not isinstance(value, (list, tuple)) or len(value) != 2 or not all(map(is_number, value)):
        sfail("bad_args", expected)
    return float(value[0]), float(value[1])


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
