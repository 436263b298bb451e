"""The board model that the check engine reads, from the XML of an EAGLE board."""

import hashlib
import json
import math

from board_copper import EVERY_LAYER, arc_copper, area_copper, pad_copper, touch, track_copper
from board_geometry import Arc, Placement, arc_or_none, rounded, rounded_point
from board_outline import Edge, read_outline
from board_parts import PadReader, component_record, drawn_bodies, hole_records, milled_lines, parts_to_buy
from board_shapes import drawn_points
from copper_texts import copper_texts
from eagle_form import is_copper, number
from panel_mark import panel_mark

_LONGEST_TEARDROP_MM = 10


def board_model(board):
    """Lengths are millimetres, y points up."""
    copper, parts = board.copper, board.parts
    holes = hole_records(board)
    model = {
        "units": "mm",
        **read_outline(board),
        "milledLines": milled_lines(board, copper.pads),
        "tracks": copper.tracks,
        "arcs": copper.arcs,
        "vias": copper.vias,
        "pads": copper.pads + [_mounting_hole(hole) for hole in _mounting_holes(holes, copper.pads)],
        "components": [component_record(part) for part in parts],
        "drawnBodies": [{"ref": part.ref, "points": ring} for part in parts for ring in drawn_bodies(part)],
        "polygons": copper.areas,
        "holes": holes,
        "copperTexts": copper_texts(board),
        "pourCutouts": copper.pour_cutouts,
        "copperLayers": list(board.copper_names.values()),
        "nets": sorted(signal.get("name", "") for signal in board.content.findall("signals/signal")),
    }
    model["counts"] = {
        name: len(model[name]) for name in ("components", "pads", "tracks", "arcs", "vias", "polygons", "nets")
    }
    model["parts"] = parts_to_buy(parts, model["pads"])
    model["revision"] = _revision(model)
    if panel := panel_mark(board):
        model["panel"] = panel
    if pictures := _picture_layers(board):
        model["pictureLayers"] = pictures
    if stray := _stray_layers(board):
        model["copperWarning"] = (
            f"Copper on layer {', '.join(map(str, stray))} is left out: the board's stack has the layers "
            f"{', '.join(map(str, board.copper_names))}. Move it, or add the layer to the stack in Fusion."
        )
    return model


def _stray_layers(board):
    """The copper layers that something is drawn on, or a via ends on, and that the board isn't made with."""
    layers = {layer for shape, layer in board.shapes() if shape.get("pour") != "cutout"}
    for via in board.content.findall("signals/signal/via"):
        layers |= {int(end) for end in via.get("extent", "").split("-") if end.isdigit()}
    return sorted(layer for layer in layers if is_copper(layer) and layer not in board.copper_names)


def _picture_layers(board):
    """The layers that EAGLE makes for imported pictures, such as 200bmp, with something on them."""
    names = {board.layer_names.get(layer, "") for _, layer in board.shapes()}
    return sorted(name for name in names if name.endswith("bmp"))


def _mark_alternatives(board, pads):
    """Pads of one pin, of which any is enough to route, get the same `anyOf`."""
    shared = {
        (contact.get("element"), contact.get("pad")): f"{contact.get('element')}.{contact.get('routetag', '')}"
        for contact in board.content.findall("signals/signal/contactref[@route='any']")
    }
    for pad in pads:
        if (pad["ref"], pad["name"]) in shared:
            pad["anyOf"] = shared[pad["ref"], pad["name"]]


class DrawnCopper:
    """The records of everything that conducts."""

    def __init__(self, board):
        self._board = board
        self.pads, self.tracks, self.arcs, self.vias, self.areas = [], [], [], [], []
        self.pour_cutouts = []
        self._pours = []  # (its record among the areas, its element)
        for signal in board.content.findall("signals/signal"):
            self._add_all(signal, signal.get("name", ""))
        # Copper drawn outside of any signal belongs to no net.
        self._add_all(board.content.findall("plain/*"), "")
        reader = PadReader(board)
        for part in board.parts:
            pads, drawn = reader.pads(part)
            self.pads += pads
            self._add_drawn(part, pads, drawn)
        _mark_alternatives(board, self.pads)

    def zones(self):
        """The pours, each with the copper that Fusion computed for it, when the file has it: one fill an island."""
        zones = []
        for record, polygon in self._pours:
            fills = [_fill(fill) for fill in polygon.findall("fill")]
            thermals, orphans = polygon.get("thermals") != "no", polygon.get("orphans") == "yes"
            zones.append({**record, "thermals": thermals, "orphans": orphans, "filled": bool(fills), "fills": fills})
        return zones

    def _add_all(self, shapes, net):
        for shape in shapes:
            layer = int(number(shape, "layer"))
            if shape.tag == "via":
                self.vias.append(self._via(shape, net))
            elif layer in self._board.copper_names:
                is_fixed = shape.get("fixed") or shape.tag == "rectangle"
                self._add(shape, self._on_layer(layer, net), "copper" if is_fixed else "pour", Placement())

    def _add_drawn(self, part, pads, shapes):
        """What a package draws in copper: `shapes` are (shape, the number of its layer).

        It belongs to the net of the pad that it hangs on, also by way of other such shapes.
        """
        readers = ((self.tracks, track_copper), (self.arcs, arc_copper), (self.areas, area_copper))
        counts = [len(records) for records, _ in readers]
        for shape, layer in shapes:
            self._add(shape, {**self._on_layer(layer, ""), "ref": part.ref}, "copper", part.placement)
        loose = [
            (record, read(record)) for count, (records, read) in zip(counts, readers) for record in records[count:]
        ]
        joined = [(pad["net"], pad_copper(pad)) for pad in pads if pad["net"]] if loose else []
        while joined:
            net, copper = joined.pop(0)
            touching = [one for one in loose if touch(one[1], copper)]
            loose = [one for one in loose if one not in touching]
            for record, shape in touching:
                record["net"] = net
                joined.append((net, shape))

    def _on_layer(self, layer, net):
        return {"layer": self._board.copper_names[layer], "layerId": layer, "net": net}

    def _add(self, shape, on_layer, kind, placement):
        """`kind` of an area: "pour" keeps clear of other nets, "copper" is as drawn."""
        if not on_layer["net"]:
            on_layer["kind"] = "copper"  # the engine would take such a line for the hatching of a pour
        if shape.tag == "wire":
            self._add_wire(shape, on_layer, placement)
        elif shape.tag == "circle":
            self._add_circle(shape, on_layer, placement)
        elif shape.get("pour") == "cutout":  # a gap in all pours of its layer, no copper
            self.pour_cutouts.append(_polygon_record(shape, on_layer, "cutout", placement))
        elif shape.tag in ("rectangle", "polygon"):
            self.areas.append(_polygon_record(shape, on_layer, kind, placement))
            if kind == "pour":
                self._pours.append((self.areas[-1], shape))

    def _add_wire(self, wire, on_layer, placement):
        edge = Edge.of(wire, placement)
        arc = arc_or_none(edge.start, edge.end, edge.curve)
        if arc:
            self._add_arc(arc, edge.width, on_layer)
        else:
            self._add_track(edge.start, edge.end, edge.width, on_layer)

    def _add_circle(self, circle, on_layer, placement):
        center = placement.point((number(circle, "x"), number(circle, "y")))
        radius, width = number(circle, "radius"), number(circle, "width")
        if width:
            self._add_arc(Arc(center, radius, 0.0, 360.0), width, on_layer)
        else:  # a disc, which is a track without length
            self._add_track(center, center, 2 * radius, on_layer)

    def _add_track(self, start, end, width, on_layer):
        self.tracks.append({"start": _point(start), "end": _point(end), "width": width, **on_layer})

    def _add_arc(self, arc, width, on_layer):
        self.arcs.append(
            {
                "center": _point(arc.center),
                "radius": rounded(arc.radius),
                "startAngle": rounded(arc.start_angle),
                "endAngle": rounded(arc.end_angle),
                "width": width,
                **on_layer,
            }
        )

    def _via(self, via, net):
        drill = number(via, "drill")
        size = self._board.rules.diameter(drill, "Via", number(via, "diameter"))
        first, _, last = via.get("extent", "").partition("-")
        return {
            "position": _point((number(via, "x"), number(via, "y"))),
            "size": size,
            "drill": drill,
            "layers": [self._end_of_via(first) or "F.Cu", self._end_of_via(last) or "B.Cu"],
            "net": net,
            **self._board.rules.inner_sizes(drill, "Via", size, via),
        }

    def _end_of_via(self, layer):
        return self._board.copper_names.get(int(layer)) if layer.isdigit() else None


def _point(point):
    return {"x": rounded(point[0]), "y": rounded(point[1])}


def _fill(fill):
    """One island, and the holes in it."""
    # Read without `number`, as there are tens of thousands of corners.
    outline, *holes = ([[float(one.get("x")), float(one.get("y"))] for one in ring] for ring in fill)
    return {"outline": outline, "holes": holes}


def _polygon_record(shape, on_layer, kind, placement):
    """Of an area; `on_layer` has its layer, layerId and net, and the `ref` of the part that draws it."""
    record = {
        "net": on_layer["net"],
        "layer": on_layer["layer"],
        "layerId": on_layer["layerId"],
        "points": [rounded_point(p) for p in drawn_points(shape, placement)],
        "kind": kind,
        "pour": shape.get("pour", "solid"),
        "isolate": number(shape, "isolate"),
        "rank": int(number(shape, "rank", 1)),
        "width": number(shape, "width"),
    }
    if "ref" in on_layer:
        record["ref"] = on_layer["ref"]
    if shape.get("teardrop") or (kind == "pour" and _is_drawn_teardrop(shape)):
        record["teardrop"] = True
    return record


def _is_drawn_teardrop(pour):
    """Whether it is one as place_teardrops draws them. A plane may have the same settings, but is larger."""
    has_its_settings = pour.get("orphans") == "yes" and pour.get("thermals") == "no" and number(pour, "rank", 1) == 1
    corners = drawn_points(pour, Placement())
    if not has_its_settings or len(corners) > 6:
        return False
    return max(math.dist(one, other) for one in corners for other in corners) < _LONGEST_TEARDROP_MM


def _mounting_holes(holes, pads):
    """The board's own holes, and those of parts that are nothing but a hole."""
    soldered = {pad["ref"] for pad in pads}
    return [hole for hole in holes if hole["ref"] not in soldered]


def _mounting_hole(hole):
    """The engine knows a mounting hole as a drilled pad that belongs to no part."""
    return {
        "ref": "",
        "name": "",
        "key": "",
        "at": [hole["x"], hole["y"]],
        "x": hole["x"],
        "y": hole["y"],
        "sizeX": hole["drill"],
        "sizeY": hole["drill"],
        "rotation": 0.0,
        "layer": EVERY_LAYER,
        "drill": hole["drill"],
        "net": "",
        "shape": "round",
    }


def _revision(model):
    """Changes only when copper, parts or the outline change."""
    watched = ("outlineLines", "tracks", "arcs", "vias", "polygons", "pads", "components")
    text = json.dumps([model[name] for name in watched], sort_keys=True)
    return hashlib.sha256(text.encode()).hexdigest()[:16]
