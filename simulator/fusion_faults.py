"""What a test wants to go wrong in Fusion itself, when it carries out a text command, opens or saves a document."""

import clock
from editor.command_line import CommandError


def carry_out(windows, command, args, action):
    """Runs the action with the fault that is due for this command, if any; answers its result.

    Nothing is done for "error" and "refuse", which fail, and for "silent", which takes its time and reports success.
    After "drop" it is done, and fails; "slow" holds the main thread up for a while longer.
    """
    fault = windows.fault(command, args) or {"kind": None}
    if fault["kind"] in ("error", "refuse"):
        raise CommandError((fault.get("answer") or {}).get("error", f"{command} failed"))
    seconds = fault.get("seconds") or 0
    if fault["kind"] == "silent":
        clock.sleep(seconds)
        return None
    result = action()
    if fault["kind"] == "slow":
        clock.sleep(seconds)
    if fault["kind"] == "drop":
        raise CommandError(f"{command} was interrupted")
    return result
