"""Which product of a component is meant, and what it is bought as.

A product is one entry of a library: a component in one variant, which has the footprint, and in one rating, which
EAGLE calls its technology. 78* with the variant T and the rating 12 is the 7812T. Several can share a footprint. Other
libraries have the ratings in their variants' names, as 10UF-0805-25V.
"""

import re
from typing import NamedTuple
from xml.etree.ElementTree import Element

from editor_commands import confirmed, quoted
from refusals import Refused, the_one
from sch_library import attributes_of, full_device_name
from sch_order_numbers import (
    description,
    is_quantity,
    is_value,
    may_name_product,
    means_the_same,
    numbers_lost,
    order_numbers,
    rated_value,
    ratings_in,
    same_value,
    says_all_of,
)
from sch_reading import sfail

# Of a component that is called by its value, as 10KOHM and 0.1UF are.
_QUANTITY = re.compile(r"[\d.]+[PNUMKG]?(?:OHM|F|H)(?![A-Z])", re.IGNORECASE)
# Words that tell products apart. Others, such as Boot, say what a part is for.
_KIND = re.compile(
    r"(?<![A-Z])(?:red|green|blue|yellow|orange|amber|white|violet|RGB|NPN|PNP|[NP]MOS|[NP]-?(?:ch|channel|fet)|[NP]TC"
    r"|ADJ(?:ustable)?)(?![A-Z])",
    re.IGNORECASE,
)
# What a connector, switch, jumper or test point is for.
_WITH_LABELS = ("J", "JP", "X", "CN", "CON", "P", "S", "SW", "SJ", "TP")
_NAMED_BY_FORM = ("R", "C", "L", *_WITH_LABELS)
_LABEL = re.compile(r"[+-]?\b(?:\d[\d.]* ?V\d?(?:[AD]C)?|I[23][CS]|RS-?\d{3})\b", re.IGNORECASE)
_HINT = "Pass `device` as one of these has it; `footprint` alone does where only one is left."


class Product(NamedTuple):
    """A variant of a component in one technology."""

    component: str
    prefix: str
    variant: Element
    technology: Element  # None in a damaged file

    @property
    def device(self):
        """The variant's own name, which products of several ratings share."""
        return self.variant.get("name", "")

    @property
    def rating(self):
        return "" if self.technology is None else self.technology.get("name", "")

    @property
    def footprint(self):
        return self.variant.get("package") or ""

    @property
    def full_name(self):
        """In one word, as the editor writes it: what answers call it, and `device` takes."""
        return full_device_name(self.component, self.device, self.rating)

    @property
    def limits(self):
        """{(number, unit)} of the volts, watts and percent in its variant's name: -1.8V, and -3.3 as LM1117-3.3 has it.

        Other bare numbers are lengths, as in AXIAL-0.3.
        """
        return ratings_in(re.sub(r"^-(\d+\.\d+)(?![\w.])", r"\1V", self.device).replace("-", " "))

    @property
    def volts(self):
        """Those that its variant's name says, or None."""
        return _volts(self.limits)

    @property
    def attributes(self):
        return {} if self.technology is None else attributes_of(self.technology)

    @property
    def value(self):
        """What Fusion gives a part of it as its value. Generic resistors have a blank there."""
        return self.attributes.get("VALUE", "").strip()

    @property
    def rated_value(self):
        """What a value must say at least to mean it: 10uF 25V, where 25V is the rating."""
        return f"{self.value} {self.rating}"

    @property
    def bought_value(self):
        """The value of what its order numbers buy, or ""."""
        return _bought_value(self.component, self.attributes)

    @property
    def is_blank(self):
        """Whether it is nothing that one could buy until somebody gives it a value."""
        return not self.bought_value and not order_numbers(self.attributes)

    def has_name(self, text):
        """Whether that is its full name, also as lists of a library write it: 78*T12."""
        return text.lower() in (self.full_name.lower(), f"{self.component}{self.device}{self.rating}".lower())

    def is_named(self, text):
        """The same for its name without the variant, as 7812."""
        return self.has_name(text) or text.lower() == full_device_name(self.component, "", self.rating).lower()

    def is_called(self, text):
        """The same for all that people call it: 1N4148 by its variant, its order numbers.

        And by its rating alone: 12V.
        """
        names = [self.device.strip("-_ "), *order_numbers(self.attributes).values()]
        ratings = _ways_to_write(self.rating)
        if self.volts is not None:
            ratings.append(f"{self.volts:g}V")
        return (
            self.is_named(text)
            or text.lower() in [name.strip().lower() for name in names]
            or any(same_value(text, rating) for rating in ratings)
        )

    def attributes_buy(self, value):
        """Whether they hold for what is called so."""
        said = description("", self.attributes)
        return not same_value(value, "") and means_the_same(value, self.rated_value, self.full_name, said)

    def stands_for(self, other, by_variant):
        """Whether a part that was the `other` one keeps its rating, and its value unless a variant is named."""
        if self.rating.lower() != other.rating.lower():
            return False
        mine, others = self.bought_value, other.bought_value
        if by_variant or same_value(mine, others):
            return True
        if mine and others:
            return False
        return self.is_blank or not is_quantity(mine + others)  # "Green" and nothing are one

    def attributes_with(self, value):
        """Of a part with this value: without the order numbers when the product has another one."""
        has = self.attributes | {"VALUE": self.bought_value or self.full_name}
        called = description(_all_names(self.full_name, self.rating), self.attributes)
        is_name = value in (self.component, self.full_name)
        wanted = {"VALUE": "" if is_name else _without_labels(value, self.prefix, self.footprint)}
        lost = _lost(has, wanted, called, self.full_name, self.prefix)
        return {name: text for name, text in self.attributes.items() if name not in lost}

    def told(self, value="", numbers=None):
        """As answers name it; `value` and `numbers` are those of a part that has others than the product."""
        return {
            "device": self.full_name,
            "footprint": self.footprint or "-",
            "value": value or self.value,
            "numbers": order_numbers(self.attributes) if numbers is None else numbers,
        }


def products_of(deviceset):
    return [
        Product(deviceset.get("name"), deviceset.get("prefix", ""), variant, technology)
        for variant in deviceset.findall("devices/device")
        for technology in variant.findall("technologies/technology") or [None]
    ]


def product_of(lib, part):
    """What a part of the schematic is; None when a damaged file lacks it."""
    deviceset = lib.deviceset(part)
    products = [] if deviceset is None else products_of(deviceset)
    return next((one for one in products if is_product(part, one)), None)


def the_product(deviceset, args, value, part):
    """Of those that `device`, `footprint` and the value name: what `part`, if there is one, is already; else the first.

    A part that gets another footprint keeps its rating and its value; once it is called like another product of the
    component, it is that one. Where none of those that fit has them, or where they differ in either, the caller is
    asked. Answers those for other voltages as well that fit like the first.
    """
    products = products_of(deviceset)
    fitting, is_named = _named_products(deviceset.get("name"), products, args)
    own = None if part is None else next((one for one in products if is_product(part, one)), None)
    value = value or (own and part.get("value")) or ""
    said = _of_value(fitting, value)
    left = said or fitting
    if own in left:
        return own, []
    if said and own is not None and value != deviceset.get("name") and not _of_value([own], value):
        own = None
    asked = f"{deviceset.get('name')} {args.get('footprint') or ''}".strip()
    if own is not None and not is_named:
        by_variant = args.get("device") is not None
        left = [one for one in left if one.stands_for(own, by_variant)]
        if not by_variant:
            limits = _limits_said(value)
            is_rated = deviceset.get("prefix") == "C" and _volts(limits) is not None
            left = is_rated and _within(limits, left, deviceset) or _within(own.limits, left, deviceset)
        if not left:
            error = f"{asked} has nothing with the rating and value of {part.get('name')}, which is a {own.full_name}."
            raise Refused("ambiguous_part", error, candidates=[one.told() for one in fitting], _hint=_HINT)
    elif not is_named and any(one.volts is not None for one in left):
        left = _within(_limits_said(value), left, deviceset) or left
    if part is None and not _are_alike(left):
        left = _generic_ones(left, deviceset, value) or left
    if _are_alike(left):
        others = {one.volts: one for one in reversed(left) if one.volts not in (None, left[0].volts)}
        return left[0], [others[volts] for volts in sorted(others)]
    return the_one("part", asked, left, Product.told, _HINT), []


def _named_products(component, products, args):
    """Those that `footprint` and `device` name, one at least, and whether the latter is more than a variant's name.

    Reads of the schematic have both `device` and `product`: which variant, and in which rating.
    """
    footprint, product = str(args.get("footprint") or ""), args.get("product")
    device = product if args.get("device") is None else args["device"]
    found = [one for one in products if footprint.lower() in ("", one.footprint.lower())]
    if not found:
        packages = ", ".join(dict.fromkeys(one.footprint or "-" for one in products))
        sfail("unknown_footprint", f"{component} has no variant with package {footprint} (packages: {packages})")
    if device is None:
        return found, False
    device = str(device)
    if named := [one for one in found if one.has_name(device)]:
        return named, True
    for signs in "", "-_ ":
        if named := [one for one in found if one.device.strip(signs).lower() == device.strip(signs).lower()]:
            rated = [one for one in named if one.has_name(str(product))]
            return rated or named, bool(rated)
    if named := [one for one in found if one.is_called(device)]:
        return named, True
    where = f" on {footprint}" if footprint else ""
    known = ", ".join(one.full_name for one in found)
    sfail("unknown_device", f"{component} has no device {device!r}{where} ({known})")


def _within(limits, products, deviceset):
    """Those for that voltage, or of a capacitor those for the next larger one; the one most like it comes first.

    Watts and percent mostly follow the footprint.
    """
    volts = _volts(limits)
    if volts is not None:
        is_capacitor, is_generic = deviceset.get("prefix") == "C", takes_any_value(deviceset)
        above = [one.volts for one in products if is_capacitor and (one.volts or 0) > volts]
        same = [one for one in products if one.volts == volts or one.volts is None and is_generic and one.is_blank]
        products = same or [one for one in products if above and one.volts == min(above)]
    return sorted(products, key=lambda one: -len(one.limits & limits))


def _limits_said(value):
    """Of several voltages, as in "5V to 3.3V", nobody knows which one is the product's."""
    limits = ratings_in(value)
    return limits if [unit for _, unit in limits].count("V") < 2 else set()


def _volts(limits):
    return max((number for number, unit in limits if unit == "V"), default=None)


def _of_value(products, value):
    """Those that the value names, or that have it; else those that it says more of, as 10uF/25V does of 10UF-25V.

    And else those whose numbers buy it, as BZT52C5V1-7-F does a BZT52C5V1.
    """
    if not value:
        return []
    # DNP is a value that says nothing.
    said = [one for one in products if not same_value(one.rated_value, "") and says_all_of(value, one.rated_value)]
    return (
        [one for one in products if one.is_called(value) or same_value(one.bought_value, value)]
        or [one for one in said if means_the_same(value, one.rated_value, one.full_name)]
        or said
        or [one for one in products if one.attributes_buy(value)]
    )


def _generic_ones(products, deviceset, value):
    """Those for a value that none of them has, as 22uH where the others are for 10uH."""
    is_of_value = takes_any_value(deviceset) and deviceset.get("prefix", "").upper() not in _WITH_LABELS
    is_of_value = is_of_value and (is_quantity(value) or _KIND.search(value))
    return [one for one in products if is_of_value and one.is_blank]


def _are_alike(products):
    """Whether they differ neither in their rating nor in their value, where they have one."""
    values = [one.bought_value for one in products if one.bought_value]
    ratings = {one.rating.lower() for one in products}
    return len(ratings) == 1 and all(same_value(value, values[0]) for value in values)


def is_product(part, product):
    """Whether a part of that component is this variant of it, in this technology."""
    has = part.get("device") or "", part.get("technology") or ""
    return [one.lower() for one in has] == [product.device.lower(), product.rating.lower()]


def _ways_to_write(rating):
    """12 of a 7812 is 12V, too."""
    is_number = re.fullmatch(r"\d+(\.\d+)?", rating)
    return [rating, f"{rating}V"] if is_number else [rating] if rating else []


def _all_names(name, rating):
    """What tells the ratings of a product of that full name."""
    return " ".join([name, *_ways_to_write(rating)])


def meant_value(component, text):
    """The value that a caller means. Reads have 78* as the `comment` of a part without one, which is no value."""
    has_signs = full_device_name(component, "", "") != component
    return "" if has_signs and text.startswith(component) else text


# Order numbers


def attributes_after(lib, part, wanted):
    """{name: text} of a part that is given these attributes; VALUE among them is its value, and no attribute.

    Order numbers of another product go. With the library's own value, the library's are right again. A new COMMENT that
    is a value, as the bill's column of that name, means another product as well, though the part isn't called so.
    """
    has, of_product, name = lib.attributes(part), lib.product_attributes(part), lib.product_name(part)
    deviceset = lib.deviceset(part)
    names = _all_names(name, part.get("technology") or "")
    product_value = _bought_value(part.get("deviceset", ""), of_product)
    is_generic = takes_any_value(deviceset) and not _has_other_digits(wanted.get("VALUE", ""), name)
    if not product_value and (order_numbers(of_product) or not is_generic):
        product_value = name
    no_value = ("", name, part.get("deviceset"))  # reads have the component's name as the `comment` of such a part
    value = part.get("value", "")
    value = product_value if value in no_value else value
    is_comment = "VALUE" not in wanted and is_value(wanted.get("COMMENT", ""))
    new_value = wanted["COMMENT"] if is_comment else wanted.get("VALUE", value)
    new_value = product_value if new_value in no_value else new_value
    due = has | {key: text for key, text in wanted.items() if key != "VALUE"}
    prefix = "" if deviceset is None else deviceset.get("prefix", "")
    says, said = (_without_labels(text, prefix, lib.package(part)) for text in (new_value, value))
    still_its_own = {key: text for key, text in of_product.items() if has.get(key) == text}
    numbers = order_numbers(has)
    are_of_library = bool(numbers) and numbers.items() <= still_its_own.items()
    # The library's numbers buy its product, whatever somebody has called the part.
    is_its_product = are_of_library or bool(product_value) and _says_purpose(value, prefix)
    bought_as = product_value if is_its_product and new_value != value else value
    # Who gives a number, too, only describes what it buys.
    new = says if order_numbers(wanted) else rated_value(says, due, has)
    known = description(names, still_its_own)
    lost = _lost(has | {"VALUE": bought_as}, wanted | {"VALUE": new}, known, name, prefix)
    if value.strip() and not new_value.strip():
        lost = numbers.keys() - wanted.keys()  # a generic part that is nothing to buy any more
    for key in lost:
        due[key] = ""
    if is_comment:
        return due
    of_product = of_product | {"VALUE": product_value}
    called = description(names, of_product)
    was_other = _lost(of_product, {"VALUE": rated_value(said, has, of_product)}, called, name, prefix)
    is_other = _lost(of_product, wanted | {"VALUE": rated_value(says, due, of_product)}, called, name, prefix)
    for key, number in was_other.items():
        if key not in is_other and key not in wanted and not due.get(key):
            due[key] = number
    return due


def bought_otherwise(lib, part):
    """What a part's order numbers buy if they are the library's, and the part was called something else since, or "".

    Edits here drop such numbers; Fusion's own leave them behind. A quantity says nothing of a type without ratings.
    """
    of_product, name = lib.product_attributes(part), lib.product_name(part)
    numbers, value = order_numbers(lib.attributes(part)), lib.given_value(part)
    says_nothing = is_quantity(value) and not part.get("technology")
    bought = _bought_value(part.get("deviceset", ""), of_product) or ("" if says_nothing else name)
    if not numbers or not numbers.items() <= of_product.items() or not bought or says_all_of(value, bought):
        return ""
    if value == part.get("deviceset"):
        return ""
    prefix = lib.deviceset(part).get("prefix", "")
    said = _without_labels(value, prefix, lib.package(part))
    called = description(_all_names(name, part.get("technology") or ""), of_product)
    return bought if _lost(of_product | {"VALUE": bought}, {"VALUE": said}, called, name, prefix) else ""


def _lost(has, wanted, called, name, prefix):
    """numbers_lost, where words that only say what a part is for say nothing: a switch called Boot is the same switch.

    The VALUE of a product without one is its `name`, to which a new value may add a word, as "5V REG" does to a 7805.
    What is written in one with a type, as ADJ in AMS1117-ADJ, is no such word: it tells the type's products apart.
    """
    old, new = has["VALUE"], wanted["VALUE"]
    if _says_purpose(new, prefix) and not _has_other_digits(new, f"{name} {old}"):
        wanted = {**wanted, "VALUE": old}
    elif old == name:
        words = re.findall(r"(?<!\S)[^\W\d_]{3,}(?!\S)", new)
        called = " ".join([called, *(word for word in words if not _KIND.search(word))])
    return numbers_lost(has, wanted, called)


def _has_other_digits(value, names):
    """As MQ-4 has than MQ-3, and ATMEGA8 than ATMEGA328P: another type of the same family."""
    types = re.findall(r"(?<![^\W_])([^\W\d_]{2,})[-_ ]?(\d+)", value.upper())
    known = [(re.findall(f"{family}[-_ ]?(\\d+)", names.upper()), digits) for family, digits in types]
    return any(others and digits not in others for others, digits in known)


def _says_purpose(value, prefix):
    """As Boot, SW2 and Pull-up do; but no quantity, type or kind. A chip called SHTC3 is one."""
    is_chip = prefix.upper() in ("U", "IC") and re.search(r"[A-Z]{2}\d", value)
    is_product = is_chip or may_name_product(value) or is_quantity(value) or _KIND.search(value)
    return not is_product and not value.strip()[:1].isdigit()


def _without_labels(value, prefix, footprint):
    """What is left of a value once its words for a connector's net are gone, and for the part's footprint, too."""
    if prefix.upper() in _WITH_LABELS:
        return _LABEL.sub("", value).strip()
    footprint = (footprint or "").upper()
    known = [footprint.replace("-", ""), *re.findall(r"[A-Z][^\W_]{2,}", footprint)]
    known += re.findall(r"(?<!\d)\d{4}(?!\d)", footprint)
    words = [word for word in value.split() if word.upper().replace("-", "") not in known]
    return " ".join(words) or value


def takes_any_value(deviceset):
    """As a resistor does. 78* names its products by their ratings, whatever else one may call them.

    A TPS63900 is bought by its name, also where a library lets it have values. CONN_10X2 and LED0603 only tell a form.
    """
    if deviceset is None or deviceset.get("uservalue") != "yes" or "*" in deviceset.get("name"):
        return False
    is_type = re.search(r"[A-Z](?!0\d0\d)\d\d", deviceset.get("name").upper())
    return deviceset.get("prefix", "").upper() in _NAMED_BY_FORM or not is_type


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
