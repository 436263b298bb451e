"""Puts the texts of smashed parts back where their symbols have them.

  sch_reset_fields   references? or all, fields? -> reset, untouched
"""

from typing import NamedTuple

from board_geometry import Placement
from editor_commands import at_point, confirmed
from sch_arguments import names_of
from sch_geometry import at, rounded, same, shifted
from sch_library import named, transform
from sch_reading import sfail

_FIELDS = {"designator": "NAME", "name": "NAME", "value": "VALUE"}
_ASIDE = (0.9, 0.9)  # mm, off the usual grids


class _Place(NamedTuple):
    """Where a text stands, and how."""

    point: list
    rotation: str
    align: str


def sch_reset_fields(edit, args):
    wanted = names_of(args.get("references"))
    if not wanted and not args.get("all"):
        sfail("bad_args", "Give references, or all:true")
    placed = {instance.get("part") for instance in edit.sheet.instances}
    missing = [name for name in wanted if name not in placed]
    if missing:
        where = edit.sheet.elsewhere(*missing)
        sfail("designator_not_found", f"No part {', '.join(missing)} on sheet {edit.sheet.number}{where}")
    fields = [_FIELDS.get(name.lower(), name.upper()) for name in names_of(args.get("fields")) or ["name", "value"]]
    due, untouched = [], []  # `due` has (row of the answer, gate, text, its home)
    for instance in edit.sheet.instances:
        if wanted and instance.get("part") not in wanted:
            continue
        for field in fields:
            row = {"ref": instance.get("part"), "field": field}
            text, home = _smashed_text(instance, field), _home(edit.before.lib, instance, field)
            if text is None:
                untouched.append({**row, "why": "not smashed: already where the symbol puts it"})
            elif home is None:
                untouched.append({**row, "why": f"the symbol has no >{field} text"})
            elif not _commands(text, home):
                untouched.append({**row, "why": "already where the symbol puts it"})
            else:
                due.append((row, instance.get("gate"), text, home))
    edit.commands = _commands_home([(text, home) for _, _, text, home in due])
    answer = {"reset": [row for row, *_ in due], "untouched": untouched}
    if not due:
        return edit.unchanged(**answer, saved=False)
    if edit.dry_run:
        return edit.plan(**answer)
    edit.run()
    _check(edit, due)
    return edit.reply(**answer)


def _check(edit, due):
    now = {(one.get("part"), one.get("gate")): one for one in edit.now.instances}
    wrong = []
    for row, gate, _, home in due:
        text = _smashed_text(now[row["ref"], gate], row["field"])
        if text is not None and _commands(text, home):  # without one, the symbol's own text is drawn
            wrong.append(f"{row['ref']}.{row['field']}")
    if wrong:
        edit.undo(f"Fields {', '.join(wrong[:8])} did not read back where the symbol puts them")
    if edit.changed():
        edit.undo(f"Something besides the fields changed ({edit.what_changed()})")


def _smashed_text(instance, field):
    """The gate's own text of that name; None when the symbol's is drawn."""
    found = named(instance, "attribute", field)
    return None if found is None or found.get("x") is None else found


def _home(lib, instance, field):
    """Where the symbol has that text, on the sheet; None when it has none."""
    symbol = lib.symbol_of(instance)
    texts = [] if symbol is None else symbol.findall("text")
    text = next((text for text in texts if (text.text or "").strip().upper() == f">{field}"), None)
    if text is None:
        return None
    place = Placement.of(instance).placed(Placement.of(text))
    return _Place(rounded(transform(instance, at(text))), place.rot, text.get("align", "bottom-left"))


def _commands_home(moves):
    """For [(text, home)]. A text is taken by a click, so one that stands where another belongs steps aside first."""
    aside, onward = [], []
    for text, home in moves:
        start = at(text)
        is_in_the_way = any(same(start, other.point) for _, other in moves)
        if is_in_the_way and not same(start, home.point):
            start = shifted(start, _ASIDE)
            aside.append(confirmed("NO", f"MOVE {at_point(at(text))} {at_point(start)}"))
        onward += _commands(text, home, start)
    return aside + onward


def _commands(text, home, start=None):
    """What brings the text home, from `start` or from where it stands; nothing when it is there."""
    commands = []
    if not same(at(text), home.point):
        commands.append(confirmed("NO", f"MOVE {at_point(start or at(text))} {at_point(home.point)}"))
    if text.get("rot", "R0").removeprefix("S") != home.rotation:
        commands.append(f"ROTATE ={home.rotation} {at_point(home.point)};")
    if text.get("align", "bottom-left") != home.align:
        commands.append(f"CHANGE ALIGN {home.align} {at_point(home.point)};")
    return commands


PART_TEXT_EDITS = {"sch_reset_fields": sch_reset_fields}
