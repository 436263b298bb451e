"""The main program of the agent's command-line tool: zurn-bridge-cli [--target all] notify_user JSON."""

import json
import sys

from control_client import ask


def main(control):
    arguments = sys.argv[1:]
    if arguments[:1] == ["--target"]:
        arguments = arguments[2:]
    if len(arguments) != 2 or arguments[0] != "notify_user":
        sys.exit(__doc__)
    print(json.dumps(ask(control, "notify", **json.loads(arguments[1]))))
