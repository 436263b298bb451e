"""The agent's verbs that speak to the user, and ask for permission."""

from desktop.agent.common import Refusal, locked
from desktop.notices import Panel


@locked
def notify_user(desktop, args):
    notice = desktop.notices.notify(args)
    return {"status": "ok", "id": notice["id"], "targets": ["self"], "summary": {"ok": 1, "failed": 0}}


@locked
def notify_response(desktop, args):
    notice = next((notice for notice in desktop.notices.notices if notice["id"] == args.get("id")), None)
    if not notice:
        raise Refusal("unknown_notification", f"no notification {args.get('id')!r}")
    if notice["pending"]:
        return {"pending": True}
    return {"pending": False, "dismissed": notice["button"] is None, "buttonId": notice["button"]}


@locked
def caption(desktop, args):
    if args.get("action") == "hide":
        desktop.notices.hide_caption(args.get("id"))
    else:
        desktop.notices.show_caption(args.get("id"), args.get("text", ""), args.get("duration"))
    return {}


@locked
def demo_panel(desktop, args):
    """The floating remote: `action` shows, hides or polls it."""
    panels = desktop.notices.panels
    panel_id, action = args.get("id"), args.get("action")
    if action == "show":
        panel = panels.setdefault(panel_id, Panel(panel_id))
        panel.show(args)
        return {"shown": True, "state": panel.state, "callbackAccepted": panel.callback is not None}
    if action == "hide":
        return {"hidden": panels.pop(panel_id, None) is not None}
    if action == "poll":
        panel = panels.get(panel_id)
        if not panel:
            return {"state": "gone", "events": []}
        events, panel.events = panel.events, []
        return {"state": panel.state, "muted": panel.muted, "events": events}
    raise Refusal("bad_args", f"no action {action!r}")


def status(desktop, args):
    approved = desktop.settings["shell_approved"]
    return {"status": "ok", "permissions": {"shell": {"autoApproved": approved, "willPrompt": not approved}}}


def request_shell_approval(desktop, args):
    """The user answers at once; `shell_answer` says how."""
    return {"granted": desktop.settings["shell_approved"] or desktop.settings["shell_answer"] == "approve"}


VERBS = {
    "notify_user": notify_user,
    "notify_response": notify_response,
    "desktop_caption": caption,
    "desktop_demo_panel": demo_panel,
    "status": status,
    "request_shell_approval": request_shell_approval,
}
