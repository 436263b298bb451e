"""The edit that places library parts.

  sch_place_part   symbol, library (or libraryPath), footprint?, device?, designator?, x?, y? (mil; or xMm?, yMm?),
                   rotation?, mirrored?, partId?, comment? (or value?); gates?, params?, boughtAs? of a part that was
                   listed
                   -> designator, libref, device, footprint, value, numbers, atMil, pins, footprints,
                   alsoFits (for other voltages), numbersDropped, pinsOnOtherNets, gatesToPlace
"""

import math
import re
from xml.etree.ElementTree import Element

from argument_values import flag_in, whole_number_in
from board_geometry import Placement, bounds
from editor_commands import at_point, confirmed, quoted
from sch_arguments import lengths_of, number_of, require, text_of
from sch_compare import same_cover
from sch_design_edits import params_of_part
from sch_design_reads import gate_row, placed_gates
from sch_devices import Device, library_source, load, not_loaded, refuse_other_version
from sch_drawing import outline_points
from sch_extent import text_corners
from sch_geometry import MIL, at, same, shifted
from sch_library import named, pin_side, transform
from sch_order_numbers import goes_with_part, order_numbers, ratings_of
from sch_products import attributes_after, dropped, give, meant_value, product_of, value_command
from sch_reading import sfail
from sch_room import GRID, REACH, Room
from sch_sheet import gates_placed, pin_name
from sch_sheet_reads import frame_of
from sch_shorts import Groups, is_given_name

_FROM_EDGES = 25.4  # mm
_PLACE = ("x", "y", "xMm", "yMm")
_TURNS = "rotation is 0, 90, 180 or 270"
_FARTHEST = 1950  # mm; beyond 2 m Fusion drops a part without a word, and its name stays unusable
_WIRE_IT = (
    "Then wire it: fusion_sch_connect {expectDocument, connections:[{designator, pin, net}]}. Fusion adds it to the "
    "board as well (beside the outline): place it with fusion_move_parts."
)


def sch_place_part(edit, args):
    require(args, "symbol")
    lib, wanted = edit.before.lib, str(args.get("designator") or "")
    listed = _listed_part(edit.before, args)
    params = _params(args, lib, [] if listed is None else [listed])
    comment = _value_meant(lib, listed, args, params)
    placed, source = lib.parts.get(wanted), library_source(lib, args)
    args = source.asked_anew(args, lib, listed)
    device = Device(source, args, comment, placed, ratings_of(params))
    value = meant_value(device.name, comment)
    if listed is not None and value == lib.label(listed) and not device.product.buys(value):
        value = "" if product_of(lib, listed).buys(value) else value  # it was said of the old product
    gate = _gate(device, args, gates_placed(edit.before, wanted))
    adds_gate = placed is not None and device.is_of(placed) and gate not in gates_placed(edit.before, wanted)
    stood = next((row for row in _listed_gates(args) if row["gate"] == gate), None)
    if stood:
        args = _placed_as(stood, args)
        edit.args = args  # they tell the sheet
    name = wanted if adds_gate else _designator(lib.parts, wanted, device.deviceset.get("prefix") or "U")
    turn = _turn(args)
    point = _point(edit, device, gate, args, {">NAME": name, ">VALUE": value or device.product.value})
    # Without a gate, Fusion begins with the first. Whether it does with one that comes only on request isn't known.
    is_first = gate == device.gates[0].get("name") == device.deviceset.find("gates/gate").get("name")
    typed_gate = gate if adds_gate or not is_first else None
    edit.commands = [_add_command(device, name, typed_gate, turn, point)]
    if adds_gate:
        value = value or placed.get("value", "")
        has, due = lib.attributes(placed), attributes_after(lib, placed, {"VALUE": value})
    else:
        listed_has = params if listed is None else lib.attributes(listed)
        has, due = device.product.attributes | params, _attributes(device.product, value, args, params, listed_has)
        edit.commands += device.commands_after(name)
        if value:
            edit.commands.append(value_command(name, value))
    answer = {
        "designator": name,
        "libref": device.name,
        **device.product.told(value, order_numbers(due)),
        **device.told_others(),
        **dropped(has, due),
        "atMil": [round(length / MIL, 1) for length in point],
        "pins": device.pins(),
        "footprints": device.footprints,
    }
    if edit.dry_run:
        return edit.plan(**answer)
    load(edit.app, edit.before.document, device.source)
    answer["designator"] = name = _add(edit, name, typed_gate, device, adds_gate)
    if _new_instance(edit, name).rot != turn:
        edit.undo(f"{name} did not read back with the turn {turn}")
    give(edit, name, value or device.product.value, due)
    # A pin that comes to lie on a wire is connected with it, without a question.
    stands_as_listed = stood and same(point, stood["at"]) and turn == _turn(stood)
    if not stands_as_listed and (joined := [pin_name(pin) for pin in _new_pins(edit, name) if pin["net"]]):
        answer["pinsOnOtherNets"] = joined
    if lies_on := Room(edit.now).under(name):
        answer["liesOn"] = lies_on
    return edit.reply(**answer, **_gates_to_place(edit.after, name, device))


def _params(args, lib=None, listed=()):
    """{NAME: text}, with the part's value as VALUE."""
    params = args.get("params")
    if isinstance(params, list):  # of rows, or of mere names
        params = {row["name"]: row.get("value", "") for row in params if isinstance(row, dict) and row.get("name")}
    return params_of_part(params, lib, listed)


def _listed_part(design, args):
    """The part whose row the call has: it stands where that says, or is that product, with its value and numbers."""
    lib, gates = design.lib, _listed_gates(args)
    placed = placed_gates(design).items() if gates else []
    if name := next((name for name, found in placed if [gate_row(*one) for one in found] == gates), None):
        return lib.parts[name]
    said, numbers = (args.get("comment"), args.get("value")), {*order_numbers(_params(args)).values()}
    alike = [one for one in lib.parts.values() if lib.product_name(one) == args.get("product")]
    alike = [one for one in alike if lib.label(one) in said]
    alike = [one for one in alike if not numbers or numbers & {*lib.attributes(one).values()}]
    return alike[0] if len({lib.label(one) for one in alike}) == 1 else None


def _value_meant(lib, listed, args, params):
    """A listed part has its value in several places. Where one of them was changed, that is meant."""
    was = None if listed is None else lib.label(listed)
    in_params = params.get("VALUE", "")
    return value_asked(args, lib, listed) or (in_params if in_params != was else "") or value_asked(args, lib, None)


def value_asked(args, lib, part):
    """The value that the call asks for. What the row of a listed `part` says of that one isn't asked for.

    It has the value twice, or else the component's name and the product's.
    """
    comment, value = args.get("comment"), args.get("value")
    if None in (comment, value):
        return text_of(comment) or text_of(value)
    comment, value = text_of(comment), text_of(value)
    called, product = args.get("symbol"), args.get("product")
    if part is not None:
        called, product = part.get("value") or part.get("deviceset"), lib.label(part)
    value = "" if value == product else value
    comment = "" if comment == called != value else comment
    if comment and value and comment != value:
        sfail("bad_args", "comment and value say different things: pass one of them")
    return comment or value


def _listed_gates(args):
    """The `gates` of a part as schematic_data lists it."""
    gates = args.get("gates") or []
    if not isinstance(gates, list) or not all(isinstance(row, dict) and {"gate", "at"} <= row.keys() for row in gates):
        sfail("bad_args", "gates is [{gate, at, rotation, mirrored, sheet}], as fusion_schematic_data lists them")
    return gates


def _placed_as(stood, args):
    """The arguments for a listed gate. What the part's row says beside its gates is said of the first one.

    Where that was changed, the others go along.
    """
    first = _listed_gates(args)[0]
    x, y = stood["at"]
    if any(args.get(name) is not None for name in _PLACE):
        asked = lengths_of(args, ("x", "y"), 1000)
        x, y = (own + new - old for own, new, old in zip(stood["at"], asked, first["at"]))
    turned = {}
    if args.get("rotation") is not None:
        by = number_of(args, "rotation", _TURNS) - number_of(first, "rotation", _TURNS, 0)
        turned = {"rotation": (number_of(stood, "rotation", _TURNS, 0) + by) % 360}
    if args.get("mirrored") in (None, first.get("mirrored")):
        turned["mirrored"] = stood.get("mirrored")
    sheet = stood.get("sheet") if args.get("sheet") is None else args["sheet"]
    rest = {name: value for name, value in args.items() if name not in _PLACE}
    return {"rotation": stood.get("rotation"), **rest, "xMm": x, "yMm": y, "sheet": sheet, **turned}


def _attributes(product, value, args, params, listed):
    """{name: text} of a new part. A listed one's row gives it what that one would have if it were changed so.

    So its order numbers are for what it was, but for those that differ from the `listed` ones.
    """
    given = {name: text for name, text in params.items() if name != "VALUE"}
    bought_as = text_of(args.get("boughtAs"))
    if not bought_as and "VALUE" not in params:
        return product.attributes_with(value, given)
    old = {name: text for name, text in given.items() if goes_with_part(name) and listed.get(name) == text}
    new = {name: text for name, text in given.items() if name not in old}
    if bought_as and not f"{bought_as} ".startswith(f"{product.full_name} "):
        is_named = args.get("device") is not None or not bought_as.startswith(product.component)  # not by its footprint
        own = product.attributes if is_named else {}
        new = {name: text for name, text in new.items() if not own.get(name) or listed.get(name) != text}
        return product.attributes_with(value, new)
    was = bought_as.removeprefix(product.full_name).strip() or params.get("VALUE", "")
    had = {name: listed[name] for name in given if goes_with_part(name) and name in listed}
    due = product.attributes_after(was, product.attributes_with(was, had), new | {"VALUE": value})
    return {name: text for name, text in due.items() if name not in old or order_numbers(due)}


def _add(edit, name, gate, device, adds_gate):
    """Types the commands, and undoes them unless they added just that. Answers the part's name as Fusion writes it."""
    edit.run()
    new = new_parts(edit)
    if device.source.path and not new and not adds_gate:
        not_loaded(edit.before.lib, device)
    if adds_gate:
        is_complete = not new
    else:
        is_complete = [one.upper() for one in new] == [name.upper()]
    name = new[0] if new else name
    pins = _new_pins(edit, name)
    names_wires = any(pin["electrical"] == "supply" for pin in pins)
    may_change = ("parts", "wires", "labels") if names_wires else ("parts",)
    if (
        not is_complete
        or not device.is_of(edit.after.lib.parts[name])
        or gate and gate not in gates_placed(edit.after, name)
        or edit.changed(*may_change)
    ):
        edit.undo(f"{name} did not read back as the one part added ({device.product.full_name})")
    refuse_other_version(edit, name, device)
    if names_wires:
        _check_named_wires(edit, pins)
    return name


def _point(edit, device, gate, args, words):
    """Where the gate comes to stand. `words` is what its symbol's texts will say, {placeholder: text}."""
    element = named(device.deviceset, "gates/gate", gate)
    symbol = named(device.source.element, "symbols/symbol", element.get("symbol"))
    symbol = Element("symbol") if symbol is None else symbol  # of a damaged library
    outline = _outline(symbol, Element("instance", x="0", y="0", rot=_turn(args)), words)
    if all(args.get(name) is None for name in _PLACE):
        return _free_spot(edit, *outline)
    point = lengths_of(args, ("x", "y"), 1000)
    if any(abs(length) > _FARTHEST for length in point):
        sfail(
            "off_the_sheet",
            "Fusion cannot place a part this far out (past about 2 m it drops it silently and the name stays "
            f"unusable): keep x and y within {_FARTHEST / MIL // 10 * 10:.0f} mil",
        )
    others = [pin["at"] for pin in edit.sheet.pins if pin["ref"] == words[">NAME"]]
    is_posted_again = any(same(shifted(pin["at"], point), other) for pin in outline[1] for other in others)
    is_copy = _listed_gates(args) and any(same(at(one), point) for one in edit.sheet.instances)
    if is_posted_again or is_copy:  # the call for the part's other gate, or a listed part that still stands there
        return _free_spot(edit, *outline)
    return point


def _free_spot(edit, box, pins):
    """Where a symbol with that outline touches nothing.

    That is near the sheet's lower left corner, or to the right of what is full there.
    """
    frame, room = frame_of(edit.before, edit.sheet), Room(edit.sheet)
    left, bottom, right, top = frame["rect"] if frame else (0, 0, math.inf, math.inf)
    spot = room.free_spot(box, pins, _inward(left, bottom), (left, bottom, right, top))
    beyond = right if frame else left + REACH
    x = beyond - box[0]
    while spot is None and x < _FARTHEST - REACH:
        spot = room.free_spot(box, pins, _inward(x, bottom - box[1]), (beyond, bottom, math.inf, math.inf))
        x += REACH
    if spot is None:
        sfail("no_room", "No free place was found on the sheet: pass x and y, or another sheet")
    return spot


def _inward(left, bottom):
    """The place on the grid where one looks first from that corner."""
    return [round((edge + _FROM_EDGES) / GRID) * GRID for edge in (left, bottom)]


def _outline(symbol, instance, words):
    """The box round a symbol with its texts, and its pins that will have labels. A supply symbol is a label itself."""
    points = outline_points(symbol)
    for text in symbol.findall("text"):
        written = text.text or ""
        points += text_corners(text, words.get(written.upper()) or written)
    box = bounds([transform(instance, point) for point in points or [(0, 0)]])
    pins = symbol.findall("pin")
    if {pin.get("direction") for pin in pins} == {"sup"}:
        return box, []
    return box, [{"at": transform(instance, at(pin)), "side": pin_side(instance, pin)} for pin in pins]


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


def _new_instance(edit, name):
    """The placement of the gate that was placed."""
    before = {(one.get("part"), one.get("gate")) for one in edit.sheet.instances}
    new = [one for one in edit.now.instances if one.get("part") == name and (name, one.get("gate")) not in before]
    return Placement.of(new[0])


def _new_pins(edit, name):
    """Of the gate that was placed."""
    before = {(one.get("part"), one.get("gate")) for one in edit.sheet.instances}
    return [pin for pin in edit.now.pins if pin["ref"] == name and (name, pin["gate"]) not in before]


def _designator(parts, wanted, prefix):
    """The name as given, or the lowest free number of a prefix."""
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
    if not re.fullmatch(r"[A-Za-z0-9_.$+-]+", name):
        sfail("bad_args", f"designator {name!r} has characters EAGLE does not take")


def _gate(device, args, placed):
    """The one that `partId` or `gate` names, else the first; of a listed part the first one of it that isn't placed."""
    if not device.gates:
        sfail("not_supported", f"{device.name} has no symbol to place: add one to it in its library")
    part_id = args.get("partId")
    if part_id is None:
        names = [gate.get("name") for gate in device.gates]
        if args.get("gate") in names:
            return args["gate"]
        listed = [row["gate"] for row in _listed_gates(args) if row["gate"] in names]
        return next((gate for gate in listed if gate not in placed), names[0])
    number = whole_number_in(part_id)
    if number is None or not 1 <= number <= len(device.gates):
        sfail("bad_args", f"partId {part_id}: {device.name} has {len(device.gates)} gate(s)")
    return device.gates[number - 1].get("name")


def _add_command(device, name, gate, turn, point):
    words = [quoted(word) for word in (device.reference, name, gate) if word]
    return confirmed("YES", f"ADD {' '.join(words)} {turn} {at_point(point)}")


def _turn(args):
    """As ADD takes it: R90, or MR90."""
    rotation = number_of(args, "rotation", _TURNS, 0)
    if rotation not in (0, 90, 180, 270):
        sfail("bad_args", _TURNS)
    return Placement(degrees=rotation, mirrored=flag_in(args.get("mirrored")) is True).rot


def _check_named_wires(edit, pins):
    """A supply symbol names the wire on which it stands, and nothing else may join its net."""
    named = Groups()
    for pin in pins:
        nets = {wire.net for wire in edit.sheet.wires if wire.passes(pin["at"])}
        named.join_pins([pin], *(net for net in nets if not is_given_name(net)))
    if not same_cover(edit.sheet.wires, edit.now.wires, by_net=False):
        edit.undo("Wires changed while placing the symbol")
    edit.refuse_shorts(named)


def new_parts(edit):
    return [name for name in edit.after.lib.parts if name not in edit.before.lib.parts]


PLACING_EDITS = {"sch_place_part": sch_place_part}
