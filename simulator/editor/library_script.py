"""A library as the script of editor commands that would draw it again. Its form is a guess, from EAGLE."""

from editor import polygons
from editor.geometry import Turn


def write(library):
    lines = ["# Written by the simulated Fusion.", "Grid mm;", "Set Wire_Bend 2;"]
    for package in library.iterfind("packages/package"):
        lines += ["", f"Edit {_quoted(package.get('name') + '.pac')};", *_drawn(package)]
    for symbol in library.iterfind("symbols/symbol"):
        lines += ["", f"Edit {_quoted(symbol.get('name') + '.sym')};", *_drawn(symbol)]
    for deviceset in library.iterfind("devicesets/deviceset"):
        lines += ["", f"Edit {_quoted(deviceset.get('name') + '.dev')};", *_device(deviceset)]
    return "\n".join(lines) + "\nGrid last;\n"


def _device(deviceset):
    yield f"Prefix {_quoted(deviceset.get('prefix') or '')};"
    yield f"Value {'On' if deviceset.get('uservalue') == 'yes' else 'Off'};"
    for gate in deviceset.iterfind("gates/gate"):
        yield f"Add {gate.get('symbol')} {_quoted(gate.get('name'))} {_point(gate)};"
    for device in deviceset.iterfind("devices/device"):
        if device.get("package"):
            yield f"Package {_quoted(device.get('package'))} {_quoted(device.get('name'))};"
        for connect in device.iterfind("connects/connect"):
            pin = f"{connect.get('gate')}.{connect.get('pin')}"
            yield f"Connect {_quoted(pin)} {_quoted(connect.get('pad'))};"


def _drawn(part):
    layer = None
    for element in part:
        if element.get("layer") and element.get("layer") != layer:
            layer = element.get("layer")
            yield f"Layer {layer};"
        if element.tag in _COMMANDS:
            yield _COMMANDS[element.tag](element) + ";"


def _text(text):
    return f"Change Size {text.get('size')}; Text {_quoted(text.text or '')} {_turn(text)} {_point(text)}"


def _pin(pin):
    options = " ".join(pin.get(key, default) for key, default in (("direction", "io"), ("function", "none")))
    length, visible = pin.get("length", "long"), pin.get("visible", "both")
    options += f" {length} {_turn(pin)} {visible} {pin.get('swaplevel', 0)}"
    return f"Pin {_quoted(pin.get('name'))} {options} {_point(pin)}"


def _pad(pad):
    options = f"{pad.get('shape', 'round')} {pad.get('diameter', 0)} {_turn(pad)}"
    return f"Change Drill {pad.get('drill')}; Pad {_quoted(pad.get('name'))} {options} {_point(pad)}"


def _smd(smd):
    options = f"{smd.get('dx')} {smd.get('dy')} -{smd.get('roundness', 0)} {_turn(smd)}"
    return f"Smd {_quoted(smd.get('name'))} {options} {_point(smd)}"


def _circle(circle):
    """By its middle and a point on it."""
    edge = float(circle.get("x")) + float(circle.get("radius"))
    return f"Circle {circle.get('width')} {_point(circle)} ({edge:g} {circle.get('y')})"


def _polygon(polygon):
    corners = polygons.vertices(polygon)
    return f"Polygon {polygon.get('width', 0)} {' '.join(map(_point, corners + corners[:1]))}"


_COMMANDS = {
    "circle": _circle,
    "hole": lambda it: f"Hole {it.get('drill')} {_point(it)}",
    "pad": _pad,
    "pin": _pin,
    polygons.SHAPE: _polygon,
    "rectangle": lambda it: f"Rect {_turn(it)} {_point(it, '1')} {_point(it, '2')}",
    "smd": _smd,
    "text": _text,
    "wire": lambda it: f"Wire {it.get('width')} {_point(it, '1')} {_curve(it)}{_point(it, '2')}",
}


def _curve(wire):
    return f"{float(wire.get('curve')):+g} " if wire.get("curve") else ""


def _point(element, end=""):
    return f"({element.get('x' + end)} {element.get('y' + end)})"


def _turn(element):
    return str(Turn.read(element.get("rot")))


def _quoted(text):
    return "'" + text.replace("'", "''") + "'"
