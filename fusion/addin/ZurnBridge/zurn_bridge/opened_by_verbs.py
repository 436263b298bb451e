"""What verbs have opened, as against what a person has.

For the add-in and for the modules that are sent to it, which bring this file along.
"""

from .kept_in_fusion import kept_in_fusion
from .open_documents import identity

_noted = kept_in_fusion(
    "opened_by_verbs",
    opened=set(),  # ids
    made=set(),  # ids of the program's own scratch, as against copies of a caller's files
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
