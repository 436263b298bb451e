"""What the agent shows to the user: notifications with buttons, captions, and the remote of a guided tour."""

import json
import math
import secrets
import urllib.request

import clock

_STATE_AFTER = {"play": "playing", "pause": "paused", "stop": "stopped"}


class Notices:
    def __init__(self):
        self.notices = []
        self._captions = {}  # id -> (text, until when it stays)
        self.panels = {}  # id -> Panel

    def show_caption(self, caption_id, text, milliseconds=None):
        self._captions[caption_id] = text, clock.now() + (milliseconds / 1000 if milliseconds else math.inf)

    def hide_caption(self, caption_id):
        self._captions.pop(caption_id, None)

    def captions(self):
        """{id: text} of those on the screen."""
        return {caption_id: text for caption_id, (text, until) in self._captions.items() if clock.now() < until}

    def notify(self, args):
        notice = {**args, "id": secrets.token_hex(8), "at": clock.now(), "pending": True, "button": None}
        self.notices.append(notice)
        return notice

    def answer(self, button, notice_id=None):
        """The user presses a button of a notice (by its id or label), or closes the notice with None.

        Without `notice_id` it is the latest one that still waits. False when there is none.
        """
        for notice in reversed(self.notices):
            if notice["pending"] and notice_id in (None, notice["id"]):
                buttons = notice.get("buttons") or []
                pressed = next((b.get("id", b["label"]) for b in buttons if button in (b.get("id"), b["label"])), None)
                notice.update(pending=False, button=pressed)
                return True
        return False


class Panel:
    """The floating remote of a tour."""

    def __init__(self, panel_id):
        self.id = panel_id
        self.shown = {}
        self.state = "playing"
        self.muted = False
        self.callback = None
        self.events = []  # Pressed and not yet polled.

    def show(self, args):
        self.shown.update(args)
        self.state = args.get("state", self.state)
        self.muted = args.get("muted", self.muted)
        self.callback = args.get("eventCallbackUrl", self.callback)

    def press(self, button, synthetic=False):
        """The event, which waits for the next poll, also when it goes to the call-back."""
        if button in ("mute", "unmute"):
            self.muted = button == "mute"
        self.state = _STATE_AFTER.get(button, self.state)
        stamp = f"{clock.now():.6f}"
        event = {"id": self.id, "button": button, "at": stamp, "muted": self.muted, "synthetic": synthetic}
        self.events.append(event)
        return event

    def call_back(self, event):
        """What the program answered; None when it wasn't reached."""
        return _post(self.callback, event) if self.callback else None


def _post(url, event):
    request = urllib.request.Request(url, json.dumps(event).encode(), {"Content-Type": "application/json"})
    try:
        with urllib.request.build_opener(urllib.request.ProxyHandler({})).open(request, timeout=10) as answer:
            return json.load(answer)
    except (OSError, ValueError):
        return None  # The press still waits in the panel for the next poll.
