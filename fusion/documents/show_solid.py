"""Shows the design in front in Fusion's solid workspace, whole and from the home view."""

import contextlib

import adsk.core

from clock import sleep

SETTLE_SECONDS = 1


def handle(app, args, action):
    with contextlib.suppress(Exception):  # A picture from another side is still a picture.
        solid = app.userInterface.workspaces.itemById("FusionSolidEnvironment")
        if solid and not solid.isActive:
            solid.activate()
        adsk.doEvents()
        sleep(SETTLE_SECONDS)
    with contextlib.suppress(Exception):
        app.activeViewport.goHome(False)
        app.activeViewport.fit()
    return {}
