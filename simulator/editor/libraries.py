"""Libraries: finding a device by the reference that ADD takes, and copying it into a drawing."""

import copy
from pathlib import Path
from typing import NamedTuple
from xml.etree.ElementTree import Element, SubElement

from editor.command_line import CommandError
from editor.drawing import Drawing, UnreadableDrawing
from editor.placement import full_name


class Device(NamedTuple):
    """One variant of a deviceset, in one technology."""

    library: Element
    deviceset: Element
    device: Element
    technology: str


class LibrariesInUse:
    """What USE loaded; all editors of one Fusion share it."""

    def __init__(self):
        self._by_name = {}

    def use(self, path):
        path = Path(path)
        try:
            library = Drawing(path.read_bytes())
        except (OSError, UnreadableDrawing):
            library = None
        if library is None or library.kind != "lbr":
            raise CommandError(f"Can't load library {path}")
        library.content.set("name", path.stem)
        self._by_name[path.stem.lower()] = library.content

    def forget(self):
        self._by_name.clear()

    def find(self, name):
        return self._by_name.get(name.lower())


def find_device(reference, held, in_use):
    """`reference` is deviceset and variant in one word, "@" and the library's name. None when there is no such device.

    A library that the drawing holds (`held`) comes before one in use.
    """
    name, _, library_name = reference.rpartition("@")
    libraries = [library for library in held if library.get("name").lower() == library_name.lower()]
    libraries.append(in_use.find(library_name))
    for library in libraries:
        for device in _devices(library):
            known = full_name(device.deviceset.get("name"), device.device.get("name"), device.technology)
            if known.lower() == name.lower():
                return device
    return None


def find_variant(library, part, name):
    """Of the part's own component, in its technology where there is that; None when it has no such variant."""
    wanted = part.get("deviceset"), name
    variants = [one for one in _devices(library) if (one.deviceset.get("name"), one.device.get("name")) == wanted]
    for device in variants:
        if device.technology == part.get("technology", ""):
            return device
    return variants[0] if variants else None


def copy_device(device, libraries):
    """Puts what the device needs into a drawing's libraries, unless it is there; answers the copied device."""
    if device.library in list(libraries):
        return device
    library = find_library(libraries, device.library)
    if library is None:
        library = SubElement(libraries, "library", device.library.attrib)
    symbols = {gate.get("symbol") for gate in device.deviceset.iter("gate")}
    packages = {variant.get("package") for variant in device.deviceset.iter("device")}
    models = {instance.get("package3d_urn") for instance in device.deviceset.iter("package3dinstance")}
    _copy_named(device.library, library, "packages", packages)
    _copy_named(device.library, library, "packages3d", models, "urn")
    _copy_named(device.library, library, "symbols", symbols)
    _copy_named(device.library, library, "atts", {value.get("name") for value in device.deviceset.iter("att_value")})
    _copy_named(device.library, library, "devicesets", {device.deviceset.get("name")})
    deviceset = _find(library.find("devicesets"), device.deviceset.get("name"))
    held = next((one for one in _devices(library) if _same_device(one, device)), None)
    if held is None:
        raise CommandError(f"{deviceset.get('name')} in the drawing has no such variant: update the library first")
    return held


def find_library(libraries, library):
    """The same one among a drawing's libraries, of which several may have one name: they differ in their urn."""
    same = (one for one in libraries if all(one.get(key) == library.get(key) for key in ("name", "urn")))
    return next(same, None)


def _devices(library):
    for deviceset in [] if library is None else library.iterfind("devicesets/deviceset"):
        for device in deviceset.iterfind("devices/device"):
            names = [technology.get("name") for technology in device.iterfind("att_sets/att_set")]
            yield from (Device(library, deviceset, device, name) for name in names or [""])


def _same_device(one, other):
    return (one.deviceset.get("name"), one.device.get("name"), one.technology) == (
        other.deviceset.get("name"),
        other.device.get("name"),
        other.technology,
    )


def _copy_named(source, target, section, names, key="name"):
    """The elements of that section with these names that the target lacks. EAGLE keeps the sections in this order."""
    wanted = [element for element in source.iterfind(f"{section}/*") if element.get(key) in names]
    if not wanted:
        return
    into = target.find(section)
    if into is None:
        order = ["description", "packages", "packages3d", "symbols", "atts", "devicesets"]
        place = sum(order.index(child.tag) < order.index(section) for child in target if child.tag in order)
        into = Element(section)
        target.insert(place, into)
    known = {element.get(key) for element in into}
    into.extend(copy.deepcopy(element) for element in wanted if element.get(key) not in known)


def _find(elements, name):
    return next((element for element in elements if element.get("name") == name), None)
