"""Closing documents. Every command that closes one does it here, so that nobody's work goes without a copy."""

import contextlib

from . import design_views
from .open_documents import open_tabs, plain_name
from .replies import CommandFailed
from .unsaved_copies import leaving_copies

discarding = None  # the name under which Fusion may be told "Don't Save" at this moment; read by the server's threads


def close(app, document):
    """Closes it without a question, and returns its name. Documents of its design may go with a drawing or project."""
    name = plain_name(document)
    with leaving_copies(app, [document, *design_views.rest_of_circuit(app, document)]):
        with _being_discarded(app, document):
            if not document.close(False):
                raise CommandFailed(f"Fusion did not close '{name}'.", "close_refused")
    return name


def ask_and_close(app, document):
    """Fusion asks about the changes. Whoever answers that they may go still finds them in the copy."""
    with leaving_copies(app, [document]):
        document.close(True)


@contextlib.contextmanager
def _being_discarded(app, document):
    """Around closing a document that holds no work. Should Fusion ask all the same, its prompt tells only a name."""
    global discarding
    work = [other for other in open_tabs(app) if other != document and other.isModified]
    has_namesake = any(_names_in_prompts(other) & _names_in_prompts(document) for other in work)
    discarding = None if has_namesake else document.name
    try:
        yield
    finally:
        discarding = None


def _names_in_prompts(document):
    """With and without its version, in whatever letter case."""
    return {document.name.casefold(), plain_name(document).casefold()}
