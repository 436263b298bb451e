"""Drawings on this machine's disk, looked at before Fusion gets them.

For one that it can't read Fusion shows an error box, behind which everybody waits until somebody answers it.
"""

import os
from xml.parsers import expat

from .eagle_copy import unpacked
from .refusals import Refused
from .replies import CommandFailed

OPENING = "Document.newDesignFromLocal "
CONTENTS = {"brd": "board", "sch": "schematic", "lbr": "library"}
HINT = "Fusion was not asked to open it. Fetch or export the file again: a download may have broken off."


def refuse_unreadable(path):
    extension = os.path.splitext(path)[1].lower().lstrip(".")
    plain = extension.removeprefix("f")  # Fusion's own form is an archive around the same
    why = plain in CONTENTS and os.path.isfile(path) and fault_of(path, plain)
    if why:
        raise CommandFailed(f"{path} can't be opened: {why}.", "unreadable_design", HINT)


def fault_of(path, extension):
    try:
        data = unpacked(path, extension)
        if not data.strip():
            return "it is empty"
        if data.lstrip().startswith(b"(kicad"):
            return "it is a KiCad file, and Fusion reads EAGLE's"
        return None if holds(data, ("eagle", "drawing", CONTENTS[extension])) else f"it holds no {CONTENTS[extension]}"
    except expat.ExpatError as error:
        return f"it breaks off, or is no EAGLE file ({error})"
    except Refused:
        return "it is an archive without a drawing"


def holds(data, wanted):
    """Whether the XML is whole and has that path of elements. A tree of a large board would take much memory."""
    path, found = [], []
    parser = expat.ParserCreate()

    def begin(name, attributes):
        path.append(name)
        if tuple(path) == wanted:
            found.append(name)

    parser.StartElementHandler = begin
    parser.EndElementHandler = lambda name: path.pop()
    parser.Parse(data, True)
    return bool(found)
