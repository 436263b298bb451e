"""Numbers, names and flags as callers write them, for the add-in's commands and for the modules that are sent to it.

What a caller said and nobody could use is ignored, and the answer names it under ignoredArguments.
"""

import difflib
import functools
import math
import re

from .refusals import Refused

_ALIKE = 0.8  # how much "widht" is like width
_LEAST_LETTERS = 4  # of a name that the other one only continues, as sizeMm does size
_SAME_LENGTH_MM = 0.005  # answers round

# What answers call one thing. A verb reads it under the one of these names that it knows.
_ONE_THING = (
    ("ref", "designator", "name"),
    ("layer", "layerId"),
    ("angle", "degrees", "rotation"),
    ("text", "comment", "value"),
)

_ignored = []  # names of arguments, for the next answer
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


def length_in_mm(row, name, unit=1):
    """What the row has as `xMm`; None without it. Its `x` is read in a `unit` of so many mm.

    Answers may tell both, in mm. Where they differ, somebody has changed one of them.
    """
    in_mm = f"{name}Mm"
    if row.get(in_mm) is None:
        return None
    length, other = number_in(row[in_mm]), number_in(row.get(name))
    if length is None:
        raise Refused("bad_args", f"{in_mm} is a number, in mm")
    if other is not None and min(abs(other - length), abs(other * unit - length)) > _SAME_LENGTH_MM:
        raise Refused("bad_args", f"{name} and {in_mm} say different things: pass one of them")
    return length


def has_unit(value):
    """Whether it was meant as a number that number_in can't read, such as "0.6mm" or "0,95"."""
    return isinstance(value, str) and number_in(value) is None and bool(re.match(r"\s*[-+.]*[0-9]", value))


def ignore(name):
    if name not in _ignored:
        _ignored.append(name)


def telling_ignored(act):
    """Around a command or an action: its answer names what it has ignored."""

    @functools.wraps(act)
    def telling(*args):
        _ignored.clear()  # an action that raised had no answer
        answer = act(*args)
        if _ignored and isinstance(answer, dict):
            answer["ignoredArguments"] = _ignored[:]
        return answer

    return telling


def in_own_words(row, members):
    """The row with each thing under the name that is among `members`, whatever the answer that told it calls it."""
    for names in _ONE_THING:
        own = next((name for name in names if name in members), None)
        given = next((name for name in names if row.get(name) not in (None, "") and name not in members), None)
        if own and given and row.get(own) is None:
            row = {own if name == given else name: value for name, value in row.items() if name != own}
    return row


def check_members(row, place, members):
    """Ignores what a row has besides these members; a slip of one that it lacks is refused."""
    for name in row:
        if name in members or row[name] is None:
            continue
        meant = [one for one in members if row.get(one) is None and _is_slip(name.lower(), one.lower())]
        if meant:
            closest = max(meant, key=lambda one: _likeness(name, one))
            raise Refused("bad_args", f"{place}: {name} isn't known here. Did you mean {closest}?")
        ignore(f"{place}.{name}")


def _is_slip(name, known):
    continues = name.startswith(known) or known.startswith(name)
    if _has_swapped_letters(name, known) or _likeness(name, known) >= _ALIKE:
        return True
    return continues and min(len(name), len(known)) >= _LEAST_LETTERS


def _has_swapped_letters(name, other):
    """Whether two letters beside each other changed places, and all others are the same."""
    differ = [i for i, letters in enumerate(zip(name, other)) if letters[0] != letters[1]]
    if len(name) != len(other) or len(differ) != 2 or differ[1] != differ[0] + 1:
        return False
    return name[differ[0]] == other[differ[1]] and name[differ[1]] == other[differ[0]]


def _likeness(name, other):
    return difflib.SequenceMatcher(None, name.lower(), other.lower(), autojunk=False).ratio()
