"""Edits that connect pins.

  sch_connect_pins  pairs [{from, to: U1.1, first? h or v, via? [[x, y]]}] -> wired, routes, junctionsAdded
  sch_connect       connections [{designator, pin, net, kind? label, power, port or wire, stubMil?}] -> connected,
                    results
"""

from typing import NamedTuple

from editor_lines import at_points, confirmed
from sch_arguments import all_of, number_of, rows_of, text_of
from sch_compare import junction_rows
from sch_geometry import MIL, rounded, same
from sch_reading import sfail
from sch_room import Room
from sch_routes import corners, first_leg, free_way, moved_pins, part_and_pin, points_of, same_net
from sch_sheet import pin_key, pin_name, sheets_with
from sch_shorts import Groups, net_at
from sch_stubs import tidy_stub
from sch_wires import junction_command

# From pin to pin


class Route(NamedTuple):
    start: dict  # the pins' rows
    end: dict
    via: list
    points: list
    lies_on: list  # what a way that the caller chose runs over

    def pins(self, sheet):
        """Its ends, and those that the caller means by their place."""
        return [self.start, self.end, *(pin for pin in sheet.pins if any(same(pin["at"], at) for at in self.via))]

    def row(self, net, merged):
        ends = {"from": pin_name(self.start), "fromPad": self.start["number"]}
        ends |= {"to": pin_name(self.end), "toPad": self.end["number"]}
        drawn = {"points": [list(point) for point in self.points], "net": net, "merged": merged}
        return {**ends, **drawn, **({"liesOn": self.lies_on} if self.lies_on else {})}


def sch_connect_pins(edit, args):
    expected = 'pairs is [{from: "U1.1", to: "R5.2", first?: h|v, via?: [[x, y]]}]'
    pairs = rows_of(args.get("pairs"), expected, ("from", "to", "first", "via"))
    room = Room(edit.sheet)
    routes = all_of(pairs, lambda pair: _route_pair(edit, room, pair))
    if edit.dry_run:
        return edit.plan(routes=[route.row(None, []) for route in routes])
    edit.run()
    _check_routes(edit, routes)
    edit.refuse_shorts(_joined_by(edit.sheet, routes))
    junctions = _join_tees(edit, routes)
    rows = []
    for route in routes:
        net = edit.now.net_of(route.start)
        rows.append(route.row(net, sorted({route.start["net"], route.end["net"]} - {net, None})))
    return edit.reply(wired=len(routes), routes=rows, junctionsAdded=junctions)


def _route_pair(edit, room, pair):
    """Adds the commands."""
    ends = [part_and_pin(edit.sheet, pair.get(end)) for end in ("from", "to")]
    sheets = [set(sheets_with(edit.before, part)) for part, _ in ends]
    if all(sheets) and not set.intersection(*sheets):
        how = "give both the same net by name, with fusion_sch_connect on each sheet"
        sfail("on_two_sheets", f"{pair['from']} and {pair['to']} are on different sheets: {how}")
    start, end = (edit.sheet.pin_called(*end) for end in ends)
    if start is end:
        sfail("bad_args", "from and to are the same pin")
    first = pair.get("first")
    if first not in ("h", "v", None):
        sfail("bad_args", "first is h or v")
    via = points_of(pair.get("via") or [], "via is [[x, y]] in mm")
    passed = [pin for pin in edit.sheet.pins if any(same(pin["at"], at) for at in via)]
    room.nets.join(*map(room.net_of, (start, end, *passed)))
    net, way, lies_on = room.net_of(start), None, []
    if via or first:
        way = corners(tuple(start["at"]), tuple(end["at"]), first or first_leg(start), via)
        lies_on = room.touched(way, net) + room.crossed(way)
    else:
        way = free_way(room, start, end)
    if not way:
        sfail(
            "no_room",
            f"No simple way from {pin_name(start)} to {pin_name(end)} is free of symbols and other nets: pass via, or "
            "give both the same net by name (fusion_sch_connect)",
        )
    points = [tuple(rounded(point)) for point in way]
    room.add_wire(points, net)
    edit.commands.append(confirmed("YES", f"NET {at_points(points)}"))
    return Route(start, end, via, points, lies_on)


def _check_routes(edit, routes):
    ends = [pin for route in routes for pin in (route.start, route.end)]
    asked = {pin_key(pin) for route in routes for pin in route.pins(edit.sheet)}
    strays = moved_pins(edit.sheet, edit.now, asked, {pin["net"] for pin in ends})
    if strays:
        edit.undo(f"A route also joined pins of other nets ({', '.join(strays[:8])})")
    bad = [
        f"{pin_name(route.start)}-{pin_name(route.end)}"
        for route in routes
        if edit.now.net_of(route.start) is None or edit.now.net_of(route.start) != edit.now.net_of(route.end)
    ]
    if bad:
        edit.undo(f"After the routes, {', '.join(bad)} are not on one net")
    if edit.changed("wires", "junctions", "labels"):
        edit.undo("Parts, texts or buses changed while routing")


def _joined_by(sheet, routes):
    meant = Groups()
    for route in routes:
        meant.join_pins(route.pins(sheet))
    return meant


def _join_tees(edit, routes):
    """A junction at each corner or end of a route where three or more ends meet now."""
    present = junction_rows(edit.now)
    points = {tuple(rounded(point, 3)) for route in routes for point in route.points}
    tees = sorted(
        point
        for point in points
        if edit.now.ends_at(point) >= 3 and not any(same(point, known) for known in present)
    )
    if tees:
        nets = edit.now.pin_nets
        edit.again([junction_command(point) for point in tees])
        if nets != edit.now.pin_nets:
            edit.undo("The junctions of the routes joined other nets")
    return [list(point) for point in tees]


# A pin to a net, by name


def sch_connect(edit, args):
    expected = "connections is [{designator, pin, net, kind?: label|power|port|wire, stubMil?}]"
    connections = rows_of(args.get("connections"), expected, ("designator", "pin", "net", "kind", "stubMil"))
    room = Room(edit.sheet)
    asked = all_of(connections, lambda connection: _read_connection(edit.sheet, connection))
    for pin, net, _, _ in asked:  # pins that face each other can be meant for one net
        room.nets.join(net, room.net_of(pin))
    planned = all_of(asked, lambda connection: _plan_connection(edit, room, *connection))
    rows = [row for _, row in planned]
    if edit.dry_run:
        return edit.plan(results=rows)
    edit.run()
    _check_stubs(edit, [stub for stub, _ in planned])
    return edit.reply(
        connected=len(rows),
        results=[{**row, "result": "ok"} for row in rows],
        _hint="Nets with the same name connect across the sheets; check with fusion_run_erc. A pin that already had a "
        "wire got a second stub only when it was on the same net.",
    )


def _read_connection(sheet, connection):
    """(pin, net, kind, length of the wire or None)"""
    kind = str(connection.get("kind") or "label").lower()
    if kind == "noerc":
        sfail(
            "not_supported",
            "Fusion has no No-ERC marker: leave the pin open and approve its ERC message (fusion_run_erc lists it)",
        )
    if kind not in ("label", "power", "port", "wire"):
        sfail("bad_args", "kind is label, power, port or wire")
    net = str(connection.get("net") or "").strip()
    if not net:
        sfail("bad_args", "net is required")
    pin = sheet.pin_called(str(connection.get("designator") or ""), text_of(connection.get("pin")))
    if pin["net"] and not same_net(pin["net"], net):
        sfail(
            "pin_on_other_net",
            f"{pin_name(pin)} is already on {pin['net']}: disconnect it first (fusion_sch_delete_wire) or connect it "
            f"to {pin['net']}",
        )
    if not same_net(net_at(pin) or net, net):
        sfail("named_by_symbols", f"{pin['ref']} is the symbol of {pin['pin']}, and would go on showing it on {net}")
    length = None
    if connection.get("stubMil") is not None:
        length = number_of(connection, "stubMil", "stubMil is a number") * MIL
        if length <= 0:
            sfail("bad_args", "stubMil is above 0")
    return pin, net, kind, length


def _plan_connection(edit, room, pin, net, kind, length):
    """Adds the commands; answers the stub and what is reported of it."""
    stub = tidy_stub(room, pin, net, kind, length)
    edit.commands += stub.commands(room)
    end = stub.way[-1]
    note = "a label: Fusion power symbols are library parts, and the net joins every other copy of its name"
    row = {
        "designator": pin["ref"],
        "pin": pin["name"],
        "pad": pin["number"],
        "net": net,
        "kind": kind,
        "endMm": rounded(end),
        "endMil": [round(value / MIL, 1) for value in end],
        "note": note if kind == "power" else None,
    }
    return stub, row | ({"liesOn": stub.lies_on} if stub.lies_on else {})


def _check_stubs(edit, stubs):
    wrong = [
        f"{pin_name(stub.pin)} is on {edit.now.net_of(stub.pin)}, not {stub.net}"
        for stub in stubs
        if not same_net(edit.now.net_of(stub.pin), stub.net)
    ]
    asked = {pin_key(stub.pin) for stub in stubs}
    strays = moved_pins(edit.sheet, edit.now, asked, {stub.net for stub in stubs})
    if strays:
        wrong.append(f"pins of other nets moved: {', '.join(strays[:8])}")
    if edit.changed("wires", "junctions", "labels"):
        wrong.append(edit.what_changed("wires", "junctions", "labels"))
    wrong += _missing_labels(edit, stubs)
    if wrong:
        edit.undo(f"After the stubs, {'; '.join(wrong)}")
    meant = Groups()
    for stub in stubs:
        meant.join(stub.net, pin_key(stub.pin))
    edit.refuse_shorts(meant)


def _missing_labels(edit, stubs):
    there = {(label.net.upper(), *rounded(label.at, 3), label.rotation) for label in edit.now.labels}
    asked = {(stub.net.upper(), *rounded(stub.way[-1], 3), stub.label["rot"]) for stub in stubs if stub.label}
    return [f"the label {net} at {x:g}, {y:g} did not read back" for net, x, y, _ in asked - there]


CONNECTION_EDITS = {"sch_connect": sch_connect, "sch_connect_pins": sch_connect_pins}
