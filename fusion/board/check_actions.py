"""Fusion's own checks. It keeps what they find in the document, which then counts as modified.

    run_drc      limit? (200) -> violationCount, violations [{rule, code, severity, layer, at, objects, approved,
                 gapMm between the two objects}], truncated, errors, warnings, airwires, summary, notes, source
    routing_drc  the same for copper alone, and splitNets: the nets whose pads lie on separate pieces
    run_erc      -> messages [{class, code, severity, text, sheet, at, approved}], messageCount, errorCount,
                 warningCount, byClass, byCode, schematic

Errors and warnings are counted without those that the user approved.
"""

from board_arguments import limit_in
from board_copper import Copper, fixed_copper, gap, poured_copper, touch
from board_drawing import AIRWIRES, PADS, VIAS
from board_geometry import rounded
from copper_texts import texts_across_nets
from open_design import asked_design
from refusals import Refused
from rule_checks import counts, erc_results, worst_first

_LISTED = 200
_BESIDE_MM = 0.5


def routing_drc(board, found, args):
    copper = [one for one in found if one.where in board.copper_names or one.where in (PADS, VIAS, AIRWIRES)]
    return {**run_drc(board, copper, args), **board.connections}


def run_drc(board, found, args):
    """`board` as it was read after the check, which has poured it anew."""
    reported_airwires = sum(one.where == AIRWIRES and not one.approved for one in found)
    airwires = max(board.connections["unconnected"], reported_airwires)
    # `limit` must cut off what was approved, and no short circuit.
    found = worst_first(one for one in found if one.where != AIRWIRES)
    errors, warnings = counts(found)
    limit = limit_in(args, _LISTED)
    there = fixed_copper(board.model)
    # Fusion's check doesn't look at texts.
    shorts = texts_across_nets(board.model["copperTexts"], there + poured_copper(board.zones))
    errors += len(shorts)
    violations = [_short(one) for one in shorts] + [_violation(board, there, one) for one in found[:limit]]
    return {
        "violationCount": len(found) + len(shorts),
        "violations": violations[:limit],
        "truncated": len(found) + len(shorts) > limit,
        "errors": errors,
        "warnings": warnings,
        "airwires": airwires,
        "summary": f"{errors} errors, {warnings} warnings, {airwires} connections to route",
        "notes": ["Fusion keeps the result in the board, so the document counts as modified."],
        "source": "Fusion's design rule check, and a look at the texts in copper",
    }


def _short(text):
    """A text that joins nets, told as a violation."""
    return {
        "rule": f"The copper text {text['text']!r} joins nets",
        "code": "",
        "severity": "error",
        "layer": text["layer"],
        "at": text["at"],
        "objects": text["objects"],
        "approved": False,
        "gapMm": 0,
    }


def _violation(board, there, finding):
    layer = board.copper_names.get(finding.where)
    objects = _objects(board, there, layer, tuple(finding.at)) if layer else []
    return {
        "rule": finding.text,
        "code": finding.code,
        "severity": finding.severity,
        "layer": board.name_of_layer(finding.where),
        "at": finding.at,
        "objects": list(map(str, objects)),
        "approved": finding.approved,
        "gapMm": rounded(gap(*objects, _BESIDE_MM)) if len(objects) == 2 else None,
    }


def _objects(board, there, layer, at):
    """The two pieces of copper that are nearest to the place, of two nets.

    Where a pour's outline runs that is drawn thinner than copper may be, it is that pour alone.
    """
    place = Copper("", "", [layer], [at])
    least_width = board.rules.length("msWidth", 0.0)
    for outline in (_outline(pour) for pour in board.zones if pour["width"] < least_width):
        if touch(outline, place):
            return [outline]
    near = [copper for copper in there if copper.shares_layer(place) and gap(place, copper, _BESIDE_MM) < _BESIDE_MM]
    near.sort(key=lambda copper: (gap(place, copper, _BESIDE_MM), str(copper)))
    nearest_of = {}  # by net
    for copper in near:
        nearest_of.setdefault(copper.net, copper)
    return list(nearest_of.values())[:2]


def _outline(pour):
    points = pour["points"]
    return Copper("pour", pour["net"], [pour["layer"]], [*points, points[0]], pour["width"] / 2)


def run_erc(app, args):
    if not args.get("expectDocument"):
        raise Refused("wrong_document", "expectDocument is required: the name of the design")
    schematic = asked_design(app, {"expectDocument": args["expectDocument"]}).get("schematic")
    if schematic is None:
        raise Refused("no_schematic", f"{args['expectDocument']} has no schematic open")
    return erc_results(app, schematic)


CHECKS = {"routing_drc": routing_drc, "run_drc": run_drc}
