"""How many solid bodies the design in front shows, and the volume of their boxes together in mm³.

A component counts once for each of its occurrences. -1 bodies: they could not be counted.
"""

MM_PER_CM = 10  # Fusion's own unit is the centimetre


def handle(app, args, action):
    try:
        root = app.activeProduct.rootComponent
        components = [root, *(occurrence.component for occurrence in root.allOccurrences)]
        volumes = [volume(body.boundingBox) for component in components for body in component.bRepBodies]
    except Exception:  # no 3D design, or one that Fusion still opens
        return {"bodies": -1, "bboxMm3": 0}
    return {"bodies": len(volumes), "bboxMm3": round(sum(volumes), 2)}


def volume(box):
    low, high = box.minPoint, box.maxPoint
    return abs((high.x - low.x) * (high.y - low.y) * (high.z - low.z)) * MM_PER_CM**3
