"""Pictures of windows, as files."""

import itertools
from dataclasses import dataclass
from pathlib import Path

import clock
from desktop.layout import LINE, TEXT_SCALE, lay_out, wrap
from desktop.windows import TITLE_BAR
from picture import Canvas

_BLACK, _WHITE, _GREY = (0, 0, 0), (255, 255, 255), (240, 240, 240)
_TITLE = {True: (38, 70, 120), False: (120, 120, 120)}  # In front, or behind others.
_BUTTON, _BORDER = (225, 225, 225), (110, 110, 110)


@dataclass
class Shot:
    id: str
    path: Path
    png: bytes
    width: int
    height: int
    scale: float  # Pixels of the picture for each pixel of the screen.
    hwnd: int
    title: str
    popups: list  # The windows that it owns.


class Screenshots:
    def __init__(self, folder):
        self._folder = folder
        self._shots = {}
        self._drawn = {}  # hwnd -> what Fusion drew inside it last
        self._numbers = itertools.count(1)

    def find(self, shot_id):
        """None when there is no such screenshot."""
        return self._shots.get(shot_id)

    def take(self, desktop, window, longest_side=None):
        """The window with the dialogs that it owns."""
        with desktop.lock:
            left, top, width, height = window.rect
            popups = [w for w in desktop.windows if w.owner == window.hwnd and w.visible and not w.minimized]
        canvas = _draw(desktop, window, width, height, self._picture_from_fusion(desktop, window))
        for popup in reversed(popups):
            x, y, popup_width, popup_height = popup.rect
            canvas.paste(_draw(desktop, popup, popup_width, popup_height), x - left, y - top)
        scale = min(1, longest_side / max(width, height)) if longest_side else 1
        if scale < 1:
            canvas = canvas.scaled(scale)
        return self._store(canvas, scale, window, popups)

    def _picture_from_fusion(self, desktop, window):
        """What Fusion draws inside its window: as it was last, when its main thread is held up. None: nothing."""
        if not window.answered_by_fusion:
            return None
        if not (desktop.fusion.is_busy(window.pid) or desktop.has_blocking_dialog(window.pid)):
            args = {"hwnd": window.hwnd, "width": window.rect[2], "height": window.rect[3] - TITLE_BAR}
            # The caller's own time-out runs on the shared clock, and is seldom below 20 seconds.
            answer = desktop.fusion.deliver(window.pid, "picture", args, max(clock.real(15), 0.5))
            if answer is not None:
                self._drawn[window.hwnd] = Canvas.unpack(answer["picture"]) if answer.get("picture") else None
        return self._drawn.get(window.hwnd)

    def _store(self, canvas, scale, window, popups):
        number = next(self._numbers)
        self._folder.mkdir(parents=True, exist_ok=True)
        path = self._folder / f"window-{number:04}.png"
        png = canvas.png()
        path.write_bytes(png)
        shot = Shot(f"shot-{number}", path, png, canvas.width, canvas.height, scale, window.hwnd, window.title, popups)
        self._shots[shot.id] = shot
        return shot


def _draw(desktop, window, width, height, inside=None):
    canvas = Canvas(width, height, _GREY)
    if inside:
        canvas.paste(inside, 0, TITLE_BAR)
    for item, (left, top, item_width, item_height) in lay_out(window, width, height):
        if isinstance(item, str):
            for number, line in enumerate(wrap(item, item_width)):
                canvas.text(left, top + number * LINE, line, _BLACK, TEXT_SCALE)
        else:
            canvas.box(left, top, item_width, item_height, _BUTTON if item["role"] == "Button" else _WHITE)
            canvas.frame(left, top, item_width, item_height, _BORDER)
            shown = item.get("value") or item["name"]
            canvas.text(left + 10, top + (item_height - 14) // 2, shown, _BLACK, TEXT_SCALE)
    canvas.box(0, 0, width, TITLE_BAR, _TITLE[desktop.windows.foreground == window.hwnd])
    canvas.text(10, 8, window.title, _WHITE, TEXT_SCALE)
    canvas.frame(0, 0, width, height, _BORDER)
    return canvas
