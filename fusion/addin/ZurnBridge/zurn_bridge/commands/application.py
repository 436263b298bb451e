"""What Fusion has open, and closing it.

    get_app_state        activeDocument, activeWorkspace, productType, isElectronics, documents [row]
    document_info        activeDocument, openDocuments [row]
    activate_document    name, productType? (among documents of one name) -> activeDocument, activeWorkspace,
                         productType
    close_document       name? (else the active one), save?, saveToClose? -> closed: its name
    note_as_opened       name: the document in front, which the program has just opened from a file
    close_untouched_copy name -> closed: a document of that name that is still as it was opened
    close_all_documents  save? -> closed [name], saved [name], wouldPrompt [name]: changes that nobody decided about

A row: name, isSaved (it has a place in the cloud), isModified, modified, isCloudDocument, productType, asOpened (its content
was noted, and no change has been found so far).

Closing never loses changes that the caller did not give up. close_document closes an unchanged document at once. For a
changed one, save true saves it in place first, and save false drops the changes. With saveToClose true nothing is
dropped either: Fusion shows its own question, the answer says save_prompt_shown, and the document closes, or stays, as
that question is answered. A document whose content is still as it was noted counts as unchanged, whatever Fusion says.
"""

from .. import arguments, as_opened, documents, eagle
from ..replies import AnswerFirst, CommandFailed, success

SAVED_BEFORE_CLOSE = "velquin: saved before close"


def rows(app):
    return [{**documents.row(document), "asOpened": as_opened.is_noted(document)} for document in app.documents]


def has_changes(app, document):
    return document.isModified and not as_opened.is_untouched(app, document)


def get_app_state(app, args):
    state = documents.state(app)
    state["isElectronics"] = state["productType"] in documents.ELECTRONICS
    state["documents"] = rows(app)
    return success(state)


def document_info(app, args):
    active = app.activeDocument
    return success(
        {
            "activeDocument": active.name if active else None,
            "openDocuments": rows(app),
        }
    )


def activate_document(app, args):
    kind = arguments.text(args, "productType", default=None)
    documents.bring_forward(app, documents.find(app, arguments.text(args, "name"), kind))
    return success(documents.state(app))


def close_document(app, args):
    name = arguments.text(args, "name", default=None)
    document = documents.find(app, name) if name else documents.active(app)
    if args.get("save") is not True and has_changes(app, document):
        if args.get("saveToClose") is True:
            return AnswerFirst(prompt_shown(document), lambda: document.close(True))
        if args.get("save") is not False:
            raise CommandFailed(
                f"'{document.name}' has unsaved changes.",
                "unsaved_changes",
                "Pass save true to save it in place first, or save false to lose the changes.",
            )
    if document.isModified and args.get("save") is True:
        save_in_place(document)
    return success({"closed": close(document)})


def note_as_opened(app, args):
    name = arguments.text(args, "name")
    document = documents.active(app)
    # An older tab of that name may hold the user's changes; the one that has just opened is the last.
    is_newest = documents.named(app, name)[-1:] == [document]
    if not is_newest or document.isSaved or documents.product_type(document) not in eagle.FORMS:
        raise CommandFailed(f"The document in front is no fresh copy of '{name}'.", "not_just_opened")
    as_opened.note(app, document)
    return success({"noted": document.name})


def close_untouched_copy(app, args):
    name = arguments.text(args, "name")
    for document in documents.named(app, name):
        if as_opened.is_untouched(app, document):
            return success({"closed": close(document)})
    raise CommandFailed(f"No open document '{name}' is still as it was opened.", "no_untouched_copy")


def close(document):
    """Closes without a question; returns the name that it had."""
    name = document.name
    if not document.close(False):
        raise CommandFailed(f"Fusion did not close '{name}'.", "close_refused")
    return name


def save_in_place(document):
    if not document.isSaved:
        raise CommandFailed(
            f"'{document.name}' was never saved, so it has no place to be saved to.",
            "not_saved_yet",
            "fusion_save_to_cloud gives it a name and a folder.",
        )
    if not document.save(SAVED_BEFORE_CLOSE):
        raise CommandFailed(f"Fusion did not save '{document.name}'.", "save_failed")


def prompt_shown(document):
    return CommandFailed(
        f"'{document.name}' has unsaved changes: Fusion asks whether to save them.", "save_prompt_shown"
    ).answer


def close_all_documents(app, args):
    closed, saved, would_prompt, failed = [], [], [], []
    for document in list(app.documents):
        name = document.name
        changed = has_changes(app, document)
        if changed and not (args.get("save") is True and document.isSaved):
            would_prompt.append(name)
            continue
        try:
            if changed:
                save_in_place(document)
                saved.append(name)
            closed.append(close(document))
        except (CommandFailed, RuntimeError) as error:
            failed.append(f"{name}: {error}")
    data = {"closed": closed, "saved": saved, "wouldPrompt": would_prompt}
    if failed:
        raise CommandFailed("; ".join(failed), "close_failed", data=data)
    return success(data)


COMMANDS = {
    "get_app_state": get_app_state,
    "document_info": document_info,
    "activate_document": activate_document,
    "close_document": close_document,
    "note_as_opened": note_as_opened,
    "close_untouched_copy": close_untouched_copy,
    "close_all_documents": close_all_documents,
}
