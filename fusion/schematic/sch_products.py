"""Which product of a component is meant, and what it is bought as.

The variants of a component differ in footprint and pads, its technologies in ratings. Several can share a footprint,
as regulators for 3.3 V and for 5 V do.
"""

import re
from typing import NamedTuple
from xml.etree.ElementTree import Element

from editor_commands import confirmed, quoted
from refusals import the_one
from sch_library import attributes_of, full_device_name
from sch_order_numbers import is_quantity, means_the_same, numbers_lost, order_numbers, same_value
from sch_reading import sfail

# Of a component that is called by its value, as 10KOHM and 0.1UF are.
_QUANTITY = re.compile(r"[\d.]+[PNUMKG]?(?:OHM|F|H)(?![A-Z])", re.IGNORECASE)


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
        has = self.attributes | {"VALUE": _bought_value(self.component, self.attributes)}
        lost = numbers_lost(has, {"VALUE": value}, self.full_name)
        return {name: text for name, text in self.attributes.items() if name not in lost}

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
    """The first that `device`, `footprint` and the value name, else that of `part`, which is placed already.

    Where those differ in their own values, as regulators do, the caller is asked.
    """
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
        rated = [one for one in fitting if one.value and means_the_same(value, one.value, one.full_name)]
        fitting = [one for one in fitting if same_value(one.value, value)] or rated or fitting
    if part is not None:
        fitting = [one for one in fitting if is_product(part, one)] or fitting
    values = [one.value for one in fitting if one.value]
    if all(same_value(value, values[0]) for value in values):
        return fitting[0]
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


def attributes_after(lib, part, wanted):
    """{name: text} of a part that is given these attributes; VALUE among them is its value, and no attribute.

    Order numbers of another product go. With the library's own value, the library's are right again.
    """
    has, product, name = lib.attributes(part), lib.product_attributes(part), lib.product_name(part)
    own = _bought_value(part.get("deviceset", ""), product)
    value = lib.given_value(part) or own
    wanted = {**wanted, "VALUE": wanted.get("VALUE", value) or own}
    due = has | {key: text for key, text in wanted.items() if key != "VALUE"}
    due |= dict.fromkeys(numbers_lost(has | {"VALUE": value}, wanted, name), "")
    if means_the_same(wanted["VALUE"], value, name):
        return due
    known = order_numbers(product)
    lost = numbers_lost(product | {"VALUE": own}, wanted, name)
    return due | {key: number for key, number in known.items() if own and key not in lost and key not in wanted}


def _bought_value(component, attributes):
    """The value of what a product's order numbers buy, or "". Some libraries have it as COMMENT."""
    named, comment = _QUANTITY.match(component), attributes.get("COMMENT", "")
    return attributes.get("VALUE", "").strip() or (comment if is_quantity(comment) else named[0] if named else "")


def dropped(has, due):
    """What an answer says of the order numbers that a part loses with these attributes."""
    lost = {name: number for name, number in order_numbers(has).items() if name not in order_numbers(due)}
    return {"numbersDropped": lost} if lost else {}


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
