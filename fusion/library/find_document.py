"""Tells whether an open document is kept in a Fusion hub.

handle(app, {"name", "withOpen"?}, action) -> {"name", "matched", "inHub", "open"?}
`open` are the first open documents.
"""

from open_documents import Refused, find_document, open_tabs

_MOST_NAMES = 8


def handle(app, args, action):
    try:
        document = find_document(app, args["name"] or "")
    except Refused as refused:
        return refused.answer
    found = {"name": document and document.name, "matched": document is not None, "inHub": _is_in_hub(document)}
    if args.get("withOpen"):
        found["open"] = [one.name for one in open_tabs(app)][:_MOST_NAMES]
    return found


def _is_in_hub(document):
    try:
        return document is not None and document.dataFile is not None
    except Exception:  # Fusion raises for a document that was never saved.
        return False
