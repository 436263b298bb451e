"""Edits of texts, junctions and single wires.

  sch_text              texts [{text, at, sizeMm?, angle?, align?}], or one text's members at the top -> added, texts
  sch_junction          points? [[x, y]], remove? [identifier or [x, y]], force? -> added, removed, skipped, notNeeded
  sch_delete_wire       ids?, from? and to?, at? -> deleted, junctionsRemoved, notFound, labelsRemoved,
                        disconnected [{pin, net}]
  sch_split_wire        id or at -> ids (the halves), junction
  sch_fix_connectivity  toleranceMm?, dryRun? (true unless false) -> moves, unresolved
"""

import math
from collections import Counter

from editor_commands import at_point, confirmed, in_mm, quoted
from refusals import several_fit
from sch_arguments import listed, number_of, point_of, rows_of, text_of
from sch_compare import changed_aspects, junction_rows, label_rows, same_cover, text_rows
from sch_geometry import NEAR, middle, rounded, same
from sch_reading import sfail
from sch_routes import points_of, same_net
from sch_sheet import point_id, sheet_with, wire_id
from sch_shorts import Groups, disconnected, is_given_name, net_at

ALIGNMENTS = {f"{y}-{x}" for y in ("bottom", "center", "top") for x in ("left", "center", "right")} | {"center"}


# Texts


def sch_text(edit, args):
    expected = "texts is [{text, at:[x,y], sizeMm?, angle?, align?}]"
    members = ("text", "at", "sizeMm", "angle", "align")
    rows = args.get("texts")
    if rows is None and "text" in args:
        rows = [{name: args[name] for name in members if name in args}]
    texts = []
    for row in rows_of(rows, expected, members):
        text = text_of(row.get("text"))
        if not text.strip() or row.get("at") is None:
            sfail("bad_args", "Each text needs text and at")
        point = rounded(point_of(row["at"], expected))
        texts.append({"id": point_id("text", point), "text": text, "at": point})
        edit.commands.append(_text_command(row, point, expected))
    if edit.dry_run:
        return edit.plan(texts=texts)
    edit.run()
    due = Counter(text_rows(edit.sheet)) + Counter((*rounded(row["at"], 3), row["text"]) for row in texts)
    if Counter(text_rows(edit.now)) != due or edit.changed("texts"):
        edit.undo("The texts read back were not exactly the ones asked")
    return edit.reply(added=len(texts), texts=texts)


def _text_command(row, point, expected):
    size = number_of(row, "sizeMm", expected, 1.778)
    if size <= 0:
        sfail("bad_args", "sizeMm is above 0")
    angle = number_of(row, "angle", expected, 0) % 360
    align = str(row.get("align") or "").lower()
    if align and align not in ALIGNMENTS:
        sfail("bad_args", f"align is one of {', '.join(sorted(ALIGNMENTS))}")
    settings = f"LAYER 97; CHANGE SIZE {in_mm(size)};"
    if align:
        settings += f" CHANGE ALIGN {align};"
    return f"{settings} TEXT {quoted(text_of(row['text']))} R{angle:g} {at_point(point)};"


# Junctions


def sch_junction(edit, args):
    points, remove = points_of(args.get("points") or [], "points is [[x, y]] in mm"), args.get("remove") or []
    remove = remove if isinstance(remove, list) else [remove]
    edit.sheet = sheet = sheet_with(edit.before, args, lambda one: _nets_at_junctions(one, points, remove))
    added, removed, skipped, not_needed = [], [], [], []
    present = junction_rows(sheet)
    for asked in points:
        point = tuple(rounded(asked, 3))
        nets = sorted({wire.net for wire in sheet.wires if wire.passes(point)})
        if any(same(point, known) for known in present + added):
            skipped.append({"at": list(point), "why": "a junction is already there"})
        elif not nets:
            skipped.append({"at": list(point), "why": "no wire passes there"})
        elif sheet.ends_at(point) < 3 and args.get("force") is not True:
            not_needed.append(list(point))
        elif len(nets) > 1:
            why = f"wires of {_crossing(nets)} (connect them with a wire instead if you mean to)"
            skipped.append({"at": list(point), "why": why})
        else:
            added.append(point)
            edit.commands.append(junction_command(point))
    for name in remove:
        point = _junction_named(sheet, name)
        if point is None:
            skipped.append({"at": name, "why": "no junction there"})
        elif point not in removed:
            removed.append(point)
            edit.commands.append(f"DELETE {at_point(_beside_wires(sheet, point))};")
    lists = {
        "added": [list(point) for point in added],
        "removed": [list(point) for point in removed],
        "skipped": skipped,
        "notNeeded": not_needed,
    }
    if not edit.commands:
        return edit.unchanged(**lists, saved=False)
    if edit.dry_run:
        return edit.plan(**lists)
    edit.run()
    expected, found = Counter(present) + Counter(added) - Counter(removed), Counter(junction_rows(edit.now))
    missing, extra = list((expected - found).elements()), list((found - expected).elements())
    if missing or extra or edit.changed("junctions"):
        edit.undo(
            f"The junctions read back were not the asked ones (missing {missing}, extra {extra}), or other items "
            f"changed ({edit.what_changed('junctions')})"
        )
    return edit.reply(**lists)


def _nets_at_junctions(sheet, points, remove):
    """{what is named: the nets there}"""
    found = {_written(point): [wire.net for wire in sheet.wires if wire.passes(point)] for point in points}
    for name in remove:
        at = _junction_named(sheet, name)
        found[str(name)] = [net for net, point in sheet.junctions if at and same(point, at)]
    return found


def junction_command(point):
    return confirmed("NO", f"JUNCTION {at_point(point)}")


def _crossing(nets):
    return " and ".join(nets) + " cross there: a junction would join them"


def _junction_named(sheet, name):
    """The point of the junction with that identifier, or at that point; None without one."""
    if isinstance(name, dict) and name.get("id"):
        name, _ = listed(name, sheet.number)
    if isinstance(name, str):
        return next((point for point in junction_rows(sheet) if point_id("junction", point) == name), None)
    wanted = point_of(name, "remove is [junction identifier or [x, y]]")
    return next((point for point in junction_rows(sheet) if same(point, wanted)), None)


def _beside_wires(sheet, point):
    """Inside the junction's dot but off all wires: a click on its middle takes a wire."""
    angles = [math.radians(11.25 + 22.5 * step) for step in range(16)]
    candidates = [(point[0] + 0.35 * math.cos(angle), point[1] + 0.35 * math.sin(angle)) for angle in angles]
    return max(candidates, key=lambda one: min((wire.distance(one) for wire in sheet.all_wires), default=0))


# Deleting and splitting wires


def sch_delete_wire(edit, args):
    edit.sheet = sheet_with(edit.before, args, lambda sheet: _nets_of(_named_wires(sheet, args)))
    targets, missing = _the_wires(_named_wires(edit.sheet, args))
    edit.commands = [f"DELETE {at_point(edit.sheet.point_on(wire))};" for wire in targets]
    deleted = [wire.id for wire in targets]
    if edit.dry_run:
        return edit.plan(deleted=deleted, notFound=missing)
    edit.run()
    rest = [wire for wire in edit.sheet.wires if wire not in targets]
    labels_before, labels_now = Counter(label_rows(edit.sheet)), Counter(label_rows(edit.now))
    lost = labels_before - labels_now  # a net's last wire takes its labels along
    nets = {wire.net for wire in targets}
    if (
        not same_cover(rest, edit.now.wires)
        or labels_now - labels_before
        or any(net not in nets for net, *_ in lost)
        or edit.changed("wires", "junctions", "labels")
    ):
        edit.undo("The wires read back were not the old ones minus the asked ones")
    return edit.reply(
        deleted=deleted,
        junctionsRemoved=_remove_needless_junctions(edit, targets),
        notFound=missing,
        labelsRemoved=[point_id("label", row[1:3]) for row in lost.elements()],
        disconnected=disconnected(edit.before, edit.after),
    )


def _named_wires(sheet, args):
    """[(name, the wires that it fits)] for what `ids`, `from` with `to`, and `at` name."""
    ids = args.get("ids") or []
    ids = [listed(one, sheet.number) for one in (ids if isinstance(ids, list) else [ids])]
    if args.get("from") is not None or args.get("to") is not None:
        expected = "from and to are the wire's ends, [x, y] in mm"
        ends = point_of(args.get("from"), expected), point_of(args.get("to"), expected)
        ids.append((wire_id("wire", *ends), None))
    named = [
        (name, [wire for wire in sheet.wires if wire.id == name and (not net or same_net(wire.net, str(net)))])
        for name, net in ids
    ]
    if args.get("at") is not None:
        point = point_of(args["at"], "at is [x, y] in mm")
        named.append((_written(point), [wire for wire in sheet.wires if wire.passes(point)]))
    return named


def _written(point):
    return f"at {point[0]:g},{point[1]:g}"


def _nets_of(named):
    return {name: [wire.net for wire in wires] for name, wires in named}


def _the_wires(named):
    """All of them, each once, and the names that fit none."""
    if not named:
        sfail("bad_args", "Name the wires: ids, from and to, or at")
    found, missing = [], []
    for name, wires in named:
        if len({wire.net for wire in wires}) > 1:
            candidates = [{"id": wire.id, "net": wire.net} for wire in wires]
            raise several_fit("wire", name, candidates, "Wires of several nets meet there: pass ids.")
        found += [wire for wire in wires if wire not in found]
        if not wires:
            missing.append(name)
    if not found:
        sfail("not_found", f"No wire matches {', '.join(missing)}")
    return found, missing


def _remove_needless_junctions(edit, deleted):
    """Those at the ends of the deleted wires where fewer than three ends are left."""
    ends = [end for wire in deleted for end in (wire.start, wire.end)]
    sheet = edit.now
    needless = {
        point for point in junction_rows(sheet) if any(same(point, end) for end in ends) and sheet.ends_at(point) < 3
    }
    if not needless:
        return []
    left = Counter(junction_rows(sheet)) - Counter(needless)
    edit.again([f"DELETE {at_point(point)};" for point in sorted(needless)])
    if Counter(junction_rows(edit.now)) != left or changed_aspects(sheet, edit.now, ["junctions"]):
        edit.undo(f"Removing the junctions the delete left took more than those ({edit.what_changed('junctions')})")
    return [point_id("junction", point) for point in sorted(needless)]


def sch_split_wire(edit, args):
    if args.get("junction") is False:
        sfail(
            "unsupported",
            "Fusion splits a wire by placing a junction on it (SPLIT at one point does nothing); call with junction "
            "true, or delete the junction afterwards with sch_junction {remove}",
        )
    point = None if args.get("at") is None else tuple(rounded(point_of(args["at"], "at is [x, y] in mm")))
    asked = {"ids": args["id"]} if args.get("id") else {"at": point}
    edit.sheet = sheet_with(edit.before, args, lambda sheet: _nets_of(_named_wires(sheet, asked)))
    wire = next((wire for _, wires in _named_wires(edit.sheet, asked) for wire in wires), None)
    if wire is None:
        sfail("not_found", "No wire there")
    cut = point or tuple(rounded(middle(wire.start, wire.end)))
    if not wire.passes(cut) or wire.ends_at(cut):
        sfail("bad_args", "The cut must be inside the wire, not at an end")
    nets = sorted({other.net for other in edit.sheet.wires if other.passes(cut)})
    if len(nets) > 1:
        sfail("would_join_nets", f"Wires of {_crossing(nets)}")
    edit.commands = [junction_command(cut)]
    halves = [wire_id("wire", wire.start, cut), wire_id("wire", cut, wire.end)]
    if edit.dry_run:
        return edit.plan(ids=halves, junction=list(cut))
    edit.run()
    if not {wire.id for wire in edit.now.wires}.issuperset(halves) or edit.changed("wires", "junctions"):
        edit.undo("The wire did not read back as two wires meeting at the cut")
    return edit.reply(ids=halves, junction=list(cut))


# Near misses


def sch_fix_connectivity(edit, args):
    tolerance = number_of(args, "toleranceMm", "toleranceMm is a number", 0.5)
    meant = Groups()
    moves, unresolved = _near_misses(edit.sheet, tolerance, meant)
    edit.commands = [
        confirmed("YES" if move["joins"] else "NO", f"MOVE {at_point(move['from'])} {at_point(move['to'])}")
        for move in moves
    ]
    found = {"moves": moves, "unresolved": unresolved}
    if args.get("dryRun") is not False:
        return edit.plan(**found, saved=False)
    if not moves:
        return edit.unchanged(**found, saved=False)
    edit.run()
    wires = edit.now.wires
    if not all(any(wire.ends_at(move["to"]) for wire in wires) for move in moves) or edit.changed(
        "wires", "junctions", "labels"
    ):
        edit.undo("Wire ends did not land where asked")
    edit.refuse_shorts(meant)
    return edit.reply(**found)


def _near_misses(sheet, tolerance, meant):
    """Moves for the loose wire ends that almost touch something, and what is left to the caller.

    `meant` gets what the moves join: a wire without a name has that of the net which its other end is moved onto.
    """
    moves, unresolved, moved_onto = [], [], []
    for wire, end in [(wire, end) for wire in sheet.wires for end in (wire.start, wire.end)]:
        if not _is_loose(sheet, end) or any(same(end, point) for point in moved_onto):
            continue
        near = [
            (math.dist(point, end), tuple(rounded(point)), net or "")
            for point, net in _targets(sheet, wire)
            if NEAR < math.dist(point, end) <= tolerance and not wire.ends_at(point)
        ]
        if not near:
            continue
        distance, target, net = min(near)
        at = {"net": wire.net, "at": rounded(end)}
        if any(other[0] - distance <= NEAR and not same(other[1], target) for other in near):
            unresolved.append({**at, "why": "two targets at the same distance"})
            continue
        if len({name for name in (meant.of(net), meant.of(wire.net)) if is_given_name(name)}) > 1:
            why = f"it almost touches net {net}: joining two named nets is left to you"
            unresolved.append({**at, "why": why})
            continue
        moved_onto.append(target)
        pins = [pin for pin in sheet.pins if same(pin["at"], target)]
        meant.join_pins(pins, wire.net, net or wire.net)
        moves.append(
            {
                "net": wire.net,
                "from": rounded(end),
                "to": list(target),
                "distanceMm": round(distance, 4),
                "joins": net if net and net != wire.net else None,
            }
        )
    return moves, unresolved


def _is_loose(sheet, end):
    """True when the wire that ends there meets nothing else."""
    return sheet.ends_at(end) == 1 and not any(same(label.at, end) for label in sheet.labels)


def _targets(sheet, wire):
    """(point, net) of what a loose end of the wire can mean."""
    yield from ((pin["at"], net_at(pin)) for pin in sheet.pins)
    yield from ((end, other.net) for other in sheet.wires if other != wire for end in (other.start, other.end))
    # A label belongs to its wire: to touch one of another net joins nothing.
    yield from ((label.at, label.net) for label in sheet.labels if label.net == wire.net)


WIRE_EDITS = {
    "sch_delete_wire": sch_delete_wire,
    "sch_fix_connectivity": sch_fix_connectivity,
    "sch_junction": sch_junction,
    "sch_split_wire": sch_split_wire,
    "sch_text": sch_text,
}
