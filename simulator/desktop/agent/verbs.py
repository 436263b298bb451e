"""The joined table of the agent's verbs, and how a request becomes an answer."""

import json

from desktop.agent import browser, captures, controls, notices, processes, windows
from desktop.agent.common import Refusal

VERBS = {
    **windows.VERBS,
    **controls.VERBS,
    **captures.VERBS,
    **notices.VERBS,
    **processes.VERBS,
    **browser.VERBS,
}


def answer(desktop, command, args):
    verb = VERBS.get(command)
    if not verb:
        return _failure("unknown_verb", f"the agent has no verb {command!r}")
    try:
        result = {"success": True, **verb(desktop, args)}
    except Refusal as refusal:
        return _failure(refusal.code, str(refusal))
    except (KeyError, TypeError, ValueError) as error:
        return _failure("bad_args", f"{type(error).__name__}: {error}")
    return _wrapped(result, desktop.settings["answers_in"])


def _failure(code, message):
    return {"success": False, "errorCode": code, "error": message}


def _wrapped(result, where):
    """Agents of other versions put the answer's keys elsewhere; a test chooses with the setting "answers_in"."""
    if where == "data":
        return {"success": True, "data": result}
    if where == "output":
        return {"success": True, "output": json.dumps(result)}
    return result
