"""Where the texts and controls of a window lie: for its picture, for clicks at a point and for the UI tree."""

from desktop.windows import TITLE_BAR
from picture import text_width

TEXT_SCALE = 2
LINE = 22
_MARGIN = 16
_BUTTON_HEIGHT = 30


def lay_out(window, width, height):
    """[(item, (left, top, width, height))] in pixels from the window's corner; an item is a text or a control.

    A control may say where it lies: `rect` in the client area, or `at`, its middle as fractions of the whole window.
    The others are stacked below the texts, and the buttons of a dialog stand in its lower right corner.
    """
    placed = []
    top = TITLE_BAR + _MARGIN
    for text in window.texts:
        text_height = LINE * len(wrap(text, width - 2 * _MARGIN))
        placed.append((text, (_MARGIN, top, width - 2 * _MARGIN, text_height)))
        top += text_height
    buttons = [c for c in window.controls if window.role == "dialog" and c["role"] == "Button" and not _has_place(c)]
    left = width - sum(_width(button) + _MARGIN for button in buttons)
    for control in window.controls:
        if _has_place(control):
            place = _own_place(control, width, height)
        elif control in buttons:
            place = (left, height - _MARGIN - _BUTTON_HEIGHT, _width(control), _BUTTON_HEIGHT)
            left += _width(control) + _MARGIN
        else:
            place = (_MARGIN, top, _width(control), _BUTTON_HEIGHT)
            top += _BUTTON_HEIGHT + 4
        placed.append((control, place))
    return placed


def control_at(window, width, height, x, y):
    """The control at a point counted from the window's corner, or None."""
    for item, (left, top, item_width, item_height) in reversed(lay_out(window, width, height)):
        if isinstance(item, dict) and left <= x < left + item_width and top <= y < top + item_height:
            return item
    return None


def wrap(text, width):
    """The text in lines that fit into that many pixels."""
    lines = [""]
    for word in text.split():
        longer = f"{lines[-1]} {word}".strip()
        if lines[-1] and text_width(longer, TEXT_SCALE) > width:
            lines.append(word)
        else:
            lines[-1] = longer
    return lines


def _has_place(control):
    return "rect" in control or "at" in control


def _own_place(control, width, height):
    if "rect" in control:
        left, top, control_width, control_height = control["rect"]
        return (left, TITLE_BAR + top, control_width, control_height)
    x, y = control["at"]
    control_width = _width(control)
    return (int(x * width - control_width / 2), int(y * height - 12), control_width, 24)


def _width(control):
    wide = 400 if control["role"] == "Edit" else 0
    return max(text_width(control["name"], TEXT_SCALE) + 20, wide)
