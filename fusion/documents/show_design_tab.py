"""Brings one view of a design forward among documents of the same name.

    documentName   the design; the one in front when it is empty
    productType    "SchematicProductType" or "BoardProductType"

Answers whether it switched to a tab, and the name of the document in front.
"""

from open_design import open_tabs, product_type, show_tab

VIEWS = ("SchematicProductType", "BoardProductType", "DesignProductType")


def handle(app, args, action):
    active = app.activeDocument
    wanted = (args["documentName"] or (active.name if active else "")).lower()
    found = None
    if not (active and active.name.lower() == wanted and product_type(active) in VIEWS):
        found = next((document for document in open_tabs(app) if matches(document, wanted, args["productType"])), None)
    if found:
        show_tab(app, found)
    active = app.activeDocument
    return {
        "wanted": wanted,
        "tabType": args["productType"],
        "switchedTab": found is not None,
        "activeNow": active.name if active else None,
    }


def matches(document, name, kind):
    return document.name.lower() == name and product_type(document) == kind
