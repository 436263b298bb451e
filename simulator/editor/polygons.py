"""Polygons as Fusion's files hold them: the drawn corners, the ring made of them, and a pour's computed copper."""

from xml.etree.ElementTree import SubElement

from editor.geometry import arc, at, put, sides

POUR, CUTOUT, SHAPE = TAGS = ("polygonpour", "polygoncutout", "polygonshape")
FILL = "polygonfilldetails"


def vertices(polygon):
    return polygon.findall("polygonoutlineobjects/vertex")


def ring(polygon):
    """The drawn outline, with its arcs as short lines."""
    drawn = vertices(polygon)
    edges = zip(drawn, sides([at(vertex) for vertex in drawn]) if drawn else [])
    return [point for vertex, edge in edges for point in arc(*edge, float(vertex.get("curve", 0)))[:-1]]


def set_corners(polygon, corners):
    _write(SubElement(polygon, "polygonoutlineobjects"), corners)
    corners_changed(polygon)


def corners_changed(polygon):
    """All but pours hold their outline a second time, as a ring that repeats its first corner."""
    for old in polygon.findall("polygonoutlinesegments"):
        polygon.remove(old)
    if polygon.tag != POUR:
        points = ring(polygon)
        _write(SubElement(polygon, "polygonoutlinesegments"), points + points[:1])


def islands(pour):
    """The stored copper: for each island its outer ring, then those of its holes."""
    paths = ("polygonoutlinesegments", "polygonholelist/polygonholesegments")
    return [
        [[at(vertex) for vertex in closed[:-1]] for path in paths for closed in island.iterfind(path)]
        for island in pour.iterfind(f"{FILL}/{SHAPE}")
    ]


def set_islands(pour, found):
    """In place of the stored copper; None leaves a pour that was never poured."""
    for old in pour.findall(FILL):
        pour.remove(old)
    if found is None:
        return
    fill = SubElement(pour, FILL)
    for outer, *holes in found:
        island = SubElement(fill, SHAPE, layer=pour.get("layer"))
        set_corners(island, outer)
        if holes:
            listed = SubElement(island, "polygonholelist")
            for hole in holes:
                _write(SubElement(listed, "polygonholesegments"), hole + hole[:1])


def _write(holder, points):
    for point in points:
        put(SubElement(holder, "vertex"), point)
