"""Edits of placed parts.

  sch_edit           edits [{designator, action: move (x, y mil), moveBy (dx, dy mil), rotate (degrees),
                     designator (to), comment (text) or delete}] -> applied, results, pinsOnOtherNets
  annotate           numbers the designators that end in "?" -> planned or renamed, skippedMultiPart
  sch_reset_fields   references? or all, fields? -> reset, untouched
"""

import re
from dataclasses import dataclass

from argument_values import check_members
from board_geometry import Placement
from editor_commands import at_point, confirmed, quoted
from refusals import the_one
from sch_arguments import each_of, names_of, number_of, refuse_all, rows_of, text_of
from sch_followers import Motion, commands_along
from sch_geometry import MIL, at, rounded, same, shifted
from sch_library import named, transform
from sch_order_numbers import order_numbers
from sch_placing import check_designator
from sch_products import attribute_commands, attributes_after, dropped, value_command
from sch_reading import sfail
from sch_room import Room
from sch_sheet import Sheet

# Parts

_MEMBERS = {  # of an edit, by its action
    "move": ("x", "y"),
    "moveBy": ("dx", "dy"),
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
    value: str
    gates: list  # those that are placed
    deleted: bool = False

    def placed_name(self, gate):
        """What MOVE and ROTATE take."""
        is_alone = [one.sheet for one in self.gates].count(gate.sheet) == 1
        return quoted(self.old_name + gate.name * (not is_alone))


def sch_edit(edit, args):
    parts, lines = _parts_of(edit.before), []

    def plan(row):
        part, gates = _meant(parts, str(row.get("designator") or ""), edit)
        lines.extend((gates[0].sheet, line) for line in _commands(parts, part, gates, row))
        return part, gates, row

    rows = rows_of(args.get("edits"), "edits is [{designator, action, ...}]")
    for row in rows:
        if members := _MEMBERS.get(row.get("action")):
            check_members(row, f"{row.get('designator')}: {row['action']}", ("designator", "action", *members))
    planned, failed = each_of(rows, plan, lambda row: {"edit": row})
    taken = _keep_taken_names(parts)
    for part, gates, row in list(planned):
        if row["action"] == "designator" and part.old_name in taken:
            planned.remove((part, gates, row))
            error = f"{taken[part.old_name]} is taken"
            failed.append({"edit": row, "error": error, "code": "designator_taken"})
    if not planned:
        refuse_all("No edit applies", failed)
    edit.commands = edit.on_sheets(lines + _labels_along(edit.before, parts))
    lost = _drop_numbers(edit, parts)
    edit.commands += _rename_commands(parts)
    answer = [{"designator": row["designator"], "check": row["action"]} for _, _, row in planned]
    if edit.dry_run:
        return edit.plan(planned=answer, failed=failed, **lost)
    edit.run()
    now = {part.name.upper(): part for part in _parts_of(edit.after) if part.gates}
    wrong = [part.old_name for part in parts if part.gates and not _is_as_planned(part, now, parts)]
    if wrong:
        placed = any(row["check"] in _PLACING for row in answer)
        why = " (Fusion leaves a part alone whose pin or wire would land on another net)" if placed else ""
        edit.undo(f"parts {', '.join(wrong)} did not read back as asked{why}")
    joined = _joined_pins(edit, parts)
    return edit.reply(
        applied=len(planned),
        failed=failed,
        results=[{**row, "result": "ok"} | what for row, what in zip(answer, _what_lies_under(edit, planned))],
        **lost,
        # A pin that comes to lie on a wire is connected with it, without a question.
        **({"pinsOnOtherNets": joined} if joined else {}),
    )


def _what_lies_under(edit, planned):
    """For each edit. Fusion sets a part down on anything."""
    rooms = {}
    for part, gates, row in planned:
        number = gates[0].sheet
        if part.deleted or row["action"] not in _PLACING:
            yield {}
            continue
        if number not in rooms:
            rooms[number] = [Room(Sheet(one, number, one.sheets[number - 1])) for one in (edit.before, edit.after)]
        before, now = rooms[number]
        known = before.under(part.old_name)
        lies_on = [what for what in now.under(part.name) if what not in known]
        yield {"liesOn": lies_on} if lies_on else {}


def _parts_of(snapshot):
    parts = {name: _Part(name, name, part.get("value", ""), []) for name, part in snapshot.lib.parts.items()}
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
    called = [part for part in left if part.old_name == name] or [part for part in left if part.name == name]
    number, is_given = edit.sheet.number, edit.args.get("sheet") is not None
    found = [(part, part.gates) for part in called]
    found = found or [(part, [gate]) for part in left for gate in part.gates if name == f"{part.old_name}.{gate.name}"]
    for part, gates in found:
        on = [gate.sheet for gate in gates]
        if number in on or not is_given:
            chosen = number if number in on else min(on)
            return part, [gate for gate in gates if gate.sheet == chosen]
    sfail("designator_not_found", f"no part {name} on this sheet{edit.sheet.elsewhere(name)}")


def _commands(parts, part, gates, row):
    """The commands for one edit, but for new names; `part` becomes what it asks for."""
    action = row.get("action")
    if action not in _MEMBERS:
        sfail("bad_args", "action is move, moveBy, rotate, designator, comment or delete")
    if action == "move":
        x, y = (number_of(row, axis, "x and y are numbers, in mil") * MIL for axis in ("x", "y"))
        return _move(part, gates, (x - gates[0].at[0], y - gates[0].at[1]))
    if action == "moveBy":
        by = [number_of(row, axis, "dx and dy are numbers, in mil", 0) * MIL for axis in ("dx", "dy")]
        return _move(part, gates, by)
    if action == "rotate":
        hint = "Gates turn one at a time: pass designator as a candidate has it."
        gate = the_one("gate", row["designator"], gates, lambda gate: _told(part, gate), hint)
        gate.angle = number_of(row, "degrees", "degrees is a number") % 360
        return [confirmed("NO", f"ROTATE ={'M' * gate.mirrored}R{gate.angle:g} {part.placed_name(gate)}")]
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
        part.value = text_of(row["text"])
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
    return {
        "orderedAnew": lost,
        "_hint": "orderedAnew: numbersDropped were given for the old value. Set those of the new one with "
        "fusion_sheet_params, or take another product with fusion_sch_swap_part.",
    }


def _move(part, gates, by):
    """What is ahead goes first, and makes room."""
    gates = sorted(gates, key=lambda gate: gate.at[0] * by[0] + gate.at[1] * by[1], reverse=True)
    for gate in gates:
        gate.at = shifted(gate.at, by)
    return [confirmed("NO", f"MOVE {part.placed_name(gate)} {at_point(gate.at)}") for gate in gates]


def _labels_along(snapshot, parts):
    """(sheet's number, command) for what hangs on the gates that move."""
    before = {part.old_name: part.gates for part in _parts_of(snapshot)}
    motions = {}  # by sheet
    for part in parts:
        for old, new in zip(before[part.old_name], part.gates):
            if old.placement != new.placement and not part.deleted:
                motion = Motion.between(old.placement, new.placement)
                motions.setdefault(old.sheet, {})[part.old_name, old.name] = motion
    sheets = ((number, Sheet(snapshot, number, snapshot.sheets[number - 1])) for number in sorted(motions))
    return [(number, line) for number, sheet in sheets for line in commands_along(sheet, motions[number])]


def _rename_commands(parts):
    """Where parts change places, one goes by another name meanwhile."""
    left = [part for part in parts if not part.deleted]
    renamed = {part.old_name: part.name for part in left if part.name != part.old_name}
    taken, commands = {part.old_name.upper() for part in left}, []
    while renamed:
        old = next((old for old, new in renamed.items() if new.upper() not in taken - {old.upper()}), None)
        new = renamed.pop(old) if old else None
        if old is None:
            old, last = renamed.popitem()
            new = next(name for number in range(1, len(taken) + 2) if (name := f"{old}_{number}").upper() not in taken)
            renamed[new] = last
        taken = taken - {old.upper()} | {new.upper()}
        commands.append(name_command(old, new))
    return commands


def name_command(old, new):
    return confirmed("YES", f"NAME {quoted(old)} {quoted(new)}")


def _is_as_planned(part, now, parts):
    found = now.get(part.name.upper())
    if part.deleted:
        return found is None or any(one.name == part.name and not one.deleted for one in parts)
    gates = {gate.name: gate for gate in found.gates} if found else {}
    return gates.keys() == {gate.name for gate in part.gates} and found.value == part.value and all(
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
    for number, (old, new) in enumerate(zip(edit.before.sheets, edit.after.sheets), 1):
        was, now = Sheet(edit.before, number, old).pin_nets, Sheet(edit.after, number, new).pin_nets
        was = {(names[part], gate, pin): net for (part, gate, pin), net in was.items() if part in names}
        joined += [key for key in {**was, **now} if was.get(key) != now.get(key)]
    return [edit.after.lib.pin_name(*key) for key in joined]


# Designators


def annotate(edit, args):
    used = {name.upper() for name in edit.before.lib.parts}
    rows = []
    for number, sheet in enumerate(edit.before.sheets, 1):
        from_top = sorted(sheet.findall("instances/instance"), key=lambda one: (-at(one)[1], at(one)[0]))
        for name in dict.fromkeys(one.get("part") for one in from_top):
            if name.endswith("?") and not any(row["from"] == name for row in rows):
                new = _next_free(name.rstrip("?") or "U", used)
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


def _next_free(prefix, used):
    return next(name for number in range(1, len(used) + 2) if (name := f"{prefix}{number}").upper() not in used)


# Smashed texts


def sch_reset_fields(edit, args):
    wanted = names_of(args.get("references"))
    if not wanted and not args.get("all"):
        sfail("bad_args", "Give references, or all:true")
    placed = {instance.get("part") for instance in edit.sheet.instances}
    missing = [name for name in wanted if name not in placed]
    if missing:
        where = edit.sheet.elsewhere(*missing)
        sfail("designator_not_found", f"No part {', '.join(missing)} on sheet {edit.sheet.number}{where}")
    fields = [_FIELDS.get(name.lower(), name.upper()) for name in names_of(args.get("fields")) or ["name", "value"]]
    homes, moves, untouched = [], [], []
    for instance in edit.sheet.instances:
        for field in fields if not wanted or instance.get("part") in wanted else []:
            home, why = _home(edit.before.lib, instance, field)
            row = {"ref": instance.get("part"), "field": field}
            if why:
                untouched.append({**row, "why": why})
            elif _field_commands(_field(instance, field), home):
                moves.append((_field(instance, field), home))
                homes.append((row, instance.get("gate"), home))
            else:
                untouched.append({**row, "why": "already where the symbol puts it"})
    edit.commands = _commands_home(moves)
    answer = {"reset": [row for row, _, _ in homes], "untouched": untouched}
    if not homes:
        return edit.unchanged(**answer, saved=False)
    if edit.dry_run:
        return edit.plan(**answer)
    edit.run()
    now = {(one.get("part"), one.get("gate")): one for one in edit.now.instances}
    wrong = [
        f"{row['ref']}.{row['field']}"
        for row, gate, home in homes
        if _field_commands(_field(now[row["ref"], gate], row["field"]), home)
    ]
    if wrong:
        edit.undo(f"Fields {', '.join(wrong[:8])} did not read back where the symbol puts them")
    if edit.changed():
        edit.undo(f"Something besides the fields changed ({edit.what_changed()})")
    return edit.reply(**answer)


_FIELDS = {"designator": "NAME", "name": "NAME", "value": "VALUE"}
_ASIDE = (0.9, 0.9)  # mm, off the usual grids


def _field(instance, field):
    """The smashed text of that name; None when the symbol's own text is drawn."""
    found = named(instance, "attribute", field)
    return None if found is None or found.get("x") is None else found


def _home(lib, instance, field):
    """(point, rotation, alignment) of the symbol's text, or None with the reason."""
    if _field(instance, field) is None:
        return None, "not smashed: already where the symbol puts it"
    symbol = lib.symbol_of(instance)
    texts = [] if symbol is None else symbol.findall("text")
    text = next((text for text in texts if (text.text or "").strip().upper() == f">{field}"), None)
    if text is None:
        return None, f"the symbol has no >{field} text"
    outer, inner = Placement.of(instance), Placement.of(text)
    angle = (outer.degrees + (-inner.degrees if outer.mirrored else inner.degrees)) % 360
    rotation = f"{'M' * (outer.mirrored != inner.mirrored)}R{angle:g}"
    return (rounded(transform(instance, at(text))), rotation, text.get("align", "bottom-left")), None


def _commands_home(moves):
    """For [(text, home)]. A text is taken by a click, so one that stands where another belongs steps aside first."""
    aside, onward = [], []
    for field, home in moves:
        start = at(field)
        if not same(start, home[0]) and any(same(start, other[0]) for _, other in moves):
            start = shifted(start, _ASIDE)
            aside.append(confirmed("NO", f"MOVE {at_point(at(field))} {at_point(start)}"))
        onward += _field_commands(field, home, start)
    return aside + onward


def _field_commands(field, home, start=None):
    """What brings the text home, from `start` or from where it stands; nothing when it is there."""
    if field is None:  # the symbol's own text is drawn
        return []
    point, rotation, align = home
    commands = []
    if not same(at(field), point):
        commands.append(confirmed("NO", f"MOVE {at_point(start or at(field))} {at_point(point)}"))
    if re.sub("^S", "", field.get("rot", "R0")) != rotation:
        commands.append(f"ROTATE ={rotation} {at_point(point)};")
    if field.get("align", "bottom-left") != align:
        commands.append(f"CHANGE ALIGN {align} {at_point(point)};")
    return commands


PART_EDITS = {"annotate": annotate, "sch_edit": sch_edit, "sch_reset_fields": sch_reset_fields}
