"""STEP files: reads a model's components, how large their solids are and their round edges; writes boxes."""

import math
import re

import matrices
from solids import BOX_FACES, Body, Component, Round

_RECORD = re.compile(r"#(\d+)\s*=\s*([A-Z_0-9]*)\s*\(((?:[^';]|'[^']*')*)\)\s*;")
_TEXT = re.compile(r"'((?:[^']|'')*)'")
_SOLIDS = ("MANIFOLD_SOLID_BREP", "BREP_WITH_VOIDS", "FACETED_BREP")
_MM_PER_CM = 10

_HEADER = """ISO-10303-21;
HEADER;
FILE_DESCRIPTION((''),'2;1');
FILE_NAME('','',(''),(''),'','','');
FILE_SCHEMA(('AUTOMOTIVE_DESIGN { 1 0 10303 214 1 1 1 1 }'));
ENDSEC;
DATA;
"""


class UnreadableModel(Exception):
    pass


def read(path, name):
    """The model as a component of that name."""
    with open(path, encoding="latin-1") as file:
        return parse(file.read(), name)


def parse(text, name):
    try:
        model = _Reader(text).model(name)
        model.components()  # never ends in one that contains itself
    except (LookupError, TypeError, ValueError, RecursionError) as error:
        raise UnreadableModel(f"{name} is damaged: {type(error).__name__} {error}") from None
    if next(model.walk(), None) is None:
        raise UnreadableModel(f"{name} holds no solid")
    return model


class _Reader:
    """A record is known by its number; one that is made of several has no kind."""

    def __init__(self, text):
        self._records = {int(number): (kind, rest) for number, kind, rest in _RECORD.findall(text)}
        self._cm = _cm_per_unit(text)

    def model(self, name):
        """The solids of a file without an assembly are the bodies of one component."""
        usages = self._all("NEXT_ASSEMBLY_USAGE_OCCURRENCE")
        if not usages:
            return self._component(name, self._all(*_SOLIDS))
        parts, placements = self._parts(), self._placements()
        inner = set()
        for usage in usages:
            outer, part = self._references(usage)[:2]
            parts[outer].place(parts[part], placements.get(usage, matrices.IDENTITY), self._name(usage, 1))
            inner.add(part)
        root = next((part for number, part in parts.items() if number not in inner and part.occurrences), None)
        if root is None:
            raise ValueError("each of its assemblies is part of another one")
        root.name = name
        return root

    # Records

    def _all(self, *kinds):
        return [number for number, (kind, _) in self._records.items() if kind in kinds]

    def _references(self, number):
        return [int(found) for found in re.findall(r"#(\d+)", _TEXT.sub("", self._records[number][1]))]

    def _name(self, number, index=0):
        texts = _TEXT.findall(self._records[number][1])
        return texts[index].replace("''", "'").strip() if index < len(texts) else ""

    def _numbers(self, number):
        inside = re.search(r"\(([^()]*)\)", _TEXT.sub("", self._records[number][1]))[1]
        return [float(value) for value in inside.split(",")]

    def _point(self, number):
        return tuple(value * self._cm for value in self._numbers(number))

    def _axes(self, placement):
        """The origin, the z axis and the x axis."""
        origin, *given = self._references(placement)
        directions = [tuple(self._numbers(number)) for number in given]
        return self._point(origin), *directions, *[(0, 0, 1), (1, 0, 0)][len(directions):]

    # The assembly

    def _parts(self):
        """{product definition: its component, with the bodies}"""
        shapes = {}
        for link in self._all("SHAPE_DEFINITION_REPRESENTATION"):
            of, shape = self._references(link)
            shapes.setdefault(self._references(of)[0], []).append(shape)
        related = [set(self._references(link)) for link in self._all("SHAPE_REPRESENTATION_RELATIONSHIP")]
        parts = {}
        for definition in self._all("PRODUCT_DEFINITION"):
            own = set(shapes.get(definition, []))
            own = own.union(*(pair for pair in related if pair & own))
            items = [item for shape in sorted(own) for item in self._references(shape)]
            product = self._references(self._references(definition)[0])[0]
            solids = [item for item in items if self._records[item][0] in _SOLIDS]
            parts[definition] = self._component(self._name(product, 1) or self._name(product), solids)
        return parts

    def _placements(self):
        """{usage: matrix}"""
        placements = {}
        for link in self._all("CONTEXT_DEPENDENT_SHAPE_REPRESENTATION"):
            relation, of = self._references(link)
            start, end = (matrices.of_axes(*self._axes(one)) for one in self._references(self._references(relation)[2]))
            placements[self._references(of)[0]] = matrices.multiply(end, matrices.invert(start))
        return placements

    # Solids

    def _component(self, name, solids):
        component = Component(name)
        for solid in solids:
            corners, rounds = self._corners_and_rounds(solid)
            corners += [point for edge in rounds for point in _farthest(edge)]
            if corners:
                body_name = self._name(solid) or f"Body{len(component.bodies) + 1}"
                component.bodies.append(Body(body_name, *_box(corners), rounds, faces=self._faces(solid)))
        return component

    def _faces(self, solid):
        """The box round each, unless the solid is a box itself."""
        shell = self._references(solid)[0]
        faces = [self._corners_and_rounds(face) for face in self._references(shell)]
        boxes = [_box(corners + [point for edge in rounds if edge.is_whole for point in _farthest(edge)])
                 for corners, rounds in faces if corners or rounds]
        return boxes if len(boxes) > len(BOX_FACES) else []

    def _corners_and_rounds(self, solid):
        corners, rounds = [], []
        waiting, seen, arcs = [solid], set(), set()
        while waiting:
            number = waiting.pop()
            if number in seen or number not in self._records:
                continue
            seen.add(number)
            kind, rest = self._records[number]
            if kind in ("VERTEX_POINT", "POLY_LOOP"):
                corners += map(self._point, self._references(number))
            elif kind == "EDGE_CURVE":
                start, end, curve = self._references(number)[:3]
                waiting += [start, end, curve]
                if start != end:
                    arcs.add(curve)
            elif kind == "CIRCLE":
                centre, normal, _ = self._axes(self._references(number)[0])
                if len(centre) == 3:  # The others lie in a surface's own two dimensions.
                    rounds.append(Round(centre, normal, float(rest.rsplit(",", 1)[1]) * self._cm, number not in arcs))
            else:
                waiting += self._references(number)
        return corners, rounds


def _cm_per_unit(text):
    if re.search(r"CONVERSION_BASED_UNIT\s*\(\s*'INCH'", text, re.I):
        return 2.54
    prefix = re.search(r"SI_UNIT\s*\(\s*([.A-Z$]+)\s*,\s*\.METRE\.", text)
    return {"$": 100, ".CENTI.": 1}.get(prefix and prefix[1], 1 / _MM_PER_CM)


def _box(points):
    return [tuple(map(pick, zip(*points))) for pick in (min, max)]


def _farthest(edge):
    """The points of a round edge that lie farthest along the axes."""
    for axis in range(3):
        reach = edge.radius * math.sqrt(max(1 - edge.normal[axis] ** 2, 0))
        for sign in (-1, 1):
            yield [value + sign * reach * (axis == index) for index, value in enumerate(edge.centre)]


def write(path, root):
    """What is shown of a component, as an assembly of boxes with flat faces."""
    writer = _Writer()
    writer.part(root)
    with open(path, "w", encoding="ascii", errors="replace") as file:
        file.write(_HEADER + "\n".join(writer.lines) + "\nENDSEC;\nEND-ISO-10303-21;\n")


class _Writer:
    def __init__(self):
        self.lines = []
        self._parts = {}  # component -> (its definition, its shape)
        length = self._add("(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.))")
        angle = self._add("(NAMED_UNIT(*)PLANE_ANGLE_UNIT()SI_UNIT($,.RADIAN.))")
        units = f"GLOBAL_UNIT_ASSIGNED_CONTEXT(({length},{angle}))"
        self._space = self._add(f"(GEOMETRIC_REPRESENTATION_CONTEXT(3){units}REPRESENTATION_CONTEXT('',''))")
        application = self._add("APPLICATION_CONTEXT('automotive design')")
        self._products = self._add(f"PRODUCT_CONTEXT('',{application},'mechanical')")
        self._definitions = self._add(f"PRODUCT_DEFINITION_CONTEXT('part definition',{application},'design')")
        self._origin = self._axes((0, 0, 0), (0, 0, 1), (1, 0, 0))

    def part(self, component):
        if component not in self._parts:
            placed = [(one, self._placement(one.matrix)) for one in component.occurrences if one.shown]
            solids = [self._solid(body) for body in component.bodies if body.shown]
            items = ",".join([self._origin, *(place for _, place in placed), *solids])
            kind = "FACETED_BREP_SHAPE_REPRESENTATION" if solids else "SHAPE_REPRESENTATION"
            shape = self._add(f"{kind}('',({items}),{self._space})")
            self._parts[component] = self._product(component.name, shape), shape
            for occurrence, place in placed:
                self._use(component, occurrence, place)
        return self._parts[component]

    def _add(self, text):
        self.lines.append(f"#{len(self.lines) + 1}={text};")
        return f"#{len(self.lines)}"

    def _product(self, name, shape):
        product = self._add(f"PRODUCT({_quoted(name)},{_quoted(name)},'',({self._products}))")
        version = self._add(f"PRODUCT_DEFINITION_FORMATION('','',{product})")
        definition = self._add(f"PRODUCT_DEFINITION('','',{version},{self._definitions})")
        self._add(f"SHAPE_DEFINITION_REPRESENTATION({self._shape_of(definition)},{shape})")
        return definition

    def _shape_of(self, definition):
        return self._add(f"PRODUCT_DEFINITION_SHAPE('','',{definition})")

    def _use(self, component, occurrence, place):
        (outer, outer_shape), (inner, inner_shape) = self._parts[component], self.part(occurrence.component)
        name = _quoted(occurrence.name)
        usage = self._add(f"NEXT_ASSEMBLY_USAGE_OCCURRENCE({name},{name},'',{outer},{inner},$)")
        moved = self._add(f"ITEM_DEFINED_TRANSFORMATION('','',{self._origin},{place})")
        relation = self._add(
            f"(REPRESENTATION_RELATIONSHIP('','',{inner_shape},{outer_shape})"
            f"REPRESENTATION_RELATIONSHIP_WITH_TRANSFORMATION({moved})SHAPE_REPRESENTATION_RELATIONSHIP())"
        )
        self._add(f"CONTEXT_DEPENDENT_SHAPE_REPRESENTATION({relation},{self._shape_of(usage)})")

    def _point(self, point):
        return self._add(f"CARTESIAN_POINT('',({','.join(f'{value * _MM_PER_CM:.6f}' for value in point)}))")

    def _axes(self, origin, *directions):
        written = [self._add(f"DIRECTION('',({','.join(f'{value:.9f}' for value in one)}))") for one in directions]
        return self._add(f"AXIS2_PLACEMENT_3D('',{self._point(origin)},{','.join((written + ['$'])[:2])})")

    def _placement(self, matrix):
        x, _, z, origin = zip(*matrix[:3])
        return self._axes(origin, z, x)

    def _solid(self, body):
        points = [self._point(corner) for corner in body.corners()]
        loops = [self._add(f"POLY_LOOP('',({','.join(points[corner] for corner in face)}))") for face in BOX_FACES]
        loops += [self._round_loop(edge) for edge in body.rounds]
        faces = [self._add(f"FACE('',({self._add(f'FACE_OUTER_BOUND($,{loop},.T.)')}))") for loop in loops]
        shell = self._add(f"CLOSED_SHELL($,({','.join(faces)}))")
        return self._add(f"FACETED_BREP({_quoted(body.name)},{shell})")

    def _round_loop(self, edge):
        circle = self._add(f"CIRCLE('',{self._axes(edge.centre, edge.normal)},{edge.radius * _MM_PER_CM:.6f})")
        vertex = self._add(f"VERTEX_POINT('',{self._point(edge.points(1)[0])})")
        curve = self._add(f"EDGE_CURVE('',{vertex},{vertex},{circle},.T.)")
        return self._add(f"EDGE_LOOP('',({self._add(f'ORIENTED_EDGE($,*,*,{curve},.T.)')}))")


def _quoted(text):
    return "'" + text.replace("'", "''") + "'"
