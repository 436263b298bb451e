"""What stands on a board: MOVE, ROTATE, MIRROR, DELETE, SMASH. Track ends follow the pads of a part."""

from editor import polygons
from editor.board_parts import place, smash
from editor.command_line import CommandError, turn_and_target
from editor.commands.copper import remove_if_empty
from editor.geometry import Turn, at, distance, ends, put, same, set_turn, shifted
from editor.picking import pick


def move(editor, words):
    """MOVE 'R1' (to), MOVE (what) (to)"""
    to = editor.point(words)
    if isinstance(words[0], str):
        element = _named(editor, words[0])
        editor.change()
        _place(editor, element, to[:2])
        return
    if len(words) < 2:
        raise CommandError("The command waits for a click")
    start = words[0]
    by = (to.x - start.x, to.y - start.y)
    element = pick(editor, start, ["attribute", "text", "via", "track", "drawing", "polygon", "element"]).element
    editor.change()
    if element.tag == "element":
        _place(editor, element, shifted(at(element), by))
    elif element.tag in ("wire", "rectangle"):
        _move_line(element, start, by)
    elif element.tag in polygons.TAGS:
        for vertex in polygons.vertices(element):
            put(vertex, shifted(at(vertex), by))
        polygons.corners_changed(element)
    else:
        put(element, shifted(at(element), by))


def _place(editor, element, position):
    place(editor.drawing.content, element, position, Turn.read(element.get("rot")))


def _move_line(wire, start, by):
    """By its end when the click is there, else all of it."""
    corners = list(zip(ends(wire), (("x1", "y1"), ("x2", "y2"))))
    taken = [corner for corner in corners if same(corner[0], start)] or corners
    for end, (x, y) in taken:
        put(wire, shifted(end, by), x, y)


def rotate(editor, words):
    """ROTATE R90 turns by that much, ROTATE =MR90 to that angle and side; what is turned is named or clicked."""
    turn, target = turn_and_target(words)
    kind, element = _taken(editor, target)
    editor.change()
    new, old = Turn.read(turn.lstrip("=").upper()), Turn.read(element.get("rot"))
    if not turn.startswith("="):
        new = Turn((old.angle + new.angle) % 360, old.mirrored != new.mirrored, old.spin)
    _turn(editor, kind, element, new)


def mirror(editor, words):
    """To the other side of the board."""
    for target in words:
        kind, element = _taken(editor, target)
        editor.change()
        old = Turn.read(element.get("rot"))
        _turn(editor, kind, element, Turn(old.angle, not old.mirrored, old.spin))


def _taken(editor, target):
    if isinstance(target, str):
        return "element", _named(editor, target)
    return pick(editor, target, ["attribute", "text", "element"])[:2]


def _turn(editor, kind, element, turn):
    if kind == "element":
        place(editor.drawing.content, element, at(element), turn)
    else:
        set_turn(element, turn)


def delete(editor, words):
    """DELETE 'R1' for a part that the schematic doesn't have, DELETE (on it) for a polygon or a loose drawing.

    From memory of EAGLE: a click takes one corner of a polygon that has more than three; with Shift, all of it.
    """
    for target in words:
        if isinstance(target, str):
            item_owner, element = editor.drawing.content.find("elements"), _named(editor, target)
        else:
            _, element, item_owner, _ = pick(editor, target, ["text", "drawing", "polygon", "element"])
        schematic = editor.partner()
        if element.tag == "element" and schematic and _has_part(schematic, element.get("name")):
            raise CommandError(f"Can't delete {element.get('name')}: delete it in the schematic")
        editor.change()
        corners = polygons.vertices(element)
        if len(corners) > 3 and not target.shift:
            element.find("polygonoutlineobjects").remove(min(corners, key=lambda one: distance(at(one), target)))
            polygons.corners_changed(element)
            continue
        item_owner.remove(element)
        if element.tag == "element":
            _forget_contacts(editor, element.get("name"))
        elif item_owner.tag == "signal":
            remove_if_empty(editor, item_owner)


def _has_part(schematic, name):
    return any(part.get("name") == name for part in schematic.drawing.content.iterfind("parts/part"))


def _forget_contacts(editor, name):
    for signal in editor.drawing.content.findall("signals/signal"):
        for ref in signal.findall("contactref"):
            if ref.get("element") == name:
                signal.remove(ref)
        remove_if_empty(editor, signal)


def smash_parts(editor, words):
    """Only REPOSITION is documented; that it is SMASH's new name, and that the old one still works, are guesses."""
    for target in words:
        _, element = _taken(editor, target)
        editor.change()
        smash(editor.drawing.content, element)


def _named(editor, name):
    for element in editor.drawing.content.iterfind("elements/element"):
        if element.get("name").upper() == name.upper():
            return element
    raise CommandError(f"Unknown part: {name}")


COMMANDS = {
    "DELETE": delete,
    "MIRROR": mirror,
    "MOVE": move,
    "REPOSITION": smash_parts,
    "ROTATE": rotate,
    "SMASH": smash_parts,
}
