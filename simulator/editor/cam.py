"""Carries out a CAM job: writes a board's Gerber, drill and ODB++ files.

The folders, the job's keys and the drill file are those of real files. These are guesses: that a job without one of
those keys is refused, that its prefixes don't move the files, and that "autodrills" names its files itself.
"""

import io
import json
import zipfile
from pathlib import Path, PurePosixPath

from editor import layers, odb
from editor.command_line import CommandError, length
from editor.design_rules import Rules
from editor.geometry import box_round
from editor.plots import Plots, strokes
from editor.shapes import drills

_GERBER_KEYS = {"advanced_options", "board_outline", "config", "filename_format", "layers"}
_MILLING = 46
_DRILL_KINDS = {"pad": "PTH", "via": "VIA", "hole": "NPTH"}


def run(editor, job_path, folder):
    files = {}
    try:
        for group in json.loads(Path(job_path).read_text("utf-8"))["outputs"]:
            subfolder, make = _GROUPS[group["output_type"]]
            files |= {Path(folder, "CAMOutputs", subfolder, name): data for name, data in make(editor, group)}
    except (OSError, ValueError, KeyError, TypeError):
        raise CommandError(f"Can't load CAM job {job_path}") from None
    for path, data in files.items():
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_bytes(data)


def _name(editor, pattern):
    return PurePosixPath(pattern).name.replace("%N", editor.name)


def _text(lines):
    return "\n".join(lines).encode() + b"\n"


# Gerber


def _gerber_files(editor, group):
    if "filename_prefix" not in group or any(_GERBER_KEYS - output.keys() for output in group["outputs"]):
        raise KeyError
    plots = Plots(editor)
    for output in group["outputs"]:
        numbers = list(output["layers"])
        if output["board_outline"]:
            numbers.append(layers.OUTLINE)
        if output.get("milling"):
            numbers.append(_MILLING)
        yield _name(editor, output["filename_format"]), _gerber(plots.of(numbers))
    if group.get("generate_job_file"):
        yield "gerber_job.gbrjob", _job_file(editor.drawing.content, plots)


def _gerber(found):
    """Regions, and strokes of round apertures."""
    apertures, body = {}, []
    for shape in found:
        if len(shape.points) > 2:
            body += _region(shape.points)
            if shape.holes:
                body += ["%LPC*%", *(line for hole in shape.holes for line in _region(hole)), "%LPD*%"]
        for points in strokes(shape):
            code = apertures.setdefault(f"{max(2 * shape.radius, 0.01):.4f}", 10 + len(apertures))
            operations = ["D03*"] if len(points) == 1 else ["D02*", "D01*"]
            body += [f"D{code}*", *(_coordinates(point) + operation for point, operation in zip(points, operations))]
    header = ["G04 Written by the simulated Fusion*", "%FSLAX34Y34*%", "%MOMM*%", "%LPD*%"]
    header += [f"%ADD{code}C,{diameter}*%" for diameter, code in apertures.items()]
    return _text([*header, "G01*", *body, "M02*"])


def _region(ring):
    return ["G36*", f"{_coordinates(ring[-1])}D02*", *(f"{_coordinates(corner)}D01*" for corner in ring), "G37*"]


def _coordinates(point, per_mm=10000):
    return f"X{round(point[0] * per_mm)}Y{round(point[1] * per_mm)}"


def _job_file(board, plots):
    """Its name and keys are from memory of EAGLE's."""
    outline = [point for shape in plots.of([layers.OUTLINE]) for point in shape.points]
    x1, y1, x2, y2 = box_round(outline or [(0, 0)])
    overall = {"BoardThickness": round(_thickness(board), 4), "LayerNumber": len(layers.stack(board))}
    overall["Size"] = {"X": round(x2 - x1, 4), "Y": round(y2 - y1, 4)}
    software = {"Vendor": "Autodesk", "Application": "EAGLE", "Version": "9.7.0"}
    return json.dumps({"Header": {"GenerationSoftware": software}, "Overall": overall}, indent=4).encode()


def _thickness(board):
    """In mm: the copper and what lies between it; by the old rules for a board without a stack."""
    rows = board.iterfind("designrules/layerstackup/layerdef")
    sizes = [row.find("material").get("thickness") for row in rows if row.get("type") in ("Signal", "Prepreg", "Core")]
    if not sizes:
        places = [layers.place_of(layer) for layer in layers.stack(board)]
        for name, counted in (("mtCopper", places), ("mtIsolate", places[:-1])):
            values = Rules(board).text(name).split()
            sizes += [values[min(place, len(values)) - 1] for place in counted]
    return sum(length(size, "mm") for size in sizes)


# Drills


def _drill_files(editor, group):
    """An "autodrills" output is a file for each span; any other holds the kinds of holes that it asks for."""
    holes = drills(editor.drawing.content)
    for output in group["outputs"]:
        if output["type"] == "autodrills":
            for extent in dict.fromkeys(hole.extent for hole in holes):
                name = f"drill_{extent.replace('-', '_')}.xln"
                yield name, _excellon([hole for hole in holes if hole.extent == extent])
        else:
            chosen = [hole for hole in holes if output.get("drills", {}).get(_DRILL_KINDS[hole.kind], True)]
            yield _name(editor, output["filename_format"]), _excellon(chosen)


def _excellon(holes):
    """The largest drill is the first tool; places are in thousandths of a millimetre, without a point."""
    tools = list(enumerate(sorted({hole.diameter for hole in holes}, reverse=True), 1))
    lines = ["M48", ";GenerationSoftware,Autodesk,EAGLE,9.7.0*%", "FMAT,2", "ICI,OFF", "METRIC,TZ,000.000"]
    lines += [*(f"T{number}C{diameter:.3f}" for number, diameter in reversed(tools)), "%", "G90", "M71"]
    for number, diameter in tools:
        lines += [f"T{number}", *(_coordinates(hole.centre, 1000) for hole in holes if hole.diameter == diameter)]
    return _text([*lines, "M30"])


# ODB++


def _odb_files(editor, group):
    """The one real sample is a zip. Its name, the folder in it, and how a job asks for it are guesses."""
    archive = io.BytesIO()
    with zipfile.ZipFile(archive, "w", zipfile.ZIP_DEFLATED) as members:
        for name, text in odb.files(editor).items():
            members.writestr(f"odb/{name}", text)
    yield f"{editor.name}.zip", archive.getvalue()


_GROUPS = {
    "drill": ("DrillFiles", _drill_files),
    "gerber": ("GerberFiles", _gerber_files),
    "odb": ("ODBFiles", _odb_files),
}
