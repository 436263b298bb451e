"""Pictures of the schematic.

  sch_zoom     refs or ref, marginMm?, outputPath, stay? -> found, missing, rectMm, image
  sch_render   png (the file to write), sheet?, width? -> width, height, dpi, extentMm, fusionVersion,
                ignoredMm (what saving alone changes)
"""

import contextlib
import struct

from board_geometry import bounds
from editor_commands import at_points, quoted, type_line
from front_tab import in_front
from sch_arguments import names_of, number_of, pick_sheet
from sch_editor import sheet_shown, show_sheet
from sch_extent import drawn_extent, texts_of_saving
from sch_files import export_file
from sch_geometry import at, rounded
from sch_reading import SchError, sch_snapshot, sfail
from sch_sheet import Sheet, all_sheets
from user_programs import ulp_output

# Framing parts


def sch_zoom(app, args):
    wanted = names_of(args.get("refs") or args.get("ref"))
    if not wanted:
        sfail("bad_args", "refs is [designator] (or ref)")
    margin = number_of(args, "marginMm", "marginMm is a number", 5)
    design = sch_snapshot(app, {key: args[key] for key in args if key != "filePath"})
    sheet, found = _first_sheet_with(design, wanted)
    if not found:
        sfail("designator_not_found", f"None of {', '.join(wanted)} is on the schematic")
    points = [pin["at"] for pin in sheet.pins if pin["ref"] in found]
    points += [at(instance) for instance in sheet.instances if instance.get("part") in found]
    x1, y1, x2, y2 = bounds(points)
    frame = rounded((x1 - margin, y1 - margin, x2 + margin, y2 + margin), 3)
    path = args["outputPath"]
    with in_front(app, design.document):
        if len(design.sheets) > 1:
            type_line(app, show_sheet(sheet.number))
        type_line(app, f"SHOW {' '.join(map(quoted, found))}")
        type_line(app, f"WINDOW {at_points([frame[:2], frame[2:]])};")
        app.executeTextCommand("Electron.ImmediateRepaint /full")
        image = None
        with contextlib.suppress(SchError):  # the view is framed all the same
            export_file(app, "EXPORT IMAGE {} WINDOW 150", path, "export_failed", f"Fusion did not write {path}")
            image = path
    return {
        "success": True,
        "mutated": False,
        **design.keys,
        "sheet": sheet.number,
        "found": found,
        "missing": [name for name in wanted if name not in found],
        "rectMm": frame,
        "image": image,
        "_hint": "The parts are highlighted and the schematic view framed on them; image is that view. stay:true "
        "leaves the schematic in front. fusion_cross_probe finds the same parts on the board.",
    }


def _first_sheet_with(design, names):
    """The first sheet with a pin of one of the parts, and which of them are there."""
    for sheet in all_sheets(design):
        found = sorted({pin["ref"] for pin in sheet.pins if pin["ref"] in names})
        if found:
            return sheet, found
    return None, []


# A whole sheet


def sch_render(app, args):
    path = args.get("png")
    if args.get("drawingSheet") is False:
        sfail("unsupported", "Fusion draws the frame as a part on the sheet: drawingSheet false is not offered")
    if not path:
        sfail("bad_args", "png: the file to write is required (the bridge fills it in)")
    if args.get("filePath"):
        sfail("unsupported", "Fusion renders the open design only: leave out filePath")
    width = int(number_of(args, "width", "width is a number of pixels", 2000))
    design = sch_snapshot(app, args)
    sheet = Sheet(design, pick_sheet(design.sheets, args))
    with sheet_shown(app, design, sheet.number):
        extent = None
        with contextlib.suppress(OSError, RuntimeError, ValueError):
            extent = _area(app, sheet.number)
        if extent is None:
            extent = drawn_extent(sheet)
        inches = (extent[2] - extent[0]) / 25.4
        dpi = min(max(round(width / max(inches, 0.1)), 20), 1200)
        export_file(app, f"EXPORT IMAGE {{}} {dpi}", path, "render_failed", f"Fusion did not write {path}")
    with open(path, "rb") as file:
        pixels = struct.unpack(">II", file.read(24)[16:24])  # of the PNG's header
    return {
        "success": True,
        "mutated": False,
        **design.keys,
        "sheet": sheet.number,
        "png": path,
        "width": pixels[0],
        "height": pixels[1],
        "dpi": dpi,
        "extentMm": rounded(extent),
        "ignoredMm": [rounded(box) for box in texts_of_saving(sheet)],
        "fusionVersion": app.version,
    }


def _area(app, number):
    """The sheet's drawn area as Fusion counts it; None when it doesn't tell."""
    corners = ", ".join(f"u2mm(H.area.{name})" for name in ("x1", "y1", "x2", "y2"))
    statements = f'schematic(S) S.sheets(H) printf("%d %f %f %f %f\\n", H.number, {corners});'
    for line in ulp_output(app, "zurn-sch-area-", statements).splitlines():
        sheet, *box = line.split()
        if int(sheet) == number:
            return [float(value) for value in box]
    return None
