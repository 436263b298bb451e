"""Edits that place library parts and put others in their stead.

  sch_place_part   symbol, library (or libraryPath), footprint?, designator?, rotation?, x?, y? (mil), partId?, comment?
                   -> designator, libref, atMil, pins, footprints, pinsOnOtherNets, gatesToPlace
  sch_swap_part    designator, symbol, library (or libraryPath), footprint?, keepComment?
                   -> now, oldPinsNotOnNew, newPinsNotOnOld, lostConnections, pinsJoined
"""

import re

from argument_values import whole_number_in
from editor_lines import at_point, at_points, confirmed, quoted, straight
from sch_arguments import number_of, require, text_of
from sch_compare import same_cover
from sch_devices import Device, library_source, load, not_loaded, refuse_other_version
from sch_geometry import MIL, NEAR, distance_to_line, same
from sch_reading import sfail
from sch_routes import moved_pins, same_net
from sch_sheet import gates_placed, pin_key, pin_name, sheets_with
from sch_shorts import Groups, is_given_name

_FARTHEST = 1950  # mm; beyond 2 m Fusion drops a part without a word, and its name stays unusable


# Placing


def sch_place_part(edit, args):
    require(args, "symbol")
    device = Device(library_source(edit.before.lib, args), args)
    gate = _gate(device, 1 if args.get("partId") is None else args["partId"])
    parts = edit.before.lib.parts
    wanted = str(args.get("designator") or "")
    adds_gate = wanted in parts and _is_device(parts[wanted], device) and gate not in gates_placed(edit.before, wanted)
    name = wanted if adds_gate else _designator(parts, wanted, device.deviceset.get("prefix") or "U")
    at_mil = [number_of(args, axis, "x and y are numbers, in mil", 1000) for axis in ("x", "y")]
    if any(abs(value * MIL) > _FARTHEST for value in at_mil):
        sfail(
            "off_the_sheet",
            "Fusion cannot place a part this far out (past about 2 m it drops it silently and the name stays "
            "unusable): keep x and y within 76770 mil",
        )
    named_gate = gate if adds_gate or gate != device.gates[0].get("name") else None
    edit.commands = [_add_command(device, name, named_gate, args, [value * MIL for value in at_mil])]
    value = text_of(args.get("comment"))
    if value:
        edit.commands.append(value_command(name, value))
    answer = {
        "designator": name,
        "libref": device.name,
        "atMil": [round(value, 1) for value in at_mil],
        "pins": device.pins(),
        "footprints": device.footprints,
    }
    if edit.dry_run:
        return edit.plan(**answer)
    load(edit.app, edit.before.document, device.source)
    edit.run()
    new = _new_parts(edit)
    if device.source.path and not new and not adds_gate:
        not_loaded(device.source)
    complete = [one.upper() for one in new or [wanted]] == [name.upper()] and bool(new) != adds_gate
    name = new[0] if new else name
    pins = _new_pins(edit, name)
    names_wires = any(pin["electrical"] == "supply" for pin in pins)
    if (
        not complete
        or named_gate and named_gate not in gates_placed(edit.after, name)
        or value and edit.after.lib.parts[name].get("value") != value
        or edit.changed("parts", *["wires", "labels"] * names_wires)
    ):
        edit.undo(f"{name} did not read back as the one part added")
    refuse_other_version(edit, name, device)
    if names_wires:
        _check_named_wires(edit, pins)
    # A pin that comes to lie on a wire is connected with it, without a question.
    joined = [pin_name(pin) for pin in pins if pin["net"]]
    return edit.reply(
        **answer | {"designator": name},
        **({"pinsOnOtherNets": joined} if joined else {}),
        **_gates_to_place(edit.after, name, device),
    )


_WIRE_IT = (
    "Then wire it: fusion_sch_connect {connections:[{designator, pin, net}]}. Fusion adds it to the board as well "
    "(beside the outline): place it with fusion_move_parts."
)


def _gates_to_place(snapshot, name, device):
    """Of a part with several gates, one at a time comes onto the sheet; the pins of the others can't be wired yet."""
    placed = gates_placed(snapshot, name)
    left = [
        {"partId": number, "gate": one.get("name")}
        for number, one in enumerate(device.gates, 1)
        if one.get("name") not in placed
    ]
    if not left:
        return {"_hint": _WIRE_IT}
    missing = ", ".join(f"{row['gate']} (partId {row['partId']})" for row in left)
    return {
        "gatesToPlace": left,
        "_hint": f"{name} isn't complete: post this again with designator {name} and the partId of each gate that is "
        f"missing, {missing}. {_WIRE_IT}",
    }


def _new_pins(edit, name):
    """Of the gate that was placed."""
    before = {(one.get("part"), one.get("gate")) for one in edit.sheet.instances}
    return [pin for pin in edit.now.pins if pin["ref"] == name and (name, pin["gate"]) not in before]


def _designator(parts, wanted, prefix):
    """The name as given, or the lowest free number of a prefix."""
    wanted = str(wanted or "")
    taken = {name.upper() for name in parts}
    if not wanted or wanted.endswith("?"):
        prefix = wanted.rstrip("?") or prefix
        candidates = (f"{prefix}{number}" for number in range(1, len(taken) + 2))
        wanted = next(name for name in candidates if name.upper() not in taken)
    if wanted.upper() in taken:
        sfail("designator_taken", f"{wanted} is already on the schematic")
    check_designator(wanted)
    return wanted


def check_designator(name):
    if not re.fullmatch(r"[A-Za-z0-9_$+-]+", name):
        sfail("bad_args", f"designator {name!r} has characters EAGLE does not take")


def _gate(device, part_id):
    number = whole_number_in(part_id)
    if number is None or not 1 <= number <= len(device.gates):
        sfail("bad_args", f"partId {part_id}: {device.name} has {len(device.gates)} gate(s)")
    return device.gates[number - 1].get("name")


def _add_command(device, name, gate, args, point):
    """Without a gate, Fusion begins with the first."""
    rotation = number_of(args, "rotation", "rotation is 0, 90, 180 or 270", 0)
    if rotation not in (0, 90, 180, 270):
        sfail("bad_args", "rotation is 0, 90, 180 or 270")
    which = f" {quoted(gate)}" if gate else ""
    return confirmed("YES", f"ADD {quoted(device.reference)} {quoted(name)}{which} R{int(rotation)} {at_point(point)}")


def value_command(name, value):
    return confirmed("YES", f"VALUE {quoted(name)} {quoted(value)}")


def _check_named_wires(edit, pins):
    """A supply symbol names the wire on which it stands, and nothing else may join its net."""
    named = Groups()
    for pin in pins:
        nets = {wire.net for wire in edit.sheet.wires if wire.passes(pin["at"])}
        named.join_pins([pin], *(net for net in nets if not is_given_name(net)))
    if not same_cover(edit.sheet.wires, edit.now.wires, by_net=False):
        edit.undo("Wires changed while placing the symbol")
    edit.refuse_shorts(named)


def _new_parts(edit):
    return [name for name in edit.after.lib.parts if name not in edit.before.lib.parts]


# Replacing


def sch_swap_part(edit, args):
    require(args, "designator", "symbol")
    device = Device(library_source(edit.before.lib, args), args)
    name, part = _part_on_sheet(edit, args.get("designator"))
    if len(device.gates) > 1 or len(edit.before.lib.gates(part)) > 1:
        sfail(
            "not_supported",
            "a multi-gate device: replace it gate by gate in Fusion, or place the new part and delete the old",
        )
    edit.commands = [confirmed("YES", f"REPLACE {quoted(name)} {quoted(device.reference)}")]
    was = {key: part.get(key, "") for key in ("deviceset", "device", "library")}
    if edit.dry_run:
        return edit.plan(designator=name, was=was)
    load(edit.app, edit.before.document, device.source)
    edit.run()
    new_names = _new_parts(edit)
    if name not in edit.after.lib.parts and len(new_names) == 1:
        # Fusion names the part afresh when the new device has another prefix.
        edit.again([confirmed("YES", f"NAME {quoted(new_names[0])} {quoted(name)}")])
    now = edit.after.lib.parts.get(name)
    if device.source.path and now is not None and was == {key: now.get(key, "") for key in was}:
        not_loaded(device.source)
    replaced = now is not None and _is_device(now, device)
    if replaced and args.get("keepComment") and part.get("value"):
        edit.again([value_command(name, part.get("value"))])
    if not replaced or edit.changed("parts", "wires", "junctions", "labels"):
        edit.undo(f"{name} did not read back as {device.full_name}")
    refuse_other_version(edit, name, device)
    old = _pads(edit.sheet, name)
    _join_again(edit, name, old)
    new = _pads(edit.now, name)
    gained = [f"{pad} ({pin['net']})" for pad, pin in new.items() if pin["net"] and pin["net"] != _net_due(pin, old)]
    if gained:
        edit.undo(f"Pads of {name} would be on nets that they were not on: {', '.join(gained[:8])}")
    return edit.reply(
        designator=name,
        now={"libReference": device.reference, "footprints": [device.variant.get("package") or "-"]},
        oldPinsNotOnNew=sorted(old.keys() - new.keys()),
        newPinsNotOnOld=sorted(new.keys() - old.keys()),
        lostConnections=[{"pin": pad, "net": old[pad]["net"]} for pad in _lost(old, new)],
        pinsJoined=[
            {"pin": pad, "from": old[pad]["at"], "to": new[pad]["at"], "net": old[pad]["net"]}
            for pad in sorted(old.keys() & new.keys())
            if old[pad]["net"] and pad not in _lost(old, new) and not same(old[pad]["at"], new[pad]["at"])
        ],
        _hint="Fusion updates the board footprint with the part. A pin left in lostConnections has no pin of that pad "
        "number on the new part, or could not be joined: wire it with fusion_sch_connect.",
    )


def _is_device(part, device):
    """Also of the same variant: one component can have many footprints."""
    wanted = device.name, device.variant.get("name", ""), device.source.name
    return [part.get(key, "").lower() for key in ("deviceset", "device", "library")] == [one.lower() for one in wanted]


def _part_on_sheet(edit, wanted):
    name = str(wanted or "")
    part = edit.before.lib.parts.get(name)
    if part is None:
        sfail("designator_not_found", f"No part {name} on the schematic")
    if edit.sheet.number not in sheets_with(edit.before, name):  # its connections could not be checked from here
        where = edit.sheet.elsewhere(name)
        sfail("designator_not_found", f"No part {name} on sheet {edit.sheet.number}{where}")
    return name, part


def _pads(sheet, ref):
    """{pad: its pin's row}; a pin without a pad goes by its own name."""
    return {pad: pin for pin in sheet.pins if pin["ref"] == ref for pad in _pads_of(pin)}


def _pads_of(pin):
    return (pin["number"] or pin["pin"]).split()


def _net_due(pin, old):
    """The net that the pads of a new pin were on; None when they were on none, or on several."""
    nets = {old[pad]["net"] for pad in _pads_of(pin) if pad in old} - {None}
    return nets.pop() if len(nets) == 1 else None


def _lost(old, new):
    """The pads that had a net and are on another one now, or on none."""
    kept = {pad for pad in old.keys() & new.keys() if same_net(old[pad]["net"], new[pad]["net"])}
    return [pad for pad in sorted(old) if old[pad]["net"] and pad not in kept]


def _join_again(edit, name, old):
    """Draws a wire from where a pad's net ended to where the pad is now.

    A pad whose wire would touch another pin or net stays open, and is reported.
    """
    new = _pads(edit.now, name)
    wires = {
        pin_key(new[pad]): (old[pad]["net"], old[pad]["at"], new[pad]["at"])
        for pad in _lost(old, new)
        if pad in new and not new[pad]["net"] and _net_due(new[pad], old)
    }
    lines = [
        f"NET {quoted(net)} {at_points([start, end])}"
        for key, (net, start, end) in wires.items()
        if not same(start, end) and _way_is_free(edit.now, key, net, start, end)
    ]
    if not lines:
        return
    edit.again([confirmed("NO", straight(line)) for line in lines])
    own = {pin_key(pin) for pin in edit.sheet.pins if pin["ref"] == name}
    strays = moved_pins(edit.sheet, edit.now, own, ())
    if strays:
        edit.undo(f"Wiring the pads of {name} again also moved pins of other parts ({', '.join(strays[:8])})")


def _way_is_free(sheet, own_pin, net, start, end):
    """Whether a wire of the net meets no other pin and no other net between these points; it may cross wires."""
    foreign = [wire for wire in sheet.wires if wire.net != net]
    points = [pin["at"] for pin in sheet.pins if pin_key(pin) != own_pin and pin["net"] != net]
    points += [point for wire in foreign for point in (wire.start, wire.end)]
    if any(distance_to_line(point, start, end) <= NEAR for point in points):
        return False
    return not any(wire.passes(start) or wire.passes(end) for wire in foreign)


PLACING_EDITS = {"sch_place_part": sch_place_part, "sch_swap_part": sch_swap_part}
