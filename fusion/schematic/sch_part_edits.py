"""Edits of placed parts.

  sch_edit   edits [{designator, action: move (x, y mil; or xMm, yMm), moveBy (dx, dy), rotate (degrees),
             designator (to), comment (text) or delete}] -> applied, results, pinsOnOtherNets
  annotate   numbers the designators that end in "?" -> planned or renamed, skippedMultiPart
"""

from dataclasses import dataclass
from typing import NamedTuple

from argument_values import check_members, in_own_words
from board_geometry import Placement
from editor_commands import at_point, confirmed, quoted
from refusals import the_one
from sch_arguments import each_of, lengths_of, quarter_turn_of, refuse_all, rows_of, text_of
from sch_board_places import BoardPlaces
from sch_followers import Motion, commands_along
from sch_geometry import at, rounded, shifted
from sch_order_numbers import order_numbers
from sch_placing import check_designator
from sch_products import ORDERED_ANEW, attribute_commands, attributes_after, dropped, meant_value, value_command
from sch_reading import sfail
from sch_room import Room
from sch_sheet import Sheet, all_sheets

_MEMBERS = {  # of an edit, by its action
    "move": ("x", "y", "xMm", "yMm"),
    "moveBy": ("dx", "dy", "dxMm", "dyMm"),
    "rotate": ("degrees",),
    "designator": ("to",),
    "comment": ("text",),
    "delete": (),
}

_PLACING = ("move", "moveBy", "rotate")


@dataclass
class _Gate:
    name: str
    sheet: int  # its number
    at: tuple
    angle: float
    mirrored: bool

    @property
    def placement(self):
        return Placement(*self.at, self.angle, self.mirrored)


@dataclass
class _Part:
    """What a part is to be like after the edits. The commands call it by its old name."""

    old_name: str
    name: str
    component: str
    value: str
    gates: list  # those that are placed
    deleted: bool = False

    def placed_name(self, gate):
        """What MOVE and ROTATE take."""
        is_alone_there = [one.sheet for one in self.gates].count(gate.sheet) == 1
        return quoted(self.old_name if is_alone_there else self.old_name + gate.name)


class _Planned(NamedTuple):
    """An edit that can be done."""

    part: _Part
    sheet: int
    row: dict  # as it was posted

    @property
    def action(self):
        return self.row["action"]

    def told(self):
        return {"designator": self.row["designator"], "check": self.action}


def sch_edit(edit, args):
    parts, lines = _parts_of(edit.before), []

    def plan(row):
        part, gates = _meant(parts, str(row.get("designator") or ""), edit)
        lines.extend((gates[0].sheet, line) for line in _commands(parts, part, gates, row))
        return _Planned(part, gates[0].sheet, row)

    rows = rows_of(args.get("edits"), "edits is [{designator, action, ...}]")
    rows = [_with_new_value(edit.before.lib, row) if row.get("action") == "comment" else row for row in rows]
    rows = [in_own_words(row, ("designator", "action", *_MEMBERS.get(row.get("action"), ()))) for row in rows]
    for row in rows:
        if members := _MEMBERS.get(row.get("action")):
            if row["action"] == "moveBy" and row.keys() & set(members):
                members += _MEMBERS["move"]  # where a listed part stands
            check_members(row, f"{row.get('designator')}: {row['action']}", ("designator", "action", *members))
    planned, failed = each_of(rows, plan, lambda row: {"edit": row})
    taken = _keep_taken_names(parts)
    for one in list(planned):
        if one.action == "designator" and one.part.old_name in taken:
            planned.remove(one)
            error = f"{taken[one.part.old_name]} is taken"
            failed.append({"edit": one.row, "error": error, "code": "designator_taken"})
    if not planned:
        refuse_all("No edit applies", failed)
    ahead, behind = _labels_along(edit.before, parts)
    edit.commands = edit.on_sheets(ahead + lines + behind)
    lost = _drop_numbers(edit, parts)
    edit.commands += _rename_commands(parts)
    if edit.dry_run:
        return edit.plan(planned=[one.told() for one in planned], failed=failed, **lost)
    if any(part.deleted for part in parts):
        edit.board = BoardPlaces(edit.app, edit.before.document)
    edit.run()
    _check(edit, parts, planned)
    answer = {
        "applied": len(planned),
        "failed": failed,
        "results": [
            {**one.told(), "result": "ok", **lies_on} for one, lies_on in zip(planned, _what_lies_under(edit, planned))
        ],
        **lost,
    }
    # A pin that comes to lie on a wire is connected with it, without a question.
    if joined := _joined_pins(edit, parts):
        answer["pinsOnOtherNets"] = joined
    return edit.reply(**answer)


def _with_new_value(lib, row):
    """Listed parts have their value twice: the one that was changed is the new one."""
    part = lib.parts.get(row.get("designator"))
    if part is None or row.get("text") is not None:
        return row
    listed = {"comment": part.get("value") or part.get("deviceset"), "value": lib.label(part)}
    said = {name: text_of(row[name]) for name in listed if row.get(name) is not None}
    new = {text for name, text in said.items() if text != listed[name]}
    if len(new) > 1:
        sfail("bad_args", f"{row['designator']}: comment and value say different things: pass one of them")
    if not new:
        return row
    return {"text": new.pop(), **{name: value for name, value in row.items() if name not in listed}}


def _check(edit, parts, planned):
    now = {part.name.upper(): part for part in _parts_of(edit.after) if part.gates}
    wrong = [part.old_name for part in parts if part.gates and not _is_as_planned(part, now, parts)]
    if wrong:
        why = ""
        if any(one.action in _PLACING for one in planned):
            why = " (Fusion leaves a part alone whose pin or wire would land on another net)"
        edit.undo(f"parts {', '.join(wrong)} did not read back as asked{why}")


def _what_lies_under(edit, planned):
    """For each edit {liesOn} with what its part has come to stand on: Fusion sets a part down on anything."""
    rooms = {}  # {sheet: (before, now)}
    for one in planned:
        if one.part.deleted or one.action not in _PLACING:
            yield {}
            continue
        if one.sheet not in rooms:
            rooms[one.sheet] = Room(Sheet(edit.before, one.sheet)), Room(Sheet(edit.after, one.sheet))
        before, now = rooms[one.sheet]
        known = before.under(one.part.old_name)
        lies_on = [what for what in now.under(one.part.name) if what not in known]
        yield {"liesOn": lies_on} if lies_on else {}


def _parts_of(snapshot):
    parts = {
        name: _Part(name, name, part.get("deviceset", ""), part.get("value", ""), [])
        for name, part in snapshot.lib.parts.items()
    }
    for number, sheet in enumerate(snapshot.sheets, 1):
        for instance in sheet.findall("instances/instance"):
            placement = Placement.of(instance)
            gate = _Gate(instance.get("gate"), number, at(instance), placement.degrees, placement.mirrored)
            parts[instance.get("part")].gates.append(gate)
    return list(parts.values())


def _meant(parts, name, edit):
    """The part of that name with its gates on one sheet, or with the one gate that is meant, as U1.P.

    The names are those from before these edits, so that two parts can change places. What nobody was called then, can
    be a part's new name. `sheet` is only asked for a part that has gates on several.
    """
    left = [part for part in parts if part.gates and not part.deleted]
    named = [part for part in left if part.old_name == name] or [part for part in left if part.name == name]
    found = [(part, part.gates) for part in named]
    if not found:
        found = [(part, [gate]) for part in left for gate in part.gates if name == f"{part.old_name}.{gate.name}"]
    for part, gates in found:
        sheets = [gate.sheet for gate in gates]
        if edit.sheet.number in sheets:
            return part, [gate for gate in gates if gate.sheet == edit.sheet.number]
        if edit.args.get("sheet") is None:
            return part, [gate for gate in gates if gate.sheet == min(sheets)]
    sfail("designator_not_found", f"no part {name} on this sheet{edit.sheet.elsewhere(name)}")


def _commands(parts, part, gates, row):
    """The commands for one edit, but for new names; `part` becomes what it asks for."""
    action = row.get("action")
    if action not in _MEMBERS:
        sfail("bad_args", "action is move, moveBy, rotate, designator, comment or delete")
    if action == "move":
        x, y = lengths_of(row, ("x", "y"))
        return _move(part, gates, (x - gates[0].at[0], y - gates[0].at[1]))
    if action == "moveBy":
        return _move(part, gates, lengths_of(row, ("dx", "dy"), 0))
    if action == "rotate":
        hint = "Gates turn one at a time: pass designator as a candidate has it."
        gate = the_one("gate", row["designator"], gates, lambda gate: _told(part, gate), hint)
        gate.angle = quarter_turn_of(row, "degrees")
        return [confirmed("NO", f"ROTATE ={gate.placement.rot} {part.placed_name(gate)}")]
    if row["designator"] not in (part.old_name, part.name):
        sfail("bad_args", f"{action} is for the whole part: name it {part.name}")
    if action == "designator":
        new = str(row.get("to") or "")
        check_designator(new)
        if any(one.name.upper() == new.upper() and one.name != one.old_name for one in parts if one is not part):
            sfail("designator_taken", f"{new} is taken")  # by an edit before this one
        part.name = new
        return []
    if action == "comment":
        if row.get("text") is None:
            sfail("bad_args", 'text is the new value ("" for none)')
        part.value = meant_value(part.component, text_of(row["text"]))
        return [value_command(part.old_name, part.value)]
    part.deleted = True
    return [confirmed("YES", f"DELETE {quoted(part.old_name)}")]


def _told(part, gate):
    return {"designator": f"{part.old_name}.{gate.name}", "at": rounded(gate.at), "degrees": gate.angle}


def _keep_taken_names(parts):
    """{old name: new name} of the parts whose new name another one keeps. They keep theirs, which a third may want."""
    taken = {}
    left = [part for part in parts if not part.deleted]
    while True:
        kept = {part.name.upper() for part in left if part.name == part.old_name}
        refused = [part for part in left if part.name != part.old_name and part.name.upper() in kept]
        if not refused:
            return taken
        for part in refused:
            taken[part.old_name], part.name = part.name, part.old_name


def _drop_numbers(edit, parts):
    """A part with a new value isn't ordered by the number of its old one."""
    lib, lost = edit.before.lib, []
    for part in parts:
        old = lib.parts[part.old_name]
        if part.deleted or part.value == old.get("value", ""):
            continue
        has, due = lib.attributes(old), attributes_after(lib, old, {"VALUE": part.value})
        commands = attribute_commands(part.old_name, has, due)
        edit.commands += commands
        if commands:
            lost.append({"designator": part.name, **dropped(has, due), "numbers": order_numbers(due)})
    if not lost:
        return {}
    return {"orderedAnew": lost, "_hint": ORDERED_ANEW}


def _move(part, gates, by):
    """What is ahead goes first, and makes room."""
    gates = sorted(gates, key=lambda gate: gate.at[0] * by[0] + gate.at[1] * by[1], reverse=True)
    for gate in gates:
        gate.at = shifted(gate.at, by)
    return [confirmed("NO", f"MOVE {part.placed_name(gate)} {at_point(gate.at)}") for gate in gates]


def _labels_along(snapshot, parts):
    """(sheet's number, command) for what hangs on the gates that move: what goes before them, and what follows."""
    before = {part.old_name: part.gates for part in _parts_of(snapshot)}
    motions = {}  # by sheet
    for part in parts:
        for old, new in zip(before[part.old_name], part.gates):
            if old.placement != new.placement and not part.deleted:
                motion = Motion.between(old.placement, new.placement)
                motions.setdefault(old.sheet, {})[part.old_name, old.name] = motion
    along = {number: commands_along(Sheet(snapshot, number), motions[number]) for number in sorted(motions)}
    return [[(number, line) for number in along for line in along[number][when]] for when in (0, 1)]


def _rename_commands(parts):
    """Where parts change places, one goes by another name meanwhile."""
    left = [part for part in parts if not part.deleted]
    renamed = {part.old_name: part.name for part in left if part.name != part.old_name}
    taken, commands = {part.old_name.upper() for part in left}, []
    while renamed:
        old = next((old for old, new in renamed.items() if new.upper() not in taken - {old.upper()}), None)
        if old is None:  # each of them waits for another one's name
            old, name_to_be = renamed.popitem()
            new = next_free(f"{old}_", taken)
            renamed[new] = name_to_be
        else:
            new = renamed.pop(old)
        taken = taken - {old.upper()} | {new.upper()}
        commands.append(name_command(old, new))
    return commands


def name_command(old, new):
    return confirmed("YES", f"NAME {quoted(old)} {quoted(new)}")


def _is_as_planned(part, now, parts):
    """`now` has the placed parts as they are, by their names in capitals."""
    found = now.get(part.name.upper())
    if part.deleted:
        another_has_its_name = any(one.name == part.name and not one.deleted for one in parts)
        return found is None or another_has_its_name
    if found is None or found.value != part.value:
        return False
    gates = {gate.name: gate for gate in found.gates}
    return gates.keys() == {gate.name for gate in part.gates} and all(
        _stands_as(gates[gate.name], gate) for gate in part.gates
    )


def _stands_as(gate, planned):
    turn = abs(gate.angle - planned.angle) % 360
    return (
        max(abs(a - b) for a, b in zip(gate.at, planned.at)) <= 0.01
        and min(turn, 360 - turn) <= 0.01
        and gate.mirrored == planned.mirrored
    )


def _joined_pins(edit, parts):
    """The pins that are on another net than before, on any sheet."""
    names = {part.old_name: part.name for part in parts if not part.deleted}
    joined = []
    for old, new in zip(all_sheets(edit.before), all_sheets(edit.after)):
        was = {(names[part], gate, pin): net for (part, gate, pin), net in old.pin_nets.items() if part in names}
        joined += [key for key in {**was, **new.pin_nets} if was.get(key) != new.pin_nets.get(key)]
    return [edit.after.lib.pin_name(*key) for key in joined]


# Designators


def annotate(edit, args):
    used = {name.upper() for name in edit.before.lib.parts}
    rows = []
    for number, sheet in enumerate(edit.before.sheets, 1):
        from_top = sorted(sheet.findall("instances/instance"), key=lambda one: (-at(one)[1], at(one)[0]))
        for name in dict.fromkeys(one.get("part") for one in from_top):
            if name.endswith("?") and not any(row["from"] == name for row in rows):
                new = next_free(name.rstrip("?") or "U", used)
                used.add(new.upper())
                rows.append({"sheet": number, "from": name, "to": new})
                edit.commands.append(name_command(name, new))
    if edit.dry_run or not rows:
        answer = edit.plan if edit.dry_run else edit.unchanged
        return answer(planned=rows, renamed=[], skippedMultiPart=[])
    edit.run()
    missing = [f"{row['from']} to {row['to']}" for row in rows if row["to"] not in edit.after.lib.parts]
    if missing:
        edit.undo(f"renames {', '.join(missing[:3])} did not read back")
    return edit.reply(renamed=[{**row, "result": "ok"} for row in rows], skippedMultiPart=[])


def next_free(prefix, used):
    return next(name for number in range(1, len(used) + 2) if (name := f"{prefix}{number}").upper() not in used)


PART_EDITS = {"annotate": annotate, "sch_edit": sch_edit}
