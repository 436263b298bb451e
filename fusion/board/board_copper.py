"""The copper of the board model as plain shapes: what touches, and how close pieces come to each other."""

import math
from collections import defaultdict

from board_geometry import Placement, bounds, grown, is_inside

EVERY_LAYER = "*.Cu"
_ROW_MM = 1.0
_FEW_EDGES = 16  # are looked through faster than looked up by row
_ARC_ERROR_MM = 1e-4
_TOUCHING_MM = 0.001


class Copper:
    """Everything within `radius` of a line, or of an area when it is `filled`.

    `points` are the line's, or go round the area; each of the `holes` in it is such a ring, too. `kind` is "wire",
    "via", "pour", or "pad" with its name in `key`. `record` is what the board model says of it: pieces with the same
    one hang together, and belong to the part that it names.
    """

    __slots__ = (
        "kind", "net", "layers", "points", "radius", "filled", "key", "record", "box", "_edges", "_rows",
    )

    def __init__(self, kind, net, layers, points, radius=0.0, filled=False, holes=(), key="", record=None):
        self.kind = kind
        self.net = net
        self.layers = layers and frozenset(layers)  # None: all
        self.points = points = _ring(points)
        self.radius = radius
        self.filled = filled and len(points) > 2
        self.key = key
        self.record = record
        x0, y0, x1, y1 = bounds(points)
        self.box = (x0 - radius, y0 - radius, x1 + radius, y1 + radius)
        if self.filled:
            self._edges = [edge for ring in (points, *map(_ring, holes)) for edge in zip(ring, ring[1:] + ring[:1])]
        else:
            self._edges = list(zip(points, points[1:])) or [(points[0], points[0])]
        self._rows = None  # {row: its edges}, made when it is first asked for

    def __str__(self):
        if self.kind == "pad":
            return f"pad {self.key}" if self.key else "a hole"
        return f"a {self.kind} of {self.net or 'no net'}"

    @property
    def part(self):
        """The designator of the part whose copper it is; "" for the board's own."""
        return (self.record or {}).get("ref", "")

    def shares_layer(self, other):
        return self.layers is None or other.layers is None or not self.layers.isdisjoint(other.layers)

    def edges(self, box):
        """Those that reach into the box, and maybe more; the copper of a large pour has thousands."""
        if len(self._edges) <= _FEW_EDGES:
            return self._edges
        if self._rows is None:
            self._rows = _by_rows(self._edges)
        x0, y0, x1, y1 = box
        rows = range(math.floor(max(y0, self.box[1]) / _ROW_MM), math.floor(min(y1, self.box[3]) / _ROW_MM) + 1)
        near = (edge for row in rows for edge in self._rows[row])
        return {(a, b) for a, b in near if (a[0] >= x0 or b[0] >= x0) and (a[0] <= x1 or b[0] <= x1)}

    def covers(self, point):
        """Whether the point is in the area, and in none of its holes."""
        x, y = point
        return self.filled and is_inside(self.edges((x, y, math.inf, y)), point)


def _ring(points):
    return [tuple(point) for point in points]


def _by_rows(edges):
    """Each edge stands in all rows that it passes."""
    rows = defaultdict(list)
    for edge in edges:
        low, high = sorted((edge[0][1], edge[1][1]))
        for row in range(math.floor(low / _ROW_MM), math.floor(high / _ROW_MM) + 1):
            rows[row].append(edge)
    return rows


def gap(a, b, limit):
    """The distance between two pieces, 0 when they touch; `limit` when they are that far apart or farther."""
    apart = max(a.box[0] - b.box[2], b.box[0] - a.box[2], a.box[1] - b.box[3], b.box[1] - a.box[3])
    if apart >= limit:
        return limit
    if a.covers(b.points[0]) or b.covers(a.points[0]):
        return 0.0
    if len(a.points) > len(b.points):
        a, b = b, a  # the fewer edges outside, the fewer questions for those near them
    radii = a.radius + b.radius
    least = farthest = limit + radii  # from edge to edge
    for edge in a.edges(grown(b.box, limit + a.radius)):
        box = grown(bounds(edge), least)
        x0, y0, x1, y1 = box
        for c, d in b.edges(box):
            if max(c[0], d[0]) < x0 or min(c[0], d[0]) > x1 or max(c[1], d[1]) < y0 or min(c[1], d[1]) > y1:
                continue  # outside of the box
            least = min(least, _segment_distance(*edge, c, d))
            if least <= radii:
                return 0.0
    return least - radii if least < farthest else limit  # the difference could be a hair below the limit


def touch(one, other):
    """Whether the two are joined where they lie, whatever their nets."""
    return one.shares_layer(other) and gap(one, other, _TOUCHING_MM) < _TOUCHING_MM


def holes_meet(one, other):
    """Whether a drill would break from one's hole into the other's."""
    drills = [(piece.record or {}).get("drill", 0.0) for piece in (one, other)]
    return all(drills) and math.dist(_hole_at(one.record), _hole_at(other.record)) < sum(drills) / 2 - _TOUCHING_MM


def hangs_on(track, pad):
    """Whether it is one of the tracks that follow the pad when its part is moved."""
    return track.kind == "wire" and not track.part and track.net == pad.net != "" and touch(track, pad)


def _segment_distance(a, b, c, d):
    if _side(a, b, c) * _side(a, b, d) < 0 and _side(c, d, a) * _side(c, d, b) < 0:
        return 0.0
    return min(point_distance(a, c, d), point_distance(b, c, d), point_distance(c, a, b), point_distance(d, a, b))


def _side(a, b, p):
    """Above 0 on the left of the line from `a` to `b`, below 0 on its right."""
    return (b[0] - a[0]) * (p[1] - a[1]) - (b[1] - a[1]) * (p[0] - a[0])


def point_distance(p, a, b):
    """From a point to the line between `a` and `b`."""
    dx, dy = b[0] - a[0], b[1] - a[1]
    length = dx * dx + dy * dy
    t = 0.0 if not length else min(max(((p[0] - a[0]) * dx + (p[1] - a[1]) * dy) / length, 0.0), 1.0)
    return math.hypot(p[0] - a[0] - t * dx, p[1] - a[1] - t * dy)


# From the board model


def all_copper(model):
    """Everything that new copper keeps clear of: the copper that isn't poured, and all holes."""
    # Among the model's pads, mounting holes belong to no part.
    copper = [piece for piece in fixed_copper(model) if piece.part or piece.kind != "pad"]
    return copper + _bare_holes(model) + _copper_texts(model)


def fixed_copper(model):
    """What conducts and isn't poured, pads first."""
    found = pads_copper(model, model["pads"])
    found += [track_copper(track) for track in model["tracks"]]
    found += [arc_copper(arc) for arc in model["arcs"]]
    found += [piece for via in model["vias"] for piece in via_copper(via, model["copperLayers"])]
    return found + [area_copper(area) for area in model["polygons"] if area["kind"] != "pour"]


def own_tracks(model):
    """Without those that footprints draw: no command for tracks reaches them."""
    return [track for track in model["tracks"] if "ref" not in track]


def pads_copper(model, pads):
    """The pads as they are on each layer."""
    return [piece for pad in pads for piece in _with_rings(pad_copper(pad), pad, model["copperLayers"])]


def pad_copper(pad):
    """The pad as it is outside."""
    radius = 0.0
    if len(pad.get("copperPoints", ())) > 2:
        points = pad["copperPoints"]
    elif pad["shape"] == "round":
        points, radius = _round_pad(pad)
    else:
        points = _pad_corners(pad)
    layers = None if pad["layer"] == EVERY_LAYER else [pad["layer"]]
    return Copper("pad", pad["net"], layers, points, radius, filled=True, key=pad["key"], record=pad)


def _round_pad(pad):
    """The middle of a circle, or the line in the middle of a longer pad; and the radius round it."""
    width, height = pad["sizeX"] / 2, pad["sizeY"] / 2
    radius = min(width, height)
    place = Placement(pad["x"], pad["y"], pad["rotation"])
    end = place.point((width - radius, height - radius))
    return ([end] if width == height else [end, place.point((radius - width, radius - height))]), radius


def _pad_corners(pad):
    width, height = pad["sizeX"] / 2, pad["sizeY"] / 2
    corners = [(-width, -height), (width, -height), (width, height), (-width, height)]
    if pad["shape"] == "octagonal":
        cut = 2 * min(width, height) / (2 + math.sqrt(2))
        corners = [
            (cut - width, -height), (width - cut, -height), (width, cut - height), (width, height - cut),
            (width - cut, height), (cut - width, height), (-width, height - cut), (-width, cut - height),
        ]
    place = Placement(pad["x"], pad["y"], pad["rotation"])
    return [place.point(corner) for corner in corners]


def ends_of(track):
    return (track["start"]["x"], track["start"]["y"]), (track["end"]["x"], track["end"]["y"])


def track_copper(track):
    return Copper("wire", track["net"], [track["layer"]], ends_of(track), track["width"] / 2, record=track)


def arc_copper(arc):
    """Straight pieces that stay within _ARC_ERROR_MM of the arc."""
    center = (arc["center"]["x"], arc["center"]["y"])
    sweep = (arc["endAngle"] - arc["startAngle"]) % 360 or 360.0
    widest = math.degrees(2 * math.acos(max(1 - _ARC_ERROR_MM / max(arc["radius"], _ARC_ERROR_MM), 0)))
    pieces = math.ceil(sweep / widest)
    angles = [math.radians(arc["startAngle"] + i * sweep / pieces) for i in range(pieces + 1)]
    points = [(center[0] + arc["radius"] * math.cos(a), center[1] + arc["radius"] * math.sin(a)) for a in angles]
    return Copper("wire", arc["net"], [arc["layer"]], points, arc["width"] / 2, record=arc)


def area_copper(area):
    """An area as drawn, and the line around it."""
    return Copper("wire", area["net"], [area["layer"]], area["points"], area["width"] / 2, filled=True, record=area)


def via_copper(via, copper_layers):
    """The via on the layers from its first to its last."""
    first, last = sorted(copper_layers.index(layer) for layer in via["layers"])
    reached = copper_layers[first:last + 1]
    outside = Copper("via", via["net"], reached, [place_of(via)], via["size"] / 2, record=via)
    return _with_rings(outside, via, reached)


def new_via_copper(board, via):
    """What a via will be, with the rings that the rules give it inside."""
    inside = board.rules.inner_sizes(via["drill"], "Via", via["size"], None)
    return via_copper({**via, **inside}, board.model["copperLayers"])


def place_of(via):
    return via["position"]["x"], via["position"]["y"]


def _hole_at(record):
    return place_of(record) if "position" in record else tuple(record.get("holeAt", (record["x"], record["y"])))


def _with_rings(outside, hole, reached):
    """A via or pad as it is `outside`, and the round rings that it has on inner layers where these differ.

    `hole` is its record. Where its ring was removed it counts all the same: it comes back once something joins it.
    """
    sizes = hole.get("innerSizes")
    if not sizes:
        return [outside]
    usual_size = hole["size"] if "position" in hole else min(hole["sizeX"], hole["sizeY"])
    layers_of = defaultdict(set)  # by the size of the ring
    for layer in sizes.keys() & set(reached):
        has_ring = sizes[layer] > hole["drill"]
        layers_of[sizes[layer] if has_ring else usual_size].add(layer)
    outside.layers = frozenset(reached).difference(*layers_of.values())
    rings = [
        Copper(outside.kind, outside.net, layers, [_hole_at(hole)], size / 2, key=outside.key, record=hole)
        for size, layers in layers_of.items()
    ]
    return [outside, *rings]


def _bare_holes(model):
    """Those for screws and for the pegs of parts, each with the part that has it."""
    holes = model["holes"]
    return [Copper("pad", "", None, [(hole["x"], hole["y"])], hole["drill"] / 2, record=hole) for hole in holes]


def _copper_texts(model):
    """The room that they take at most."""
    return [Copper("wire", "", [text["layer"]], text["points"], filled=True) for text in model["copperTexts"]]


def drawn_pour(zone):
    """The whole area that was drawn for a pour."""
    return _pour(zone, zone["points"])


def poured_copper(zones):
    """The islands that Fusion computed for the pours."""
    return [_pour(zone, fill["outline"], fill["holes"]) for zone in zones for fill in zone["fills"]]


def _pour(zone, outline, holes=()):
    return Copper("pour", zone["net"], [zone["layer"]], outline, filled=True, holes=holes)
