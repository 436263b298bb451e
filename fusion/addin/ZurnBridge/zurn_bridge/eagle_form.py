"""Where the XML of a board, schematic or library comes in: what Fusion writes becomes EAGLE 9's form.

Nothing further in asks which of the two it was. Layers keep the numbers that the document gives them, which are those
that its editor takes. What EAGLE's form has no words for is added to it:

    board/stack/copper   the layers made, from the top: layer and, if known, copperMm, dielectricMm and dk (below it)
    polygon/fill         one island of poured copper: an outline and any holes, each of vertex elements
    polygon fixed="yes"  on a board, copper that is as drawn and never poured; teardrop="yes" when it is one of Fusion's
    via extent           the numbers of its first and last layer

For the add-in and for the modules that are sent to it, which bring this file along.
"""

import math
import re
from xml.etree import ElementTree
from xml.etree.ElementTree import Element, SubElement

TOP = 1
# What every new board has, with the thickness of a whole board between its first two layers: of more layers it tells
# nothing.
_UNTOUCHED_ISOLATION = re.compile(r"1\.[56]mm(?: 0\.15mm 0\.2mm){7}")
_MM_PER_UNIT = {"mm": 1.0, "mil": 0.0254, "mic": 0.001, "um": 0.001, "in": 25.4, "inch": 25.4, "": 1.0}

# Copper has 16 places from top to bottom, or 64 with extended layers. The layers 17 to 256 are no copper.
_PLACES, _EXTENDED_PLACES = 16, 64
_SKIPPED_LAYERS = 240


def parse(xml):
    """The root element. Raises what ElementTree raises for a text that is no XML."""
    root = ElementTree.fromstring(xml)
    for drawing in root.findall("drawing"):
        for library in list(drawing.iter("library")):
            _library(library)
        for part in (*drawing.iter("element"), *drawing.iter("part")):
            if part.get("override_package3d_urn"):
                part.set("package3d_urn", part.get("override_package3d_urn"))
        for plain in list(drawing.iter("plain")):
            _polygons(plain, {"fixed": "yes"})
        for board in drawing.findall("board"):
            board.append(_stack(board, drawing.find("settings/setting[@extendedlayers='yes']") is not None))
            drops_rings = board.find("designrules/param[@name='removeAnnularRing'][@value='1']") is not None
            for signal in board.findall("signals/signal"):
                _signal(signal, list(copper_names(board))[1:-1] if drops_rings else [])
    return root


def millimetres(text, default=None):
    """A length such as 0.2mm or 6mil."""
    match = re.fullmatch(r"\s*(-?[0-9.]+)\s*([a-z]*)\s*", text or "")
    if not match or match[2] not in _MM_PER_UNIT:
        return default
    try:
        return round(float(match[1]) * _MM_PER_UNIT[match[2]], 6) + 0.0
    except ValueError:
        return default


def number(element, name, default=0.0):
    """An attribute as a number; `default` when it is missing or no finite number."""
    try:
        value = float(element.get(name, ""))
    except ValueError:
        return default
    return value if math.isfinite(value) else default


# Copper layers


def is_copper(layer):
    return TOP <= layer <= _PLACES or _PLACES < layer - _SKIPPED_LAYERS <= _EXTENDED_PLACES


def place_of_layer(layer):
    """What a layer setup, a via's extent and the command VIA call a copper layer."""
    return layer if layer <= _PLACES else layer - _SKIPPED_LAYERS


def layer_at_place(place):
    return place if place <= _PLACES else place + _SKIPPED_LAYERS


def copper_names(board):
    """{number: name} of the board's copper layers from the top: F.Cu, In1.Cu ... B.Cu, counted through its stack."""
    layers = [int(copper.get("layer")) for copper in board.findall("stack/copper")]
    return dict(zip(layers, ["F.Cu", *(f"In{i}.Cu" for i in range(1, len(layers) - 1)), "B.Cu"]))


def _stack(board, extended):
    rules = {param.get("name"): param.get("value", "") for param in board.findall("designrules/param")}
    setup = {int(place) for place in re.findall(r"\d+", rules.get("layerSetup", ""))}
    last = _EXTENDED_PLACES if extended or _EXTENDED_PLACES in setup else _PLACES
    # A board has both outer layers, whatever a damaged setup says.
    places = [TOP, *sorted(place for place in setup if TOP < place < last), last]
    rows = _stackup_rows(board)
    if [row["layer"] for row in rows] != [layer_at_place(place) for place in places]:
        rows = _listed_rows(rules, places)
    stack = Element("stack")
    for row in rows:
        SubElement(stack, "copper", {name: str(value) for name, value in row.items() if value is not None})
    return stack


def _stackup_rows(board):
    """From Fusion's stack of materials, where several dielectrics may lie between two copper layers."""
    rows, between = [], []
    for layer in board.findall("designrules/layerstackup/layerdef"):
        material = next(layer.iter("material"), layer)
        thickness = millimetres(material.get("thickness"), 0.0)
        if layer.get("type") != "Signal":
            between.append((thickness, number(material, "dielectric_constant_1g")))
            continue
        if rows:
            total = rows[-1]["dielectricMm"] = sum(mm for mm, _ in between)
            if total > 0 and all(dk > 0 for _, dk in between):
                rows[-1]["dk"] = total / sum(mm / dk for mm, dk in between)  # capacitors in series
        rows.append({"layer": int(number(layer, "layer")), "copperMm": thickness})
        between = []
    return rows


def _listed_rows(rules, places):
    """From EAGLE's lists: a whole one has a value for each of 16 layers, a short one only for those in use."""

    def thickness(name, whole, i):
        values = rules.get(name, "").split()
        # On a board with 64 places, the lower ones have the end of the list.
        slot = places[i] if places[i] <= _PLACES else max(places[i] - (_EXTENDED_PLACES - _PLACES), TOP)
        at = slot - 1 if len(values) >= whole else i
        return millimetres(values[at]) if at < len(values) else None

    rows = [
        {"layer": layer_at_place(place), "copperMm": thickness("mtCopper", _PLACES, i)}
        for i, place in enumerate(places)
    ]
    if len(places) > 2 and _UNTOUCHED_ISOLATION.fullmatch(rules.get("mtIsolate", "").strip()):
        return rows
    for i, row in enumerate(rows[:-1]):
        row["dielectricMm"] = thickness("mtIsolate", _PLACES - 1, i)
    return rows


# What is drawn


def _signal(signal, sparing):
    """`sparing`: the layers on which a via has no ring unless something joins it."""
    _polygons(signal, {"fixed": "yes"})
    shapes = []
    for shape in signal:
        if shape.tag == "viastitch":
            poured = {number(pour, "layer") for pour in signal.findall("polygon")}
            shapes += _stitched_vias(shape, [layer for layer in sparing if layer not in poured])
        else:
            shapes.append(_teardrop(shape) if shape.tag == "teardrop" else shape)
    signal[:] = shapes
    for via in signal.findall("via[@extent]"):
        via.set("extent", re.sub(r"\d+", lambda place: str(layer_at_place(int(place[0]))), via.get("extent")))


def _stitched_vias(stitch, bare):
    """The template stands at (0, 0), and is no via of the board. Unlike other vias it lists no missing rings."""
    rings = Element("annularRing")
    rings.extend([Element("layer", layer=str(layer), remove="yes") for layer in bare])
    vias = []
    for template in stitch.findall("template/via")[:1]:
        for place in stitch.findall("vias/pos"):
            vias.append(Element("via", {**template.attrib, **place.attrib}))
            vias[-1].extend(list(template) or [rings])
    return vias


def _teardrop(teardrop):
    """From the middle of its via or pad (v) to a base (b) that is bl wide, and on to a tip (t) that is tl wide."""
    middle, base, tip = ((number(teardrop, f"{at}x"), number(teardrop, f"{at}y")) for at in "vbt")
    length = math.dist(base, tip) or math.inf
    across = (base[1] - tip[1]) / length / 2, (tip[0] - base[0]) / length / 2
    wide, narrow = number(teardrop, "bl"), number(teardrop, "tl")
    polygon = Element("polygon", layer=teardrop.get("layer", ""), width="0", fixed="yes", teardrop="yes")
    for (x, y), width in ((middle, 0.0), (base, wide), (tip, narrow), (tip, -narrow), (base, -wide)):
        SubElement(polygon, "vertex", x=str(x + width * across[0]), y=str(y + width * across[1]))
    return polygon


def _polygons(parent, of_shapes):
    """`of_shapes`: the attributes that a polygon gets which is neither pour nor cutout."""
    added = {"polygonpour": {}, "polygoncutout": {"pour": "cutout"}, "polygonshape": of_shapes}
    for shape in parent:
        if shape.tag in added:
            islands = [_fill(island) for island in shape.findall("polygonfilldetails/polygonshape")]
            shape[:] = [*(shape.findall("polygonoutlineobjects/vertex") or _edge(shape)), *islands]
            shape.attrib.update(added[shape.tag], width=shape.get("width", "0"))
            shape.tag = "polygon"


def _fill(island):
    fill = Element("fill")
    SubElement(fill, "outline").extend(_edge(island))
    for hole in island.findall("polygonholelist/polygonholesegments"):
        SubElement(fill, "hole").extend(_open_ring(hole.findall("vertex")))
    return fill


def _edge(shape):
    return _open_ring(shape.findall("polygonoutlinesegments/vertex")) or shape.findall("polygonoutlineobjects/vertex")


def _open_ring(vertices):
    """Fusion's rings end with their first corner."""
    return vertices[:-1] if len(vertices) > 1 and vertices[0].attrib == vertices[-1].attrib else vertices


# Libraries


def _library(library):
    for drawn in (*library.findall("packages/package"), *library.findall("symbols/symbol")):
        _polygons(drawn, {})
        for pad in (*drawn.findall("pad"), *drawn.findall("smd")):
            for switch, name in (("solderMask", "stop"), ("solderPaste", "cream")):
                if pad.get(switch) == "off":
                    pad.set(name, "no")
    for deviceset in library.findall("devicesets/deviceset"):
        for device in deviceset.findall("devices/device[att_sets]"):
            _technologies(deviceset, device)


def _technologies(deviceset, device):
    """A set's values hold before the device's, and those before the component's. An empty one only names its place."""
    shared = [*deviceset.findall("att_values/att_value"), *device.findall("att_values/att_value")]
    technologies = Element("technologies")
    for att_set in device.findall("att_sets/att_set") or [Element("att_set")]:
        values = {}
        for one in (*shared, *att_set.findall("att_value")):
            values[one.get("name", "")] = one.get("value") or values.get(one.get("name", ""), "")
        technology = SubElement(technologies, "technology", name=att_set.get("name", ""))
        for name, value in values.items():
            SubElement(technology, "attribute", name=name, value=value)
    device[:] = [*(one for one in device if one.tag not in ("att_sets", "att_values", "technologies")), technologies]
