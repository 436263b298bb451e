"""Which open document a caller's name means. A name becomes a document here and nowhere else.

It is the one that he has called so last. Where he hasn't, and the name fits documents of more than one design, he is
refused, whichever is in front: that counts only for a caller who names nothing.
"""

import re

from .callers_work import DESIGN, caller_is_one, documents_of, kind, last_called, note_word
from .design_documents import design_of, is_electronics
from .files_on_disk import opened_from, stem_of
from .meant_without_name import told_apart, told_closed
from .open_documents import (
    ELECTRONICS,
    KINDS,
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
from .opened_by_verbs import is_opened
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
    kinds = (DESIGN, KINDS[MODEL]) if or_model else (DESIGN,)

    def find(asked):
        if asked:
            return next(iter(_of_one_design(app, asked, kinds)), None)
        front = app.activeDocument
        if front and kind(app, front) in kinds:
            return front
        others = [tab for tab in open_tabs(app) if product_type(tab) == or_only]
        return others[0] if len(others) == 1 else None

    return same_in_all_steps(app, name, find)


def find_document(app, name, of_type=None):
    """The open document that a caller wants to see, or None; one of the product type `of_type`, if there is any."""
    found = _of_types(app, name, [of_type]) if of_type else []
    found = found or _of_one_design(app, name)
    return app.activeDocument if app.activeDocument in found else next(iter(found), None)


def verbs_document(app, name, types=None):
    """The document of that name, and of one of these product types, on which the verb works. None without one.

    It is the one that the verb's first step found (verb_steps.py). A design's documents share its name: then the one in
    front is meant, if it is one of them.
    """

    def find(asked):
        found = _of_types(app, asked, types) if types else _of_one_design(app, asked)
        if len(found) > 1 and app.activeDocument not in found:
            raise _ambiguous(app, asked, found)
        return app.activeDocument if app.activeDocument in found else next(iter(found), None)

    return same_in_all_steps(app, name, find)


def _of_types(app, name, types):
    """Of the design that the name means, also by its project, the documents of these product types."""
    kinds = {DESIGN if one in ELECTRONICS else KINDS.get(one) for one in types}
    kinds |= {DESIGN} if MODEL in types else set()  # whose 3D board it may be
    found = _of_one_design(app, name, kinds)
    design = design_of(app, found[0]).values() if found else []
    return [one for one in found if product_type(one) in types] or [one for one in design if product_type(one) in types]


def find_to_close(app, name):
    """The one document that the name fits, or all of the one design: first its project, which may take others along."""
    return sorted(_of_one_design(app, name), key=lambda document: product_type(document) != PROJECT)


def not_called_so(app, name):
    """What a refusal tells where no open document has the name: {openDocuments, candidates?, _hint}.

    The candidates are those that answers call so otherwise: by their file, its path or its id, or by their tab's title.
    What is called so is of a kind that the verb doesn't know.
    """
    tabs, word = open_tabs(app), str(name).strip()
    named = {"openDocuments": [plain_name(tab) for tab in tabs]}
    noted = last_called(word, [DESIGN]) or last_called(word)
    closed = noted if noted and not documents_of(app, noted) else None
    for tab in tabs:
        if word in (plain_name(tab), identity(tab)) and not is_put_aside(tab):
            return {**named, **told_closed(closed, _OTHER_KIND.format(plain_name(tab), kind_of(tab)))}
    if candidates := [told_apart(app, tab) for tab in tabs if _is_called_otherwise(tab, word)]:
        return {**named, "candidates": candidates, "_hint": _HINT}
    return {**named, **told_closed(closed, "Pass a name that openDocuments lists.")}


def _is_called_otherwise(document, word):
    file = file_of(document)
    ids = (file.id, file.versionId) if file else ()
    stem = re.sub(r"\.\w+$", "", word.replace("\\", "/").split("/")[-1])
    is_its_id = word in ids or word.endswith(f":{identity(document)}")
    is_its_file = loosely(stem) in (loosely(plain_name(document)), stem_of(opened_from(document) or ""))
    return is_its_id or word == document.name or is_its_file


def _of_one_design(app, name, kinds=None):
    """The open documents that the caller means by a name; all are of one design, or of one library or enclosure.

    What he has called so last counts, but for a library or an enclosure beside a design that a verb has opened. A verb
    that only knows some `kinds` passes over the others, which he still means where any will do.
    """
    name = name.strip()
    documents = [tab for tab in open_tabs(app) if not kinds or kind(app, tab) in kinds]
    if with_id := [document for document in documents if identity(document) == name]:
        return with_id
    called = _called([document for document in documents if not is_put_aside(document)], name)
    is_exact = bool(called) and plain_name(called[0]) == name
    noted, design = last_called(name, kinds, is_exact), last_called(name, [DESIGN], is_exact)
    if design and DESIGN in (kinds or [DESIGN]) and any(map(is_opened, documents_of(app, design))):
        noted = design
    found = _callers_own(app, name, noted, called) if noted else _without_rivals(app, name, called)
    latest = last_called(name)
    is_passed_over = latest and latest.kind not in (kinds or [latest.kind]) and documents_of(app, latest)
    if found and not is_passed_over:
        note_word(app, found[0], name)
    return found


def _called(documents, name):
    exactly = [document for document in documents if plain_name(document) == name]
    return exactly or [document for document in documents if loosely(plain_name(document)) == loosely(name)]


def _without_rivals(app, name, called):
    """Of what nobody has `called` so before, a library or an enclosure is no rival of a design."""
    found = [document for document in called if is_electronics(app, document)] or called
    design = design_of(app, found[0]).values() if found else []
    if any(document not in design for document in found):
        raise _ambiguous(app, name, found)
    return found


def _callers_own(app, name, noted, called):
    """What is still open of the `noted` design, under the name that he knows.

    Refuses where only others are `called` so by now, which he can't know, and where several agents may be the caller:
    then nobody knows whose the one is.
    """
    still_open = documents_of(app, noted)
    design = design_of(app, still_open[0]).values() if still_open else []
    names = {loosely(name), loosely(noted.first_name)}  # not what it was saved as since
    own = [one for one in design if loosely(plain_name(one)) in names and not is_put_aside(one)]
    others = [document for document in called if document not in own]
    if others and (noted.is_over or not own):
        candidates = [told_apart(app, one) for one in open_tabs(app) if one in design or one in others]
        closed = told_closed(None if still_open else noted, _HINT)
        raise Refused("ambiguous_document", _ANOTHER.format(name), candidates=candidates, **closed)

    def is_rival(one):
        if all(map(is_opened, (one, *own))):  # by verbs
            return kind(app, one) == noted.kind
        note = last_called(name, [kind(app, one)])
        return kind(app, one) in (DESIGN, noted.kind) or note and one in documents_of(app, note)

    if not caller_is_one() and any(map(is_rival, others)):
        raise _ambiguous(app, name, [document for document in open_tabs(app) if document in own + others])
    return own


def _ambiguous(app, name, found):
    return several_fit("document", name, [told_apart(app, document) for document in found], _HINT)
