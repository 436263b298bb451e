"""The simulated Fusion: a process that runs the add-ins and owns the documents."""

import os
import signal
import sys
import threading

import addins
import clock
from addin_port import stand_before_addin
from adsk.base import use_session
from adsk.core import Application
from adsk.events import EventArgs
from desktop_requests import DesktopRequests
from link import DesktopLink
from main_thread import MainThread
from mcp_server import McpSwitch
from preferences import Preferences
from session import Session, UserInfo
from windows import Windows


def connect_desktop():
    """None when Fusion runs on its own."""
    return DesktopLink() if os.environ.get("ZURN_SIMULATED_DESKTOP") else None


def start_up(session):
    """On the main thread, as in Fusion: it answers nothing until its add-ins run."""
    session.windows.show_main("Autodesk Fusion")
    clock.sleep(float(os.environ.get("ZURN_SIM_FUSION_START_SECONDS") or 8))
    session.wait_for_sign_in()
    session.new_design()
    running = addins.start_addins()
    session.started = True
    Application.get().startupCompleted.fire(EventArgs())
    return running


def end_when_told(session):
    """On a thread of its own: Python's signal handlers wait for the main thread, which may wait for its next task."""
    signal.sigwait({signal.SIGTERM})
    if not session.started:
        os._exit(0)  # Nothing is open yet, and the main thread may still wait for the sign-in.
    session.main_thread.end()


def main():
    signal.pthread_sigmask(signal.SIG_BLOCK, {signal.SIGTERM})  # for all threads, which are started from here
    link = connect_desktop()
    windows = Windows(link)
    main_thread = MainThread(windows.wait_while_blocked)
    signed_out = os.environ.get("ZURN_SIM_FUSION_SIGNED_OUT") == "1"
    session = Session(main_thread, windows, None if signed_out else UserInfo())
    use_session(session)
    mcp = McpSwitch(session, link)
    session.preferences = Preferences(windows, session.options, mcp.follow)
    if link:
        requests = DesktopRequests(session)
        link.on_request(requests.answer)
        link.on_input(requests.input)
        stand_before_addin(link, session.company)
    mcp.follow(session.options.read())
    threading.Thread(target=end_when_told, args=[session], daemon=True).start()
    running = start_up(session)
    main_thread.run_until_ended()
    addins.stop_addins(running)
    # An add-in may have left threads behind; Fusion ends all the same.
    sys.stdout.flush()
    os._exit(0)


if __name__ == "__main__":
    main()
