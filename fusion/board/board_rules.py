"""The design rules stored in an EAGLE board: copper layers, rings, clearances."""

from board_geometry import rounded
from eagle_form import copper_names, millimetres, number


class DesignRules:
    def __init__(self, board):
        self._values = {p.get("name"): p.get("value", "") for p in board.findall("designrules/param")}
        self._names = copper_names(board)
        self.copper_numbers = list(self._names)

    def text(self, name):
        return self._values.get(name, "")

    def length(self, name, default=None):
        return millimetres(self.text(name), default)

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
        return rounded(max(given, self._ringed(drill, {"Pad": "PadTop", "Via": "ViaOuter"}[kind])))

    def inner_sizes(self, drill, kind, round_size, holder):
        """{"innerSizes": {layer: diameter}} of the inner layers where it isn't that of a round outer shape.

        There a pad or via is round and as large as the rules say, however it is drawn. Where `holder`, the element of
        the via or of the placed pad, removes the ring, only the hole is left.
        """
        rings = () if holder is None else holder.findall("annularRing/layer[@remove='yes']")
        bare = {int(number(ring, "layer")) for ring in rings}
        ringed = rounded(self._ringed(drill, f"{kind}Inner"))
        sizes = {self._names[layer]: drill if layer in bare else ringed for layer in self.copper_numbers[1:-1]}
        sizes = {layer: size for layer, size in sizes.items() if size != round_size}
        return {"innerSizes": sizes} if sizes else {}

    def _ringed(self, drill, place):
        least = self.length(f"rlMin{place}", 0.254)
        most = max(least, self.length(f"rlMax{place}", 0.508))
        return drill + 2 * min(max(self.number(f"rv{place}", 0.25) * drill, least), most)
