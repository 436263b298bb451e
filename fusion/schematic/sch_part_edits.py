"""Edits of placed parts.

  sch_edit           edits [{designator, action: move (x, y mil), moveBy (dx, dy mil), rotate (degrees),
                     designator (to), comment (text) or delete}] -> applied, results, pinsOnOtherNets
  annotate           numbers the designators that end in "?" -> planned or renamed, skippedMultiPart
  sch_reset_fields   references? or all, fields? -> reset, untouched
"""

import re
from argument_values import check_members
from collections import Counter
from dataclasses import dataclass

from board_geometry import Placement
from editor_lines import at_point, confirmed, quoted
from refusals import the_one
from sch_arguments import all_of, names_of, number_of, rows_of, text_of
from sch_geometry import MIL, at, rounded, same, shifted
from sch_library import named, transform
from sch_placing import check_designator
from sch_order_numbers import order_numbers
from sch_products import attribute_commands, attributes_after, dropped, value_command
from sch_reading import sfail
from sch_room import Room
from sch_sheet import pin_name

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
    at: tuple
    angle: float
    mirrored: bool


@dataclass
class _Part:
    """What a part on the sheet is to be like after the edits. The commands call it by its old name."""

    old_name: str
    name: str
    value: str
    gates: list  # those on the sheet
    deleted: bool = False

    def placed_name(self, gate):
        """What MOVE and ROTATE take."""
        return quoted(self.old_name + (gate.name if len(self.gates) > 1 else ""))


def sch_edit(edit, args):
    parts = _parts_of(edit.before, edit.sheet)

    def plan(row):
        part, gates = _meant(parts, str(row.get("designator") or ""), edit.sheet)
        edit.commands += _commands(part, gates, row)
        return part, {"designator": row["designator"], "check": row["action"]}

    planned = all_of(rows_of(args.get("edits"), "edits is [{designator, action, ...}]"), plan)
    lost = _drop_numbers(edit, parts)
    renamed = {part.old_name: part.name for part in parts if part.name != part.old_name and not part.deleted}
    deleted = {part.old_name for part in parts if part.deleted}
    edit.commands += _rename_commands(renamed, [name for name in edit.before.lib.parts if name not in deleted])
    if edit.dry_run:
        return edit.plan(planned=[row for _, row in planned], **lost)
    edit.run()
    now = {part.name.upper(): part for part in _parts_of(edit.after, edit.now)}
    gone = {name.upper() for name in deleted - set(renamed.values())}
    results = [{**row, "result": "ok" if _is_as_planned(part, now, gone) else "mismatch"} for part, row in planned]
    wrong = [row for row in results if row["result"] != "ok"]
    if wrong:
        placed = any(row["check"] in _PLACING for row in wrong)
        why = " (Fusion leaves a part alone whose pin or wire would land on another net)" if placed else ""
        edit.undo(f"parts {', '.join(row['designator'] for row in wrong)} did not read back as asked{why}")
    answer = {"applied": len(planned), "results": _with_what_lies_under(edit, planned, results), **lost}
    joined = _joined_pins(edit, parts)
    # A pin that comes to lie on a wire is connected with it, without a question.
    return edit.reply(**answer, **({"pinsOnOtherNets": joined} if joined else {}))


def _with_what_lies_under(edit, planned, results):
    """Wires follow a part, labels don't, and Fusion sets a part down on anything."""
    if not any(row["check"] in _PLACING for row in results):
        return results
    before, now = Room(edit.sheet), Room(edit.now)
    for (part, _), row in zip(planned, results):
        known = before.under(part.old_name)
        lies_on = [] if part.deleted else [what for what in now.under(part.name) if what not in known]
        if lies_on and row["check"] in _PLACING:
            row["liesOn"] = lies_on
    return results


def _parts_of(snapshot, sheet):
    parts = {}
    for instance in sheet.instances:
        name, placement = instance.get("part"), Placement.of(instance)
        part = parts.setdefault(name, _Part(name, name, snapshot.lib.parts[name].get("value", ""), []))
        part.gates.append(_Gate(instance.get("gate"), at(instance), placement.degrees, placement.mirrored))
    return list(parts.values())


def _meant(parts, name, sheet):
    """The part of that name with its gates on the sheet, or with the one gate that is meant, as U1.P.

    The names are those from before these edits, so that two parts can change places. What nobody was called then, can
    be a part's new name.
    """
    left = [part for part in parts if not part.deleted]
    called = [part for part in left if part.old_name == name] or [part for part in left if part.name == name]
    if called:
        return called[0], called[0].gates
    for part in left:
        for gate in part.gates:
            if name == f"{part.old_name}.{gate.name}":
                return part, [gate]
    sfail("designator_not_found", f"no part {name} on this sheet{sheet.elsewhere(name)}")


def _commands(part, gates, row):
    """The commands for one edit, but for new names; `part` becomes what it asks for."""
    action = row.get("action")
    if action not in _MEMBERS:
        sfail("bad_args", f"action is one of {', '.join(_MEMBERS)}")
    members = _MEMBERS[action]
    check_members(row, f"{row['designator']}: {action}", ("designator", "action", *members))
    if action == "move":
        x, y = (number_of(row, axis, "x and y are numbers, in mil") * MIL for axis in ("x", "y"))
        return _move(part, gates, (x - gates[0].at[0], y - gates[0].at[1]))
    if action == "moveBy":
        by = [number_of(row, axis, "dx and dy are numbers, in mil", 0) * MIL for axis in members]
        return _move(part, gates, by)
    if action == "rotate":
        hint = "Gates turn one at a time: pass designator as a candidate has it."
        gate = the_one("gate", row["designator"], gates, lambda gate: _told(part, gate), hint)
        gate.angle = number_of(row, "degrees", "degrees is a number") % 360
        return [confirmed("NO", f"ROTATE ={'M' * gate.mirrored}R{gate.angle:g} {part.placed_name(gate)}")]
    if len(gates) < len(part.gates):
        sfail("bad_args", f"{action} is for the whole part: name it {part.name}")
    if action == "designator":
        part.name = str(row.get("to") or "")
        check_designator(part.name)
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


def _rename_commands(renamed, names):
    """For {old: new}, of all these names. Where parts change places, one goes by another name meanwhile."""
    after = Counter(renamed.get(name, name).upper() for name in names)
    if doubled := [new for new in renamed.values() if after[new.upper()] > 1]:
        sfail("designator_taken", f"{', '.join(dict.fromkeys(doubled))} is taken")
    renamed, taken, commands = dict(renamed), {name.upper() for name in names}, []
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


def _is_as_planned(part, now, gone):
    if part.deleted:
        return gone.isdisjoint(now)
    found = now.get(part.name.upper())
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
    """The pins that are on another net than before."""
    names = {part.old_name: part.name for part in parts if not part.deleted}
    joined = []
    for pin in edit.sheet.pins:
        if pin["ref"] in names:
            now = {**pin, "ref": names[pin["ref"]]}
            if edit.now.net_of(now) != pin["net"]:
                joined.append(pin_name(now))
    return joined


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
