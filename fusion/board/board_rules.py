"""The design rules stored in an EAGLE board: copper layers, rings, clearances."""

import re

from board_geometry import rounded

_MM_PER_UNIT = {"mm": 1.0, "mil": 0.0254, "mic": 0.001, "um": 0.001, "in": 25.4, "inch": 25.4, "": 1.0}
_TOP, _BOTTOM = 1, 16


def millimetres(text, default=None):
    """A length such as 0.2mm or 6mil."""
    match = re.fullmatch(r"\s*(-?[0-9.]+)\s*([a-z]*)\s*", text or "")
    if not match or match[2] not in _MM_PER_UNIT:
        return default
    try:
        return rounded(float(match[1]) * _MM_PER_UNIT[match[2]])
    except ValueError:
        return default


class DesignRules:
    def __init__(self, board):
        self._values = {p.get("name"): p.get("value", "") for p in board.findall("designrules/param")}
        setup = [int(n) for n in re.findall(r"\d+", self.text("layerSetup"))]
        inner = sorted(n for n in set(setup) if _TOP < n < _BOTTOM)
        # A board has both outer layers, whatever a damaged setup says.
        self.copper_numbers = [_TOP, *inner, _BOTTOM]
        self._names = {_TOP: "F.Cu", _BOTTOM: "B.Cu"}
        self._names.update({n: f"In{i}.Cu" for i, n in enumerate(inner, 1)})

    def text(self, name):
        return self._values.get(name, "")

    def length(self, name, default=None):
        return millimetres(self.text(name), default)

    def lengths(self, name):
        """All thicknesses of a list such as mtCopper, in millimetres; None where one can't be read."""
        return [millimetres(text) for text in self.text(name).split()]

    def number(self, name, default=0.0):
        try:
            return float(self.text(name))
        except ValueError:
            return default

    def copper_layer(self, number):
        """F.Cu, In1.Cu ... B.Cu, counted through the stack; None for a layer that the board doesn't have."""
        return self._names.get(number)

    def layer_number(self, name):
        return next(number for number, known in self._names.items() if known == name)

    @property
    def copper_layers(self):
        return [self._names[n] for n in self.copper_numbers]

    def diameter(self, drill, kind, given=0.0):
        """The copper around a hole. `kind` is Pad or Via: the rules widen what is drawn smaller."""
        place = {"Pad": "PadTop", "Via": "ViaOuter"}[kind]
        least = self.length(f"rlMin{place}", 0.254)
        most = max(least, self.length(f"rlMax{place}", 0.508))
        ring = min(max(self.number(f"rv{place}", 0.25) * drill, least), most)
        return rounded(max(given, drill + 2 * ring))
