"""The banner in Fusion's window that tells the user what the program does.

    activity_banner  action "show", "update" or "hide"; title, detail, percent, etaSec,
                     tone "working", "done" or "failed" -> visible
"""

import json
import os

import adsk.core

from .. import arguments
from ..replies import CommandFailed, success

PALETTE = "zurn-bridge-banner"
PAGE = os.path.join(os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__)))), "banner.html")


class PageAsks(adsk.core.HTMLEventHandler):
    """Tells a page that has just been loaded what to show: what was sent before that never reached it."""

    def __init__(self):
        super().__init__()
        self.banner = {}

    def notify(self, args):
        adsk.core.HTMLEventArgs.cast(args).returnData = json.dumps(self.banner)


page_asks = PageAsks()


def activity_banner(app, args):
    action = arguments.text(args, "action", default="show")
    if action not in ("show", "update", "hide"):
        raise CommandFailed("action is show, update or hide.", "bad_args")
    palette = app.userInterface.palettes.itemById(PALETTE)
    if action == "hide":
        if palette:
            palette.isVisible = False
        return success({"visible": False})
    page_asks.banner = {key: args.get(key) for key in ("title", "detail", "percent", "etaSec", "tone")}
    palette = palette or add_palette(app)
    palette.isVisible = True
    palette.sendInfoToHTML("banner", json.dumps(page_asks.banner))
    return success({"visible": True})


def add_palette(app):
    address = "file:///" + PAGE.replace("\\", "/").lstrip("/")
    palette = app.userInterface.palettes.add(PALETTE, "Zurn", address, False, True, True, 420, 130, True)
    palette.dockingState = adsk.core.PaletteDockingStates.PaletteDockStateBottom
    palette.incomingFromHTML.add(page_asks)
    return palette


def remove(app):
    """Takes the palette away; one that stays behind would keep the page of a stopped add-in."""
    palette = app.userInterface.palettes.itemById(PALETTE)
    if palette:
        palette.deleteMe()


COMMANDS = {"activity_banner": activity_banner}
