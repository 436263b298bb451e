"""What a board's layers put on film, for Gerber and ODB++ files alike."""

from editor import layers
from editor.copper import copper
from editor.geometry import sides, signed_area
from editor.shapes import Area, Label, fills, shapes

_MASKS, _PASTES = (29, 30), (31, 32)
_MASK_MARGIN = 0.1  # mm, a guess: the rules for it aren't read, and every via is covered


class Plots:
    """Made of the pours' stored copper: nothing is poured for it. Texts are left out, as the font has no strokes."""

    def __init__(self, editor):
        board = editor.drawing.content
        self._sides = (layers.TOP, layers.bottom(board))
        self._copper = [item for item in copper(board) if item.kind != "hole"]
        self._fills = sorted(fills(board), key=lambda area: -abs(signed_area(area.points)))
        self._drawn = [shape for shape in shapes(editor) if not isinstance(shape, Label)]

    def of(self, numbers):
        """The shapes in the order to draw them: an island comes before what lies in its holes."""
        numbers = set(numbers)
        found = [area for area in self._fills if area.layer in numbers]
        found += [item.shape for item in self._copper if item.layers & numbers and item.shape.layer in numbers]
        others = numbers - layers.COPPER - {layers.PADS, layers.VIAS}
        found += [shape for shape in self._drawn if shape.layer in others]
        for side, mask, paste in zip(self._sides, _MASKS, _PASTES):
            pads = [item for item in self._copper if item.pad and side in item.layers]
            if mask in numbers:
                masked = [pad for pad in pads if pad.element.get("solderMask") != "off"]
                found += [Area(pad.points, pad.radius + _MASK_MARGIN, mask) for pad in masked]
            if paste in numbers:
                found += [pad.shape for pad in pads if pad.kind == "smd" and pad.element.get("solderPaste") != "off"]
        return found


def strokes(shape):
    """The lines and dots that a round pen as wide as twice the shape's radius draws of it."""
    points = shape.points
    if len(points) < 3:
        return [points]
    return sides(points) if shape.radius else []
