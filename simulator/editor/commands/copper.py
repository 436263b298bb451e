"""The copper of a board, and what is drawn on its other layers: LINE, VIA, POLYGON, RIPUP, RATSNEST, AUTO."""

import re
from xml.etree.ElementTree import SubElement

from editor import autorouter, layers, pours
from editor.command_line import CommandError, capitals
from editor.copper import copper, open_connections, spot
from editor.design_rules import Rules
from editor.fusion_form import convert_polygon
from editor.geometry import at, bent, on_wire, put, same, set_property
from editor.picking import CATCH, hidden_layers, items, pick

_LENGTH = re.compile(r"[\d.]+(mm|mic|mil|inch)?", re.I)
_SHOWN_ON = {"pad": {layers.PADS}, "via": {layers.VIAS}}  # as the names of these layers say; all else on its own


def line(editor, words):
    """LINE 'GND' 0.25mm (a) (b) ...: a track of that signal on a copper layer, else a plain line."""
    points = bent(_points(words, 2), editor.wire_bend)
    width = _width(editor, words)
    editor.change()
    owner = _signal(editor, words) if editor.layer in layers.COPPER else editor.plain
    for start, end in zip(points, points[1:]):
        _add_wire(owner, start, end, width, editor.layer)


def _add_wire(owner, start, end, width, layer):
    wire = SubElement(owner, "wire")
    put(wire, start, "x1", "y1")
    put(wire, end, "x2", "y2")
    wire.attrib.update(width=width, layer=str(layer))
    return wire


def via(editor, words):
    """VIA 'GND' 0.6mm ROUND 1-16 (a) (b) ...; the hole is as large as CHANGE DRILL says.

    That 1-16 counts places, as in the file, and that any span is taken, are guesses.
    """
    points = _points(words, 1)
    options = [word for word in words if isinstance(word, str) and not word.quoted]
    diameter = next((editor.length(word) for word in options if _LENGTH.fullmatch(word)), None)
    extent = next((word for word in options if re.fullmatch(r"\d+-\d+", word)), None)
    shape = next((word.lower() for word in options if word.lower() in ("round", "square", "octagon")), "round")
    drill = editor.style["drill"]
    if diameter is not None and diameter <= float(drill):
        raise CommandError(f"A via of {diameter:g} mm has no room for a hole of {drill} mm")
    editor.change()
    signal = _signal(editor, words)
    for point in points:
        via = SubElement(signal, "via")
        put(via, point)
        via.attrib.update(extent=extent or layers.through(editor.drawing.content), drill=drill, solderMask="auto")
        if diameter is not None:
            via.set("diameter", f"{diameter:g}")
        if shape != "round":
            via.set("shape", shape)


def polygon(editor, words):
    """POLYGON 'GND' 0.2mm (a) (b) (c) (a): a pour on a copper layer; it gets its copper from RATSNEST.

    Its edges follow the wire bend, as a line's do: from memory of EAGLE.
    """
    points = _points(words, 4)
    if points[0] != points[-1]:
        raise CommandError("The polygon is not closed")
    width = _width(editor, words)
    editor.change()
    is_copper = editor.layer in layers.COPPER
    owner = _signal(editor, words) if is_copper and editor.style["pour"] != "cutout" else editor.plain
    polygon = SubElement(owner, "polygon", width=width, layer=str(editor.layer))
    for name in ("pour", "isolate", "orphans", "thermals", "rank") if is_copper else ():
        set_property(polygon, name, editor.style[name])
    for point in bent(points, editor.wire_bend)[:-1]:
        put(SubElement(polygon, "vertex"), point)
    convert_polygon(polygon, owner, editor.drawing.content)


def ripup(editor, words):
    """RIPUP (on it) takes one track or via, RIPUP 'GND' all of a signal, RIPUP @ the copper of the pours.

    A guess: what is ripped up leaves no airwire before the next RATSNEST.
    """
    if words == ["@"]:
        pours.clear(editor.drawing.content)
        return
    for word in words or [signal.get("name") for signal in editor.drawing.content.iterfind("signals/signal")]:
        if isinstance(word, tuple):
            _, element, signal, _ = pick(editor, word, ["track", "via"])
            taken = [element]
        else:
            signal = signal_named(editor, word)
            taken = [element for element in signal if element.tag in ("wire", "via")]
        editor.change()
        for element in taken:
            signal.remove(element)
            _remove_teardrops(signal, element)
        remove_if_empty(editor, signal)


def _remove_teardrops(signal, gone):
    """A guess: a teardrop goes with the track that its tip lies on, and with the via that it starts at."""
    for teardrop in signal.findall("teardrop"):
        if gone.tag == "via":
            goes = same(at(gone), at(teardrop, "vx", "vy"))
        else:
            goes = gone.get("layer") == teardrop.get("layer") and on_wire(gone, at(teardrop, "tx", "ty"))
        if goes:
            signal.remove(teardrop)


def ratsnest(editor, words):
    """Computes the copper of every pour, and the airwires. The board is not modified by that.

    That a file holds airwires as EAGLE's do is a guess: the real boards have none left.
    """
    board = editor.drawing.content
    pours.fill(board)
    for signal in board.iterfind("signals/signal"):
        signal[:] = [element for element in signal if element.get("layer") != str(layers.AIRWIRES)]
    for signal, start, end in list(open_connections(board, copper(board))):
        _add_wire(signal, start, end, "0", layers.AIRWIRES).set("extent", "1-1")


def auto(editor, words):
    """AUTO routes everything, AUTO 'A' 'B' these signals, as far as there is room. Without a dialog: a guess."""
    names = {signal_named(editor, word).get("name") for word in words}
    routes, failed = autorouter.route(editor.drawing.content, names)
    if routes:
        editor.change()
    board = editor.drawing.content
    width, drill = (f"{Rules(board).mm(name):g}" for name in ("msWidth", "msDrill"))
    for signal, tracks, vias in routes:
        for layer, points in tracks:
            for start, end in zip(points, points[1:]):
                _add_wire(signal, start, end, width, layer)
        for point in vias:
            put(SubElement(signal, "via", extent=layers.through(board), drill=drill, solderMask="auto"), point)
    return f"{len(routes)} connections routed, {failed} not"


def signal_named(editor, name):
    for signal in editor.drawing.content.iterfind("signals/signal"):
        if signal.get("name").upper() == name.upper():
            return signal
    raise CommandError(f"Unknown signal: {name}")


def signal_at(editor, point):
    """Of the nearest track, via, pad or edge of a pour on the visible layers."""
    hidden = hidden_layers(editor)
    click = spot(point[:2])
    near = [
        (click.gap(item), item.signal)
        for item in copper(editor.drawing.content)
        if item.signal and any(str(layer) not in hidden for layer in _SHOWN_ON.get(item.kind, item.layers))
    ]
    near += [(to(point), owner.get("name")) for kind, _, owner, to in items(editor) if kind == "polygon"]
    distance, name = min(((away, name) for away, name in near if name), default=(CATCH + 1, None))
    if distance > CATCH:
        raise CommandError(f"Nothing to take at ({point.x:g} {point.y:g})")
    return signal_named(editor, name)


def remove_if_empty(editor, signal):
    if not len(signal):
        editor.drawing.content.find("signals").remove(signal)


def _signal(editor, words):
    """The signal that the command names, made when it is new; without a name a new one."""
    signals = editor.drawing.content.find("signals")
    if signals is None:
        signals = SubElement(editor.drawing.content, "signals")
    name = next((word for word in words if isinstance(word, str) and word.quoted), None)
    known = {signal.get("name").upper(): signal for signal in signals}
    if name is None:
        name = next(name for name in (f"S${number}" for number in range(1, 1 << 20)) if name not in known)
    found = known.get(name.upper())
    return SubElement(signals, "signal", name=capitals(name)) if found is None else found


def _points(words, count):
    points = [word[:2] for word in words if isinstance(word, tuple)]
    if len(points) < count:
        raise CommandError("The command waits for a click")
    return points


def _width(editor, words):
    """The width in the command, else the one that CHANGE WIDTH set."""
    found = [word for word in words if isinstance(word, str) and not word.quoted and _LENGTH.fullmatch(word)]
    return f"{editor.length(found[0]):g}" if found else editor.style["width"]


COMMANDS = {
    "AUTO": auto,
    "LINE": line,
    "POLYGON": polygon,
    "RATSNEST": ratsnest,
    "RIPUP": ripup,
    "VIA": via,
    "WIRE": line,
}
