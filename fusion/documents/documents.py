"""What Fusion has open, and pictures of it.

handle(app, args, action), by action:
  document_info          -> name, kind, productType, saved, modified, path, version, project of the document in front
  close_all_documents    see close_documents.py
  render_board_3d        see board_picture.py
  project_files          see design_files.py
  front_tab              -> index, name, kind of the tab in front; all None when that is no document's
  switch_tab             what front_tab answered: brings that tab forward again
"""

from board_picture import render_board_3d
from close_documents import close_all_documents
from design_files import document_kind, project_files
from open_design import Refused, file_of, path_of, product_type, show_tab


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
    return {
        "name": document.name,
        "kind": document_kind(document),
        "productType": product_type(document),
        "saved": file is not None,
        "modified": document.isModified,
        "path": file and path_of(file),
        "version": file and file.versionNumber,
        "project": file and file.parentProject.name,
    }


def front_tab(app, args):
    tabs, front = list(app.documents), app.activeDocument
    if front not in tabs:
        return {"index": None, "name": None, "kind": None}
    return {"index": tabs.index(front), "name": front.name, "kind": document_kind(front)}


def switch_tab(app, args):
    """The tab may have another index by now, when others were opened before it: its name and kind count too."""
    tabs = list(app.documents)
    fitting = [tab for tab in tabs if (tab.name, document_kind(tab)) == (args["name"], args["kind"])]
    if not fitting:
        raise Refused("not_open", f"{args['name']} isn't open any more")
    show_tab(app, min(fitting, key=lambda tab: abs(tabs.index(tab) - args["index"])))
    return {}


ACTIONS = {
    "close_all_documents": close_all_documents,
    "document_info": document_info,
    "front_tab": front_tab,
    "project_files": project_files,
    "render_board_3d": render_board_3d,
    "switch_tab": switch_tab,
}
