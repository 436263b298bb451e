"""Which tab is in front, so that it can be brought forward again.

  front_tab    -> index, name, kind of its document; all None when it shows none
  switch_tab   index, name, kind
"""

from open_design import Refused, is_named, kind_of, open_tabs, product_type, show_tab

LIBRARIES = ("ElectronLibraryProductType", "ElectronicsLibraryProductType")


def document_kind(document):
    return kind_of(document) or ("library" if product_type(document) in LIBRARIES else "other")


def front_tab(app, args):
    tabs, front = open_tabs(app), app.activeDocument
    if front not in tabs:
        return {"index": None, "name": None, "kind": None}
    return {"index": tabs.index(front), "name": front.name, "kind": document_kind(front)}


def switch_tab(app, args):
    """The tab may have another index by now, when others were opened before it: its name and kind count too."""
    tabs = open_tabs(app)
    fitting = [tab for tab in tabs if is_named(tab, args["name"]) and document_kind(tab) == args["kind"]]
    if not fitting:
        raise Refused("not_open", f"{args['name']} isn't open any more")
    show_tab(app, min(fitting, key=lambda tab: abs(tabs.index(tab) - args["index"])))
    return {}
