"""What Fusion shows in front: a picture of its viewport, and how many bodies the design has.

handle(app, args, action) -> document, productType; bodies or bodiesError, for a design; ok, path or viewportError
    path    where the picture goes

A component that is placed twice counts twice.
"""

import adsk.fusion
from open_documents import plain_name

WIDTH, HEIGHT = 1600, 1000


def handle(app, args, action):
    document, product = app.activeDocument, app.activeProduct
    answer = {
        "document": plain_name(document) if document else None,
        "productType": product.productType if product else None,
    }
    design = adsk.fusion.Design.cast(product)
    if design:
        try:
            answer["bodies"] = count_bodies(design.rootComponent)
        except Exception as error:
            answer["bodiesError"] = str(error)[:80]
    if app.activeViewport:
        try:
            answer["ok"] = app.activeViewport.saveAsImageFile(args["path"], WIDTH, HEIGHT)
            answer["path"] = args["path"] if answer["ok"] else None
        except Exception as error:
            answer["viewportError"] = str(error)[:100]
    return answer


def count_bodies(root):
    return root.bRepBodies.count + sum(occurrence.component.bRepBodies.count for occurrence in root.allOccurrences)
