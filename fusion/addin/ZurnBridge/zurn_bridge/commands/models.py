"""3D designs: models in and out, their bodies, and pictures of the viewport.

    import_step      filePath, at? [x, y, z] mm, rotation? [x, y, z] degrees, opens? (see safe_opening.py) ->
                     activeDocument, activeWorkspace, productType of the new design. With a place or a turn, the model
                     is one component that stands so
    export_step      outputPath, documentName? (an electronics design, for its 3D board), fromCaller? as in board.py
                     -> path, fileSize, and warnings where that is as it was shown last
    export_stl       the same
    export_dxf       outputPath, expectDocument?, sketch? (else the first) -> path, sketch. Board layers as DXF are
                     another verb's work
    inspect_bodies   limit (200), documentName? -> bodies (how many), items [{name, component, sizeMm, minMm, maxMm,
                     volumeMm3, faces, visible}]
    take_screenshot  outputPath?, expectDocument?, width (1600), height (1000) -> path. Of an electronics
                     editor: what it shows
"""

import math
import os

import adsk.core
import adsk.fusion

from .. import arguments, clock, design_views, documents, editor, safe_opening
from ..design_documents import design_of, is_electronics
from ..editor_commands import quoted
from ..meant import find_document, handed_out, refuse_if_another_is_meant, verbs_design
from ..open_documents import BOARD, ELECTRONICS, MODEL, SCHEMATIC, identified, identity, plain_name, product_type
from ..replies import CommandFailed, success
from ..verb_steps import running_turn
from .electronics import renewed

MM = 10  # millimetres in the centimetre that Fusion counts in


def design(app, args=None):
    """That which the arguments mean; without them, what is in front."""
    document = app.activeDocument if args is None else _meant(app, args)
    found = adsk.fusion.Design.cast(document.products.item(0)) if document else None
    if not found:
        if not arguments.text(args or {}, "documentName", "expectDocument", default=None):
            refuse_if_another_is_meant(app, app.activeDocument)  # another's board has nothing to show him in 3D
        what = f"'{plain_name(document)}' is no 3D design" if document else "The design has no 3D board open"
        raise CommandFailed(f"{what}.", "no_3d_design", "fusion_show_3d_board shows one.")
    return found


def _meant(app, args):
    """What is in front; for a step of a verb on a design, or with its name, that design's 3D board."""
    name = arguments.text(args, "documentName", "expectDocument", default=None)
    if name or running_turn():
        asked = verbs_design(app, name, or_model=True)
        if asked:
            return design_views.member(app, asked, MODEL)
    return documents.find(app, name) if name else app.activeDocument


def import_step(app, args):
    options = app.importManager.createSTEPImportOptions(arguments.existing_file(args, "filePath", "path"))
    at, rotation = vector(args, "at"), vector(args, "rotation")
    with safe_opening.opening(app, args.get("opens")) as opened:
        if any(at) or any(rotation):
            app.documents.add(adsk.core.DocumentTypes.FusionDesignDocumentType)
            holder = design(app).rootComponent.occurrences.addNewComponent(placement(at, rotation))
            done = app.importManager.importToTarget(options, holder.component)
        else:
            done = app.importManager.importToNewDocument(options)
        if not done:
            raise CommandFailed("Fusion did not import the model.", "import_failed")
    return success({**documents.state(app), **opened})


def vector(args, key):
    """Three numbers; zeros when there are not three, and for each that is no number."""
    given = args.get(key)
    if not isinstance(given, list) or len(given) != 3:
        return [0, 0, 0]
    return [arguments.number({"n": one}, "n", 0) for one in given]


def placement(at, rotation):
    """Turned about x, then y, then z, then moved."""
    origin = adsk.core.Point3D.create(0, 0, 0)
    matrix = adsk.core.Matrix3D.create()
    for axis, degrees in zip([(1, 0, 0), (0, 1, 0), (0, 0, 1)], rotation):
        turn = adsk.core.Matrix3D.create()
        turn.setToRotation(math.radians(degrees), adsk.core.Vector3D.create(*axis), origin)
        matrix.transformBy(turn)
    matrix.translation = adsk.core.Vector3D.create(*[value / MM for value in at])
    return matrix


def design_to_read(app, args):
    """The one that the arguments mean, a 3D board as its board is now, and what to tell of it beside the answer."""
    document = handed_out(app, args, design(app, args).parentDocument)
    told = renewed(app, document)
    return adsk.fusion.Design.cast(document.products.item(0)), told


def export_step(app, args):
    wanted, told = design_to_read(app, args)
    path, manager = arguments.output_path(args), wanted.exportManager
    return exported(path, manager.execute(manager.createSTEPExportOptions(path))) | told


def export_stl(app, args):
    wanted, told = design_to_read(app, args)
    path, manager = arguments.output_path(args), wanted.exportManager
    return exported(path, manager.execute(mesh_options(manager.createSTLExportOptions, wanted, path))) | told


def mesh_options(create, design, path):
    """For a file. Fusion may otherwise hand the mesh to the user's program for 3D printing."""
    options = create(design.rootComponent, path)
    options.sendToPrintUtility = False
    return options


def export_dxf(app, args):
    if product_type(app.activeDocument) in ELECTRONICS:
        hint = 'For example layers ["F.Cu", "B.Cu"].'
        raise CommandFailed("Name the board's layers to export them.", "bad_args", hint)
    name = arguments.text(args, "sketch", default=None)
    sketch = next((one for one in design(app).rootComponent.sketches if name in (None, one.name)), None)
    if not sketch:
        raise CommandFailed(f"The design has no sketch{f' named {name}' if name else ''}.", "sketch_not_found")
    handed_out(app, args, app.activeDocument)
    path = arguments.output_path(args)
    return exported(path, sketch.saveAsDXF(path), sketch=sketch.name)


def exported(path, done, **more):
    if not done or not os.path.exists(path):
        raise CommandFailed(f"Fusion did not write {path}.", "export_failed")
    return success({"path": path, "fileSize": os.path.getsize(path), **more})


def inspect_bodies(app, args):
    wanted, told = design_to_read(app, args)
    root = wanted.rootComponent
    found = [(root.name, body) for body in root.bRepBodies]
    found += [(occurrence.name, body) for occurrence in root.allOccurrences for body in occurrence.bRepBodies]
    rows = [body_row(component, body) for component, body in found[: int(arguments.number(args, "limit", 200))]]
    return success({"bodies": len(found), "items": rows}, **told)


def body_row(component, body):
    box = body.boundingBox
    low, high = millimetres(box.minPoint), millimetres(box.maxPoint)
    return {
        "name": body.name,
        "component": component,
        "sizeMm": [round(to - start, 3) for start, to in zip(low, high)],
        "minMm": low,
        "maxMm": high,
        "volumeMm3": round(body.volume * MM**3, 3),
        "faces": body.faces.count,
        "visible": body.isVisible,
    }


def millimetres(point):
    return [round(value * MM, 3) for value in (point.x, point.y, point.z)]


def take_screenshot(app, args):
    """A design's name means its view in front, else its board."""
    name = arguments.text(args, "expectDocument", default=None)
    found = name and not identified(app, name) and find_document(app, name)
    if found and is_electronics(app, found):
        design = design_of(app, found)
        shown = [design[kind] for kind in (SCHEMATIC, BOARD, MODEL) if design.get(kind) == app.activeDocument]
        view = next(iter(shown), None) or design.get(BOARD) or design.get(SCHEMATIC) or found
        args = {**args, "expectDocument": identity(view)}
    with documents.named_in_front(app, args):
        return picture_of_front(app, args)


def picture_of_front(app, args):
    is_model = product_type(app.activeDocument) == MODEL
    if not is_model:
        editor.require_editor(app)
    path = arguments.output_path(args, f"viewport-{int(clock.now() * 1000)}.png")
    if is_model:
        size = [int(arguments.number(args, key, default)) for key, default in (("width", 1600), ("height", 1000))]
        return exported(path, app.activeViewport.saveAsImageFile(path, *size))
    editor.run(app, f"EXPORT IMAGE {quoted(path)} WINDOW 150;")
    return exported(path, True)


COMMANDS = {
    "import_step": import_step,
    "export_step": export_step,
    "export_stl": export_stl,
    "export_dxf": documents.in_its_document(export_dxf, (MODEL,)),
    "inspect_bodies": inspect_bodies,
    "take_screenshot": take_screenshot,
}
