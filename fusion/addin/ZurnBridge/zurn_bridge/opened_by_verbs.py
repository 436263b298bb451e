"""What verbs have opened, as against what a person has, and what they have closed.

For the add-in and for the modules that are sent to it, which bring this file along.
"""

import re
import time

from .clock import SPEED
from .kept_in_fusion import kept_in_fusion
from .open_documents import identity

_MOST_CLOSED = 50

_noted = kept_in_fusion(
    "opened_by_verbs",
    opened=set(),  # ids
    made=set(),  # ids of the program's own scratch, as against copies of a caller's files
    closed=[],  # (name, file, moment), the latest last
)


def note_opened(documents):
    _noted.opened.update(map(identity, documents))


def is_opened(document):
    """A verb has; what it has merely shown is still a person's."""
    return identity(document) in _noted.opened


def note_made(document):
    _noted.made.add(identity(document))


def is_made(document):
    """The program began it, whatever has become of it."""
    return identity(document) in _noted.made


def note_closed(name, file):
    _noted.closed.append((name, file, time.time()))
    del _noted.closed[:-_MOST_CLOSED]


def told_closed(name):
    """For the end of a refusal: that a verb, or the program by itself, has closed what a caller asks for. Else ""."""
    wanted = name.strip().casefold()
    for closed, file, moment in reversed(_noted.closed):
        if wanted in (closed.casefold(), re.sub(r"\s+v\d+$", "", closed.casefold())):
            seconds = round((time.time() - moment) * SPEED)
            origin = f"; it came from {file}" if file else ""
            return f". '{closed}' was closed {seconds} s ago, by a verb or as idle{origin}"
    return ""
