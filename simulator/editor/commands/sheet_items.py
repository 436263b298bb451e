"""What stands on a schematic sheet: GROUP, MOVE, ROTATE, DELETE.

Wires follow the pins of what moves. A pin that lands on a wire is connected with it, and Fusion asks before that joins
two nets.
"""

from collections import Counter

from editor.command_line import CommandError, turn_and_target
from editor.geometry import Turn, at, ends, inside, on_wire, put, same, set_turn, shifted
from editor.picking import items, pick, pick_to_delete
from editor.wiring import Wiring


def group(editor, words):
    """Everything inside these corners; later commands mean it by a click with the right button."""
    corners = [word[:2] for word in words if isinstance(word, tuple)]
    if len(corners) < 3:
        raise CommandError("GROUP takes the corners of a polygon")
    editor.group = corners


def move(editor, words):
    """MOVE 'R1' (to), MOVE (what) (to), MOVE (C>from) (to) for the group."""
    to = editor.point(words)
    if isinstance(words[0], str):
        editor.change()
        _place(editor, _instance_named(editor, words[0]), to[:2])
        return
    start = words[0]
    if start is to:
        raise CommandError("The command waits for a click")
    by = (to.x - start.x, to.y - start.y)
    if start.group:
        editor.change()
        _move_group(editor, by)
        return
    item = pick(editor, start, ["label", "attribute", "text", "wire", "junction", "instance"])
    editor.change()
    if item.kind == "instance":
        _place(editor, item.element, shifted(at(item.element), by))
    elif item.kind == "wire":
        _move_wire(editor, item, start, by)
    else:
        put(item.element, shifted(at(item.element), by))


def rotate(editor, words):
    """ROTATE R90 turns by that much, ROTATE =R90 to that angle; what is turned is named or clicked."""
    turn, target = turn_and_target(words)
    if isinstance(target, str):
        kind, element = "instance", _instance_named(editor, target)
    else:
        kind, element, *_ = pick(editor, target, ["label", "attribute", "text", "instance"])
    editor.change()
    new = Turn.read(turn.lstrip("=").upper())
    if not turn.startswith("="):
        old = Turn.read(element.get("rot"))
        new = Turn((old.angle + new.angle) % 360, old.mirrored != new.mirrored, old.spin)
    if kind != "text" and new.angle % 90:
        # The description of EAGLE's files allows quarter turns alone; that Fusion refuses others is a guess.
        raise CommandError(f"Nothing of a part stands askew on a sheet: {turn}")
    if kind == "instance":
        _place(editor, element, at(element), new)
    else:
        set_turn(element, new)


def delete(editor, words):
    """DELETE 'R1', DELETE (what), DELETE (C>anywhere) for the group."""
    for word in words:
        if isinstance(word, str):
            part = _part_of(editor, word)
            editor.change()
            _delete_part(editor, part)
        elif word.group:
            editor.change()
            _delete_group(editor)
        else:
            item = pick_to_delete(editor, word)
            editor.change()
            _delete_item(editor, item)


# Parts


def _instance_named(editor, name):
    """The placed gate of the part of that name. Of several on the sheet each goes by the part's name and its own."""
    instances = editor.sheet.findall("instances/instance")
    gates = Counter(instance.get("part") for instance in instances)
    for instance in instances:
        part = instance.get("part")
        if gates[part] == 1 and part.upper() == name.upper():
            return instance
    for instance in instances:
        if (instance.get("part") + instance.get("gate")).upper() == name.upper():
            return instance
    raise CommandError(f"No part {name} on this sheet")


def _part_of(editor, name):
    for part in editor.drawing.content.iterfind("parts/part"):
        if part.get("name").upper() == name.upper():
            return part.get("name")
    raise CommandError(f"Unknown part: {name}")


def _place(editor, instance, position, turn=None):
    """Moves and turns one placed gate, with its smashed texts and the wires at its pins."""
    wiring = Wiring(editor.drawing.content, editor.sheet, editor.yes)
    before = dict(wiring.placement.pins(instance))
    by = (position[0] - at(instance)[0], position[1] - at(instance)[1])
    for attribute in instance.iterfind("attribute"):
        if attribute.get("x"):
            put(attribute, shifted(at(attribute), by))
    put(instance, position)
    if turn:
        set_turn(instance, turn)
    moves = []
    for pin, point in wiring.placement.pins(instance):
        segment = wiring.segment_of_pin((instance.get("part"), instance.get("gate"), pin))
        if segment is not None:
            moves.append((segment, before[pin], point))
    wiring.drag(moves)
    connect_pins(wiring, instance)


def connect_pins(wiring, instance):
    """Joins the pins of a gate that was placed with the wires that they touch."""
    for _, point in wiring.placement.pins(instance):
        touched = next((s for _, s in wiring.lines() if any(on_wire(w, point) for w in s.iterfind("wire"))), None)
        if touched is not None:
            wiring.join(touched, [point])


def _delete_part(editor, name):
    """From all sheets; its wires stay."""
    schematic = editor.drawing.content
    for sheet in editor.sheets():
        instances = sheet.find("instances")
        for instance in instances.findall("instance"):
            if instance.get("part") == name:
                instances.remove(instance)
        for section in sheet.findall("nets"):
            for net in list(section):
                for segment in list(net):
                    for pinref in segment.findall("pinref"):
                        if pinref.get("part") == name:
                            segment.remove(pinref)
                    if segment.find("wire") is None and len(segment) < 2:
                        net.remove(segment)
                if not len(net):
                    section.remove(net)
    parts = schematic.find("parts")
    parts.remove(next(part for part in parts if part.get("name") == name))


# Other things


def _move_wire(editor, item, start, by):
    """By its end when the click is there, with all that meets at that point; else the whole wire."""
    wiring = Wiring(editor.drawing.content, editor.sheet, editor.yes)
    taken = [end for end in ends(item.element) if same(end, start)] or list(ends(item.element))
    targets = [shifted(end, by) for end in taken]
    wiring.drag([(item.owner, end, target) for end, target in zip(taken, targets)])
    for segment in wiring.tidy(item.owner):
        if item.element in list(segment):
            wiring.join(segment, targets)


def _delete_item(editor, item):
    if item.kind == "instance":
        _delete_part(editor, item.element.get("part"))
        return
    item.owner.remove(item.element)
    if item.kind == "wire":
        Wiring(editor.drawing.content, editor.sheet, editor.yes).tidy(item.owner)


# The group


def _in_group(editor):
    if not editor.group:
        raise CommandError("No group is defined")
    return lambda point: inside(editor.group, point)


def _move_group(editor, by):
    """Labels with a cross-reference stay behind, as in Fusion."""
    chosen = _in_group(editor)
    wiring = Wiring(editor.drawing.content, editor.sheet, editor.yes)
    pins = wiring.pins()
    instances = [one for one in editor.sheet.iterfind("instances/instance") if chosen(at(one))]
    names = {(one.get("part"), one.get("gate")) for one in instances}
    taken = [point for key, point in pins.items() if key[:2] in names]
    kept = [point for key, point in pins.items() if key[:2] not in names]

    def moves_along(point):
        """Wires hold on to the pins of parts that stay, also inside the group."""
        return _on_one(taken, point) or chosen(point) and not _on_one(kept, point)

    moves = []
    for kind in ("net", "bus"):
        for _, segment in wiring.lines(kind):
            points = {end for wire in segment.iterfind("wire") for end in ends(wire)}
            points |= {at(junction) for junction in segment.iterfind("junction")}
            moves += [(segment, point, shifted(point, by)) for point in points if moves_along(point)]
    loose = [element for kind, element, *_ in items(editor) if _moves_alone(kind, element) and chosen(at(element))]
    loose += [text for one in instances for text in one.iterfind("attribute") if text.get("x")]
    for element in instances + loose:
        put(element, shifted(at(element), by))
    wiring.drag(moves)

    for segment, _, point in moves:
        if any(own is segment for kind in ("net", "bus") for _, own in wiring.lines(kind)):
            wiring.join(segment, [point])
    for instance in instances:
        connect_pins(wiring, instance)


def _on_one(pins, point):
    return any(same(point, pin) for pin in pins)


def _moves_alone(kind, element):
    return kind == "text" or kind == "label" and element.get("xref") != "yes"


def _delete_group(editor):
    chosen = _in_group(editor)
    for part in {one.get("part") for one in editor.sheet.iterfind("instances/instance") if chosen(at(one))}:
        _delete_part(editor, part)
    plain = editor.sheet.find("plain")
    for text in [text for text in plain.iterfind("text") if chosen(at(text))]:
        plain.remove(text)
    wiring = Wiring(editor.drawing.content, editor.sheet, editor.yes)
    for kind in ("net", "bus"):
        for _, segment in wiring.lines(kind):
            doomed = [wire for wire in segment.iterfind("wire") if all(chosen(end) for end in ends(wire))]
            for wire in doomed:
                segment.remove(wire)
            if doomed:
                wiring.tidy(segment)


COMMANDS = {"DELETE": delete, "GROUP": group, "MOVE": move, "ROTATE": rotate}
