"""Placed parts: ADD, REPLACE, NAME, VALUE, ATTRIBUTE, VARIANT."""

import re
from xml.etree.ElementTree import SubElement

from editor.command_line import CommandError
from editor.commands.moving import connect_pins
from editor.geometry import Turn, ends, put, same
from editor.libraries import copy_device, find_device
from editor.picking import pick
from editor.placement import Placement
from editor.wiring import Wiring

_FARTHEST = 2000  # mm from the origin, a guess; a part that is placed beyond is dropped without a word


def add(editor, words):
    """ADD 'R-0603@parts' 'R7' 'gate' R90 (x y)"""
    reference, *options = [word for word in words if isinstance(word, str)] or [""]
    turn = next((word for word in options if not word.quoted and re.fullmatch(r"S?M?R[\d.]+", word.upper())), "R0")
    name, gate = ([word for word in options if word is not turn] + [None, None])[:2]
    point = editor.point(words)
    device = _find(editor, reference)
    if "(" in reference or max(abs(point.x), abs(point.y)) > _FARTHEST:
        return  # Fusion takes such a command and does nothing.
    taken = {part.get("name").upper() for part in editor.drawing.content.iterfind("parts/part")}
    if name and name.upper() in taken and not _other_gate(editor, name, gate):
        raise CommandError(f"Part {name} already exists")
    gates = device.deviceset.findall("gates/gate")
    chosen = next((one for one in gates if one.get("name") == gate), None) if gate else gates[0]
    if chosen is None:
        raise CommandError(f"{reference} has no gate {gate}")
    editor.change()
    device = copy_device(device, editor.drawing.own_libraries())
    if not name or name.upper() not in taken:
        name = name or _free_name(taken, device.deviceset.get("prefix") or "U$")
        _set_device(SubElement(editor.drawing.content.find("parts"), "part", name=name), device)
    instance = SubElement(editor.sheet.find("instances"), "instance", part=name, gate=chosen.get("name"))
    put(instance, point)
    if turn.upper() != "R0":
        instance.set("rot", str(Turn.read(turn.upper())))
    connect_pins(Wiring(editor.drawing.content, editor.sheet, editor.yes), instance)


def _other_gate(editor, name, gate):
    """True when the part is there but that gate of it isn't placed yet."""
    placed = [i for i in editor.drawing.content.iter("instance") if i.get("part").upper() == name.upper()]
    return gate is not None and all(instance.get("gate") != gate for instance in placed)


def _set_device(part, device):
    part.set("library", device.library.get("name"))
    part.set("deviceset", device.deviceset.get("name"))
    part.set("device", device.device.get("name"))
    for name, value in (("library_urn", device.library.get("urn")), ("technology", device.technology)):
        part.attrib.pop(name, None)
        if value:
            part.set(name, value)


def replace(editor, words):
    """REPLACE 'R1' 'C-0603@parts': the part keeps its place; a pin keeps its wire when its pad has the same name."""
    if len(words) != 2:
        raise CommandError("REPLACE takes a part and a device")
    part = _part(editor, words[0])
    device = _find(editor, words[1])
    if "(" in words[1]:
        return
    editor.change()
    before = _pads(editor, part)
    device = copy_device(device, editor.drawing.own_libraries())
    part = _part(editor, words[0])
    old_gates = [gate.get("name") for gate in Placement(editor.drawing.content).deviceset(part).iter("gate")]
    new_gates = [gate.get("name") for gate in device.deviceset.iter("gate")]
    gates = dict(zip(old_gates, new_gates))
    _set_device(part, device)
    _rewire(editor, part, gates, before)
    prefix = device.deviceset.get("prefix") or "U$"
    if not re.fullmatch(re.escape(prefix) + r"\d+", part.get("name")):
        taken = {one.get("name").upper() for one in editor.drawing.content.iterfind("parts/part")}
        _rename_part(editor, part, _free_name(taken, prefix))


def _pads(editor, part):
    """{(gate, pin): its pads} of the part's device; a pin without a pad goes by its own name."""
    placement = Placement(editor.drawing.content)
    pads = {}
    for connect in placement.device(part).iterfind("connects/connect"):
        pads[connect.get("gate"), connect.get("pin")] = connect.get("pad")
    return pads


def _rewire(editor, part, gates, before):
    """The wires stay where they are: a pin keeps its net when the pin of the same pad stands in the same place."""
    name = part.get("name")
    for instance in editor.drawing.content.iter("instance"):
        if instance.get("part") == name:
            instance.set("gate", gates.get(instance.get("gate"), instance.get("gate")))
    after = {pads: key for key, pads in _pads(editor, part).items()}
    for sheet in editor.sheets():
        wiring = Wiring(editor.drawing.content, sheet, editor.yes)
        pins = wiring.pins()
        for _, segment in wiring.lines():
            for pinref in segment.findall("pinref"):
                if pinref.get("part") != name:
                    continue
                gate, pin = after.get(before.get((pinref.get("gate"), pinref.get("pin"))), (None, None))
                point = pins.get((name, gate, pin))
                if point and any(any(same(end, point) for end in ends(wire)) for wire in segment.iterfind("wire")):
                    pinref.set("gate", gate)
                    pinref.set("pin", pin)
                else:
                    segment.remove(pinref)


def name(editor, words):
    """NAME 'old' 'new' for a part or a net; NAME 'new' (x y) for what is clicked."""
    texts = [word for word in words if isinstance(word, str)]
    if not texts or not texts[-1]:
        raise CommandError("NAME takes a name")
    renamed, new = _named(editor, texts[0]) if len(texts) == 2 else _clicked(editor, editor.point(words)), texts[-1]
    if renamed.tag == "part":
        if _find_part(editor, new) not in (None, renamed):
            raise CommandError(f"Part {new} already exists")
        editor.change()
        _rename_part(editor, renamed, new)
        return
    old, kind = renamed.get("name"), renamed.tag
    known = any(line.get("name") == new for line in editor.drawing.content.iter(kind))
    if known and new != old and not editor.yes(f"Connect {kind} {old} and {new}?"):
        return
    editor.change()
    sheets = editor.sheets() if len(texts) == 2 else [editor.sheet]  # a click means the net of that sheet
    Wiring(editor.drawing.content, editor.sheet, editor.yes).rename(old, new, kind, sheets)


def _named(editor, name):
    """The part, else the net or bus, of that name."""
    part = _find_part(editor, name)
    if part is not None:
        return part
    for kind in ("net", "bus"):
        for line in editor.drawing.content.iter(kind):
            if line.get("name").upper() == name.upper():
                return line
    raise CommandError(f"Unknown name: {name}")


def _clicked(editor, point):
    item = pick(editor, point, ["label", "wire", "instance"])
    if item.kind == "instance":
        return _part(editor, item.element.get("part"))
    return Wiring(editor.drawing.content, editor.sheet, editor.yes).line_of(item.owner)


def _rename_part(editor, part, new):
    old = part.get("name")
    for element in editor.drawing.content.iter():
        if element.tag in ("instance", "pinref") and element.get("part") == old:
            element.set("part", new)
    part.set("name", new)


def value(editor, words):
    """VALUE 'R1' '10k'. A device may have a value of its own, which changes only when the user wants it."""
    if len(words) != 2 or not isinstance(words[1], str):
        raise CommandError("VALUE takes a part and its value")
    part = _part(editor, words[0])
    if Placement(editor.drawing.content).deviceset(part).get("uservalue") != "yes":
        if not editor.yes(f"{part.get('name')} has no user definable value. Do you want to change it anyway?"):
            return
    editor.change()
    part.set("value", words[1])


def attribute(editor, words):
    """ATTRIBUTE 'R1' 'MPN' 'ABC', ATTRIBUTE * 'REV' 'B' for the whole drawing; DELETE in place of a value."""
    if len(words) != 3:
        raise CommandError("ATTRIBUTE takes a part or *, a name and a value")
    owner, name, value = words
    if owner == "*" and not owner.quoted:
        holder = editor.drawing.content.find("attributes")
    else:
        holder = _part(editor, owner)
    editor.change()
    known = next((one for one in holder.iterfind("attribute") if one.get("name") == name.upper()), None)
    if value.upper() == "DELETE" and not value.quoted:
        if known is not None:
            holder.remove(known)
    elif known is not None:
        known.set("value", value)
    else:
        SubElement(holder, "attribute", name=name.upper(), value=value)


def variant(editor, words):
    """Fusion takes the command, changes nothing and says nothing."""


def _find(editor, reference):
    held = editor.drawing.content.findall("libraries/library")
    device = find_device(reference, held, editor.libraries)
    if device is None:
        raise CommandError(f"Device not found: {reference}")
    return device


def _find_part(editor, name):
    parts = editor.drawing.content.iterfind("parts/part")
    return next((part for part in parts if part.get("name").upper() == name.upper()), None)


def _part(editor, name):
    part = _find_part(editor, name)
    if part is None:
        raise CommandError(f"Unknown part: {name}")
    return part


def _free_name(taken, prefix):
    return next(name for name in (f"{prefix}{number}" for number in range(1, 1 << 20)) if name.upper() not in taken)


COMMANDS = {
    "ADD": add,
    "ATTRIBUTE": attribute,
    "NAME": name,
    "REPLACE": replace,
    "VALUE": value,
    "VARIANT": variant,
}
