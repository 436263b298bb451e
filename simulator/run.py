"""Starts a simulated desktop with Fusion installed on it.

It prints one line of JSON when it is ready: {"env": what the program needs in its environment, "control": the address
for tests, "pid", "programs": the scripts that the program may start}. It runs until its standard input closes, and ends
everything that it started.
"""

import argparse
import json
import os
import secrets
import signal
import sys
import threading
import time
from pathlib import Path

import clock
import hub_designs
from cloud import Cloud
from desktop import conversion
from desktop.desktop import Desktop
from desktop.http_server import Server
from desktop.links import LinkServer
from installation import Installation

MOST_SLOWING = 4  # A test that waits for a quarter of an hour must still end in time.


def main():
    arguments = parse_arguments()
    clock.SPEED = max(arguments.speed / crowding(), 1) if arguments.slower_when_busy else arguments.speed
    clock.START = time.time()
    installation = Installation(arguments.home)
    desktop = Desktop(installation)
    token = secrets.token_urlsafe(24)
    servers = [Server(desktop, token), LinkServer(desktop)]
    http, link = (f"127.0.0.1:{server.server_address[1]}" for server in servers)
    project = Cloud(installation.environment["ZURN_SIM_CLOUD"]).first_project()
    installation.environment.update(
        ZURN_DIRECT_API_URL=f"http://{http}",
        ZURN_BRIDGE_TOKEN=token,
        ZURN_CLOCK_SPEED=str(clock.SPEED),
        ZURN_CLOCK_START=str(clock.START),
        ZURN_SIMULATED_DESKTOP=link,
        ZURN_CLOUD_URL=f"http://{http}",
        ZURN_DEFAULT_PROJECT_ID=project.id,
        ZURN_DEFAULT_FOLDER_ID=project.folder_id,
        ZURN_STEP2GLB_URL=f"http://{http}{conversion.START}",
        ZURN_WIKI_URL=f"http://{http}",
        ZURN_SIM_WINDOWS_URL=f"http://{http}/windows",
    )
    programs = installation.write(f"http://{http}/control")
    for server in servers:
        threading.Thread(target=server.serve_forever, args=(0.05,), daemon=True).start()
    if arguments.sample_design:
        for name in (hub_designs.SAMPLE, "Charger board"):  # The first-time demo searches for "board".
            hub_designs.put(installation.environment["ZURN_SIM_CLOUD"], name)
    if arguments.start_fusion:
        installation.install_addin()
        desktop.fusion.start()
    ready = {"env": installation.environment, "control": f"http://{http}/control", "pid": os.getpid()}
    ready["programs"] = [str(program) for program in programs]
    print(json.dumps(ready), flush=True)
    try:
        wait_for_the_end()
    finally:
        desktop.fusion.kill_all()


def parse_arguments():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--home", required=True, help="folder that takes the place of the user's home")
    parser.add_argument("--speed", type=float, default=1, help="how many times faster than real time everybody waits")
    parser.add_argument("--slower-when-busy", action="store_true", help="lower the speed as other work slows this down")
    parser.add_argument("--start-fusion", action="store_true", help="have Fusion running from the beginning")
    parser.add_argument("--sample-design", action="store_true", help="have two boards lying in the user's hub")
    return parser.parse_args()


def crowding():
    """How many times longer this process has taken to start than it would have with a processor to itself.

    Real work takes that much longer too, and would overrun time limits that a fast clock has already shortened.
    """
    try:
        running, waiting = map(int, Path("/proc/self/schedstat").read_text().split()[:2])
    except OSError:
        return 1  # This kernel doesn't count.
    return min(1 + waiting / max(running, 1), MOST_SLOWING)


def wait_for_the_end():
    for number in (signal.SIGTERM, signal.SIGINT):
        signal.signal(number, lambda *_: sys.exit(0))
    while sys.stdin.buffer.read(1 << 16):
        pass


if __name__ == "__main__":
    main()
