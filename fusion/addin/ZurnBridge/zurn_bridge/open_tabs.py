"""Fusion's open documents and their tabs, for the add-in and for the modules that are sent to it."""

TAB_SECONDS = 3


def open_tabs(app):
    """The documents that the user sees. Fusion also lists those that it holds open invisibly, for others' sake."""
    return [document for document in app.documents if document.isVisible]


def product_type(document):
    """Of the document's first product; "" when it has none, as while Fusion still opens it."""
    try:
        return document.products.item(0).productType
    except Exception:
        return ""


def file_of(document):
    """The document's file in the cloud, or None when it was never saved there."""
    return document.dataFile if document.isSaved else None


def plain_name(document):
    """Without the version that Fusion puts behind the name of a saved document.

    Each file of a design has its own version, and another one after the next save.
    """
    file = file_of(document)
    return file.name if file else document.name


def switch_to_tab(app, document, wait_until):
    """Whether the document came to the front. activate() alone can leave another tab on the screen."""
    for counted in (open_tabs(app), list(app.documents)):  # Fusion may count its invisible documents too
        app.executeTextCommand(f"UI.SwitchToTab {counted.index(document)}")
        if wait_until(lambda: app.activeDocument == document, TAB_SECONDS):
            return True
    return False
