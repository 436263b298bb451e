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


def the_product(deviceset, args, value, part):
    """Of those that `device`, `footprint` and the value name: what `part`, if there is one, is already; else the first.

    Where those differ in their own values, as regulators do, the caller is asked.
    """
    products = products_of(deviceset)
    fitting = _named_products(deviceset.get("name"), products, args)
    if value and args.get("device") is None:
        rated = [one for one in fitting if one.value and means_the_same(value, one.value, one.full_name)]
        fitting = [one for one in fitting if same_value(one.value, value)] or rated or fitting
    if part is not None:
        fitting = [one for one in fitting if is_product(part, one)] or fitting
    values = [one.value for one in fitting if one.value]
    if all(same_value(value, values[0]) for value in values):
        return fitting[0]
    devices = [one.device for one in products]

    def told(product):
        names_it_alone = product.device and devices.count(product.device) == 1
        return {**product.told(), "device": product.device if names_it_alone else product.full_name}

    asked = f"{deviceset.get('name')} {args.get('footprint') or ''}".strip()
    hint = "Pass `device` as one of these has it; `footprint` alone does where only one is left."
    return the_one("part", asked, fitting, told, hint)


def _named_products(component, products, args):
    """Those that `footprint` and `device` name, one at least; without either, all."""
    footprint, device = str(args.get("footprint") or ""), args.get("device")
    found = [one for one in products if footprint.lower() in ("", one.footprint.lower())]
    if not found:
        packages = ", ".join(dict.fromkeys(one.footprint or "-" for one in products))
        sfail("unknown_footprint", f"{component} has no variant with package {footprint} (packages: {packages})")
    if device is None:
        return found
    named = [one for one in found if str(device).lower() in (one.device.lower(), one.full_name.lower())]
    if not named:
        where = f" on {footprint}" if footprint else ""
        known = ", ".join(repr(one.device) for one in found)
        sfail("unknown_device", f"{component} has no device {device!r}{where} ({known})")
    return named


def is_product(part, product):
    """Whether a part of that component is this variant of it, in this technology."""
    has = part.get("device") or "", part.get("technology") or ""
    return [one.lower() for one in has] == [product.device.lower(), product.rating.lower()]


# Order numbers


def attributes_after(lib, part, wanted):
    """{name: text} of a part that is given these attributes; VALUE among them is its value, and no attribute.

    Order numbers of another product go. With the library's own value, the library's are right again.
    """
    has, of_product, name = lib.attributes(part), lib.product_attributes(part), lib.product_name(part)
    product_value = _bought_value(part.get("deviceset", ""), of_product)
    value = lib.given_value(part) or product_value
    new_value = wanted.get("VALUE", value) or product_value
    wanted = {**wanted, "VALUE": new_value}
    due = has | {key: text for key, text in wanted.items() if key != "VALUE"}
    for key in numbers_lost(has | {"VALUE": value}, wanted, name):
        due[key] = ""
    if product_value and not means_the_same(new_value, value, name):
        lost = numbers_lost(of_product | {"VALUE": product_value}, wanted, name)
        for key, number in order_numbers(of_product).items():
            if key not in lost and key not in wanted:
                due[key] = number
    return due


def _bought_value(component, attributes):
    """The value of what a product's order numbers buy, or "".

    Some libraries have it as COMMENT, others only in the component's name.
    """
    value, comment = attributes.get("VALUE", "").strip(), attributes.get("COMMENT", "")
    if value:
        return value
    if is_quantity(comment):
        return comment
    in_name = _QUANTITY.match(component)
    return in_name[0] if in_name else ""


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
    commands = attribute_commands(part, lib.attributes(now), attributes)
    return commands if lib.label(now) == value else [value_command(part, value), *commands]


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
