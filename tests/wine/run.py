#!/usr/bin/env python3
"""Runs a test program for Windows under Wine, and is its Linux side: run.py PROGRAM ARGUMENTS...

Under Wine a program can neither wait for a Linux process nor see one, and the simulator is made of them. So the test
connects to the port in ZURN_LINUX_SIDE and sends one line of JSON: {"do": a method of Request, ...its arguments}.
When the test has ended, so has all that was started for it, and its folder is gone.
"""

import json
import os
import re
import shutil
import signal
import socket
import socketserver
import subprocess
import sys
import tempfile
import threading
import time
from contextlib import suppress
from pathlib import Path
from random import randint

HERE = Path(__file__).resolve().parent
DRIVE = re.compile(r"^[Zz]:(?=[/\\])")  # Wine's letter for Linux's root
MARK = f"ZURN_STARTED_BY_{os.getpid()}"  # in the environment of all that is started here
TICKS = os.sysconf("SC_CLK_TCK")


class Request(socketserver.StreamRequestHandler):
    def handle(self):
        with suppress(ConnectionError):
            if line := self.rfile.readline():
                arguments = json.loads(line)
                getattr(self, arguments.pop("do"))(**arguments)

    def run(self, command, environment, folder=None):
        """Sends what the program prints, then a zero byte and its exit code. It is ended when the caller hangs up."""
        command = [linux_path(word) for word in command]
        if os.path.isabs(command[0]):
            os.chmod(command[0], 0o755)
        for deck in (Path(word) for word in command if word.endswith(".cir")):
            for file in deck.parent.glob("*"):  # ngspice runs in the netlist's folder, where no link leads to the drive
                file.write_bytes(file.read_bytes().replace(b"Z:/", b"/"))
        variables = {name: linux_path(value) for name, value in environment.items()}
        process = subprocess.Popen(
            command,
            cwd=linux_path(folder) if folder else drives(),
            env={**os.environ, **variables, "PYTHONPATH": str(HERE), MARK: "1"},
            stdin=subprocess.PIPE,
            stdout=self.connection,
            stderr=subprocess.STDOUT if folder else None,
        )
        threading.Thread(target=self._end_with_the_caller, args=[process], daemon=True).start()
        self.wfile.write(b"\0%d" % process.wait())

    def processes(self):
        self.wfile.write(json.dumps(own_processes()).encode())

    def end(self, pid):
        end_all(lambda process: process["pid"] == pid)

    def _end_with_the_caller(self, process):
        with suppress(OSError):
            self.connection.recv(1)
        process.stdin.close()
        process.terminate()


def linux_path(text):
    return DRIVE.sub("", text).replace("\\", "/") if DRIVE.match(text) else text


def drives():
    """A folder from which "Z:/tmp" leads to "/tmp". Nothing under Wine may remove it: that would follow the link."""
    folder = Path(os.environ["ZURN_WINE"]) / "drives"
    folder.mkdir(exist_ok=True)
    with suppress(FileExistsError):
        (folder / "Z:").symlink_to("/")
    return folder


def own_processes():
    found = []
    booted_at = time.time() - time.clock_gettime(time.CLOCK_BOOTTIME)
    for pid in filter(str.isdigit, os.listdir("/proc")):
        with suppress(OSError):  # It has just ended.
            if f"{MARK}=".encode() not in environment_of(pid):
                continue
            words = os.fsdecode(read_of(pid, "cmdline")).split("\0")
            status = read_of(pid, "stat").rsplit(b")", 1)[1].split()
            found.append(
                {
                    "pid": int(pid),
                    "parent": int(status[1]),
                    "program": next((word for word in words[:2] if word.lower().endswith(".exe")), words[0]),
                    "cpuSeconds": (int(status[11]) + int(status[12])) / TICKS,
                    "startedAt": booted_at + int(status[19]) / TICKS,
                }
            )
    return found


def environment_of(pid):
    """Of a process that is just changing its program, there is none to read for a moment."""
    for _ in range(100):
        if environment := read_of(pid, "environ"):
            return environment
        state, parent = read_of(pid, "stat").rsplit(b")", 1)[1].split()[:2]
        if state in b"ZX" or parent in (b"0", b"2"):  # ended, or a part of the kernel
            break
        time.sleep(0.001)
    return b""


def read_of(pid, name):
    with open(f"/proc/{pid}/{name}", "rb", buffering=0) as file:
        return file.read()


def end_all(chosen):
    deadline = time.monotonic() + 10
    while (left := [process["pid"] for process in own_processes() if chosen(process)]) and time.monotonic() < deadline:
        for pid in left:
            with suppress(ProcessLookupError):
                os.kill(pid, signal.SIGKILL)


def run_under_wine(command, environment):
    """Through a pipe of our own: Wine's helpers inherit it and live on, and ctest would wait for them."""
    ours, theirs = os.pipe()
    command = [*os.environ["ZURN_START_WINE"].split(), *command]
    test = subprocess.Popen(command, env=environment, stdin=subprocess.DEVNULL, stdout=theirs, stderr=theirs)

    def tell_the_end():
        test.wait()
        os.write(theirs, b"\0")

    threading.Thread(target=tell_the_end, daemon=True).start()
    while True:
        printed = os.read(ours, 1 << 16)
        sys.stdout.buffer.write(printed.replace(b"\r", b"").replace(b"\0", b""))
        sys.stdout.flush()
        if b"\0" in printed and test.returncode is not None:
            return test.returncode


def main():
    if "ZURN_WINE" not in os.environ:
        with_wine = HERE.parent.parent / "scripts/with_wine"
        os.execv(with_wine, [with_wine, *sys.argv])
    socketserver.ThreadingTCPServer.daemon_threads = True
    socketserver.ThreadingTCPServer.request_queue_size = socket.SOMAXCONN
    server = socketserver.ThreadingTCPServer(("127.0.0.1", 0), Request)
    threading.Thread(target=server.serve_forever, daemon=True).start()
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(1))
    folder = tempfile.mkdtemp(prefix="zurn-wine-")
    try:
        told = {"ZURN_LINUX_SIDE": str(server.server_address[1]), "ZURN_TEST_FOLDER": f"Z:{folder}"}
        told["WINEPREFIX"] = f"{os.environ['ZURN_WINE']}/prefix-{randint(1, int(os.environ['ZURN_WINE_SERVERS']))}"
        return run_under_wine(sys.argv[1:], {**os.environ, **told})
    finally:
        end_all(lambda process: True)
        shutil.rmtree(folder, ignore_errors=True)


if __name__ == "__main__":
    sys.exit(main())
