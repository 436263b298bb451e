"""The documents and cloud files that make up a design.

  project_files   expectDocument (else the design in front), orOther? true: a library or a 3D design will do, too ->
                  name, documentId, project, modifiedAt, open (true), files: one row for each open document, then
                  one for each other cloud file of that name:
                  {kind, name, open, saved, modified?, tab?, path?, version?, modifiedAt?, createdAt?}
"""

import contextlib

from cloud_places import path_of
from design_documents import design_to_read
from meant import handed_out, verbs_design, verbs_document
from open_design import asked_name
from open_documents import file_of, identity, kind_of, open_tabs, plain_name
from refusals import Refused

KINDS_OF_FILES = {"fprj": "project", "fsch": "schematic", "fbrd": "board", "f3d": "model"}


def project_files(app, args):
    name = asked_name(args)
    anchor = verbs_design(app, name)
    if not anchor and args.get("orOther") is True:
        anchor = verbs_document(app, name) if name else app.activeDocument
    if not anchor:
        front, names = app.activeDocument, sorted({plain_name(document) for document in open_tabs(app)})
        raise Refused("not_open", f"No open design is named {name or front and plain_name(front)}", open=names)
    documents = design_to_read(app, handed_out(app, args, anchor)).values()
    rows = [open_row(document, tab) for tab, document in enumerate(open_tabs(app)) if document in documents]
    first = next(filter(None, map(file_of, documents)), None)
    if first:
        add_cloud_files(rows, plain_name(anchor), first.parentFolder)
    return {
        "name": plain_name(anchor),
        "documentId": identity(anchor),
        "files": rows,
        "modifiedAt": max((row["modifiedAt"] for row in rows if row.get("modifiedAt")), default=None),
        "open": True,
        "project": first and first.parentProject.name,
    }


def open_row(document, tab=None):
    file = file_of(document)
    row = {
        "kind": kind_of(document),
        "name": plain_name(document),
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
