"""What the agent shows to the user: notifications with buttons, captions, and the remote of a guided tour."""

import json
import secrets
import urllib.request

import clock


class Notices:
    def __init__(self):
        self.notices = []
        self.captions = {}  # id -> text
        self.panels = {}  # id -> Panel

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
        """Returns what the program answered to the call-back; None when it wasn't reached."""
        if button in ("mute", "unmute"):
            self.muted = button == "mute"
        if button == "stop":
            self.state = "stopped"
        stamp = f"{clock.now():.6f}"
        event = {"id": self.id, "button": button, "at": stamp, "muted": self.muted, "synthetic": synthetic}
        self.events.append(event)
        return _post(self.callback, event) if self.callback else None


def _post(url, event):
    request = urllib.request.Request(url, json.dumps(event).encode(), {"Content-Type": "application/json"})
    try:
        with urllib.request.build_opener(urllib.request.ProxyHandler({})).open(request, timeout=10) as answer:
            return json.load(answer)
    except (OSError, ValueError):
        return None  # The press still waits in the panel for the next poll.
