"""How every edit of a schematic is made: planned as editor commands, typed, read back, and undone when that differs.

An action is a function (edit, args). It lists its commands, answers `edit.plan(...)` for a dry run, calls `edit.run()`,
compares, and answers `edit.reply(...)`.
"""

from functools import cached_property

from editor_commands import on_fine_grid, type_line
from refusals import Refused
from sch_arguments import pick_sheet
from sch_compare import changed_aspects
from sch_editor import sheet_shown, show_sheet, take_back
from sch_reading import SchError, read_document, sch_snapshot, sfail
from sch_sheet import Sheet, all_sheets
from sch_shorts import cuts, shorts


class EditStays(SchError):
    """A failed edit that could not be undone, wholly or at all."""

    def __init__(self, message):
        super().__init__("readback_mismatch", message)


class Edit:
    """`sheet` is the sheet as it was, `now` as it is after `run`. `before` is the schematic, if it was just read."""

    def __init__(self, app, args, before=None):
        self.app = app
        self.args = args
        self.dry_run = args.get("dryRun") is True
        self.before = self.after = before or sch_snapshot(app, args)
        refuse_stale(self.before, args)
        self.commands = []
        self.steps = 0  # that UNDO has to take back
        self.refusal = None  # what Fusion said to a command that it didn't take
        self.board = None  # the BoardPlaces from before it deleted parts

    @cached_property
    def sheet(self):
        return Sheet(self.before, pick_sheet(self.before.sheets, self.args))

    @cached_property
    def now(self):
        return Sheet(self.after, self.sheet.number)

    def run(self):
        """Types the commands and reads the sheet back."""
        try:
            self._type_commands()
        except RuntimeError as error:
            self.refusal = self.refusal or error
        self._read_back()

    def _type_commands(self):
        with sheet_shown(self.app, self.before, self.sheet.number), on_fine_grid(self.app):
            for command in self.commands:
                if not command.startswith("GROUP"):  # which only selects
                    self.steps += 1
                type_line(self.app, command)

    def on_sheets(self, lines):
        """The commands of [(sheet's number, command)], each with its sheet shown; at the end, the edit's own is."""
        commands, shown = [], self.sheet.number
        for number, command in lines:
            if number != shown:
                commands.append(show_sheet(number))
            commands.append(command)
            shown = number
        if shown != self.sheet.number:
            commands.append(show_sheet(self.sheet.number))
        return commands

    def again(self, commands):
        """A further pass of the same edit."""
        self.commands = commands
        self.run()

    def _read_back(self):
        try:
            self.after = read_document(self.app, self.before.document)
        except (Refused, RuntimeError, OSError) as error:
            why = f"The schematic could not be read back after the edit ({error}), which is in an unknown state"
            raise EditStays(f"{why}. Check it in Fusion") from None
        self.__dict__.pop("now", None)  # it is made anew from what was read

    def undo(self, why):
        """Puts the schematic back, and always ends in a refusal that says what came of it."""
        if self.refusal:
            why = f"{why} (Fusion refused a command: {self.refusal})"
        if (variant := self.before.variant) and any("; VALUE " in command for command in self.commands):
            why += f" (Fusion changes values in the default assembly variant alone: choose it in place of {variant})"
        if self.after.state == self.before.state:
            # An UNDO would take the user's own earlier edit.
            sfail("readback_mismatch", f"{why}; Fusion made no change, so nothing was undone")
        taken = take_back(self.app, self.before.document, self.steps, self.before.state)
        if taken.complete:
            left = self.board.bring_back() if self.board else ""
            sfail("readback_mismatch", f"{why}; every command was undone{left and f', but {left}'}")
        if taken.snapshot and taken.snapshot.state == self.after.state:
            where = "left in place"
        else:
            where = f"in an unknown state (revision {taken.snapshot.revision if taken.snapshot else 'not readable'})"
        how = f"so the {taken.steps} steps undone were redone"
        if taken.problem:
            how = f"which ended with: {taken.problem}"
        raise EditStays(
            f"{why}; UNDO did not return the schematic to its revision before the edit, {how}: the edit is {where}. "
            f"{what_stays(self.before, taken.snapshot)}. Check it in Fusion",
        )

    # Comparing

    def changed(self, *except_for):
        """The names of what differs now on the sheet: wires, junctions, texts, labels, parts, buses."""
        return changed_aspects(self.sheet, self.now, except_for)

    def what_changed(self, *except_for):
        return ", ".join(self.changed(*except_for)) or "nothing else"

    def refuse_shorts(self, meant, renamed=None):
        """Undoes an edit that joins nets when it has connected more than the `Groups` that were meant, or cut a net.

        `renamed` has {net: its new name}.
        """
        if found := cuts(self.before, self.after):
            self.undo(f"Pins of {', '.join(found[:8])} would no longer be on one net")
        if found := shorts(self.before, self.after, meant, renamed or {}):
            self.undo(f"The new wiring touches other wiring and would short {', '.join(found[:8])}")

    # Answering

    def plan(self, **keys):
        """The answer of a dry run."""
        head = {"success": True, "mutated": False, "dryRun": True, **self.before.keys, "sheet": self.sheet.number}
        return {**head, "commands": self.commands, **keys}

    def unchanged(self, **keys):
        """The answer when there is nothing to do."""
        return {"success": True, "mutated": False, **self.before.keys, "sheet": self.sheet.number, **keys}

    def reply(self, **keys):
        if self.refusal:
            self.undo("Not every command ran")
        head = {"success": True, "mutated": True, **self.after.keys, "sheet": self.sheet.number, "saved": False}
        return {**head, **keys}


def what_stays(before, now):
    """In words, what an edit has left that could not be undone; `now` is None for a schematic that can't be read."""
    if now is None:
        return "What stays of it can't be told, as Fusion gives no copy of the schematic"
    kept, parts = before.lib.parts, now.lib.parts
    rows = [
        ("new parts", [name for name in parts if name not in kept]),
        ("missing parts", [name for name in kept if name not in parts]),
        ("new sheets", [str(number) for number in range(len(before.sheets) + 1, len(now.sheets) + 1)]),
    ]
    for old, new in zip(all_sheets(before), all_sheets(now)):
        rows.append((f"changed on sheet {old.number}", changed_aspects(old, new)))
    told = "; ".join(f"{what}: {', '.join(names[:12])}" for what, names in rows if names)
    return f"What stays is {told or 'a change of values, names or attributes'}"


def refuse_file(args):
    if args.get("filePath"):
        sfail("unsupported", "Edits act on the open design; filePath is for reads")


def refuse_stale(snapshot, args):
    expected = args.get("expectedRevision")
    if expected is not None and expected != snapshot.revision:
        sfail(
            "stale_schematic",
            f"expectedRevision is {expected} but the schematic is now {snapshot.revision}: read it again",
        )


def carry_out(edit, action):
    """Runs one edit. Whatever goes wrong on the way, no half of it stays without a word."""
    try:
        return action(edit, edit.args)
    except Refused as refused:
        if refused.answer["errorCode"] != "readback_mismatch" and edit.after.state != edit.before.state:
            edit.undo(str(refused))
        raise
    except Exception as error:
        if edit.steps:
            edit.undo(f"{type(error).__name__}: {error}")
        raise
