"""The tab in which the user at his desk may be at work."""

from . import opened_by_verbs
from .design_documents import design_of
from .open_documents import identity, plain_name
from .replies import CommandFailed


def users_tab(app):
    """The documents of the design in front, if a person has opened any of it; else none."""
    front = app.activeDocument
    design = list(design_of(app, front).values()) if front else []
    return [] if all(map(opened_by_verbs.is_opened, design)) else design


def refuse_to_take(app, args, design, why):
    """He would lose it in the middle of his work. `args` tell with userAtWork whether he is, and may name it by its id.

    `why` tells in the refusal what isn't done, and why.
    """
    is_named = any(identity(document) in args.values() for document in design)
    if args.get("userAtWork") is True and not is_named and any(document in design for document in users_tab(app)):
        raise CommandFailed(
            f"'{plain_name(design[0])}' was not {why}",
            "user_at_work",
            "If it is the one that you mean, pass its documentId.",
            documentName=plain_name(design[0]),
            documentId=identity(design[0]),
        )
