"""The parts of an EAGLE board with their pads, in board coordinates."""

from collections import defaultdict
from dataclasses import dataclass
from xml.etree.ElementTree import Element

from board_geometry import (
    Placement,
    bounds,
    circle_points,
    contains,
    degrees_within_turn,
    polygon_points,
    rectangle_points,
    rounded,
    rounded_point,
)
from board_outline import closed_rings, lines_on
from eagle_form import TOP, copper_names, is_copper, layer_at_place, number, place_of_layer
from fitted_parts import has_solder, is_fitted


_MILLING_LAYER = "46"
# A pad's switch for an opening, and the layers on which a footprint may draw that opening itself.
_OPENINGS = {"mask": ("stop", ("29", "30")), "paste": ("cream", ("31", "32"))}
_BODY_LAYERS = ("51", "21")
_LEAST_BODY = 0.05  # of the largest line's area, and of the box round the pads: a smaller one is a mark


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

    def pad_places(self):
        return [
            self.placement.point((number(shape, "x"), number(shape, "y")))
            for shape in self.package
            if shape.tag in ("pad", "smd")
        ]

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


def read_parts(board):
    packages = {
        (library.get("name"), library.get("urn"), package.get("name")): package
        for library in board.findall("libraries/library")
        for package in library.findall("packages/package")
    }
    parts, bottom = [], max(copper_names(board))
    for element in board.findall("elements/element"):
        key = (element.get("library"), element.get("library_urn"), element.get("package"))
        package = packages.get(key, Element("package"))
        parts.append(Part(element, package, Placement.of(element), bottom))
    return parts


def component_record(part):
    element = part.element
    return {
        "ref": part.ref,
        "x": rounded(part.placement.x),
        "y": rounded(part.placement.y),
        "rotation": degrees_within_turn(part.placement.degrees),
        "side": part.side,
        "pattern": element.get("package", ""),
        "has3d": bool(element.get("package3d_urn")),
        "value": element.get("value"),
        "library": element.get("library", ""),
        "locked": element.get("locked") == "yes",
        **({} if is_fitted(element, "EXCLUDE_FROM_POS") else {"fitted": False}),
        **({} if has_solder(part.package) else {"soldered": False}),
    }


def drawn_bodies(part):
    """The closed lines that show where the part itself is: the innermost, since others show the room round it.

    None where all that is closed are marks, such as the dot at pin 1: many outlines have gaps.
    """
    between_pads = _area_between_pads(part.package)
    for layer in _BODY_LAYERS:
        rings = closed_rings(part.package, part.placement, layer)
        areas = [_area(ring) for ring in rings]
        rings = [ring for ring, area in zip(rings, areas) if area > _LEAST_BODY * max(*areas, between_pads)]
        inner = [ring for ring in rings if not any(_is_within(other, ring) for other in rings if other is not ring)]
        if inner:
            return [[rounded_point(point) for point in ring] for ring in inner]
    return []


def _area_between_pads(package):
    """Of the box round all of their middles."""
    middles = [(number(shape, "x"), number(shape, "y")) for shape in package if shape.tag in ("pad", "smd")]
    if not middles:
        return 0
    x0, y0, x1, y1 = bounds(middles)
    return (x1 - x0) * (y1 - y0)


def _area(ring):
    return abs(sum(a[0] * b[1] - b[0] * a[1] for a, b in zip(ring, [*ring[1:], ring[0]]))) / 2


def _is_within(ring, other):
    return _area(ring) < _area(other) and all(contains(other, point) for point in ring)


def closed_openings(package, pad):
    """The openings that a pad lacks: of the solder mask, and of the stencil for paste."""
    lacking = [name for name, (switch, _) in _OPENINGS.items() if pad.get(switch) == "no"]
    if pad.tag == "pad":
        lacking = [name for name in lacking if name == "mask"]
    if not lacking or not has_solder(package):
        return []
    half = max(number(pad, "dx"), number(pad, "dy"), number(pad, "diameter"), number(pad, "drill")) / 2
    x, y = number(pad, "x"), number(pad, "y")

    def reaches(shape):
        if shape.tag == "smd":
            size = (number(shape, "dx") / 2, number(shape, "dy") / 2)
            x0, y0, x1, y1 = (number(shape, at) + sign * mm for sign in (-1, 1) for at, mm in zip("xy", size))
        elif shape.tag in ("wire", "rectangle", "polygon", "circle"):
            x0, y0, x1, y1 = bounds(drawn_points(shape, Placement()))
        else:
            return False
        return x0 <= x + half and x1 >= x - half and y0 <= y + half and y1 >= y - half

    def is_opened(name):
        switch, layers = _OPENINGS[name]
        # Vias of a thermal pad lie in its opening.
        in_pads = [one for one in package if pad.tag == "pad" and one.tag == "smd" and one.get(switch) != "no"]
        return any(reaches(shape) for shape in (*in_pads, *(one for one in package if one.get("layer") in layers)))

    return [name for name in lacking if not is_opened(name)]


class PadReader:
    def __init__(self, rules, nets):
        """`nets` maps (designator, pad name) to the net's name."""
        self._rules = rules
        self._nets = nets

    def pads(self, part):
        """The pads of a part, and the copper that its package draws beyond them: (shape, layer).

        An area that covers a surface pad is that pad's real shape.
        """
        pads = [pad for shape in part.package for pad in self._pad_of(part, shape)]
        for ring in closed_rings(part.package, part.placement, _MILLING_LAYER):
            for pad in pads:
                if pad["drill"] and contains(ring, pad.get("holeAt", pad["at"])):
                    pad["slot"] = [rounded_point(p) for p in ring]
        drawn = []
        for shape in part.package:
            layer = self._rules.copper_layer(part.layer(shape))
            if layer is None or shape.tag not in ("polygon", "rectangle", "circle", "wire"):
                continue
            points = drawn_points(shape, part.placement)
            if len(points) < 2:
                continue
            # A pad that goes through the board has the area on this layer only.
            covered = [pad for pad in pads if pad["layer"] == layer and "copperPoints" not in pad and _is_area(shape)]
            covered = [pad for pad in covered if all(contains(points, corner) for corner in _corners(pad))]
            for pad in covered:
                pad.update(copperPoints=[rounded_point(p) for p in points], customShape=True)
            if not covered:
                drawn.append((shape, layer))
        return pads, drawn

    def _pad_of(self, part, shape):
        if shape.tag == "pad":
            yield self._pad(part, shape)
        elif shape.tag == "smd" and self._rules.copper_layer(part.layer(shape)):
            yield self._smd(part, shape)

    def _smd(self, part, smd):
        layer = self._rules.copper_layer(part.layer(smd))
        roundness = number(smd, "roundness", self._rules.number("srRoundness"))
        shape = "round" if roundness >= 100 else "roundrect" if roundness > 0 else "rect"
        record = self._record(part, smd, (0.0, 0.0), (number(smd, "dx"), number(smd, "dy")), layer, 0.0, shape)
        if shape == "roundrect":
            record["roundness"] = roundness
        return record

    def _pad(self, part, pad):
        drill = number(pad, "drill")
        diameter = self._rules.diameter(drill, "Pad", number(pad, "diameter"))
        drawn = pad.get("shape", "round")
        length, offset = diameter, 0.0
        if drawn == "long":
            length *= 1 + self._rules.number("psElongationLong", 100) / 100
        elif drawn == "offset":
            # Longer to one side: the hole stays where it is.
            length *= 1 + self._rules.number("psElongationOffset", 100) / 100
            offset = (length - diameter) / 2
        shape = {"square": "rect", "octagon": "octagonal"}.get(drawn, "round")
        record = self._record(part, pad, (offset, 0.0), (length, diameter), "*.Cu", drill, shape)
        if offset:
            record["holeAt"] = record["at"]
        placed = next((one for one in part.element.findall("pad") if one.get("name") == pad.get("name")), None)
        return record | self._rules.inner_sizes(drill, "Pad", diameter if drawn == "round" else None, placed)

    def _record(self, part, pad, copper_offset, size, layer, drill, shape):
        name = pad.get("name", "")
        closed = closed_openings(part.package, pad)
        place = part.placement.placed(Placement.of(pad))
        x, y = rounded_point(place.point(copper_offset))
        return {
            "ref": part.ref,
            "name": name,
            "key": f"{part.ref}.{name}",
            "at": rounded_point((place.x, place.y)),
            "x": x,
            "y": y,
            "sizeX": rounded(size[0]),
            "sizeY": rounded(size[1]),
            "rotation": degrees_within_turn(place.turn),
            "layer": layer,
            "drill": rounded(drill),
            "net": self._nets.get((part.ref, name), ""),
            "shape": shape,
            **({"closed": closed} if closed else {}),
        }


def _is_area(shape):
    """Lines and rings leave the place that they run round free, and so do cutouts in pours."""
    is_ring = shape.tag == "circle" and number(shape, "width") > 0
    return shape.tag != "wire" and not is_ring and shape.get("pour") != "cutout"


def _corners(pad):
    half = (pad["sizeX"] / 2, pad["sizeY"] / 2)
    place = Placement(pad["x"], pad["y"], pad["rotation"])
    return [place.point((half[0] * x, half[1] * y)) for x, y in ((-1, -1), (1, -1), (1, 1), (-1, 1))]


def drawn_points(shape, placement):
    """The ring of an area, or the two ends of a wire."""
    if shape.tag == "polygon":
        return polygon_points(shape, placement)
    if shape.tag == "rectangle":
        return rectangle_points(shape, placement)
    if shape.tag == "circle":
        ring = circle_points((number(shape, "x"), number(shape, "y")), number(shape, "radius"))
        return [placement.point(p) for p in ring]
    return [placement.point((number(shape, f"x{i}"), number(shape, f"y{i}"))) for i in (1, 2)]


def hole_records(board, parts):
    """{x, y, drill, ref} of every hole without copper; `ref` is "" for the board's own."""
    holes = [(hole, Placement(), "") for hole in board.findall("plain/hole")]
    holes += [(hole, part.placement, part.ref) for part in parts for hole in part.package.findall("hole")]
    records = []
    for hole, placement, ref in holes:
        x, y = rounded_point(placement.point((number(hole, "x"), number(hole, "y"))))
        records.append({"x": x, "y": y, "drill": number(hole, "drill"), "ref": ref})
    return records


def milled_lines(board, parts, pads):
    """{points, width, ref} of every line on the milling layer but for the pads' plated slots; `ref` is "" for the
    board's own.
    """
    holes = defaultdict(list)
    for pad in pads:
        if "slot" in pad:
            holes[pad["ref"]].append(pad.get("holeAt", pad["at"]))
    drawn = [(board.findall("plain/*"), Placement(), "")]
    drawn += [(part.package, part.placement, part.ref) for part in parts]
    return [
        {**line, "ref": ref}
        for shapes, placement, ref in drawn
        for line in lines_on(shapes, placement, _MILLING_LAYER, holes[ref])
    ]


def body_box(part):
    """The bounds of what the package draws on its silkscreen and documentation layers, or None."""
    points = []
    for shape in part.package:
        if shape.get("layer") not in ("21", "22", "51", "52"):
            continue
        if shape.tag in ("wire", "rectangle", "polygon", "circle"):
            points += drawn_points(shape, part.placement)
    return [round(c, 3) for c in bounds(points)] if points else None
