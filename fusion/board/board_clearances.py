"""Whether new copper keeps clear of what is there: of other nets, and of the board's edge."""

from board_companions import design_rules, route_limits
from board_copper import Copper, fixed_copper, gap, part_holes, wide_inner_rings
from board_geometry import number

_TOLERANCE_MM = 0.002  # plans are rounded
_RULE_NAMES = {"wire": "Wire", "pad": "Pad", "via": "Via"}


class Clearances:
    def __init__(self, board):
        self._board = board
        self._limits = route_limits(board.content, design_rules(board.content))
        self._there = fixed_copper(board.model) + part_holes(board.model) + wide_inner_rings(board.model)
        self._classes = {
            signal.get("name"): signal.get("class", "0") for signal in board.content.iterfind("signals/signal")
        }
        self._between_classes = {
            frozenset((net_class.get("number"), entry.get("class"))): number(entry, "value")
            for net_class in board.content.iterfind("classes/class")
            for entry in net_class.iterfind("clearance")
        }

        model = board.model
        closed = [model["outline"], *model["outlineCutouts"]] if model["outlineClosed"] else []
        rings = [[tuple(point) for point in ring] for ring in closed]
        self._rings = [Copper("edge", "", None, ring, filled=True) for ring in rings]
        self._edges = [
            Copper("edge", "", None, [tuple(point) for point in line["points"]], line["width"] / 2)
            for line in model["outlineLines"]
        ]

    def conflicts(self, pieces, ends=()):
        """Where the pieces come closer to other copper, and to each other, than the rules allow.

        `ends` are the pads that they lead to: beside a pad nothing can keep farther away from its neighbours than the
        pad itself.
        """
        found, there = [], list(self._there)
        for piece in pieces:
            for other in there:
                if other.net == piece.net or not other.shares_layer(piece):
                    continue
                clearance = self._clearance(piece, other)
                distance = gap(piece, other, clearance)
                if distance >= clearance - _TOLERANCE_MM:
                    continue
                beside = [gap(end, other, clearance) for end in ends if end.shares_layer(other)]
                nearest = min(beside, default=clearance)
                if distance < max(nearest, 2 * _TOLERANCE_MM) - _TOLERANCE_MM:
                    found.append(_conflict(piece, other, distance, clearance))
            edge = self._edge_conflict(piece, ends)
            found += [edge] if edge else []
            there.append(piece)
        return found

    def shorts(self, pieces):
        """Where the pieces touch copper of another net."""
        return [
            _conflict(piece, other, 0.0, 0.0)
            for index, piece in enumerate(pieces)
            for other in self._there + pieces[:index]
            if other.net != piece.net and other.shares_layer(piece) and gap(piece, other, _TOLERANCE_MM) < _TOLERANCE_MM
        ]

    def _clearance(self, one, other):
        kinds = sorted((_RULE_NAMES[one.kind], _RULE_NAMES[other.kind]), key=["Wire", "Pad", "Via"].index)
        rule = self._board.rules.length("md" + "".join(kinds), self._limits["clearanceMm"])
        classes = frozenset(self._classes.get(copper.net, "0") for copper in (one, other))
        return max(rule, self._between_classes.get(classes, 0.0))

    def _edge_conflict(self, piece, ends):
        if not self._rings:
            return None
        clearance = self._limits["edgeClearanceMm"]
        outline, *cutouts = self._rings
        distance = 0.0
        if all(map(outline.covers, piece.points)) and not any(ring.covers(piece.points[0]) for ring in cutouts):
            distance = min(gap(piece, line, clearance) for line in self._edges)
            allowed = min([gap(end, line, clearance) for end in ends for line in self._edges], default=clearance)
            if distance >= allowed - _TOLERANCE_MM:
                return None
        return _conflict(piece, "the board's edge", distance, clearance)


def _conflict(piece, other, distance, clearance):
    middle = piece.points[len(piece.points) // 2]
    return {
        "net": piece.net,
        "kind": piece.kind,
        "at": [round(coordinate, 3) for coordinate in middle],
        "with": str(other),
        "gapMm": round(distance, 3),
        "clearanceMm": clearance,
    }
