"""Sketches on planes and faces, their rectangles and texts. A sketch measures in cm along two axes of the model."""

from adsk.base import Base, Collection, Entity, changed, session
from adsk.geometry import BoundingBox3D, Plane, Point3D, Vector3D

import history
import solids

_LETTER_WIDTH = 0.8  # of its height, with the gap to the next one
_LINE_HEIGHT = 1.5


class HorizontalAlignments:
    LeftHorizontalAlignment, CenterHorizontalAlignment, RightHorizontalAlignment = range(3)


class VerticalAlignments:
    TopVerticalAlignment, MiddleVerticalAlignment, BottomVerticalAlignment = range(3)


class ConstructionPlane(Base):
    """Through the origin."""

    def __init__(self, normal):
        super().__init__(self)
        self.geometry = Plane(Point3D(0, 0, 0), Vector3D(*normal))


class Sketches(Collection):
    """`_entity` is the component that holds them."""

    def _items(self):
        return list(self._entity.sketches)

    def add(self, planarEntity):
        sketch = Sketch(planarEntity, f"Sketch{self.count + 1}")
        self._entity.sketches.append(sketch)
        session().document_of(self._entity).history.add(history.Step(sketch.name, sketch))
        changed()
        return sketch


class Sketch(Entity):
    def __init__(self, face, name):
        super().__init__(self)
        self.name = name
        self.token = solids.new_token()
        self.texts = []
        self.rectangles = []  # ((x1, y1), (x2, y2))
        normal = face.geometry.normal.asArray()
        self._normal = max(range(3), key=lambda axis: abs(normal[axis]))
        self.outwards = 1 if normal[self._normal] > 0 else -1
        self._axes = [axis for axis in range(3) if axis != self._normal]
        self._height = face.geometry.origin.asArray()[self._normal]

    @property
    def sketchTexts(self):
        return SketchTexts(self)

    @property
    def sketchCurves(self):
        return SketchCurves(self)

    @property
    def profiles(self):
        return Profiles(self)

    def modelToSketchSpace(self, point):
        place = point.asArray()
        above = self.outwards * (place[self._normal] - self._height)
        return Point3D(*(place[axis] for axis in self._axes), above)

    def sketchToModelSpace(self, point):
        place = [0, 0, 0]
        place[self._axes[0]], place[self._axes[1]] = point.x, point.y
        place[self._normal] = self._height + self.outwards * point.z
        return Point3D(*place)


class SketchCurves(Base):
    @property
    def sketchLines(self):
        return SketchLines(self._entity)


class SketchLines(Base):
    def addTwoPointRectangle(self, pointOne, pointTwo):
        if pointOne.x == pointTwo.x or pointOne.y == pointTwo.y:
            raise RuntimeError("3 : The rectangle has no area.")
        self._entity.rectangles.append(((pointOne.x, pointOne.y), (pointTwo.x, pointTwo.y)))
        changed()


class Profiles(Collection):
    def _items(self):
        return [Profile(self._entity, corners) for corners in self._entity.rectangles]


class Profile(Base):
    def __init__(self, sketch, corners):
        super().__init__(self)
        self.parentSketch, self.corners = sketch, corners


class SketchTexts(Collection):
    def _items(self):
        return list(self._entity.texts)

    def createInput2(self, formattedText, height):
        return SketchTextInput(formattedText, height)

    def add(self, input):
        if input.corners is None:
            raise RuntimeError("2 : InternalValidationError : the text has no place")
        text = SketchText(input, self._entity)
        self._entity.texts.append(text)
        return text


class SketchTextInput(Base):
    def __init__(self, text, height):
        super().__init__(self)
        self.text, self.height = text, height
        self.angle = 0
        self.corners = None

    def setAsMultiLine(self, cornerPoint, diagonalPoint, horizontalAlignment, verticalAlignment, characterSpacing):
        """Here every text stands in the middle of its box."""
        self.corners = cornerPoint.asArray()[:2], diagonalPoint.asArray()[:2]
        return True


class SketchText(Base):
    def __init__(self, input, sketch):
        super().__init__(self)
        self.parentSketch = sketch
        self.text, self.height, self.angle = input.text, input.height, input.angle
        self._centre = [sum(pair) / 2 for pair in zip(*input.corners)]

    def letters(self):
        """The box of each letter that can be seen, as ((x1, y1), (x2, y2))."""
        lines = self.text.split("\n")
        advance, rise = _LETTER_WIDTH * self.height, _LINE_HEIGHT * self.height
        for row, line in enumerate(lines):
            y = ((len(lines) - 1) / 2 - row) * rise
            for column, letter in enumerate(line):
                x = (column - (len(line) - 1) / 2) * advance
                if not letter.isspace():
                    yield self._box(x, y, 0.9 * advance)

    def _box(self, x, y, width):
        """Round a letter in the middle of (x, y), seen from the text's own middle."""
        half = width / 2, self.height / 2
        if self.angle:  # a quarter turn to the left
            x, y, half = -y, x, half[::-1]
        x, y = x + self._centre[0], y + self._centre[1]
        return (x - half[0], y - half[1]), (x + half[0], y + half[1])

    @property
    def boundingBox(self):
        corners = [corner for box in self.letters() for corner in box]
        xs, ys = zip(*corners)
        return BoundingBox3D((min(xs), min(ys), 0), (max(xs), max(ys), 0))

    def deleteMe(self):
        self.parentSketch.texts.remove(self)
        return True
