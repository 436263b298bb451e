"""Reads of the whole schematic.

  sch_hierarchy     -> tree, modules, problems, duplicatePages, renumbered
  schematic_data    sheet? (all without it), designator?, pins?, params?, paramNamesOnly?, limit?, drawing?, nets?,
                    variants? -> count, components, truncated, moduleParts (as the board calls those inside modules),
                    sheetDrawing, nets {name: ["U1.3", ...]}: the pads that the sheets join, without those inside
                    modules; variants as the action of that name has them
  part_parameters   -> names; name -> values, count
"""

from collections import Counter

from board_geometry import Placement
from sch_arguments import names_of, number_of, pick_sheet
from sch_drawing import sheet_drawing
from sch_geometry import at, rounded
from sch_library import named
from sch_pin_names import pads_called
from sch_products import bought_as, bought_otherwise, given_otherwise
from sch_reading import sfail
from sch_sheet import pins_on
from sch_sheet_reads import module_size, ports_of

_DEEPEST = 16  # levels of modules in modules
_PIN_CODES = {"in": 0, "io": 1, "out": 2, "oc": 3, "pas": 4, "hiz": 5, "pwr": 7, "sup": 7, "nc": 4}


# Modules


def sch_hierarchy(design, args):
    if args.get("renumber") is True:
        sfail(
            "unsupported",
            "Fusion numbers sheets by their order; renumbering is reordering, which this verb does not do",
        )
    problems = []
    return {
        "tree": {"name": "root", "sheets": _sheet_tree(design.schematic, design.schematic, [], problems)},
        "modules": sorted(module.get("name") for module in design.schematic.findall("modules/module")),
        "problems": problems,
        "duplicatePages": [],
        "renumbered": False,
    }


def _sheet_tree(schematic, owner, path, problems):
    """The sheets of the schematic or of a module, with the module instances on them."""
    return [
        {
            "page": page,
            "description": sheet.findtext("description") or None,
            "children": [
                _module_tree(schematic, instance, [*path, instance.get("name")], problems)
                for instance in sheet.findall("moduleinsts/moduleinst")
            ],
        }
        for page, sheet in enumerate(owner.findall("sheets/sheet"), 1)
    ]


def _module_tree(schematic, instance, path, problems):
    name = instance.get("module")
    module = named(schematic, "modules/module", name)
    sheets = []
    if module is None:
        problems.append(f"module instance {instance.get('name')} names a module {name} that is not in the design")
    elif len(path) > _DEEPEST:
        problems.append(f"module {name} nests deeper than {_DEEPEST} levels (a loop?)")
    else:
        sheets = _sheet_tree(schematic, module, path, problems)
    return {
        "name": instance.get("name"),
        "module": name,
        "path": path,
        "at": rounded(at(instance)),
        "sizeMm": module_size(module),
        "pins": [] if module is None else ports_of(module),
        "sheets": sheets,
    }


# Parts


def schematic_data(design, args):
    wanted = None if args.get("sheet") in (None, "", "all") else pick_sheet(design.sheets, args)
    limit = int(number_of(args, "limit", "limit is a number of parts", 500))
    if limit < 0:
        sfail("bad_args", "limit is a number of parts")
    rows, named = [], names_of(args.get("designator"))
    for name, placed in sorted(placed_gates(design).items()):
        is_on_sheet = wanted is None or wanted in [sheet for sheet, _ in placed]
        if name in design.lib.parts and is_on_sheet and (not named or name in named):
            rows.append(_component(design, design.lib.parts[name], placed, args))
    answer = {"count": len(rows), "components": rows[:limit], "truncated": len(rows) > limit}
    if design.lib.module_parts:
        answer["moduleParts"] = design.lib.module_parts
    if args.get("nets"):
        answer["nets"] = _nets(design)
    if args.get("drawing"):
        answer["sheetDrawing"] = sheet_drawing(design)
    if args.get("variants"):
        answer["variants"] = assembly_variants(design)
    answer["_hint"] = (
        "Pins carry the pad numbers their device joins them to (empty for a pin with no pad, such as a supply symbol). "
        "Positions are each gate on its sheet, in mm."
    )
    return answer


def placed_gates(design):
    """{part: [(sheet number, instance)]}"""
    placed = {}
    for number, sheet in enumerate(design.sheets, 1):
        for instance in sheet.findall("instances/instance"):
            placed.setdefault(instance.get("part"), []).append((number, instance))
    return placed


def _nets(design):
    """{net: its pads as REF.PAD}, over all sheets."""
    nets = {}
    for net in design.schematic.findall("sheets/sheet/nets/net"):
        pads = nets.setdefault(net.get("name"), set())
        for name, gate, pin in pins_on(net):
            part = design.lib.parts.get(name)
            row = {} if part is None else design.lib.pins(part).get((gate, pin), {})
            pads |= {f"{name}.{pad}" for pad in (row.get("number") or "").split()}
    for net, pads in _hidden_supplies(design):
        if net in nets:  # else nothing feeds it
            nets[net] |= pads
    return {name: sorted(pads) for name, pads in nets.items() if pads}


def _hidden_supplies(design):
    """(net, pads) of each supply pin whose symbol is on no sheet: it is on the net of its name."""
    lib = design.lib
    for name, placed in placed_gates(design).items():
        part = lib.parts.get(name)
        on_sheets = {instance.get("gate") for _, instance in placed}
        for gate in [] if part is None else set(lib.gates(part)) - on_sheets:
            for pin in _gate_pins(lib, part, gate):
                if pin["electrical"] == _PIN_CODES["pwr"]:
                    yield pin["name"], {f"{name}.{pad}" for pad in pin["number"].split()}


def _component(design, part, placed, args):
    lib = design.lib
    deviceset = lib.deviceset(part)
    gates = [gate_row(sheet, instance) for sheet, instance in placed]
    row = {
        "designator": part.get("name"),
        "libReference": part.get("deviceset"),
        "device": part.get("device", ""),
        "library": part.get("library"),
        "comment": part.get("value") or part.get("deviceset"),
        "package": lib.package(part),
        "description": "" if deviceset is None else (deviceset.findtext("description") or "").strip()[:300],
        "gates": gates,
        "xMm": gates[0]["at"][0],
        "yMm": gates[0]["at"][1],
        "rotation": gates[0]["rotation"],
        "mirrored": gates[0]["mirrored"],
        "value": lib.label(part),  # as the board and its bill have it
        "product": lib.product_name(part),
    }
    if args.get("pins") is not False:
        row["pins"] = [pin for gate in lib.gates(part) for pin in _gate_pins(lib, part, gate)]
    if args.get("paramNamesOnly"):
        row["params"] = sorted(_attributes(lib, part))
    elif args.get("params"):
        row["params"] = _attributes(lib, part)
        if numbers_buy := bought_as(lib, part):
            row["boughtAs"] = numbers_buy
        if bought := bought_otherwise(lib, part):
            row["numbersFor"] = bought
        if given := given_otherwise(lib, part):
            row["numbersGivenFor"] = given
    return row


def _attributes(lib, part):
    """Without the library's VALUE, where the part has another one: whoever posts them back means the part as it is."""
    attributes = lib.attributes(part)
    if attributes.get("VALUE") != lib.label(part):
        attributes.pop("VALUE", None)
    return attributes


def gate_row(sheet, instance):
    placement = Placement.of(instance)
    return {
        "gate": instance.get("gate"),
        "sheet": sheet,
        "at": rounded(at(instance)),
        "rotation": placement.degrees,
        "mirrored": placement.mirrored,
    }


def _gate_pins(lib, part, gate):
    symbol = lib.symbol(part, gate)
    return [
        {
            "number": lib.pins(part)[gate, pin.get("name")]["number"] or "",
            "name": pin.get("name").split("@")[0],  # several pins of one name are told apart by what follows an "@"
            "pin": pin.get("name"),
            "gate": gate,
            "electrical": _PIN_CODES.get(pin.get("direction", "io"), 1),
        }
        for pin in ([] if symbol is None else symbol.findall("pin"))
    ]


# Assembly variants


def assembly_variants(design):
    return [_variant_row(design, one) for one in design.schematic.findall("variantdefs/variantdef")]


def _variant_row(design, definition):
    name = definition.get("name")
    parts = [
        (part, variant)
        for part in design.schematic.findall("parts/part")
        for variant in part.findall("variant")
        if variant.get("name") == name
    ]
    return {
        "name": name,
        "current": definition.get("current") == "yes",
        "notFitted": sorted(part.get("name") for part, variant in parts if variant.get("populate") == "no"),
        "alternates": [
            {
                "designator": part.get("name"),
                "value": variant.get("value"),
                "technology": variant.get("technology"),
                **_product_of_variant(design.lib, part, variant),
            }
            for part, variant in parts
            if variant.get("value") is not None or variant.get("technology") is not None
        ],
    }


def _product_of_variant(lib, part, variant):
    """Another rating makes it another product: a 7812T in place of the 7805T."""
    rating = variant.get("technology")
    if rating in (None, part.get("technology", "")):
        return {}
    rated = {**part.attrib, "technology": rating}
    return {"product": lib.product_name(rated), "attributes": lib.product_attributes(rated)}


# Parameters


def part_parameters(design, args):
    placed = placed_gates(design)
    parts = design.lib.parts
    parameters = {name: _attributes(design.lib, parts[name]) for name in sorted(placed) if name in parts}
    if args.get("name"):
        wanted = str(args["name"]).upper()
        values = [
            {"designator": name, "value": value, "sheet": placed[name][-1][0]}
            for name, attributes in parameters.items()
            for attribute, value in attributes.items()
            if attribute.upper() == wanted
        ]
        return {"name": args["name"], "values": values, "count": len(values)}
    counts = Counter(attribute for attributes in parameters.values() for attribute in attributes)
    return {"names": [{"name": n, "parts": c} for n, c in sorted(counts.items(), key=lambda row: (-row[1], row[0]))]}


def pads_of(design, args):
    """{word: the pads that it means, as U1.4}, for pins written as U1.VIN; what isn't understood is left out."""
    found = {}
    for word in args["pins"]:
        part, _, name = word.partition(".")
        if part in design.lib.parts:
            pins = design.lib.pins(design.lib.parts[part]).values()
            found[word] = [f"{part}.{pad}" for pad in pads_called(pins, name)]
    return {"pads": {word: pads for word, pads in found.items() if pads}}


DESIGN_READS = {
    "pads_of": pads_of,
    "part_parameters": part_parameters,
    "sch_hierarchy": sch_hierarchy,
    "schematic_data": schematic_data,
}
