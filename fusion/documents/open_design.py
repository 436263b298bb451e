"""The electronics design that the arguments of a verb mean, for the modules that are sent to Fusion.

In Fusion a design's project, schematic, 2D board and 3D board are documents of their own, each in its own tab.
"""

from design_documents import design_to_read
from files_on_disk import opened_from
from meant import not_called_so, refuse_if_another_is_meant, verbs_design
from open_documents import KINDS, file_of, identity, plain_name
from refusals import Refused


def design_key(document):
    """Tells its design from all others, also after Fusion has started anew: by the file that it comes from."""
    file = file_of(document)
    return file.id if file else opened_from(document) or f"unsaved:{document.name}:{identity(document)}"


def asked_name(args):
    """What the caller calls the document that he means; None when he names none."""
    return args.get("documentId") or args.get("documentName") or args.get("expectDocument")


def asked_design(app, args, design_of=design_to_read):
    """{kind: document} of the design on which the verb works: that which the arguments name, else the one in front."""
    name = asked_name(args)
    document = verbs_design(app, name)
    if document:
        return by_kind(design_of(app, document))
    if name:
        raise Refused("wrong_document", f"No open design is named {name}", **not_called_so(app, name))
    front = app.activeDocument
    if not front:
        raise Refused("no_document", "No document is open")
    refuse_if_another_is_meant(app, front)
    raise Refused("not_an_electronics_design", f"{plain_name(front)} is no schematic, board or electronics design")


def told(document):
    """What every answer says of the document on which it worked."""
    return {"documentName": plain_name(document), "documentId": identity(document)}


def by_kind(design):
    return {KINDS[one]: document for one, document in design.items() if one in KINDS}
