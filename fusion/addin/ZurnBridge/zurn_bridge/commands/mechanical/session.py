"""This run of the add-in. A write that was meant for an earlier one is never carried out."""

import contextlib
import os
import uuid

from ... import folders
from ...replies import CommandFailed

ID = uuid.uuid4().hex  # the add-in's modules are read afresh at each start

_transactions = {
    "verified": False,
    "backend": "PTransaction",
    "evidence": None,
    "scope": "one active Fusion Design; no document lifecycle, files or cloud effects",
}
_announcement_due = False


def announce(**abilities):
    """Tells the program the session, and what is known so far of what it can do."""
    global _announcement_due
    _transactions.update(abilities)
    _announcement_due = True
    announce_if_due()


def announce_if_due():
    """Never raises for the file: Windows replaces none that is being read, and the other commands do without it."""
    global _announcement_due
    if not _announcement_due:
        return
    announcement = {"protocol": "exe-journal-1", "pid": os.getpid(), "sessionId": ID, "transactions": _transactions}
    with contextlib.suppress(OSError):
        folders.write_json(os.path.join(folders.journal_folder(), "session.json"), announcement)
        _announcement_due = False


def require(session_id):
    if session_id != ID:
        hint = "Fusion or its add-in has started anew: fusion_mech_capabilities names the session."
        raise CommandFailed("The operation was meant for another session of the add-in.", "session_mismatch", hint)
