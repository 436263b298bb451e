"""Moves everything in a box of a sheet.

  sch_move_region   box [x1, y1, x2, y2], by [dx, dy] -> moved {parts, by}, boxUsed

Fusion moves it as a group, whose outline it snaps to the sheet's grid; wires follow the pins that move.
"""

from collections import Counter

from editor_commands import at_point, at_points, confirmed, quoted
from sch_arguments import numbers_of, point_of
from sch_geometry import at, rounded, same, shifted
from sch_reading import sfail
from sch_routes import moved_pins

_MM_PER_UNIT = {"inch": 25.4, "mil": 0.0254, "mm": 1.0, "mic": 0.001}


class _Region:
    def __init__(self, edit, args):
        expected = "box is [x1, y1, x2, y2] and by is [dx, dy] (mm)"
        box = numbers_of(args.get("box"), 4, expected)
        self.by = point_of(args.get("by"), expected)
        if same(self.by, (0, 0)):
            sfail("bad_args", "by moves nothing: it is [dx, dy] in mm")
        self.asked = [min(box[0], box[2]), min(box[1], box[3]), max(box[0], box[2]), max(box[1], box[3])]
        self.grid = _grid(edit.before.root)
        self.box = [round(round(edge / self.grid) * self.grid, 4) for edge in self.asked]
        if self.box[0] >= self.box[2] or self.box[1] >= self.box[3]:
            sfail("bad_args", f"The box is smaller than the sheet grid ({self.grid:g} mm)")
        self.instances = [one for one in edit.sheet.instances if self.holds(at(one))]

    def holds(self, point, box=None):
        x1, y1, x2, y2 = box or self.box
        return x1 - 1e-6 <= point[0] <= x2 + 1e-6 and y1 - 1e-6 <= point[1] <= y2 + 1e-6

    def moved(self, point):
        """Where a point of the old sheet has to be afterwards."""
        return shifted(point, self.by) if self.holds(point) else point

    def progress(self, point):
        """How far ahead it lies in the direction of the move. What is ahead goes first and makes room."""
        return point[0] * self.by[0] + point[1] * self.by[1]

    @property
    def parts(self):
        return sorted({instance.get("part") for instance in self.instances})


def _grid(root):
    """The distance of the sheet's grid lines in mm."""
    grid = root.find("drawing/grid")
    if grid is None:
        return 2.54
    return float(grid.get("distance", 0.1)) * _MM_PER_UNIT.get(grid.get("unitdist"), 25.4) or 2.54


def sch_move_region(edit, args):
    for key in ("wires", "labels", "junctions"):
        if args.get(key) is False:
            sfail(
                "unsupported",
                "Fusion moves a group whole: wires, labels and junctions inside the box always move with it",
            )
    region = _Region(edit, args)
    _refuse_other_parts(edit.sheet, region)
    anchor = _anchor(edit.sheet, region)
    x1, y1, x2, y2 = region.box
    edit.commands = [
        f"GROUP {at_points([(x1, y1), (x2, y1), (x2, y2), (x1, y2), (x1, y1)])};",
        # Where a pin would land on another net's wire Fusion asks, and after a no it moves nothing.
        confirmed("NO", f"MOVE {_at_point_of_group(anchor)} {at_point(shifted(anchor, region.by))}"),
    ]
    answer = {"moved": {"parts": region.parts, "by": list(region.by)}, "boxUsed": region.box}
    if edit.dry_run:
        return edit.plan(**answer)
    edit.run()
    # A group that Fusion declined is not moved piece by piece. Bare parts alone may just have been left in place.
    if edit.after.state != edit.before.state or _holds_only_parts(edit.sheet, region):
        _move_what_stayed(edit, region)
    if edit.after.state == edit.before.state:
        sfail(
            "would_join_nets",
            "Fusion made no move: at the new place a pin or wire end lands on another net, and joining nets is "
            "declined. Choose another offset, or clear that spot first (sch_items and sch_trace_point show what is "
            "there)",
        )
    failures = _failures(edit, region)
    if failures:
        edit.undo(f"After the move: {'; '.join(failures)}")
    return edit.reply(**answer)


def _at_point_of_group(point):
    """A click that takes the whole group: (C>1mm 2mm)"""
    return at_point(point).replace("(", "(C>")


def _refuse_other_parts(sheet, region):
    """The box on the grid must take the parts that the asked one takes."""
    asked = {one.get("part") for one in sheet.instances if region.holds(at(one), region.asked)}
    snapped = set(region.parts)
    if asked != snapped:
        extra = ", ".join(sorted(snapped - asked)) or "no extra part"
        left = ", ".join(sorted(asked - snapped)) or "no part"
        sfail(
            "box_edge_off_grid",
            f"Fusion snaps a group to the sheet grid ({region.grid:g} mm): this box becomes {region.box}, which takes "
            f"{extra} and leaves {left} out. Give the box on the grid so it separates the parts the way you want",
        )


def _anchor(sheet, region):
    """Where the group is taken: a point of something that is in it."""
    if region.instances:
        return at(region.instances[0])
    for wire in sheet.all_wires:
        if region.holds(wire.start) and region.holds(wire.end):
            return wire.start
    for text in sheet.texts:
        if region.holds(text.at):
            return text.at
    sfail("nothing_to_do", "Nothing in that box to move")


def _holds_only_parts(sheet, region):
    points = [end for wire in sheet.all_wires for end in (wire.start, wire.end)]
    return not any(map(region.holds, points + [item.at for item in sheet.labels + sheet.texts]))


def _move_what_stayed(edit, region):
    """A group move leaves global labels behind, and a scripted one sometimes parts."""
    there = Counter((label.net, *rounded(label.at, 3)) for label in edit.now.labels)
    stayed = []
    for label in edit.sheet.labels:
        if region.holds(label.at):
            target = (label.net, *rounded(region.moved(label.at), 3))
            if not there[target]:
                stayed.append(label.at)
            there[target] -= 1
    if stayed:
        stayed.sort(key=region.progress, reverse=True)
        edit.again([confirmed("NO", f"MOVE {at_point(one)} {at_point(region.moved(one))}") for one in stayed])
    places = _places(edit.now)
    names = Counter(part for part, _ in places)
    commands = []
    for instance in sorted(region.instances, key=lambda one: region.progress(at(one)), reverse=True):
        part, gate = instance.get("part"), instance.get("gate")
        target = region.moved(at(instance))
        if not same(places[part, gate], target):
            name = quoted(part + gate if names[part] > 1 else part)
            commands.append(confirmed("NO", f"MOVE {name} {at_point(target)}"))
    if commands:
        edit.again(commands)


def _places(sheet):
    return {(one.get("part"), one.get("gate")): at(one) for one in sheet.instances}


def _failures(edit, region):
    failures = []
    now = _places(edit.now)
    parts = [
        f"{part} from {rounded(old)} to {rounded(now[part, gate]) if (part, gate) in now else None}, not "
        f"{rounded(region.moved(old))}"
        for (part, gate), old in _places(edit.sheet).items()
        if (part, gate) not in now or not same(now[part, gate], region.moved(old))
    ]
    if parts:
        failures.append(f"parts not moved exactly: {', '.join(parts[:4])}")
    texts_due = [(text.text, region.moved(text.at)) for text in edit.sheet.texts]
    if _counted(texts_due) != _counted([(text.text, text.at) for text in edit.now.texts]):
        failures.append("texts did not move as asked")
    labels_due = [(label.net, region.moved(label.at)) for label in edit.sheet.labels]
    if _counted(labels_due) != _counted([(label.net, label.at) for label in edit.now.labels]):
        failures.append("labels did not move as asked")
    strays = moved_pins(edit.sheet, edit.now, set(), ())
    if strays:
        failures.append(f"pins changed net: {', '.join(strays[:8])}")
    return failures


def _counted(items):
    """How often each name stands at each point."""
    return Counter((name, *rounded(point, 3)) for name, point in items)


REGION_EDITS = {"sch_move_region": sch_move_region}
