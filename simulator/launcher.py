"""The main program of FusionLauncher.exe: Fusion itself is started by the desktop, so that it ends with it."""

import json
import os
import sys
import urllib.request

import clock


def main(control, path):
    clock.sleep(1)
    request = json.dumps({"do": "launch", "launcher": os.path.abspath(path)}).encode()
    opener = urllib.request.build_opener(urllib.request.ProxyHandler({}))
    try:
        with opener.open(control, request, timeout=30) as answer:
            sys.exit(0 if json.load(answer)["success"] else 1)
    except OSError as error:
        sys.exit(f"FusionLauncher: the simulated desktop doesn't answer: {error}")
