"""Placed parts: ADD, NAME, VALUE, ATTRIBUTE, VARIANT."""

import re
from xml.etree.ElementTree import SubElement

from editor.command_line import CommandError, capitals
from editor.commands.sheet_items import connect_pins
from editor.geometry import Turn, put, set_or_remove
from editor.libraries import copy_device, find_device
from editor.picking import pick
from editor.placement import Placement
from editor.wiring import Wiring

_FARTHEST = 2000  # mm from the origin, a guess; a part that is placed beyond is dropped without a word


def add(editor, words):
    """ADD 'R-0603@parts' 'R7' 'gate' R90 (x y)"""
    reference, *options = [word for word in words if isinstance(word, str)] or [""]
    turn = next((word for word in options if not word.quoted and re.fullmatch(r"S?M?R[\d.]+", word.upper())), "R0")
    names = [word for word in options if word is not turn]
    name, gate = (names + [None, None])[:2]
    point = editor.point(words)
    device = find(editor, reference)
    if "(" in reference or max(abs(point.x), abs(point.y)) > _FARTHEST:
        return  # Fusion takes such a command and does nothing.
    part = _find_part(editor, name) if name else None
    if part is not None and not _other_gate(editor, part.get("name"), gate):
        raise CommandError(f"Part {name} already exists")
    gates = device.deviceset.findall("gates/gate")
    unasked = [one for one in gates if one.get("addlevel") != "request"]  # a guess
    chosen = next((one for one in gates if one.get("name") == gate), None) if gate else [*unasked, *gates][0]
    if chosen is None:
        raise CommandError(f"{reference} has no gate {gate}")
    editor.change()
    device = copy_device(device, editor.drawing.own_libraries())
    if part is None:
        name = capitals(name) if name else free_name(editor, device)
        part = SubElement(editor.drawing.content.find("parts"), "part", name=name)
        set_device(part, device)
        set_own_value(editor, part)
    instance = SubElement(editor.sheet.find("instances"), "instance", part=part.get("name"), gate=chosen.get("name"))
    put(instance, point)
    if turn.upper() != "R0":
        instance.set("rot", str(Turn.read(turn.upper())))
    connect_pins(Wiring(editor.drawing.content, editor.sheet, editor.yes), instance)


def _other_gate(editor, name, gate):
    """True when the part is there but that gate of it isn't placed yet."""
    instances = editor.drawing.content.iterfind("sheets/sheet/instances/instance")
    placed = [instance for instance in instances if instance.get("part") == name]
    return gate is not None and all(instance.get("gate") != gate for instance in placed)


def set_device(part, device):
    part.set("library", device.library.get("name"))
    part.set("deviceset", device.deviceset.get("name"))
    part.set("device", device.device.get("name"))
    model = device.device.find("package3dinstances/package3dinstance")
    set_or_remove(part, "library_urn", device.library.get("urn"))
    set_or_remove(part, "technology", device.technology or None)
    set_or_remove(part, "package3d_urn", None if model is None else model.get("package3d_urn"))


def set_own_value(editor, part):
    """The one that its device has as an attribute: so in the schematics seen."""
    set_or_remove(part, "value", None)
    set_or_remove(part, "value", Placement(editor.drawing.content).attributes(part).get("VALUE"))


def name(editor, words):
    """NAME 'old' 'new' for a part or a net; NAME 'new' (x y) for what is clicked."""
    texts = [word for word in words if isinstance(word, str)]
    if not texts or not texts[-1]:
        raise CommandError("NAME takes a name")
    renamed = _named(editor, texts[0]) if len(texts) == 2 else _clicked(editor, editor.point(words))
    new = capitals(texts[-1])
    if renamed.tag == "part":
        if _find_part(editor, new) not in (None, renamed):
            raise CommandError(f"Part {new} already exists")
        editor.change()
        rename_part(editor, renamed, new)
        return
    old, kind = renamed.get("name"), renamed.tag
    wiring = Wiring(editor.drawing.content, editor.sheet, editor.yes)
    new = wiring.spelled(new, kind)
    if new != old and new in wiring.names(kind) and not editor.yes(f"Connect {kind} {old} and {new}?"):
        return
    editor.change()
    sheets = editor.sheets() if len(texts) == 2 else [editor.sheet]  # a click means the net of that sheet
    wiring.rename(old, new, kind, sheets)


def _named(editor, name):
    """The part, else the net or bus, of that name."""
    part = _find_part(editor, name)
    if part is not None:
        return part
    for kind in ("net", "bus"):
        for line in editor.drawing.content.iterfind(f"sheets/sheet/*/{kind}"):
            if line.get("name").upper() == name.upper():
                return line
    raise CommandError(f"Unknown name: {name}")


def _clicked(editor, point):
    item = pick(editor, point, ["label", "wire", "instance"])
    if item.kind == "instance":
        return part_named(editor, item.element.get("part"))
    return Wiring(editor.drawing.content, editor.sheet, editor.yes).line_of(item.owner)


def rename_part(editor, part, new):
    """Parts inside modules have names of their own."""
    old = part.get("name")
    for sheet in editor.sheets():
        for element in (*sheet.iter("instance"), *sheet.iter("pinref")):
            if element.get("part") == old:
                element.set("part", new)
    part.set("name", new)


def value(editor, words):
    """VALUE 'R1' '10k'. A device may have a value of its own, which changes only when the user wants it."""
    if len(words) != 2 or not isinstance(words[1], str):
        raise CommandError("VALUE takes a part and its value")
    if editor.drawing.content.find("variantdefs/variantdef[@current='yes']") is not None:
        # As documented; that it says so is a guess.
        raise CommandError("VALUE works only in the default assembly variant")
    part = part_named(editor, words[0])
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
        holder = part_named(editor, owner)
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


def find(editor, reference):
    held = editor.drawing.content.findall("libraries/library")
    device = find_device(reference, held, editor.libraries)
    if device is None:
        raise CommandError(f"Device not found: {reference}")
    return device


def _find_part(editor, name):
    parts = editor.drawing.content.iterfind("parts/part")
    return next((part for part in parts if part.get("name").upper() == name.upper()), None)


def part_named(editor, name):
    part = _find_part(editor, name)
    if part is None:
        raise CommandError(f"Unknown part: {name}")
    return part


def prefix_of(device):
    return device.deviceset.get("prefix") or "U$"


def free_name(editor, device):
    taken = {part.get("name").upper() for part in editor.drawing.content.iterfind("parts/part")}
    names = (f"{prefix_of(device)}{number}" for number in range(1, 1 << 20))
    return next(name for name in names if name.upper() not in taken)


COMMANDS = {
    "ADD": add,
    "ATTRIBUTE": attribute,
    "NAME": name,
    "VALUE": value,
    "VARIANT": variant,
}
