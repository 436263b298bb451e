"""ZurnBridge: lets zurn-velquin drive this Fusion. Fusion calls run() when it loads the add-in and stop() at its end.

Everything else is in the package zurn_bridge beside this file. A copy that can't start says so in a file that the
program reads, because nobody sees an add-in fail while Fusion starts.
"""

import json
import os
import sys
import tempfile
import time
import traceback

FOLDER = os.path.dirname(os.path.abspath(__file__))
FAILURE_FILE = os.path.join(os.environ.get("TEMP") or tempfile.gettempdir(), "zurn-fusion", "addin-start-failed.json")

bridge = None


def run(context):
    global bridge
    if another_copy_serves():
        return
    try:
        starting = load_package().Bridge(FOLDER)
        starting.start()
    except Exception as error:
        report_failure(error)
    else:
        bridge = starting
        forget_failure()


def stop(context):
    global bridge
    if bridge:
        bridge.stop()
        bridge = None


def another_copy_serves():
    """The program puts one into each of Fusion's add-in folders, and Fusion may run them all."""
    return getattr(sys.modules.get("zurn_bridge.bridge"), "serving", False)


def load_package():
    """The module zurn_bridge.bridge, read afresh: Fusion keeps modules when an add-in is stopped and run again."""
    for name in [name for name in sys.modules if name.split(".")[0] == "zurn_bridge"]:
        del sys.modules[name]
    sys.path.insert(0, FOLDER)
    try:
        from zurn_bridge import bridge as module
    finally:
        sys.path.remove(FOLDER)
    return module


def report_failure(error):
    os.makedirs(os.path.dirname(FAILURE_FILE), exist_ok=True)
    with open(FAILURE_FILE, "w", encoding="utf-8") as file:
        json.dump(
            {
                "addinDir": FOLDER.replace("\\", "/"),
                "error": f"{type(error).__name__}: {error}",
                "traceback": traceback.format_exc(),
                "at": time.time(),
            },
            file,
        )


def forget_failure():
    try:
        os.remove(FAILURE_FILE)
    except OSError:
        pass
