"""Numbers, names and flags as callers write them, for the add-in's commands and for the modules that are sent to it."""

import math
import re

_NUMBER = re.compile(r"[+-]?([0-9]+\.?[0-9]*|\.[0-9]+)(e[+-]?[0-9]+)?", re.IGNORECASE)


def number_in(value):
    """The number, which may stand in quotes; None for whatever else, "0,95" and "0.6mm" included."""
    if isinstance(value, str) and _NUMBER.fullmatch(value.strip()):
        value = float(value)
    if isinstance(value, bool) or not isinstance(value, (int, float)) or not math.isfinite(value):
        return None
    return value


def text_in(value):
    """The text; a whole number counts as one, since nets and pads have such names. None for whatever else."""
    is_number = isinstance(value, int) and not isinstance(value, bool)
    return str(value) if is_number or isinstance(value, str) else None


def flag_in(value):
    """True or False, which may stand in quotes; None for whatever else."""
    return {"true": True, "false": False}.get(str(value).strip().lower())


def whole_number_in(value):
    """3, 3.0 or "3" as 3; None for whatever else."""
    number = number_in(value)
    return int(number) if number is not None and number == int(number) else None
