"""The agent's verbs on the user's browsers ("nbrowser_") and on its own automated one ("wisp_")."""

from desktop.agent.common import Refusal, locked
from desktop.browser import CLASS_NAME, IMAGE

_WISP = "wisp"


def readiness(desktop, args):
    browser = desktop.browser
    installed = browser.extension_installed
    return {
        "ready": installed,
        "state": "ready" if installed else "no_extension",
        "extensionConnected": installed,
        "profiles": [profile["profile"] for profile in browser.profiles],
        "chromeInstalled": True,
        "extensionStale": False,
        "staleProfiles": [],
    }


def profiles(desktop, args):
    return {"profiles": desktop.browser.profiles}


def login_state(desktop, args):
    _need_extension(desktop)
    known = desktop.browser.logins.get(args.get("profile"))
    return known or {"ok": True, "loggedIn": False, "confidence": "high", "cookieCount": 0}


@locked
def open_window(desktop, args):
    """In the background, through the extension."""
    _need_extension(desktop)
    tab = _open(desktop, args, minimized=bool(args.get("background")))
    return {"sessionId": tab.session, **_where(desktop, tab)}


@locked
def open_os_window(desktop, args):
    """Starts the browser itself, which needs no extension; the agent can't look into that window."""
    return {"_hint": "Launch fired", **_where(desktop, _open(desktop, args, minimized=False))}


@locked
def open_url(desktop, args):
    _open(desktop, args, minimized=False)
    return {}


def evaluate(desktop, args):
    return {"result": _tab(desktop, args).page.evaluate(args.get("expression", ""))}


def click(desktop, args):
    tab = _tab(desktop, args)
    tab.clicked.append(args.get("text"))
    return {"ok": tab.page.press(args.get("text"))}


def list_tabs(desktop, args):
    wanted = args.get("profile")
    return {
        "tabs": [
            {"tabId": tab.id, "url": tab.url, "title": tab.page.title, "owner": "agent-opened"}
            for tab in desktop.browser.tabs
            if wanted in (None, tab.profile)
        ]
    }


@locked
def close_window(desktop, args):
    tab = _tab(desktop, args)
    desktop.browser.tabs.remove(tab)
    desktop.close_window(tab.hwnd)
    return {}


@locked
def wisp_open_window(desktop, args):
    _open(desktop, {**args, "profile": _WISP}, minimized=True)
    return {}


def wisp_login(desktop, args):
    """Fills in a login that the user stored with the agent; `wisp_login` of the settings says whether there is one."""
    stored = desktop.settings["wisp_login"]
    return {"used": "vault" if stored else None, "ok": stored}


VERBS = {
    "nbrowser_readiness": readiness,
    "nbrowser_profiles": profiles,
    "nbrowser_login_state": login_state,
    "nbrowser_open_window": open_window,
    "nbrowser_open_os_window": open_os_window,
    "nbrowser_eval": evaluate,
    "nbrowser_click": click,
    "nbrowser_list_tabs": list_tabs,
    "nbrowser_close_window": close_window,
    "desktop_open_url": open_url,
    "wisp_open_window": wisp_open_window,
    "wisp_eval": evaluate,
    "wisp_login": wisp_login,
}


def _need_extension(desktop):
    if not desktop.browser.extension_installed:
        raise Refusal("no_extension", "the browser extension isn't installed")


def _open(desktop, args, minimized):
    browser = desktop.browser
    url = args.get("url", "")
    page = browser.page_at(url)
    window = desktop.windows.open(
        page.title,
        CLASS_NAME,
        "main",
        desktop.next_foreign_pid(),
        IMAGE,
        texts=list(page.texts),
        controls=[dict(control) for control in page.controls],
        minimized=minimized,
    )
    browser.visit(url)
    profile = args.get("profile") or browser.profiles[0]["profile"]
    return browser.add_tab(args.get("sessionId"), profile, url, page, window.hwnd)


def _where(desktop, tab):
    known = next((p for p in desktop.browser.profiles if p["profile"] == tab.profile), {})
    installed = known.get("extensionInstalled", False)
    name = known.get("displayName", tab.profile)
    return {"ok": True, "hwnd": tab.hwnd, "displayName": name, "profile": tab.profile, "extensionInstalled": installed}


def _tab(desktop, args):
    tab = desktop.browser.tab(args.get("sessionId"), args.get("tabId"))
    if not tab:
        raise Refusal("no_such_tab", f"no tab for {args.get('sessionId') or args.get('tabId')!r}")
    return tab
