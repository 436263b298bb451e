"""Carries out a CAM job: writes a board's Gerber and drill files, or an ODB++ tree."""

import json
from pathlib import Path

from editor import odb
from editor.command_line import CommandError
from editor.geometry import at
from editor.shapes import Disc, Line, drills, pads, shapes

# Solder masks and pastes: the layers whose pads they leave open, and how many mm wider.
_OPENINGS = {29: ((1, 17), 0.1), 30: ((16, 17), 0.1), 31: ((1,), 0), 32: ((16,), 0)}


def run(editor, job_path, folder, name):
    """`name` is the board's, for the files' names."""
    try:
        job = json.loads(Path(job_path).read_text("utf-8"))
        groups = job["outputs"]
    except (OSError, ValueError, KeyError, TypeError):
        raise CommandError(f"Can't load CAM job {job_path}") from None
    folder = Path(folder)
    folder.mkdir(parents=True, exist_ok=True)
    for group in groups:
        if group["output_type"] == "odb":
            odb.write(editor, folder, _on_layers)
        for output in group.get("outputs", []):
            path = folder / output["filename_format"].replace("%N", name)
            if group["output_type"] == "gerber":
                path.write_text(_gerber(_on_layers(editor, output["layers"]), _fills(editor, output["layers"])))
            elif group["output_type"] == "drill":
                path.write_text(_excellon(drills(editor.drawing.content)))


def _on_layers(editor, layers):
    """The shapes to draw; mask and paste layers hold the pads of their side as well."""
    found = [shape for shape in shapes(editor) if shape.layer in layers]
    for layer, (sources, margin) in _OPENINGS.items():
        if layer in layers:
            found += [_wider(pad, margin) for pad in pads(editor.drawing.content) if pad.layer in sources]
    return found


def _wider(pad, margin):
    if isinstance(pad, Disc):
        return pad._replace(radius=pad.radius + margin)
    return pad._replace(width=pad.width + 2 * margin)


def _fills(editor, layers):
    """The rings of the pours that RATSNEST computed, each after its outline the holes in it."""
    polygons = editor.drawing.content.iterfind("signals/signal/polygon")
    return [ring for polygon in polygons if int(polygon.get("layer")) in layers for ring in polygon.iterfind("fill/*")]


def _gerber(found, rings):
    """Lines and discs with round apertures; texts are left out, as the simulated font has no strokes.

    The pours come first, since the copper in their holes must not be taken away with them.
    """
    apertures, body = {}, []
    for ring in rings:
        corners = [at(vertex) for vertex in ring]
        body += ["%LPC*%" if ring.tag == "hole" else "%LPD*%", "G36*", f"{_coordinates(corners[-1])}D02*"]
        body += [*(f"{_coordinates(corner)}D01*" for corner in corners), "G37*"]
    body += ["%LPD*%"] if rings else []
    for shape in found:
        if not isinstance(shape, (Line, Disc)):
            continue
        diameter = shape.width if isinstance(shape, Line) else 2 * shape.radius
        code = apertures.setdefault(f"{max(diameter, 0.01):.4f}", 10 + len(apertures))
        body.append(f"D{code}*")
        if isinstance(shape, Disc):
            body.append(f"{_coordinates(shape.centre)}D03*")
        else:
            body += [f"{_coordinates(shape.start)}D02*", f"{_coordinates(shape.end)}D01*"]
    header = ["G04 Written by the simulated Fusion*", "%FSLAX34Y34*%", "%MOMM*%", "%LPD*%"]
    header += [f"%ADD{code}C,{diameter}*%" for diameter, code in apertures.items()]
    return "\n".join([*header, "G01*", *body, "M02*"]) + "\n"


def _coordinates(point):
    return f"X{round(point[0] * 10000)}Y{round(point[1] * 10000)}"


def _excellon(holes):
    tools = {}
    for centre, diameter, _ in holes:
        tools.setdefault(diameter, []).append(centre)
    lines = ["M48", "METRIC,TZ"]
    lines += [f"T{number}C{diameter:.3f}" for number, diameter in enumerate(tools, 1)]
    lines.append("%")
    for number, centres in enumerate(tools.values(), 1):
        lines += [f"T{number}", *(f"X{x:.3f}Y{y:.3f}" for x, y in centres)]
    return "\n".join([*lines, "M30"]) + "\n"
