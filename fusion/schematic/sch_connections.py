"""The edit that connects pins with nets, by name.

  sch_connect  connections [{designator, pin, net, kind? label, power, port or wire, stubMil?}]
               -> connected, results, failed, newNets?, stillOpen?
"""

from sch_arguments import each_of, number_of, reason, refuse_all, rows_of
from sch_geometry import MIL, rounded
from sch_pin_names import shown_name
from sch_reading import sfail
from sch_routes import find_pin, moved_pins, same_net
from sch_sheet import pin_key, pin_name
from sch_shorts import Groups, is_given_name
from sch_stubs import WantedStub, tidy_stubs

_MEMBERS = ("designator", "pin", "net", "kind", "stubMil", "gate", "number", "name")  # a listed pin's own name


def sch_connect(edit, args):
    expected = "connections is [{designator, pin, net, kind?: label|power|port|wire, stubMil?}]"
    connections = rows_of(args.get("connections"), expected, _MEMBERS)
    net_of = {}  # what this call says of each pin

    def read(connection):
        wanted = _read_connection(edit.sheet, connection)
        taken = net_of.setdefault(pin_key(wanted.pin), wanted.net)
        if not same_net(taken, wanted.net):
            sfail("pin_on_other_net", f"{pin_name(wanted.pin)} can't be on both {taken} and {wanted.net}")
        return connection, wanted

    asked, failed = each_of(connections, read, _told)
    room, stub_of, refusal_of = tidy_stubs(edit.sheet, [wanted for _, wanted in asked])
    failed += [{**_told(asked[index][0]), **reason(answer)} for index, answer in refusal_of.items()]
    if not stub_of:
        refuse_all("No connection could be made", failed)
    rows = [_row(stub, asked[index][0]) for index, stub in stub_of.items()]
    stubs = list(stub_of.values())
    edit.commands = [command for stub in stubs for command in stub.commands(room)]
    if edit.dry_run:
        return edit.plan(results=rows, failed=failed)
    edit.run()
    _check_stubs(edit, stubs)
    answer = {
        "connected": len(rows),
        "results": [{**row, "result": "ok"} for row in rows],
        "failed": failed,
    }
    hint = (
        "Nets with the same name connect across the sheets; check with fusion_run_erc. A pin that already had a wire "
        "got a second stub only when it was on the same net."
    )
    if new_nets := sorted({stub.net for stub in stubs if stub.net.upper() not in edit.before.net_names}):
        answer["newNets"] = new_nets
        hint += " newNets: no net was called so. If a pin was to join one that is there, it hasn't."
    if still_open := _still_open(edit, stubs):
        answer["stillOpen"] = still_open
        hint += (
            " stillOpen: the symbol shows these pins by the same name, and they are on no net. Post them as "
            "connections if they belong there, as a chip's further grounds do."
        )
    return edit.reply(**answer, _hint=hint)


def _told(connection):
    """As it was posted, so that the caller finds his own row."""
    return {**{key: connection.get(key) for key in ("designator", "pin", "net")}, "kind": _kind(connection)}


def _kind(connection):
    return str(connection.get("kind") or "label").lower()


def _read_connection(sheet, connection):
    kind = _kind(connection)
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
    pin = find_pin(sheet, connection)
    if pin["net"] and not same_net(pin["net"], net):
        rename = "" if is_given_name(pin["net"]) else f", or name that net {net} (fusion_sch_edit_label, rename)"
        sfail(
            "pin_on_other_net",
            f"{pin_name(pin)} is already on {pin['net']}: disconnect it first (fusion_sch_delete_wire) or connect it "
            f"to {pin['net']}{rename}",
        )
    if not same_net(sheet.symbol_net(pin) or net, net):
        sfail("named_by_symbols", f"{pin['ref']} is the symbol of {pin['pin']}, and would go on showing it on {net}")
    length = None
    if connection.get("stubMil") is not None:
        length = number_of(connection, "stubMil", "stubMil is a number") * MIL
        if length <= 0:
            sfail("bad_args", "stubMil is above 0")
    return WantedStub(pin, net, kind, length)


def _row(stub, connection):
    """What is reported of it."""
    end = stub.way[-1]
    note = "a label: Fusion power symbols are library parts, and the net joins every other copy of its name"
    row = {
        **_told(connection),
        "net": stub.net,
        "endMm": rounded(end),
        "endMil": [round(value / MIL, 1) for value in end],
        "note": note if _kind(connection) == "power" else None,
        "name": stub.pin["name"],
        "pad": stub.pin["number"],
    }
    if stub.lies_on:
        row["liesOn"] = stub.lies_on
    return row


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


def _still_open(edit, stubs):
    """Rows for the open pins that the symbol shows by the name of one that was connected: GND@2 beside GND@1."""

    def shown(pin):
        return pin["ref"], pin["gate"], shown_name(pin["pin"])

    net_of = {shown(stub.pin): stub.net for stub in stubs}
    return [
        {"designator": pin["ref"], "pin": pin["name"], "net": net_of[shown(pin)]}
        for pin in edit.now.pins
        if not pin["net"] and shown(pin) in net_of
    ]


def _missing_labels(edit, stubs):
    there = {(label.net.upper(), *rounded(label.at, 3), label.rotation) for label in edit.now.labels}
    asked = {(stub.net.upper(), *rounded(stub.way[-1], 3), stub.label["rot"]) for stub in stubs if stub.label}
    return [f"the label {net} at {x:g}, {y:g} did not read back" for net, x, y, _ in asked - there]


CONNECTION_EDITS = {"sch_connect": sch_connect}
