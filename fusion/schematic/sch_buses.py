"""Edits of buses.

  sch_bus             points [[x, y], ...], label? (the bus's name) -> ids, label
  sch_bus_entry       entries [{at, direction?, sizeMm?, member?}] -> added [{id, at, end, onBus, member}]
  sch_connect_to_bus  pins [U1.1, ...], bus? (identifier or name), members? (else prefix? and start?), entry?, busLabel?
                      -> connected [{pin, member, wireId, entryId, name, pad}], failed, busLabel
"""

import re

from editor_commands import at_point, at_points, confirmed, quoted, straight
from refusals import the_one
from sch_arguments import each_of, names_of, number_of, point_of, refuse_all, require, rows_of, text_of
from sch_compare import covers
from sch_geometry import middle, nearest_on_line, rounded, shifted
from sch_reading import sfail
from sch_room import Room, label_box
from sch_routes import corners, find_pin, first_leg, moved_pins, points_of, same_net
from sch_sheet import Wire, pin_key, pin_name, sheet_with, wire_id
from sch_sheet_reads import bus_entries

_DIRECTIONS = {"down-right": (1, -1), "up-right": (1, 1), "down-left": (-1, -1), "up-left": (-1, 1)}
_ENTRY = 2.54  # mm, the run of an entry in x and in y
_ASIDE = 12  # steps along the bus that an entry may lie from its pin
_LABEL_ABOVE = (0, 1.27)
_HIGHEST_INDEX = 511  # of a member


def bus_members(name):
    """The nets in a bus: D[0..3],CLK has D0 to D3 and CLK. A name for the whole can stand before a colon."""
    members = []
    for part in re.split(r"[,\s]+", name.split(":", 1)[-1].strip("{} ")):
        if part:
            members += _spelled_out(part)
    return members


def _spelled_out(part):
    """D[0..3] as D0, D1, D2 and D3; whatever else is one member."""
    span = re.fullmatch(r"(.*)\[(\d+)\.\.(\d+)\](.*)", part)
    if not span or max(int(span[2]), int(span[3])) > _HIGHEST_INDEX:
        return [part]
    first, last = int(span[2]), int(span[3])
    step = 1 if last >= first else -1
    return [f"{span[1]}{index}{span[4]}" for index in range(first, last + step, step)]


def _is_member(member, bus):
    return any(same_net(member, one) for one in bus_members(bus))


def sch_bus(edit, args):
    expected = "points is [[x, y], [x, y], ...] (at least two)"
    points = [tuple(rounded(point)) for point in points_of(args.get("points"), expected)]
    if len(points) < 2:
        sfail("bad_args", expected)
    label = str(args.get("label") or "")
    name = f"{quoted(label)} " if label else ""
    # A bus that meets another one could make Fusion ask whether to join them.
    edit.commands = [confirmed("NO", straight(f"BUS {name}{at_points(points)}"))]
    if label:
        edit.commands.append(f"LABEL {at_point(points[0])} {at_point(shifted(points[0], _LABEL_ABOVE))};")
    legs = list(zip(points, points[1:]))
    ids = [wire_id("bus", start, end) for start, end in legs]
    if edit.dry_run:
        return edit.plan(ids=ids, label=label or None)
    edit.run()
    drawn = [Wire(label, True, start, end, None, None) for start, end in legs]
    buses = edit.now.buses
    complete = covers(buses, edit.sheet.buses) and covers(buses, drawn, by_net=bool(label))
    if not complete or edit.changed("buses", "labels"):
        edit.undo("The bus did not read back, or other items changed")
    return edit.reply(ids=ids, label=next(wire.net for wire in buses if wire.passes(middle(*legs[0]))))


# Entries: short slanted wires, named for the member that they lead off the bus


def sch_bus_entry(edit, args):
    expected = "entries is [{at: [x, y], direction?: down-right, sizeMm?, member?}]"
    entries = rows_of(args.get("entries"), expected, ("at", "direction", "sizeMm", "member"))
    edit.sheet = sheet_with(edit.before, args, lambda sheet: _buses_at_entries(sheet, entries))
    rows = [_plan_entry(edit.sheet, entry) for entry in entries]
    edit.commands = [_member_line(row["member"], [row["end"], row["at"]]) for row in rows]
    if edit.dry_run:
        return edit.plan(added=rows)
    edit.run()
    present = {entry["id"] for entry in bus_entries(edit.now)}
    missing = [row["id"] for row in rows if row["id"] not in present]
    if missing:
        edit.undo(f"Entries {', '.join(missing)} did not read back")
    _refuse_strays(edit, set(), {row["member"] for row in rows})
    return edit.reply(added=rows)


def _buses_at_entries(sheet, entries):
    """{where an entry would end: the buses there}"""
    ends = [_ends_of(entry)[1] for entry in entries]
    return {f"{x:g}, {y:g}": [wire.net for wire in sheet.buses if wire.passes((x, y))] for x, y in ends}


def _ends_of(entry):
    """The free one, and the one on the bus."""
    at = rounded(point_of(entry.get("at"), "at is [x, y] in mm"))
    direction = _DIRECTIONS.get(entry.get("direction") or "down-right")
    if direction is None:
        sfail("bad_args", "direction is up-right, down-right, up-left or down-left")
    size = number_of(entry, "sizeMm", "sizeMm is a number", _ENTRY)
    return at, rounded(shifted(at, direction, size))


def _plan_entry(sheet, entry):
    at, end = _ends_of(entry)
    bus = _the_line([wire for wire in sheet.buses if wire.passes(end)], "bus", end, "End where one passes.")
    if bus is None:
        way_on = _way_onto_bus(sheet, at, end)
        sfail("entry_off_bus", f"The entry from {at} would end at {end}, which is on no bus: {way_on}")
    member = text_of(entry.get("member"))
    if not member:
        wire = _the_line([wire for wire in sheet.wires if wire.passes(at)], "net", at, "Pass member.")
        if wire is None:
            sfail("bad_args", f"No wire ends at {at}: give member (the bus member the entry carries)")
        member = wire.net
    if not _is_member(member, bus.net):
        known = ", ".join(bus_members(bus.net))[:200]
        sfail("not_a_member", f"{member} is not a member of bus {bus.net} ({known})")
    return {"id": wire_id("entry", at, end), "at": at, "end": end, "onBus": bus.id, "member": member}


def _the_line(wires, kind, point, hint):
    """One of the wires at the point, which all have to be of one net or bus; None without any."""
    one_of_each = list({wire.net: wire for wire in wires}.values())

    def told(wire):
        return {"name": wire.net, "id": wire.id}

    return the_one(kind, f"{point[0]:g}, {point[1]:g}", one_of_each, told, hint)


def _way_onto_bus(sheet, at, end):
    """Where the entry has to begin for its end to meet the bus; where no bus is near, one has to be drawn first."""
    nearest = min(sheet.buses, key=lambda wire: wire.distance(end), default=None)
    if nearest is None or nearest.distance(end) > _ENTRY:
        return "extend the bus with sch_bus first"
    onto = nearest_on_line(end, nearest.start, nearest.end)
    start = rounded([a + b - c for a, b, c in zip(at, onto, end)])
    return f"bus {nearest.net} passes {nearest.distance(end):.2f} mm beside it. An entry at {start} ends on the bus"


def _member_line(member, points):
    """Drawn from the bus with its name, so that Fusion doesn't ask which member is meant."""
    return confirmed("NO", straight(f"NET {quoted(member)} {at_points(points)}"))


def _refuse_strays(edit, asked, nets):
    """Undoes the edit when something else than the `asked` pins and these `nets` has changed."""
    strays = moved_pins(edit.sheet, edit.now, asked, nets)
    if strays:
        edit.undo(f"Pins {', '.join(strays[:8])} of other nets were joined as well")
    if edit.changed("wires", "junctions", "labels"):
        edit.undo("Parts, texts or buses changed")


# Pins onto a bus


def sch_connect_to_bus(edit, args):
    require(args, "pins")
    buses = _chosen_bus(edit.sheet, args.get("bus"))
    pins = names_of(args.get("pins"))
    if not pins:
        sfail("bad_args", "pins is [pin references], such as U1.3")
    rows = [{"pin": name, "member": member} for name, member in zip(pins, _members_for(pins, args))]
    room = Room(edit.sheet)

    def plan(row):
        with room.trying():
            return _plan_connection(edit, room, buses, **row, entry_side=args.get("entry"))

    connected, failed = each_of(rows, plan, lambda row: {"pin": row["pin"]})
    if not connected:
        refuse_all("No pin could be wired", failed)
    if args.get("busLabel"):
        start = buses[0].start
        edit.commands.append(f"LABEL {at_point(start)} {at_point(shifted(start, _LABEL_ABOVE))};")
    answer = {
        "connected": [row for _, row in connected],
        "failed": failed,
        "busLabel": buses[0].net if args.get("busLabel") else None,
    }
    if edit.dry_run:
        return edit.plan(**answer)
    edit.run()
    wrong = [row["pin"] for pin, row in connected if not same_net(edit.now.net_of(pin), row["member"])]
    if wrong:
        edit.undo(f"Pins {', '.join(wrong)} did not read back on their member nets")
    _refuse_strays(edit, {pin_key(pin) for pin, _ in connected}, {row["member"] for _, row in connected})
    return edit.reply(**answer)


def _chosen_bus(sheet, wanted):
    """The wires of the one bus that is meant."""
    buses = [wire for wire in sheet.buses if not wanted or wanted == wire.id or same_net(wanted, wire.net)]
    if len({wire.net for wire in buses}) != 1:
        names = ", ".join(sorted({wire.net for wire in sheet.buses})) or "none"
        sfail("bad_args", f"Name the bus (bus: its id or name); the sheet has {names}")
    return buses


def _members_for(pins, args):
    members = names_of(args.get("members"))
    if not members:
        start = int(number_of(args, "start", "start is the number of the first member", 0))
        members = [f"{args.get('prefix', 'D')}{start + index}" for index in range(len(pins))]
    if len(members) != len(pins):
        sfail("bad_args", "members must name one member per pin")
    return members


def _plan_connection(edit, room, buses, pin, member, entry_side):
    """Adds the commands; answers the pin and what is reported of it."""
    asked, pin = pin, find_pin(edit.sheet, pin)
    if not _is_member(member, buses[0].net):
        sfail("not_a_member", f"{member} is not a member of bus {buses[0].net}")
    net = room.net_of(pin)  # also that of an earlier row
    if isinstance(net, str) and not same_net(net, member):
        sfail("pin_on_other_net", f"already on net {net}: wiring it to {member} would join the two")
    room.nets.join(member, net)
    bus = min(buses, key=lambda wire: wire.distance(pin["at"]))
    way = _way_from_bus(room, bus, pin, member, entry_side)
    room.add_wire(way, member)
    leg = way[1:3] if len(way) > 2 else way  # the label stands on the wire behind the entry, if there is one
    leg = leg[::-1]
    label = _label_along(room, leg, member)
    lies_on = room.covered(label_box(member, label))
    room.add_label(member, label_box(member, label))
    edit.commands += [
        _member_line(member, way),
        f"LABEL {label['rot']} {at_point(room.clear_point(*leg))} {at_point((label['x'], label['y']))};",
    ]
    row = {
        "pin": asked,
        "member": member,
        "wireId": wire_id("wire", *leg) if len(way) > 2 else None,
        "entryId": wire_id("entry", way[0], way[1]),
        "name": pin_name(pin),
        "pad": pin["number"],
    }
    if lies_on:
        row["liesOn"] = lies_on
    return pin, row


def _way_from_bus(room, bus, pin, member, entry_side):
    """Where the entry leaves the bus, where it ends, and the way on to the pin: straight, or from further along."""
    to_pin, along = tuple(pin["at"]), (1, 0) if _is_level(bus) else (0, 1)
    for step in sorted(range(-_ASIDE, _ASIDE + 1), key=abs):
        entry, end = _entry_points(bus, shifted(to_pin, along, step * _ENTRY), entry_side)
        if not bus.passes(entry):
            continue
        for first in (first_leg(pin), "v", "h"):
            way = corners(to_pin, end, first)
            others = {*room.touched(way, member), *room.touched([end, entry], member)} - {f"a wire of {bus.net}"}
            if not others and not room.crossed(way):
                return [entry, *reversed(way)]
    straight_off, _ = _entry_points(bus, to_pin, entry_side)
    if not bus.passes(straight_off):
        where = f"{rounded(straight_off)}, past the bus"
        sfail("entry_off_bus", f"entry_off_bus: the entry would end at {where}: extend it with sch_bus first")
    sfail("no_room", f"No way from {pin_name(pin)} to the bus is free: use its net's name (fusion_sch_connect)")


def _label_along(room, leg, member):
    """Where the label of a wire lies on least."""
    start, end = leg
    is_upright = abs(end[0] - start[0]) < abs(end[1] - start[1])
    labels = []
    for part in (0.5, 0.25, 0, 0.75, 1):
        x, y = (a + (b - a) * part for a, b in zip(start, end))
        labels += [{"x": x, "y": y, "rot": turn} for turn in (("R90", "R270") if is_upright else ("R0", "R180"))]

    def cost(label):
        box = label_box(member, label)
        return len(room.covered(box)), room.crowding(box)

    return min(labels, key=cost)


def _is_level(bus):
    return abs(bus.start[1] - bus.end[1]) <= 1e-6


def _entry_points(bus, pin, side):
    """Where the entry leaves the bus, and where it ends, straight off the pin and on the pin's side of the bus."""
    if _is_level(bus):
        if side not in (None, "right", "left"):
            sfail("bad_args", "entry is right or left on a horizontal bus")
        y = bus.start[1]
        along = -_ENTRY if side == "left" else _ENTRY
        return (pin[0] + along, y), (pin[0], y + (_ENTRY if pin[1] >= y else -_ENTRY))
    if side not in (None, "up", "down"):
        sfail("bad_args", "entry is up or down on a vertical bus")
    x = bus.start[0]
    along = -_ENTRY if side == "down" else _ENTRY
    return (x, pin[1] + along), (x + (_ENTRY if pin[0] >= x else -_ENTRY), pin[1])


BUS_EDITS = {"sch_bus": sch_bus, "sch_bus_entry": sch_bus_entry, "sch_connect_to_bus": sch_connect_to_bus}
