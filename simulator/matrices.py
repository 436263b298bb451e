"""4 x 4 matrices that move and turn points of space; as rows, and made of tuples, so that nobody changes them."""

import math

IDENTITY = ((1.0, 0.0, 0.0, 0.0), (0.0, 1.0, 0.0, 0.0), (0.0, 0.0, 1.0, 0.0), (0.0, 0.0, 0.0, 1.0))


def multiply(first, second):
    """Does `second` first, as matrices do."""
    columns = list(zip(*second))
    return tuple(tuple(sum(a * b for a, b in zip(row, column)) for column in columns) for row in first)


def apply(matrix, point):
    x, y, z = point
    return tuple(row[0] * x + row[1] * y + row[2] * z + row[3] for row in matrix[:3])


def rotation(angle, axis, origin=(0, 0, 0)):
    """By radians about a line through `origin`, counter-clockwise as seen from the axis's head."""
    size = math.sqrt(sum(part * part for part in axis))
    x, y, z = (part / size for part in axis)
    c, s = math.cos(angle), math.sin(angle)
    turn = (
        (c + x * x * (1 - c), x * y * (1 - c) - z * s, x * z * (1 - c) + y * s, 0.0),
        (y * x * (1 - c) + z * s, c + y * y * (1 - c), y * z * (1 - c) - x * s, 0.0),
        (z * x * (1 - c) - y * s, z * y * (1 - c) + x * s, c + z * z * (1 - c), 0.0),
        IDENTITY[3],
    )
    back = tuple(a - b for a, b in zip(origin, apply(turn, origin)))
    return move(turn, back)


def move(matrix, by):
    """The matrix, and then a shift."""
    return tuple((*row[:3], row[3] + part) for row, part in zip(matrix, by)) + (IDENTITY[3],)


def invert(matrix):
    """Of a matrix that only moves and turns."""
    turn = tuple(zip(*(row[:3] for row in matrix[:3])))
    shift = tuple(-sum(a * row[3] for a, row in zip(column, matrix)) for column in turn)
    return tuple((*row, part) for row, part in zip(turn, shift)) + (IDENTITY[3],)


def of_axes(origin, z, x):
    """Takes the origin and the axes of space to these; `x` need only lean the right way."""
    z = unit(z)
    y = unit(cross(z, x)) or unit(cross(z, (0, 1, 0)))
    return tuple(zip(cross(y, z), y, z, origin)) + (IDENTITY[3],)


def dot(a, b):
    return sum(x * y for x, y in zip(a, b))


def cross(a, b):
    return a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]


def unit(vector):
    """None for a vector without a length."""
    size = math.sqrt(dot(vector, vector))
    return tuple(part / size for part in vector) if size > 1e-9 else None
