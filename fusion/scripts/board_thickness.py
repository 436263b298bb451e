"""Prints the extent of the 3D board's own body in millimetres: "FR4 40.0000 30.0000 1.5700", or "FR4 none"."""

import adsk.core
import adsk.fusion

MM_PER_CM = 10  # Fusion's own unit is the centimetre


def extents(body):
    low, high = body.boundingBox.minPoint, body.boundingBox.maxPoint
    return [(high.x - low.x) * MM_PER_CM, (high.y - low.y) * MM_PER_CM, (high.z - low.z) * MM_PER_CM]


design = adsk.fusion.Design.cast(adsk.core.Application.get().activeProduct)
boards = [
    extents(body)
    for occurrence in (design.rootComponent.allOccurrences if design else ())
    for body in occurrence.bRepBodies
    if body.isSolid and body.name.lower() == "board"
]
largest = max(boards, key=lambda size: size[0] * size[1], default=None)
print("FR4", " ".join(f"{length:.4f}" for length in largest) if largest else "none")
