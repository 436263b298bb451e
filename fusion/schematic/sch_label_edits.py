"""Edits of net labels, and new names for nets, also for those without a label. New wires get theirs in sch_stubs.py.

  sch_edit_label   edits [{net, id or at; moveTo or by; rotation?; rename?}] ->
                   edited [{id, net, to, rotation, rename}], failed, netsJoined (the names that other nets had)
"""

from collections import Counter
from typing import NamedTuple

from editor_commands import at_point, confirmed, quoted
from refusals import several_fit
from sch_arguments import each_of, listed, point_of, quarter_turn_of, refuse_all, rows_of
from sch_compare import same_cover
from sch_geometry import rounded, same, shifted
from sch_part_edits import name_command, next_free
from sch_reading import sfail
from sch_routes import same_net
from sch_sheet import Label, all_sheets, point_id, sheet_with
from sch_shorts import Groups


class _Change(NamedTuple):
    label: Label
    to: tuple
    rotation: str

    def row(self, names):
        """What is reported of it."""
        to = rounded(self.to)
        return {
            "id": point_id("label", to),
            "net": self.label.net,
            "to": to,
            "rotation": float(self.rotation.lstrip("SMR")),
            "rename": names.get(self.label.net),
        }


def sch_edit_label(edit, args):
    expected = "edits is [{net, id or at; moveTo or by; rotation?; rename?}]"
    edits = rows_of(args.get("edits"), expected, ("net", "id", "at", "moveTo", "by", "rotation", "rename", "sheet"))
    edit.sheet = sheet_with(edit.before, args, lambda sheet: _nets_at_places(sheet, edits))
    staying = list(edit.sheet.labels)
    new_name_of_line = {}  # {(name, whether it is a bus): its new name}
    planned, failed = each_of(
        edits, lambda row: _planned(edit, staying, new_name_of_line, row), lambda row: {"edit": row}
    )
    if not planned:
        refuse_all("No label edit applies", failed)
    changes = [change for changes in planned for change in changes]
    edit.commands = [command for change in changes for command in _commands(change)]
    given_on = {new.upper() for (net, _), new in new_name_of_line.items() if not same_net(net, new)}
    keep_theirs = {str(row["edit"].get("net") or "").upper() for row in failed if row["edit"].get("rename")}
    if taken := given_on & keep_theirs:
        refuse_all(f"{', '.join(sorted(taken))} can't be renamed, and would be joined with who gets that name", failed)
    edit.commands += _renames_in_turn(edit, new_name_of_line, given_on)
    if not edit.commands:
        sfail("nothing_to_do", "Each label is as asked")
    new_names = {net: new for (net, _), new in new_name_of_line.items()}
    changes += [_Change(label, label.at, label.rotation) for label in staying if label.net in new_names]
    edited = [change.row(new_names) for change in changes]
    with_label = {change.label.net for change in changes}
    edited += [
        {"id": None, "net": net, "to": None, "rotation": None, "rename": new}
        for net, new in new_names.items()
        if net not in with_label
    ]
    if edit.dry_run:
        return edit.plan(edited=edited, failed=failed)
    edit.run()
    _check(edit, changes, new_names)
    edit.refuse_shorts(Groups(), {net: new for (net, bus), new in new_name_of_line.items() if not bus})
    answer = {"edited": edited, "failed": failed}
    if joined := given_on & (edit.before.net_names - {net.upper() for net in new_names}):
        answer["netsJoined"] = sorted(joined)
    return edit.reply(**answer)


def _nets_at_places(sheet, edits):
    """{the label's identifier or place: its net} for the rows that have one; a net's name holds for all sheets."""
    by_place = [row for row in edits if row.get("id") or row.get("at") is not None]
    return {str(row.get("id") or row["at"]): [label.net for label in _fitting(sheet.labels, row)] for row in by_place}


def _planned(edit, staying, new_name_of_line, row):
    """The changes of the labels that the row names, which are taken out of `staying`.

    `new_name_of_line` gets the new name that the row gives to their nets and buses.
    """
    listed(row, edit.sheet.number)
    labels = _named_labels(staying, row)
    new = str(row.get("rename") or "").strip()
    moves = any(row.get(key) is not None for key in ("moveTo", "by", "rotation"))
    lines = {(label.net, label.bus) for label in labels}
    if not labels and new and not moves and row.get("net"):  # a net can be renamed that has no label here
        segments = [one for sheet in all_sheets(edit.before) for one in sheet.segments]
        lines = {(one.net, one.bus) for one in segments if same_net(one.net, str(row["net"]))}
    if not lines:
        sfail("label_not_found", "no label matches")
    if new:
        for net, bus in lines:
            other = new_name_of_line.get((net, bus), new)
            if other != new:
                sfail("bad_args", f"{net} can't be called both {other} and {new}")
            _refuse_stale_symbols(edit.before, net, new)
    changes = [_moved(label, row) for label in labels] if moves else []
    if new:
        new_name_of_line.update(dict.fromkeys(lines, new))
    for change in changes:
        staying.remove(change.label)
    return changes


def _named_labels(labels, row):
    """Those that fit all that the row says of them. Only a net alone can mean several, and not to one spot."""
    if all(row.get(key) in (None, "") for key in ("net", "id", "at")):
        sfail("bad_args", "Name the label: net, id or at ([x, y] in mm)")
    found = _fitting(labels, row)
    places = {(label.net, label.id): label for label in found}
    if len(places) > 1 and (row.get("id") or row.get("at") is not None or row.get("moveTo") is not None):
        asked = row.get("id") or row.get("at") or row["net"]
        candidates = [{"net": label.net, "id": label.id, "at": rounded(label.at)} for label in places.values()]
        raise several_fit("label", asked, candidates, "Pass net and id as one of the candidates has them.")
    return found


def _fitting(labels, row):
    found = labels
    if row.get("net"):
        found = [label for label in found if same_net(label.net, str(row["net"]))]
    if row.get("id"):
        found = [label for label in found if label.id == row["id"]]
    if row.get("at") is not None:
        point = point_of(row["at"], "at is [x, y] in mm")
        found = [label for label in found if same(label.at, point)]
    return found


def _moved(label, row):
    to = label.at
    if row.get("moveTo") is not None:
        to = point_of(row["moveTo"], "moveTo is [x, y] in mm")
    elif row.get("by") is not None:
        to = shifted(to, point_of(row["by"], "by is [dx, dy] in mm"))
    rotation = label.rotation
    if row.get("rotation") is not None:
        rotation = f"R{quarter_turn_of(row, 'rotation'):g}"
    return _Change(label, to, rotation)


def _commands(change):
    commands = []
    if not same(change.to, change.label.at):
        commands.append(confirmed("NO", f"MOVE {at_point(change.label.at)} {at_point(change.to)}"))
    if change.rotation != change.label.rotation:
        commands.append(f"ROTATE ={change.rotation} {at_point(change.to)};")
    return commands


def _refuse_stale_symbols(snapshot, net, new):
    """A supply symbol goes on showing its own name, and puts the next pin that is wired to it on that net."""
    symbols = [
        pin["ref"]
        for sheet in all_sheets(snapshot)
        for pin in sheet.pins
        if same_net(pin["net"], net) and not same_net(sheet.symbol_net(pin) or new, new)
    ]
    if symbols:
        sfail(
            "named_by_symbols",
            f"{net} has its name from supply symbols, which would go on showing it: {', '.join(symbols[:12])}. Replace "
            f"them by symbols of {new} (fusion_sch_swap_part) or delete them first",
        )


def _renames_in_turn(edit, new_name_of_line, given_on):
    """Whose name another one gets goes by a free one until it has its own: else the two would become one."""
    commands, called = [], {}
    for line in new_name_of_line:
        if line[0].upper() in given_on:
            called[line] = next_free(f"{line[0]}_", edit.before.net_names | given_on | _part_names(edit))
            commands += _rename_commands(edit, line, line[0], called[line])
    for line, new in new_name_of_line.items():
        commands += _rename_commands(edit, line, called.get(line, line[0]), new)
    return commands


def _rename_commands(edit, line, now, new):
    """By its name a net gets the new one on all sheets at once, so that its tracks follow on the board.

    A part that is called so would be renamed in its place. Then, and for a bus, a click on each sheet names it there.
    `line` is (name before the edit, whether it is a bus).
    """
    if not line[1] and now.upper() not in _part_names(edit):
        return [name_command(now, new)]
    lines = []
    for sheet in all_sheets(edit.before):
        if not any((segment.net, segment.bus) == line for segment in sheet.segments):
            continue
        wires = [wire for wire in sheet.all_wires if (wire.net, wire.bus) == line]
        if not wires:
            where = f"on sheet {sheet.number}"
            sfail("no_wire", f"{now} has no wire {where} that could be named: its pins touch each other")
        # Where the new name is there already, the two nets become one.
        command = f"NAME {quoted(new)} {at_point(sheet.point_on(wires[0]))}"
        lines.append((sheet.number, confirmed("YES", command)))
    return edit.on_sheets(lines)


def _part_names(edit):
    return {name.upper() for name in edit.before.lib.parts}


def _check(edit, changes, names):
    """Undoes the edit unless the labels are as asked, and nothing else has changed. `names` are {net: new name}."""
    found = Counter(_row(label.at, label.rotation, label.net) for label in edit.now.labels)
    asked = Counter(
        _row(change.to, change.rotation, names.get(change.label.net, change.label.net)) for change in changes
    )
    if missing := asked - found:
        edit.undo(f"Labels {', '.join(point_id('label', row[:2]) for row in missing)} did not read back as asked")
    others_before = _places(edit.sheet.labels) - _places(change.label for change in changes)
    others_now = _places(edit.now.labels) - Counter(tuple(rounded(change.to, 3)) for change in changes)
    may_change = ("wires", "labels", "buses", "junctions") if names else ("wires", "labels", "buses")
    if (
        others_before != others_now
        or not same_cover(edit.sheet.wires, edit.now.wires, by_net=not names)
        or edit.changed(*may_change)
    ):
        edit.undo("Wires or parts changed while editing labels")
    there = {segment.net.upper() for sheet in all_sheets(edit.after) for segment in sheet.segments}
    lost = [net for net, new in names.items() if new.upper() not in there]
    if lost:
        edit.undo(f"{', '.join(lost)} did not get the new name")


def _row(point, rotation, net):
    return *rounded(point, 3), rotation, net.upper()


def _places(labels):
    return Counter(tuple(rounded(label.at, 3)) for label in labels)


LABEL_EDITS = {"sch_edit_label": sch_edit_label}
