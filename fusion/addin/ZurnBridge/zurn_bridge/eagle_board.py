"""What the add-in's exports ask about a board: its layers, copper, holes, pads and placed parts."""

import cmath
import math
import re
from collections import Counter, defaultdict

from . import eagle_form
from .board_drawing import board_drawing
from .fitted_parts import is_fitted, middle_of_pads
from .rings import contains


def _place(element):
    return complex(float(element.get("x")), float(element.get("y")))


def _encloses(polygon, point):
    corners = [_place(vertex) for vertex in polygon.findall("vertex")]
    return contains([(corner.real, corner.imag) for corner in corners], (point.real, point.imag))


class Board:
    """Of a board's EAGLE XML; millimetres."""

    def __init__(self, xml):
        self._drawing = eagle_form.parse(xml).find("drawing")
        self._board = self._drawing.find("board")

    def drawing(self):
        return board_drawing(self._board)

    def parts(self):
        return [Part(element) for element in self._board.findall("elements/element")]

    def net_count(self):
        return len(self._board.findall("signals/signal"))

    def rules(self):
        """The design rules' element."""
        return self._board.find("designrules")

    def copper_layers(self):
        """The board's own numbers of the copper layers that are made, from top to bottom: 1, 2, 303, 304."""
        return list(self.copper_names())

    def copper_names(self):
        """{number: "F.Cu" ...}"""
        return eagle_form.copper_names(self._board)

    def layer_called(self, word):
        return eagle_form.layer_called(self._drawing, word)

    def track_ends(self):
        """{copper layer: the points at which its tracks begin and end}"""
        ends = defaultdict(set)
        for wire in self._board.findall("signals/signal/wire"):
            layer = int(wire.get("layer"))
            if eagle_form.is_copper(layer):
                ends[layer] |= {(float(wire.get(f"x{end}")), float(wire.get(f"y{end}"))) for end in "12"}
        return ends

    def poured_rings(self):
        """{copper layer: how many outlines and holes its poured copper has}"""
        pours = self._board.findall("signals/signal/polygon")
        return Counter(int(pour.get("layer")) for pour in pours for _ in pour.findall("fill/*"))

    def has_pours_to_fill(self):
        """Whether some pour has copper once it is poured: Fusion leaves out what reaches nothing of its net."""
        return any(
            pour.get("orphans") == "yes" or any(_encloses(pour, place) for place in self._places_on(signal, pour))
            for signal in self._board.findall("signals/signal")
            for pour in signal.findall("polygon")
            if pour.get("fixed") != "yes" and pour.get("pour") != "cutout"
        )

    def _places_on(self, signal, pour):
        """Where the signal has a via, a track's end or a pad on the pour's layer."""
        layer = int(pour.get("layer"))
        yield from map(_place, signal.findall("via"))
        for wire in signal.findall(f"wire[@layer='{layer}']"):
            yield from (complex(float(wire.get(f"x{end}")), float(wire.get(f"y{end}"))) for end in "12")
        contacts = {(contact.get("element"), contact.get("pad")) for contact in signal.findall("contactref")}
        for pad, part in self._pads_on(layer):
            if (part.name, pad.get("name")) in contacts:
                yield part.placed(_place(pad))

    def has_pads_on(self, layer):
        """Of an outer layer: on inner ones, pads may go without a ring."""
        return any(True for _ in self._pads_on(layer))

    def pads_to_open(self, layer, kinds, switch):
        """The places of an outer layer's pads whose `switch` isn't off, without those that lie beside their hole."""
        return [
            part.placed(_place(pad))
            for pad, part in self._pads_on(layer)
            if pad.tag in kinds and pad.get(switch) != "no" and pad.get("shape") != "offset"
        ]

    def _pads_on(self, layer):
        top, *_, bottom = self.copper_layers()
        for shape, part in self._placed_shapes():
            side = top if (shape.get("layer") == str(top)) == (part.side == "top") else bottom
            if shape.tag == "pad" or (shape.tag == "smd" and side == layer):
                yield shape, part

    def hole_count(self):
        """Of places: what the board has twice, Fusion may drill once."""
        places = [_place(hole) for path in ("signals/signal/via", "plain/hole") for hole in self._board.findall(path)]
        places += [part.placed(_place(shape)) for shape, part in self._placed_shapes() if shape.tag in ("pad", "hole")]
        return len({(round(place.real, 2), round(place.imag, 2)) for place in places})

    def _placed_shapes(self):
        """What the parts' packages hold, each with its part."""
        packages = self._packages()
        for part in self.parts():
            for shape in packages.get(part.package_key, ()):
                yield shape, part

    def _packages(self):
        return {
            (library.get("name"), library.get("urn"), package.get("name")): package
            for library in self._board.findall("libraries/library")
            for package in library.findall("packages/package")
        }

    def middles(self):
        """[(part, where its middle lies)] of the parts that have something to solder."""
        packages = self._packages()
        middles = [(part, middle_of_pads(packages.get(part.package_key, ()))) for part in self.parts()]
        return [(part, part.placed(complex(*middle))) for part, middle in middles if middle]


class Part:
    """A placed part; millimetres and degrees."""

    def __init__(self, element):
        rotation = element.get("rot", "R0")
        self.name = element.get("name")
        self.value = element.get("value", "")
        self.package = element.get("package")
        self.package_key = (element.get("library"), element.get("library_urn"), self.package)
        self.x = float(element.get("x"))
        self.y = float(element.get("y"))
        self.rotation = float(re.search(r"R([\d.]+)", rotation)[1])
        self.side = "bottom" if "M" in rotation else "top"
        self.fitted = is_fitted(element, "EXCLUDE_FROM_POS")

    def placed(self, point):
        """Where a point of its package lies on the board; points are complex numbers."""
        turned = point * cmath.rect(1, math.radians(self.rotation))
        return complex(self.x, self.y) + (turned if self.side == "top" else -turned.conjugate())

    def row(self):
        names = ("name", "value", "package", "x", "y", "rotation", "side")
        return {name: getattr(self, name) for name in names}
