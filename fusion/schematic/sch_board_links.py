"""Pairs the schematic's parts with the board's.

  cross_probe   ref, refs, symbolId, path? (all parts without them), select? -> matches, symbolWithoutPart, selected
  cross_check   -> schematicComponents, boardComponents, matched, onSheetNotOnBoard, onBoardNotOnSheet
"""

import re
from typing import NamedTuple

from board_geometry import Placement
from design_documents import design_to_read
from eagle_copy import eagle_copy
from eagle_form import parse
from editor_commands import quoted, type_line
from front_tab import in_front
from open_design import told
from open_documents import BOARD, plain_name
from sch_arguments import names_of
from sch_geometry import at, rounded
from sch_reading import read_document, sch_doc, sfail
from verb_steps import used_document

_MOST_SELECTED = 50


class _Design(NamedTuple):
    """A schematic and its board, which may not be open."""

    schematic: object
    board: object
    parts: dict  # designator: its side in a match
    elements: dict
    without_body: set  # designators of supply symbols and frames


def _read(app, args):
    document = sch_doc(app, args)
    snapshot = read_document(app, document)
    board = design_to_read(app, used_document(app)).get(BOARD)  # not always that of this very schematic
    parts = {}
    for number, sheet in enumerate(snapshot.sheets, 1):
        for instance in sheet.findall("instances/instance"):
            part = snapshot.lib.parts.get(instance.get("part"))
            if part is not None:
                side = parts.setdefault(part.get("name"), _schematic_side(part, number, instance))
                side["gates"].append({"sheet": number, "gate": instance.get("gate"), "at": rounded(at(instance))})
    elements = {} if board is None else _board_sides(app, board)
    without_body = {name for name in parts if snapshot.lib.package(snapshot.lib.parts[name]) is None}
    return _Design(document, board, parts, elements, without_body - elements.keys())


def _schematic_side(part, sheet, instance):
    return {
        "sheet": sheet,
        "id": f"{part.get('name')}:{instance.get('gate')}",
        "ref": part.get("name"),
        "symbol": part.get("deviceset"),
        "value": part.get("value", ""),
        "gates": [],
    }


def _board_sides(app, board):
    root = parse(eagle_copy(app, board))
    sides = {}
    for element in root.findall("drawing/board/elements/element"):
        placement = Placement.of(element)
        name = element.get("name")
        x, y = rounded(at(element))
        sides[name] = {
            "ref": name,
            "id": name,
            "side": "bottom" if placement.mirrored else "top",
            "x": x,
            "y": y,
            "rotation": placement.degrees,
            "package": element.get("package"),
            "value": element.get("value", ""),
        }
    return sides


def _asked(design, args):
    """The designators that the arguments name, each once."""
    names = names_of(args.get("ref")) + names_of(args.get("refs"))
    if args.get("symbolId"):
        names.append(str(args["symbolId"]).split(":")[0])
    sheet = re.search(r"\d+", str(args.get("path") or ""))
    if sheet:
        on_sheet = [
            name for name, side in design.parts.items() if any(gate["sheet"] == int(sheet[0]) for gate in side["gates"])
        ]
        names += sorted(on_sheet)
    return list(dict.fromkeys(names))


def _matches(design, names):
    rows = []
    for name in names or sorted(design.parts.keys() | design.elements.keys()):
        if name in design.without_body:
            continue
        part, element = design.parts.get(name), design.elements.get(name)
        row = {"ref": name, "linked": part is not None and element is not None, "board": element, "schematic": part}
        rows.append(row if part or element else {**row, "found": False})
    return rows


def cross_probe(app, args):
    design = _read(app, args)
    matches = _matches(design, _asked(design, args))
    selected = []
    if args.get("select"):
        selected = [row["ref"] for row in matches if row["linked"]][:_MOST_SELECTED]
        _highlight(app, design, selected)
    unknown = [row["ref"] for row in matches if row.get("found") is False]
    nothing = bool(unknown) and len(unknown) == len(matches)
    hint = (
        f"{len(matches)} match(es); linked:false means one side is missing. Fusion links a schematic part to its board "
        "part by designator (renames go both ways)."
    )
    if unknown:
        hint = f"No part named {', '.join(unknown)} in the schematic or on the board. {hint}"
    if design.board is None:
        hint += " No board is open beside this schematic, so every part reads linked:false."
    return {
        "success": not nothing,
        "mutated": False,
        **told(design.schematic),
        "schematic": plain_name(design.schematic),
        "board": design.board and plain_name(design.board),
        "matches": matches,
        "symbolWithoutPart": [row["ref"] for row in matches if row["schematic"] and not row["board"]],
        "selected": selected,
        "errorCode": "designator_not_found" if nothing else None,
        "_hint": hint,
    }


def _highlight(app, design, names):
    """In both editors. A ";" at the end would end the highlight at once."""
    for document in (design.schematic, design.board) if names else ():
        with in_front(app, document):
            type_line(app, f"SHOW {' '.join(map(quoted, names))}")


def cross_check(app, args):
    design = _read(app, args)
    if design.board is None:
        sfail("no_board", f"No board is open beside the schematic {plain_name(design.schematic)}")
    matches = _matches(design, [])
    return {
        "success": True,
        "mutated": False,
        **told(design.schematic),
        "sheet": plain_name(design.schematic),
        "board": plain_name(design.board),
        "sameProject": True,
        "schematicComponents": sum(row["schematic"] is not None for row in matches),
        "boardComponents": sum(row["board"] is not None for row in matches),
        "matched": sum(row["linked"] for row in matches),
        "onSheetNotOnBoard": [row["ref"] for row in matches if not row["board"]],
        "onBoardNotOnSheet": [row["ref"] for row in matches if not row["schematic"]],
        "_hint": "Fusion forward-annotates: a part only on the board was placed there (logos, mounting holes), one "
        "only on the sheet has no package (supply symbols are left out) or the board is out of step.",
    }


BOARD_LINKS = {"cross_check": cross_check, "cross_probe": cross_probe}
