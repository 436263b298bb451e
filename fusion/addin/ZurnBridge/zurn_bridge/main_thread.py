"""Hands commands from the server's threads to Fusion's main thread, one at a time.

Fusion's interface may only be used on its main thread, and a script that lets Fusion process events would let the next
command run in its middle. So a command gets its turn only when those before it have ended. Who waits for more than a
moment behind one and the same command is told what holds it up.
"""

import collections
import threading

from . import clock
from .replies import AnswerFirst, CommandFailed

PATIENCE_SECONDS = 2
LONGEST_QUEUE = 30  # seconds, while the commands before this one come to their ends
SHORTEST_PATIENCE = 0.25  # real seconds: with a fast clock, a loaded machine still gets this long for a short command


class CallerGone(Exception):
    """Nobody waits for the answer any more, and the command has not begun: it never will."""


class Job:
    def __init__(self, name, work):
        self.name = name
        self.work = work
        self.handed_over_at = clock.now()
        self.began_at = None
        self.answer = None
        self.answered = threading.Event()


class MainThread:
    def __init__(self, call_main_thread):
        """`call_main_thread` makes Fusion call take_up() on its main thread as soon as that is free."""
        self._call_main_thread = call_main_thread
        self._changed = threading.Condition()
        self._job = None  # handed over or running
        self._queue = collections.deque()  # in the order in which they came
        self._unheard_since = None  # when the main thread was called and has not come yet

    def run(self, name, work, caller_waits=lambda: True):
        """Runs work() on the main thread and returns its answer.

        Raises CommandFailed when another command holds the main thread, and CallerGone when `caller_waits` says no
        before the work began.
        """
        job = self._take_turn(name, work)
        self._call_main_thread()
        while not job.answered.wait(0.5):
            if not caller_waits() and self._withdraw(job):
                raise CallerGone
        return job.answer

    def take_up(self):
        """Runs the command that waits. Only for Fusion's main thread."""
        with self._changed:
            self._unheard_since = None
            job = self._job
            if job is None or job.began_at is not None:
                return  # withdrawn, or called from within a running command
            job.began_at = clock.now()
        afterwards = None
        try:
            job.answer = job.work()
            if isinstance(job.answer, AnswerFirst):
                job.answer, afterwards = job.answer
            job.answered.set()
            if afterwards:
                afterwards()
        finally:
            job.answered.set()
            with self._changed:
                self._job = None
                self._changed.notify_all()

    def stop(self):
        """Fails the command that waits, since nobody will call take_up() again."""
        with self._changed:
            job = self._job
            if job and job.began_at is None:
                job.answer = CommandFailed("The add-in was stopped; the command was not run.", "addin_stopped").answer
                job.answered.set()

    def running(self):
        """Name and seconds so far of the command that the main thread carries out, or None."""
        with self._changed:
            job = self._job
            return (job.name, seconds_since(job.began_at)) if job and job.began_at is not None else None

    def state(self):
        """"free", "busy" with a command, or "blocked": called a while ago, it has not come. A dialog does that."""
        with self._changed:
            if self._job and self._job.began_at is not None:
                return "busy"
            unheard = self._unheard_since
            return "blocked" if unheard is not None and seconds_since(unheard) > PATIENCE_SECONDS else "free"

    def pending(self):
        """How many commands have not ended."""
        with self._changed:
            return len(self._queue) + (self._job is not None)

    def _take_turn(self, name, work):
        job = Job(name, work)
        with self._changed:
            self._queue.append(job)
            try:
                self._wait_in_queue(job)
            finally:
                self._queue.remove(job)
                self._changed.notify_all()
            job.handed_over_at = clock.now()
            self._job = job
            if self._unheard_since is None:
                self._unheard_since = self._job.handed_over_at
            return self._job

    def _wait_in_queue(self, job):
        patience = max(clock.real(PATIENCE_SECONDS), SHORTEST_PATIENCE)
        while True:
            before = self._job
            if self._changed.wait_for(lambda: self._job is None and self._queue[0] is job, patience):
                return
            if before is not None and self._job is before:
                raise held_up(job.name, before)
            if seconds_since(job.handed_over_at) > LONGEST_QUEUE:
                raise CommandFailed(
                    f"Fusion main thread busy — {len(self._queue)} commands wait for their turn.",
                    "main_thread_busy",
                    "Fusion runs one command at a time. Wait and send this one again; nothing of it was run.",
                    notRun=True,
                )

    def _withdraw(self, job):
        with self._changed:
            if job.began_at is not None:
                return False
            self._job = None
            self._changed.notify_all()
            return True


def held_up(name, job):
    """The failure of a command that got no turn because of `job`."""
    if job.began_at is None:
        return CommandFailed(
            f"Command '{name}' timed out: Fusion's main thread takes up no work, '{job.name}' has waited for it for "
            f"{seconds_since(job.handed_over_at)}s.",
            "main_thread_blocked",  # the program then looks for the dialog
            "A dialog in Fusion usually holds its main thread: fusion_check_dialogs lists it.",
        )
    elapsed = seconds_since(job.began_at)
    return CommandFailed(
        f"Fusion main thread busy — {job.name} running for {elapsed}s.",
        "main_thread_busy",
        "Fusion runs one command at a time. Wait and send this one again; nothing of it was run.",
        busyCommand=job.name,
        elapsedSeconds=elapsed,
        notRun=True,
    )


def seconds_since(moment):
    return round(clock.now() - moment, 1)
