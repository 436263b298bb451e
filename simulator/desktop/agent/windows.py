"""The agent's verbs on whole windows."""

from desktop.agent.common import Refusal, find_window, locked
from desktop import inputs


@locked
def list_windows(desktop, args):
    """What the user sees; hidden windows are left out."""
    return {"windows": _records(desktop, [window for window in desktop.windows if window.visible])}


@locked
def enum_windows(desktop, args):
    """Every top-level window of the given processes, or of all. Its records tell less than those of the list."""
    pids = args.get("pids")
    records = _records(desktop, [window for window in desktop.windows if not pids or window.pid in pids])
    return {"windows": [_briefly(record) for record in records]}


@locked
def set_bounds(desktop, args):
    """Moves the window without activating it."""
    window = find_window(desktop, args)
    _move(desktop, window, args, "desktop_set_window_bounds")
    window.maximized = False
    if args.get("restore"):
        window.minimized = False
    return {}


@locked
def set_state(desktop, args):
    """`state` is "restore", "minimize", "maximize" or "bottom"; bounds may come instead of it, or with it."""
    window = find_window(desktop, args)
    state = args.get("state")
    if state not in (None, "restore", "normal", "minimize", "maximize", "bottom"):
        raise Refusal("bad_args", f"no window state {state!r}")
    if "width" in args or "w" in args:
        _move(desktop, window, args, "desktop_set_window_state")
    if state:
        inputs.touch(desktop, window, "desktop_set_window_state", state)
    if state in ("restore", "normal"):
        window.minimized = window.maximized = False
    elif state == "maximize":
        window.minimized, window.maximized = False, True
    elif state == "minimize":
        desktop.windows.minimize(window)
    elif state == "bottom":
        desktop.windows.send_behind(window)
    return {}


@locked
def bring_to_front(desktop, args):
    window = find_window(desktop, args)
    inputs.touch(desktop, window, "desktop_bring_to_front", None)
    desktop.windows.bring_to_front(window, "desktop_bring_to_front")
    return {}


@locked
def taskbar(desktop, args):
    """Badge, progress and flashing of a window's taskbar button."""
    window = find_window(desktop, args)
    button = desktop.taskbar.setdefault(window.hwnd, {})
    button.update({name: args[name] for name in ("overlay", "progress", "flash") if name in args})
    if button.get("overlay", {}).get("badge") == "none":
        del button["overlay"]
    return {}


@locked
def display(desktop, args):
    return {
        "monitors": [
            {
                "primary": monitor.primary,
                "bounds": _area((monitor.left, monitor.top, monitor.width, monitor.height)),
                "workArea": _area(monitor.work_area()),
                "dpi": monitor.dpi,
            }
            for monitor in desktop.windows.monitors
        ]
    }


VERBS = {
    "desktop_list_windows": list_windows,
    "desktop_enum_windows": enum_windows,
    "desktop_set_window_bounds": set_bounds,
    "desktop_set_window_state": set_state,
    "desktop_bring_to_front": bring_to_front,
    "desktop_taskbar": taskbar,
    "desktop_list_monitors": display,
    "display": display,
}


def _records(desktop, windows):
    left_out = desktop.settings["keys_left_out"]
    records = [desktop.windows.record(window) for window in windows]
    return [{key: value for key, value in record.items() if key not in left_out} for record in records]


def _briefly(record):
    """Without how the window is shown, and with the rectangle as [left, top, right, bottom]."""
    brief = {key: value for key, value in record.items() if key not in ("z", "maximized", "minimized", "kind")}
    if "rect" in brief:
        left, top, width, height = brief["rect"].values()
        brief["rect"] = [left, top, left + width, top + height]
    return brief


def _move(desktop, window, args, by):
    left = args.get("x", args.get("left", window.rect[0]))
    top = args.get("y", args.get("top", window.rect[1]))
    width = args.get("w", args.get("width", window.rect[2]))
    height = args.get("h", args.get("height", window.rect[3]))
    inputs.touch(desktop, window, by, [left, top, width, height])
    window.rect = (left, top, width, height)


def _area(rect):
    return dict(zip(("x", "y", "width", "height"), rect))
