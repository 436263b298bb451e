"""What only the library editor knows: ATTRIBUTE."""

from editor.command_line import CommandError


def attribute(editor, words):
    """Shows the table of a component's attributes: one line for each, with its value in every variant."""
    tag, name = editor.edited or ("", "")
    if words or tag != "deviceset":
        raise CommandError("ATTRIBUTE needs a device in the editor")
    deviceset = next(one for one in editor.drawing.content.iter("deviceset") if one.get("name") == name)
    devices = deviceset.findall("devices/device")
    if devices:
        editor.show("Variant Attributes", "\n".join(_lines(name, devices)), ["OK", "Cancel"])


def _lines(name, devices):
    variants = {}
    for device in devices:
        for technology in device.findall("technologies/technology") or [device]:
            full_name = name + device.get("name", "") + (technology.get("name", "") if technology is not device else "")
            variants[full_name] = {one.get("name"): one.get("value", "") for one in technology.iter("attribute")}
    yield "  ".join(["Attribute", *variants])
    for attribute_name in dict.fromkeys(key for values in variants.values() for key in values):
        yield "  ".join([attribute_name, *(values.get(attribute_name, "") for values in variants.values())])


COMMANDS = {"ATTRIBUTE": attribute}
