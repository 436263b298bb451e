"""Fusion's main thread: everything that touches documents runs here, one task at a time."""

import concurrent.futures
import queue
import threading
import traceback


class MainThread:
    def __init__(self, wait_until_free):
        """`wait_until_free` returns when nothing holds Fusion up."""
        self._wait_until_free = wait_until_free
        self._tasks = queue.Queue()
        self._ended = threading.Event()

    def post(self, task):
        """Queues a function without arguments; callable from any thread."""
        self._tasks.put(task)

    def start(self, task):
        """Queues a function and answers a future with its result."""
        future = concurrent.futures.Future()

        def run():
            try:
                future.set_result(task())
            except Exception as error:
                future.set_exception(error)

        self.post(run)
        return future

    def call(self, task, timeout=None):
        """Runs a function on the main thread and answers its result; raises TimeoutError when that takes too long."""
        return self.start(task).result(timeout)

    def run_pending(self):
        """What adsk.doEvents() does: the tasks that wait now, not those that they add."""
        for _ in range(self._tasks.qsize()):
            try:
                self._run(self._tasks.get_nowait())
            except queue.Empty:
                return

    def run_until_ended(self):
        while not self._ended.is_set():
            self._run(self._tasks.get())

    def end(self):
        self._ended.set()
        self.post(lambda: None)

    def _run(self, task):
        self._wait_until_free()
        try:
            task()
        except Exception:
            # Fusion survives an event handler that raises; the text goes to its text-commands window.
            traceback.print_exc()
