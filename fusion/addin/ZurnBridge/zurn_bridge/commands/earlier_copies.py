"""What is made again takes the place of what it was.

    replace_earlier  documentId of a drawing that was opened from `file`, which the program had written anew ->
                     earlierCopies [{documentId, name}]

What was opened from that file before is closed, unless somebody has changed it or keeps it in the cloud. Then it stays,
is listed, and gets a name of its own as far as Fusion allows that: the old one means the new document from now on.
"""

from .. import arguments, as_opened, closing, documents
from ..design_documents import design_of
from ..open_documents import full_path
from ..replies import success


def replace_earlier(app, args):
    document = documents.identified(app, arguments.text(args, "documentId"))
    staying = replace(app, document, full_path(arguments.text(args, "file")))
    return success({"earlierCopies": staying})


def replace(app, document, path):
    staying = []
    for earlier in as_opened.of_kind(app, documents.product_type(document)):
        if earlier == document or documents.opened_from(earlier) != path:
            continue
        beside = [one for one in design_of(app, earlier).values() if one not in (earlier, document)]
        if is_untouched(app, earlier) and not any(as_opened.holds_work(app, one) for one in beside):
            for one in [one for one in beside if is_unsaved_3d(one)] + [earlier]:
                closing.close(app, one)
            continue
        if earlier.name == document.name:
            rename(app, [earlier, *beside])
        staying.append({"documentId": documents.identity(earlier), "name": earlier.name})
    documents.bring_forward(app, document)
    return staying


def is_untouched(app, document):
    return not document.isSaved and not as_opened.differs_from_file(app, document)


def is_unsaved_3d(document):
    return documents.product_type(document) == documents.MODEL and not document.isSaved


def rename(app, design):
    """Its documents keep one name, by which they find each other."""
    taken = {document.name for document in documents.open_tabs(app)}
    name, number = f"{design[0].name} (earlier)", 2
    while name in taken:
        name, number = f"{design[0].name} (earlier {number})", number + 1
    for document in design:
        if not document.isSaved:  # else its name is its file's
            document.name = name


COMMANDS = {"replace_earlier": replace_earlier}
