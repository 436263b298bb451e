"""Design rule check and electrical rule check. The editor keeps what they find; a file holds only approvals.

These are a few of Fusion's checks. Their texts, and the places that they name, are guesses.
"""

import hashlib
from collections import Counter
from typing import NamedTuple

from editor import layers, polygons
from editor.copper import Grid, board_edges, copper, open_connections, spot
from editor.design_rules import Clearances, Rules
from editor.geometry import at, ends, number, on_wire, same
from editor.wiring import Wiring

_NEAR_ENOUGH = 1e-4  # mm; what keeps a distance exactly is no error

# A guess: Fusion documents that an error has a number, but not which.
_CODES = {
    "overlap": 1,
    "clearance": 3,
    "dimension": 4,
    "width": 5,
    "drill": 11,
    "airwire": 20,
    "single_pin": 106,
    "missing_junction": 111,
    "no_value": 113,
    "unconnected_pin": 202,
    "output_conflict": 205,
}


class Finding(NamedTuple):
    """`kind` is a key of _CODES, `severity` "warning", "error" or "airwire"."""

    kind: str
    severity: str
    description: str
    point: tuple
    layer: int = 0  # on a board
    sheet: int = 0  # in a schematic
    names: tuple = ()  # in a schematic: of the parts, pins and nets that it is about

    @property
    def code(self):
        return _CODES[self.kind]

    @property
    def strings(self):
        """s1 to s6"""
        return {f"s{place}": name for place, name in enumerate((self.names + ("",) * 6)[:6], 1)}

    @property
    def signature(self):
        """In the shape of the approvals in real files."""
        if self.sheet:
            return ",".join([str(self.code), str(self.sheet), *self.strings.values()])
        return f"{self.code},{self.layer},{hashlib.sha1(repr(self.point).encode()).hexdigest()[:16]}"

    def is_approved(self, content):
        return any(one.get("hash") == self.signature for one in content.iterfind("errors/approved"))


# Boards


def check_board(board):
    """The copper of pours counts as it is stored, and only for what it connects."""
    items = [item for item in copper(board) if item.kind != "hole"]
    checks = (_clearances, _sizes, _edges, _airwires)
    return list(dict.fromkeys(finding for check in checks for finding in check(board, items)))


def _clearances(board, items):
    clearances = Clearances(board)
    grid = Grid(items, clearances.widest)
    done = set()
    for item in items:
        done.add(item)
        for other in grid.near(item):
            if other in done or not item.layers & other.layers or _belong_together(item, other):
                continue
            gap = item.gap(other)
            if gap < clearances.between(item, other) - _NEAR_ENOUGH:
                kind, text = ("overlap", "Overlap") if gap <= 0 else ("clearance", "Clearance")
                yield Finding(kind, "error", text, _between(item, other), min(item.layers & other.layers))


def _belong_together(item, other):
    """One signal, or one package that draws something on its own pads."""
    if item.signal == other.signal and item.signal is not None:
        return True
    both_wired_pads = all(one.pad and one.signal for one in (item, other))
    return item.part == other.part and bool(item.part) and not both_wired_pads


def _between(item, other):
    """Where the two come nearest, as well as it can be told: the corner of one that is nearest to the other."""
    corners = [(point, other) for point in item.points] + [(point, item) for point in other.points]
    return min(corners, key=lambda corner: spot(corner[0]).gap(corner[1]))[0]


def _sizes(board, items):
    rules = Rules(board)
    thinnest, smallest = rules.mm("msWidth") - _NEAR_ENOUGH, rules.mm("msDrill") - _NEAR_ENOUGH
    for item in items:
        if item.kind == "wire" and not item.part and item.signal and 2 * item.radius < thinnest:
            yield Finding("width", "error", "Width", item.middle, min(item.layers))
        if item.kind == "via" and float(item.element.get("drill")) < smallest:
            yield Finding("drill", "error", "Drill Size", at(item.element), layers.VIAS)
    for pour in board.iterfind(f"signals/signal/{polygons.POUR}"):
        if rules.text("checkPolygonWidth") != "0" and float(pour.get("width", 0)) < thinnest:
            yield Finding("width", "error", "Width", polygons.ring(pour)[0], int(pour.get("layer")))


def _edges(board, items):
    needed = Rules(board).mm("mdCopperDimension")
    if needed > 0:
        grid = Grid(board_edges(board), needed)
        for item in items:
            if item.signal and any(item.gap(edge) < needed - _NEAR_ENOUGH for edge in grid.near(item)):
                yield Finding("dimension", "error", "Copper to Dimension", item.middle, min(item.layers))


def _airwires(board, items):
    """That they are on the layer of airwires, and called so, is a guess."""
    for _, start, end in open_connections(board, items):
        middle = (start[0] + end[0]) / 2, (start[1] + end[1]) / 2
        yield Finding("airwire", "airwire", "Airwire", middle, layers.AIRWIRES)


# Schematics


def check_schematic(editor):
    found = []
    names = Counter()  # how many pins each net has, over all sheets
    for sheet in editor.sheets():
        names.update({net.get("name"): len(list(net.iter("pinref"))) for net in sheet.iterfind("nets/net")})
    for sheet_number, sheet in enumerate(editor.sheets(), 1):
        wiring = Wiring(editor.drawing.content, sheet, lambda question: False)
        for check in (_pins, _nets, _junctions):
            found += [error._replace(sheet=sheet_number) for error in check(wiring, names)]
    placement = Wiring(editor.drawing.content, editor.sheet, lambda question: False).placement
    for part in placement.parts.values():
        if placement.device(part).get("package") and not placement.value(part):
            name = part.get("name")
            found.append(Finding("no_value", "warning", f"Part {name} has no value", (0, 0), sheet=1, names=(name,)))
    return found


def _pins(wiring, names):
    """Inputs and power pins that nothing drives, outputs that fight each other."""
    wired = {(ref.get("part"), ref.get("gate"), ref.get("pin")) for ref in wiring.sheet.iter("pinref")}
    points = wiring.pins()
    directions = wiring.directions()
    for key, point in points.items():
        direction = directions[key]
        if key not in wired and direction in ("in", "pwr"):
            word = {"in": "INPUT", "pwr": "POWER"}[direction]
            text = f"Unconnected {word} pin: {key[0]} {key[2]}"
            yield Finding("unconnected_pin", "error", text, point, names=(key[0], key[2]))
    for net, segment in wiring.lines():
        outputs = [ref for ref in net.iter("pinref") if directions[_key(ref)] == "out"]
        if len(outputs) > 1 and segment is net[0]:
            text = f"OUTPUT pins connected on net {net.get('name')}"
            yield Finding("output_conflict", "error", text, points[_key(outputs[0])], names=(net.get("name"),))


def _nets(wiring, names):
    for net, segment in wiring.lines():
        wire = segment.find("wire")
        if names[net.get("name")] == 1 and segment is net[0] and wire is not None:
            name = net.get("name")
            yield Finding("single_pin", "warning", f"Only one pin on net {name}", ends(wire)[0], names=(name,))


def _junctions(wiring, names):
    """Three wire ends on one point, or an end on another wire, need a dot."""
    for net, segment in wiring.lines():
        wires = segment.findall("wire")
        dots = [(float(dot.get("x")), float(dot.get("y"))) for dot in segment.iterfind("junction")]
        for point in {end for wire in wires for end in ends(wire)}:
            if sum(_branches(wire, point) for wire in wires) > 2 and not any(same(dot, point) for dot in dots):
                names = (net.get("name"), *map(number, point))
                yield Finding("missing_junction", "warning", f"Missing junction in net {names[0]}", point, names=names)


def _branches(wire, point):
    """In how many directions the wire leaves the point."""
    if any(same(end, point) for end in ends(wire)):
        return 1
    return 2 if on_wire(wire, point) else 0


def _key(pinref):
    return pinref.get("part"), pinref.get("gate"), pinref.get("pin")
