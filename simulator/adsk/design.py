"""adsk.fusion: a 3D design, its components and where they are placed."""

from adsk.base import Base, Collection, changed
from adsk.bodies import BRepBodies, BRepBody, bounding_box
from adsk.documents import Product
from adsk.exports import ExportManager
from adsk.geometry import Matrix3D, Point3D
from adsk.rendering import RenderManager
from adsk.sketches import Sketches

import matrices
import solids


class DesignTypes:
    DirectDesignType, ParametricDesignType = 0, 1


class Design(Product):
    designType = DesignTypes.DirectDesignType

    @property
    def rootComponent(self):
        return Component(self._entity.model)

    @property
    def activeComponent(self):
        return self.rootComponent

    @property
    def allComponents(self):
        return Components(self._entity.model)

    @property
    def exportManager(self):
        return ExportManager(self._entity)

    @property
    def renderManager(self):
        return RenderManager(self._entity)

    @property
    def snapshots(self):
        return Snapshots(self._entity)


Product.kinds["DesignProductType"] = Design


class Snapshots(Collection):
    """In a direct design a component stays where it was put, and nothing waits for a snapshot."""

    hasPendingSnapshot = False

    def _items(self):
        return []

    def add(self):
        return None


class Component(Base):
    @property
    def name(self):
        return self._entity.name

    @name.setter
    def name(self, name):
        self._entity.name = name
        changed()

    @property
    def bRepBodies(self):
        return BRepBodies(self._entity)

    @property
    def occurrences(self):
        return Occurrences((self._entity, ()))

    @property
    def allOccurrences(self):
        """Those inside others as well, each after the one that holds it."""
        return OccurrenceList(self._entity)

    @property
    def sketches(self):
        return Sketches(self._entity)

    @property
    def features(self):
        return Features(self._entity)

    @property
    def boundingBox(self):
        return bounding_box(self._entity.walk())


class Components(Collection):
    def _items(self):
        found = [self._entity]
        for component in found:
            found += [one.component for one in component.occurrences if one.component not in found]
        return [Component(component) for component in found]


class Occurrence(Base):
    """Seen from the root: `_outer` are the occurrences that hold this one, outermost first."""

    def __init__(self, entity, outer=()):
        super().__init__(entity)
        self._outer = outer

    def _matrix(self):
        matrix = matrices.IDENTITY
        for occurrence in (*self._outer, self._entity):
            matrix = matrices.multiply(matrix, occurrence.matrix)
        return matrix

    def corners(self):
        bodies = self._entity.component.walk(self._matrix())
        return [matrices.apply(matrix, corner) for body, matrix, _ in bodies for corner in body.corners()]

    @property
    def name(self):
        return self._entity.name

    @property
    def fullPathName(self):
        return "+".join(occurrence.name for occurrence in (*self._outer, self._entity))

    @property
    def component(self):
        return Component(self._entity.component)

    @property
    def childOccurrences(self):
        return Occurrences((self._entity.component, (*self._outer, self._entity)))

    @property
    def bRepBodies(self):
        return BRepBodies(self._entity.component, self._matrix())

    @property
    def boundingBox(self):
        return bounding_box(self._entity.component.walk(self._matrix()))

    @property
    def transform2(self):
        return Matrix3D(self._matrix())

    @transform2.setter
    def transform2(self, matrix):
        outer = matrices.IDENTITY
        for occurrence in self._outer:
            outer = matrices.multiply(outer, occurrence.matrix)
        self._entity.matrix = matrices.multiply(matrices.invert(outer), matrix.rows)
        changed()

    @property
    def isLightBulbOn(self):
        return self._entity.shown

    @isLightBulbOn.setter
    def isLightBulbOn(self, shown):
        self._entity.shown = shown

    @property
    def isVisible(self):
        return all(occurrence.shown for occurrence in (*self._outer, self._entity))


class Occurrences(Collection):
    """`_entity` is the component that holds them, and the occurrences round it."""

    def _items(self):
        component, outer = self._entity
        return [Occurrence(one, outer) for one in component.occurrences]

    def itemByName(self, name):
        return next((occurrence for occurrence in self if occurrence.name == name), None)

    def addNewComponent(self, transform):
        component, outer = self._entity
        name = f"Component{len(component.occurrences) + 1}"
        placed = component.place(solids.Component(name), transform.rows)
        changed()
        return Occurrence(placed, outer)


class OccurrenceList(Collection):
    def _items(self):
        return list(_all_occurrences(Component(self._entity).occurrences))


def _all_occurrences(occurrences):
    for occurrence in occurrences:
        yield occurrence
        yield from _all_occurrences(occurrence.childOccurrences)


class FeatureOperations:
    JoinFeatureOperation, CutFeatureOperation, IntersectFeatureOperation = range(3)
    NewBodyFeatureOperation, NewComponentFeatureOperation = 3, 4


class Features(Base):
    @property
    def extrudeFeatures(self):
        return ExtrudeFeatures(self._entity)


class ExtrudeFeatures(Base):
    """Texts of a sketch, made into bodies or cut out of some."""

    def createInput(self, profile, operation):
        return ExtrudeFeatureInput(profile, operation)

    def add(self, input):
        bodies = [_extruded(input.profile.parentSketch, letter, input.distance) for letter in input.profile.letters()]
        if input.operation == FeatureOperations.CutFeatureOperation:
            for body in input.participantBodies:
                body._entity.cut_away += sum(one.volume for one in bodies)
            bodies = [body._entity for body in input.participantBodies]
        else:
            for body in bodies:
                self._entity.bodies.append(body)
                body.name = f"Body{len(self._entity.bodies)}"
        changed()
        return ExtrudeFeature(bodies)


class ExtrudeFeatureInput(Base):
    def __init__(self, profile, operation):
        super().__init__(self)
        self.profile, self.operation = profile, operation
        self.distance = 0
        self.participantBodies = []

    def setDistanceExtent(self, isSymmetric, distance):
        self.distance = distance.realValue
        return True


class ExtrudeFeature(Base):
    @property
    def bodies(self):
        return BodiesOfFeature(self._entity)


class BodiesOfFeature(Collection):
    def _items(self):
        return [BRepBody(body, matrices.IDENTITY) for body in self._entity]


def _extruded(sketch, box, distance):
    (x1, y1), (x2, y2) = box
    ends = [sketch.sketchToModelSpace(Point3D(*point)).asArray() for point in ((x1, y1, 0), (x2, y2, distance))]
    return solids.Body("", map(min, *ends), map(max, *ends))
