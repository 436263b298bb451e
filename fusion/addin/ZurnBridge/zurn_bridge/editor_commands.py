"""What is typed into Fusion's electronics editors: their command language, in millimetres.

For the add-in and for the modules that are sent to it, which bring this file along.
"""

import contextlib
import re

from .refusals import Refused

_FARTHEST = 2**31 / 320_000  # mm; the editor counts lengths in whole numbers, 320,000 to the millimetre

# What lines set, and what sets it back. But for the layers shown, Fusion doesn't tell what was set before: then it is
# the editor's own default. A CHANGE that clicks on something also sets how the next things will look.
_SET_BACK = {
    "CHANGE ALIGN": "BOTTOM-LEFT",
    "CHANGE CLASS": "0",
    "CHANGE DRILL": "0.6MM",
    "CHANGE ISOLATE": "0",
    "CHANGE ORPHANS": "OFF",
    "CHANGE POUR": "SOLID",
    "CHANGE RANK": "1",
    "CHANGE SIZE": "1.778MM",
    "CHANGE THERMALS": "ON",
    "CHANGE WIDTH": "0.1524MM",
    "DISPLAY": "LAST",
    "LAYER": "1",
    "SET CONFIRM": "OFF",
    "SET WIRE_BEND": "0",
}
_SETTING = re.compile(rf"(?:^|;) *({'|'.join(_SET_BACK)}) +([^ ;]+)")
_INFO_LAYER = "97"  # schematics only, which begin with it


def quoted(text):
    """One word of a command, whatever it holds."""
    text = str(text)
    if any(ord(letter) < 32 for letter in text):  # a line break would start a new command
        raise Refused("bad_args", f"{text!r} has a line break or another control character, which no command can take")
    if re.search(r"[\ud800-\udfff\ufffe\uffff]", text):  # no copy of the design could be read any more
        raise Refused("bad_args", f"{text!a} has a code that is no character, which a design's XML can't hold")
    return "'" + text.replace("'", "''") + "'"


def within_reach(length):
    if not abs(length) < _FARTHEST:
        raise Refused("bad_args", f"{length:g} mm is beyond the {int(_FARTHEST)} mm that a drawing can reach")
    return float(length)


def in_mm(length):
    """With more than four decimals where they count: a line that should join another ends at the very same place."""
    return re.sub("0{1,2}$", "", f"{within_reach(length):.6f}") + "mm"


def at_point(point):
    return f"({in_mm(point[0])} {in_mm(point[1])})"


def at_points(points):
    return " ".join(map(at_point, points))


def confirmed(answer, command):
    """The command with "YES" or "NO" to what Fusion asks."""
    return f"SET CONFIRM {answer}; {command}; SET CONFIRM OFF;"


def straight(command):
    """A command that draws lines, without the corners that Fusion else puts into slanted ones."""
    return f"SET WIRE_BEND 2; {command}; SET WIRE_BEND 0"


def type_line(app, line):
    """Types it, and sets back what it has set, also when Fusion refuses it: what the user draws next is his."""
    touched = dict(_SETTING.findall(re.sub("'[^']*'", "''", line)))
    if touched.get("LAYER") == _INFO_LAYER:
        del touched["LAYER"]
    try:
        answer = _type(app, line)
        touched = {name: value for name, value in touched.items() if value.upper() != _SET_BACK[name]}
        return answer
    finally:
        if touched:
            _type(app, "; ".join(f"{name} {_SET_BACK[name]}" for name in touched) + ";")


@contextlib.contextmanager
def on_fine_grid(app):
    """Groups and clicks snap to the grid; the user's comes back."""
    _type(app, "GRID MM 0.001;")
    try:
        yield
    finally:
        _type(app, "GRID LAST;")


def _type(app, line):
    return app.executeTextCommand(f"Electron.run {line}")
