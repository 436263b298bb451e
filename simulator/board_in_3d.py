"""The 3D board of an electronics design: the board's own body, and a component for each part."""

import math

import matrices
import solids
from editor.geometry import Turn, at, ends
from editor.shapes import shapes_of_package

_MM = 0.1  # in cm
_THICKNESS = 0.157
_PLAIN_HEIGHT = 0.1  # of a part whose 3D package isn't in the simulated cloud


def build(name, board, find_file):
    """`board` is the drawing; find_file(urn) answers the cloud file of a 3D package that was made there, or None."""
    root = solids.Component(name)
    place = root.place(solids.Component("Board")).component
    place.bodies.append(solids.Body("Board", *_outline(board.content)))
    packages = root.place(solids.Component("Packages")).component
    libraries = {(one.get("name"), one.get("urn")): one for one in board.content.iterfind("libraries/library")}
    for element in board.content.iterfind("elements/element"):
        library = libraries.get((element.get("library"), element.get("library_urn")))
        component = solids.Component(element.get("package"))
        model = None if library is None else _model(element, library, find_file)
        if model:
            component.bodies, component.occurrences = model.bodies, model.occurrences
        packages.place(component, _placement(element), f"{element.get('package')}:{element.get('name')}")
    return root


def _outline(board):
    points = [
        point for wire in board.iterfind("plain/wire") if wire.get("layer") in ("20", "46") for point in ends(wire)
    ] or [(0, 0), (100, 80)]
    xs, ys = zip(*points)
    return (min(xs) * _MM, min(ys) * _MM, 0), (max(xs) * _MM, max(ys) * _MM, _THICKNESS)


def _placement(element):
    """A part on the lower side is turned over, about the axis that points up in the board's plane."""
    turn = Turn.read(element.get("rot"))
    matrix = matrices.rotation(math.radians(turn.angle), (0, 0, 1))
    if turn.mirrored:
        matrix = matrices.multiply(matrices.rotation(math.pi, (0, 1, 0)), matrix)
    x, y = at(element)
    return matrices.move(matrix, (x * _MM, y * _MM, 0 if turn.mirrored else _THICKNESS))


def _model(element, library, find_file):
    """None for a part without a 3D package, or with one that can't be found."""
    urn = element.get("override_package3d_urn") or element.get("package3d_urn")
    urn = urn or _bound_urn(library, element.get("package"))
    if not urn:
        return None
    if "wipprod" in urn:  # made in the user's own cloud
        file = find_file(urn)
        return file and solids.load(file.read())
    package = next(one for one in library.iterfind("packages/package") if one.get("name") == element.get("package"))
    model = solids.Component(package.get("name"))
    model.bodies = _body_of_package(package)
    return model


def _body_of_package(package):
    """A box on the package's whole drawing; none for a package without one."""
    corners = [corner for shape in shapes_of_package(package) for corner in shape.corners()]
    return [box_over(corners, 0, _PLAIN_HEIGHT)] if corners else []


def box_over(corners, bottom, top):
    """Round points of a drawing, which are in mm."""
    xs, ys = zip(*corners)
    return solids.Body("Body", (min(xs) * _MM, min(ys) * _MM, bottom), (max(xs) * _MM, max(ys) * _MM, top))


def _bound_urn(library, package):
    for package3d in library.iterfind("packages3d/package3d"):
        if any(instance.get("name") == package for instance in package3d.iter("packageinstance")):
            return package3d.get("urn") or package3d.get("wip_urn")
    return None
