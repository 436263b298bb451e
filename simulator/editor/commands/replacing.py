"""Another device for a placed part: REPLACE, CHANGE PACKAGE."""

import re

from editor.command_line import CommandError
from editor.commands.parts import find, free_name, part_named, prefix_of, rename_part, set_device, set_own_value
from editor.geometry import same
from editor.libraries import copy_device, find_variant
from editor.placement import Placement
from editor.wiring import Wiring


def replace(editor, words):
    """REPLACE 'R1' 'C-0603@parts': the part stays in its place. `editor.guesses` tells what it keeps besides."""
    if len(words) != 2:
        raise CommandError("REPLACE takes a part and a device")
    part = part_named(editor, words[0])
    device = find(editor, words[1])
    if "(" in words[1]:
        return  # Fusion takes such a command and does nothing.
    editor.change()
    wired = _wired_pins(editor, part)
    device = copy_device(device, editor.drawing.own_libraries())
    old_gates = [gate.get("name") for gate in Placement(editor.drawing.content).deviceset(part).iter("gate")]
    new_gates = [gate.get("name") for gate in device.deviceset.iter("gate")]
    gates = dict(zip(old_gates, new_gates))
    for instance in editor.drawing.content.iterfind("sheets/sheet/instances/instance"):
        if instance.get("part") == part.get("name"):
            instance.set("gate", gates.get(instance.get("gate"), instance.get("gate")))
    set_device(part, device)
    if not editor.guesses.replace_keeps_attributes:
        for attribute in part.findall("attribute"):
            part.remove(attribute)
    if not editor.guesses.replace_keeps_value:
        set_own_value(editor, part)
    _wire_again(editor, part, wired)
    if not re.fullmatch(re.escape(prefix_of(device)) + r"\d+", part.get("name")):
        rename_part(editor, part, free_name(editor, device))


def _wired_pins(editor, part):
    """(sheet, segment, the pin there, its point, its pads) for all pins of the part that are on a net."""
    pads = _pads(editor, part)
    wired = []
    for sheet in editor.sheets():
        wiring = Wiring(editor.drawing.content, sheet, editor.yes)
        pins = wiring.pins()
        for _, segment in wiring.lines():
            for ref in segment.iterfind("pinref"):
                if ref.get("part") == part.get("name"):
                    key = ref.get("gate"), ref.get("pin")
                    wired.append((sheet, segment, ref, pins[part.get("name"), *key], pads.get(key)))
    return wired


def _pads(editor, part):
    """{(gate, pin): its pads} of the part's device"""
    connects = Placement(editor.drawing.content).device(part).iterfind("connects/connect")
    return {(connect.get("gate"), connect.get("pin")): connect.get("pad") for connect in connects}


def _wire_again(editor, part, wired):
    """The pin that stands where the old one was is wired, if the two are alike enough for the test's guess."""
    pads = _pads(editor, part)
    in_common = {
        "place": lambda key, ref, old_pads: True,
        "pin": lambda key, ref, old_pads: key[1] == ref.get("pin"),
        "pad": lambda key, ref, old_pads: pads.get(key) == old_pads,
        "none": lambda key, ref, old_pads: False,
    }[editor.guesses.replace_keeps_wires_by]
    for sheet, segment, ref, old_point, old_pads in wired:
        pins = Wiring(editor.drawing.content, sheet, editor.yes).pins()
        there = [key[1:] for key, point in pins.items() if key[0] == part.get("name") and same(point, old_point)]
        key = next((key for key in there if in_common(key, ref, old_pads)), None)
        if key:
            ref.set("gate", key[0])
            ref.set("pin", key[1])
        else:
            segment.remove(ref)


def change_package(editor, words):
    """CHANGE PACKAGE '-0603' 'R1', or CHANGE PACKAGE R1 -0603: another variant of the same component.

    From memory of EAGLE. Its wires stay; that its value and attributes do is a guess.
    """
    if len(words) != 2 or not all(isinstance(word, str) for word in words):
        raise CommandError("CHANGE PACKAGE takes a variant and a part")
    variant, name = words if words[0].quoted else reversed(words)
    part = part_named(editor, name)
    device = find_variant(Placement(editor.drawing.content).library(part), part, variant)
    if device is None:
        raise CommandError(f"{part.get('deviceset')} has no variant {variant}")
    editor.change()
    set_device(part, device)


COMMANDS = {"REPLACE": replace}
