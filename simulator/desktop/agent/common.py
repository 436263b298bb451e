"""What the agent's verbs have in common. A verb takes the desktop and the arguments, and returns the answer's keys."""

import functools


class Refusal(Exception):
    """The agent doesn't do it: a code for programs, and a sentence."""

    def __init__(self, code, message):
        super().__init__(message)
        self.code = code


def locked(verb):
    """For verbs that only touch the desktop's state. The others talk to Fusion, which may talk back."""

    @functools.wraps(verb)
    def run(desktop, args):
        with desktop.lock:
            return verb(desktop, args)

    return run


def find_window(desktop, args):
    window = desktop.windows.find(args.get("hwnd"))
    if not window:
        raise Refusal("window_not_found", f"no window {args.get('hwnd')!r}")
    return window
