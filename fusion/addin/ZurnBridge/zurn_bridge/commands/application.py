"""What Fusion shows and has open.

    get_app_state      activeDocument, activeWorkspace, productType, isElectronics,
                       documents [{name, isSaved, isModified, isCloudDocument, productType}]
"""

from .. import documents
from ..replies import success


def get_app_state(app, args):
    active = app.activeDocument
    kind = documents.product_type(active)
    return success(
        {
            "activeDocument": active.name if active else None,
            "activeWorkspace": documents.workspace(app),
            "productType": kind,
            "isElectronics": kind in documents.ELECTRONICS,
            "documents": [documents.row(document) for document in app.documents],
        }
    )


COMMANDS = {"get_app_state": get_app_state}
