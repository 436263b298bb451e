"""An AutoCAD R12 drawing of one layer: polylines that carry their width, and texts. Lengths are given in mm.

A DXF file is pairs of lines, a group code and its value. Of the codes, 0 begins something, 8 is its layer, 10 and 20
are x and y of a point, 40 and 41 widths or a height, 42 the curve of a side, 50 an angle, 66 and 70 to 73 switches.
"""

import math

_UNITS = {"mm": (1.0, 4), "in": (1 / 25.4, 1)}  # scale, $INSUNITS
_ACROSS = {"left": 0, "center": 1, "right": 2}
_UP = {"bottom": 1, "center": 2, "top": 3}


def _in_ascii(text):
    """Readers take other letters for those of their own code page, unless they are written so."""
    return "".join(letter if letter.isascii() else f"\\U+{ord(letter):04X}" for letter in text)


class DxfFile:
    def __init__(self, layer, units):
        self._layer = layer
        self._scale, self._code = _UNITS[units]
        self._lines = []
        self.entities = 0

    def polyline(self, vertices, width=0.0, closed=False):
        """`vertices` are ((x, y), curve): the side that starts there turns by `curve` degrees."""
        self._begin("POLYLINE", 66, 1, 70, int(closed), 40, self._length(width), 41, self._length(width))
        for point, curve in vertices:
            bulge = (42, f"{math.tan(math.radians(curve) / 4):.6f}") if curve else ()
            self._add(0, "VERTEX", 8, self._layer, *self._point(10, point), *bulge)
        self._add(0, "SEQEND")

    def circle(self, center, radius, width):
        """Two halves, since a circle has no width of its own."""
        x, y = center
        self.polyline([((x - radius, y), 180.0), ((x + radius, y), 180.0)], width, closed=True)

    def text(self, text, point, size, degrees, align, backwards):
        """`align` is EAGLE's, such as "top-right"; `backwards` a text that is read from the other side."""
        up, _, across = ("center-center" if align == "center" else align).partition("-")
        self._begin("TEXT", *self._point(10, point), 40, self._length(size), 1, text, 50, f"{degrees % 360:.6f}")
        self._add(*((71, 2) if backwards else ()), 72, _ACROSS[across], *self._point(11, point), 73, _UP[up])

    def content(self):
        header = [0, "SECTION", 2, "HEADER", 9, "$ACADVER", 1, "AC1009", 9, "$INSUNITS", 70, self._code, 0, "ENDSEC"]
        lines = [*header, 0, "SECTION", 2, "ENTITIES", *self._lines, 0, "ENDSEC", 0, "EOF"]
        return "".join(f"{_in_ascii(str(line))}\n" for line in lines)

    def _begin(self, kind, *more):
        self.entities += 1
        self._add(0, kind, 8, self._layer, *more)

    def _add(self, *lines):
        self._lines += lines

    def _length(self, value):
        return f"{value * self._scale:.6f}"

    def _point(self, code, point):
        return code, self._length(point[0]), code + 10, self._length(point[1])
