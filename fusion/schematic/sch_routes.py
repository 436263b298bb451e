"""Pins by name, and the way of a wire from one point to another."""

from sch_arguments import point_of
from sch_geometry import same
from sch_reading import sfail
from sch_sheet import pin_key, pin_name

OUTWARD = {"left": (-1, 0), "right": (1, 0), "top": (0, 1), "bottom": (0, -1)}


def find_pin(sheet, name):
    """The row of a pin written with its part, as U1.VIN."""
    name = str(name or "")
    if "." not in name:
        sfail("bad_args", f"A pin is Ref.Pin, for example U1.3 (got {name})")
    # A pin's name can hold dots as well, such as 3.3V.
    dots = [at for at in range(len(name) - 1, 0, -1) if name[at] == "."] or [0]
    dot = next((at for at in dots if name[:at] in sheet.lib.parts), dots[-1])
    return sheet.pin_called(name[:dot], name[dot + 1:])


def corners(start, end, first="h", via=()):
    """The corners from start to end: through `via`, then with one corner, "h" across first or "v" up first."""
    points = [start, *via]
    x, y = points[-1]
    if abs(end[0] - x) > 1e-6 and abs(end[1] - y) > 1e-6:
        points.append((end[0], y) if first == "h" else (x, end[1]))
    points.append(end)
    return [point for i, point in enumerate(points) if not i or not same(point, points[i - 1], 1e-6)]


def first_leg(pin):
    """A wire leaves a pin in the pin's own direction."""
    return "h" if pin["side"] in ("left", "right") else "v"


def points_of(values, expected):
    if not isinstance(values, (list, tuple)):
        sfail("bad_args", expected)
    return [point_of(value, expected) for value in values]


def same_net(a, b):
    """The editor may write a net's name in capitals."""
    return a is not None and b is not None and a.upper() == b.upper()


def moved_pins(before, after, asked, nets):
    """Pins that are on another net now though nobody asked: neither for them nor for the net that they were on.

    `asked` are keys of pins, `nets` the names of nets. A pin that was on no net must stay on none.
    """
    return [
        pin_name(pin)
        for pin in before.pins
        if pin_key(pin) not in asked
        and pin["net"] != after.net_of(pin)
        and not any(same_net(pin["net"], net) for net in nets)
    ]
