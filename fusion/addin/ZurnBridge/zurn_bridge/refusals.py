"""Refusals, and the question which of several things a caller means. For the add-in and the modules sent to it."""


class Refused(Exception):
    """Ends an action with a failure answer."""

    def __init__(self, code, error, **more):
        super().__init__(error)
        self.answer = {"success": False, "errorCode": code, "error": error, **more}


def the_one(kind, asked, found, told, hint):
    """The one of `found` that fits what the caller asked for; None without any.

    Where several fit, nothing is done. The refusal lists them, each as `told` makes it: a dict that holds what names it
    alone. `hint` says how to pass that. `kind` is what the caller named one of, as "pin".
    """
    if len(found) > 1:
        raise several_fit(kind, asked, [told(one) for one in found], hint)
    return found[0] if found else None


def several_fit(kind, asked, candidates, hint):
    error = f"'{asked}' fits {len(candidates)} {kind.replace('_', ' ')}s."
    return Refused(f"ambiguous_{kind}", error, candidates=candidates, _hint=hint)
