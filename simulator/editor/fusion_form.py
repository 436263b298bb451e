"""Turns what EAGLE 9 wrote into what Fusion writes. Every drawing is kept, and so copied, in that form.

The form is that of real files. No pair of one drawing in both forms was at hand, so these are guesses: the board keeps
its 16 places and its layers' names, it gets no `layerstackup` and no `rules`, and its pours come without copper.
"""

from xml.etree.ElementTree import Element, SubElement

from editor import polygons
from editor.geometry import set_property

# EAGLE's palette on white paper, by the colour number of a layer.
_COLOURS = """000000 0000b4 008c00 008c8c b40000 960096 967800 6e6e6e
a0a0a0 3c3cff 00c800 00c8c8 ff3c3c ff00ff d2be00 3c3c3c""".split()


def convert(root):
    """In place; what is in Fusion's form already stays as it is."""
    root.set("version", "9.7.0")
    for layer in root.iterfind("drawing/layers/layer[@color]"):
        colour = "0xcc" + _COLOURS[int(layer.attrib.pop("color")) % len(_COLOURS)]
        layer.attrib.update(blackcolor=colour, whitecolor=colour, coloredcolor=colour)
    for owner in root.findall(".//polygon/.."):
        for polygon in owner.findall("polygon"):
            convert_polygon(polygon, owner, root.find("drawing/board"))
    for library in root.iter("library"):
        _convert_technologies(library)
    for pad in (*root.iter("pad"), *root.iter("smd")):
        for old, new in (("stop", "solderMask"), ("cream", "solderPaste")):
            if pad.attrib.pop(old, None) == "no":
                pad.set(new, "off")


def convert_polygon(polygon, owner, board):
    """`owner` holds the polygon. In real files no cutout belongs to a signal."""
    drawn = Element("polygonoutlineobjects")
    drawn[:] = polygon.findall("vertex")
    polygon[:] = [drawn]
    if polygon.get("pour") == "cutout":
        polygon.tag, polygon.attrib = polygons.CUTOUT, {"layer": polygon.get("layer")}
        if owner.tag == "signal":
            owner.remove(polygon)
            plain_of(board).append(polygon)
    elif owner.tag == "signal":
        polygon.tag = polygons.POUR
        polygon.set("thermalwidth", polygon.get("width", "0"))
        polygon.set("hatchspacing", polygon.attrib.pop("spacing", "1.27"))
        set_property(polygon, "rank", polygon.get("rank", "1"))
    else:
        polygon.tag = polygons.SHAPE
        polygon.attrib = {key: polygon.get(key) for key in ("width", "layer") if polygon.get(key, "0") != "0"}
    polygons.corners_changed(polygon)


def plain_of(owner):
    """Where the texts and lines of a board or a sheet go that belong to no part and no net."""
    if owner.find("plain") is None:
        owner.insert(0, Element("plain"))
    return owner.find("plain")


def _list_attribute(library, name, constant):
    """A library lists the names of all its attributes, before its devicesets."""
    listed = library.find("atts")
    if listed is None:
        listed = Element("atts")
        library.insert(list(library).index(library.find("devicesets")), listed)
    if all(known.get("name") != name for known in listed):
        SubElement(listed, "att", {"name": name} | ({"constant": "yes"} if constant else {}))


def _convert_technologies(library):
    """That a technology's name becomes its set's is a guess: in real files no set has a name."""
    for technologies in library.findall("devicesets/deviceset/devices/device/technologies"):
        technologies.tag = "att_sets"
        for technology in technologies:
            technology.tag = "att_set"
            for attribute in technology:
                name = attribute.get("name")
                _list_attribute(library, name, attribute.get("constant") != "no")
                attribute.tag, attribute.attrib = "att_value", {"name": name, "value": attribute.get("value", "")}
