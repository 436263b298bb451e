"""adsk.fusion: a 3D design, its components and where they are placed."""

import hashlib

from adsk.base import Collection, Entity, changed, member, session
from adsk.bodies import BRepBodies, bounding_box
from adsk.documents import Product
from adsk.exports import ExportManager
from adsk.features import Features
from adsk.geometry import Matrix3D
from adsk.rendering import RenderManager
from adsk.sketches import ConstructionPlane, Sketches
from adsk.timeline import FusionUnitsManager, ParameterList, Timeline, UserParameters

import matrices
import solids


class DesignTypes:
    DirectDesignType, ParametricDesignType = 0, 1


class Design(Product):
    @property
    def designType(self):
        return DesignTypes.ParametricDesignType if self._entity.history.is_kept else DesignTypes.DirectDesignType

    @designType.setter
    def designType(self, designType):
        self._entity.history.keep(designType == DesignTypes.ParametricDesignType)

    def _parametric(self):
        if not self._entity.history.is_kept:
            raise RuntimeError("3 : this is not a parametric design")
        return self._entity

    @property
    def timeline(self):
        return Timeline(self._parametric())

    @property
    def userParameters(self):
        return UserParameters(self._parametric())

    @property
    def allParameters(self):
        return ParameterList(self._parametric())

    @property
    def unitsManager(self):
        return FusionUnitsManager(self._entity)

    fusionUnitsManager = unitsManager

    def computeAll(self):
        self._entity.history.compute()
        return True

    def findEntityByToken(self, entityToken):
        things = [*ParameterList(self._entity), *self.rootComponent.allOccurrences]
        for component in self.allComponents:
            things += [component, *component.bRepBodies, *component.sketches]
        return [thing for thing in things if thing.entityToken == entityToken]

    @property
    def rootComponent(self):
        return Component(self._entity.model)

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
    """Here a component stays where it was put, and nothing waits for a snapshot."""

    hasPendingSnapshot = False

    def _items(self):
        return []

    def add(self):
        return None


def _text(attribute):
    """A member whose setting changes the design."""

    def put(self, text):
        setattr(self._entity, attribute, text)
        changed()

    return property(lambda self: getattr(self._entity, attribute), put)


class Component(Entity):
    name, partNumber, description = _text("name"), _text("part_number"), _text("description")
    id = member("token")

    @property
    def revisionId(self):
        """Follows what the component holds, not the design's parameters as such."""
        sketches = [(sketch.name, sketch.rectangles, len(sketch.texts)) for sketch in self._entity.sketches]
        return hashlib.sha1(solids.save(self._entity) + repr(sketches).encode()).hexdigest()

    @property
    def parentDesign(self):
        return Design(session().document_of(self._entity))

    @property
    def xYConstructionPlane(self):
        return ConstructionPlane((0, 0, 1))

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
        return [Component(component) for component in self._entity.components()]


class Occurrence(Entity):
    """Seen from the root: `_outer` are the occurrences that hold this one, outermost first."""

    name = member("name")
    isLightBulbOn = member("shown", settable=True)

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
    def isVisible(self):
        return all(occurrence.shown for occurrence in (*self._outer, self._entity))


class Occurrences(Collection):
    """`_entity` is the component that holds them, and the occurrences round it."""

    def _items(self):
        component, outer = self._entity
        return [Occurrence(one, outer) for one in component.occurrences]

    def itemByName(self, name):
        return self._find("name", name)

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
