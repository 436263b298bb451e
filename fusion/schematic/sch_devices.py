"""Devices to place: from a library that the design holds, or from a library file."""

import os
import re
from xml.etree import ElementTree

from eagle_form import parse
from editor_commands import confirmed, quoted
from front_tab import in_front
from refusals import the_one
from sch_device_diff import BoardFacts
from sch_library import device_pins
from sch_products import are_alike, is_product, product_of, products_of, the_product
from sch_reading import sfail
from use_library import use_library

_BRACKETS = re.compile(r"[()]")
# What two versions of a component can differ in, as people call it.
_FACTS = {"footprint": "footprints", "pinPads": "pads on its pins", "pads": "pads"}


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
        """In any letter case, but for two that differ in nothing else; None when there is none.

        Also by what answers call a product of it, 7812T or 7812T@linear, and by that without the variant: 7812.
        """
        name = name.removesuffix(f"@{self.name}")
        exact = [one for one in self.devicesets if one.get("name") == name]
        found = exact or [one for one in self.devicesets if one.get("name").lower() == name.lower()]
        found = found or [one for one in self.devicesets if any(product.is_named(name) for product in products_of(one))]
        return the_one("component", name, found, lambda one: {"symbol": one.get("name")}, "Write it as one of these.")

    def asked_anew(self, args, lib, part):
        """The arguments without what a listed part's row says of its product, where that names another one as well.

        Another component may call its variant on that footprint otherwise.
        Of a part that is gone, the row's `device` and `product` tell which one it was.
        """
        names, deviceset = ("device", "product", "footprint"), self.deviceset(str(args["symbol"]))
        if part is not None:
            old = part.get("device", ""), lib.product_name(part), lib.package(part) or ""
        else:
            products = [] if deviceset is None else products_of(deviceset)
            known = [(one.device, one.full_name, one.footprint) for one in products]
            old = next((one for one in known if one[:2] == (args.get("device"), args.get("product"))), ())
        given = {name for name in names if args.get(name) is not None}
        same = {name for name, text in zip(names, old) if str(args.get(name)).lower() == text.lower()}
        if "product" in given and given - same:
            return {**args, **dict.fromkeys(same)}
        is_other = part is not None and deviceset is not None and deviceset.get("name") != part.get("deviceset")
        if is_other and {"device", "product", "footprint"} <= same:
            if not any(one.device.lower() == old[0].lower() for one in products_of(deviceset)):
                return {**args, "device": None, "product": None}
        return args


def library_source(lib, args):
    """What `library`, else `libraryPath`, names."""
    wanted = str(args.get("library") or args.get("libraryPath") or "")
    if held := [Source(element, wanted) for element in lib.named_libraries(wanted)]:
        return _with_component(held, str(args.get("symbol") or ""))
    if wanted.lower().endswith(".lbr") and os.path.isfile(wanted):
        return Source(library_file(wanted), library_name(wanted), wanted)
    sfail(
        "library_missing",
        f"library is a library this design already holds ({', '.join(lib.library_names)[:300]}) or a .lbr on the "
        f"Fusion machine: {wanted or 'none given'}",
    )


def _with_component(held, symbol):
    """The one that has the component: a design can hold several libraries of one name, each with some of its parts."""
    first, *others = [source for source in held if source.deviceset(symbol) is not None] or held[:1]
    differing = [other for other in others if _facts(other, symbol) != _facts(first, symbol)]

    def told(source):
        return {"library": source.name, "urn": source.element.get("urn")}

    return the_one(
        "library",
        f"{first.name} with {symbol}",
        [first, *differing],
        told,
        "Fusion's commands know a library by its name alone, and these differ in the component: place it in Fusion.",
    )


def _facts(source, symbol):
    """{product: what of it reaches the board}"""
    deviceset = source.deviceset(symbol)
    facts = {}
    for product in products_of(deviceset):
        facts[product.full_name] = vars(BoardFacts(source.element, deviceset, product.variant, product.rating))
    return facts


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


# A design's copy of a library is known by the library's name.
_OR_COPY = "Without a person, copy the .lbr file under a new name, and take the part from that library"


def not_loaded(lib, device):
    """Refuses to go on: Fusion has done nothing. `lib` is the design's own."""
    source, name = device.source, device.product.full_name
    held = [Source(element, source.name).deviceset(device.name) for element in lib.named_libraries(source.name)]
    products = [one.full_name for deviceset in held if deviceset is not None for one in products_of(deviceset)]
    if products and name not in products:
        sfail(
            "library_not_loaded",
            f"Fusion places parts of {source.name} from the copy that the design holds, and that is older than "
            f"{source.path}: its {device.name} has no {name}. Update it in Fusion (Library Manager > Update), then "
            "post this again. fusion_sch_update_from_library tells what differs, and whether the design has it. "
            + _OR_COPY,
        )
    sfail(
        "library_not_loaded",
        f"Fusion did not take the part from {source.path}: USE loaded it without an error but ADD found nothing. Add "
        "the library to the design first (Fusion's Library Manager, or fusion_install_library_bundle for a hub "
        "library), then pass its name as library",
    )


class Device:
    """A product of a component in a library, to be placed. The last four help to tell which (the_product)."""

    def __init__(self, source, args, value, part=None, ratings="", own_footprint=None):
        self.source = source
        symbol = str(args.get("symbol") or "")
        self.deviceset = source.deviceset(symbol)
        if self.deviceset is None:
            names = ", ".join(sorted(one.get("name") for one in source.devicesets))[:300]
            sfail("unknown_device", f"No deviceset {symbol} in {source.name} (devicesets: {names})")
        symbol = symbol.removesuffix(f"@{source.name}")
        if symbol.lower() != self.name.lower() and args.get("device") is None:
            args = {**args, "device": symbol}
        # Whether the call says of what value it is to be, as 10UF and 7812 do, and 78* doesn't.
        self.is_named = args.get("device") is not None or are_alike(products_of(self.deviceset))
        if part is not None and part.get("deviceset", "").lower() != self.name.lower():
            part = None  # one of that name in another library has the same products
        self.product, self.for_other_volts = the_product(self.deviceset, args, value, part, ratings, own_footprint)
        self._typed = self._product_to_type()

    def _product_to_type(self):
        """The one that ADD and REPLACE are given; `commands_after` makes the part the right one.

        They do nothing for a name with parentheses, which CHANGE PACKAGE takes.
        """
        if not _BRACKETS.search(self.product.full_name):
            return self.product
        plain = [one for one in products_of(self.deviceset) if not _BRACKETS.search(one.full_name)]
        for product in plain:
            if product.rating == self.product.rating:
                return product
        sfail(
            "not_supported",
            f"Fusion's ADD and REPLACE take no names with parentheses, such as {self.product.full_name}, and "
            f"{self.name} has no variant without them that could be made this one (plain ones: "
            f"{', '.join(one.full_name for one in plain) or 'none'}). Place it from Fusion's library panel, or use "
            "a library whose variants have plain names",
        )

    @property
    def name(self):
        return self.deviceset.get("name")

    @property
    def footprints(self):
        return [one.get("package") or "-" for one in self.deviceset.findall("devices/device")]

    def told_others(self):
        """What an answer says of those for other voltages, where the call named none."""
        return {"alsoFits": [one.told() for one in self.for_other_volts]} if self.for_other_volts else {}

    @property
    def gates(self):
        """Those that come only on request, as the supply pins of an op amp, are the last."""
        return sorted(self.deviceset.findall("gates/gate"), key=lambda gate: gate.get("addlevel") == "request")

    @property
    def reference(self):
        """What ADD and REPLACE take."""
        return f"{self._typed.full_name}@{self.source.name}"

    @property
    def is_generic(self):
        return self.product.is_generic

    def commands_after(self, name):
        """What makes the part that ADD or REPLACE gave this very variant."""
        if self._typed is self.product:
            return []
        return [confirmed("YES", f"CHANGE PACKAGE {quoted(self.product.device)} {name}")]

    def is_of(self, part):
        """Whether a part of the schematic is this product, of that library."""
        return self.is_component_of(part) and is_product(part, self.product)

    def is_component_of(self, part):
        has = part.get("deviceset", "").lower(), part.get("library", "").lower()
        return has == (self.name.lower(), self.source.name.lower())

    def is_copy_of(self, lib, part):
        """Whether its component is the part's, maybe in another copy of that library, as one with corrected pads."""
        old = product_of(lib, part)
        known = [(one.full_name, one.attributes) for one in products_of(self.deviceset)]
        return (old.full_name, old.attributes) in known or self.is_component_of(part)

    def pins(self):
        return device_pins(self.source.element, self.deviceset, self.product.variant)


def refuse_other_version(edit, name, device):
    """A design that already holds a library of that name can give the part from its own, older copy.

    Other attributes do no harm: the part gets its product's (give).
    """
    lib, source = edit.after.lib, device.source
    part = lib.parts[name]
    library, deviceset, variant = lib.library(part).element, lib.deviceset(part), lib.device(part)
    technology = part.get("technology", "")
    differences = BoardFacts(library, deviceset, variant, technology).differences(
        BoardFacts(source.element, device.deviceset, device.product.variant, technology)
    )
    others = [words for fact, words in _FACTS.items() if fact in differences]
    if _pin_names(device_pins(library, deviceset, variant)) != _pin_names(device.pins()):
        others.insert(0, "pins")
    if others:
        where = source.path or source.name
        edit.undo(
            f"{name} came with other {', other '.join(others)} than {device.name} has in {where}: the design "
            f"holds another version of the library {source.name} (fusion_sch_update_from_library shows the "
            f"differences). Update it in Fusion first: Library Manager > Update. {_OR_COPY}"
        )


def _pin_names(pins):
    return {(pin["gate"], pin["pin"]) for pin in pins}
