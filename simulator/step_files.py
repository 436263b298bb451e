"""STEP files: reads how large the solids of a model are, and writes boxes."""

import math
import re

import matrices
from solids import Body, Component

_RECORD = re.compile(r"#(\d+)\s*=\s*([A-Z_0-9]*)\s*\((.*?)\)\s*;", re.S)
_MM_PER_CM = 10

# A box's corners count up in x, y, z like the digits of a binary number; each face goes round seen from outside.
BOX_FACES = [(0, 1, 3, 2), (4, 6, 7, 5), (0, 4, 5, 1), (2, 3, 7, 6), (0, 2, 6, 4), (1, 5, 7, 3)]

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
    """The model as a component with one body for each solid."""
    with open(path, encoding="latin-1") as file:
        records = {int(number): (kind, rest) for number, kind, rest in _RECORD.findall(file.read())}
    component = Component(name)
    for number, (kind, rest) in records.items():
        if kind in ("MANIFOLD_SOLID_BREP", "BREP_WITH_VOIDS", "FACETED_BREP"):
            corners = list(_corners(records, number))
            if corners:
                low, high = ([pick(axis) / _MM_PER_CM for axis in zip(*corners)] for pick in (min, max))
                label = re.match(r"\s*'([^']*)'", rest)
                component.bodies.append(Body((label and label[1]) or f"Body{len(component.bodies) + 1}", low, high))
    if not component.bodies:
        raise UnreadableModel(f"{path} holds no solid")
    return component


def _corners(records, solid):
    """The solid's vertices, and for each round edge the points farthest along the axes."""
    waiting, seen = [solid], set()
    while waiting:
        number = waiting.pop()
        if number in seen or number not in records:
            continue
        seen.add(number)
        kind, rest = records[number]
        references = [int(found) for found in re.findall(r"#(\d+)", rest)]
        if kind in ("VERTEX_POINT", "POLY_LOOP"):
            yield from (_numbers(records, reference) for reference in references)
        elif kind == "CIRCLE":
            yield from _round(records, references[0], float(rest.rsplit(",", 1)[1]))
        else:
            waiting += references


def _round(records, placement, radius):
    centre, normal = (_numbers(records, int(found)) for found in re.findall(r"#(\d+)", records[placement][1])[:2])
    for axis in range(3):
        reach = radius * math.sqrt(max(1 - normal[axis] ** 2, 0))
        for sign in (-1, 1):
            yield [value + sign * reach * (axis == index) for index, value in enumerate(centre)]


def _numbers(records, number):
    return [float(value) for value in re.search(r"\(([^()]*)\)", records[number][1])[1].split(",")]


def write(path, root):
    """Every body that is shown, as a box with flat faces."""
    lines = []

    def add(text):
        lines.append(f"#{len(lines) + 1}={text};")
        return f"#{len(lines)}"

    solids = [_solid(add, body, matrix) for body, matrix, shown in root.walk() if shown]
    length = add("(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.))")
    angle = add("(NAMED_UNIT(*)PLANE_ANGLE_UNIT()SI_UNIT($,.RADIAN.))")
    units = f"GLOBAL_UNIT_ASSIGNED_CONTEXT(({length},{angle}))"
    context = add(f"(GEOMETRIC_REPRESENTATION_CONTEXT(3){units}REPRESENTATION_CONTEXT('',''))")
    shape = add(f"FACETED_BREP_SHAPE_REPRESENTATION('',({','.join(solids)}),{context})")
    application = add("APPLICATION_CONTEXT('automotive design')")
    product = add(f"PRODUCT('{root.name}','{root.name}','',({add(f'PRODUCT_CONTEXT($,{application},$)')}))")
    version = add(f"PRODUCT_DEFINITION_FORMATION('','',{product})")
    definition = add(f"PRODUCT_DEFINITION('','',{version},{add(f'PRODUCT_DEFINITION_CONTEXT($,{application},$)')})")
    add(f"SHAPE_DEFINITION_REPRESENTATION({add(f'PRODUCT_DEFINITION_SHAPE($,$,{definition})')},{shape})")
    with open(path, "w", encoding="ascii", errors="replace") as file:
        file.write(_HEADER + "\n".join(lines) + "\nENDSEC;\nEND-ISO-10303-21;\n")


def _solid(add, body, matrix):
    points = []
    for corner in body.corners():
        place = ",".join(f"{value * _MM_PER_CM:.6f}" for value in matrices.apply(matrix, corner))
        points.append(add(f"CARTESIAN_POINT('',({place}))"))
    faces = []
    for face in BOX_FACES:
        loop = add(f"POLY_LOOP('',({','.join(points[corner] for corner in face)}))")
        faces.append(add(f"FACE('',({add(f'FACE_OUTER_BOUND($,{loop},.T.)')}))"))
    shell = add(f"CLOSED_SHELL($,({','.join(faces)}))")
    name = body.name.replace("'", "''")
    return add(f"FACETED_BREP('{name}',{shell})")
