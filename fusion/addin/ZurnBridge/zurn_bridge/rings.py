"""What lies within closed lines.

For the add-in and for the modules that are sent to it, which bring this file along.
"""


def contains(ring, point):
    return is_inside(zip(ring, ring[1:] + ring[:1]), point)


def is_inside(edges, point):
    """Whether the point is in the area between these edges, which may have holes."""
    x, y = point
    inside = False
    for (x0, y0), (x1, y1) in edges:
        # Each edge that lies to the right of the point leads into the area, or out of it.
        if (y0 > y) != (y1 > y) and x < (y - y0) * (x1 - x0) / (y1 - y0) + x0:
            inside = not inside
    return inside
