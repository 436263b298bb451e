"""Compares placed parts with the libraries they came from.

  sch_update_from_library   library, libraries or libraryPath (.lbr files), symbols? -> plan, differs,
                            parts [{designator, symbol, library, status, diff, droppedWiredPins}]
"""

from sch_arguments import names_of
from sch_device_diff import BoardFacts
from sch_devices import library_file
from sch_library import named
from sch_products import products_of
from sch_reading import sfail


def sch_update_from_library(design, args):
    paths = names_of(args.get("libraries") or args.get("library") or args.get("libraryPath"))
    if not paths:
        sfail(
            "bad_args",
            "library (or libraries: [.lbr]) is required: a Fusion design keeps a copy of each library it uses, so "
            "name the .lbr files to compare against",
        )
    files = [(path, library_file(path)) for path in paths]
    symbols = {name.lower() for name in names_of(args.get("symbols"))}
    wired = _wired_pins(design)
    rows = [
        _compare(design.lib, part, files, wired.get(name, set()))
        for name, part in sorted(design.lib.parts.items())
        if not symbols or part.get("deviceset").lower() in symbols
    ]
    answer = {"plan": True, "differs": sum(row["status"] == "differs" for row in rows), "parts": rows}
    if args.get("apply") is True:
        return {
            "success": False,
            "errorCode": "not_supported",
            "error": "apply is not supported in Fusion: its UPDATE asks about each part in a dialog, which the bridge "
            "never raises. The plan is below.",
            **answer,
            "_hint": "Update the parts in Fusion (Library Manager > Update, or right-click a part > Update); then "
            "fusion_run_erc. Called again, this tells whether the placed parts have it: differs is 0.",
        }
    return {
        **answer,
        "_hint": "A plan: each placed part against the same-named deviceset in the libraries given (gates, pins, "
        "symbol drawing, attributes). Fusion updates parts from their library itself (it asks about each one), so "
        "apply is refused. droppedWiredPins names pins a new symbol would drop that are wired on the sheet. The pads "
        "of each pin and of the footprint are compared as well, and the products that a component has. Called again "
        "after the update, this tells whether the placed parts have it: differs is 0.",
    }


def _wired_pins(design):
    """{part: {(gate, pin)}} over all sheets."""
    wired = {}
    for ref in design.schematic.findall("sheets/sheet/nets/net/segment/pinref"):
        wired.setdefault(ref.get("part"), set()).add((ref.get("gate"), ref.get("pin")))
    return wired


def _compare(lib, part, files, wired):
    """The row of one part. Of the libraries, the first with its component counts."""
    name, held = part.get("deviceset"), lib.deviceset(part)
    row = {"designator": part.get("name"), "symbol": name}
    path, library, new = _find_component(files, name)
    if held is None:
        return {**row, "library": path, "status": "library_not_found", "why": "the schematic holds no copy of it"}
    if new is None:
        why = "no deviceset of that name in the libraries given"
        return {**row, "library": part.get("library"), "status": "library_not_found", "why": why}
    diff, dropped = {}, []
    _compare_gates(lib, part, library, new, diff, dropped)
    _compare_device(lib, part, library, new, diff)
    row |= {"library": path, "status": "differs" if diff else "up_to_date"}
    if diff:
        row["diff"] = diff
    several_gates = len(held.findall("gates/gate")) > 1
    wired_ones = [f"{gate}.{pin}" if several_gates else pin for gate, pin in dropped if (gate, pin) in wired]
    if wired_ones:
        row["droppedWiredPins"] = wired_ones
    return row


def _find_component(files, name):
    """(path, library, deviceset) of the first library that has it; without one, the first path and None twice."""
    for path, library in files:
        for deviceset in library.findall("devicesets/deviceset"):
            if deviceset.get("name").lower() == name.lower():
                return path, library, deviceset
    return files[0][0], None, None


def _compare_gates(lib, part, library, new, diff, dropped):
    """`dropped` gets (gate, pin) of what the new symbols lack."""
    old_gates = lib.gates(part)
    new_gates = {gate.get("name"): gate.get("symbol") for gate in new.findall("gates/gate")}
    added = sorted(new_gates.keys() - set(old_gates))
    removed = sorted(set(old_gates) - new_gates.keys())
    if added or removed:
        diff["gates"] = {"added": added, "removed": removed}
    for gate in old_gates:
        old_symbol = lib.symbol(part, gate)
        new_symbol = named(library, "symbols/symbol", new_gates[gate]) if gate in new_gates else None
        old_pins, new_pins = _pins(old_symbol), _pins(new_symbol)
        missing = sorted(old_pins.keys() - new_pins.keys())
        dropped += [(gate, pin) for pin in missing]
        if gate not in new_gates:
            continue
        changes = {
            "pinsAdded": sorted(new_pins.keys() - old_pins.keys()),
            "pinsRemoved": missing,
            "pinsChanged": sorted(pin for pin in old_pins.keys() & new_pins.keys() if old_pins[pin] != new_pins[pin]),
            "drawingChanged": _drawing(old_symbol) != _drawing(new_symbol),
        }
        if any(changes.values()):
            diff.setdefault("symbols", {})[gate] = changes


def _pins(symbol):
    """{pin: where and how it stands}"""
    return {
        pin.get("name"): (
            float(pin.get("x")),
            float(pin.get("y")),
            pin.get("length", "long"),
            pin.get("direction", "io"),
            pin.get("rot", "R0"),
        )
        for pin in ([] if symbol is None else symbol.findall("pin"))
    }


def _drawing(symbol):
    """All but the pins, in any order."""
    elements = [] if symbol is None else [one for one in symbol if one.tag != "pin"]
    return sorted(map(_shape, elements))


def _shape(element):
    """What it says, however a file lays it out."""
    return element.tag, sorted(element.items()), (element.text or "").strip(), [_shape(one) for one in element]


def _compare_device(lib, part, library, new, diff):
    device, technology = part.get("device", ""), part.get("technology", "")
    new_device = named(new, "devices/device", device)
    if named(new_device, "technologies/technology", technology) is None:
        diff["device"] = f"the library has no device {device!r} (technology {technology!r}) of {new.get('name')}"
        return
    known = {one.full_name for one in products_of(lib.deviceset(part))}
    if added := [one.full_name for one in products_of(new) if one.full_name not in known]:
        diff["products"] = {"added": added}  # Fusion can't place them before the update
    held = BoardFacts(lib.library(part).element, lib.deviceset(part), lib.device(part), technology)
    diff.update(held.differences(BoardFacts(library, new, new_device, technology)))


PLAN_READS = {"sch_update_from_library": sch_update_from_library}
