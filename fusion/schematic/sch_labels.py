"""Edits of net labels.

  sch_edit_label   edits [{net, id or at; moveTo or by; rotation?; rename?}] ->
                   edited [{id, net, to, rotation, rename}], failed, netsJoined (the names that other nets had)
"""

from collections import Counter
from typing import NamedTuple

from editor_lines import at_point, confirmed, quoted
from sch_arguments import number_of, point_of, rows_of
from sch_compare import same_cover
from sch_editor import show_sheet
from sch_geometry import rounded, same, shifted
from sch_reading import sfail
from sch_routes import same_net
from sch_sheet import Label, Sheet, point_id
from sch_shorts import Groups


class _Change(NamedTuple):
    label: Label
    to: tuple
    rotation: str
    rename: str  # empty: the net keeps its name

    @property
    def row(self):
        """What is reported of it."""
        to = rounded(self.to)
        return {
            "id": point_id("label", to),
            "net": self.label.net,
            "to": to,
            "rotation": float(self.rotation.lstrip("SMR")),
            "rename": self.rename or None,
        }


def sch_edit_label(edit, args):
    changes, failed = [], []
    rest = list(edit.sheet.labels)
    expected = "edits is [{net, id or at; moveTo or by; rotation?; rename?}]"
    for row in rows_of(args.get("edits"), expected):
        hits = _named_labels(rest, row)
        if not hits:
            failed.append({"edit": row, "error": "no label matches"})
        for label in hits:
            rest.remove(label)
            change = _planned(label, row)
            edit.commands += _commands(change)
            if change.rename and not any(other.rename and other.label.net == label.net for other in changes):
                edit.commands += _renames_elsewhere(edit, change)
            changes.append(change)
    if not edit.commands:
        problems = "; ".join(row["error"] for row in failed) or "each label is as asked"
        sfail("nothing_to_do", f"No label edit applies: {problems}")
    edited = [change.row for change in changes]
    if edit.dry_run:
        return edit.plan(edited=edited, failed=failed)
    edit.run()
    _check(edit, changes)
    there = {net.get("name").upper() for net in edit.before.schematic.findall("sheets/sheet/nets/net")}
    joined = {change.rename.upper() for change in changes if not same_net(change.rename, change.label.net)} & there
    return edit.reply(edited=edited, failed=failed, **({"netsJoined": sorted(joined)} if joined else {}))


def _named_labels(labels, row):
    if row.get("net"):
        return [label for label in labels if same_net(label.net, str(row["net"]))]
    if row.get("id"):
        return [label for label in labels if label.id == row["id"]]
    point = point_of(row.get("at"), "Name the label: net, id or at ([x, y] in mm)")
    return [label for label in labels if same(label.at, point)]


def _planned(label, row):
    to = label.at
    if row.get("moveTo") is not None:
        to = point_of(row["moveTo"], "moveTo is [x, y] in mm")
    elif row.get("by") is not None:
        to = shifted(to, point_of(row["by"], "by is [dx, dy] in mm"))
    rotation = label.rotation
    if row.get("rotation") is not None:
        rotation = f"R{number_of(row, 'rotation', 'rotation is in degrees') % 360:g}"
    return _Change(label, to, rotation, str(row.get("rename") or ""))


def _commands(change):
    commands = []
    if not same(change.to, change.label.at):
        commands.append(confirmed("NO", f"MOVE {at_point(change.label.at)} {at_point(change.to)}"))
    if change.rotation != change.label.rotation:
        commands.append(f"ROTATE ={change.rotation} {at_point(change.to)};")
    if change.rename:
        # A label shows its net's name. Where the new name is there already, the two nets become one.
        commands.append(_name_command(change, change.to))
    return commands


def _renames_elsewhere(edit, change):
    """A click names the net on its own sheet only, which would cut it off from the other sheets."""
    commands = []
    for number, element in enumerate(edit.before.sheets, 1):
        sheet = Sheet(edit.before, number, element)
        wires = [wire for wire in sheet.all_wires if (wire.net, wire.bus) == (change.label.net, change.label.bus)]
        if wires and number != edit.sheet.number:
            commands += [show_sheet(number), _name_command(change, sheet.point_on(wires[0]))]
    return commands and [*commands, show_sheet(edit.sheet.number)]


def _name_command(change, point):
    return confirmed("YES", f"NAME {quoted(change.rename)} {at_point(point)}")


def _check(edit, changes):
    renamed = [change for change in changes if change.rename]
    names = {change.label.net: change.rename for change in renamed}  # which other labels of the net show too
    found = Counter(_row(label.at, label.rotation, label.net) for label in edit.now.labels)
    found.subtract(
        _row(change.to, change.rotation, change.rename or names.get(change.label.net, change.label.net))
        for change in changes
    )
    wrong = [row for row, count in found.items() if count < 0]
    if wrong:
        edit.undo(f"Labels {', '.join(point_id('label', row[:2]) for row in wrong)} did not read back as asked")
    same_wires = same_cover(edit.sheet.wires, edit.now.wires, by_net=not renamed)
    same_labels = _places(edit.sheet, [change.label.at for change in changes]) == _places(
        edit.now, [change.to for change in changes]
    )
    if not same_wires or not same_labels or edit.changed("wires", "labels", "buses", *["junctions"] * bool(renamed)):
        edit.undo("Wires or parts changed while editing labels")
    meant = Groups()
    for change in renamed:
        meant.join(change.label.net, change.rename)
    edit.refuse_shorts(meant)


def _row(point, rotation, net):
    return *rounded(point, 3), rotation, net.upper()


def _places(sheet, without):
    """Where the other labels stand."""
    return Counter(tuple(rounded(label.at, 3)) for label in sheet.labels) - Counter(
        tuple(rounded(point, 3)) for point in without
    )


LABEL_EDITS = {"sch_edit_label": sch_edit_label}
