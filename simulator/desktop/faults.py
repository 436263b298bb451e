"""What a test wants to go wrong, and what was asked of the agent, the add-in, Fusion's MCP server, the cloud."""

import collections
from dataclasses import dataclass

import clock

PLACES = {"agent", "addin", "cloud", "conversion", "mcp", "fusion"}
KINDS = {"drop", "refuse", "silent", "slow", "garbage", "status_500", "error"}


@dataclass
class Fault:
    where: str
    command: str = "*"
    kind: str = "error"
    seconds: float | None = None
    times: int | None = None  # None: until it is cleared
    answer: dict | None = None

    def __post_init__(self):
        if self.where not in PLACES:
            raise ValueError(f"no faults at {self.where!r}; there are {', '.join(sorted(PLACES))}")
        if self.kind not in KINDS:
            raise ValueError(f"no fault {self.kind!r}; there are {', '.join(sorted(KINDS))}")


class Faults:
    def __init__(self):
        self._faults = []

    def add(self, fault):
        self._faults.append(fault)

    def clear(self):
        self._faults.clear()

    def take(self, where, command):
        """The fault to make for this request, or None; counts it down."""
        for fault in self._faults:
            if fault.where == where and fault.command in ("*", command):
                if fault.times is not None:
                    fault.times -= 1
                    if fault.times <= 0:
                        self._faults.remove(fault)
                return fault
        return None


class Asked:
    """The latest requests, oldest first."""

    def __init__(self):
        self._requests = collections.deque(maxlen=20_000)

    def add(self, where, command, args, **more):
        self._requests.append({"where": where, "command": command, "args": args, "at": clock.now(), **more})

    def list(self, where=None, command=None):
        return [
            request
            for request in self._requests
            if where in (None, request["where"]) and command in (None, request["command"])
        ]

    def forget(self):
        self._requests.clear()
