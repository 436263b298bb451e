"""Edits of the schematic as a whole, and of what its parts are called in a bill of materials.

  doc_params     set? {name: value} -> params [{name, value}], set
  sheet_params   designators, params {name: value} (or NAME=value;...; VALUE is the part's value) -> updated, notFound,
                 sheets, orderedAnew?
  sch_create     adds the next sheet -> page, created
  variants       -> variants [{name, current, notFitted, alternates}]; an alternate with another rating has `product`
                    and its `attributes`
"""

from editor_commands import confirmed, quoted
from sch_arguments import names_of, text_of
from sch_compare import changed_aspects
from sch_design_reads import assembly_variants
from sch_editor import show_sheet
from sch_order_numbers import is_quantity, order_numbers, same_value, source_of
from sch_products import (
    ORDERED_ANEW,
    attribute_command,
    attributes_after,
    called_when_bought,
    dropped,
    meant_value,
    note_commands,
    value_command,
)
from sch_reading import sfail
from sch_sheet import Sheet, all_sheets, sheets_with
from sch_sheet_reads import PAGE_KEYS

_PARAMS = "params is {name: value}, or name=value pairs separated by ;"
_COMMENT = "COMMENT is an attribute beside the parts' values, which stay on the bill: VALUE changes them."
_COMMENT_AS_VALUE = "COMMENT is the value here, as in JLCPCB's bills, which have it beside LCSC numbers."
_KEPT = (
    "numbersKept were for what the part was before, and stay since this call names them. Where they are wrong by now, "
    "post the new ones, or an empty text; where they are right, post them alone, without a value: then no order doubts "
    "them."
)
_OF_VARIANT = (
    "{} have other values in the assembly variant {}, which is current. Order numbers are for the parts' own values, "
    "not for those."
)

# Attributes


def doc_params(edit, args):
    wanted = parameters(args.get("set"), "set is {name: value}")
    if not wanted:
        return edit.unchanged(params=_rows(edit.before), set=0)
    edit.commands = [attribute_command("*", name, value) for name, value in wanted.items()]
    if edit.dry_run:
        return edit.plan(set=len(wanted))
    edit.run()
    now = {row["name"]: row["value"] for row in _rows(edit.after)}
    wrong = [name for name, value in wanted.items() if now.get(name) != value]
    if wrong:
        edit.undo(f"global attributes {', '.join(wrong)} did not read back")
    return edit.reply(params=sorted(_rows(edit.after), key=lambda row: row["name"]), set=len(wanted))


def _rows(snapshot):
    return [{"name": name, "value": text} for name, text in snapshot.lib.global_attributes.items()]


def parameters(given, expected):
    """{NAME: text}; names are always in capitals."""
    if isinstance(given, str):
        pairs = [pair.partition("=") for pair in given.split(";") if pair.strip()]
        if any(not equals for _, equals, _ in pairs):
            sfail("bad_args", expected)
        given = {name.strip(): value.strip() for name, _, value in pairs}
    if given is None:
        return {}
    if isinstance(given, dict) and {"name", "value"} <= given.keys():  # a row of an answer, in an op of a batch
        given = {str(given["name"]): given["value"]}
    if not isinstance(given, dict) or any(isinstance(value, (dict, list)) for value in given.values()):
        sfail("bad_args", expected)
    if any(not name.strip() for name in given):
        sfail("bad_args", "a parameter needs a name")
    return {name.strip().upper(): text_of(value) for name, value in given.items()}


def params_of_part(given, lib=None, parts=()):
    """The same of a part, with its value as VALUE. JLCPCB's bills have that as COMMENT, beside LCSC numbers.

    Others have it twice: a quantity that was changed there is meant, too.

    Reads have the library's COMMENT and the parts' own among their attributes, which may be posted back as a whole.
    """
    wanted = parameters(given, _PARAMS)
    line = {name: text for name, text in wanted.items() if name == "COMMENT" or source_of(name) == "LCSC"}
    is_listed = any(
        line.get("COMMENT") == lib.product_attributes(part).get("COMMENT")
        or line.items() <= lib.attributes(part).items()
        for part in parts
    )
    comment = line.get("COMMENT", "")
    unchanged = [lib.label(part) for part in parts] if is_quantity(comment) else []
    is_value = comment and wanted.get("VALUE", comment) in (comment, *unchanged)
    if len(line) > 1 and is_value and not is_listed:
        wanted["VALUE"] = wanted.pop("COMMENT")
    return wanted


def sheet_params(edit, args):
    designators = args.get("designators")
    if isinstance(designators, str):
        designators = [name.strip() for name in designators.split(",") if name.strip()]
    lib = edit.before.lib
    designators = list(dict.fromkeys(names_of(designators)))
    names = [name for name in designators if name in lib.parts]
    given = parameters(args.get("params"), _PARAMS)
    wanted = params_of_part(given, lib, [lib.parts[name] for name in names])
    if not designators or not wanted:
        sfail("bad_args", "designators and params are required")
    missing = [name for name in designators if name not in lib.parts]
    if not names:
        sfail("designator_not_found", f"None of {', '.join(missing)} is in the schematic")
    comment_is_value = "COMMENT" in given.keys() - wanted.keys()
    values = {}  # the parts' own: as attributes they would be on no bill
    if "VALUE" in wanted:
        values = {name: meant_value(lib.parts[name].get("deviceset", ""), wanted["VALUE"]) for name in names}
    edit.commands = [value_command(name, value) for name, value in values.items()]
    due_of, lost = {}, []  # {designator: {attribute: text}}, and whose order numbers go
    for name in names:
        has = lib.attributes(lib.parts[name])
        own = _in_own_attributes(has, wanted)
        asked = own | _emptied(has, own) | ({"VALUE": values[name]} if values else {})
        after = attributes_after(lib, lib.parts[name], asked)
        due_of[name] = _to_set(has, after, own)
        edit.commands += [attribute_command(quoted(name), key, text) for key, text in due_of[name].items()]
        not_given_anew = {key: text for key, text in has.items() if key not in own}
        if numbers := dropped(not_given_anew, after):
            lost.append({"designator": name, **numbers})
    parts = [lib.parts[name] for name in names]
    now = [(part, values.get(part.get("name"), lib.label(part)) or lib.product_name(part)) for part in parts]
    edit.commands += note_commands(lib, [row for one in now for row in _given_for(lib, *one, wanted)])
    told = {"orderedAnew": lost} if lost else {}
    hints = [ORDERED_ANEW] if lost else []
    if kept := [row for name in names if (row := _kept(lib, name, values.get(name), wanted))]:
        told["numbersKept"] = kept
        hints.append(_KEPT)
    if comment_is_value:
        hints.append(_COMMENT_AS_VALUE)
    elif wanted.get("COMMENT") and wanted["COMMENT"] not in values.values():
        hints.append(_COMMENT)
    if any(map(source_of, wanted)) and (others := [name for name in names if _has_other_value(edit.before, name)]):
        hints.append(_OF_VARIANT.format(", ".join(others), edit.before.variant))
    if hints:
        told["_hint"] = " ".join(hints)
    if edit.dry_run:
        return edit.plan(updated=names, notFound=missing, **told)
    edit.run()
    wrong = [key for name in names for key in _not_as_due(edit.after.lib, name, values.get(name), due_of[name])]
    if wrong:
        edit.undo(f"attributes {', '.join(wrong[:5])} did not read back")
    by_sheet = {}
    for name in names:
        by_sheet.setdefault(next(iter(sheets_with(edit.before, name)), None), []).append(name)
    done = [
        {"sheet": number, "designators": parts, "paramsSet": len(parts) * len(wanted)}
        for number, parts in by_sheet.items()
    ]
    return edit.reply(updated=names, notFound=missing, sheets=done, **told)


def _given_for(lib, part, value, wanted):
    """[(part, value, numbers)]: for what it has the order numbers of a call that calls it so from now on.

    A line of the bill names its numbers, right or wrong. Those that the part had, or was lent there, are for what it
    was called before. Who names a number alone gives it for what the part is called.
    """
    numbers, was, had = order_numbers(wanted), lib.given_value(part), set()
    if not numbers or "VALUE" not in wanted:
        return [(part, value, numbers)]
    asked = {text.strip().upper() for text in numbers.values()}
    for one in lib.parts.values():
        its = asked & {text.strip().upper() for text in order_numbers(lib.attributes(one)).values()}
        if its and (one is part or same_value(called_when_bought(lib, one), was)):
            had |= its
    for number, given in lib.noted_numbers.items():  # an old line may still have that of another footprint
        if lib.package(part) not in [footprint for _, footprint in given]:
            had.add(number)
    old = {name: text for name, text in numbers.items() if text.strip().upper() in had}
    unknown = {name: text for name, text in old.items() if text.strip().upper() not in lib.noted_numbers}
    before = [(part, lib.label(part), unknown)] if value != lib.label(part) else []
    return [*before, (part, value, {name: text for name, text in numbers.items() if name not in old})]


def _kept(lib, name, value, wanted):
    """{designator, numbers} of those that would go if the call didn't name them as the part has them; or None."""
    part, has = lib.parts[name], lib.attributes(lib.parts[name])
    own = _in_own_attributes(has, wanted)
    named = {key: text for key, text in order_numbers(own).items() if has.get(key) == text}
    others = {key: text for key, text in own.items() if key not in (*named, "VALUE")}
    after = attributes_after(lib, part, others | ({} if value is None else {"VALUE": value}))
    kept = {key: text for key, text in named.items() if after.get(key) != text}
    return {"designator": name, "numbers": kept} if kept else None


def _in_own_attributes(has, wanted):
    """A bill's column for a shop's number, whose name has blanks, goes into the attribute that the part has for it.

    Of two, somebody would change only one in Fusion, and the order would go by the other.
    """
    filled_last = sorted(has, key=lambda name: bool(has[name].strip()))
    own = {source_of(name): name for name in filled_last if name not in wanted and "://" not in has[name]}
    columns = {name for name in wanted if " " in name and name not in has and source_of(name)}
    return {own.get(source_of(name), name) if name in columns else name: text for name, text in wanted.items()}


def _emptied(has, wanted):
    """A shop's number that is given as nothing, as in a bill's row, goes whatever the part calls it."""
    sources = {source_of(name) for name, text in wanted.items() if not text.strip()} - {None}
    return {name: "" for name in has if source_of(name) in sources and name not in wanted}


def _has_other_value(design, name):
    """Whether the current assembly variant gives the part another value."""
    part = design.lib.parts[name]
    own = [one.get("value") for one in part.findall("variant") if one.get("name") == design.variant]
    return any(value and value != part.get("value", "") for value in own)


def _to_set(has, after, wanted):
    """The attributes that were asked for, and those that become others with them."""
    return {
        key: text
        for key, text in after.items()
        if key != "VALUE" and (key in wanted or text != has.get(key, ""))
    }


def _not_as_due(lib, name, value, due):
    part = lib.parts[name]
    has = lib.attributes(part)
    wrong = [f"{name}.{key}" for key, text in due.items() if has.get(key) != text]
    if value is not None and part.get("value", "") != value:
        wrong.insert(0, f"{name}.VALUE")
    return wrong


# Sheets


def sch_create(edit, args):
    for key in PAGE_KEYS:
        if key in args:
            sfail(
                "unsupported",
                "Fusion sets a page through a frame part and design attributes that its commands do not reach: create "
                f"the sheet without {key}",
            )
    for key in ("project", "sheetName", "at"):
        if key in args:
            sfail(
                "unsupported",
                "A child sheet under a sheet symbol is a Fusion module, which this verb does not create: leave out "
                f"{key}",
            )
    page = len(edit.before.sheets) + 1
    if args.get("sheet") not in (None, page, str(page)):
        sfail("bad_args", f"Fusion adds sheets in order: the next one is {page}")
    edit.sheet = Sheet(edit.before, 1)  # the argument `sheet` isn't there yet
    # To edit a sheet that isn't there creates it.
    edit.commands = [confirmed("YES", f"EDIT .s{page}"), show_sheet(1)]
    if edit.dry_run:
        return edit.plan(page=page, created=False)
    edit.run()
    old_ones_changed = any(map(changed_aspects, all_sheets(edit.before), all_sheets(edit.after)))
    if len(edit.after.sheets) != page or old_ones_changed:
        edit.undo("The schematic did not read back with one sheet more")
    return edit.reply(sheet=page, page=page, sheetSymbol=None, created=True)


# Assembly variants


def variants(edit, args):
    rows = assembly_variants(edit.before)
    if args.get("name") is not None:
        sfail(
            "not_supported",
            "Fusion's VARIANT text command creates and changes no assembly variant (it answers nothing and the design "
            f"keeps its variants), so {args['name']} cannot be made, changed or removed from the bridge. Variants: "
            f"{', '.join(row['name'] for row in rows) or 'none'}. Use Fusion's assembly variants in the schematic "
            "editor; this verb lists them.",
        )
    return edit.unchanged(variants=rows)


DESIGN_EDITS = {"doc_params": doc_params, "sch_create": sch_create, "sheet_params": sheet_params, "variants": variants}
