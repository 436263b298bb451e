"""3D designs: components with bodies, and where each is placed. A body is a box; lengths are in cm, as in Fusion."""

import itertools
import json

import matrices


class Body:
    def __init__(self, name, low, high):
        self.name = name
        self.low = tuple(low)
        self.high = tuple(high)
        self.shown = True
        self.colour = None  # the viewport's choice
        self.cut_away = 0.0  # of the volume, by engravings

    def corners(self):
        return list(itertools.product(*zip(self.low, self.high)))

    @property
    def volume(self):
        x, y, z = (to - start for start, to in zip(self.low, self.high))
        return x * y * z - self.cut_away


class Component:
    def __init__(self, name):
        self.name = name
        self.bodies = []
        self.occurrences = []
        self.sketches = []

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

    def to_json(self):
        return {
            "name": self.name,
            "bodies": [{"name": body.name, "low": body.low, "high": body.high} for body in self.bodies],
            "occurrences": [
                {"name": one.name, "matrix": one.matrix, "component": one.component.to_json()}
                for one in self.occurrences
            ],
        }

    @staticmethod
    def from_json(content):
        component = Component(content["name"])
        component.bodies = [Body(body["name"], body["low"], body["high"]) for body in content["bodies"]]
        for one in content["occurrences"]:
            matrix = tuple(tuple(row) for row in one["matrix"])
            component.place(Component.from_json(one["component"]), matrix, one["name"])
        return component


class Occurrence:
    """A component at its place in another one."""

    def __init__(self, component, name, matrix):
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
