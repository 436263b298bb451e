"""The mark at pin 1 of a chip: a small round dimple near a corner of its top."""

import math

import adsk.core

from step_model import bodies

_OF_LARGEST_BODY = 0.2  # Smaller ones are leads, balls and letters.
_BELOW_TOP_CM = 0.03
_LARGEST_RADIUS_CM = 0.1
_NEAR_CM = 0.001
_AS_FAR = 0.9


def find_mark(chip):
    """(x, y) in cm of the whole circle on the top that is farthest from the middle; None when none stands out."""
    box = chip.boundingBox
    middle = [(low + high) / 2 for low, high in zip(box.minPoint.asArray(), box.maxPoint.asArray())]
    volumes = [(body, _volume(body)) for body in bodies(chip)]
    least = _OF_LARGEST_BODY * max((volume for _, volume in volumes), default=0)
    centres = [
        (circle.center.x, circle.center.y)
        for body, volume in volumes
        if volume >= least
        for circle in _whole_circles(body)
        if abs(circle.center.z - box.maxPoint.z) <= _BELOW_TOP_CM
    ]
    reach = {centre: math.dist(centre, middle[:2]) for centre in centres}
    farthest = [centre for centre in reach if reach[centre] >= _AS_FAR * max(reach.values())]
    # Marks of the mould, or screws, lie in several corners.
    alike = all(math.dist(centre, farthest[0]) <= _LARGEST_RADIUS_CM for centre in farthest)
    return farthest[0] if farthest and alike else None


def _volume(body):
    try:
        return body.volume
    except Exception:
        return 0


def _whole_circles(body):
    """Lying ones that keep clear of the body's sides. Those of a rounded edge or a round pin touch them."""
    halves = set()
    for edge in body.edges:
        curve = edge.geometry
        if not isinstance(curve, (adsk.core.Circle3D, adsk.core.Arc3D)) or curve.radius > _LARGEST_RADIUS_CM:
            continue
        if abs(curve.normal.z) < 0.99 or not _is_inside(curve, body.boundingBox):
            continue
        if isinstance(curve, adsk.core.Circle3D):
            yield curve
            continue
        # Some programs write a circle as two arcs, while a rounded corner is one.
        place = tuple(round(length / _NEAR_CM) for length in (*curve.center.asArray(), curve.radius))
        if place in halves:
            yield curve
        halves.add(place)


def _is_inside(circle, box):
    low, high, centre = (point.asArray()[:2] for point in (box.minPoint, box.maxPoint, circle.center))
    return all(
        start + circle.radius + _NEAR_CM < at < end - circle.radius - _NEAR_CM
        for start, end, at in zip(low, high, centre)
    )
