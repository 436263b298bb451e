"""Whether new copper keeps clear of what is there: of other nets, and of the board's edge."""

import math

from board_copper import Copper, all_copper, gap, hangs_on, holes_meet

BOARD_EDGE = "the board's edge"  # as a conflict names it
_TOLERANCE_MM = 1e-5  # the board's file has six decimals


class Clearances:
    def __init__(self, board):
        self._edge_mm = board.rules.edge_clearance
        self._between_kinds = {frozenset(kinds): mm for kinds, mm in board.rules.clearances().items()}
        self._classes = board.classes
        self._there = all_copper(board.model)

        model = board.model
        self._outline = _area(model["outline"]) if model["outlineClosed"] else None
        self._cutouts = [_area(ring) for ring in model["outlineCutouts"]]
        lines = model["outlineLines"]
        self._edge_lines = [Copper("edge", "", None, line["points"], line["width"] / 2) for line in lines]

    def conflicts(self, pieces, ends=()):
        """Where the pieces come closer to other copper, and to each other, than the rules allow.

        `ends` are the pads that they lead to: beside a pad no track can keep farther away from its neighbours than the
        pad itself.
        """
        found, there = [], list(self._there)
        for piece in pieces:
            its_ends = [end for end in ends if end.net == piece.net and piece.kind == "wire"]
            found += self._too_close(piece, there, its_ends)
            there.append(piece)
        return found

    def conflicts_of_parts(self, refs):
        """Where the copper of these parts, or a track that hangs on it, comes too close to any that isn't theirs, or to
        the board's edge.
        """
        found, checked = [], set()
        for ref in refs:
            checked.add(ref)  # of two that are too close, the first tells it
            own = [piece for piece in self._there if piece.part == ref]
            others = [piece for piece in self._there if piece.part not in checked]
            tracks = [piece for piece in others if not piece.part and any(hangs_on(piece, pad) for pad in own)]
            for piece in own:
                found += self._too_close(piece, others, ())
            for track in tracks:
                found += self._too_close(track, others, [pad for pad in own if pad.net == track.net])
        return found

    def shorts(self, pieces):
        """Where the pieces touch copper of another net."""
        return [
            _conflict(piece, other, 0.0, 0.0)
            for index, piece in enumerate(pieces)
            for other in self._there + pieces[:index]
            if other.net != piece.net and other.shares_layer(piece) and gap(piece, other, _TOLERANCE_MM) < _TOLERANCE_MM
        ]

    def keep(self, piece):
        """Counts as there from now on."""
        self._there.append(piece)

    def _too_close(self, piece, there, ends):
        found = []
        for other in there:
            if not other.shares_layer(piece) or (other.net == piece.net and not holes_meet(piece, other)):
                continue
            clearance = self._clearance(piece, other)
            distance = gap(piece, other, clearance)
            if distance >= clearance - _TOLERANCE_MM:
                continue
            from_ends = [gap(end, other, clearance) for end in ends if end.shares_layer(other)]
            allowed = min(from_ends, default=clearance)
            if distance < _TOLERANCE_MM or distance < allowed - _TOLERANCE_MM:
                found.append(_conflict(piece, other, distance, clearance))
        if self._outline:
            found += self._too_close_to_edge(piece, ends)
        return found

    def _clearance(self, one, other):
        return max(self._between_kinds[frozenset((one.kind, other.kind))], self._classes.clearance(one.net, other.net))

    def _too_close_to_edge(self, piece, ends):
        clearance = self._edge_mm
        if not self._is_on_board(piece):
            return [_conflict(piece, BOARD_EDGE, 0.0, clearance)]
        distance = min(gap(piece, line, clearance) for line in self._edge_lines)
        allowed = min([gap(end, line, clearance) for end in ends for line in self._edge_lines], default=clearance)
        if distance >= allowed - _TOLERANCE_MM:
            return []
        return [_conflict(piece, BOARD_EDGE, distance, clearance)]

    def _is_on_board(self, piece):
        # What crosses a cutout's edge is too close to that line.
        in_cutout = any(cutout.covers(piece.points[0]) for cutout in self._cutouts)
        return not in_cutout and all(map(self._outline.covers, piece.points))


def _area(ring):
    return Copper("edge", "", None, ring, filled=True)


def _conflict(piece, other, distance, clearance):
    middle = piece.points[len(piece.points) // 2]
    conflict = {"net": piece.net, "kind": piece.kind}
    if piece.kind == "wire" and piece.record:
        # As fusion_remove_items takes a track; an arc has no start and end.
        conflict |= {name: piece.record[name] for name in ("layer", "start", "end") if name in piece.record}
    return conflict | {
        "at": [round(coordinate, 3) for coordinate in middle],
        "with": str(other),
        "gapMm": math.floor(distance * 1000 + 1e-6) / 1000,  # rounded up, it could be as much as is asked for
        "clearanceMm": clearance,
    }
