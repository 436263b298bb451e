"""The shape of answers: {"success": true, "data": ...} or {"success": false, "error", "errorCode"?, "_hint"?}."""

import json
import math
from typing import Callable, NamedTuple

from .refusals import Refused


class CommandFailed(Refused):
    """Ends a command with a failure answer; further members go into the answer as they are."""

    def __init__(self, error, code=None, hint=None, **more):
        super().__init__(code, error)
        self.answer = {"success": False, "error": error}
        if code:
            self.answer["errorCode"] = code
        self.answer.update(more)
        if hint:
            self.answer["_hint"] = hint


class AnswerFirst(NamedTuple):
    """What a command returns when its caller gets the answer before the rest of the work is done."""

    answer: dict
    afterwards: Callable[[], None]


def success(data=None, **more):
    """`more` stands beside `data`, for callers that look there."""
    return {"success": True, "data": {} if data is None else data, **more}


def raised(error, traceback):
    """The answer after an exception. The program gives it a code, unless the verb has one of its own for the case."""
    kind = type(error).__name__
    said = str(error) if isinstance(error, RuntimeError) else f"{kind}: {error}"  # Fusion refuses with a sentence
    return {"success": False, "error": said or kind, "exception": kind, "traceback": traceback}


def to_json(value):
    """JSON text of anything: what JSON has no form for becomes a text, and NaN and infinities become null."""
    try:
        return json.dumps(value, allow_nan=False)
    except (TypeError, ValueError, RecursionError):
        return json.dumps(plain(value))


def plain(value, depth=0):
    if depth > 200:
        return "..."  # a structure that holds itself
    if isinstance(value, dict):
        return {str(key): plain(member, depth + 1) for key, member in value.items()}
    if isinstance(value, (list, tuple, set, frozenset)):
        return [plain(member, depth + 1) for member in value]
    if isinstance(value, float):
        return value if math.isfinite(value) else None
    return value if value is None or isinstance(value, (bool, int, str)) else str(value)
