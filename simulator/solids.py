"""3D designs: components with bodies, and where each is placed. A body is a box, but those that come from a file know
the boxes round their faces. Lengths are in cm, as in Fusion."""

import itertools
import json
import math
import uuid
from typing import NamedTuple

import matrices

# A box's corners count up in x, y, z like the digits of a binary number; each face goes round seen from outside.
BOX_FACES = [(0, 1, 3, 2), (4, 6, 7, 5), (0, 4, 5, 1), (2, 3, 7, 6), (0, 2, 6, 4), (1, 5, 7, 3)]


def new_token():
    """By which a script finds a thing again, while its document is open."""
    return str(uuid.uuid4())


def corners(low, high):
    return list(itertools.product(*zip(low, high)))


class Round(NamedTuple):
    """A round edge."""

    centre: tuple
    normal: tuple
    radius: float
    is_whole: bool = True

    def points(self, count):
        """On it, counter-clockwise as seen from the normal's head."""
        matrix = matrices.of_axes(self.centre, self.normal, (1, 0, 0))
        angles = (math.tau * number / count for number in range(count))
        return [matrices.apply(matrix, (self.radius * math.cos(a), self.radius * math.sin(a), 0)) for a in angles]


class Body:
    def __init__(self, name, low, high, rounds=(), shown=True, faces=()):
        self.token = new_token()
        self.name = name
        self.low = tuple(low)
        self.high = tuple(high)
        self.rounds = [Round(tuple(centre), tuple(normal), *more) for centre, normal, *more in rounds]
        self.shown = shown
        self.faces = [tuple(map(tuple, face)) for face in faces]  # (low, high) of each; none for a box
        self.colour = None  # the viewport's choice
        self.cut_away = 0.0  # of the volume, by engravings

    def corners(self):
        return corners(self.low, self.high)

    def to_json(self):
        return {key: getattr(self, key) for key in ("name", "low", "high", "rounds", "shown", "faces")}

    @property
    def volume(self):
        x, y, z = (to - start for start, to in zip(self.low, self.high))
        return x * y * z - self.cut_away


class Component:
    def __init__(self, name):
        self.token = new_token()
        self.name = self.part_number = name
        self.description = ""
        self.bodies = []
        self.occurrences = []
        self.sketches = []
        self.footprint = []  # of a 3D package: flat boxes that are seen, but are no bodies

    def place(self, component, matrix=matrices.IDENTITY, name=None):
        """Puts another component into this one; without a name it gets that of the component and a number."""
        number = sum(occurrence.component is component for occurrence in self.occurrences) + 1
        occurrence = Occurrence(component, name or f"{component.name}:{number}", matrix)
        self.occurrences.append(occurrence)
        return occurrence

    def walk(self, matrix=matrices.IDENTITY, shown=True):
        """(body, matrix to this component, whether it is shown) for all bodies in here, however deep."""
        for body in self.bodies:
            yield body, matrix, shown and body.shown
        for occurrence in self.occurrences:
            inner = matrices.multiply(matrix, occurrence.matrix)
            yield from occurrence.component.walk(inner, shown and occurrence.shown)

    def components(self):
        """This one and all that are placed in it, however deep; each of them once."""
        inside = (component for one in self.occurrences for component in one.component.components())
        return list(dict.fromkeys([self, *inside]))

    def entities(self):
        """Everything that the design is made of."""
        return [thing for one in self.components() for thing in (one, *one.bodies, *one.occurrences, *one.sketches)]

    def triangles(self):
        """Two for each side of every box that is shown."""
        for body, matrix, shown in self.walk():
            corners = [matrices.apply(matrix, corner) for corner in body.corners()]
            for a, b, c, d in BOX_FACES if shown else ():
                yield from [(corners[a], corners[b], corners[c]), (corners[a], corners[c], corners[d])]

    def to_json(self):
        return {
            "name": self.name,
            "part_number": self.part_number,
            "description": self.description,
            "bodies": [body.to_json() for body in self.bodies],
            "footprint": [pad.to_json() for pad in self.footprint],
            "occurrences": [
                {"name": one.name, "matrix": one.matrix, "shown": one.shown, "component": one.component.to_json()}
                for one in self.occurrences
            ],
        }

    @staticmethod
    def from_json(content):
        component = Component(content["name"])
        component.part_number = content.get("part_number", component.name)
        component.description = content.get("description", "")
        component.bodies = [Body(**body) for body in content["bodies"]]
        component.footprint = [Body(**pad) for pad in content.get("footprint", [])]
        for one in content["occurrences"]:
            matrix = tuple(tuple(row) for row in one["matrix"])
            component.place(Component.from_json(one["component"]), matrix, one["name"]).shown = one.get("shown", True)
        return component


class Occurrence:
    """A component at its place in another one."""

    def __init__(self, component, name, matrix):
        self.token = new_token()
        self.component = component
        self.name = name
        self.matrix = matrix
        self.shown = True


def box(bodies):
    """((x1, y1, z1), (x2, y2, z2)) round the bodies, given as `walk` gives them; None when there are none."""
    corners = [matrices.apply(matrix, corner) for body, matrix, _ in bodies for corner in body.corners()]
    if not corners:
        return None
    return tuple(map(min, zip(*corners))), tuple(map(max, zip(*corners)))


def save(root):
    return json.dumps(root.to_json()).encode()


def load(data):
    return Component.from_json(json.loads(data))
