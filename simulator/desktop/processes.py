"""The real processes behind the simulation. Several simulations share a machine: each sees only its own."""

import os
import queue
import signal
import subprocess
import threading
import time
from pathlib import Path


def processes_of(local_app_data):
    """Fusion's processes that live in that simulated home: [{"name", "pid", "parentPid"}]."""
    mark = f"LOCALAPPDATA={local_app_data}".encode()
    found = []
    for folder in Path("/proc").glob("[0-9]*"):
        try:
            if not (folder / "comm").read_bytes().startswith((b"Fusion", b"Adsk")):
                continue
            # A process that has ended and waits for its parent has no environment left.
            if mark in (folder / "environ").read_bytes().split(b"\0"):
                parent = (folder / "stat").read_text().rsplit(")", 1)[1].split()[1]
                found.append({"name": _image(folder), "pid": int(folder.name), "parentPid": int(parent)})
        except OSError:
            pass  # It has just ended.
    return sorted(found, key=lambda process: process["pid"])


def state_of(pid):
    """Linux's letter for it, such as "T" for stopped; "Z" when the process has ended."""
    try:
        return Path(f"/proc/{pid}/stat").read_text().rsplit(")", 1)[1].split()[0]
    except OSError:
        return "Z"


def wait_for_state(pid, wanted, seconds=10):
    """Signals take a moment; `wanted` tells of a state whether it is reached."""
    deadline = time.monotonic() + seconds
    while not wanted(state_of(pid)) and time.monotonic() < deadline:
        time.sleep(0.002)


def send_signal(pid, number=signal.SIGKILL):
    """False when there is no such process any more."""
    try:
        os.kill(pid, number)
        return True
    except ProcessLookupError:
        return False


class Starter:
    """Starts processes on one thread that lives as long as the simulator.

    A process may ask Linux to be killed when its parent ends, and there the parent is the thread that started it.
    """

    def __init__(self):
        self._wanted = queue.Queue()
        threading.Thread(target=self._run, name="starter", daemon=True).start()

    def start(self, command, environment, output):
        """The pid. `output` is the file that takes what the process prints."""
        started = queue.Queue()
        self._wanted.put((command, environment, output, started))
        result = started.get()
        if isinstance(result, OSError):
            raise result
        return result

    def _run(self):
        while True:
            command, environment, output, started = self._wanted.get()
            try:
                with open(output, "ab") as log:
                    process = subprocess.Popen(
                        command,
                        env=environment,
                        stdin=subprocess.DEVNULL,
                        stdout=log,
                        stderr=log,
                        start_new_session=True,
                    )
            except OSError as error:
                started.put(error)
                continue
            started.put(process.pid)
            threading.Thread(target=process.wait, name="reaper", daemon=True).start()


def _image(folder):
    """The name of the script that runs; the kernel cuts a process's own name after 15 characters."""
    for argument in (folder / "cmdline").read_bytes().split(b"\0"):
        name = os.path.basename(argument.decode(errors="replace"))
        if name.endswith(".exe"):
            return name
    return (folder / "comm").read_text().strip()
