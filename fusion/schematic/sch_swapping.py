"""The edit that puts another product in a part's stead.

  sch_swap_part    designator, symbol, library (or libraryPath), footprint?, device?, value?, keepComment?, keepParams?,
                   nets? and numbers? (as `was` has them, to take a replacement back)
                   -> now, was, kept, alsoFits, ratedVolts {was, now}, tolerancePercent {was, now},
                   ratedAmperes {was, now}, ratedWatts {was, now}, numbersDropped, joinedBy,
                   pins [{pin, number, was, net}], lostConnections, oldPinsNotOnNew, newPinsNotOnOld, pinsJoined,
                   wiresCut, pinsOnPins [{pin, on}]
"""

import re

from editor_commands import confirmed, quoted
from sch_arguments import names_of, require, text_of
from sch_devices import Device, library_source, load, not_loaded, refuse_other_version
from sch_geometry import same
from sch_heirs import heirs
from sch_library import attributes_of
from sch_order_numbers import (
    goes_with_part,
    is_quantity,
    may_name_product,
    order_numbers,
    ratings_in,
    ratings_of,
    replaces_quantity,
    same_value,
    says_unfitted,
)
from sch_pin_names import fitting
from sch_placing import new_parts, value_asked
from sch_products import attributes_after, dropped, give, is_product, limit, meant_value, product_of
from sch_reading import sfail
from sch_rewiring import bring_nets, moved_nets, pins_on_pins
from sch_routes import same_net
from sch_sheet import sheets_with

_RATINGS = {"ratedVolts": "V", "tolerancePercent": "%", "ratedAmperes": "A", "ratedWatts": "W"}
_PART_KEYS = ("deviceset", "library", "value")
_HINT = (
    "Fusion updates the board footprint with the part, but no tracks: fusion_run_drc tells which touch its pads. The "
    "part has its new product's value and order numbers, but for what is under kept. pins tells who is where now. "
    "lostConnections: an oldPin has no certain counterpart on the new part: choose one of pins for its net, and wire "
    "it with fusion_sch_connect. Rows without oldPin can be posted there as they are."
)
_CALLED_OTHERWISE = "is still called {}, which its product isn't: pass `value` as that one has it, if it is meant."
_FITTED_NOW = 'was called "{}", and is to be fitted now: pass `value` with DNP in it, if it isn\'t.'
_MOVE_FIRST = "Where a new pin comes to stand on another part's, move the part aside first (fusion_sch_edit, moveBy)"
_ASIDE = (
    " Pins under pinsOnPins stand on pins of other parts, and aren't connected with them: move the part aside "
    "(fusion_sch_edit, moveBy) before you wire them."
)


def sch_swap_part(edit, args):
    require(args, "designator", "symbol")
    lib = edit.before.lib
    source = library_source(lib, args)
    name, part = _part_on_sheet(edit, args.get("designator"))
    keep = {name.upper() for name in names_of(args.get("keepParams"))}
    keeps_value = args.get("keepComment") is True or "VALUE" in keep
    asked = part.get("value", "") if keeps_value else value_asked(args, lib, part)
    args = source.asked_anew(args, lib, part)
    quantity = _quantity_for(source.deviceset(str(args["symbol"])), lib, part)
    device = Device(source, args, asked or quantity, part, ratings_of(lib.attributes(part)), lib.package(part))
    value = meant_value(device.name, asked) or _value_that_stays(lib, part, device, args)
    was_unfitted = says_unfitted(part.get("value", "")) and not says_unfitted(value)
    if was_unfitted and not asked:
        value = f"{value or device.product.value} DNP"
    if len(device.gates) > 1 or len(lib.gates(part)) > 1:
        sfail(
            "not_supported",
            "a multi-gate device: replace it gate by gate in Fusion, or place the new part and delete the old",
        )
    old = [pin for pin in edit.sheet.pins if pin["ref"] == name]
    found = heirs(old, device.pins(), device.is_component_of(part) or _work_either_way(old, lib, part, device))
    found = _with_nets(found, args.get("nets"))
    if found.without and lib.is_supply(part):
        sfail("not_supported", f"{name} names its net: delete it, and place {device.name} there")
    has, due, kept = _attributes_due(lib, part, device, value, keep - {"VALUE"}, args)
    answer = {
        "designator": name,
        "now": {
            "libReference": f"{device.product.full_name}@{source.name}",
            **device.product.told(value, order_numbers(due)),
            "footprints": [device.product.footprint or "-"],
        },
        "was": {
            **{key: part.get(key, "") for key in _PART_KEYS},
            "numbers": _bought_by(lib.attributes(part)) | _ratings_asked(lib, part),
            "nets": {pin["pin"]: pin["net"] for pin in old if pin["net"]},
            "device": lib.product_name(part),  # the variant alone could mean another rating when it is posted back
            "product": lib.product_name(part),
        },
        **device.told_others(),
        **_other_ratings(lib, part, device),
        "kept": kept | ({"value": value} if value else {}),
        **dropped(has, due),
        "joinedBy": found.by,
    }
    edit.commands = [confirmed("YES", f"REPLACE {quoted(name)} {quoted(device.reference)}")]
    if edit.dry_run:
        edit.commands += device.commands_after(name)
        return edit.plan(**answer, pins=_pin_rows(found, device.pins(), found.nets))
    load(edit.app, edit.before.document, device.source)
    _replace(edit, name, device)
    give(edit, name, value or device.product.value, due)
    cut = bring_nets(edit, name, found)
    pins = [pin for pin in edit.now.pins if pin["ref"] == name]
    _check_nets(edit, name, pins, found)
    meeting = [{"pin": pin, "on": other} for pin, other in pins_on_pins(edit, name, found).items()]
    told = {**answer, **_connections(name, old, found, pins), "wiresCut": cut, "pinsOnPins": meeting}
    hint = _HINT + _ASIDE if meeting else _HINT
    if not device.product.buys(value):
        hint = f"{name} {_CALLED_OTHERWISE.format(value)} {hint}"
    if was_unfitted and asked:
        hint = f"{name} {_FITTED_NOW.format(part.get('value'))} {hint}"
    return edit.reply(**told, _hint=hint)


def _with_nets(found, nets):
    """The heirs, where the caller says what is on which pin: {pin: net}."""
    if not nets:
        return found
    if not isinstance(nets, dict) or not nets.keys() <= found.nets.keys():
        sfail("bad_args", f"nets is {{pin: net}}, with the new part's pins: {', '.join(found.nets)[:300]}")
    without = [pin for pin in found.without if pin["net"] not in nets.values()]
    return found._replace(nets=found.nets | nets, without=without)


def _part_on_sheet(edit, wanted):
    name = str(wanted or "")
    part = edit.before.lib.parts.get(name)
    if part is None:
        sfail("designator_not_found", f"No part {name} on the schematic")
    if edit.sheet.number not in sheets_with(edit.before, name):  # its connections could not be checked from here
        where = edit.sheet.elsewhere(name)
        sfail("designator_not_found", f"No part {name} on sheet {edit.sheet.number}{where}")
    return name, part


def _work_either_way(old, lib, part, device):
    """Both are resistors, inductors or ferrite beads with two pins."""
    have_two_pins = len(old) == 2 and len(device.pins()) == 2
    prefixes = {one.get("prefix") for one in (lib.deviceset(part), device.deviceset)}
    return have_two_pins and prefixes <= {"R", "L", "FB"}


def _value_that_stays(lib, part, device, args):
    """What the part is called stays where that says nothing new of its new product.

    Where the call names no value, as one for another footprint, it stays as well, unless it was said of the old
    product. A value that the part had from that one stays where the new one has none, unless it is a type's name. A
    part of another component keeps its quantity, or a word that says what it is for, where it has no value of its own.
    """
    value, old, new = lib.given_value(part), product_of(lib, part), device.product
    is_products_own = value in ("", old.value)
    if not device.is_copy_of(lib, part) or not new.stands_for(old, False):
        quantity = _quantity_for(device.deviceset, lib, part)
        if quantity and not new.value and (device.is_generic or new.is_called(quantity)):
            return quantity
        is_purpose = not is_products_own and not may_name_product(value) and not value[:1].isdigit()
        return value if new.is_blank and is_purpose else ""
    if is_products_own:
        is_value = same_value(old.value, new.bought_value) or is_quantity(old.value) or not may_name_product(old.value)
        return old.value if not new.value and is_value else ""
    is_said = value in (args.get("comment"), args.get("value"))
    is_corrected = not device.is_component_of(part)  # from another copy of its library
    is_asked_anew = device.is_named and not (args.get("footprint") or is_said or is_corrected)
    # A 0.1% that the new product hasn't is still wanted; the_product has seen to the volts where it has any.
    others = ratings_in(value) - new.limits
    lost = [unit for _, unit in others if unit != "V" or new.volts is None]
    is_old_ones = is_asked_anew or old.buys(value) and (args.get("device") is not None or not lost)
    return value if new.is_blank or new.buys(value) and not others or not is_old_ones else ""


def _quantity_for(deviceset, lib, part):
    """The part's value, if it means the same for that component: 10k of one resistor for another, say, or ""."""
    old = product_of(lib, part)
    if deviceset is None or deviceset.get("prefix", "") != old.prefix:
        return ""
    value = lib.given_value(part) or old.bought_value
    first = re.match(r"[^\s,;/-]*", value)[0]  # of 100 nF X7R
    if deviceset.get("prefix") in ("R", "L", "C"):
        return value if is_quantity(first) or re.fullmatch(r"[\d.]+", first) else ""
    is_type = re.fullmatch(r"\d+N\d+", first)  # 1N914
    return value if is_quantity(first) and not is_type else ""


def _replace(edit, name, device):
    edit.run()
    if name not in edit.after.lib.parts and len(new_parts(edit)) == 1:
        # Fusion names the part afresh when the new device has another prefix.
        edit.again([confirmed("YES", f"NAME {quoted(new_parts(edit)[0])} {quoted(name)}")])
    if device.source.path and edit.after.state == edit.before.state and not device.is_of(edit.before.lib.parts[name]):
        not_loaded(edit.before.lib, device)
    if commands := device.commands_after(name):
        edit.again(commands)
    now = edit.after.lib.parts.get(name)
    if now is None or not device.is_of(now) or edit.changed("parts", "wires", "junctions", "labels"):
        edit.undo(f"{name} did not read back as {device.product.full_name}")
    refuse_other_version(edit, name, device)


def _check_nets(edit, name, pins, found):
    wrong = [pin for pin in pins if pin["net"] and not same_net(pin["net"], found.nets[pin["pin"]])]
    if wrong:
        told = ", ".join(f"{pin['pin']} ({pin['net']})" for pin in wrong[:8])
        edit.undo(f"Pins of {name} would be on nets that aren't theirs: {told}. {_MOVE_FIRST}")
    if strays := moved_nets(edit, name):
        edit.undo(f"Wiring {name} again also moved pins of other parts ({', '.join(strays[:8])}). {_MOVE_FIRST}")


def _attributes_due(lib, part, device, value, wanted, args):
    """(what the part would have, what it is to have, what of it the caller keeps).

    Order numbers are the new product's, and so are ratings where `device` names it; what else somebody noted on the
    part stays, as that it isn't fitted. A part that is this product already keeps all that it has, but for the order
    numbers of another value.
    """
    before = lib.attributes(part)
    missing = sorted(name for name in wanted if not before.get(name))
    if missing:
        known = ", ".join(sorted(before)) or "none"
        sfail("bad_args", f"{part.get('name')} has no {', '.join(missing)} to keep (its attributes: {known})")
    kept, numbers = {name: before[name] for name in wanted}, args.get("numbers")
    if numbers and not isinstance(numbers, dict):
        sfail("bad_args", 'numbers is {name: number}, such as {"LCSC": "C25804"}')
    numbers = {name.upper(): text_of(text) for name, text in (numbers or {}).items()}
    given = kept | _bought_by(numbers) | _ratings(numbers)
    own, product = attributes_of(part), device.product
    is_same = device.is_copy_of(lib, part) and is_product(part, product)
    is_same = is_same and product.attributes == lib.product_attributes(part)
    is_corrected = value == lib.given_value(part) and not device.is_component_of(part)  # as the pads are, in a copy
    if is_same and (is_corrected or product.buys(value) or not device.is_named):
        due = attributes_after(lib, part, {"VALUE": value or product.value, **given})
        own = {name: text for name, text in order_numbers(own).items() if due.get(name) == text}
        return before, due, kept | own
    old_ratings = _ratings(lib.product_attributes(part))  # which the part may have itself, too
    own = {name: text for name, text in own.items() if not goes_with_part(name) and old_ratings.get(name) != text}
    if device.is_copy_of(lib, part) and not order_numbers(product.attributes):
        own = old_ratings | _ratings(product.attributes) | own
    if args.get("device") is not None:
        says = " ".join([*product.names, ratings_of(product.attributes)])
        own = {name: text for name, text in own.items() if not replaces_quantity(ratings_of({name: text}), says)}
    due = product.attributes_with(value, _ratings(own) | given) | own
    return before if is_same else product.attributes | given, due, kept


def _ratings(attributes):
    return {name: text for name, text in attributes.items() if ratings_of({name: text})}


def _ratings_asked(lib, part):
    """Those that somebody gave the part itself: its product's numbers may not be for them."""
    return _ratings(dict(attributes_of(part).items() - lib.product_attributes(part).items()))


def _bought_by(attributes):
    return {name: text for name, text in attributes.items() if text.strip() and goes_with_part(name)}


# Telling


def _other_ratings(lib, part, device):
    """Where the new product is rated otherwise than the part was, or was to be: its value may say so, or an attribute.

    Of a generic one, its value will say it. The volts of other parts than capacitors tell what a component is for.
    """
    old, new = product_of(lib, part), device.product
    said = ratings_in(f"{part.get('value', '')} {ratings_of(lib.attributes(part))}")
    told = {}
    for name, unit in _RATINGS.items():
        is_rating = unit != "V" or new.prefix == "C"
        was = limit(said, unit) if is_rating else None
        if was is None and (is_rating or old.component == device.name):
            was = limit(old.limits, unit)
        now = limit(new.limits, unit)
        if was not in (None, now) and not (now is None and new.is_blank):
            told[name] = {"was": was, "now": now}
    return told


def _pin_rows(found, pins, nets):
    """Who is where: the pins of the new part, the old ones that each stands for, and its net."""
    return [
        {
            "pin": pin["pin"],
            "number": pin["number"],
            "was": " ".join(old["pin"] for old in found.was[pin["pin"]]) or None,
            "net": nets[pin["pin"]],
        }
        for pin in pins
    ]


def _connections(name, old, found, pins):
    """`pins` are those of the new part as they are now."""
    net_of = {pin["pin"]: pin["net"] for pin in pins}
    lost = [
        {"designator": name, "pin": pin, "net": net} for pin, net in found.nets.items() if net and not net_of[pin]
    ]
    lost += [_without_heir(name, pin, pins) for pin in found.without]
    with_heir = [pin for was in found.was.values() for pin in was]
    joined = [
        {"pin": pin["pin"], "from": was["at"], "to": pin["at"], "net": pin["net"]}
        for pin in pins
        for was in found.was[pin["pin"]]
        if pin["net"] and was["net"] and not same(was["at"], pin["at"])
    ]
    return {
        "pins": _pin_rows(found, pins, net_of),
        "lostConnections": lost,
        "oldPinsNotOnNew": [pin["pin"] for pin in old if pin not in with_heir],
        "newPinsNotOnOld": [pin for pin, was in found.was.items() if not was],
        "pinsJoined": joined,
    }


def _without_heir(name, pin, new_pins):
    """A name that would find a pin of the new part, too, stands under `oldPin` alone, so that nobody posts it back."""
    old = pin["pin"]
    return {"designator": name, "pin": None if fitting(new_pins, old) else old, "net": pin["net"], "oldPin": old}


SWAPPING_EDITS = {"sch_swap_part": sch_swap_part}
