"""Where parts stand on the schematic's board. An UNDO may bring deleted ones back without that."""

import contextlib

from board_geometry import Placement
from design_documents import design_of
from eagle_copy import eagle_copy
from eagle_form import parse
from editor_commands import at_point, confirmed, on_fine_grid, quoted, type_line
from front_tab import in_front
from open_documents import BOARD
from refusals import Refused
from sch_geometry import same


class BoardPlaces:
    """Of all parts, as they stood when this was made; of none, where no board is open."""

    def __init__(self, app, schematic):
        self._app = app
        self._board = design_of(app, schematic).get(BOARD)
        self._before = self._read()

    def _read(self):
        """{designator: its element}"""
        if self._board is None:
            return {}
        elements = parse(eagle_copy(self._app, self._board)).findall("drawing/board/elements/element")
        return {element.get("name"): element for element in elements}

    def bring_back(self):
        """Puts the parts where they stood. Answers in words what isn't as it was all the same, "" for nothing."""
        try:
            now = self._read()
            lines = [line for name in self._before.keys() & now.keys() for line in self._lines(name, now[name])]
            if lines:
                self._type(lines)
                now = self._read()
        except (Refused, RuntimeError, OSError) as error:
            return f"its board can't be read ({error}): see whether all parts stand there as they did"
        astray = [name for name, old in self._before.items() if name not in now or not _same_place(now[name], old)]
        bare = [name for name, old in self._before.items() if name not in astray and _own(now[name]) != _own(old)]
        told = [("aren't where they were", astray), ("have lost their lock, or the places of their labels", bare)]
        return "; ".join(f"on the board, these parts {what}: {', '.join(names[:12])}" for what, names in told if names)

    def _lines(self, name, now):
        was, stands = Placement.of(self._before[name]), Placement.of(now)
        if was.mirrored != stands.mirrored:
            yield f"MIRROR {quoted(name)}"
        if was.rot != stands.rot:
            yield f"ROTATE ={self._before[name].get('rot', 'R0')} {quoted(name)}"
        if not same((was.x, was.y), (stands.x, stands.y)):
            yield f"MOVE {quoted(name)} {at_point((was.x, was.y))}"

    def _type(self, lines):
        with in_front(self._app, self._board), on_fine_grid(self._app), contextlib.suppress(RuntimeError):
            for line in lines:
                type_line(self._app, confirmed("NO", line))


def _same_place(element, other):
    one, two = Placement.of(element), Placement.of(other)
    return one.rot == two.rot and same((one.x, one.y), (two.x, two.y))


def _own(element):
    return element.get("smashed", "no"), element.get("locked", "no")
