"""Whether new copper keeps clear of what is there: of other nets, and of the board's edge."""

import math

from board_copper import Copper, all_copper, gap, hangs_on
from board_rules import NetClasses

BOARD_EDGE = "the board's edge"  # as a conflict names it
_TOLERANCE_MM = 1e-5  # the board's file has six decimals


class Clearances:
    def __init__(self, board):
        self._edge_mm = board.rules.edge_clearance
        self._between_kinds = {frozenset(kinds): mm for kinds, mm in board.rules.clearances().items()}
        self._classes = NetClasses(board.content)
        self._there = all_copper(board.model)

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
            its_ends = [end for end in ends if end.net == piece.net]
            found += self._too_close(piece, there, its_ends)
            there.append(piece)
        return found

    def _too_close(self, piece, there, ends):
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
                yield _conflict(piece, other, distance, clearance)
        edge = self._edge_conflict(piece, ends)
        if edge:
            yield edge

    def conflicts_of_parts(self, refs):
        """Where the copper of these parts, or a track that hangs on it, comes too close to any that isn't theirs, or to
        the board's edge.
        """
        found = []
        for ref in refs:
            own = [piece for piece in self._there if piece.part == ref]
            tracks = [piece for piece in self._there if not piece.part and any(hangs_on(piece, pad) for pad in own)]
            others = [piece for piece in self._there if piece.part != ref]
            for piece in own + tracks:
                ends = [pad for pad in own if pad.net == piece.net and pad is not piece]
                found += self._too_close(piece, others, ends if piece in tracks else ())
        return found

    def keep(self, piece):
        """Counts as there from now on."""
        self._there.append(piece)

    def shorts(self, pieces):
        """Where the pieces touch copper of another net."""
        return [
            _conflict(piece, other, 0.0, 0.0)
            for index, piece in enumerate(pieces)
            for other in self._there + pieces[:index]
            if other.net != piece.net and other.shares_layer(piece) and gap(piece, other, _TOLERANCE_MM) < _TOLERANCE_MM
        ]

    def _clearance(self, one, other):
        return max(self._between_kinds[frozenset((one.kind, other.kind))], self._classes.clearance(one.net, other.net))

    def _edge_conflict(self, piece, ends):
        if not self._rings:
            return None
        clearance = self._edge_mm
        outline, *cutouts = self._rings
        distance = 0.0
        if all(map(outline.covers, piece.points)) and not any(ring.covers(piece.points[0]) for ring in cutouts):
            distance = min(gap(piece, line, clearance) for line in self._edges)
            allowed = min([gap(end, line, clearance) for end in ends for line in self._edges], default=clearance)
            if distance >= allowed - _TOLERANCE_MM:
                return None
        return _conflict(piece, BOARD_EDGE, distance, clearance)


def _conflict(piece, other, distance, clearance):
    middle = piece.points[len(piece.points) // 2]
    track = piece.record if piece.kind == "wire" and piece.record else {}
    return {
        "net": piece.net,
        "kind": piece.kind,
        **{name: track[name] for name in ("layer", "start", "end") if name in track},  # as remove_items takes them
        "at": [round(coordinate, 3) for coordinate in middle],
        "with": str(other),
        "gapMm": math.floor(distance * 1000 + 1e-6) / 1000,  # rounded up, it could be as much as is asked for
        "clearanceMm": clearance,
    }
