"""A picture of a design's 3D board.

  render_board_3d   expectDocument? (else the design in front), side ("top"), outputPath, format ("png"),
                    width (1600), height (900), background "transparent"?, perspective?,
                    refs? (parts to frame), marginMm (2), rotate? "x,y,z" in degrees, zoom (1),
                    quality "high"? (Fusion's ray tracer), renderQuality (25), renderSeconds (45) ->
                    path, side, width, height, format, design, background, quality,
                    framed {refs, missing, pivot, zoom} or None, rotate
"""

import contextlib
import math
import os

import adsk.core
import adsk.fusion
from argument_values import number_in
from board_arguments import bad_args, number_of, texts
from design_documents import design_to_read
from front_tab import in_front, serve_the_user, wait_until
from meant import verbs_design
from open_design import asked_name
from open_documents import MODEL, identity, plain_name
from output_files import written_whole
from refusals import Refused

SIDES = {
    "top": "TopViewOrientation",
    "bottom": "BottomViewOrientation",
    "left": "LeftViewOrientation",
    "right": "RightViewOrientation",
    "front": "FrontViewOrientation",
    "back": "BackViewOrientation",
    "iso": "IsoTopRightViewOrientation",
}
FORMATS = ("png", "jpg", "jpeg", "bmp", "tif", "tiff")
MOST_PIXELS = 10000  # a side
MOST_SECONDS = 150  # Fusion's main thread is held up as long, and the program waits 180 seconds
QUALITIES = (25, 100)  # what the ray tracer takes
MM = 10  # in Fusion's cm


def render_board_3d(app, args):
    asked, board = board_in_3d(app, asked_name(args))
    wanted = Wanted(args, board)
    problem = f"Fusion did not write {wanted.path}"
    with in_front(app, board):
        viewport = app.activeViewport
        look_from(viewport, wanted.side, args.get("perspective") is True)
        framed = frame_parts(app, viewport, wanted) if wanted.refs else None
        turn_and_zoom(viewport, wanted)
        draw = ray_trace if wanted.high_quality else save_view
        try:
            with written_whole(wanted.path, f"board.{wanted.format}") as written:
                draw(app, viewport, wanted, written)
        except FileNotFoundError:
            raise Refused("render_failed", problem) from None
        except OSError as error:
            raise Refused("render_failed", f"{problem}: {error}") from None
    return {
        "path": wanted.path,
        "side": wanted.side,
        "width": wanted.width,
        "height": wanted.height,
        "format": wanted.format,
        "design": plain_name(board),
        "documentId": identity(asked),  # the 3D board may only be open for this picture
        "background": "transparent" if wanted.transparent else "default",
        "quality": "high" if wanted.high_quality else "basic",
        "framed": framed,
        "rotate": wanted.rotate,
        "_hint": "Fusion's own 3D view of the design's 3D PCB, fitted to the board from that side; the tab you had is "
        "back in front. A 3D PCB out of date with the board shows the old placement: fusion_show_3d_board updates it.",
    }


class Wanted:
    """What the caller asks for, checked."""

    def __init__(self, args, board):
        self.side = str(args.get("side") or "top").lower()
        if self.side not in SIDES:
            raise bad_args("side is top, bottom, left, right, front, back or iso")
        self.path = args["outputPath"]
        extension = os.path.splitext(self.path)[1][1:].lower()
        self.format = str(args.get("format") or (extension if extension in FORMATS else "png")).lower()
        if self.format not in FORMATS:
            raise bad_args(f"format is one of {', '.join(FORMATS)}")
        self.width = pixels(args, "width", 1600)
        self.height = pixels(args, "height", 900)
        self.transparent = args.get("background") == "transparent" and self.format == "png"
        self.refs = texts(args, "refs")
        self.margin = number_of(args, "marginMm", 2)
        self.rotate = degrees(args.get("rotate"))
        self.zoom = number_of(args, "zoom", 1)
        self.high_quality = args.get("quality") == "high"
        self.render_quality = sorted((int(number_of(args, "renderQuality", QUALITIES[0])), *QUALITIES))[1]
        self.seconds = min(number_of(args, "renderSeconds", 45), MOST_SECONDS)


def pixels(args, name, default):
    value = int(number_of(args, name, default))
    if not 1 <= value <= MOST_PIXELS:
        raise bad_args(f"{name} is 1 to {MOST_PIXELS} pixels")
    return value


def degrees(value):
    """Three angles, from "x,y,z" or a list; None without any."""
    if value in (None, "", []):
        return None
    value = value.split(",") if isinstance(value, str) else value
    angles = [number_in(one) for one in value] if isinstance(value, list) else []
    if len(angles) != 3 or None in angles:
        raise bad_args("rotate is 'x,y,z' degrees, e.g. '-45,0,45'")
    return angles


def board_in_3d(app, name):
    """The open document of that name, or the one in front, and the 3D board of its design, which it may be itself."""
    anchor = verbs_design(app, name) or (None if name else app.activeDocument)
    if not anchor:
        raise Refused("no_3d_board", f"No open document is named {name}" if name else "No document is open")
    board = design_to_read(app, anchor).get(MODEL)
    if not board:
        hint = "show it once with fusion_show_3d_board"
        raise Refused("no_3d_board", f"The design {plain_name(anchor)} has no 3D PCB open: {hint}")
    return anchor, board


@contextlib.contextmanager
def changed_camera(viewport):
    """The viewport takes the camera as it is at the end of the block."""
    camera = viewport.camera
    camera.isFitView = camera.isSmoothTransition = False
    yield camera
    viewport.camera = camera


def look_from(viewport, side, perspective):
    """At the whole board."""
    types = adsk.core.CameraTypes
    with changed_camera(viewport) as camera:
        camera.viewOrientation = getattr(adsk.core.ViewOrientations, SIDES[side])
        camera.cameraType = types.PerspectiveCameraType if perspective else types.OrthographicCameraType
        camera.isFitView = True


def frame_parts(app, viewport, wanted):
    """Brings the parts into the middle, and close."""
    boxes = {ref: box for ref, box in boxes_of_parts(app) if ref in {name.upper() for name in wanted.refs}}
    missing = sorted({name.upper() for name in wanted.refs} - boxes.keys())
    if not boxes:
        raise Refused(
            "unknown_parts",
            f"No 3D body for {', '.join(missing)} on the board (a part with no 3D package cannot be framed: "
            "fusion_bodies lists them under noBody)",
        )
    low = [min(values) for values in zip(*(box.minPoint.asArray() for box in boxes.values()))]
    high = [max(values) for values in zip(*(box.maxPoint.asArray() for box in boxes.values()))]
    centre = [(a + b) / 2 for a, b in zip(low, high)]
    extents = max(b - a for a, b in zip(low, high)) + 2 * wanted.margin / MM
    with changed_camera(viewport) as camera:
        to_eye = camera.target.vectorTo(camera.eye)
        camera.target = adsk.core.Point3D.create(*centre)
        eye = camera.target.copy()
        eye.translateBy(to_eye)
        camera.eye = eye
        camera.viewExtents = extents
    return {
        "refs": sorted(boxes),
        "missing": missing,
        "pivot": [round(value * MM, 3) for value in centre],
        "zoom": round(extents * MM, 3),
    }


def boxes_of_parts(app):
    """(designator, its box) for the parts with a 3D body."""
    design = adsk.fusion.Design.cast(app.activeProduct)
    for group in design.rootComponent.occurrences:
        if group.component.name == "Packages":
            for part in group.childOccurrences:
                if has_body(part) and part.boundingBox:
                    yield part.name.rpartition(":")[2].upper(), part.boundingBox


def has_body(part):
    component = part.component
    return component.bRepBodies.count > 0 or any(inner.bRepBodies.count for inner in component.allOccurrences)


def turn_and_zoom(viewport, wanted):
    with changed_camera(viewport) as camera:
        if wanted.rotate:
            eye = camera.target.copy()
            eye.translateBy(turned(camera.target.vectorTo(camera.eye), wanted.rotate))
            camera.eye = eye
            camera.upVector = turned(camera.upVector, wanted.rotate)
        if wanted.zoom:
            camera.viewExtents /= wanted.zoom**2


def turned(vector, angles):
    """About the x axis, then y, then z."""
    parts = list(vector.asArray())
    for axis, angle in enumerate(map(math.radians, angles)):
        a, b = (axis + 1) % 3, (axis + 2) % 3
        parts[a], parts[b] = (
            parts[a] * math.cos(angle) - parts[b] * math.sin(angle),
            parts[a] * math.sin(angle) + parts[b] * math.cos(angle),
        )
    return adsk.core.Vector3D.create(*parts)


def save_view(app, viewport, wanted, path):
    options = adsk.core.SaveImageFileOptions.create(path)
    options.width, options.height = wanted.width, wanted.height
    options.isAntiAliased = True
    options.isBackgroundTransparent = wanted.transparent
    if not viewport.saveAsImageFileWithOptions(options):
        raise OSError("it can't save the view")


def ray_trace(app, viewport, wanted, path):
    """With the user's own render settings untouched afterwards."""
    rendering = adsk.fusion.Design.cast(app.activeProduct).renderManager.rendering
    settings = {
        "aspectRatio": adsk.fusion.RenderAspectRatios.CustomRenderAspectRatio,
        "resolutionWidth": wanted.width,
        "resolutionHeight": wanted.height,
        "renderQuality": wanted.render_quality,
        "isBackgroundTransparent": wanted.transparent,
    }
    before = {name: getattr(rendering, name) for name in settings}
    try:
        for name, value in settings.items():
            setattr(rendering, name, value)
        render = rendering.startLocalRender(path, viewport.camera)
        serve_the_user(app)  # Fusion draws in the background
        states = adsk.fusion.LocalRenderStates
        ends = (states.FinishedLocalRenderState, states.FailedLocalRenderState)
        wait_until(lambda: render.renderState in ends, wanted.seconds)
        if render.renderState == states.FailedLocalRenderState:
            raise OSError("its ray tracer failed")
        if render.renderState not in ends:
            raise Refused(
                "render_timeout",
                "the ray-traced render did not finish in renderSeconds (a smaller width/height or a larger "
                "renderSeconds helps). Fusion can't cancel it: it goes on, its picture is dropped, and the next "
                "ray-traced render waits for it",
            )
    finally:
        for name, value in before.items():
            setattr(rendering, name, value)
