"""Changes that land whole or not at all. Whether one was taken back is read from the design, never taken on trust."""

import contextlib
import uuid

import adsk.core

from ...replies import CommandFailed
from . import inspection, session

START = 'PTransaction.Start "Zurn"'


@contextlib.contextmanager
def all_or_nothing(model, undo=()):
    """Takes the block's changes back when it raises, or breaks a feature that worked.

    `undo` is a list that the block fills with functions, for a Fusion whose abort leaves something behind.
    """
    before, broken_before = model.contents(), broken(model)
    model.app.executeTextCommand(START)
    try:
        yield
        newly = [problem for index, problem in broken(model).items() if index not in broken_before]
        if newly:
            raise CommandFailed(f"{newly[0]['name']} fails: {newly[0]['message']}", "feature_broken", problems=newly)
        model.app.executeTextCommand("PTransaction.Commit")
    except Exception as error:
        failed = error if isinstance(error, CommandFailed) else CommandFailed(str(error), "mechanical_failed")
        failed.answer["rolledBack"] = take_back(model, before, undo)
        if not failed.answer["rolledBack"]:
            failed.answer["_hint"] = "Some of the change has stayed in the design: inspect it before you go on."
        raise failed from None


def broken(model):
    return {problem["index"]: problem for problem in inspection.problems(model) if problem["severity"] == "error"}


def take_back(model, before, undo):
    """Whether the design is as before."""
    with contextlib.suppress(RuntimeError):
        model.app.executeTextCommand("PTransaction.Abort")
    if model.contents() == before:
        return True
    for step in reversed(undo):
        with contextlib.suppress(Exception):
            step()
    return model.contents() == before


def probe(model, args):
    name = f"zurn_probe_{uuid.uuid4().hex[:8]}"
    before = model.contents()
    model.app.executeTextCommand(START)
    try:
        model.design.userParameters.add(name, adsk.core.ValueInput.createByString("1 mm"), "mm", "")
        applied = model.contents() != before
    finally:
        aborted = take_back(model, before, [])
        if left := model.design.userParameters.itemByName(name):
            left.deleteMe()
    evidence = {"changeApplied": applied, "abortRestored": aborted, "designAsBefore": model.contents() == before}
    verdict = {"verified": all(evidence.values()), "evidence": evidence}
    session.announce(**verdict)
    return verdict
