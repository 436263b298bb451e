"""Several edits, all or nothing: here an edit has failed where a part of its list can't be done.

  sch_batch   ops [{op: an edit verb, ... its arguments}], expectedRevision?, dryRun? -> results [{op, output}]
"""

from open_documents import plain_name
from refusals import Refused
from sch_arguments import errors_of, rows_of
from sch_editor import TakenBack, take_back
from sch_engine import Edit, EditStays, carry_out, refuse_file, refuse_stale, what_stays
from sch_reading import read_document, sch_doc, sch_snapshot, sfail

_SHARED = ("expectDocument", "sheet")


def sch_batch(app, args, edits):
    """`edits` has the actions that can be ops."""
    ops = _checked_ops(args.get("ops"), edits)
    refuse_file(args)
    start = sch_snapshot(app, args)
    refuse_stale(start, args)
    shared = {key: args[key] for key in _SHARED if key in args}
    _refuse_other_designs(app, ops, shared, start)
    if args.get("dryRun") is True:
        return _planned(app, ops, shared, edits, start)
    results, now, steps, board = [], start, 0, None
    for index, (name, own_args) in enumerate(ops):
        edit = Edit(app, {**shared, **own_args}, now)
        output = _run_op(edit, edits[name])
        now, board = edit.after, board or edit.board
        if output.get("success") is False:
            if output.get("mutated"):  # else it has undone its own commands
                steps += edit.steps
            return _failed(app, start, steps, board, index, name, output, results)
        steps += edit.steps
        results.append({"op": name, "output": output})
    return {
        "success": True,
        "mutated": any(row["output"].get("mutated") for row in results),
        **now.keys,
        "results": results,
        "saved": False,
        "_hint": "Every op ran and read back. save:true saves the design as a new version.",
    }


def _checked_ops(ops, edits):
    expected = "ops is [{op: a schematic verb (sch_place_part, sch_connect_pins, ...), ...its arguments}]"
    checked = []
    for index, op in enumerate(rows_of(ops, expected)):
        name = str(op.get("op") or "").removeprefix("fusion_")
        if name not in edits:
            sfail(
                "bad_args",
                f"op {index} ({name or 'missing'}) is not a schematic edit this batch can run: one of "
                + ", ".join(sorted(edits)),
            )
        checked.append((name, {key: op[key] for key in op if key not in ("op", "expectedRevision")}))
    return checked


def _refuse_other_designs(app, ops, shared, start):
    """Only the batch's own schematic is undone, checked and saved."""
    for index, (name, own_args) in enumerate(ops):
        refuse_file(own_args)
        if sch_doc(app, {**shared, **own_args}) != start.document:
            sfail(
                "bad_args",
                f"op {index} ({name}) names another design than {plain_name(start.document)}: a batch edits one "
                "schematic, which its own expectDocument names",
            )


def _run_op(edit, action):
    """The op's reply; an error is one as well, and so is a list of which not all could be done."""
    try:
        output = carry_out(edit, action)
    except EditStays as refused:
        return {**refused.answer, "mutated": True}
    except Refused as refused:
        return refused.answer
    except Exception as error:  # the ops before this one must not stay because of it
        return {"success": False, "errorCode": "internal_error", "error": f"{type(error).__name__}: {error}"}
    head = {"success": False, "mutated": output["mutated"]}
    if missing := output.get("notFound"):
        error = f"{', '.join(missing)} isn't in the schematic"
        return {**head, "errorCode": "not_found", "error": error, "notFound": missing}
    if failed := output.get("failed"):
        return {**head, "errorCode": failed[0]["code"], "error": errors_of(failed), "failed": failed}
    return output


def _planned(app, ops, shared, edits, start):
    results = []
    for name, own_args in ops:
        edit = Edit(app, {**shared, **own_args, "dryRun": True}, start)
        results.append({"op": name, "output": _run_op(edit, edits[name])})
    return {
        "success": True,
        "mutated": False,
        "dryRun": True,
        **start.keys,
        "results": results,
        "_hint": "Each op planned against the sheet as it is now (a dry run writes nothing, so an op that needs an "
        "earlier op's part or wire plans against the sheet without it).",
    }


def _failed(app, start, steps, board, index, name, output, results):
    """Undoes the ops before the failed one, and says what stays when that fails as well.

    `board` has the BoardPlaces from before the first op that deleted parts, or None.
    """
    taken = _undo_all(app, start, steps)
    answer = {"success": False, "errorCode": "batch_failed", "failedOp": index, "mutated": False, "results": results}
    why = f"op {index} ({name}) failed: {output.get('error')}"
    op_error = {key: value for key, value in output.items() if key not in ("success", "mutated")}
    if taken.complete:
        left = board.bring_back() if board else ""
        undone = "Nothing is changed: the ops before it were undone"
        if left:
            undone = f"The ops before it were undone, but {left}"
        return {
            **answer,
            "mutated": left != "",
            "undoneSteps": taken.steps,
            "error": f"{why.rstrip('.')}. {undone}",
            "opError": op_error,
            **start.keys,
        }
    undo = f"UNDO ended with: {taken.problem}" if taken.problem else "UNDO did not bring the schematic back"
    return {
        **answer,
        "errorCode": "batch_partial",
        "mutated": True,
        "partial": True,
        "ranOps": list(range(index)),
        "error": f"{why}. Undoing the batch failed too: {undo}. {what_stays(start, taken.snapshot)}. Look at it in "
        "Fusion before you post the batch again: what stays would be there twice",
        "opError": op_error,
        **(taken.snapshot.keys if taken.snapshot else {**start.keys, "revision": None}),
    }


def _undo_all(app, start, steps):
    """Where the ops changed nothing, an UNDO would take the user's own earlier edit."""
    if not steps:
        return TakenBack(True, 0, start)
    try:
        now = read_document(app, start.document)
    except (Refused, RuntimeError, OSError) as error:
        return TakenBack(False, 0, None, str(error))
    if now.state == start.state:
        return TakenBack(True, 0, now)
    return take_back(app, start.document, steps, start.state)
