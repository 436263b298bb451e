"""Closes the open documents, without losing what the caller didn't give up.

  close_all_documents   save?, discardUnsaved? (or force), includeScratch? (or closeUntitled) ->
                        closed [name], saved [name], keptOpen [{name, why}], remaining
"""

from open_design import kind_of, open_tabs, same_design, wait_until

SAVED_BEFORE_CLOSE = "velquin: saved before close"
SAVE_SECONDS = 10
BLANK_STAYS = "Fusion keeps one blank design open when the last document closes."


def close_all_documents(app, args):
    save = args.get("save") is True
    discard = any(args.get(name) is True for name in ("discardUnsaved", "force"))
    scratch = any(args.get(name) is True for name in ("includeScratch", "closeUntitled"))
    closed, saved, kept = [], [], []
    # Closing one document of a design can close the others with it. Its project goes last, and only when they may go.
    for document, name in sorted([(one, one.name) for one in open_tabs(app)], key=lambda row: is_project(row[0])):
        try:
            why = why_kept(document, save, discard, scratch) or why_needed(app, document) if document.isValid else None
            if not why and document.isValid:
                if document.isSaved and document.isModified and save:
                    save_in_place(document)
                    saved.append(name)
                if not document.close(False):
                    raise RuntimeError("it stays open")
        except RuntimeError as error:
            why = f"Fusion refused: {error}"
        if why:
            kept.append({"name": name, "why": why})
        else:
            closed.append(name)
    decided = "keptOpen lists what still needs a decision." if kept else "Everything asked was closed."
    return {
        "closed": closed,
        "saved": saved,
        "keptOpen": kept,
        "remaining": len(open_tabs(app)),
        "_hint": f"{decided} {BLANK_STAYS}",
    }


def is_project(document):
    return kind_of(document) == "project"


def why_needed(app, document):
    """None but for the project of a design in which unsaved changes stay open."""
    if is_project(document) and any(one.isModified for one in same_design(app, document).values() if one != document):
        return "its schematic or board stays open with unsaved changes"
    return None


def why_kept(document, save, discard, scratch):
    """None for a document that may be closed."""
    changed = document.isModified
    if document.isSaved:
        return "unsaved changes: pass save or discardUnsaved" if changed and not save and not discard else None
    if not scratch:
        return "scratch (never saved): pass includeScratch to close it"
    if changed and not discard:
        return "scratch with unsaved changes: pass discardUnsaved to lose them"
    if changed and not document.name.lower().startswith("untitled"):
        return "never saved and changed: Fusion would ask where to save it; save it with fusion_save_to_cloud first"
    return None


def save_in_place(document):
    """Fusion can say yes and save nothing: then closing would lose the changes."""
    if document.save(SAVED_BEFORE_CLOSE):
        wait_until(lambda: not document.isModified, SAVE_SECONDS)
    if document.isModified:
        raise RuntimeError("its changes were not saved")
