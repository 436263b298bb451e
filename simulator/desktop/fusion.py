"""Fusion as the desktop sees it: processes that start, crash, hang and end, and the links to them."""

import os
import signal
import socket
import threading
import time
from pathlib import Path

import clock
from desktop.processes import Starter, processes_of, send_signal, state_of, wait_for_state


class Fusion:
    def __init__(self, desktop, installation):
        self._desktop = desktop
        self._installation = installation
        self._starter = Starter()
        self._links = {}  # pid -> FusionLink
        self._busy_until = {}  # pid -> time on the shared clock
        self._signed_out = False  # which Fusion remembers
        self.log = installation.home / "fusion360.log"

    # Starting

    def start(self, start_seconds=None, signed_out=None, environment=None):
        """Starts Fusion360.exe and returns its pid, long before Fusion is ready."""
        self._signed_out = self._signed_out if signed_out is None else signed_out
        variables = {**os.environ, **self._installation.environment, **(environment or {})}
        if start_seconds is not None:
            variables["ZURN_SIM_FUSION_START_SECONDS"] = str(start_seconds)
        if self._signed_out:
            variables["ZURN_SIM_FUSION_SIGNED_OUT"] = "1"
        pid = self._starter.start([str(self._installation.fusion)], variables, self.log)
        # For a moment the new process has neither its name nor its environment, and would pass for one that has ended.
        wait_for_state(pid, lambda state: state == "Z" or pid in self.main_pids())
        return pid

    def launch(self, launcher):
        """What the launcher does, with the dialogs that the real one shows. `launcher` is its path."""
        if not Path(launcher + ".ini").exists() or not self._installation.fusion.exists():
            self._desktop.raise_dialog("launch_error")
            return {"success": False, "error": "incomplete installation"}
        if self.main_pids():
            self._desktop.raise_dialog("already_open")
            return {"success": False, "error": "Fusion is already open"}
        return {"success": True, "pid": self.start(self._desktop.settings["launch_seconds"])}

    def wait_until_ready(self, seconds):
        """Until the add-in listens; True when it does within that time of the shared clock."""
        deadline = clock.now() + seconds
        while clock.now() < deadline and self.processes():
            with socket.socket() as probe:
                if probe.connect_ex(("127.0.0.1", int(self._installation.environment["ZURN_ADDIN_PORT"]))) == 0:
                    return True
            time.sleep(0.02)
        return False

    # Processes

    def processes(self):
        return processes_of(self._installation.environment["LOCALAPPDATA"])

    def main_pids(self):
        return [process["pid"] for process in self.processes() if process["name"] == "Fusion360.exe"]

    def kill(self, pid, tree=False):
        """Ends one process of this simulation; False when it has no such process."""
        processes = self.processes()
        if pid not in [process["pid"] for process in processes]:
            return False
        if tree:
            for child in [process["pid"] for process in processes if process["parentPid"] == pid]:
                self.kill(child, tree)
        send_signal(pid)
        self._wait_for_end(pid)
        return True

    def kill_all(self):
        pids = [process["pid"] for process in self.processes()]
        for pid in pids:
            self.kill(pid)
        return pids

    def crash(self, unsaved):
        """Fusion ends at once, its crash reporter appears, and it keeps recovery files of the unsaved documents."""
        for name in unsaved:
            self._installation.leave_recovery_file(name)
        pids = self.kill_all()
        self._desktop.raise_dialog("crash_report")
        return pids

    # Hanging

    def freeze(self):
        """The whole process stands still: nothing in it answers, and Windows shows a ghost in place of its window."""
        for pid in self.main_pids():
            send_signal(pid, signal.SIGSTOP)
            wait_for_state(pid, lambda state: state in "TZ")
            self._desktop.show_ghosts(pid)

    def keep_busy(self, seconds):
        """Only the main thread is held up, and uses the processor; other threads go on answering."""
        for pid in self.main_pids():
            self._busy_until[pid] = clock.now() + seconds
            self.update_blocked(pid)
            timer = threading.Timer(clock.real(seconds) + 0.01, self.update_blocked, [pid])
            timer.daemon = True
            timer.start()

    def resume(self):
        """Ends both kinds of hang."""
        self._busy_until.clear()
        self._desktop.remove_ghosts()
        for pid in self.main_pids():
            send_signal(pid, signal.SIGCONT)
            wait_for_state(pid, lambda state: state != "T")
            self.update_blocked(pid)

    def is_hung(self, pid):
        return self.is_busy(pid) or state_of(pid) == "T"

    def is_busy(self, pid):
        return clock.now() < self._busy_until.get(pid, 0)

    # Links

    def connected(self, link):
        self._links[link.pid] = link
        self.update_blocked(link.pid)
        if self._installation.recovery_files():
            self._desktop.raise_dialog("recovery")

    def disconnected(self, link):
        if self._links.get(link.pid) is link:
            del self._links[link.pid]
            self._desktop.process_ended(link.pid)

    def update_blocked(self, pid):
        """Tells Fusion whether its main thread may go on."""
        link = self._links.get(pid)
        if link:
            busy = self.is_busy(pid)
            link.send({"blocked": busy or self._desktop.has_blocking_dialog(pid), "busy": busy})

    def deliver(self, pid, do, args, seconds=1):
        """Hands something to the Fusion process; its answer, or None when it doesn't answer within real seconds."""
        link = self._links.get(pid)
        return link.deliver(do, args, seconds) if link and state_of(pid) != "T" else None

    def sign_in(self):
        """The browser hands the user's login over."""
        self._signed_out = False
        self.request("sign_in", {})

    def request(self, do, args):
        """For what only Fusion itself can do."""
        answers = [self.deliver(pid, do, args, 30) for pid in list(self._links)]
        answered = [answer for answer in answers if answer is not None]
        return answered[0] if answered else {"success": False, "error": "Fusion isn't running, or doesn't answer."}

    def _wait_for_end(self, pid):
        """Its windows go with it, so that no window of a killed process is ever seen."""
        wait_for_state(pid, lambda state: state == "Z")
        for _ in range(500):
            if pid not in self._links:
                return
            time.sleep(0.01)
