"""The agent's pictures of windows."""

import base64

from desktop.agent.common import find_window


def screenshot_window(desktop, args):
    """A background capture: nothing is raised. The picture also shows the dialogs that the window owns."""
    shot = desktop.screenshots.take(desktop, find_window(desktop, args), args.get("resizeMax"))
    path = str(shot.path)
    return {
        "fullPath": path,
        "safePath": path,
        "localSafePath": path,
        "fullBytes": len(shot.png),
        "fullBytesHost": len(shot.png),
        "fullWidth": shot.width,
        "fullHeight": shot.height,
        "width": shot.width,
        "height": shot.height,
        "shotId": shot.id,
        "coordMap": {"shotId": shot.id, "image": {"w": shot.width, "h": shot.height}},
        "ownedPopupCount": shot.popups,
        "screenshots": [{"fullPath": path, "safePath": path, "label": shot.title}],
        "image": base64.b64encode(shot.png).decode(),
    }


VERBS = {"desktop_screenshot_window": screenshot_window}
