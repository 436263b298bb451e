"""Which product of a component is meant, and what it is bought as.

The variants of a component differ in footprint and pads, its technologies in ratings. Several can share a footprint,
as regulators for 3.3 V and for 5 V do.
"""

import re
from typing import NamedTuple
from xml.etree.ElementTree import Element

from editor_lines import confirmed, quoted
from refusals import the_one
from sch_library import attributes_of, full_device_name
from sch_reading import sfail

# An attribute with one of these words in its name is what a part is ordered by, or who makes or sells it.
_SHOPS = set("ARROW DIGI DIGIKEY DIST FARNELL JLC JLCPCB LCSC MOUSER NEWARK PROD SF SKU STORE STOREFRONT".split())
_ORDERING = _SHOPS | set("MANU MANUFACTURER MF MFG MFR MP MPN PART PARTNUMBER PN".split())
# The whole name, but for the signs between its words.
_NUMBER = re.compile(
    r"(?:(MOUSER|DIGIKEY)|(LCSC|JLC|JLCPCB))(?:PARTNUMBER|PART|PN)?\d?"
    r"|MPN?|(?:MANUFACTURER|MANU|MFR|MFG)?(?:PARTNUMBER|PART|PN)\d?"
)
# Of a component that is called by its value, as 10KOHM and 0.1UF are.
_QUANTITY = re.compile(r"[\d.]+[PNUMKG]?(OHM|F|H)(?![A-Z])", re.IGNORECASE)


class Product(NamedTuple):
    """A variant of a component in one technology."""

    component: str
    variant: Element
    technology: Element  # None in a damaged file

    @property
    def device(self):
        return self.variant.get("name", "")

    @property
    def rating(self):
        return "" if self.technology is None else self.technology.get("name", "")

    @property
    def footprint(self):
        return self.variant.get("package") or ""

    @property
    def full_name(self):
        """In one word, as the editor writes it."""
        return full_device_name(self.component, self.device, self.rating)

    @property
    def attributes(self):
        return {} if self.technology is None else attributes_of(self.technology)

    @property
    def value(self):
        """What Fusion gives a part of it as its value. Generic resistors have a blank there."""
        return self.attributes.get("VALUE", "").strip()

    def attributes_with(self, value):
        """Of a part with this value: without the order numbers when the product has another one."""
        bought = _bought_value(self.component, self.attributes)
        own = not bought or not value or says(value, bought)
        return {name: text for name, text in self.attributes.items() if own or not is_order_number(name)}

    def told(self, value="", numbers=None):
        """As answers name it; `value` and `numbers` are those of a part that has others than the product."""
        return {
            "device": self.device,
            "footprint": self.footprint or "-",
            "value": value or self.value,
            "numbers": order_numbers(self.attributes) if numbers is None else numbers,
        }


def products_of(deviceset):
    return [
        Product(deviceset.get("name"), variant, technology)
        for variant in deviceset.findall("devices/device")
        for technology in variant.findall("technologies/technology") or [None]
    ]


def the_product(deviceset, args, value="", part=None):
    """The one that `device`, `footprint` and the value name, else that of `part`, which is placed already."""
    products = products_of(deviceset)
    name, footprint, device = deviceset.get("name"), str(args.get("footprint") or ""), args.get("device")
    fitting = [one for one in products if footprint.lower() in ("", one.footprint.lower())]
    if not fitting:
        packages = ", ".join(dict.fromkeys(one.footprint or "-" for one in products))
        sfail("unknown_footprint", f"{name} has no variant with package {footprint} (packages: {packages})")
    if device is not None:
        known = ", ".join(repr(one.device) for one in fitting)
        fitting = [one for one in fitting if str(device).lower() in (one.device.lower(), one.full_name.lower())]
        if not fitting:
            sfail("unknown_device", f"{name} has no device {device!r}{' on ' * bool(footprint)}{footprint} ({known})")
    if value and device is None:
        fitting = [one for one in fitting if _as_read(one.value) == _as_read(value)] or fitting
    if part is not None:
        fitting = [one for one in fitting if is_product(part, one)] or fitting
    names = [one.device for one in products]

    def told(product):
        alone = product.device and names.count(product.device) == 1
        return {**product.told(), "device": product.device if alone else product.full_name}

    hint = "Pass `device` as one of these has it; `footprint` alone does where only one is left."
    return the_one("part", f"{name} {footprint}".strip(), fitting, told, hint)


def is_product(part, product):
    """Whether a part of that component is this variant of it, in this technology."""
    has = part.get("device") or "", part.get("technology") or ""
    return [one.lower() for one in has] == [product.device.lower(), product.rating.lower()]


# Order numbers


def order_numbers(attributes):
    """Those of {name: value} that say what to buy."""
    return {name: value for name, value in attributes.items() if value.strip() and is_order_number(name)}


def is_order_number(name):
    return not _ORDERING.isdisjoint(_words(name))


def _words(name):
    return re.split(r"[^A-Z0-9]+", name.upper())


def numbers_lost(has, wanted):
    """{name: number} that a part with the attributes `has` loses when it is given those `wanted`.

    A new number is the part's under whatever name a library has for it: the bill might read the old one under another.
    And another number of the maker's is another product, which the shops' numbers don't buy.
    """
    renewed = set()
    for name, number in wanted.items():
        seller = _seller(name)
        same = (text for other, text in has.items() if text and _seller(other) == seller)
        old = [has[name]] if has.get(name) else list(same)
        if seller and number and not _is_link(number) and old and number not in old:
            renewed.add(seller)
    return {
        name: number
        for name, number in order_numbers(has).items()
        if name not in wanted
        and number not in wanted.values()
        and (_seller(name) in renewed and not _is_link(number) or "MAKER" in renewed and _is_shops(name))
    }


def _seller(name):
    """By whose number an attribute lets a bill order: MAKER, a shop, or None."""
    number = _NUMBER.fullmatch(re.sub("[^A-Z0-9]", "", name.upper()))
    return number and (number[1] or number[2] and "LCSC" or "MAKER")


def _is_shops(name):
    return not _SHOPS.isdisjoint(_words(name))


def _is_link(text):
    return "://" in text


def _bought_value(component, attributes):
    """The value of what a product's order numbers buy, or ""."""
    return attributes.get("VALUE") or (component if _QUANTITY.match(component) else "")


def attributes_after(lib, part, value):
    """{name: value} of a part that gets a new value: order numbers that were given for the old one go."""
    has, product = lib.attributes(part), lib.product_attributes(part)
    own = _bought_value(part.get("deviceset", ""), product)
    old = lib.given_value(part) or own
    if not old or says(value, old) or value and says(old, value):
        return has
    fits = not value or own and says(value, own)
    numbers = order_numbers(product) if fits else {}
    return {name: text for name, text in has.items() if not is_order_number(name)} | numbers


def dropped(has, due):
    """What an answer says of the order numbers that a part loses with these attributes."""
    lost = {name: number for name, number in order_numbers(has).items() if name not in order_numbers(due)}
    return {"numbersDropped": lost} if lost else {}


def says(text, value):
    """Whether the text holds the value, as "10k 1%" holds 10k and "1.10k" doesn't."""
    return re.search(rf"(?<!\w)(?<!\d[.,]){re.escape(_as_read(value))}(?!\w|[.,]\d)", _as_read(text)) is not None


def _as_read(value):
    """People take 10k and "10 kΩ" for the same, and "red" and "Red". But 1m and 1M are worlds apart."""
    text = re.sub("[µμ]", "u", value.strip())
    text = "".join(letter if letter == "m" else letter.upper() for letter in text)
    return re.sub(r"(?<=\d) ?([PNUmKMGR]?)(?:[ΩΩ]|OH[mM]S?|F|H)(?!\w)", r"\1", text)


# Changing


def give(edit, part, value, attributes):
    """Makes them those that the part is to have. What Fusion gives it, and leaves of another product, isn't known."""
    commands = _commands(edit.after.lib, part, value, attributes)
    if commands:
        edit.again(commands)
        if _commands(edit.after.lib, part, value, attributes):
            edit.undo(f"{part} did not read back with the value {value!r} and its product's attributes")


def _commands(lib, part, value, attributes):
    now = lib.parts[part]
    value = value or lib.product_name(now)  # what stands for none
    commands = [] if lib.label(now) == value else [value_command(part, value)]
    return commands + attribute_commands(part, lib.attributes(now), attributes)


def value_command(name, value):
    return confirmed("YES", f"VALUE {quoted(name)} {quoted(value)}")


def attribute_command(owner, name, value):
    """`owner` is a part's quoted name, or * for the whole schematic."""
    return confirmed("YES", f"ATTRIBUTE {owner} {quoted(name)} {quoted(value)}")


def attribute_commands(part, has, due):
    """What makes the attributes {name: value} of a part those that it is to have; an empty one hides the library's."""
    return [
        attribute_command(quoted(part), name, due.get(name, ""))
        for name in sorted(has.keys() | due.keys())
        if has.get(name, "") != due.get(name, "")
    ]
