"""The design rules of a board."""

from xml.etree.ElementTree import Element, SubElement

from editor.command_line import length

_RINGS = ("PadTop", "PadInner", "ViaOuter", "ViaInner")

# What holds where a board names no rule. A guess: EAGLE's values, from memory.
_DEFAULTS = {"layerSetup": "(1*16)", "mdCopperDimension": "40mil", "msDrill": "0.35mm", "slThermalIsolate": "10mil"}
_DEFAULTS |= {"mtCopper": "0.035mm", "mtIsolate": "1.5mm 0.15mm"}
_DEFAULTS |= {"checkPolygonWidth": "1", "slThermalsForVias": "0"}
_DEFAULTS |= {f"rv{kind}": "0.25" for kind in _RINGS}
_DEFAULTS |= {f"rlMin{kind}": "10mil" if kind.startswith("Pad") else "8mil" for kind in _RINGS}
_DEFAULTS |= {f"rlMax{kind}": "20mil" for kind in _RINGS}

# The distance between two kinds of copper; whatever is neither pad nor via counts as a wire.
_CLEARANCES = {
    frozenset(("wire",)): "mdWireWire",
    frozenset(("wire", "pad")): "mdWirePad",
    frozenset(("wire", "smd")): "mdWirePad",
    frozenset(("wire", "via")): "mdWireVia",
    frozenset(("pad",)): "mdPadPad",
    frozenset(("pad", "via")): "mdPadVia",
    frozenset(("via",)): "mdViaVia",
    frozenset(("smd", "pad")): "mdSmdPad",
    frozenset(("smd", "via")): "mdSmdVia",
    frozenset(("smd",)): "mdSmdSmd",
}

_USUAL_LENGTH = "6mil"
# What every board that Fusion wrote tells, whoever made its rules: distances, and how thin tracks and drills may be.
TOLD = dict.fromkeys((*_CLEARANCES.values(), "msWidth"), _USUAL_LENGTH) | {"msDrill": _DEFAULTS["msDrill"]}


def complete(board):
    """Adds what it doesn't tell."""
    rules = board.find("designrules")
    if rules is None:
        rules = Element("designrules", name="default")
        tags = [child.tag for child in board]
        board.insert(tags.index("elements") if "elements" in tags else len(tags), rules)
    told = {param.get("name") for param in rules.iterfind("param")}
    for name, value in TOLD.items():
        if name not in told:
            SubElement(rules, "param", name=name, value=value)


class Rules:
    """As they are now; made anew after each change."""

    def __init__(self, board):
        self._values = _DEFAULTS | {one.get("name"): one.get("value") for one in board.iterfind("designrules/param")}

    def text(self, name):
        return self._values.get(name, _USUAL_LENGTH)

    def mm(self, name):
        return length(self.text(name), "mm")

    def copper_round_hole(self, kind, drill, inner):
        """The diameter that the rules give a "Pad" or a "Via": a ring in proportion to the hole, within limits."""
        outside = {"Pad": "PadTop", "Via": "ViaOuter"}
        where = f"{kind}Inner" if inner else outside[kind]
        ring = max(drill * float(self.text(f"rv{where}")), self.mm(f"rlMin{where}"))
        return drill + 2 * min(ring, self.mm(f"rlMax{where}"))


class Clearances:
    """How far copper of different signals must stay apart, by the rules and the signals' classes."""

    def __init__(self, board):
        rules = Rules(board)
        self._by_kinds = {kinds: rules.mm(name) for kinds, name in _CLEARANCES.items()}
        classes = {
            one.get("number"): max([float(clearance.get("value")) for clearance in one.iterfind("clearance")] or [0])
            for one in board.iterfind("classes/class")
        }
        signals = board.iterfind("signals/signal")
        self._by_signal = {signal.get("name"): classes.get(signal.get("class", "0"), 0) for signal in signals}
        self.widest = max([*self._by_kinds.values(), *classes.values()])

    def between(self, one, other):
        """Both have a `kind` and a `signal`."""
        kinds = frozenset(item.kind if item.kind in ("pad", "smd", "via") else "wire" for item in (one, other))
        return max(self._by_kinds[kinds], self._by_signal.get(one.signal, 0), self._by_signal.get(other.signal, 0))
