"""What a program on Windows asks of the system itself, not of the agent: it stands in for those system calls."""

from desktop.windows import TITLE_BAR


def read(desktop, query):
    """(status, answer): the facts of one window ("hwnd"), or of the desktop and all its windows."""
    with desktop.lock:
        if "hwnd" not in query:
            return 200, {
                "foreground": desktop.windows.foreground,
                "idleSeconds": desktop.windows.idle_seconds(),
                "foregroundLocked": desktop.windows.foreground_locked,
                "windows": [_facts(desktop, window) for window in desktop.windows],
            }
        window = _find(desktop, query["hwnd"][0])
        return (200, _facts(desktop, window)) if window else (404, {"error": "no such window"})


def change(desktop, body):
    """(status, answer): {"hwnd", "do": "behind" | "minimize" | "restore" | "front"}, or {"lockForeground": bool}."""
    with desktop.lock:
        if "lockForeground" in body:
            desktop.windows.foreground_locked = body["lockForeground"] is True
            return 200, {}
        window = _find(desktop, body.get("hwnd"))
        if not window:
            return 404, {"error": "no such window"}
        if body.get("do") == "behind":
            desktop.windows.send_behind(window)
        elif body.get("do") == "minimize":
            desktop.windows.minimize(window)
        elif body.get("do") == "restore":
            window.minimized = window.maximized = False
        elif body.get("do") == "front":
            desktop.windows.bring_to_front(window, "a program")
        else:
            return 400, {"error": f"can't do {body.get('do')!r}"}
        return 200, _facts(desktop, window)


def _find(desktop, hwnd):
    try:
        return desktop.windows.find(int(hwnd))
    except (TypeError, ValueError):
        return None


def _facts(desktop, window):
    monitor = desktop.windows.monitor_of(window)
    left, top, width, height = desktop.windows.shown_rect(window)
    return {
        "hwnd": window.hwnd,
        "pid": window.pid,
        "title": window.title,
        "className": window.class_name,
        "visible": window.visible,
        "hung": desktop.is_hung(window),
        "minimized": window.minimized,
        "maximized": window.maximized,
        "foreground": desktop.windows.foreground == window.hwnd,
        "dpi": monitor.dpi,
        "rect": _area((left, top, width, height)),
        "workArea": _area(monitor.work_area()),
        "clientOrigin": {"x": left, "y": top + TITLE_BAR * monitor.dpi // 96},
    }


def _area(rect):
    return dict(zip(("left", "top", "width", "height"), rect))
