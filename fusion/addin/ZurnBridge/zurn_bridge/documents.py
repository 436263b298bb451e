"""Open documents: what they are, and bringing one forward."""

SCHEMATIC = "SchematicProductType"
BOARD = "BoardProductType"
PROJECT = "EcadDesignProductType"
DESIGN = "DesignProductType"
LIBRARIES = ("ElectronLibraryProductType", "ElectronicsLibraryProductType")
ELECTRONICS = (SCHEMATIC, BOARD, PROJECT)


def product_type(document):
    """Of the document's first product; "" when it has none, as while Fusion still opens it."""
    try:
        return document.products.item(0).productType
    except Exception:
        return ""


def data_file(document):
    """The document's file in the cloud, or None when it was never saved there."""
    return document.dataFile if document.isSaved else None


def row(document):
    changed = document.isModified
    return {
        "name": document.name,
        "isSaved": document.isSaved,
        "isModified": changed,
        "modified": changed,
        "isCloudDocument": data_file(document) is not None,
        "productType": product_type(document),
    }


def workspace(app):
    """The active workspace in English, whatever language Fusion speaks: callers look for words in it."""
    try:
        return app.executeTextCommand("DebugCommands.ActiveWorkspace").strip()
    except RuntimeError:
        return None
