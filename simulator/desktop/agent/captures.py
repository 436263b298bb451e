"""The agent's pictures of windows."""

import base64

from desktop.agent.common import find_window


def screenshot_window(desktop, args):
    """A background capture: nothing is raised. The picture also shows the dialogs that the window owns.

    Each of these has a picture of its own in `screenshots`.
    """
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
        "ownedPopupCount": len(shot.popups),
        "screenshots": [_popup(desktop, window) for window in shot.popups],
        "image": base64.b64encode(shot.png).decode(),
    }


def _popup(desktop, window):
    path = str(desktop.screenshots.take(desktop, window).path)
    rect = dict(zip(("left", "top", "width", "height"), window.rect))
    return {"fullPath": path, "safePath": path, "hwnd": window.hwnd, "title": window.title, "rect": rect}


VERBS = {"desktop_screenshot_window": screenshot_window}
