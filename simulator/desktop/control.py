"""The route for tests: what should happen on the desktop, and what has happened.

{"do": NAME, ...} runs the function of that name below with the other members as its arguments. What isn't here goes to
the running Fusion.
"""

import copy

import hub_designs
import solids
import step_files
from desktop import inputs
from desktop.browser import Page
from desktop.faults import Fault
from desktop.processes import state_of
from desktop.windows import Monitor

ACTIONS = {}


def action(function):
    ACTIONS[function.__name__] = function
    return function


def answer(desktop, body):
    """(status, answer)"""
    args = dict(body)
    do = args.pop("do", None)
    if do not in ACTIONS:
        return 200, desktop.fusion.request(do, args)
    try:
        return 200, {"success": True, **(ACTIONS[do](desktop, **args) or {})}
    except Exception as error:  # The test must see what is wrong with its wish.
        return 400, {"success": False, "error": f"{do}: {type(error).__name__}: {error}"}


# What has happened


@action
def state(desktop):
    """Everything that a test may want to see."""
    with desktop.lock:
        return copy.deepcopy(_state(desktop))


@action
def asked(desktop, where=None, command=None):
    """Every request that the agent, the add-in and Fusion's MCP server saw, oldest first."""
    with desktop.lock:
        return {"asked": desktop.asked.list(where, command)}


@action
def forget(desktop):
    """Forgets what was asked, answered, touched and focused so far."""
    with desktop.lock:
        desktop.asked.forget()
        for record in (desktop.answers, desktop.touched, desktop.windows.focus_log):
            record.clear()


# What should go wrong


@action
def fault(desktop, **what):
    with desktop.lock:
        desktop.faults.add(Fault(**what))


@action
def clear_faults(desktop):
    with desktop.lock:
        desktop.faults.clear()


# Fusion


@action
def start_fusion(desktop, start_seconds=None, signed_out=False, environment=None, addin=True, wait=0):
    """`wait` is how many seconds it may take until the add-in listens; "ready" tells whether it does.

    With `addin` Fusion finds the add-in that an earlier run of the program has installed.
    """
    if addin:
        desktop.installation.install_addin()
    pid = desktop.fusion.start(start_seconds, signed_out, environment)
    return {"pid": pid, "ready": wait > 0 and desktop.fusion.wait_until_ready(wait)}


@action
def fusion_started(desktop):
    """Whether Fusion has come up, and runs whatever add-ins it found."""
    return {"started": desktop.fusion.request("started", {}).get("started", False)}


@action
def launch(desktop, launcher):
    """What the launcher in the simulated installation asks for."""
    return desktop.fusion.launch(launcher)


@action
def kill_fusion(desktop):
    return {"pids": desktop.fusion.kill_all()}


@action
def crash_fusion(desktop, unsaved=None):
    """`unsaved` names the documents of which Fusion leaves recovery files; by default all that have changes."""
    if unsaved is None:
        documents = desktop.fusion.request("documents", {}).get("documents", [])
        unsaved = [document["name"] for document in documents if document["modified"]]
    return {"pids": desktop.fusion.crash(unsaved)}


@action
def hang_fusion(desktop, how="frozen", seconds=600):
    """"frozen": the process stands still. "busy": its main thread works for that many seconds."""
    if how == "frozen":
        desktop.fusion.freeze()
    elif how == "busy":
        desktop.fusion.keep_busy(seconds)
    else:
        raise ValueError(f"can't hang {how!r}")


@action
def resume_fusion(desktop):
    desktop.fusion.resume()


# Windows


@action
def dialog(desktop, category, **changes):
    """Raises one of the dialogs in desktop/dialogs.py, with changes such as `title`, `texts`, `buttons`."""
    return {"hwnd": desktop.raise_dialog(category, **changes).hwnd}


@action
def open_window(desktop, title, className="Window", image="notepad.exe", **more):
    """A window of another program, which nobody but the user may touch."""
    return {"hwnd": desktop.open_foreign_window(title, className, image, **more).hwnd}


@action
def change_window(desktop, hwnd, **what):
    """{"hung": true} makes it stop answering, {"stubborn": true} ignore clicks and close requests."""
    desktop.change_window(hwnd, what)


@action
def close_window(desktop, hwnd):
    """It just goes, without being asked."""
    desktop.close_window(hwnd)


# The user


@action
def user(desktop, idle=None, works_on=False, click=None, type=None, close=None, hwnd=None, focus=None):
    """What the person at the machine does: stays away for `idle` seconds, or works on a window by hand.

    With `works_on` they go on with keyboard and mouse until the next call.
    """
    windows = desktop.windows
    with desktop.lock:
        windows.set_idle_seconds(None if works_on else idle or 0)
        if focus:
            windows.bring_to_front(windows.find(focus), inputs.USER)
    window = windows.find(hwnd)
    if click:
        inputs.click(desktop, window, window.control(click), inputs.USER)
    if type:
        inputs.type_text(desktop, window, type, inputs.USER)
    if close:
        inputs.close(desktop, window, inputs.USER)


@action
def notify(desktop, **notice):
    """What the agent's command-line tool asks for."""
    with desktop.lock:
        return {"status": "ok", "id": desktop.notices.notify(notice)["id"]}


@action
def answer_notice(desktop, button=None, id=None):
    """Presses a button of a notification, or closes it."""
    with desktop.lock:
        return {"answered": desktop.notices.answer(button, id)}


@action
def press_panel(desktop, button, id="fusion-tour", synthetic=False, call_back=True):
    """Presses a button of the tour's remote; "reply" is what the program answered to the call-back.

    Without `call_back` that gets lost, and only a poll tells of the press.
    """
    with desktop.lock:
        panel = desktop.notices.panels[id]
        event = panel.press(button, synthetic)
    return {"reply": panel.call_back(event) if call_back else None}


@action
def close_panel(desktop, id="fusion-tour"):
    """The user closes the remote without pressing any of its buttons."""
    with desktop.lock:
        del desktop.notices.panels[id]


@action
def clip_plays(desktop, file, pid):
    """What the simulated PowerShell tells."""
    with desktop.lock:
        desktop.clips.append((file, pid))


# The cloud


@action
def sign_in_to_cloud(desktop, client_id):
    """As if the user had approved that application: {"tokens": what the token service answers}."""
    with desktop.lock:
        return {"tokens": desktop.cloud.accounts.give_tokens(client_id)}


@action
def put_design(desktop, name=hub_designs.SAMPLE, **what):
    """An electronics design lies in the hub; see hub_designs.py. "urn" opens it."""
    with desktop.lock:
        return {"urn": hub_designs.put(desktop.installation.environment["ZURN_SIM_CLOUD"], name, **what).id}


@action
def expire_cloud_tokens(desktop):
    with desktop.lock:
        desktop.cloud.accounts.expire_tokens()


@action
def language(desktop, name):
    """Of Fusion's interface, such as "GermanLanguage"."""
    with desktop.lock:
        desktop.installation.set_option("userLanguage", name)


# Files


@action
def write_step(desktop, path, size=(5, 4, 1.5), mark=None, groups=()):
    """A chip of that size in mm, standing on the origin, with a round mark at (x, y) of its top if one is asked for.

    Each of the `groups` is a component beside it, with one thin body "Body1".
    """
    x, y, z = (length / 10 for length in size)
    rounds = [((mark[0] / 10, mark[1] / 10, z), (0, 0, 1), 0.02)] if mark else []
    chip = solids.Component("Chip")
    chip.bodies.append(solids.Body("Body", (-x / 2, -y / 2, 0), (x / 2, y / 2, z), rounds))
    for name in groups:
        group = chip.place(solids.Component(name)).component
        group.bodies.append(solids.Body("Body1", (-x / 4, -y / 4, 0.99 * z), (x / 4, y / 4, z)))
    step_files.write(path, chip)


# How the desktop is


@action
def settings(desktop, **changes):
    """Changes members of Desktop.settings."""
    unknown = changes.keys() - desktop.settings.keys()
    if unknown:
        raise ValueError(f"no setting {', '.join(sorted(unknown))}; there are {', '.join(desktop.settings)}")
    desktop.settings.update(changes)


@action
def monitors(desktop, monitors):
    """[{"left", "top", "width", "height", "dpi", "primary"}]"""
    with desktop.lock:
        desktop.windows.monitors = [Monitor(**monitor) for monitor in monitors]


@action
def browser(desktop, profiles=None, logins=None, pages=None, extension_installed=None, opens_links=None):
    """The user's browsers; see desktop/browser.py for the members."""
    with desktop.lock:
        state = desktop.browser
        state.profiles = state.profiles if profiles is None else profiles
        state.logins = state.logins if logins is None else logins
        state.pages = state.pages if pages is None else [Page(**page) for page in pages]
        state.opens_links = opens_links or state.opens_links
        if extension_installed is not None:
            state.extension_installed = extension_installed


def _state(desktop):
    return {
        "windows": [
            {**desktop.windows.record(w), "texts": w.texts, "controls": w.controls, "category": w.category}
            for w in desktop.windows
        ],
        "foreground": desktop.windows.foreground,
        "focusLog": desktop.windows.focus_log,
        "touched": desktop.touched,
        "answers": desktop.answers,
        "taskbar": desktop.taskbar,
        "pointer": desktop.pointer,
        "notices": desktop.notices.notices,
        "captions": desktop.notices.captions(),
        "panels": {id: {**p.shown, "state": p.state, "muted": p.muted} for id, p in desktop.notices.panels.items()},
        "clips": [{"file": file, "playing": state_of(pid) != "Z"} for file, pid in desktop.clips],
        "tabs": [{"url": t.url, "profile": t.profile, "clicked": t.clicked} for t in desktop.browser.tabs],
        "processes": desktop.fusion.processes(),
        "fusionLog": str(desktop.fusion.log),
    }
