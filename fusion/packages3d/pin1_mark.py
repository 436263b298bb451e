"""Turning a chip so that its pin-1 mark, a small round dimple near a corner of its top, points to pad 1."""

import math

import adsk.core

from model_placing import Z, in_mm, turn

_DEEPEST = 6
_SMALLEST_BODY_CM3 = 0.005  # Below that: leads, balls and letters.
_BELOW_TOP_CM = 0.03
_LARGEST_RADIUS_CM = 0.1


def align_pin1(chip, pad1_mm):
    """Without a pad the mark is only looked for -> pad1_mm, mark_mm, rotatedDeg, status"""
    report = {"pad1_mm": pad1_mm, "mark_mm": None, "rotatedDeg": 0, "status": "unchecked"}
    try:
        mark = _find_mark(chip)
        if mark:
            report["mark_mm"] = in_mm(mark)
        if not pad1_mm:
            report["status"] = "no_pad1_in_lbr"
        elif not mark:
            report["status"] = "no_mark_on_chip"
        else:
            quarters = round((_direction(pad1_mm) - _direction(mark)) / (math.pi / 2)) % 4
            if quarters:
                turn(chip, Z, quarters * math.pi / 2)
            report.update(rotatedDeg=quarters * 90, status="rotated" if quarters else "aligned")
    except Exception as error:
        report["status"] = "error: " + str(error)[:80]
    return report


def _direction(point):
    return math.atan2(point[1], point[0])


def _find_mark(chip):
    """(x, y) of the small circle on the top that is farthest from the middle, or None."""
    top = chip.boundingBox.maxPoint.z
    circles = (circle for body in _bodies(chip) if _volume(body) >= _SMALLEST_BODY_CM3 for circle in _circles(body))
    marks = [
        (circle.center.x, circle.center.y)
        for circle in circles
        if abs(circle.center.z - top) <= _BELOW_TOP_CM and circle.radius <= _LARGEST_RADIUS_CM
    ]
    return max(marks, key=lambda mark: abs(mark[0]) + abs(mark[1]), default=None)


def _bodies(occurrence, depth=0):
    """An occurrence's bodies lie where the chip lies now; its component's would lie as they did in the file."""
    yield from occurrence.bRepBodies
    if depth < _DEEPEST:
        for child in occurrence.childOccurrences:
            yield from _bodies(child, depth + 1)


def _volume(body):
    try:
        return body.volume
    except Exception:
        return 0


def _circles(body):
    for edge in body.edges:
        curve = edge.geometry
        if isinstance(curve, (adsk.core.Circle3D, adsk.core.Arc3D)):
            yield curve
