"""Boxes as they are seen from above: (x1, y1, x2, y2) in mm."""


def seen_from_above(box):
    """Of a box in space, which is given by its lowest and its highest corner."""
    return (*box[0][:2], *box[1][:2])


def hull(boxes):
    """The box round all of them."""
    x1, y1, x2, y2 = zip(*boxes)
    return min(x1), min(y1), max(x2), max(y2)


def middle_of(boxes):
    x1, y1, x2, y2 = hull(boxes)
    return (x1 + x2) / 2, (y1 + y2) / 2


def size_of(box):
    return box[2] - box[0], box[3] - box[1]


def area(box):
    width, height = size_of(box)
    return width * height


def shared_area(a, b):
    width, height = (min(a[axis + 2], b[axis + 2]) - max(a[axis], b[axis]) for axis in (0, 1))
    return max(width, 0) * max(height, 0)


def covers(outer, inner, around=0.0):
    """Whether `inner` lies in the other box, or reaches out of it by `around` at most."""
    lows = all(outer[axis] - around <= inner[axis] for axis in (0, 1))
    return lows and all(inner[axis] <= outer[axis] + around for axis in (2, 3))


def moved(box, by):
    return box[0] + by[0], box[1] + by[1], box[2] + by[0], box[3] + by[1]
