"""The board of the design in front, or of the one that documentName or expectDocument names.

    board_info     withDrawing? -> summary {name, componentCount, components [{name, value, package, x, y, rotation,
                   side}], netCount, copperLayers}, drawing? (another one when anything that is drawn has changed)
    detect_layers  layerCount: copper layers
    set_design_rules
                   action "apply" (default): druPath?, a .edru or .dru file; else the JLCPCB rules for its layers
                   action "show": the rules in force; action "export": outputPath, a .dru file
                   -> activeWorkspace, description, rules {name: value} (show), path (apply, export),
                   backup (export: where a file is that was there before),
                   previousRules (apply: a .dru file with those that were there before),
                   notes? (apply: what else happened, or did not)
    export_board_image
                   outputPath, preset ("all") or layers [number or "F.Cu" ...], dpi (300), monochrome?, mirror?
                   -> path, dpi (also beside data; coarser than asked when the picture gets too large)
                   listPresets true -> presets {name: layers}
    take_silkscreen_screenshot
                   outputPath, layer "top" or "bottom" -> path, dpi: in black and white
    export_cpl     outputPath, side "all", "top" or "bottom", parts? [designators]: those that are placed, which the
                   bill of materials knows, fromCaller? true: without
                   a name, only of the board that the caller means (see meant.py)
                   -> path, topCount, bottomCount, drawing
"""

import csv
import os
import re

from .. import arguments, design_views, documents, eagle_form, editor, png, rule_files
from ..eagle_board import Board
from ..front_tab import in_front
from ..meant import handed_out, works_on
from ..open_documents import BOARD, plain_name
from ..replies import CommandFailed, success

JLCPCB = os.path.join(os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__)))), "jlcpcb")

PRESETS = {
    "all": "ALL",
    "top": ["F.Cu", 17, 18, 20, 21, 25],
    "bottom": ["B.Cu", 17, 18, 20, 22, 26],
    "copper": ["*.Cu", 17, 18, 20],
    "silkscreen_top": [20, 21, 25],
    "silkscreen_bottom": [20, 22, 26],
    "soldermask_top": [20, 29],
    "soldermask_bottom": [20, 30],
    "paste_top": [20, 31],
    "paste_bottom": [20, 32],
    "board_outline": [20],
}


def board_document(app, args, to_change=False):
    return design_views.view(app, args, BOARD, to_change)


def read(app, args):
    return Board.read(app, board_document(app, args))


def board_info(app, args):
    board = read(app, args)
    summary = {
        "name": plain_name(board.document),
        "componentCount": len(board.parts),
        "components": [part.row() for part in board.parts],
        "netCount": len(board.content.findall("signals/signal")),
        "copperLayers": len(board.copper_layers()),
    }
    drawing = {"drawing": board.drawing()} if args.get("withDrawing") is True else {}
    return success({"summary": summary, **drawing})


def detect_layers(app, args):
    return success({"layerCount": len(read(app, args).copper_layers())})


def bundled(layers, extension):
    """The file that the add-in carries for JLCPCB boards with these copper layers."""
    if len(layers) > 4:
        raise CommandFailed(f"The JLCPCB files are for up to 4 copper layers, not {len(layers)}.", "too_many_layers")
    return os.path.join(JLCPCB, f"jlcpcb-{2 if len(layers) <= 2 else 4}layers.{extension}").replace("\\", "/")


def set_design_rules(app, args):
    action = arguments.text(args, "action", default="apply").lower()
    if action not in ("apply", "show", "export"):
        raise CommandFailed("action is apply, show or export.", "bad_args")
    more = apply_rules(app, args) if action == "apply" else {}
    rules = read(app, args).designrules
    if action == "show":
        more = {"rules": rule_files.values(rules)}
    elif action == "export":
        more = arguments.write_output(args, rule_files.as_text(rules).encode())
    description = rule_files.description(rules)
    return success({"activeWorkspace": documents.workspace(app), "description": description, **more})


def apply_rules(app, args):
    named = arguments.text(args, "documentName", "expectDocument", default=None)
    with works_on(app, board_document(app, args, to_change=True), named):
        if arguments.text(args, "druPath", default=None):
            path = arguments.existing_file(args, "druPath")
        else:
            path = bundled(read(app, args).copper_layers(), "dru")
        return {"path": path, **rule_files.apply(app, board_document(app, args), path)}


def export_board_image(app, args):
    if args.get("listPresets") is True:
        return success({"presets": {name: f"layers {layers}" for name, layers in PRESETS.items()}})
    answer = export_layers(app, args, chosen_layers(args), args.get("monochrome") is True)
    if args.get("mirror") is True:
        png.mirror(answer["data"]["path"])
    return answer


def chosen_layers(args):
    layers = args.get("layers")
    if layers not in (None, []):
        return layers if isinstance(layers, list) else [layers]
    preset = arguments.text(args, "preset", default="all")
    if preset not in PRESETS:
        raise CommandFailed(f"No preset '{preset}': {', '.join(PRESETS)}.", "bad_args")
    return PRESETS[preset]


def layer_numbers(app, args, layers):
    """Copper has other numbers on other boards, so it may be named; "*.Cu" is all of it."""
    board = read(app, args) if any(isinstance(layer, str) for layer in layers) else None
    numbers = []
    for layer in layers:
        if isinstance(layer, str):
            found = board.copper_layers() if layer == "*.Cu" else [board.layer_called(layer)]
        else:
            is_number = isinstance(layer, int) and (0 < layer < 256 or eagle_form.is_copper(layer))
            found = [layer if is_number else None]
        if None in found:
            raise CommandFailed(f"layers are layer numbers or the board's copper layers, not {layer}.", "bad_args")
        numbers += found
    return numbers


def export_layers(app, args, layers, monochrome=False):
    document = handed_out(app, args, board_document(app, args))
    layers = layers if layers == "ALL" else layer_numbers(app, args, layers)
    dpi = int(arguments.number(args, "dpi", 300))
    if dpi < 1:
        raise CommandFailed(f"dpi must be above 0, not {dpi}.", "bad_args")
    path = arguments.output_path(args)
    with in_front(app, document):
        dpi = editor.export_image(app, path, layers, dpi, monochrome)
    return success({"path": path, "dpi": dpi}, dpi=dpi)


def take_silkscreen_screenshot(app, args):
    side = arguments.text(args, "layer", default="top")
    if side not in ("top", "bottom"):
        raise CommandFailed('layer is "top" or "bottom".', "bad_args")
    return export_layers(app, args, PRESETS[f"silkscreen_{side}"], monochrome=True)


def export_cpl(app, args):
    side = arguments.text(args, "side", default="all")
    if side not in ("all", "top", "bottom"):
        raise CommandFailed("side is all, top or bottom.", "bad_args")
    board = read(app, args)
    handed_out(app, args, board.document)
    wanted = args.get("parts", [part.ref for part in board.parts])
    placed = [part for part in board.parts if part.middle and part.ref in wanted and side in ("all", part.side)]
    placed.sort(key=lambda part: part.ref)
    path = arguments.output_path(args)
    with open(path, "w", encoding="utf-8", newline="") as file:
        rows = csv.writer(file, lineterminator="\n")
        rows.writerow(["Designator", "Mid X", "Mid Y", "Layer", "Rotation"])
        for part in placed:
            lengths = [f"{round(mm, 4) + 0.0:.4f}mm" for mm in part.middle]  # 0.0, not -0.0
            degrees = f"{round(part.placement.degrees, 3):g}"
            rows.writerow([table_cell(part.ref), *lengths, part.side.capitalize(), degrees])
    counts = {f"{one}Count": sum(part.side == one for part in placed) for one in ("top", "bottom")}
    return success({"path": path, **counts, "drawing": board.drawing()})


def table_cell(text):
    """With a "'" in front of what spreadsheets would take for a formula. -5V and +3V3 are names, -2+3 is none."""
    return "'" + text if re.match(r"[=@\t\r]|[+-].*[^\w.]", text, re.ASCII | re.DOTALL) else text


COMMANDS = {
    "board_info": board_info,
    "detect_layers": detect_layers,
    "set_design_rules": set_design_rules,
    "export_board_image": export_board_image,
    "take_silkscreen_screenshot": take_silkscreen_screenshot,
    "export_cpl": export_cpl,
}
