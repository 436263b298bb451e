"""What a program on Windows asks of the system itself, not of the agent: it stands in for those system calls."""

from desktop.windows import TITLE_BAR


def read(desktop, path):
    """(status, answer) for "foreground", or for the handle of a window."""
    with desktop.lock:
        windows = desktop.windows
        if path == "foreground":
            front = windows.find(windows.foreground)
            return 200, {
                "hwnd": front and front.hwnd,
                "pid": front and front.pid,
                "idleSeconds": windows.idle_seconds(),
            }
        window = windows.find(int(path)) if path.isdecimal() else None
        return (200, _facts(desktop, window)) if window else (404, {"error": "no such window"})


def change(desktop, body):
    """(status, answer): places a window without activating it, or keeps other programs from taking the focus."""
    do = body.get("do")
    with desktop.lock:
        if do == "foreground_lock":
            desktop.windows.foreground_locked = body.get("on") is True
            return 200, {}
        window = desktop.windows.find(body.get("hwnd"))
        if not window:
            return 404, {"error": "no such window"}
        if do == "behind":
            desktop.windows.send_behind(window)
        elif do == "minimise":
            desktop.windows.minimize(window)
        else:
            return 400, {"error": f"can't do {do!r}"}
        return 200, {}


def _facts(desktop, window):
    monitor = desktop.windows.monitor_of(window)
    left, top, _, _ = desktop.windows.shown_rect(window)
    return {
        "pid": window.pid,
        "hung": desktop.is_hung(window),
        "maximised": window.maximized,
        "minimised": window.minimized,
        "dpiScale": monitor.dpi / 96,
        "clientOrigin": [left, top + TITLE_BAR * monitor.dpi // 96],
        "workArea": dict(zip(("left", "top", "width", "height"), monitor.work_area())),
    }
