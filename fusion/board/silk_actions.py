"""The board's silkscreen.

    apply_silkscreen  names [{ref, x, y, size?, rotation?}] -> applied, failed, results, smashed, commands, after
                      x, y: where the designator's text begins, at its foot
    remove_graphics   items [{kind "wire", "text", "circle" or "rectangle", x, y, layer?}], or lines and texts as
                      silk_state lists them -> removed
                      loose drawing on the silkscreen; x and y are its first
"""

from collections import Counter

from board_arguments import length, number_of, point, rows
from board_changes import alike, unexpected
from board_companions import LOOSE_SILK, SILK_SIDES, silk_state, silk_text
from board_drawing import xml_of
from board_edit import on_layers
from board_geometry import Placement, arc_or_none
from eagle_form import number
from editor_commands import at_point, quoted
from refusals import Refused

_OF_LISTED_LABEL = ("name", "text", "pattern", "side", "body", "box", "shown", "comment", "smashed", "at")
_OF_LISTED_SHAPE = ("x1", "y1", "x2", "y2", "width", "side", "text", "size", "rotation", "box")


def apply_silkscreen(edit, args):
    if args.get("names") == []:  # of a plan that moves nothing
        return {"applied": 0, "failed": 0, "results": [], "smashed": [], "commands": 0, "after": [], "mutated": False}
    labels = _labels(edit.board)
    wanted = {}
    for row in rows(args, "names", "ref", "x", "y", "size", "rotation", listed=_OF_LISTED_LABEL):
        if isinstance(row.get("name"), dict):  # as silk_state lists the part: x and y beside it are the part's own
            row = {"ref": row.get("ref"), **row["name"]}
        part = labels.get(row.get("ref"))
        if part is None:
            raise Refused("unknown_part", f"The board has no part {row.get('ref')}")
        if "x" not in part["name"]:
            raise Refused("no_designator", f"{row['ref']} shows no designator: its footprint has no text >NAME")
        wanted[row["ref"]] = _target(part["name"], row)
    smashed = [ref for ref in wanted if not labels[ref]["smashed"]]
    if smashed:
        edit.run([f"SMASH {quoted(ref)}" for ref in smashed])
    texts = _movable_texts(edit.board, wanted)
    missing = [ref for ref in wanted if ref not in texts]
    if missing:
        edit.undo(f"Fusion did not make the designators of {', '.join(missing)} movable")
    lines = [line for ref, target in wanted.items() for line in _lines(texts[ref], target)]
    edit.run(lines)
    results = _check(edit, wanted)
    now = _labels(edit.board)
    return {
        "applied": len(wanted),
        "failed": 0,
        "results": results,
        "smashed": smashed,
        "commands": len(smashed) + len(lines),
        "after": [{"ref": ref, **now[ref]["name"]} for ref in wanted],
    }


def _labels(board):
    """{designator: the part's row in the silk state}, which tells where its labels stand."""
    return {part["ref"]: part for part in silk_state(board)["components"]}


def _target(label, row):
    x, y = point(row, row["ref"])
    rotation = number_of(row, "rotation", label["rotation"], "a number of degrees")
    size = length(row, "size", label["size"])
    return {"x": round(x, 4), "y": round(y, 4), "size": round(size, 4), "rotation": rotation % 360}


def _movable_texts(board, refs):
    """{designator: the element of its text}, for smashed parts."""
    return {
        element.get("name"): attribute
        for element in board.content.iterfind("elements/element")
        if element.get("name") in refs
        for attribute in element.iterfind("attribute")
        if attribute.get("name") == "NAME" and attribute.get("x") is not None
    }


def _lines(text, target):
    """What brings the designator's text to its target. Each click is on its origin, which only the last one moves."""
    place = Placement.of(text)
    here, there = at_point((place.x, place.y)), at_point((target["x"], target["y"]))
    commands = []
    if text.get("align", "bottom-left") != "bottom-left":
        commands.append(f"CHANGE ALIGN bottom-left {here}")
    if abs(number(text, "size") - target["size"]) > 1e-4:
        commands.append(f"CHANGE SIZE {target['size']:.4f}mm {here}")
    if abs(place.degrees % 360 - target["rotation"]) > 1e-4:
        turned_to = Placement(degrees=target["rotation"], mirrored=place.mirrored)
        commands.append(f"ROTATE ={turned_to.rot} {here}")
    if here != there:
        commands.append(f"MOVE {here} {there}")
    return [on_layers([text.get("layer")], command) for command in commands]


def _check(edit, wanted):
    before, after = _labels(edit.before), _labels(edit.board)
    results = [{"ref": ref, "ok": alike(after[ref]["name"], target)} for ref, target in wanted.items()]
    astray = [result["ref"] for result in results if not result["ok"]]
    if astray:
        edit.undo(f"The designators of {', '.join(astray)} did not read back as asked")
    others = [ref for ref in before if ref not in wanted and before[ref]["name"] != after[ref]["name"]]
    wrong = unexpected(edit.before.model, edit.board.model)
    if others or wrong:
        edit.undo(wrong or f"The designators of {', '.join(others)} moved as well")
    return results


def remove_graphics(edit, args):
    loose = [shape for shape in edit.board.content.iterfind("plain/*") if shape.tag in LOOSE_SILK]
    chosen = []
    items = [_item(row) for row in rows(args, "items", "kind", "x", "y", "layer", listed=_OF_LISTED_SHAPE)]
    for row in items:
        shape = _named_shape(edit.board, loose, row, items)
        chosen.append(shape)
        loose.remove(shape)
    edit.run([on_layers([shape.get("layer")], f"DELETE {at_point(_on_it(shape))}") for shape in chosen])
    left = Counter(map(xml_of, edit.before.content.iterfind("plain/*"))) - Counter(map(xml_of, chosen))
    wrong = unexpected(edit.before.model, edit.board.model)
    if wrong or left != Counter(map(xml_of, edit.board.content.iterfind("plain/*"))):
        edit.undo(wrong or "Fusion took away something else")
    return {"removed": len(chosen)}


def _item(row):
    """With its kind and its place also where silk_state has listed it."""
    if row.get("x1") is not None:
        return {"kind": "wire", "x": row["x1"], "y": row.get("y1"), **row}
    return {"kind": "text", **row} if row.get("text") is not None else row


def _named_shape(board, loose, row, items):
    """The one that the row names. Where several begin there, `items` must name them all."""
    layers = (str(board.layer_called(row["layer"])),) if row.get("layer") else SILK_SIDES
    place = point(row, "items")
    found = [
        shape
        for shape in loose
        if shape.tag == row.get("kind") and shape.get("layer") in layers and _is_at(shape, place, row)
    ]
    if not found:
        raise Refused("no_such_item", f"There is no loose {row.get('kind')} at {list(place)} on the silkscreen")
    names = ("kind", "x", "y", "x2", "y2", "layer")
    same_rows = [one for one in items if all(one.get(name) == row.get(name) for name in names)]
    if len({xml_of(shape) for shape in found}) > 1 and len(same_rows) < len(found):
        raise Refused("ambiguous", f"{len(found)} {row['kind']}s begin at {list(place)}: name them all, or none")
    return found[0]


def _is_at(shape, place, row):
    if shape.tag == "text":
        listed = silk_text(shape)
        return alike(_first_place(shape), place) or alike((listed["x"], listed["y"]), place)
    ends_there = row.get("x2") is None or alike((number(shape, "x2"), number(shape, "y2")), (row["x2"], row.get("y2")))
    return alike(_first_place(shape), place) and ends_there


def _first_place(shape):
    return number(shape, "x1" if shape.get("x1") else "x"), number(shape, "y1" if shape.get("y1") else "y")


def _on_it(shape):
    """A place where a click takes it."""
    x, y = _first_place(shape)
    if shape.tag == "wire":
        end = (number(shape, "x2"), number(shape, "y2"))
        arc = arc_or_none((x, y), end, number(shape, "curve"))
        points = arc.sampled() if arc else [((x + end[0]) / 2, (y + end[1]) / 2)]
        return points[len(points) // 2]
    return (x + number(shape, "radius"), y) if shape.tag == "circle" else (x, y)


SILK_ACTIONS = {"apply_silkscreen": apply_silkscreen, "remove_graphics": remove_graphics}
