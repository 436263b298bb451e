"""What only the library editor knows: ATTRIBUTE."""

from xml.etree.ElementTree import Element

from editor.command_line import CommandError


def attribute(editor, words):
    """Shows the table of a component's attributes: one line for each, with its value in every variant."""
    tag, name = editor.edited or ("", "")
    if words or tag != "deviceset":
        raise CommandError("ATTRIBUTE needs a device in the editor")
    deviceset = next(one for one in editor.drawing.content.iter("deviceset") if one.get("name") == name)
    if deviceset.find("devices/device") is not None:
        editor.show("Variant Attributes", "\n".join(_lines(deviceset)), ["OK", "Cancel"])


def _lines(deviceset):
    """That a set's value goes before the device's, and that before the deviceset's, is a guess."""
    variants = {}
    for device in deviceset.iterfind("devices/device"):
        shared = deviceset.findall("att_values/att_value") + device.findall("att_values/att_value")
        for technology in device.findall("att_sets/att_set") or [Element("att_set")]:
            full_name = deviceset.get("name") + device.get("name", "") + technology.get("name", "")
            variants[full_name] = {one.get("name"): one.get("value", "") for one in [*shared, *technology]}
    yield "  ".join(["Attribute", *variants])
    for attribute_name in dict.fromkeys(key for values in variants.values() for key in values):
        yield "  ".join([attribute_name, *(values.get(attribute_name, "") for values in variants.values())])


COMMANDS = {"ATTRIBUTE": attribute}
