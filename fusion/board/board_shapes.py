"""The points of what a board draws: pours and other polygons with their curved sides, rectangles, circles, lines."""

from board_geometry import Arc, Placement, arc_or_none
from eagle_form import number


def drawn_points(shape, placement):
    """The ring of an area, or the two ends of a wire."""
    if shape.tag == "polygon":
        return polygon_points(shape, placement)
    if shape.tag == "rectangle":
        return rectangle_points(shape, placement)
    if shape.tag == "circle":
        circle = Arc((number(shape, "x"), number(shape, "y")), number(shape, "radius"), 0.0, 360.0)
        return [placement.point(p) for p in circle.sampled()[:-1]]
    return [placement.point((number(shape, f"x{i}"), number(shape, f"y{i}"))) for i in (1, 2)]


def polygon_points(polygon, placement):
    """The ring of a polygon element, its curved sides sampled."""
    vertices = [((number(v, "x"), number(v, "y")), number(v, "curve")) for v in polygon.findall("vertex")]
    points = []
    for i, (start, curve) in enumerate(vertices):
        points += sampled_edge(start, vertices[(i + 1) % len(vertices)][0], curve)
    return [placement.point(p) for p in points]


def rectangle_points(rectangle, placement):
    """The corners of a rectangle element, which turns about its own centre."""
    x1, y1, x2, y2 = (number(rectangle, name) for name in ("x1", "y1", "x2", "y2"))
    center = ((x1 + x2) / 2, (y1 + y2) / 2)
    own = Placement(center[0], center[1], Placement.of(rectangle).degrees)
    half = (abs(x2 - x1) / 2, abs(y2 - y1) / 2)
    corners = [(-half[0], -half[1]), (half[0], -half[1]), half, (-half[0], half[1])]
    return [placement.point(own.point(corner)) for corner in corners]


def sampled_edge(start, end, curve):
    """The points from `start` to `end`, without the last one."""
    arc = arc_or_none(start, end, curve)
    if arc is None:
        return [start]
    points = arc.sampled()
    return (points if curve > 0 else points[::-1])[:-1]
