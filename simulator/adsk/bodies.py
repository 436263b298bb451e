"""adsk.fusion: bodies, their faces and their edges. One that was reached through an occurrence lies where that does."""

from adsk.base import Base, Collection, Entity, changed, member, session
from adsk.geometry import Arc3D, BoundingBox3D, Circle3D, Line3D, Matrix3D, Plane, Point3D, Vector3D

import matrices
import solids


def bounding_box(bodies):
    """Round what a component's `walk` gives; None when there are no bodies."""
    found = solids.box(bodies)
    return found and BoundingBox3D(*found)


class BRepBody(Entity):
    isLightBulbOn = member("shown", settable=True)
    isVisible = member("shown")
    volume = member("volume")

    def __init__(self, entity, matrix=matrices.IDENTITY):
        super().__init__(entity)
        self._matrix = matrix

    def corners(self):
        return [matrices.apply(self._matrix, corner) for corner in self._entity.corners()]

    @property
    def parentComponent(self):
        from adsk.design import Component  # which needs this module

        components = (one for document in session().documents if document.model for one in document.model.components())
        return Component(next(one for one in components if self._entity in one.bodies))

    @property
    def name(self):
        return self._entity.name

    @name.setter
    def name(self, name):
        self._entity.name = name
        changed()

    @property
    def isSolid(self):
        return True

    @property
    def boundingBox(self):
        return bounding_box([(self._entity, self._matrix, True)])

    @property
    def area(self):
        return sum(face.area for face in self.faces)

    @property
    def faces(self):
        return BRepFaces(self)

    @property
    def edges(self):
        return BRepEdges(self)


class BRepBodies(Collection):
    """`_entity` is the component or the feature that holds them."""

    def __init__(self, entity, matrix=matrices.IDENTITY):
        super().__init__(entity)
        self._matrix = matrix

    def _items(self):
        return [BRepBody(body, self._matrix) for body in self._entity.bodies]

    def itemByName(self, name):
        return self._find("name", name)


class BRepFaces(Collection):
    def _items(self):
        body = self._entity
        if own := body._entity.faces:
            around = [[matrices.apply(body._matrix, one) for one in solids.corners(*box)] for box in own]
            return [BRepFaceInBox(body, corners) for corners in around]
        corners = body.corners()
        return [BRepFace(body, [corners[index] for index in face]) for face in solids.BOX_FACES]


class BRepFace(Base):
    """A rectangle; its corners go round as seen from outside."""

    def __init__(self, body, corners):
        super().__init__(self)
        self.body = body
        self._corners = [Point3D(*corner) for corner in corners]

    def _across(self):
        """At right angles to the face, as long as its area."""
        first, second, _, last = self._corners
        return first.vectorTo(second).crossProduct(first.vectorTo(last))

    @property
    def geometry(self):
        normal = self._across()
        normal.normalize()
        return Plane(self.centroid, normal)

    @property
    def area(self):
        return self._across().length

    @property
    def centroid(self):
        return Point3D(*(sum(values) / 4 for values in zip(*(corner.asArray() for corner in self._corners))))

    @property
    def boundingBox(self):
        sides = list(zip(*(corner.asArray() for corner in self._corners)))
        return BoundingBox3D(map(min, sides), map(max, sides))


class BRepFaceInBox(BRepFace):
    """One of any shape, of which only the box round it is known. It counts as that box's largest side."""

    def __init__(self, body, corners):
        sides = [[corners[index] for index in face] for face in solids.BOX_FACES]
        super().__init__(body, max(sides, key=lambda side: BRepFace(body, side).area))
        self._box = [[pick(values) for values in zip(*corners)] for pick in (min, max)]

    @property
    def boundingBox(self):
        return BoundingBox3D(*self._box)


class BRepEdges(Collection):
    """The twelve of a box, and the round ones that the model came with, such as that of the mark at pin 1."""

    def _items(self):
        body = self._entity
        corners = [Point3D(*corner) for corner in body.corners()]
        pairs = [(start, start | axis) for start in range(8) for axis in (1, 2, 4) if not start & axis]
        curves = [Line3D(corners[start], corners[end]) for start, end in pairs]
        for edge in body._entity.rounds:
            centre, normal = Point3D(*matrices.apply(body._matrix, edge.centre)), Vector3D(*edge.normal)
            normal.transformBy(Matrix3D(body._matrix))
            curves.append((Circle3D if edge.is_whole else Arc3D)(centre, normal, edge.radius))
        return [BRepEdge(body, curve) for curve in curves]


class BRepEdge(Base):
    def __init__(self, body, geometry):
        super().__init__(self)
        self.body, self.geometry = body, geometry
