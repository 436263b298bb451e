"""Which open document a caller's name means. A name becomes a document here and nowhere else.

A name that fits documents of more than one design is refused, whichever is in front: that counts only for a caller who
names nothing.
"""

import re

from .cloud_places import told
from .design_documents import design_of, is_electronics
from .open_documents import (
    MODEL,
    PROJECT,
    file_of,
    identity,
    kind_of,
    open_tabs,
    opened_from,
    plain_name,
    product_type,
)
from .refusals import several_fit
from .verb_steps import same_in_all_steps

_HINT = "Pass the documentId of the one that you mean in place of its name."


def verbs_design(app, name=None, or_model=False, or_only=None):
    """A document of the electronics design on which the verb works: the one that its first step found (verb_steps.py).

    That step finds the design that the caller names, else the one in front. None when no open design has that name, or
    none is in front. With `or_model` a 3D design by itself is one, too. With a library or something else in front, the
    only open document of the product type `or_only` is meant.
    """

    def may_be(document):
        return is_electronics(app, document) or or_model and product_type(document) == MODEL

    def find(asked):
        if asked:
            return next(iter(_of_one_design(app, asked, may_be)), None)
        front = app.activeDocument
        if front and may_be(front):
            return front
        others = [tab for tab in open_tabs(app) if product_type(tab) == or_only]
        return others[0] if len(others) == 1 else None

    return same_in_all_steps(app, name, find)


def find_document(app, name, kind=None):
    """The open document that a caller wants to see; only one of the product type `kind`, if there is any. Or None."""
    of_kind = _of_one_design(app, name, lambda document: product_type(document) == kind)
    found = of_kind or _of_one_design(app, name)
    return app.activeDocument if app.activeDocument in found else next(iter(found), None)


def verbs_document(app, name, kinds=None):
    """The document of that name, and of one of these product types, on which the verb works. None without one.

    It is the one that the verb's first step found (verb_steps.py). A design's documents share its name: then the one in
    front is meant, if it is one of them.
    """

    def may_be(document):
        return not kinds or product_type(document) in kinds

    def find(asked):
        found = _of_one_design(app, asked, may_be)
        if not found and (others := _of_one_design(app, asked)):  # such as the project that was opened
            found = list(filter(may_be, design_of(app, others[0]).values()))
        if len(found) > 1 and app.activeDocument not in found:
            raise _ambiguous(app, asked, found)
        return app.activeDocument if app.activeDocument in found else next(iter(found), None)

    return same_in_all_steps(app, name, find)


def find_to_close(app, name):
    """The one document that the name fits, or all of the one design: first its project, which may take others along."""
    return sorted(_of_one_design(app, name), key=lambda document: product_type(document) != PROJECT)


def _of_one_design(app, name, may_be=lambda document: True):
    """The open documents that a caller's name fits, of those that `may_be` meant."""
    meant = [document for document in open_tabs(app) if may_be(document)]
    found = _named(meant, name)
    if found:
        design = design_of(app, found[0]).values()
        others = [one for one in _formerly_named(meant, name) if one not in found and one not in design]
        if others or any(document not in design for document in found):
            raise _ambiguous(app, name, found + others)
    return found


def _formerly_named(documents, name):
    """Those that had this name, with its version, before they were saved again: a caller may still call them so."""
    asked = re.fullmatch(r"(.+) v(\d+)", name.strip().rstrip("*").strip())

    def had_it(document):
        shown = re.search(r" v(\d+)$", document.name)
        return shown and plain_name(document) == asked[1] and int(shown[1]) > int(asked[2])

    return list(filter(had_it, documents)) if asked else []


def _named(documents, name):
    """Callers write a `documentId`, or the name as they saw it: with the version, or with the "*" of unsaved changes.

    Or as their file has it, which is opened with "_" for its blanks: then "amp v2" is amp_v2, and no "amp". In other
    letter case, or with a version that has passed since, a name counts only where nothing fits as it is.
    """
    wanted = name.strip().rstrip("*").strip()
    in_any_case = wanted.casefold()
    versioned = re.fullmatch(r"(.+?)\s+v(\d+)", in_any_case)

    def has_id(document):
        return identity(document) == wanted

    def has_name(document):
        return _spellings(wanted) & {document.name, plain_name(document)}

    def had_that_version(document):
        """Else "amp v2" is another design than amp, such as one that was closed."""
        file = versioned and file_of(document)
        return file and file.name.casefold() == versioned[1] and file.latestVersionNumber >= int(versioned[2])

    def fits_somehow(document):
        names = {document.name.casefold(), plain_name(document).casefold()}
        return _spellings(in_any_case) & names or had_that_version(document)

    for fits in (has_id, has_name, fits_somehow):
        found = list(filter(fits, documents))
        if found:
            return found
    return []


def _spellings(name):
    return {name, name.replace(" ", "_")}


def _ambiguous(app, name, found):
    return several_fit("document", name, [told_apart(app, document) for document in found], _HINT)


def told_apart(app, document):
    file = file_of(document)
    return {
        "documentId": identity(document),
        "name": document.name,
        "kind": kind_of(document),
        **(told(file.parentFolder) if file else {"project": None, "folder": None}),
        "openedFrom": opened_from(document),
        "isModified": document.isModified,
        "inFront": document == app.activeDocument,
    }
