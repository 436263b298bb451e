"""Typed operations on the 3D design in front, in millimetres and degrees.

    mechanical  op, target? {documentId, revision}, and the operation's own arguments, which the program has validated
                -> the operation's data; beside it target: the design as it is now

A write comes with sessionId, operationId and _dispatch {dispatchId}. Its answer is {success, dispatchId,
nativeExecutionStarted, observedDocument, result}, with the above in `result`. Whatever speaks against it is looked for
before it is claimed, so that the program can record it as never begun.
"""

import contextlib
import traceback
from typing import Callable, NamedTuple, Optional

from ...meant import note_work
from ...design_views import SELECT
from ...replies import CommandFailed, success
from . import components, dispatch, exports, inspection, new_design, parameters, session, transactions
from .model import Model


class Operation(NamedTuple):
    run: Callable  # (model, args) -> data
    writes: Callable = lambda args: True
    check: Optional[Callable] = None  # (model, args); raises CommandFailed, and changes nothing
    needs_design: bool = True  # without one, `run` gets the application instead of the model


def never(args):
    return False


OPERATIONS = {
    "inspect": Operation(inspection.inspect, writes=never),
    "inspect_entity": Operation(inspection.inspect_entity, writes=never),
    "new_design": Operation(new_design.create, needs_design=False),
    "parameter_set": Operation(parameters.set_one, check=parameters.require_timeline),
    "parameter_create": Operation(parameters.create_one, check=parameters.require_timeline),
    "health": Operation(inspection.health, writes=lambda args: bool(args.get("recompute"))),
    "export": Operation(exports.export, check=exports.check),
    "transaction_probe": Operation(transactions.probe, check=parameters.require_timeline),
    "parameter_batch": Operation(parameters.batch, check=parameters.require_timeline),
    "component_create": Operation(components.create),
    "component_metadata": Operation(components.set_metadata),
    "bom": Operation(components.bom, writes=never),
}


def announce_session():
    session.announce(supportedOperations=list(OPERATIONS), exportFormats=exports.formats())


def mechanical(app, args):
    if "_dispatch" in args:
        return run_once(app, args)
    operation = operation_of(args)
    if operation.writes(args):
        raise CommandFailed("A write must come through the journal.", "dispatch_required", "Post fusion_mechanical.")
    return carry_out(app, operation, prepare(app, operation, args), args)


def run_once(app, args):
    dispatch_id = dispatch.id_in(args)
    names = {"sessionId": args.get("sessionId"), "operationId": args.get("operationId")}
    try:
        session.require(names["sessionId"])
        operation = operation_of(args)
        refuse_in_users_command(app.userInterface)  # first, since its preview is a part of the design
        model = prepare(app, operation, args)
        observed = model and {**model.target(), "name": model.name}
        dispatch.claim(dispatch_id, {**names, "observedDocument": observed})
    except Exception as error:
        return dispatch_answer(dispatch_id, False, None, failure_of(error))
    result = {**carry_out(app, operation, model, args), **names}
    if model:
        note_work(app, model.document)
    with contextlib.suppress(OSError):  # the answer holds it too
        dispatch.leave_result(dispatch_id, result)
    return dispatch_answer(dispatch_id, True, observed, result)


def dispatch_answer(dispatch_id, started, observed, result):
    return {
        "success": result["success"],
        "dispatchId": dispatch_id,
        "nativeExecutionStarted": started,
        "observedDocument": observed,
        "result": result,
    }


def operation_of(args):
    name = args.get("op")
    if name not in OPERATIONS:
        raise CommandFailed(
            f"This add-in does not carry out '{name}'; nothing was changed.",
            "operation_not_implemented",
            "fusion_run_modeling_script reaches all of Fusion's interface.",
            supportedOperations=list(OPERATIONS),
        )
    return OPERATIONS[name]


def refuse_in_users_command(ui):
    """A change made under a running command would be taken back with it, and ending that loses the user's input."""
    if ui.activeCommand not in ("", SELECT):
        raise CommandFailed(
            f"The user's command {ui.activeCommand} is still running in Fusion; nothing was changed.",
            "user_command_running",
            "Once the user has finished it, inspect the design and post the write with a new operationId.",
        )


def prepare(app, operation, args):
    """The design that the operation is meant for; None when it needs none."""
    if not operation.needs_design:
        return None
    model = Model(app)
    if "target" in args or operation.writes(args):
        model.require(args.get("target"))
    if operation.check:
        operation.check(model, args)
    return model


def carry_out(app, operation, model, args):
    try:
        result = success(operation.run(model or app, args))
    except Exception as error:
        result = failure_of(error)
    if model or result["success"]:
        with contextlib.suppress(Exception):  # what was done stays done, and must be reported so
            result["target"] = (model or Model(app)).target()
    return result


def failure_of(error):
    if isinstance(error, CommandFailed):
        return error.answer
    more = {} if isinstance(error, RuntimeError) else {"traceback": traceback.format_exc()}
    return CommandFailed(str(error) or type(error).__name__, "mechanical_failed", **more).answer


COMMANDS = {"mechanical": mechanical}
