"""Points, vectors, matrices and boxes of adsk.core: values, each with its own life. Lengths are in cm."""

import math

from adsk.base import Base

import matrices


class _Triple(Base):
    def __init__(self, x, y, z):
        super().__init__(self)
        self.x, self.y, self.z = float(x), float(y), float(z)

    @classmethod
    def create(cls, x=0, y=0, z=0):
        return cls(x, y, z)

    def copy(self):
        return type(self)(self.x, self.y, self.z)

    def asArray(self):
        return self.x, self.y, self.z

    def set(self, x, y, z):
        self.x, self.y, self.z = float(x), float(y), float(z)
        return True

    def _shift(self, other, sign=1):
        return self.set(*(a + sign * b for a, b in zip(self.asArray(), other.asArray())))


class ValueInput(Base):
    def __init__(self, realValue=0, stringValue=""):
        super().__init__(self)
        self.realValue, self.stringValue = realValue, stringValue

    @classmethod
    def createByReal(cls, realValue):
        return cls(realValue=realValue)

    @classmethod
    def createByString(cls, stringValue):
        if not stringValue.strip():
            raise RuntimeError("3 : invalid argument stringValue")
        return cls(stringValue=stringValue)


class Point3D(_Triple):
    def translateBy(self, vector):
        return self._shift(vector)

    def transformBy(self, matrix):
        return self.set(*matrices.apply(matrix.rows, self.asArray()))

    def vectorTo(self, point):
        return Vector3D(*(b - a for a, b in zip(self.asArray(), point.asArray())))

    def distanceTo(self, point):
        return self.vectorTo(point).length

    def isEqualTo(self, point):
        return self.distanceTo(point) < 1e-6

    def asVector(self):
        return Vector3D(*self.asArray())


class Vector3D(_Triple):
    @property
    def length(self):
        return math.sqrt(self.dotProduct(self))

    def normalize(self):
        """False for a vector without a length."""
        return self.length > 0 and self.scaleBy(1 / self.length)

    def scaleBy(self, scale):
        return self.set(*(part * scale for part in self.asArray()))

    def add(self, vector):
        return self._shift(vector)

    def subtract(self, vector):
        return self._shift(vector, -1)

    def dotProduct(self, vector):
        return sum(a * b for a, b in zip(self.asArray(), vector.asArray()))

    def crossProduct(self, vector):
        (a, b, c), (x, y, z) = self.asArray(), vector.asArray()
        return Vector3D(b * z - c * y, c * x - a * z, a * y - b * x)

    def transformBy(self, matrix):
        """Turns only: a vector has no place."""
        shift = [row[3] for row in matrix.rows[:3]]
        return self.set(*(a - b for a, b in zip(matrices.apply(matrix.rows, self.asArray()), shift)))

    def asPoint(self):
        return Point3D(*self.asArray())


class Matrix3D(Base):
    def __init__(self, rows=matrices.IDENTITY):
        super().__init__(self)
        self.rows = rows

    @classmethod
    def create(cls):
        return cls()

    def copy(self):
        return Matrix3D(self.rows)

    def setToRotation(self, angle, axis, origin):
        self.rows = matrices.rotation(angle, axis.asArray(), origin.asArray())
        return True

    def transformBy(self, matrix):
        """Afterwards this matrix does what it did, and then what the other does."""
        self.rows = matrices.multiply(matrix.rows, self.rows)
        return True

    def invert(self):
        self.rows = matrices.invert(self.rows)
        return True

    @property
    def translation(self):
        return Vector3D(*(row[3] for row in self.rows[:3]))

    @translation.setter
    def translation(self, vector):
        turn = tuple((*row[:3], 0.0) for row in self.rows[:3]) + (matrices.IDENTITY[3],)
        self.rows = matrices.move(turn, vector.asArray())

    def getCell(self, row, column):
        return self.rows[row][column]

    def asArray(self):
        return tuple(cell for row in self.rows for cell in row)

    def isEqualTo(self, matrix):
        return all(abs(a - b) < 1e-9 for a, b in zip(self.asArray(), matrix.asArray()))


class BoundingBox3D(Base):
    def __init__(self, low, high):
        super().__init__(self)
        self.minPoint = Point3D(*low)
        self.maxPoint = Point3D(*high)

    @classmethod
    def create(cls, minPoint, maxPoint):
        return cls(minPoint.asArray(), maxPoint.asArray())

    def copy(self):
        return BoundingBox3D(self.minPoint.asArray(), self.maxPoint.asArray())

    def combine(self, box):
        self.minPoint = Point3D(*map(min, self.minPoint.asArray(), box.minPoint.asArray()))
        self.maxPoint = Point3D(*map(max, self.maxPoint.asArray(), box.maxPoint.asArray()))
        return True

    def contains(self, point):
        rows = zip(self.minPoint.asArray(), point.asArray(), self.maxPoint.asArray())
        return all(low <= value <= high for low, value, high in rows)


class Curve3DTypes:
    Line3DCurveType, Arc3DCurveType, Circle3DCurveType, Ellipse3DCurveType = range(4)
    EllipticalArc3DCurveType, InfiniteLine3DCurveType, NurbsCurve3DCurveType = 4, 5, 6


class Line3D(Base):
    curveType = Curve3DTypes.Line3DCurveType

    def __init__(self, startPoint, endPoint):
        super().__init__(self)
        self.startPoint, self.endPoint = startPoint, endPoint


class _Round(Base):
    def __init__(self, center, normal, radius):
        super().__init__(self)
        self.center, self.normal, self.radius = center, normal, radius


class Circle3D(_Round):
    curveType = Curve3DTypes.Circle3DCurveType


class Arc3D(_Round):
    """An edge between two vertices. The simulated bodies know its circle, and not where on that it begins and ends."""

    curveType = Curve3DTypes.Arc3DCurveType


class Plane(Base):
    def __init__(self, origin, normal):
        super().__init__(self)
        self.origin, self.normal = origin, normal


class OrientedBoundingBox3D(Base):
    def __init__(self, centre, length, width, height):
        super().__init__(self)
        self.centerPoint = centre
        self.length, self.width, self.height = length, width, height


class MeasureManager(Base):
    def getOrientedBoundingBox(self, geometry, lengthVector, widthVector):
        """Of a body or an occurrence, along these two directions and the one at right angles to them."""
        length, width = lengthVector.copy(), widthVector.copy()
        length.normalize()
        width.normalize()
        directions = [length, width, length.crossProduct(width)]
        corners = [Point3D(*corner).asVector() for corner in geometry.corners()]
        spans = [(min(reach), max(reach)) for reach in ([c.dotProduct(d) for c in corners] for d in directions)]
        centre = Vector3D(0, 0, 0)
        for direction, (low, high) in zip(directions, spans):
            direction.scaleBy((low + high) / 2)
            centre.add(direction)
        return OrientedBoundingBox3D(centre.asPoint(), *(high - low for low, high in spans))
