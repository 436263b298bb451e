"""Saves an open electronics design in place, as new versions of its files in the cloud.

handle(app, {documentName or expectDocument (else the design in front), comment, edited?}) ->
  saved        False when nothing was unsaved
  design       the design's name
  files        [{kind, name, path}] that were saved
  versions     {kind: {before, after}} of the design's open documents
  warnings     what has changed, too, and wasn't saved, since its file has a newer version than the one that is open
  linkedBoard  the name of the design's board, None when no board is open

`edited` is the kind of the drawing that a verb has just changed for its caller: where that can't be saved, nothing is.
"""

import json

from cloud_places import path_of
from design_documents import design_of, is_electronics
from files_on_disk import cloud_file
from front_tab import wait_until
from meant import find_document, not_called_so, works_on
from open_design import asked_design, asked_name
from open_documents import (
    covered_by_saving,
    identity,
    kept_from_covering,
    newer_version,
    plain_name,
    refuse_to_cover_newer,
)
from refusals import Refused
from verb_steps import used_document

DEFAULT_COMMENT = "velquin: saved"
UPLOAD_SECONDS = 60


def handle(app, args, action):
    try:
        name = None if args.get("edited") else asked_name(args)  # else the verb names it by its id, and not the caller
        meant = name and find_document(app, name)  # which may be a library or an enclosure of the caller's
        if meant and not is_electronics(app, meant):
            raise Refused("wrong_document", f"No open design is named {name}", **not_called_so(app, identity(meant)))
        design = asked_design(app, args, design_of)
        with works_on(app, used_document(app), asked_name(args)):
            return save_design(app, design, args.get("comment") or DEFAULT_COMMENT, name, args.get("edited"))
    except Refused as refused:
        return refused.answer


def save_design(app, design, comment, asked, edited):
    """`design` is {kind: document}, of which the caller may have `asked` for one by its id."""
    view = design.get("model")
    is_view = view and not view.isSaved and len(design) > 1  # Fusion makes a 3D board when somebody shows it
    documents = {kind: document for kind, document in design.items() if not (is_view and document == view)}
    name = plain_name(next(iter(documents.values())))
    if not all(document.isSaved for document in documents.values()):
        hint = "fusion_save_to_cloud {documentId, name, projectName} gives it one."
        for document in documents.values():
            if not document.isSaved and (file := cloud_file(app, document)):
                args = json.dumps({"documentId": identity(document)})
                hint = f"It corrects {path_of(file)}: fusion_save_to_cloud {args} tells what is there by now."
        raise Refused("not_saved_yet", f"{name} was never saved, so it has no place to be saved to", _hint=hint)
    changed = [kind for kind, document in documents.items() if document.isModified]
    # Whoever saves the sheet doesn't mean the old board over the corrected one.
    older = [kind for kind in changed if newer_version(documents[kind])]
    changed = [kind for kind in changed if kind not in older]
    for kind in older:
        if kind == edited or identity(documents[kind]) == asked or not changed:
            refuse_to_cover_newer(documents[kind])
    before = {kind: version(document) for kind, document in documents.items()}
    if_covered = {kind: covered_by_saving(documents[kind]) for kind in older}
    for kind in changed:
        if documents[kind].isModified:  # saving one document can save the others with it
            save(documents[kind], kind, comment)
    # Fusion uploads after it has answered; the new version shows when that is done.
    wait_until(lambda: all(version(documents[kind]) > before[kind] for kind in changed), UPLOAD_SECONDS)
    after = {kind: version(document) for kind, document in documents.items()}
    warnings = [  # Fusion may have saved it all the same
        kept_from_covering(documents[kind]) if documents[kind].isModified else covered
        for kind, covered in if_covered.items()
    ]
    answer = {
        "success": True,
        "saved": bool(changed),
        "design": name,
        "documentId": identity(next(iter(documents.values()))),
        "files": [file_row(kind, documents[kind].dataFile) for kind in changed],
        "versions": {kind: {"before": before[kind], "after": after[kind]} for kind in documents},
        "linkedBoard": plain_name(documents["board"]) if "board" in documents else None,
    }
    if warnings:
        answer["warnings"] = warnings
    missing = [kind for kind in changed if kind in ("schematic", "board") and after[kind] == before[kind]]
    if missing:
        answer["success"] = answer["saved"] = False
        answer["errorCode"] = "readback_mismatch"
        answer["error"] = f"Fusion reported {name} as saved, but its {' and '.join(missing)} got no new version"
        answer["_hint"] = "Fusion may still be uploading: look at the versions again before closing the design."
    elif is_view and view.isModified:
        answer["_hint"] = "All but the 3D board is saved. fusion_save_to_cloud with its documentId gives that a file."
    elif not (changed or older):
        answer["_hint"] = "Fusion reports nothing unsaved in this design."
    return answer


def save(document, kind, comment):
    try:
        saved = document.save(comment)
    except RuntimeError as error:
        raise Refused("save_failed", f"Fusion did not save the {kind} of {plain_name(document)}: {error}") from None
    if not saved:
        raise Refused("save_failed", f"Fusion did not save the {kind} of {plain_name(document)}")


def version(document):
    return document.dataFile.latestVersionNumber


def file_row(kind, file):
    return {"kind": kind, "name": file.name, "path": path_of(file)}
