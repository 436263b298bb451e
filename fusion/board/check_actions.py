"""Fusion's own checks. It keeps what they find in the document, which then counts as modified.

    run_drc      limit? (200) -> violationCount, violations [{rule, code, severity, layer, at, objects, approved}],
                 truncated, errors, warnings, airwires, summary, notes, source
    routing_drc  the same for copper alone, and splitNets: the nets whose pads lie on separate pieces
    run_erc      -> messages [{class, code, severity, text, sheet, at, approved}], messageCount, errorCount,
                 warningCount, byClass, byCode, schematic

Errors and warnings are counted without those that the user approved.
"""

from collections import Counter
from typing import NamedTuple

from board_copper import Copper, fixed_copper, gap
from board_geometry import rounded_point
from editor_lines import type_line
from open_board import OpenBoard, find_board
from open_design import Refused, in_front, same_design
from user_programs import ulp_output

_LISTED = 200
_BESIDE_MM = 0.5
_PADS, _VIAS, _AIRWIRES = 17, 18, 19

# A copy of a document holds only what was approved: what a check found is known to the editor alone.
_RESULTS = r"""if (%(kind)s) %(kind)s(D) {
  printf("checked %%d", D.checked);
  D.errors(E) printf("\n@@%%d %%d %%d %%d %%d %%f %%f %%s", E.code, E.state == ERROR_STATE_APPROVED,
    E.type == ERROR_TYPE_WARNING, E.type == ERROR_TYPE_CONSISTENCY, E.%(where)s, u2mm(E.x), u2mm(E.y), E.description);
  printf("\n@@end");
}"""


class Finding(NamedTuple):
    code: str
    approved: bool
    kind: str  # "error", "warning", or "consistency": schematic and board differ
    where: int  # a board's layer, a schematic's sheet
    at: list
    text: str

    @property
    def severity(self):
        return "warning" if self.kind == "warning" else "error"


def run_drc(app, args):
    board, found = _checked_board(app, args)
    return _drc_answer(board, found, args)


def routing_drc(app, args):
    board, found = _checked_board(app, args)
    copper = [one for one in found if board.rules.copper_layer(one.where) or one.where in (_PADS, _VIAS, _AIRWIRES)]
    return {**_drc_answer(board, copper, args), **board.connections}


def _checked_board(app, args):
    """The board with its pours poured anew, and what the check found."""
    document = find_board(app, args)
    found = _check(app, ["RATSNEST;", "DRC;"], "board", "drc_failed", "design rule check")
    return OpenBoard(app, document), found


def _check(app, lines, kind, code, name):
    """Checks the drawing in front. A result that isn't whole is a failure: nothing read must not pass for nothing found."""
    try:
        for line in lines:
            type_line(app, line)
        program = _RESULTS % {"kind": kind, "where": "layer" if kind == "board" else "sheet"}
        checked, *rows = ulp_output(app, "zurn-check-", program).split("\n@@")
        if checked == "checked 1" and rows[-1:] == ["end"]:
            return [_finding(row) for row in rows[:-1]]
    except (OSError, RuntimeError, ValueError) as error:
        raise Refused(code, f"Fusion's {name} did not run, or its result can't be read: {error}") from None
    raise Refused(code, f"Fusion has no result of its {name}, so nothing is known")


def _finding(row):
    code, approved, warning, consistency, where, x, y, text = row.split(" ", 7)
    kind = "warning" if int(warning) else "consistency" if int(consistency) else "error"
    return Finding(code, bool(int(approved)), kind, int(where), rounded_point((float(x), float(y))), text)


def _counts(found):
    open_ones = Counter(one.severity for one in found if not one.approved)
    return open_ones["error"], open_ones["warning"]


def _drc_answer(board, found, args):
    airwires = max(board.connections["unconnected"], sum(one.where == _AIRWIRES and not one.approved for one in found))
    found = [one for one in found if one.where != _AIRWIRES]
    errors, warnings = _counts(found)
    limit = args.get("limit")
    limit = limit if isinstance(limit, int) and not isinstance(limit, bool) and limit > 0 else _LISTED
    there = fixed_copper(board.model)
    return {
        "success": True,
        "mutated": False,
        **board.keys,
        "violationCount": len(found),
        "violations": [_violation(board, there, one) for one in found[:limit]],
        "truncated": len(found) > limit,
        "errors": errors,
        "warnings": warnings,
        "airwires": airwires,
        "summary": f"{errors} errors, {warnings} warnings, {airwires} connections to route",
        "notes": ["Fusion keeps the result in the board, so the document counts as modified."],
        "source": "Fusion's design rule check",
    }


def _violation(board, there, finding):
    layer = board.rules.copper_layer(finding.where)
    names = {row.get("number"): row.get("name") for row in board.drawing.iterfind("layers/layer")}
    return {
        "rule": finding.text,
        "code": finding.code,
        "severity": finding.severity,
        "layer": layer or names.get(str(finding.where), ""),
        "at": finding.at,
        "objects": _objects(there, layer, tuple(finding.at)) if layer else [],
        "approved": finding.approved,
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
    with in_front(app, schematic):
        found = _check(app, ["ERC;"], "schematic", "erc_failed", "electrical rule check")
    errors, warnings = _counts(found)
    return {
        "success": True,
        "mutated": False,
        "schematic": schematic.name,
        "messages": [_message(one) for one in found],
        "messageCount": len(found),
        "errorCount": errors,
        "warningCount": warnings,
        "byClass": dict(Counter(one.kind for one in found)),
        "byCode": dict(Counter(one.code for one in found)),
    }


def _message(finding):
    return {
        "class": finding.kind,
        "code": finding.code,
        "severity": finding.severity,
        "text": finding.text,
        "sheet": finding.where or None,
        "at": finding.at,
        "approved": finding.approved,
    }


CHECKS = {"routing_drc": routing_drc, "run_drc": run_drc, "run_erc": run_erc}
