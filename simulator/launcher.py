"""The main program of FusionLauncher.exe: Fusion itself is started by the desktop, so that it ends with it."""

import sys

import clock
from control_client import ask


def main(control, path):
    clock.sleep(1)
    try:
        sys.exit(0 if ask(control, "launch", launcher=path)["success"] else 1)
    except OSError as error:
        sys.exit(f"FusionLauncher: the simulated desktop doesn't answer: {error}")
