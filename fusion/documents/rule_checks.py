"""Fusion's own design rule check and electrical rule check, and what they found."""

from collections import Counter
from typing import NamedTuple

from design_documents import design_of
from editor_commands import type_line
from front_tab import before_work, in_front
from open_design import told
from open_documents import BOARD, plain_name
from refusals import Refused
from user_programs import ulp_output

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


def drc_findings(app):
    """Of the board in front, with its pours poured anew."""
    return _check(app, ["RATSNEST;", "DRC;"], "board", "drc_failed", "design rule check")


def erc_results(app, schematic):
    """The answer of run_erc; the tab that was in front comes back."""
    if board := design_of(app, schematic).get(BOARD):
        before_work(app, board)  # first, since looking at it may leave it in front
    with in_front(app, schematic):
        found = _check(app, ["ERC;"], "schematic", "erc_failed", "electrical rule check")
    errors, warnings = counts(found)
    return {
        "success": True,
        "mutated": False,
        "schematic": plain_name(schematic),
        **told(schematic),
        "messages": [_message(one) for one in worst_first(found)],
        "messageCount": len(found),
        "errorCount": errors,
        "warningCount": warnings,
        "byClass": dict(Counter(one.kind for one in found)),
        "byCode": dict(Counter(one.code for one in found)),
    }


def worst_first(findings):
    """What was approved comes last."""
    return sorted(findings, key=lambda one: (one.approved, one.severity != "error"))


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


def _check(app, lines, kind, code, name):
    """Checks the drawing in front. A result that can't be read whole is a failure, never a clean design."""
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
    return Finding(code, bool(int(approved)), kind, int(where), [float(x), float(y)], text)


def counts(found):
    """Errors and warnings, without those that the user approved."""
    open_ones = Counter(one.severity for one in found if not one.approved)
    return open_ones["error"], open_ones["warning"]
