"""The edit that connects pin with pin.

  sch_connect_pins  pairs [{from, to: U1.1, first? h or v, via? [[x, y]]}] -> wired, routes, junctionsAdded, failed
"""

import re
from typing import NamedTuple

from editor_commands import at_points, confirmed, quoted
from sch_arguments import each_of, pin_word, refuse_all, rows_of
from sch_compare import junction_rows
from sch_geometry import rounded, same
from sch_reading import sfail
from sch_room import Room
from sch_routes import corners, first_leg, free_way, moved_pins, part_and_pin, points_of
from sch_sheet import pin_key, pin_name, sheets_with
from sch_shorts import Groups, is_given_name, supply_nets
from sch_stubs import WantedStub, tidy_stub
from sch_wires import junction_command


class Route(NamedTuple):
    """A wire; or, where none has a free way, a label at either end."""

    asked: dict  # the pair as it was posted
    start: dict  # the pins' rows
    end: dict
    via: list  # the points that the caller chose
    points: list
    lies_on: list  # what it couldn't keep clear of
    stubs: tuple = ()

    def pins(self, sheet):
        """Its ends, and those that the caller means by their place."""
        return [self.start, self.end, *_pins_at(sheet, self.via)]

    def row(self, net, merged):
        """What is reported of it."""
        row = {
            **_told(self.asked),
            "points": [list(point) for point in self.points],
            "net": net,
            "merged": merged,
            "fromPin": pin_name(self.start),
            "fromPad": self.start["number"],
            "toPin": pin_name(self.end),
            "toPad": self.end["number"],
        }
        if self.stubs:
            row["labels"] = [rounded(stub.way[-1]) for stub in self.stubs]
        if self.lies_on:
            row["liesOn"] = self.lies_on
        return row


def _pins_at(sheet, points):
    return [pin for pin in sheet.pins if any(same(pin["at"], point) for point in points)]


def sch_connect_pins(edit, args):
    expected = 'pairs is [{from: "U1.1", to: "R5.2", first?: h|v, via?: [[x, y]]}]'
    pairs = rows_of(args.get("pairs"), expected, ("from", "to", "first", "via"))
    pairs = [{**pair, "from": pin_word(pair.get("from")), "to": pin_word(pair.get("to"))} for pair in pairs]
    room, supplies = Room(edit.sheet), supply_nets(edit.before)

    def plan(pair):
        with room.trying():
            return _route_pair(edit, room, supplies, pair)

    routes, failed = each_of(pairs, plan, _told)
    if not routes:
        refuse_all("No pair could be routed", failed)
    if edit.dry_run:
        return edit.plan(routes=[route.row(None, []) for route in routes], failed=failed)
    edit.run()
    _check_routes(edit, routes)
    edit.refuse_shorts(_joined_by(edit.sheet, routes))
    junctions = _join_tees(edit, routes)
    rows = []
    for route in routes:
        net = edit.now.net_of(route.start)
        rows.append(route.row(net, sorted({pin["net"] for pin in route.pins(edit.sheet)} - {net, None})))
    return edit.reply(wired=len(routes), routes=rows, junctionsAdded=junctions, failed=failed)


def _told(pair):
    return {"from": pair.get("from"), "to": pair.get("to")}


def _route_pair(edit, room, supplies, pair):
    """Adds the commands."""
    start, end = _pins_of_pair(edit, pair)
    if start is end:
        sfail("bad_args", "from and to are the same pin")
    first = pair.get("first")
    if first not in ("h", "v", None):
        sfail("bad_args", "first is h or v")
    via = points_of(pair.get("via") or [], "via is [[x, y]] in mm")
    passed = _pins_at(edit.sheet, via)
    nets = list(dict.fromkeys(room.net_of(pin) for pin in (start, end, *passed)))
    _refuse_shorted_supplies(pair, [net for net in nets if net in supplies])
    # A supply keeps its name, which its symbols go on showing.
    room.nets.join(*sorted(nets, key=lambda net: net not in supplies))
    net, way, lies_on = room.net_of(start), None, []
    if via or first:
        way = corners(tuple(start["at"]), tuple(end["at"]), first or first_leg(start), via)
        lies_on = room.touched(way, net) + room.crossed(way)
    elif not same(start["at"], end["at"]):
        way = free_way(room, start, end)
    if not way:
        return _labelled_ends(edit, room, pair, start, end)
    points = [tuple(rounded(point)) for point in way]
    room.add_wire(points, net)
    name = ""
    if len([one for one in nets if is_given_name(one)]) > 1:  # else Fusion keeps the right one by itself
        name = f"{quoted(net)} "
    edit.commands.append(confirmed("YES", f"NET {name}{at_points(points)}"))
    return Route(pair, start, end, via, points, lies_on)


def _pins_of_pair(edit, pair):
    """The rows of both pins."""
    ends = [part_and_pin(edit.sheet, pair.get(end)) for end in ("from", "to")]
    sheets = [set(sheets_with(edit.before, part)) for part, _ in ends]
    if all(sheets) and not set.intersection(*sheets):
        how = "give both the same net by name, with fusion_sch_connect on each sheet"
        sfail("on_two_sheets", f"{pair['from']} and {pair['to']} are on different sheets: {how}")
    return [edit.sheet.pin_called(part, pin) for part, pin in ends]


def _refuse_shorted_supplies(pair, nets):
    """A slip of one pin would short them on every sheet."""
    if len(nets) > 1:
        sfail(
            "would_join_nets",
            f"{pair['from']} to {pair['to']} would make one net of {' and '.join(sorted(nets))}, everywhere. If they "
            "are to be one, rename one of them to the other first (fusion_sch_edit_label {edits: [{net, rename}]})",
        )


def _labelled_ends(edit, room, pair, start, end):
    net = room.net_of(start)
    if not is_given_name(net):
        net = _new_name(edit, start)
    room.nets.join(net, room.net_of(start))
    ends = (start,) if same(start["at"], end["at"]) else (start, end)  # one wire joins pins on one spot
    stubs = tuple(tidy_stub(room, WantedStub(pin, net)) for pin in ends)
    for stub in stubs:
        edit.commands += stub.commands(room)
    return Route(pair, start, end, [], [], [name for stub in stubs for name in stub.lies_on], stubs)


def _new_name(edit, pin):
    """For a net that people will read on labels: that of its pin, with a number where it is taken."""
    taken = {net.get("name").upper() for net in edit.before.schematic.iter("net")}
    name = re.sub(r"[^A-Z0-9]+", "_", pin_name(pin).upper()).strip("_")
    names = [name, *(f"{name}_{number}" for number in range(2, len(taken) + 3))]
    return next(one for one in names if one not in taken)


def _check_routes(edit, routes):
    pins = [pin for route in routes for pin in route.pins(edit.sheet)]
    strays = moved_pins(edit.sheet, edit.now, set(map(pin_key, pins)), {pin["net"] for pin in pins})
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
        meant.join_pins(route.pins(sheet), *(stub.net for stub in route.stubs))
    return meant


def _join_tees(edit, routes):
    """A junction at each corner or end of a route where three or more ends meet now."""
    present = junction_rows(edit.now)

    def lacks_junction(point):
        return edit.now.ends_at(point) >= 3 and not any(same(point, known) for known in present)

    points = {tuple(rounded(point, 3)) for route in routes for point in route.points}
    tees = sorted(filter(lacks_junction, points))
    if tees:
        nets = edit.now.pin_nets
        edit.again([junction_command(point) for point in tees])
        if nets != edit.now.pin_nets:
            edit.undo("The junctions of the routes joined other nets")
    return [list(point) for point in tees]


PAIR_EDITS = {"sch_connect_pins": sch_connect_pins}
