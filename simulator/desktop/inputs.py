"""What clicks, keys and close requests do to a window.

Fusion's own windows are answered by its process. For the others the desktop plays the program behind them: a dialog
closes when one of its buttons is pressed.
"""

from desktop.dialogs import RESTARTING_BUTTONS

INVOKABLE_ROLES = {"Button", "TabItem", "TreeItem", "ListItem", "MenuItem", "Hyperlink", "CheckBox", "RadioButton"}

USER = "the user"


class NotResponding(Exception):
    """The window's process doesn't answer UI Automation."""


def click(desktop, window, control, by):
    """Presses a control, as UI Automation does: without the mouse, and not while the window hangs."""
    if desktop.is_hung(window):
        raise NotResponding(window.title)
    touch(desktop, window, by, control["name"])
    if window.answered_by_fusion:
        _tell_fusion(desktop, window, "click", control["name"], control["role"] == "Button")
    elif control["role"] == "Button" and window.role == "dialog" and not window.stubborn:
        _answer(desktop, window, control["name"])


def click_at(desktop, window, x, y, by):
    """A click on the inside of a window, away from its controls; (x, y) is in pixels of the client area."""
    touch(desktop, window, by, [x, y])
    if window.answered_by_fusion:
        _tell_fusion(desktop, window, "click_at", [x, y])


def close(desktop, window, by):
    """Asks the window to close. The request is only posted: a window that hangs keeps it, and stays."""
    touch(desktop, window, by, "close")
    if desktop.is_hung(window) or window.stubborn:
        return
    if window.answered_by_fusion:
        _tell_fusion(desktop, window, "close", None)
    else:
        _answer(desktop, window, None)


def set_value(desktop, window, control, text, by):
    if desktop.is_hung(window):
        raise NotResponding(window.title)
    touch(desktop, window, by, control["name"])
    control["value"] = text
    if window.answered_by_fusion:
        _tell_fusion(desktop, window, "set", {"name": control["name"], "value": text})


def type_text(desktop, window, text, by):
    """Goes into the first field of a dialog, and to the process otherwise."""
    field = next((control for control in window.controls if control["role"] == "Edit"), None)
    if field:
        set_value(desktop, window, field, field.get("value", "") + text, by)
        return
    touch(desktop, window, by, text)
    if window.answered_by_fusion:
        _tell_fusion(desktop, window, "type", text)


def press_key(desktop, window, key, by):
    """Enter presses a dialog's first button and Escape closes it; other keys go to the process."""
    buttons = [control for control in window.controls if control["role"] == "Button"]
    if window.role == "dialog" and key == "enter" and buttons:
        click(desktop, window, buttons[0], by)
    elif window.role == "dialog" and key in ("escape", "esc"):
        close(desktop, window, by)
    else:
        touch(desktop, window, by, key)
        if window.answered_by_fusion:
            _tell_fusion(desktop, window, "key", key)


def touch(desktop, window, by, detail):
    """Keeps a record of what is done to other programs' windows, unless it is the user who does it."""
    if window.foreign and by != USER:
        with desktop.lock:
            desktop.touched.append({"hwnd": window.hwnd, "title": window.title, "by": by, "detail": detail})


def _tell_fusion(desktop, window, kind, detail, button=False):
    """The process decides what happens. A question that has got its answer is gone when this returns."""
    args = {"hwnd": window.hwnd, "kind": kind, "detail": detail, "button": button}
    answer = desktop.fusion.deliver(window.pid, "input", args)
    if answer and answer.get("closing"):
        desktop.wait_window_gone(window.hwnd, 2)


def _answer(desktop, window, button):
    with desktop.lock:
        if window.category:
            answer = {"category": window.category, "title": window.title, "answer": button}
            desktop.answers.append({**answer, "values": [c["value"] for c in window.controls if "value" in c]})
    desktop.close_window(window.hwnd)
    if window.category == "update_offer" and button in RESTARTING_BUTTONS:
        desktop.fusion.kill_all()
        desktop.fusion.start()
