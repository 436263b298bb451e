"""Reads a line of editor commands, as typed: ADD 'R-0603@parts' 'R7' R90 (25.4mm 12.7mm); VALUE R7 10k;"""

import re
from typing import NamedTuple

MM_PER_UNIT = {"mm": 1.0, "mic": 0.001, "mil": 0.0254, "inch": 25.4}

_WORD = re.compile(r"\s*(?:'((?:[^']|'')*)'|(\([^()']*\))|([^\s;']+)|(;))")
_POINT = re.compile(r"\(\s*([A-Z]*)(>?)\s*([-+]?[\d.]+)(mm|mic|mil|inch)?\s+([-+]?[\d.]+)(mm|mic|mil|inch)?\s*\)", re.I)
_LENGTH = re.compile(r"([-+]?[\d.]+)(mm|mic|mil|inch)?", re.I)


class CommandError(RuntimeError):
    """A command that Fusion refuses; the text is what it prints."""


class Point(NamedTuple):
    """In mm. A click with the right button, written (>x y) or (C>x y), means the group; (S x y) is with Shift."""

    x: float
    y: float
    group: bool = False
    shift: bool = False


class Word(str):
    """A word of a command; a quoted one is never a keyword or an option."""

    quoted = False


def split_commands(line):
    """One list of words and texts of points for each command of the line; empty commands are left out."""
    commands = [[]]
    at = 0
    line = line.rstrip()
    while at < len(line):
        match = _WORD.match(line, at)
        if not match:
            raise CommandError(f"Invalid text: {line[at:].strip()}")
        at = match.end()
        quoted, point, plain, _ = match.groups()
        if quoted is not None:
            word = Word(quoted.replace("''", "'"))
            word.quoted = True
            commands[-1].append(word)
        elif point or plain:
            commands[-1].append(Word(point or plain))
        else:
            commands.append([])
    return [command for command in commands if command]


def read_points(words, unit):
    """The same words with the points among them read; coordinates without a unit are in `unit`."""
    return [_read_point(word, unit) if word.startswith("(") and not word.quoted else word for word in words]


def capitals(name):
    """A part's or a net's name as Fusion keeps it: no file seen has one with a small letter.

    That letters beyond ASCII stay as they are is a guess.
    """
    return "".join(letter.upper() if letter.isascii() else letter for letter in name)


def length(word, unit):
    """A length such as 1.778mm, in mm."""
    match = _LENGTH.fullmatch(word)
    if not match:
        raise CommandError(f"Invalid number: {word}")
    return float(match[1]) * MM_PER_UNIT[(match[2] or unit).lower()]


def turn_and_target(words):
    """Of ROTATE: its angle, R90 without one, and the name or click of what is turned."""
    turn = next((word for word in words if isinstance(word, str) and not word.quoted), "R90")
    target = next((word for word in words if isinstance(word, tuple) or word is not turn), None)
    if target is None:
        raise CommandError("The command waits for a click")
    return turn, target


def _read_point(word, unit):
    match = _POINT.fullmatch(word)
    if not match or match[1].upper() not in ("", "C", "S"):
        raise CommandError(f"Invalid coordinates: {word}")
    keys, right_button, x, x_unit, y, y_unit = match.groups()
    x, y = length(x + (x_unit or ""), unit), length(y + (y_unit or ""), unit)
    return Point(x, y, bool(right_button), keys.upper() == "S")
