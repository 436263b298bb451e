"""How many solid bodies the design in front shows, and the volume of their boxes together in mm³.

A component counts once for each of its occurrences. -1 bodies: they could not be counted.
"""

MM_PER_CM = 10  # Fusion's own unit is the centimetre


def volume(box):
    low, high = box.minPoint, box.maxPoint
    sides = (high.x - low.x, high.y - low.y, high.z - low.z)
    return abs(sides[0] * sides[1] * sides[2]) * MM_PER_CM**3


def count(root):
    components = [root, *(occurrence.component for occurrence in root.allOccurrences)]
    volumes = [volume(body.boundingBox) for component in components for body in component.bRepBodies]
    return {"bodies": len(volumes), "bboxMm3": round(sum(volumes), 2)}


try:
    result = count(app.activeProduct.rootComponent)
except Exception:
    result = {"bodies": -1, "bboxMm3": 0}
