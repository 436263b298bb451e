"""Fusion's own checks. It keeps what they find in the document, which then counts as modified.

    run_drc      limit? (200) -> violationCount, violations [{rule, code, severity, layer, at, objects, approved}],
                 truncated, errors, warnings, airwires, summary, notes, source
    routing_drc  the same for copper alone, and splitNets: the nets whose pads lie on separate pieces
    run_erc      -> messages [{class, code, severity, text, sheet, at, approved}], messageCount, errorCount,
                 warningCount, byClass, byCode, schematic

Errors and warnings are counted without those that the user approved.
"""

from collections import Counter
from xml.etree import ElementTree

from board_copper import Copper, fixed_copper, gap
from board_geometry import number
from eagle_copy import eagle_copy
from editor_lines import type_line
from open_board import OpenBoard, find_board
from open_design import Refused, same_design, show_tab

_LISTED = 200
_BESIDE_MM = 0.5


def run_drc(app, args):
    board, found = _checked_board(app, args)
    return _drc_answer(board, found, args)


def routing_drc(app, args):
    board, found = _checked_board(app, args)
    copper = [error for error in found if board.rules.copper_layer(int(number(error, "layer")))]
    return {**_drc_answer(board, copper, args), **board.connections}


def _checked_board(app, args):
    """The board with its pours poured anew, and the check's errors."""
    document = find_board(app, args)
    try:
        type_line(app, "RATSNEST;")
        type_line(app, "DRC;")
    except RuntimeError as error:
        raise Refused("drc_failed", f"Fusion's design rule check did not run: {error}") from None
    board = OpenBoard(app, document)
    return board, _errors(board.content, "drc_failed")


def _errors(content, code):
    """A check that finds nothing leaves an empty list behind; none at all means that it did not run."""
    errors = content.find("errors")
    if errors is None:
        raise Refused(code, "Fusion's check left no result in the document, so nothing is known")
    return errors.findall("error")


def _counts(content, found):
    approved = {one.get("hash") for one in content.findall("errors/approved")}
    open_ones = Counter(error.get("severity") for error in found if error.get("hash") not in approved)
    return approved, open_ones["error"], open_ones["warning"]


def _drc_answer(board, found, args):
    approved, errors, warnings = _counts(board.content, found)
    limit = args.get("limit")
    limit = limit if isinstance(limit, int) and not isinstance(limit, bool) and limit > 0 else _LISTED
    airwires = board.connections["unconnected"]
    there = fixed_copper(board.model)
    return {
        "success": True,
        "mutated": False,
        **board.keys,
        "violationCount": len(found),
        "violations": [_violation(board, there, error, approved) for error in found[:limit]],
        "truncated": len(found) > limit,
        "errors": errors,
        "warnings": warnings,
        "airwires": airwires,
        "summary": f"{errors} errors, {warnings} warnings, {airwires} connections to route",
        "notes": ["Fusion keeps the result in the board, so the document counts as modified."],
        "source": "Fusion's design rule check",
    }


def _violation(board, there, error, approved):
    number_of_layer = int(number(error, "layer"))
    layer, at = board.rules.copper_layer(number_of_layer), (number(error, "x"), number(error, "y"))
    names = {row.get("number"): row.get("name") for row in board.drawing.iterfind("layers/layer")}
    return {
        "rule": error.get("text", ""),
        "code": error.get("code", ""),
        "severity": error.get("severity", "error"),
        "layer": layer or names.get(str(number_of_layer), ""),
        "at": list(at),
        "objects": _objects(there, layer, at) if layer else [],
        "approved": error.get("hash") in approved,
    }


def _objects(there, layer, at):
    """The two pieces of copper that are nearest to the place."""
    place = Copper("", "", frozenset([layer]), [at])
    near = [(gap(place, copper, _BESIDE_MM), str(copper)) for copper in there if copper.shares_layer(place)]
    return [what for distance, what in sorted(near)[:2] if distance < _BESIDE_MM]


def run_erc(app, args):
    front = app.activeDocument
    documents = same_design(app, front) if front else {}
    names = {document.name for kind, document in documents.items() if kind in ("schematic", "board")}
    if args.get("expectDocument") not in names:
        raise Refused("wrong_document", "expectDocument must match the active board name exactly")
    schematic = documents.get("schematic")
    if schematic is None:
        raise Refused("no_schematic", f"{front.name} has no schematic open beside it")
    try:
        if schematic != front:
            show_tab(app, schematic)
        type_line(app, "ERC;")
        content = ElementTree.fromstring(eagle_copy(app, schematic)).find("drawing/schematic")
    except RuntimeError as error:
        raise Refused("erc_failed", f"Fusion's electrical rule check did not run: {error}") from None
    finally:
        if schematic != front:
            show_tab(app, front)
    found = _errors(content, "erc_failed")
    approved, errors, warnings = _counts(content, found)
    return {
        "success": True,
        "mutated": False,
        "schematic": schematic.name,
        "messages": [_message(error, approved) for error in found],
        "messageCount": len(found),
        "errorCount": errors,
        "warningCount": warnings,
        "byClass": dict(Counter(error.get("class", "") for error in found)),
        "byCode": dict(Counter(error.get("code", "") for error in found)),
    }


def _message(error, approved):
    sheet = error.get("sheet", "")
    return {
        "class": error.get("class", ""),
        "code": error.get("code", ""),
        "severity": error.get("severity", ""),
        "text": error.get("text", ""),
        "sheet": int(sheet) if sheet.isdigit() else None,
        "at": [number(error, "x"), number(error, "y")],
        "approved": error.get("hash") in approved,
    }


CHECKS = {"routing_drc": routing_drc, "run_drc": run_drc, "run_erc": run_erc}
