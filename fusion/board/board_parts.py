"""The parts of an EAGLE board with their pads, in board coordinates."""

from collections import defaultdict
from typing import NamedTuple

from board_copper import EVERY_LAYER
from board_geometry import Placement, area, bounds, contains, degrees_within_turn, grown, rounded, rounded_point
from board_outline import MILLING_LAYER, closed_rings, lines_on
from board_shapes import drawn_points
from eagle_form import number

_BODY_LAYERS = ("51", "21")
_LEAST_BODY = 0.05  # of the largest line's area, and of the box round the pads: a smaller one is a mark


class _Opening(NamedTuple):
    switch: str  # a pad's own attribute for it
    layers: tuple  # on which a footprint may draw it itself


_PASTE_LAYERS = ("31", "32")
_SCREW_MM = 2
_MOST_JUMPER_PADS = 3  # a chip's large pad may come in pieces under one area of paste
_OPENINGS = {"mask": _Opening("stop", ("29", "30")), "paste": _Opening("cream", _PASTE_LAYERS)}


def has_solder(package):
    """Whether a part of this footprint is soldered to the board.

    Not so fiducials, test pads, solder jumpers and a card's edge, which get no paste, solder jumpers that paste closes,
    and single holes for a screw.
    """
    surface = [pad for pad in package if pad.tag == "smd"]
    if surface:
        if len(surface) <= _MOST_JUMPER_PADS and _is_closed_by_paste(package, surface):
            return False
        is_printed = any(shape.get("layer") in _PASTE_LAYERS for shape in package if shape.tag != "text")
        return is_printed or any(pad.get("cream") != "no" for pad in surface)
    drills = [float(pad.get("drill", 0)) for pad in package if pad.tag == "pad"]
    return len(drills) > 1 or any(drill < _SCREW_MM for drill in drills)


def _is_closed_by_paste(package, pads):
    """Whether an area of paste lies across two of the pads: it would join a part's ends."""
    boxes = [
        grown(bounds([(number(pad, "x"), number(pad, "y"))]), min(number(pad, "dx"), number(pad, "dy")) / 2)
        for pad in pads
    ]
    areas = [shape for shape in package if shape.get("layer") in _PASTE_LAYERS and _is_area(shape)]
    return any(sum(_reaches_into(shape, box) for box in boxes) > 1 for shape in areas)


def component_record(part):
    element = part.element
    return {
        "ref": part.ref,
        "x": rounded(part.placement.x),
        "y": rounded(part.placement.y),
        "rotation": degrees_within_turn(part.placement.degrees),
        "middle": part.middle and rounded_point(part.middle),
        "side": part.side,
        "pattern": element.get("package", ""),
        "has3d": bool(element.get("package3d_urn")),
        "value": element.get("value"),
        "library": element.get("library", ""),
        "locked": element.get("locked") == "yes",
        **({} if has_solder(part.package) else {"soldered": False}),
    }


def parts_to_buy(parts, pads):
    """As the bill of materials needs them. Logos, and fiducial marks and holes without pads, are nothing to buy."""
    places = defaultdict(list)
    for pad in pads:
        places[pad["ref"]].append(pad["at"])
    return [
        {
            "designator": part.ref,
            "value": part.element.get("value", ""),
            "footprint": part.element.get("package", ""),
            "params": {one.get("name", ""): one.get("value", "") for one in part.element.findall("attribute")},
            "populated": part.element.get("populate") != "no",
            "pads": places[part.ref],
        }
        for part in parts
        if part.ref in places
    ]


def drawn_bodies(part):
    """The closed lines that show where the part itself is: the innermost, since others show the room round it.

    There are none where all that is closed are marks, such as the dot at pin 1: many outlines have gaps.
    """
    drawn = [closed_rings(part.package, part.placement, layer) for layer in _BODY_LAYERS]
    x0, y0, x1, y1 = part.box_of_pads() or (0, 0, 0, 0)
    # Across the layers: one of them may have nothing but marks, and a single row of pads encloses no area.
    largest = max([(x1 - x0) * (y1 - y0), *(_size(ring) for rings in drawn for ring in rings)])
    for rings in drawn:
        rings = [ring for ring in rings if _size(ring) > _LEAST_BODY * largest]
        innermost = [ring for ring in rings if not any(_is_within(other, ring) for other in rings)]
        if innermost:
            return [list(map(rounded_point, ring)) for ring in innermost]
    return []


def _size(ring):
    return abs(area(ring))


def _is_within(ring, other):
    return _size(ring) < _size(other) and all(contains(other, point) for point in ring)


def closed_openings(package, pad):
    """The openings that a pad lacks: "mask", of the solder mask, and "paste", of the stencil."""
    kinds = ("mask",) if pad.tag == "pad" else ("mask", "paste")
    closed = [kind for kind in kinds if pad.get(_OPENINGS[kind].switch) == "no"]
    if not closed or not has_solder(package):
        return []
    return [kind for kind in closed if not _is_opened_otherwise(package, pad, _OPENINGS[kind])]


def _is_opened_otherwise(package, pad, opening):
    """Whether the footprint draws the opening itself, or the pad lies in that of another one, as thermal vias do."""
    openings = [shape for shape in package if shape.get("layer") in opening.layers]
    if pad.tag == "pad":
        openings += [shape for shape in package if shape.tag == "smd" and shape.get(opening.switch) != "no"]
    largest_size = max(number(pad, name) for name in ("dx", "dy", "diameter", "drill"))
    box = grown(bounds([(number(pad, "x"), number(pad, "y"))]), largest_size / 2)
    return any(_reaches_into(shape, box) for shape in openings)


def _reaches_into(shape, box):
    if shape.tag == "smd":
        x, y, width, height = (number(shape, name) for name in ("x", "y", "dx", "dy"))
        x0, y0, x1, y1 = x - width / 2, y - height / 2, x + width / 2, y + height / 2
    elif shape.tag in ("wire", "rectangle", "polygon", "circle"):
        x0, y0, x1, y1 = bounds(drawn_points(shape, Placement()))
    else:
        return False
    return x0 <= box[2] and x1 >= box[0] and y0 <= box[3] and y1 >= box[1]


class PadReader:
    def __init__(self, board):
        self._board = board

    def pads(self, part):
        """The pads of a part, and the copper that its package draws beyond them: (shape, the number of its layer).

        An area that covers a surface pad is that pad's real shape.
        """
        pads = []
        for shape in part.package:
            if shape.tag == "pad":
                pads.append(self._pad(part, shape))
            elif shape.tag == "smd" and part.layer(shape) in self._board.copper_names:
                pads.append(self._smd(part, shape))
        _add_slots(part, pads)
        drawn = []
        for shape in part.package:
            layer = part.layer(shape)
            if layer not in self._board.copper_names or shape.tag not in ("polygon", "rectangle", "circle", "wire"):
                continue
            points = drawn_points(shape, part.placement)
            covered = _covered_pads(pads, points, self._board.copper_names[layer]) if _is_area(shape) else []
            for pad in covered:
                pad.update(copperPoints=[rounded_point(p) for p in points], customShape=True)
            if not covered and len(points) > 1:
                drawn.append((shape, layer))
        return pads, drawn

    def _smd(self, part, smd):
        layer = self._board.copper_names[part.layer(smd)]
        roundness = number(smd, "roundness", self._board.rules.number("srRoundness"))
        shape = "round" if roundness >= 100 else "roundrect" if roundness > 0 else "rect"
        size = (number(smd, "dx"), number(smd, "dy"))
        record = self._record(part, smd, size, shape, layer)
        if shape == "roundrect":
            record["roundness"] = roundness
        return record

    def _pad(self, part, pad):
        """A pad with a hole, on all layers."""
        drill = number(pad, "drill")
        diameter = self._board.rules.diameter(drill, "Pad", number(pad, "diameter"))
        drawn = pad.get("shape", "round")
        length, offset = diameter, 0.0
        if drawn == "long":
            length *= 1 + self._board.rules.number("psElongationLong", 100) / 100
        elif drawn == "offset":
            # Longer to one side: the hole stays where it is.
            length *= 1 + self._board.rules.number("psElongationOffset", 100) / 100
            offset = (length - diameter) / 2
        shape = {"square": "rect", "octagon": "octagonal"}.get(drawn, "round")
        record = self._record(part, pad, (length, diameter), shape, EVERY_LAYER, drill, offset)
        if offset:
            record["holeAt"] = record["at"]
        placed = next((one for one in part.element.findall("pad") if one.get("name") == pad.get("name")), None)
        return record | self._board.rules.inner_sizes(drill, "Pad", diameter if drawn == "round" else None, placed)

    def _record(self, part, pad, size, shape, layer, drill=0.0, offset=0.0):
        """`offset` is how far the copper's middle lies beside the hole, in the direction of its length."""
        name = pad.get("name", "")
        place = part.placement.placed(Placement.of(pad))
        x, y = rounded_point(place.point((offset, 0.0)))
        record = {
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
            "net": self._board.net_of_pad.get((part.ref, name), ""),
            "shape": shape,
        }
        if closed := closed_openings(part.package, pad):
            record["closed"] = closed
        return record


def _add_slots(part, pads):
    """A line that is milled round the hole of a pad makes it a slot."""
    for ring in closed_rings(part.package, part.placement, MILLING_LAYER):
        for pad in pads:
            if pad["drill"] and contains(ring, pad.get("holeAt", pad["at"])):
                pad["slot"] = [rounded_point(p) for p in ring]


def _covered_pads(pads, area_points, layer):
    """The surface pads of the layer that lie in the area, and have no shape of their own yet."""
    return [
        pad
        for pad in pads
        if pad["layer"] == layer
        and "copperPoints" not in pad
        and all(contains(area_points, corner) for corner in _corners(pad))
    ]


def _is_area(shape):
    """Lines and rings leave the place that they run round free, and so do cutouts in pours."""
    is_ring = shape.tag == "circle" and number(shape, "width") > 0
    return shape.tag != "wire" and not is_ring and shape.get("pour") != "cutout"


def _corners(pad):
    half = (pad["sizeX"] / 2, pad["sizeY"] / 2)
    place = Placement(pad["x"], pad["y"], pad["rotation"])
    return [place.point((half[0] * x, half[1] * y)) for x, y in ((-1, -1), (1, -1), (1, 1), (-1, 1))]


def hole_records(board):
    """{x, y, drill, ref} of every hole without copper; `ref` is "" for the board's own."""
    records = []
    for shapes, placement, ref in board.drawings:
        for hole in (shape for shape in shapes if shape.tag == "hole"):
            x, y = rounded_point(placement.point((number(hole, "x"), number(hole, "y"))))
            records.append({"x": x, "y": y, "drill": number(hole, "drill"), "ref": ref})
    return records


def milled_lines(board, pads):
    """{points, width, ref} of every line on the milling layer but for the pads' plated slots; `ref` is "" for the
    board's own.
    """
    holes = defaultdict(list)
    for pad in pads:
        if "slot" in pad:
            holes[pad["ref"]].append(pad.get("holeAt", pad["at"]))
    return [
        {**line, "ref": ref}
        for shapes, placement, ref in board.drawings
        for line in lines_on(shapes, placement, MILLING_LAYER, holes[ref])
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
