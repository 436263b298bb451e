"""What Fusion has open, and closing it.

    get_app_state        compare? -> activeDocument, activeWorkspace, productType, isElectronics, documents [row]
    document_info        compare?, usersTab? -> activeDocument, openDocuments [row], invisibleChanges (whether a
                         document without a tab has changes); with usersTab true also usersTab [documentId]: the
                         design in front, if a person has opened any of it
    activate_document    name, productType? (among documents of one name), comesBack? true: it is the user's tab after a
                         verb that only looked -> activeDocument, activeWorkspace, productType
    note_opened          documentId of what has come up for the caller's verb between its steps; files? {productType:
                         path}, of which Fusion has just made that design, and nobody has changed it -> documentId,
                         documentName; with files also earlierCopies, as earlier_copies.py tells
    note_opening         the caller has asked for a design that isn't open yet, or that the program can't open
    meant_library        for steps that go to the library in front: refuses when their caller means another one
    close_document       documentId or name (else the one in front), save?, saveToClose?, userAtWork?, fromCaller? ->
                         closed: its name; saved [name]. A name closes the whole design that bears it, and so does its
                         project, or a caller who names nothing. With userAtWork true the user's tab only closes by its
                         documentId
    close_all_documents  save?, force? -> closed [name], saved [name], wouldPrompt [name]: changes that nobody decided
                         about. While there are any, nothing is saved or closed; with force true, for whoever ends
                         Fusion all the same, what has a place is saved
    copy_work            -> copied [name]: for whoever ends Fusion, copies of all unsaved work
    end_turn             id: the verb's steps are over, and the user's tab comes back

A row: name, isSaved (it has a place in the cloud), isModified, modified, isCloudDocument, productType, documentId,
bridgeMade (it began as the program's scratch), asOpened (its content was noted, and no change has been found so far;
with compare true, up to now), openedFrom (the file of which it is a copy, or null), fileIsNewer (which
holds something else by now), title (what Fusion's window and its prompts call it); with compare true, or its documentId
there, also holdsWork: whether closing it would lose anything, and newerVersion: the newest one in the cloud if that
came after it.

Closing never loses work that the caller did not give up. close_document closes a document without work at once
(unsaved_work.py tells). For another, save true saves it in place first, and save false drops the changes, if the
document is named by its documentId: a name fits what somebody else calls his own. With saveToClose true Fusion shows
its own question, the answer says save_prompt_shown, and the document closes, or stays, as that question is answered.
Whatever is dropped leaves a copy (unsaved_copies.py).
"""

import contextlib

from .. import (
    arguments,
    closing,
    design_views,
    documents,
    front_tab,
    opened_by_verbs,
    unsaved_copies,
    unsaved_work,
)
from ..design_documents import design_of, is_view
from ..files_on_disk import is_older_than_file, opened_from
from ..front_tab import bring_forward, wait_until
from ..meant import note_awaited, note_closed, note_work, refuse_if_another_is_meant
from ..open_documents import (
    BOARD,
    ELECTRONICS,
    LIBRARIES,
    PROJECT,
    SCHEMATIC,
    identity,
    kind_of,
    newer_version,
    open_tabs,
    plain_name,
    product_type,
    refuse_to_cover_newer,
)
from ..replies import AnswerFirst, CommandFailed, Refused, success
from ..users_tab import refuse_to_take, users_tab
from .earlier_copies import replace_by_import

DRAWINGS = (SCHEMATIC, BOARD)
SAVED_BEFORE_CLOSE = "velquin: saved before close"
SAVE_SECONDS = 10
STILL_CHANGED = "Of its design, these have unsaved changes and stay open: {}. What shall go, too, needs save false."
ONLY_ON_DISK = "Nothing of '{}' was saved to the cloud: it is kept in {}, from which it was opened."


def rows(app, args):
    return [row(app, document, args.get("compare") in (True, identity(document))) for document in open_tabs(app)]


def row(app, document, compare):
    compared = {}
    if compare:
        compared["holdsWork"] = unsaved_work.holds_work(app, document)
        with contextlib.suppress(RuntimeError):  # the cloud is out of reach
            compared["newerVersion"] = newer_version(document)
    return {
        **documents.row(document),
        **compared,
        "documentId": identity(document),
        "bridgeMade": opened_by_verbs.is_made(document),
        "asOpened": unsaved_work.is_as_opened(document) and not compared.get("holdsWork"),
        "openedFrom": opened_from(document),
        "fileIsNewer": is_older_than_file(document),
        "title": document.name,
    }


def get_app_state(app, args):
    state = documents.state(app)
    state["isElectronics"] = state["productType"] in ELECTRONICS
    state["documents"] = rows(app, args)
    return success(state)


def document_info(app, args):
    active = app.activeDocument
    data = {
        "activeDocument": plain_name(active) if active else None,
        "openDocuments": rows(app, args),
        "invisibleChanges": any(document.isModified and not document.isVisible for document in app.documents),
    }
    if args.get("usersTab") is True:
        data["usersTab"] = [identity(document) for document in users_tab(app)]
    return success(data)


def activate_document(app, args):
    kind = arguments.text(args, "productType", default=None)
    bring_forward(app, documents.find(app, arguments.text(args, "name"), kind))
    return success(documents.state(app))


def note_opened(app, args):
    document = documents.identified(app, arguments.text(args, "documentId"))
    design, told = design_of(app, document), {}
    opened_by_verbs.note_opened(design.values())
    if files := args.get("files"):
        told["earlierCopies"] = replace_by_import(app, design, files)
    return success({"documentId": identity(document), "documentName": plain_name(document), **told})


def note_opening(app, args):
    note_awaited()
    return success()


def meant_library(app, args):
    if product_type(documents.active(app)) in LIBRARIES:
        refuse_if_another_is_meant(app, app.activeDocument)
        note_work(app, app.activeDocument)
    return success()


def close_document(app, args):
    asked = arguments.text(args, "documentId", "name", "documentName", "expectDocument", default=None)
    is_callers = args.get("fromCaller") is True
    if not asked:
        refuse_if_another_is_meant(app, app.activeDocument)
    found = documents.find_to_close(app, asked) if asked else in_front(app, is_callers)
    halves, saved = [], []
    if product_type(found[0]) == PROJECT:  # It answers for the work in its halves.
        found, halves = found[:1], partners(app, found[0])
    document_id = identity(found[0])
    refuse_to_take(app, args, found + halves, "closed: the user is at work in it.")  # half done, it would be the newest
    if args.get("save") is True:
        saved = save_changed(app, found, halves)
    else:
        if args.get("saveToClose") is True:
            at_stake = [one for one in found if unsaved_work.holds_work(app, one)]
            if at_stake:
                return AnswerFirst(prompt_shown(at_stake[0]), lambda: ask_and_close(app, found))
        gives_changes_up = args.get("save") is False and asked == document_id
        if not gives_changes_up:
            for document in found:
                refuse_to_leave_work(app, document)
                refuse_to_lose_work(app, document)
    from_disk = [one for one in found + halves if args.get("save") is True and not one.isSaved and opened_from(one)]
    hint = " ".join(ONLY_ON_DISK.format(plain_name(one), opened_from(one)) for one in from_disk)
    others = design_views.rest_of_circuit(app, found[0])
    views = [view for one in found for view in design_of(app, one).values() if is_view(view)]
    halves += [view for view in views if view not in found + halves and not unsaved_work.holds_work(app, view)]
    names = [closing.close(app, one) for one in found + halves if one.isValid]  # one may take others along
    note_closed(document_id)
    if args.get("save") is False and (left := still_changed(app, others)):
        hint = STILL_CHANGED.format(left)
    return success({"closed": names[0], "saved": saved}, documentId=document_id, **({"_hint": hint} if hint else {}))


def in_front(app, is_callers):
    """A caller who names nothing means his design, of which the schematic or the board is in front."""
    front = app.activeDocument
    if not is_callers or product_type(front) not in DRAWINGS:
        return [front]
    project = design_of(app, front).get(PROJECT)
    return [project] if project else [front, *partners(app, front)]


def save_changed(app, found, halves):
    """Saves all that has changed in place, or nothing of it; the names of what was saved."""
    changed = [one for one in found if unsaved_work.holds_work(app, one)]
    changed += [one for one in halves if not is_view(one) and unsaved_work.holds_work(app, one)]
    for document in changed:
        refuse_to_cover_newer(document)
    names = [plain_name(document) for document in changed]
    for document in changed:
        if document.isModified:  # saving one can save the others with it
            save_in_place(document)
    return names


def partners(app, document):
    """Its design's drawings and their 3D board. A saved 3D design of that name may be another thing."""
    design = design_of(app, document).values()
    return [one for one in design if one != document and (is_view(one) or product_type(one) in DRAWINGS)]


def ask_and_close(app, found):
    for document in found:
        if document.isValid:
            closing.ask_and_close(app, document)


def refuse_to_leave_work(app, document):
    """Closing one document of a design can take the others along."""
    if unsaved_work.serves_work(app, document):
        design = [document, *design_views.rest_of_circuit(app, document)]
        saves = "document" if all(one.isSaved for one in design) else "to_cloud"
        raise CommandFailed(
            f"The design of '{plain_name(document)}' has unsaved changes.",
            "unsaved_changes",
            f"fusion_save_{saves} saves all of it. To lose the changes, pass save false with each documentId: "
            f"{still_changed(app, design)}.",
        )


def still_changed(app, design):
    """What of it holds unsaved work, as "schematic 18f5...": Fusion carries changes from one half over to the other."""
    changed = [one for one in design if one.isValid and one.isModified and unsaved_work.holds_work(app, one)]
    return ", ".join(f"{kind_of(one)} {identity(one)}" for one in changed)


def refuse_to_lose_work(app, document):
    if unsaved_work.holds_work(app, document):
        to_save = "Pass save true to save it in place" if document.isSaved else "fusion_save_to_cloud gives it a place"
        raise CommandFailed(
            f"'{plain_name(document)}' has unsaved changes, which may be a person's.",
            "unsaved_changes",
            f"{to_save} first. To lose the changes, pass save false with this documentId.",
            documentName=plain_name(document),
            documentId=identity(document),
        )


def save_in_place(document):
    if not document.isSaved:
        raise CommandFailed(
            f"'{plain_name(document)}' was never saved, so it has no place to be saved to.",
            "not_saved_yet",
            "fusion_save_to_cloud gives it a name and a folder.",
        )
    # Fusion can say yes and save nothing: then closing would lose the changes.
    if not (document.save(SAVED_BEFORE_CLOSE) and wait_until(lambda: not document.isModified, SAVE_SECONDS)):
        raise CommandFailed(f"Fusion did not save '{plain_name(document)}'.", "save_failed")


def prompt_shown(document):
    return CommandFailed(
        f"'{plain_name(document)}' has unsaved changes: Fusion asks whether to save them.", "save_prompt_shown"
    ).answer


@contextlib.contextmanager
def noting_failure(failed, name):
    try:
        yield
    except (Refused, RuntimeError) as error:
        failed.append(f"{name}: {error}")


def close_all_documents(app, args):
    force = args.get("force") is True
    tabs = [(document, plain_name(document)) for document in open_tabs(app)]  # a closed one has no name any more
    changed = [(document, name) for document, name in tabs if unsaved_work.holds_work(app, document)]
    to_save = [(document, name) for document, name in changed if args.get("save") is True and document.isSaved]
    would_prompt = [name for document, name in changed if (document, name) not in to_save]
    closed, saved, failed = [], [], []
    if not force:
        for document, name in to_save:
            with noting_failure(failed, name):
                refuse_to_cover_newer(document)
    if force or not (would_prompt or failed):
        for document, name in to_save:
            with noting_failure(failed, name):
                save_in_place(document)
                saved.append(name)
    # Nothing closes before all is saved: it may take other documents of its design along.
    if not (would_prompt or failed):
        for document, name in tabs:
            with noting_failure(failed, name):
                if document.isValid and not unsaved_work.serves_work(app, document):
                    refuse_to_lose_work(app, document)
                    closing.close(app, document)
                if not document.isValid:
                    closed.append(name)
    data = {"closed": closed, "saved": saved, "wouldPrompt": would_prompt}
    if failed:
        raise CommandFailed("; ".join(failed), "close_failed", data=data)
    return success(data)


def copy_work(app, args):
    copies = unsaved_copies.copy_work(app, open_tabs(app))
    unsaved_copies.note_copies(copies)
    return success({"copied": [copy.name for copy in copies]})


def end_turn(app, args):
    front_tab.end_turn(app, args["id"])
    return success()


COMMANDS = {
    "get_app_state": get_app_state,
    "document_info": document_info,
    "activate_document": activate_document,
    "note_opened": note_opened,
    "note_opening": note_opening,
    "meant_library": meant_library,
    "close_document": close_document,
    "close_all_documents": close_all_documents,
    "copy_work": copy_work,
    "end_turn": end_turn,
}
