"""The agent's verbs on processes: they reach those of this simulation only."""

from desktop.agent.common import Refusal


def process_list(desktop, args):
    """`name` is a part of the names wanted, in any letter case."""
    wanted = args.get("name", "").lower()
    return {"processes": [process for process in desktop.fusion.processes() if wanted in process["name"].lower()]}


def process_kill(desktop, args):
    if not desktop.fusion.kill(args.get("pid"), args.get("tree") is True):
        raise Refusal("process_not_found", f"no process {args.get('pid')!r}")
    return {"killed": True}


VERBS = {"process_list": process_list, "process_kill": process_kill}
