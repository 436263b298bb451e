"""Devices to place: from a library that the design holds, or from a library file."""

import os
import re
from xml.etree import ElementTree

from eagle_form import parse
from editor_lines import quoted
from lbr_use import use_library
from open_design import in_front
from sch_device_diff import BoardFacts
from sch_library import device_pins
from sch_reading import sfail


class Source:
    """A library. `path` is None for one that the design holds."""

    def __init__(self, element, name, path=None):
        self.element = element
        self.name = name
        self.path = path

    @property
    def devicesets(self):
        return self.element.findall("devicesets/deviceset")

    def deviceset(self, name):
        """In any letter case; None when there is none."""
        return {one.get("name").lower(): one for one in self.devicesets}.get(name.lower())


def library_source(lib, args):
    """What `library`, else `libraryPath`, names."""
    wanted = str(args.get("library") or args.get("libraryPath") or "")
    # A design can hold several libraries of one name, each with some of its parts.
    if held := [Source(element, wanted) for element in lib.named_libraries(wanted)]:
        return next((one for one in held if one.deviceset(str(args.get("symbol") or "")) is not None), held[0])
    if wanted.lower().endswith(".lbr") and os.path.isfile(wanted):
        return Source(library_file(wanted), library_name(wanted), wanted)
    sfail(
        "library_missing",
        f"library is a library this design already holds ({', '.join(lib.library_names)[:300]}) or a .lbr on the "
        f"Fusion machine: {wanted or 'none given'}",
    )


def library_name(path):
    """What a design calls the library of that file."""
    return os.path.splitext(os.path.basename(path.replace("\\", "/")))[0]


def library_file(path):
    """The library element of a .lbr file."""
    try:
        with open(path, "rb") as file:
            library = parse(file.read()).find("drawing/library")
    except (OSError, ElementTree.ParseError, ValueError, LookupError) as error:
        sfail("library_unreadable", f"{path}: {error}")
    if library is None:
        sfail("library_unreadable", f"{path} holds no library")
    return library


def load(app, document, source):
    """Makes a library file known to the editor's ADD and REPLACE."""
    if not source.path:
        return
    try:
        with in_front(app, document):
            use_library(app, source.path)
    except RuntimeError as error:
        code, _, reason = str(error).partition(": ")
        if code == "library_not_writable":
            sfail(code, reason)
        sfail("library_not_loaded", str(error))


def not_loaded(source):
    sfail(
        "library_not_loaded",
        f"Fusion did not take the part from {source.path}: USE loaded it without an error but ADD found nothing. Add "
        "the library to the design first (Fusion's Library Manager, or fusion_install_library_bundle for a hub "
        "library), then pass its name as library",
    )


class Device:
    """A variant of a deviceset: the one with the package `footprint`, else the first."""

    def __init__(self, source, args):
        self.source = source
        symbol, footprint = str(args.get("symbol") or ""), str(args.get("footprint") or "")
        self.deviceset = source.deviceset(symbol)
        if self.deviceset is None:
            names = ", ".join(sorted(one.get("name") for one in source.devicesets))[:300]
            sfail("unknown_device", f"No deviceset {symbol} in {source.name} (devicesets: {names})")
        self.variants = self.deviceset.findall("devices/device")
        fitting = [one for one in self.variants if not footprint or one.get("package", "").lower() == footprint.lower()]
        if not fitting:
            packages = ", ".join(self.footprints)
            sfail("unknown_footprint", f"{symbol} has no variant with package {footprint} (packages: {packages})")
        self.variant = fitting[0]
        self._refuse_parentheses()

    def _refuse_parentheses(self):
        if not re.search(r"[()]", self.reference):
            return
        plain = [quoted(one.get("name", "")) for one in self.variants if not re.search(r"[()]", self._full_name(one))]
        sfail(
            "not_supported",
            f"Fusion's ADD/REPLACE text command cannot take the variant {quoted(self.variant.get('name', ''))} of "
            f"{self.name} (parentheses in the name); variants it can take: {', '.join(plain) or 'none'}. Place that "
            "one from Fusion's library panel, or use a library whose variants have plain names",
        )

    @property
    def name(self):
        return self.deviceset.get("name")

    @property
    def footprints(self):
        return [one.get("package") or "-" for one in self.variants]

    @property
    def gates(self):
        return self.deviceset.findall("gates/gate")

    @property
    def full_name(self):
        """Deviceset and variant in one word, as the editor writes it."""
        return self._full_name(self.variant)

    def _full_name(self, variant):
        technology = variant.find("technologies/technology")
        name = self.name
        # "*" stands for the technology and "?" for the variant; without the sign it comes at the end.
        for sign, value in (
            ("*", "" if technology is None else technology.get("name", "")),
            ("?", variant.get("name", "")),
        ):
            name = name.replace(sign, value) if sign in name else name + value
        return name

    @property
    def reference(self):
        """What ADD and REPLACE take."""
        return f"{self.full_name}@{self.source.name}"

    def pins(self):
        return device_pins(self.source.element, self.deviceset, self.variant)


def refuse_other_version(edit, name, device):
    """A design that already holds a library of that name can give the part from its own, older copy."""
    lib, source = edit.after.lib, device.source
    part = lib.parts[name]
    library, deviceset, variant = lib.library(part).element, lib.deviceset(part), lib.device(part)
    technology = part.get("technology", "")
    differences = BoardFacts(library, deviceset, variant, technology).differences(
        BoardFacts(source.element, device.deviceset, device.variant, technology)
    )
    others = [words for fact, words in _FACTS.items() if fact in differences]
    if _pin_names(device_pins(library, deviceset, variant)) != _pin_names(device.pins()):
        others.insert(0, "pins")
    if others:
        where = source.path or source.name
        edit.undo(
            f"{name} came with other {', other '.join(others)} than {device.name} has in {where}: the design "
            f"holds another version of the library {source.name} (fusion_sch_update_from_library shows the "
            "differences). Update it in Fusion first: Library Manager > Update"
        )


_FACTS = {"footprint": "footprints", "pinPads": "pads on its pins", "pads": "pads", "attributes": "attributes"}


def _pin_names(pins):
    return {(pin["gate"], pin["pin"]) for pin in pins}
