"""What Fusion has open, and pictures of it.

handle(app, args, action), by action:
  asked_design           expectDocument or documentName (else the design in front) -> name, documentId, design, and
                         documentName: its board's
  design_to_save         the same of the document that is saved under that name; design is None for other documents
  document_info          -> name, kind, saved, modified, path?, version?, project of the document in front
  render_board_3d        see board_picture.py
  project_files          see design_files.py
"""

from board_picture import render_board_3d
from design_documents import is_electronics
from design_files import open_row, project_files
from meant import find_document, handed_out
from open_design import asked_design, asked_name, design_key
from open_documents import file_of, identity, plain_name
from refusals import Refused


def handle(app, args, action):
    if action not in ACTIONS:
        return {"success": False, "errorCode": "unknown_action", "error": action}
    try:
        return {"success": True, **ACTIONS[action](app, args)}
    except Refused as refused:
        return refused.answer


def document_info(app, args):
    document = app.activeDocument
    if not document:
        raise Refused("no_document", "No document is open")
    file = file_of(document)
    return {**open_row(document), "project": file and file.parentProject.name}


def design_to_save(app, args):
    name = asked_name(args)
    document = find_document(app, name) if name else app.activeDocument  # as the add-in's save_to_cloud finds it
    if not document or not is_electronics(app, document):
        return {"design": None}
    return design_name(app, {"documentId": identity(document)})


def design_name(app, args):
    design = asked_design(app, args)
    document = handed_out(app, args, next(iter(design.values())))
    board = design.get("board", document)
    names = {"name": plain_name(document), "documentId": identity(document), "documentName": plain_name(board)}
    return {**names, "design": design_key(board)}  # as answers about the board have it


ACTIONS = {
    "asked_design": design_name,
    "design_to_save": design_to_save,
    "document_info": document_info,
    "project_files": project_files,
    "render_board_3d": render_board_3d,
}
