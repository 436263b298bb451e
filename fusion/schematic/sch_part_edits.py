"""Edits of placed parts.

  sch_edit           edits [{designator, action: move (x, y mil), moveBy (dx, dy mil), rotate (degrees),
                     designator (to), comment (text) or delete}] -> applied, failed, results, pinsOnOtherNets
  annotate           numbers the designators that end in "?" -> planned or renamed, skippedMultiPart
  sch_reset_fields   references? or all, fields? -> reset, untouched
"""

import re
from collections import Counter
from dataclasses import dataclass

from board_geometry import Placement
from editor_lines import at_point, confirmed, quoted
from open_design import Refused
from sch_arguments import names_of, number_of, rows_of, text_of
from sch_geometry import MIL, at, rounded, same, shifted
from sch_library import named, transform
from sch_placing import check_designator, value_command
from sch_reading import sfail
from sch_sheet import pin_name

# Parts


@dataclass
class _Part:
    """What a part on the sheet is to be like after the edits."""

    old_name: str
    name: str
    at: tuple
    angle: float
    mirrored: bool
    value: str
    gate: str = ""  # that stands for it when several are on the sheet
    deleted: bool = False

    @property
    def placed_name(self):
        """What MOVE and ROTATE take."""
        return quoted(self.name + self.gate)


def sch_edit(edit, args):
    expected = "edits is [{designator, action, ...}]"
    parts = _parts_of(edit.before, edit.sheet)
    taken = {name.upper() for name in edit.before.lib.parts}
    planned, failed = [], []
    for row in rows_of(args.get("edits"), expected):
        try:
            part = _part_named(parts, row.get("designator"), edit.sheet)
            edit.commands.append(_command(part, row, taken))
            planned.append((part, {"designator": row["designator"], "check": row["action"]}))
        except Refused as refused:
            failed.append({"edit": row, "error": str(refused)})
    if edit.dry_run:
        return edit.plan(planned=[row for _, row in planned], failed=failed)
    if not planned:
        sfail("nothing_to_do", f"No edit applies: {'; '.join(row['error'] for row in failed)}")
    edit.run()
    now = {part.name: part for part in _parts_of(edit.after, edit.now)}
    results = [{**row, "result": "ok" if _is_as_planned(part, now) else "mismatch"} for part, row in planned]
    wrong = [row for row in results if row["result"] != "ok"]
    if wrong:
        placed = {row["check"] for row in wrong} & {"move", "moveBy", "rotate"}
        why = " (Fusion leaves a part alone whose pin or wire would land on another net)" if placed else ""
        edit.undo(f"parts {', '.join(row['designator'] for row in wrong)} did not read back as asked{why}")
    answer = {"applied": len(planned), "failed": failed, "results": results}
    joined = _joined_pins(edit, parts)
    # A pin that comes to lie on a wire is connected with it, without a question.
    return edit.reply(**answer, **({"pinsOnOtherNets": joined} if joined else {}))


def _parts_of(snapshot, sheet):
    """One row for each part; that of several gates is where its first one stands."""
    rows, gates = {}, Counter(instance.get("part") for instance in sheet.instances)
    for instance in sheet.instances:
        name = instance.get("part")
        placement = Placement.of(instance)
        value = snapshot.lib.parts[name].get("value", "")
        gate = instance.get("gate") if gates[name] > 1 else ""
        rows.setdefault(name, _Part(name, name, at(instance), placement.degrees, placement.mirrored, value, gate))
    return list(rows.values())


def _part_named(parts, name, sheet):
    """By the name that it has by now, else by the one that it had before these edits."""
    left = [part for part in parts if not part.deleted]
    named_so = [part for part in left if part.name == name] + [part for part in left if part.old_name == name]
    if not named_so:
        sfail("designator_not_found", f"no part {name} on this sheet{sheet.elsewhere(name)}")
    return named_so[0]


def _command(part, row, taken):
    """The command for one edit; `part` becomes what it asks for."""
    action = row.get("action")
    if action == "move":
        part.at = tuple(number_of(row, axis, "x and y are numbers, in mil") * MIL for axis in ("x", "y"))
        return confirmed("NO", f"MOVE {part.placed_name} {at_point(part.at)}")
    if action == "moveBy":
        by = [number_of(row, axis, "dx and dy are numbers, in mil", 0) * MIL for axis in ("dx", "dy")]
        part.at = shifted(part.at, by)
        return confirmed("NO", f"MOVE {part.placed_name} {at_point(part.at)}")
    if action == "rotate":
        part.angle = number_of(row, "degrees", "degrees is a number") % 360
        return confirmed("NO", f"ROTATE ={'M' * part.mirrored}R{part.angle:g} {part.placed_name}")
    if action == "designator":
        return _rename_command(part, str(row.get("to") or ""), taken)
    if action == "comment":
        return _comment_command(part, row.get("text"))
    if action == "delete":
        part.deleted = True
        return confirmed("YES", f"DELETE {quoted(part.name)}")
    sfail("bad_args", "action is move, moveBy, rotate, designator, comment or delete")


def _comment_command(part, text):
    if text is None:
        sfail("bad_args", 'text is the new value ("" for none)')
    command = value_command(part.name, text_of(text))
    part.value = text_of(text)
    return command


def _rename_command(part, new, taken):
    check_designator(new)
    if new.upper() in taken:
        sfail("designator_taken", f"{new} is taken")
    taken.add(new.upper())
    old, part.name = part.name, new
    return name_command(old, new)


def name_command(old, new):
    return confirmed("YES", f"NAME {quoted(old)} {quoted(new)}")


def _is_as_planned(part, now):
    found = now.get(part.name) or now.get(part.name.upper())
    if part.deleted or found is None:
        return part.deleted and found is None
    turn = abs(found.angle - part.angle) % 360
    return (
        max(abs(a - b) for a, b in zip(found.at, part.at)) <= 0.01
        and min(turn, 360 - turn) <= 0.01
        and (found.mirrored, found.value) == (part.mirrored, part.value)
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
