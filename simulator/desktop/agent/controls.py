"""The agent's verbs on the inside of windows: UI Automation, mouse and keyboard."""

from desktop.agent.common import Refusal, find_window, locked
from desktop import inputs
from desktop.inputs import INVOKABLE_ROLES, NotResponding
from desktop.layout import control_at, lay_out


def find_controls(desktop, args):
    """Every text and control of a window, or those that fit `name`, `role` and `automationId`."""
    return {"controls": [element for element, _ in _matching(desktop, find_window(desktop, args), args)]}


def find_control(desktop, args):
    """`best` is the control whose name is exactly the one wanted, else the first that contains it."""
    controls = find_controls(desktop, args)["controls"]
    return {"best": controls[0] if controls else {}, "controls": controls}


def ui_tree(desktop, args):
    window = find_window(desktop, args)
    nodes = [element for element, _ in _elements(desktop, window)][: args.get("maxNodes", 1000) - 1]
    root = {"role": "Window", "name": window.title, "children": nodes}
    return {"root": root, "nodeCount": len(nodes) + 1}


def ui_click(desktop, args):
    window = find_window(desktop, args)
    control = _one_control(desktop, window, args)
    if control["role"] not in INVOKABLE_ROLES:
        raise Refusal("not_invokable", f"{control['name']!r} can't be pressed")
    _responding(inputs.click, desktop, window, control, "desktop_ui_click")
    return {"ok": True, "clicked": True, "invoked": True}


def ui_set(desktop, args):
    """Fills a field; `submit` then presses the dialog's first button, as Enter does."""
    window = find_window(desktop, args)
    control = _one_control(desktop, window, args)
    text = args.get("text", args.get("value", ""))
    _responding(inputs.set_value, desktop, window, control, text, "desktop_ui_set")
    if args.get("submit"):
        _responding(inputs.press_key, desktop, window, "enter", "desktop_ui_set")
    return {"ok": True, "set": True}


def close_window(desktop, args):
    inputs.close(desktop, find_window(desktop, args), "desktop_close_window")
    return {"ok": True}


def type_text(desktop, args):
    window = _window_or_foreground(desktop, args)
    _responding(inputs.type_text, desktop, window, args.get("text", ""), "desktop_type")
    return {}


def press_key(desktop, args):
    window = _window_or_foreground(desktop, args)
    for key in args.get("keys") or [args.get("key", "")]:
        _responding(inputs.press_key, desktop, window, str(key).lower(), "desktop_press_key")
    return {}


def click(desktop, args):
    """At a point of the screen, or of a screenshot: {"space": "image", "shotId", "x", "y"}."""
    window, x, y = _window_and_point(desktop, args)
    left, top, width, height = desktop.windows.shown_rect(window)
    scale = desktop.windows.monitor_of(window).dpi / 96
    inside = ((x - left) / scale, (y - top) / scale)
    control = control_at(window, width / scale, height / scale, *inside)
    if control and not desktop.is_hung(window):
        inputs.click(desktop, window, control, "desktop_click")
    else:
        inputs.click_at(desktop, window, *inside, "desktop_click")
    return {"ok": True, "hwnd": window.hwnd, "control": control and control["name"]}


@locked
def hover(desktop, args):
    """Puts the pointer over a window at fractions of its size; nothing is pressed."""
    window = find_window(desktop, args)
    desktop.pointer = {"hwnd": window.hwnd, "fx": args.get("fx"), "fy": args.get("fy")}
    return {}


VERBS = {
    "desktop_find_controls": find_controls,
    "desktop_find_control": find_control,
    "desktop_ui_tree": ui_tree,
    "desktop_ui_click": ui_click,
    "desktop_ui_set": ui_set,
    "desktop_close_window": close_window,
    "desktop_type": type_text,
    "desktop_press_key": press_key,
    "desktop_click": click,
    "desktop_mouse_click": click,
    "desktop_hover": hover,
}


def _elements(desktop, window):
    """The window's texts and controls, each as UI Automation describes it and as the window holds it."""
    if window.unreadable:
        return []
    if desktop.is_hung(window):
        raise Refusal("window_not_responding", f"{window.title!r} doesn't answer UI Automation")
    left, top, width, height = desktop.windows.shown_rect(window)
    return [
        (_element(item, (left + x, top + y, item_width, item_height)), item)
        for item, (x, y, item_width, item_height) in lay_out(window, width, height)
        if not (isinstance(item, dict) and item.get("hidden"))
    ]


def _element(item, rect):
    control = item if isinstance(item, dict) else {"name": item, "role": "Text"}
    left, top, width, height = (int(number) for number in rect)
    return {
        "name": control["name"],
        "controlType": control["role"],
        "role": control["role"],
        "automationId": control.get("automationId", ""),
        "value": control.get("value"),
        "invokable": control["role"] in INVOKABLE_ROLES,
        "rect": {
            "left": left,
            "top": top,
            "width": width,
            "height": height,
            "centerX": left + width // 2,
            "centerY": top + height // 2,
        },
    }


def _matching(desktop, window, args):
    """In the window's order, but an exact name before one that only contains what is wanted."""
    found = _elements(desktop, window)
    if args.get("role"):
        found = [(element, item) for element, item in found if element["role"].lower() == args["role"].lower()]
    if args.get("automationId"):
        found = [(element, item) for element, item in found if element["automationId"] == args["automationId"]]
    if args.get("name"):
        name = args["name"].lower()
        found = [(element, item) for element, item in found if name in element["name"].lower()]
        found.sort(key=lambda pair: pair[0]["name"].lower() != name)
    return found


def _one_control(desktop, window, args):
    """The control of the window that a verb is to work on."""
    found = _matching(desktop, window, args)
    number = args.get("nth", 0)
    if number >= len(found) or found[number][0]["role"] == "Text":
        wanted = {key: args[key] for key in ("name", "role", "automationId", "nth") if args.get(key) is not None}
        raise Refusal("control_not_found", f"no control {wanted} in {window.title!r}")
    return found[number][1]


def _window_and_point(desktop, args):
    """The window that a click goes to, and the point on the screen."""
    x, y = args["x"], args["y"]
    if args.get("space") == "image":
        shot = desktop.screenshots.find(args.get("shotId"))
        if not shot:
            raise Refusal("unknown_shot", f"no screenshot {args.get('shotId')!r}")
        window = find_window(desktop, {"hwnd": args.get("hwnd") or shot.hwnd})
        left, top, _, _ = desktop.windows.shown_rect(window)
        return window, left + x / shot.scale, top + y / shot.scale
    window = find_window(desktop, args) if args.get("hwnd") else desktop.windows.at(x, y)
    if not window:
        raise Refusal("nothing_there", f"no window at ({x}, {y})")
    return window, x, y


def _window_or_foreground(desktop, args):
    return find_window(desktop, {"hwnd": args.get("hwnd") or desktop.windows.foreground})


def _responding(action, desktop, window, *args):
    try:
        action(desktop, window, *args)
    except NotResponding:
        raise Refusal("window_not_responding", f"{window.title!r} doesn't answer") from None
