"""adsk.fusion: extrusions. `_entity` of the collections is the component."""

from adsk.base import Base, changed, session
from adsk.bodies import BRepBodies
from adsk.geometry import Point3D
from adsk.sketches import Profile
from adsk.timeline import Healthy, expression_of, refusing_bad_expressions

import history
import solids


class FeatureOperations:
    JoinFeatureOperation, CutFeatureOperation, IntersectFeatureOperation = range(3)
    NewBodyFeatureOperation, NewComponentFeatureOperation = 3, 4


class Features(Base):
    @property
    def extrudeFeatures(self):
        return ExtrudeFeatures(self._entity)


class ExtrudeFeatures(Base):
    """A rectangle of a sketch becomes a body; a text becomes bodies, or is cut out of some."""

    def createInput(self, profile, operation):
        return ExtrudeFeatureInput(profile, operation)

    def addSimple(self, profile, distance, operation):
        input = self.createInput(profile, operation)
        input.setDistanceExtent(False, distance)
        return self.add(input)

    def add(self, input):
        past = session().document_of(self._entity).history
        with refusing_bad_expressions():
            step = (self._rectangle if isinstance(input.profile, Profile) else self._text)(input, past)
        step.made = ExtrudeFeature(step)
        changed()
        return step.made

    def _rectangle(self, input, past):
        profile = input.profile
        if input.operation != FeatureOperations.NewBodyFeatureOperation:
            raise RuntimeError("3 : The simulated Fusion makes only new bodies of a profile.")
        step = past.extrude(lambda distance: _box(profile.parentSketch, profile.corners, distance), input.distance)
        self._take(step.bodies)
        return step

    def _text(self, input, past):
        distance = past.parameters.evaluate(input.distance, "mm")
        step = history.Step(past.next_name("Extrude"))
        sketch = input.profile.parentSketch
        step.bodies = [solids.Body("", *_box(sketch, letter, distance)) for letter in input.profile.letters()]
        if input.operation == FeatureOperations.CutFeatureOperation:
            volume = sum(letter.volume for letter in step.bodies)
            step.bodies = [body._entity for body in input.participantBodies]
            for body in step.bodies:
                body.cut_away += volume
        else:
            self._take(step.bodies)
        past.add(step)
        return step

    def _take(self, bodies):
        for body in bodies:
            self._entity.bodies.append(body)
            body.name = f"Body{len(self._entity.bodies)}"


class ExtrudeFeatureInput(Base):
    def __init__(self, profile, operation):
        super().__init__(self)
        self.profile, self.operation = profile, operation
        self.distance = "0 mm"
        self.participantBodies = []

    def setDistanceExtent(self, isSymmetric, distance):
        self.distance = expression_of(distance, "mm")
        return True


class ExtrudeFeature(Healthy):
    @property
    def bodies(self):
        return BRepBodies(self._entity)


def _box(sketch, rectangle, distance):
    (x1, y1), (x2, y2) = rectangle
    ends = [sketch.sketchToModelSpace(Point3D(*point)).asArray() for point in ((x1, y1, 0), (x2, y2, distance))]
    return tuple(map(min, *ends)), tuple(map(max, *ends))
