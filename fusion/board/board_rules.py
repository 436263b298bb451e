"""The design rules stored in an EAGLE board: copper layers, rings, clearances."""

import itertools

from board_geometry import rounded
from eagle_form import millimetres, number

# How far copper of different nets stays apart. What is neither pad nor via counts as a wire.
CLEARANCES = {
    ("wire", "wire"): "mdWireWire",
    ("wire", "pad"): "mdWirePad",
    ("wire", "via"): "mdWireVia",
    ("pad", "pad"): "mdPadPad",
    ("pad", "via"): "mdPadVia",
    ("via", "via"): "mdViaVia",
}
_USUAL_CLEARANCE_MM, _USUAL_EDGE_CLEARANCE_MM = 0.2, 0.5


class DesignRules:
    def __init__(self, board):
        self.values = {p.get("name"): p.get("value", "") for p in board.content.findall("designrules/param")}
        self._inner_layers = list(board.copper_names.items())[1:-1]

    def length(self, name, default=None):
        return millimetres(self.values.get(name), default)

    def number(self, name, default=0.0):
        try:
            return float(self.values.get(name, ""))
        except ValueError:
            return default

    def clearances(self):
        """{(kind, kind): mm}; a pair that the rules don't tell keeps the largest distance that they do."""
        told = {kinds: self.length(name) for kinds, name in CLEARANCES.items()}
        largest = max((mm for mm in told.values() if mm is not None), default=_USUAL_CLEARANCE_MM)
        return {kinds: largest if mm is None else mm for kinds, mm in told.items()}

    def diameter(self, drill, kind, given=0.0):
        """The copper around a hole. `kind` is Pad or Via: the rules widen what is drawn smaller."""
        place = {"Pad": "PadTop", "Via": "ViaOuter"}[kind]
        return rounded(max(given, self._with_ring(drill, place)))

    @property
    def edge_clearance(self):
        return self.length("mdCopperDimension") or _USUAL_EDGE_CLEARANCE_MM

    def ring(self, place):
        """The ring round a hole at a place such as ViaInner, in proportion to the hole and within limits."""
        least = self.length(f"rlMin{place}", 0.254)
        most = max(least, self.length(f"rlMax{place}", 0.508))
        return {"ratio": self.number(f"rv{place}", 0.25), "leastMm": least, "mostMm": most}

    def inner_sizes(self, drill, kind, round_size, element):
        """{"innerSizes": {layer: diameter}} of the inner layers where a pad or via has another size than outside.

        There it is round and as large as the rules say, however it is drawn. `round_size` is its diameter outside; None
        when it isn't round. `element` is the via's, or the placed pad's: where it removes the ring, only the hole is
        left.
        """
        rings = () if element is None else element.findall("annularRing/layer[@remove='yes']")
        bare = {int(number(ring, "layer")) for ring in rings}
        with_ring = rounded(self._with_ring(drill, f"{kind}Inner"))
        sizes = {name: drill if layer in bare else with_ring for layer, name in self._inner_layers}
        sizes = {layer: size for layer, size in sizes.items() if size != round_size}
        return {"innerSizes": sizes} if sizes else {}

    def _with_ring(self, drill, place):
        ring = self.ring(place)
        return drill + 2 * min(max(ring["ratio"] * drill, ring["leastMm"]), ring["mostMm"])


class NetClasses:
    """The classes that a board puts its nets into, with rules of their own."""

    def __init__(self, board):
        self.rows = [
            {
                "name": net_class.get("name", ""),
                "number": int(number(net_class, "number")),
                "widthMm": number(net_class, "width"),
                "drillMm": number(net_class, "drill"),
                "clearances": {entry.get("class"): number(entry, "value") for entry in net_class.findall("clearance")},
                "nets": [],
            }
            for net_class in board.content.findall("classes/class")
        ]
        self._of_net = {s.get("name"): int(number(s, "class")) for s in board.content.findall("signals/signal")}
        for row in self.rows:
            row["nets"] = sorted(net for net, of_net in self._of_net.items() if of_net == row["number"])
        self._apart_mm = {
            (one["number"], other["number"]): _clearance_of_classes(one, other)
            for one, other in itertools.product(self.rows, repeat=2)
        }

    def clearance(self, one, other):
        """Between two nets; copper without a net counts as the default class."""
        return self._apart_mm.get((self._of_net.get(one, 0), self._of_net.get(other, 0)), 0.0)

    def width(self, net):
        """The least that the net's tracks may have."""
        return self._least(net, "widthMm")

    def drill(self, net):
        """The least that its vias may have."""
        return self._least(net, "drillMm")

    def _least(self, net, size):
        return next((row[size] for row in self.rows if row["number"] == self._of_net.get(net, 0)), 0.0)

    def table(self):
        """The rows, each with its distances from all of them, in the same order."""
        numbers = [row["number"] for row in self.rows]
        return [{**row, "apartMm": [self._apart_mm[row["number"], number] for number in numbers]} for row in self.rows]


def _clearance_of_classes(one, other):
    """What either class tells of the other; else the larger of the distances that they keep from their own nets."""

    def told(row, of):
        return row["clearances"].get(str(of["number"]))

    between = [mm for mm in (told(one, other), told(other, one)) if mm is not None]
    return max(between or [told(one, one) or 0.0, told(other, other) or 0.0])
