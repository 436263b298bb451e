"""Which open document a caller's name means. A name becomes a document here and nowhere else.

It is the one that he has called so last. Where he hasn't, and the name fits documents of more than one design, he is
refused, whichever is in front: that counts only for a caller who names nothing.
"""

import re

from .callers_work import DESIGN, called_so, caller_is_one, documents_of, kind, last_called, note_word
from .design_documents import design_of, is_electronics
from .files_on_disk import opened_from, stem_of
from .meant_without_name import told_apart, told_closed
from .open_documents import (
    LIBRARIES,
    MODEL,
    PROJECT,
    file_of,
    identity,
    is_put_aside,
    kind_of,
    loosely,
    open_tabs,
    plain_name,
    product_type,
)
from .refusals import Refused, several_fit
from .verb_steps import same_in_all_steps

_HINT = "Pass the documentId of the one that you mean in place of its name."
_OTHER_KIND = "'{}' is open as a {}, on which this verb doesn't work. fusion_save_to_cloud saves any kind."
_ANOTHER = "The design that you have called '{}' isn't open under that name any more, but another one is."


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
    of_kind = _of_one_design(app, name, lambda document: product_type(document) == kind, kind in LIBRARIES)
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
        found = _of_one_design(app, asked, may_be, bool(kinds) and set(kinds) <= set(LIBRARIES))
        if not found and (others := _of_one_design(app, asked)):  # such as the project that was opened
            found = list(filter(may_be, design_of(app, others[0]).values()))
        if len(found) > 1 and app.activeDocument not in found:
            raise _ambiguous(app, asked, found)
        return app.activeDocument if app.activeDocument in found else next(iter(found), None)

    return same_in_all_steps(app, name, find)


def find_to_close(app, name):
    """The one document that the name fits, or all of the one design: first its project, which may take others along."""
    return sorted(_of_one_design(app, name), key=lambda document: product_type(document) != PROJECT)


def not_called_so(app, name):
    """What a refusal tells where no open document has the name: {openDocuments, candidates?, _hint}.

    The candidates are those that answers call so otherwise: by their file, its path or its id, or by their tab's title.
    What is called so is of a kind that the verb doesn't know.
    """
    tabs = open_tabs(app)
    named = {"openDocuments": [plain_name(tab) for tab in tabs]}
    for tab in tabs:
        if str(name).strip() in (plain_name(tab), identity(tab)) and not is_put_aside(tab):
            return {**named, "_hint": _OTHER_KIND.format(plain_name(tab), kind_of(tab))}
    candidates = [told_apart(app, tab) for tab in tabs if _is_called_otherwise(tab, str(name).strip())]
    if not candidates:
        closed = last_called(str(name).strip(), DESIGN, True)
        return {**named, **told_closed(closed, "Pass a name that openDocuments lists.")}
    return {**named, "candidates": candidates, "_hint": _HINT}


def _is_called_otherwise(document, word):
    file = file_of(document)
    ids = (file.id, file.versionId) if file else ()
    stem = re.sub(r"\.\w+$", "", word.replace("\\", "/").split("/")[-1])
    is_its_id = word in ids or word.endswith(f":{identity(document)}")
    is_its_file = loosely(stem) in (loosely(plain_name(document)), stem_of(opened_from(document) or ""))
    return is_its_id or word == document.name or is_its_file


def _of_one_design(app, name, may_be=None, only_libraries=False):
    """The open documents that the caller means by a name, of those that `may_be` meant; all are of one design."""
    name = name.strip()
    documents = [document for document in open_tabs(app) if may_be is None or may_be(document)]
    if with_id := [document for document in documents if identity(document) == name]:
        return with_id
    documents = [document for document in documents if not is_put_aside(document)]
    found = _without_rivals(app, name, _called(documents, name))
    found = _callers_own(app, name, documents, found, may_be is None, only_libraries) or found
    if not found:
        return []
    design = design_of(app, found[0]).values()
    if any(document not in design for document in found):
        raise _ambiguous(app, name, found)
    note_word(app, found[0], name)
    return found


def _called(documents, name):
    exactly = [document for document in documents if plain_name(document) == name]
    return exactly or [document for document in documents if loosely(plain_name(document)) == loosely(name)]


def _without_rivals(app, name, found):
    """Libraries and 3D designs give way to a design, unless the caller has called only them so."""
    designs = [document for document in found if is_electronics(app, document)]
    others = [document for document in found if document not in designs]
    if not (designs and others):
        return found

    def are_his(documents):
        noted = [last_called(name, kind(app, one), plain_name(one) == name) for one in documents]
        return any(note and not note.is_over for note in noted)

    if not are_his(others) or are_his(designs):
        return designs
    if not caller_is_one():
        raise _ambiguous(app, name, found)
    return others


def _callers_own(app, name, documents, found, is_any_kind, only_libraries):
    """Those of `documents` that he has called so before; none when he hasn't. `found` are called so now.

    Refuses where the name fits another design by now, which he can't know, and where several agents may be the caller:
    then nobody knows whose the one is. A library or an enclosure that he has never called so is such another one, too.
    """
    found_kind, is_exact = kind(app, found[0]) if found else DESIGN, bool(found) and plain_name(found[0]) == name
    noted = _note_meant(app, name, found_kind, is_exact, only_libraries)
    if not noted and found and is_any_kind:  # his library or enclosure of that name
        noted = next(iter(called_so(name)), None)
    if not noted:
        return []
    still_open = documents_of(app, noted)
    design = design_of(app, still_open[0]).values() if still_open else []
    names = {loosely(name), loosely(noted.first_name)}  # not what it was saved as since
    called = [document for document in design if loosely(plain_name(document)) in names]
    own = [document for document in documents if document in called]
    others = [document for document in found if document not in own]
    if called and not own and noted.kind != found_kind:  # the verb is for what the design doesn't have
        return []
    if others and not own:
        candidates = [told_apart(app, one) for one in documents if one in design or one in others]
        closed = told_closed(None if still_open else noted, _HINT)
        raise Refused("ambiguous_document", _ANOTHER.format(name), candidates=candidates, **closed)
    if any(kind(app, one) == noted.kind for one in others) and not caller_is_one():
        raise _ambiguous(app, name, [document for document in documents if document in own + others])
    return own


def _note_meant(app, name, found_kind, is_exact, only_libraries):
    """His last note under that name, for something of that kind; a library or an enclosure is no rival of a design."""
    noted = last_called(name, found_kind, is_exact)
    design = None if found_kind == DESIGN or only_libraries else last_called(name, DESIGN, is_exact)
    return design if design and (not noted or documents_of(app, design)) else noted


def _ambiguous(app, name, found):
    return several_fit("document", name, [told_apart(app, document) for document in found], _HINT)
