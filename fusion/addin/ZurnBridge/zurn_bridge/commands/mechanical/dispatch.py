"""The files by which a write runs once, or is known never to have run.

The add-in creates a dispatch's claim before it begins; the program creates it when it gives the dispatch up. Only one
of them can. The result is left beside the claim, for a program that didn't get the answer.
"""

import contextlib
import os
import re

from ... import folders
from ...replies import CommandFailed


def id_in(args):
    given = args["_dispatch"].get("dispatchId") if isinstance(args["_dispatch"], dict) else None
    if not isinstance(given, str) or not re.fullmatch(r"[0-9a-f]{32}", given):  # it names files
        raise CommandFailed("dispatchId must be 32 hexadecimal digits.", "bad_args")
    return given


def folder():
    return os.path.join(folders.journal_folder(), "dispatch")


def claim(dispatch_id, facts):
    """Raises CommandFailed unless this call, and no other, may run the dispatch."""
    path = os.path.join(folder(), f"{dispatch_id}.claim")
    try:
        folders.make(folder())
        create(path, {"state": "claimed", **facts})
    except OSError as error:
        if isinstance(error, FileExistsError) and error.filename == path:
            raise CommandFailed("The dispatch was given up, or has run already.", "dispatch_taken") from None
        raise CommandFailed(f"The dispatch could not be claimed: {error}", "dispatch_unavailable") from None


def create(path, content):
    file = open(path, "x", encoding="utf-8")
    try:
        with file:
            folders.write_to_disk(file, content)
    except OSError:
        with contextlib.suppress(OSError):
            os.remove(path)  # it would say that the operation has begun
        raise


def leave_result(dispatch_id, result):
    folders.write_json(os.path.join(folder(), f"{dispatch_id}.result.json"), result)
