"""Starts a simulated Fusion and the program beside it, and shows how to post a verb. Arguments go to the program."""

import json
import os
import signal
import subprocess
import sys
import time
import urllib.request
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
EXAMPLE = {"command": "fusion_get_app_state", "args": {}}


def main():
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(0))
    port = sys.argv[sys.argv.index("--port") + 1] if "--port" in sys.argv[:-1] else "8773"
    simulator = start_simulator()
    env = {**os.environ, **json.loads(simulator.stdout.readline())["env"]}
    program = subprocess.Popen([ROOT / "build/bin/zurn-velquin", *sys.argv[1:]], env=env)
    try:
        show_a_verb(f"http://127.0.0.1:{port}", program)
        program.wait()
    except KeyboardInterrupt:
        pass
    finally:
        program.terminate()
        simulator.stdin.close()
        simulator.wait()


def start_simulator():
    command = [sys.executable, ROOT / "simulator/run.py", "--home", ROOT / "build/simulated-home"]
    command += ["--start-fusion", "--sample-design"]
    # In a group of its own, so that Ctrl+C reaches only this script, which ends everything in order.
    return subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, start_new_session=True)


def show_a_verb(address, program):
    answer = {}
    while program.poll() is None and not answer.get("success"):
        time.sleep(0.5)
        try:
            answer = post(address, EXAMPLE)
        except OSError:
            continue
    if program.poll() is None:
        print(f"\nPost a verb like this:\n\n  curl -s {address}/command -d '{json.dumps(EXAMPLE)}'\n")
        print(json.dumps(answer, indent=2))
        print("\nfusion_describe lists all verbs. Ctrl+C ends the program and the simulated Fusion.", flush=True)


def post(address, request):
    with urllib.request.urlopen(f"{address}/command", json.dumps(request).encode(), timeout=60) as reply:
        return json.load(reply)


if __name__ == "__main__":
    main()
