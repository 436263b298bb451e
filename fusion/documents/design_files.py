"""The documents and cloud files that make up a design.

  project_files   expectDocument or project (else the design in front) ->
                  name, project, modifiedAt, open (true), front: the tab in front as front_tab tells it, files:
                  one row for each open document, then one for each other cloud file of that name:
                  {kind, name, open, saved, modified?, tab?, path?, version?, modifiedAt?, createdAt?}
"""

import contextlib

from document_tabs import document_kind, front_tab
from open_design import (
    Refused,
    document_named,
    file_of,
    kind_of,
    neighbouring_tabs,
    open_tabs,
    partner,
    path_of,
    plain_name,
    same_design,
)

KINDS_OF_FILES = {"fprj": "project", "fsch": "schematic", "fbrd": "board", "f3d": "model"}


def project_files(app, args):
    front = app.activeDocument
    name = args.get("expectDocument") or args.get("project") or (front and front.name)
    anchor = document_named(app, name)
    if not anchor:
        names = sorted({document.name for document in open_tabs(app)})
        raise Refused("not_open", f"No open design is named {name}", open=names)
    documents = documents_of_design(app, anchor)
    rows = [open_row(tab, document) for tab, document in enumerate(open_tabs(app)) if document in documents]
    first = next(filter(None, map(file_of, documents)), None)
    if first:
        add_cloud_files(rows, plain_name(anchor), first.parentFolder)
    return {
        "name": plain_name(anchor),
        "files": rows,
        "modifiedAt": max((row["modifiedAt"] for row in rows if row.get("modifiedAt")), default=None),
        "open": True,
        "project": first and first.parentProject.name,
        "front": front_tab(app, args),
    }


def documents_of_design(app, anchor):
    """Its open documents, in the order of their tabs; none of another design that has the same name."""
    found = {kind: partner(app, anchor, kind) for kind in KINDS_OF_FILES.values()}
    design = {kind: document for kind, document in found.items() if document}
    # What was added to a saved design has no file yet, and only its tab tells where it belongs.
    for other in neighbouring_tabs(app, anchor):
        its_own = same_design(app, other) if plain_name(other) == plain_name(anchor) and kind_of(other) else {}
        if all(design.get(kind, document) == document for kind, document in its_own.items()):
            design |= its_own
    return [document for document in open_tabs(app) if document == anchor or document in design.values()]


def open_row(tab, document):
    file = file_of(document)
    row = {
        "kind": document_kind(document),
        "name": document.name,
        "open": True,
        "saved": file is not None,
        "modified": document.isModified,
        "tab": tab,
    }
    return {**row, "path": path_of(file), "version": file.versionNumber} if file else row


def add_cloud_files(rows, name, folder):
    """What the cloud knows goes into the row of the document that is open from that file, or into a new row."""
    for file in folder.dataFiles:
        if file.name != name:
            continue
        path = path_of(file)
        row = next((row for row in rows if row.get("path") == path), None)
        if row is None:
            kind = KINDS_OF_FILES.get(file.fileExtension, "other")
            row = {"kind": kind, "name": name, "open": False, "saved": True, "path": path}
            rows.append(row)
        row["version"] = file.latestVersionNumber
        for key, date in (("modifiedAt", "dateModified"), ("createdAt", "dateCreated")):
            with contextlib.suppress(RuntimeError):
                seconds = getattr(file, date)
                row[key] = int(seconds) if seconds else None
