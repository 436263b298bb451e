"""A board as its EAGLE XML has it: what is drawn, and the parts, each with its footprint and where it stands.

For the add-in and for the modules that are sent to it, which bring this file along.
"""

from dataclasses import dataclass
from functools import cached_property
from xml.etree.ElementTree import Element

from .board_drawing import board_drawing
from .board_geometry import Placement, bounds
from .eagle_copy import eagle_copy
from .eagle_form import TOP, copper_names, is_copper, layer_at_place, number, parse, place_of_layer


class Board:
    """Each thing is read once; what has changed since is in another reading."""

    @classmethod
    def read(cls, app, document):
        """Of an open board, from a fresh copy."""
        return cls(eagle_copy(app, document), document)

    def __init__(self, xml, document=None):
        root = parse(xml)
        self.source = xml
        self.document = document
        self.content = root.find("drawing/board")
        self.designrules = root.find("drawing/board/designrules")
        self._layers = root.findall("drawing/layers/layer")

    def drawing(self):
        """Another text when anything that is drawn has changed."""
        return board_drawing(self.content)

    # Layers

    def copper_layers(self):
        """The board's own numbers of the copper layers that are made, from top to bottom: 1, 2, 303, 304."""
        return list(self.copper_names)

    @cached_property
    def copper_names(self):
        """{number: "F.Cu" ...}"""
        return copper_names(self.content)

    @cached_property
    def layer_names(self):
        """{number: what the board itself calls the layer}"""
        return {int(layer.get("number")): layer.get("name", "") for layer in self._layers}

    def name_of_layer(self, layer):
        return self.copper_names.get(layer) or self.layer_names.get(layer, "")

    def layer_called(self, word):
        """The number of the layer that a caller calls F.Cu, Top or 1; None without one."""
        copper, listed = self.copper_names, self.layer_names
        called = [(name, layer) for layer, name in listed.items() if layer not in copper]
        called += [("top", min(copper)), ("bottom", max(copper))]
        called += [(name, layer) for layer, name in listed.items() if layer in copper]
        called += [(name, layer) for layer, name in copper.items()]
        numbers = {name.lower(): layer for name, layer in called} | {str(layer): layer for _, layer in called}
        return numbers.get(str(word).strip().lower())

    # What is drawn

    @cached_property
    def parts(self):
        packages = {
            (library.get("name"), library.get("urn"), package.get("name")): package
            for library in self.content.findall("libraries/library")
            for package in library.findall("packages/package")
        }
        parts = []
        for element in self.content.findall("elements/element"):
            key = (element.get("library"), element.get("library_urn"), element.get("package"))
            package = packages.get(key, Element("package"))
            parts.append(Part(element, package, Placement.of(element), max(self.copper_names)))
        return parts

    @cached_property
    def drawings(self):
        """(shapes, where they stand, designator) of the board itself, which has none, and of each part."""
        own = (self.content.findall("plain/*"), Placement(), "")
        return [own, *((part.package, part.placement, part.ref) for part in self.parts)]

    def shapes(self):
        """(shape, the number of its layer on the board) of all that is drawn, but for what goes through all layers."""
        for shape in (*self.content.findall("plain/*[@layer]"), *self.content.findall("signals/signal/*[@layer]")):
            yield shape, int(number(shape, "layer"))
        for part in self.parts:
            yield from ((shape, part.layer(shape)) for shape in part.package.findall("*[@layer]"))

    @cached_property
    def net_of_pad(self):
        """{(designator, pad): net}"""
        return {
            (contact.get("element"), contact.get("pad")): signal.get("name", "")
            for signal in self.content.findall("signals/signal")
            for contact in signal.findall("contactref")
        }


@dataclass(frozen=True)
class Part:
    element: Element
    package: Element  # empty when the board lacks it
    placement: Placement
    bottom: int  # the number of the board's bottom layer

    @property
    def ref(self):
        return self.element.get("name", "")

    @property
    def side(self):
        return "bottom" if self.placement.mirrored else "top"

    def row(self):
        return {
            "name": self.ref,
            "value": self.element.get("value", ""),
            "package": self.element.get("package"),
            "x": self.placement.x,
            "y": self.placement.y,
            "rotation": self.placement.degrees,
            "side": self.side,
        }

    def box_of_pads(self):
        """Round their centres, in the footprint; None when it has none."""
        pads = [(number(shape, "x"), number(shape, "y")) for shape in self.package if shape.tag in ("pad", "smd")]
        return bounds(pads) if pads else None

    @property
    def middle(self):
        """Of that box, on the board. Fusion's own placement file has this point, not the part's origin, which may lie
        anywhere.
        """
        if not (box := self.box_of_pads()):
            return None
        x0, y0, x1, y1 = box
        return self.placement.point(((x0 + x1) / 2, (y0 + y1) / 2))

    def layer(self, shape):
        """The number of the layer that a shape of the package is on, on the board."""
        layer = int(number(shape, "layer"))
        if self.placement.mirrored and is_copper(layer) and layer <= self.bottom:
            return layer_at_place(TOP + place_of_layer(self.bottom) - place_of_layer(layer))
        return mirrored_layer(layer, self.placement.mirrored)


def mirrored_layer(layer, mirrored):
    """Top layers of a package are bottom layers of a part on the other side. Not for copper: see Part.layer."""
    if not mirrored:
        return layer
    # 21 and 22, 23 and 24 ... 41 and 42, 51 and 52 are the two sides of one kind.
    if 21 <= layer <= 42 or layer in (51, 52):
        return layer + 1 if layer % 2 else layer - 1
    return layer
