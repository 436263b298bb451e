"""For programs of the simulated installation: asks the desktop's control route for something."""

import json
import urllib.request


def ask(control, do, **args):
    """The answer; OSError when the desktop is gone."""
    opener = urllib.request.build_opener(urllib.request.ProxyHandler({}))
    with opener.open(control, json.dumps({"do": do, **args}).encode(), timeout=30) as answer:
        return json.load(answer)
