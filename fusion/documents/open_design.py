"""The documents of an open electronics design, by their kinds: what several modules in Fusion need.

In Fusion a design's project, schematic, 2D board and 3D board are documents of their own, each in its own tab.
"""

from open_documents import (
    LIBRARIES,
    Refused,
    bring_forward,
    callers_name,
    design_of,
    file_of,
    find_design,
    identity,
    in_front,
    open_tabs,
    opened_from,
    plain_name,
    product_type,
    wait_until,
)

KINDS = {
    "EcadDesignProductType": "project",
    "SchematicProductType": "schematic",
    "BoardProductType": "board",
    "DesignProductType": "model",
}


def kind_of(document):
    """"project", "schematic", "board", "model", or None for anything else."""
    return KINDS.get(product_type(document))


def design_key(document):
    """Tells its design from all others, also after Fusion has started anew: by the file that it comes from."""
    file = file_of(document)
    return file.id if file else opened_from(document) or f"unsaved:{document.name}:{identity(document)}"


def document_kind(document):
    return kind_of(document) or ("library" if product_type(document) in LIBRARIES else "other")


def path_of(file):
    """Where a file lies in the cloud, as "Project/folder/name.fsch"; None while the cloud is out of reach."""
    try:
        parts = [f"{file.name}.{file.fileExtension}"]
        folder = file.parentFolder
        while folder and not folder.isRoot:
            parts.insert(0, folder.name)
            folder = folder.parentFolder
        return "/".join([file.parentProject.name, *parts])
    except RuntimeError:
        return None


def asked_design(app, args, careful=False):
    """{kind: document} of the design that `documentName` or `expectDocument` names, else of the one in front.

    A `careful` caller is about to save or close it: then a name that fits two designs is refused.
    """
    name = args.get("documentName") or args.get("expectDocument")
    document = find_design(app, name, careful)
    if document:
        return same_design(app, document)
    if name:
        named = [tab.name for tab in open_tabs(app)]
        raise Refused("wrong_document", f"No open design is named {name}", openDocuments=named)
    front = app.activeDocument
    if not front:
        raise Refused("no_document", "No document is open")
    raise Refused("not_an_electronics_design", f"{front.name} is no schematic, board or electronics design")


def same_design(app, document):
    """{kind: document} of the open documents that make up a design with this one."""
    return {KINDS[one]: other for one, other in design_of(app, document).items() if one in KINDS}


def partner(app, document, kind):
    """The document of that kind in the same design; None when it isn't open."""
    return same_design(app, document).get(kind)
