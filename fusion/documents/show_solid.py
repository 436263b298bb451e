"""Shows the design in front in Fusion's solid workspace, whole and from the home view."""

import contextlib
import os
import time

import adsk.core

SETTLE_SECONDS = 1 / float(os.environ.get("ZURN_CLOCK_SPEED") or 1)


def handle(app, args, action):
    with contextlib.suppress(Exception):  # A picture from another side is still a picture.
        solid = app.userInterface.workspaces.itemById("FusionSolidEnvironment")
        if solid and not solid.isActive:
            solid.activate()
        adsk.doEvents()
        time.sleep(SETTLE_SECONDS)
    with contextlib.suppress(Exception):
        app.activeViewport.goHome(False)
        app.activeViewport.fit()
    return {}
