"""The editor of one open drawing: runs command lines, asks the user, and keeps what the commands share."""

from dataclasses import dataclass

from editor import commands
from editor.command_line import MM_PER_UNIT, CommandError, length, read_points, split_commands
from editor.fusion_form import plain_of
from editor.shapes import extent
from editor.wiring import Declined


_STYLE = {
    "align": "bottom-left",
    "drill": "0.6",
    "isolate": "0",
    "orphans": "no",
    "pour": "solid",
    "rank": "1",
    "ratio": "8",
    "size": "1.778",
    "thermals": "yes",
    "width": "0.1524",
}


@dataclass(slots=True)
class Guesses:
    """What Fusion does where nobody has seen it: a test tries both ways."""

    replace_keeps_value: bool = True
    replace_keeps_attributes: bool = True
    replace_keeps_wires_by: str = "place"  # or "pad", "pin", which is its name, or "none"
    links_are_told: bool = True  # adsk.electron tells a board's schematic and project, and theirs
    links_each_design: bool = True  # also one that is open a second time from the same files; else only the first
    designs_stay_together: bool = False  # a save takes the rest of the design along, and so does closing its project
    saves_over_names: bool = True  # a drawing that takes the name of another one's file is its next version


class Editor:
    """`ask(text, title, buttons)` shows a dialog and answers the pressed button; `changed()` hears of every change."""

    def __init__(self, name, drawing, libraries, ask, changed, guesses):
        self.name = name
        self.drawing = drawing
        self.libraries = libraries
        self.guesses = guesses
        self._ask = ask
        self._changed = changed
        self._changing = self._computed = False  # what the command that runs has done so far
        self.partner = lambda: None  # answers the editor of the design's open schematic or board, for the other one
        self.confirm = None  # the answer that SET CONFIRM gives to every question of this line
        self.sheet_number = 1
        self.edited = None  # in a library: the element that is shown, such as a symbol
        self.window = None  # the part of the sheet in view, (x1, y1, x2, y2); None shows everything
        self.group = None  # the corners of the last GROUP
        self.shown = []  # the names that SHOW highlights
        self.layer = 97 if drawing.kind == "sch" else 21
        self.style = dict(_STYLE)  # how the next things will look; CHANGE sets it
        self.wire_bend = 0  # a guess; on a real desktop it is what the user last chose
        self.grid_before = None
        self.layers_before = {}
        self.findings = []  # of the last rule check
        self._checked_at = None  # the drawing's revision then

    # Running commands

    def run(self, line):
        """Runs the commands of a line in order and answers what they print; raises CommandError at the first refusal.

        SET CONFIRM holds for its own line only: on the next one the user is asked again.
        """
        printed = []
        try:
            for words in split_commands(line):
                printed.append(self._run_one(words[0].upper(), words[1:]) or "")
        finally:
            self.confirm = None
        return "\n".join(text for text in printed if text)

    def _run_one(self, name, words):
        command = commands.find(self.drawing.kind, name)
        self._changing = self._computed = False
        try:
            answer = command(self, read_points(words, self.unit))
        except Declined:
            self._take_back()
            return "Nothing changed"
        except Exception:
            self._take_back()
            raise
        if self._changing or self._computed:
            self.tell_change()
        return answer

    def tell_change(self):
        self._changed()

    def apply(self, action):
        """A change that comes from elsewhere in Fusion, as one step for UNDO."""
        self._changing = False
        self.change()
        action()
        self.tell_change()

    def change(self):
        """A command calls this before it changes the drawing; all of one command is one step for UNDO."""
        if not self._changing:
            self.drawing.remember(self.drawing.snapshot())
            self._changing = True

    def change_beside_history(self):
        """A rule check makes the document modified, but is no step for UNDO."""
        self._computed = True

    def keep_findings(self, findings):
        self.findings, self._checked_at = findings, self.drawing.revision

    @property
    def checked(self):
        """Fusion says "recently"; that this means "since the last change" is a guess."""
        return self._checked_at == self.drawing.revision

    def _take_back(self):
        if self._changing:
            self.drawing.forget_change()

    def yes(self, question):
        """The answer of SET CONFIRM when it stands on the same line, else the user's."""
        if self.confirm is None:
            return self._ask(question, "Fusion", ["Yes", "No"]) == "Yes"
        return self.confirm

    def show(self, title, text, buttons):
        """A dialog of its own, which no SET CONFIRM answers."""
        self._ask(text, title, buttons)

    # The drawing

    @property
    def sheet(self):
        """The sheet in view, of a schematic."""
        return self.sheets()[self.sheet_number - 1]

    @property
    def plain(self):
        return plain_of(self.sheet if self.drawing.kind == "sch" else self.drawing.content)

    def extent(self):
        """The box round all that is drawn there, (x1, y1, x2, y2) in mm."""
        return extent(self)

    def visible_box(self):
        return self.window or self.extent()

    def sheets(self):
        return self.drawing.content.findall("sheets/sheet")

    @property
    def grid(self):
        return self.drawing.root.find("drawing/grid")

    @property
    def unit(self):
        """The unit of numbers that come without one."""
        unit = "inch" if self.grid is None else self.grid.get("unit", "inch")
        return unit if unit in MM_PER_UNIT else "inch"

    def length(self, word):
        return length(word, self.unit)

    def point(self, words, index=-1):
        """The point at that place of a command; without one, a command waits for the mouse and does nothing else."""
        points = [word for word in words if isinstance(word, tuple)]
        if not points:
            raise CommandError("The command waits for a click")
        return points[index]
