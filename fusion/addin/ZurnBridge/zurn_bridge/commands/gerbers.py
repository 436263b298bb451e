"""Gerber and drill files of the board in front, or of the one that documentName or expectDocument names.

    export_gerbers  outputDir, fromCaller? as in board.py -> zipPath, fileCount, files [name], camJob, panelOf? (see
                    panel_mark.py)
                    There is no zip unless the files are whole and hold the board's copper, its outline, its holes and
                    openings for its pads.
"""

import json
import os
import re
import tempfile
import zipfile
from collections import Counter, defaultdict
from pathlib import Path

from .. import arguments
from ..board_geometry import bounds, contains, grown
from ..eagle_form import is_copper
from ..front_tab import in_front
from ..host_files import file_stem, move_over
from ..meant import handed_out
from ..open_documents import plain_name
from ..panel_mark import told_panel
from ..replies import CommandFailed, success
from ..run_cam_job import BY_HAND, pour, run_cam_job
from .board import board_document, bundled, read

_DECIMALS = re.compile(rb"%FSLAX\d(\d)")
_OPERATION = re.compile(rb"(?:X([-+]?\d+))?(?:Y([-+]?\d+))?(?:[IJ][-+]?\d+)*D0?([123])\*")
_SAME_PLACE_MM = 0.1
_DRAW, _FLASH = b"1", b"3"
_HOLE = re.compile(rb"^[XY][-+]?[\d.]", re.M)


def export_gerbers(app, args):
    document = handed_out(app, args, board_document(app, args))
    zip_path = f"{arguments.output_folder(args)}/{file_stem(plain_name(document))}-gerbers.zip"
    with in_front(app, document):
        pour(app)
        board = read(app, args)
        job_path = bundled(board.copper_layers(), "cam")
        job = job_for(job_path, board.copper_layers())
        files = written_files(app, job)
    missing = [
        *unfinished(files),
        *missing_copper(board, job, files),
        *missing_openings(board, job, files),
        *missing_cuts(board, job, files),
    ]
    if missing:
        raise CommandFailed(f"Not all that a fab needs was written: {'; '.join(missing)}.", "export_failed", BY_HAND)
    pack(files, zip_path)
    names = sorted(files)
    written = {"zipPath": zip_path, "fileCount": len(names), "files": names, "camJob": Path(job_path).name}
    return success({**written, **told_panel(board)})


def job_for(path, layers):
    """The job with the board's own copper layers, whose numbers differ from board to board."""
    job = json.loads(Path(path).read_text("utf-8"))
    for spare in outputs_of(job, "Copper")[len(layers) - 1:-1]:  # inner ones, of a job for four layers
        job["outputs"][0]["outputs"].remove(spare)
    for position, (output, layer) in enumerate(zip(outputs_of(job, "Copper"), layers), 1):
        output["layers"][0] = layer
        output["config"]["layer"] = position
    return job


def outputs_of(job, function):
    return [output for output in job["outputs"][0]["outputs"] if output["config"]["file_function"] == function]


def written_files(app, job):
    """{name: content}, out of Fusion's subfolders."""
    with tempfile.TemporaryDirectory(prefix="zurn-cam-", ignore_cleanup_errors=True) as work:
        try:
            paths = run_cam_job(app, job, work)
        except RuntimeError as error:
            raise CommandFailed(f"Fusion did not run the CAM job: {error}", "export_failed", BY_HAND) from None
        if not paths:
            raise CommandFailed("The CAM job wrote no files.", "export_failed", BY_HAND)
        return {Path(path).name: Path(path).read_bytes() for path in paths}


def content(files, extension):
    return b"\n".join(data for name, data in files.items() if name.upper().endswith(extension))


class Plot:
    """What the Gerber file of one of the job's outputs draws; nothing when there is no such file.

    A Gerber file moves to a place (D02), draws a line to the next one (D01), or flashes a shape there (D03).
    """

    def __init__(self, files, output):
        self._operations = list(_operations(content(files, Path(output["filename_format"]).suffix)))
        kinds = [kind for kind, _ in self._operations]
        self.strokes = kinds.count(_DRAW)
        self.is_empty = not (self.strokes or _FLASH in kinds)
        self._line_ends = {_rounded(at) for kind, at in self._operations if kind != _FLASH}

    def closed(self, pads):
        """How many of the pads, told by their places, nothing is flashed on, nor drawn round."""
        figures = []  # each the places from a move on; Fusion also draws an area as thick lines
        for kind, at in self._operations:
            if kind == _DRAW and figures:
                figures[-1].append(at)
            else:
                figures.append([at])
        boxes = [grown(bounds(figure), _SAME_PLACE_MM) for figure in figures]
        return sum(not any(x0 < x < x1 and y0 < y < y1 for x0, y0, x1, y1 in boxes) for x, y in pads)

    def has_line_to(self, point):
        x, y = _rounded(point)
        return any((x + dx, y + dy) in self._line_ends for dx in (-1, 0, 1) for dy in (-1, 0, 1))


def _operations(gerber):
    """(kind, place in mm); a coordinate that an operation leaves out stays as it was."""
    decimals = _DECIMALS.search(gerber)
    unit = (25.4 if b"%MOIN" in gerber else 1) / 10 ** (int(decimals[1]) if decimals else 4)
    at = 0.0, 0.0
    for x, y, kind in _OPERATION.findall(gerber):
        at = int(x) * unit if x else at[0], int(y) * unit if y else at[1]
        yield kind, at


def _rounded(point):
    """In hundredths of a millimetre."""
    return round(point[0] * 100), round(point[1] * 100)


def unfinished(files):
    """Fusion may still be writing them, or have had no room."""
    for name, data in sorted(files.items()):
        end = b"M02*" if b"%FS" in data else b"M30" if data.startswith(b"M48") else b""
        if not data.rstrip().endswith(end):
            yield f"{name} breaks off"


def is_short_of(found, expected):
    """Fusion may write as one what the board has twice, so only half or less is too little."""
    return expected > 0 and 2 * found <= expected


def missing_copper(board, job, files):
    """Pads and vias get into a file whatever layer it was made of, so tracks and pours are looked for themselves."""
    ends, rings = track_ends(board), poured_rings(board)
    for layer in sorted({*ends, *rings} - board.copper_names.keys()):
        yield f"layer {layer} has copper but is not in the board's layer stack"
    if not rings and has_pours_to_fill(board):
        yield "none of the board's pours has copper"
    for output, (layer, name) in zip(outputs_of(job, "Copper"), board.copper_names.items()):
        plot = Plot(files, output)
        drawn_ends = sum(map(plot.has_line_to, ends[layer]))
        if (
            is_short_of(drawn_ends, len(ends[layer]))
            or plot.strokes < rings[layer]
            or (plot.is_empty and any(pads_on(board, layer)))  # on inner layers, pads may go without a ring
        ):
            yield f"the copper of {name} is missing"


def missing_openings(board, job, files):
    """The rules decide how large each opening is."""
    layers = board.copper_layers()
    for function, kinds, switch in (("Soldermask", ("pad", "smd"), "stop"), ("Paste", ("smd",), "cream")):
        for output, layer in zip(outputs_of(job, function), (layers[0], layers[-1])):
            plot = Plot(files, output)
            pads = [
                part.placement.point(_place(pad))
                for pad, part in pads_on(board, layer)
                if pad.tag in kinds and pad.get(switch) != "no" and pad.get("shape") != "offset"  # beside its hole
            ]
            closed = plot.closed(pads)
            if pads and plot.is_empty:
                yield f"the {output['name'].lower()} has no openings"
            elif closed:
                yield f"the {output['name'].lower()} has no openings for {closed} of {len(pads)} pads"


def missing_cuts(board, job, files):
    if not any(Plot(files, output).strokes for output in outputs_of(job, "Profile")):
        yield "the outline is missing"
    drilled, holes = len(_HOLE.findall(content(files, ".XLN"))), hole_count(board)
    if drilled < holes:
        yield f"the drill files have {drilled} of {holes} holes"


# What the board has


def _place(element, end=""):
    return float(element.get(f"x{end}")), float(element.get(f"y{end}"))


def track_ends(board):
    """{copper layer: the points at which its tracks begin and end}"""
    ends = defaultdict(set)
    for wire in board.content.findall("signals/signal/wire"):
        layer = int(wire.get("layer"))
        if is_copper(layer):
            ends[layer] |= {_place(wire, end) for end in "12"}
    return ends


def poured_rings(board):
    """{copper layer: how many outlines and holes its poured copper has}"""
    pours = board.content.findall("signals/signal/polygon")
    return Counter(int(pour.get("layer")) for pour in pours for _ in pour.findall("fill/*"))


def has_pours_to_fill(board):
    """Whether some pour has copper once it is poured: Fusion leaves out what reaches nothing of its net."""
    for signal in board.content.findall("signals/signal"):
        for area in signal.findall("polygon"):
            if area.get("fixed") == "yes" or area.get("pour") == "cutout":
                continue
            corners = list(map(_place, area.findall("vertex")))
            if area.get("orphans") == "yes" or any(contains(corners, at) for at in _places_on(board, signal, area)):
                return True
    return False


def _places_on(board, signal, area):
    """Where the signal has a via, a track's end or a pad on the pour's layer."""
    layer = int(area.get("layer"))
    yield from map(_place, signal.findall("via"))
    for wire in signal.findall(f"wire[@layer='{layer}']"):
        yield from (_place(wire, end) for end in "12")
    for pad, part in pads_on(board, layer):
        if board.net_of_pad.get((part.ref, pad.get("name"))) == signal.get("name"):
            yield part.placement.point(_place(pad))


def pads_on(board, layer):
    """(pad, its part) of a copper layer; surface pads are on the outer ones."""
    top, *_, bottom = board.copper_layers()
    for part in board.parts:
        for shape in part.package:
            side = top if (shape.get("layer") == str(top)) == (part.side == "top") else bottom
            if shape.tag == "pad" or (shape.tag == "smd" and side == layer):
                yield shape, part


def hole_count(board):
    """Of places: what the board has twice, Fusion may drill once."""
    places = list(map(_place, board.content.findall("signals/signal/via")))
    for shapes, placement, _ in board.drawings:
        places += [placement.point(_place(shape)) for shape in shapes if shape.tag in ("pad", "hole")]
    return len({(round(x, 2), round(y, 2)) for x, y in places})


def pack(files, zip_path):
    temporary = f"{zip_path}.tmp"
    try:
        with zipfile.ZipFile(temporary, "w", zipfile.ZIP_DEFLATED) as archive:
            for name in sorted(files):
                archive.writestr(name, files[name])
        move_over(temporary, zip_path)
    except OSError as error:
        if os.path.exists(temporary):
            os.remove(temporary)
        raise CommandFailed(f"Could not write {zip_path}: {error.strerror}", "write_failed") from None


COMMANDS = {"export_gerbers": export_gerbers}
