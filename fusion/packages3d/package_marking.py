"""Puts a text on top of a package's body as real geometry: raised in white, or engraved.

mark(app, design, args) -> where the text lies, and why; lengths in cm but for the keys that end in Mm.
"""

import math

import adsk.core
import adsk.fusion

_TOP_BAND = 0.05  # of the whole height
_ROOM = 0.80  # of the face, so that a tenth stays free at each side
_WHY = {
    "band": f"top {_TOP_BAND:.0%} of whole-chip bbox excludes terminal tops that tie the body",
    "largestArea": "molded body top beats small terminal faces in the band",
    "longAxis": "text runs along the longest face axis for maximum room",
    "fit": "h = min(boxH/(1.35*lines), boxW/(0.75*maxChars)) - glyphs ~0.75h wide",
}


def mark(app, design, args):
    root = design.rootComponent
    boxes = [body.boundingBox for body in root.bRepBodies]
    low = min(box.minPoint.z for box in boxes)
    high = max(box.maxPoint.z for box in boxes)
    band = high - _TOP_BAND * (high - low)
    face = _top_face(root, band)
    text = _FittedText(root.sketches.add(face), face, args["etch"], args["etchHeightMm"])
    text.fit()
    # The face is read first: a cut makes it smaller, and Fusion may then no longer know it.
    record = {
        "chipBBox": {"min": [round(low, 5), 0, 0], "maxZ": round(high, 5)},
        "chipBBoxZ": {"min": round(low, 5), "max": round(high, 5)},
        "topBandZ": round(band, 5),
        "topFace": {
            "area": round(face.area, 6),
            "centroidZ": round(face.centroid.z, 5),
            "sketchExtents": {"x": round(text.width, 5), "y": round(text.height, 5)},
            "body": face.body.name,
        },
        **text.record(),
        "why": _WHY,
    }
    if args["etchStyle"] == "engraved":
        _engrave(root, text.drawn, face.body, args["etchDepthCm"])
    else:
        _raise(app, design, text.drawn, args["etchDepthCm"])
    return record


def _top_face(root, band):
    """The largest that looks up and lies in the band."""
    faces = [face for body in root.bRepBodies for face in body.faces if _looks_up(face) and face.centroid.z >= band]
    if not faces:
        raise RuntimeError(f"ETCH_NO_TOP_FACE: no upward planar face in the top {_TOP_BAND:.0%} of the chip bbox")
    return max(faces, key=lambda face: face.area)


def _looks_up(face):
    plane = adsk.core.Plane.cast(face.geometry)
    return plane is not None and plane.normal.z > 0.9


class _FittedText:
    """A text along the longer side of a face, made smaller until it fits."""

    def __init__(self, sketch, face, text, height_mm):
        self._sketch = sketch
        self._text = text
        lines = text.split("\n")
        self._lines = len(lines)
        self._longest = max(max(map(len, lines)), 1)
        self._measure_face(face)
        self._auto = not height_mm
        fitting = min(self._room_across / (1.35 * self._lines), self._room_along / (0.75 * self._longest))
        self._size = max(0.015, fitting) if self._auto else height_mm / 10
        self._shrunk = 0

    def _measure_face(self, face):
        centre, low, high = (
            self._sketch.modelToSketchSpace(point)
            for point in (face.centroid, face.boundingBox.minPoint, face.boundingBox.maxPoint)
        )
        self.width, self.height = abs(high.x - low.x), abs(high.y - low.y)
        self._upright = self.height > self.width
        self._turned = self._upright
        self._room_along = _ROOM * max(self.width, self.height)
        self._room_across = _ROOM * min(self.width, self.height)
        x, y = self._room_along / 2, self._room_across / 2
        if self._upright:
            x, y = y, x
        self._corners = [(centre.x - x, centre.y - y), (centre.x + x, centre.y + y)]

    def fit(self):
        """Fonts differ, so the drawn text is measured, and drawn again where it is too large: twice at most."""
        self.drawn = self._draw()
        while (scale := self._room_for_drawn()) < 1 and self._shrunk < 2:
            self._size = max(0.008, self._size * scale * 0.95)
            self.drawn.deleteMe()
            self.drawn = self._draw()
            self._shrunk += 1
        self._fits = scale >= 1

    def _draw(self):
        texts = self._sketch.sketchTexts
        wanted = texts.createInput2(self._text, self._size)
        wanted.setAsMultiLine(
            *(adsk.core.Point3D.create(x, y, 0) for x, y in self._corners),
            adsk.core.HorizontalAlignments.CenterHorizontalAlignment,
            adsk.core.VerticalAlignments.MiddleVerticalAlignment,
            0,
        )
        if self._turned:
            try:
                wanted.angle = math.pi / 2
            except RuntimeError:  # Some versions of Fusion turn no text in a box.
                self._turned = False
        return texts.add(wanted)

    def _room_for_drawn(self):
        """How many times as large it might be."""
        box = self.drawn.boundingBox
        x, y = box.maxPoint.x - box.minPoint.x, box.maxPoint.y - box.minPoint.y
        self._measured = y if self._turned else x
        along, across = (y, x) if self._upright else (x, y)
        return min(self._room_along / max(along, 1e-6), self._room_across / max(across, 1e-6))

    def record(self):
        first, second = ([round(value, 5) for value in corner] for corner in self._corners)
        return {
            "longAxis": "sketch-y" if self._upright else "sketch-x",
            "rotatedDeg": 90 if self._turned else 0,
            "textBox": {"c1": first, "c2": second, "marginPct": round(50 * (1 - _ROOM))},
            "textHeightMm": round(self._size * 10, 4),
            "lines": self._lines,
            "maxLineChars": self._longest,
            "heightAuto": self._auto,
            "textWidthMeasuredMm": round(self._measured * 10, 4),
            "fitIterations": self._shrunk,
            "fits": self._fits,
        }


def _engrave(root, text, body, depth):
    cut = _extrusion(root, text, adsk.fusion.FeatureOperations.CutFeatureOperation, -depth)
    cut.participantBodies = [body]
    root.features.extrudeFeatures.add(cut)


def _raise(app, design, text, depth):
    """As bodies of their own, which stay white in the STEP file."""
    from ElectronicsPackageGenerator.Utilities import addin_utility

    root = design.rootComponent
    letters = _extrusion(root, text, adsk.fusion.FeatureOperations.NewBodyFeatureOperation, depth)
    for number, body in enumerate(root.features.extrudeFeatures.add(letters).bodies, 1):
        body.name = "Marking" if number == 1 else f"Marking{number}"
        addin_utility.apply_rgb_appearance(app, design, body, 255, 255, 255, "ZurnMarkingWhite")


def _extrusion(root, text, operation, distance):
    extrusion = root.features.extrudeFeatures.createInput(text, operation)
    extrusion.setDistanceExtent(False, adsk.core.ValueInput.createByReal(distance))
    return extrusion
