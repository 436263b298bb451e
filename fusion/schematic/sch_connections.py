"""Edits that connect pins.

  sch_connect_pins  pairs [{from, to: U1.1, first? h or v, via? [[x, y]]}] -> wired, routes, junctionsAdded
  sch_connect       connections [{designator, pin, net, kind? label, power, port or wire, stubMil?}] -> connected,
                    results
"""

from typing import NamedTuple

from editor_lines import at_point, at_points, confirmed, quoted
from sch_arguments import all_of, number_of, rows_of, text_of
from sch_compare import junction_rows
from sch_geometry import MIL, rounded, same, shifted
from sch_reading import sfail
from sch_routes import OUTWARD, corners, find_pin, first_leg, moved_pins, points_of, same_net
from sch_sheet import Wire, pin_key, pin_name
from sch_shorts import Groups
from sch_wires import junction_command

# From pin to pin


class Route(NamedTuple):
    start: dict  # the pins' rows
    end: dict
    via: list
    points: list

    def pins(self, sheet):
        """Its ends, and those that the caller means by their place."""
        return [self.start, self.end, *(pin for pin in sheet.pins if any(same(pin["at"], at) for at in self.via))]

    def row(self, net, merged):
        ends = {"from": pin_name(self.start), "to": pin_name(self.end)}
        ends |= {"fromPad": self.start["number"], "toPad": self.end["number"]}
        return {**ends, "points": [list(point) for point in self.points], "net": net, "merged": merged}


def sch_connect_pins(edit, args):
    expected = 'pairs is [{from: "U1.1", to: "R5.2", first?: h|v, via?: [[x, y]]}]'
    pairs = rows_of(args.get("pairs"), expected, ("from", "to", "first", "via"))
    routes = all_of(pairs, lambda pair: _route_pair(edit.sheet, pair))
    edit.commands = [confirmed("YES", f"NET {at_points(route.points)}") for route in routes]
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


def _route_pair(sheet, pair):
    start, end = find_pin(sheet, pair.get("from")), find_pin(sheet, pair.get("to"))
    if start is end:
        sfail("bad_args", "from and to are the same pin")
    first = pair.get("first") or first_leg(start)
    if first not in ("h", "v"):
        sfail("bad_args", "first is h or v")
    via = points_of(pair.get("via") or [], "via is [[x, y]] in mm")
    points = [tuple(rounded(point)) for point in corners(tuple(start["at"]), tuple(end["at"]), first, via)]
    return Route(start, end, via, points)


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
    planned = all_of(connections, lambda connection: _plan_stub(edit, connection))
    rows = [row for _, row in planned]
    if edit.dry_run:
        return edit.plan(results=rows)
    edit.run()
    _check_stubs(edit, planned)
    return edit.reply(
        connected=len(rows),
        results=[{**row, "result": "ok"} for row in rows],
        _hint="Nets with the same name connect across the sheets; check with fusion_run_erc. A pin that already had a "
        "wire got a second stub only when it was on the same net.",
    )


def _plan_stub(edit, connection):
    """Adds the commands for a short wire out of the pin, and its label; answers the pin and what is reported of it."""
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
    pin = edit.sheet.pin_called(str(connection.get("designator") or ""), text_of(connection.get("pin")))
    if pin["net"] and not same_net(pin["net"], net):
        sfail(
            "pin_on_other_net",
            f"{pin_name(pin)} is already on {pin['net']}: disconnect it first (fusion_sch_delete_wire) or connect it "
            f"to {pin['net']}",
        )
    length = number_of(connection, "stubMil", "stubMil is a number", 200) * MIL
    if length <= 0:
        sfail("bad_args", "stubMil is above 0")
    start, end = pin["at"], shifted(pin["at"], OUTWARD[pin["side"]], length)
    commands = [confirmed("YES", f"NET {quoted(net)} {at_point(start)} {at_point(end)}")]
    if kind != "wire":
        reference = "XREF " if kind == "port" else ""
        on_stub = edit.sheet.point_on(Wire(net, False, start, end, None, None))
        commands.append(f"LABEL {reference}{at_point(on_stub)} {at_point(end)};")
    edit.commands += commands
    note = "a label: Fusion power symbols are library parts, and the net joins every other copy of its name"
    return pin, {
        "designator": pin["ref"],
        "pin": pin["name"],
        "pad": pin["number"],
        "net": net,
        "kind": kind,
        "endMm": rounded(end),
        "endMil": [round(value / MIL, 1) for value in end],
        "note": note if kind == "power" else None,
    }


def _check_stubs(edit, planned):
    wrong = [
        f"{row['designator']}.{row['pin']} is on {edit.now.net_of(pin)}, not {row['net']}"
        for pin, row in planned
        if not same_net(edit.now.net_of(pin), row["net"])
    ]
    asked = {pin_key(pin) for pin, _ in planned}
    strays = moved_pins(edit.sheet, edit.now, asked, {row["net"] for _, row in planned})
    if strays:
        wrong.append(f"pins of other nets moved: {', '.join(strays[:8])}")
    if edit.changed("wires", "junctions", "labels"):
        wrong.append(edit.what_changed("wires", "junctions", "labels"))
    if wrong:
        edit.undo(f"After the stubs, {'; '.join(wrong)}")
    meant = Groups()
    for pin, row in planned:
        meant.join(row["net"], pin_key(pin))
    edit.refuse_shorts(meant)


CONNECTION_EDITS = {"sch_connect": sch_connect, "sch_connect_pins": sch_connect_pins}
