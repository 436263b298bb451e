"""Brings one view of a design forward among documents of the same name.

    documentName   the design; the one in front when it is empty
    productType    "SchematicProductType" or "BoardProductType"

Answers whether it switched to a tab, and the name of the document in front.
"""

from open_design import open_tabs, plain_name, product_type, show_tab

VIEWS = ("SchematicProductType", "BoardProductType", "DesignProductType")


def handle(app, args, action):
    active = app.activeDocument
    wanted = (args["documentName"] or (plain_name(active) if active else "")).lower()
    found = None
    if not (active and is_named(active, wanted) and product_type(active) in VIEWS):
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
    return is_named(document, name) and product_type(document) == kind


def is_named(document, name):
    """In whatever letter case."""
    return name in (document.name.lower(), plain_name(document).lower())
