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
from sch_number_notes import notes_with
from sch_order_numbers import (
    goes_with_part,
    is_other,
    is_quantity,
    numbers_lost,
    numbers_by_source,
    order_numbers,
    ratings_in,
    ratings_of,
    replaces_quantity,
    same_value,
    says_all_of,
)
from sch_reading import sfail

# Of a component that is called by its value, as 10KOHM and 0.1UF are; and of a variant, such as -0806-2.2UH.
_QUANTITY = re.compile(r"[\d.]+[PNU\u00b5MKG]?(?:OHM|F|H)(?![A-Z])", re.IGNORECASE)
_QUANTITY_WITHIN = re.compile(r"(?<![\w.])[\d.]+[PNU\u00b5MK](?:OHM|F|H)(?![A-Z])", re.IGNORECASE)
_WITH_LABELS = "J JP X CN CON CONN P HDR USB S SW BTN KEY PB SJ TP".split()  # connectors, switches, test points
_ANY_WORD = re.compile(r"\D*|(?!.*HZ).{1,5}", re.IGNORECASE)  # crystals may be called X1, too
_NAMED_BY_FORM = ("R", "C", "L", *_WITH_LABELS)
ORDERED_ANEW = (
    "orderedAnew: numbersDropped were for what the part was called before. Where it is still that one, post them back "
    "with fusion_sheet_params; else pass those of the new one, or take another product with fusion_sch_swap_part."
)
# Of which more does no harm. A fuse is bought for its very amperes.
_MORE_WILL_DO = {"C": "V%", "R": "W%", "L": "A%", "FB": "A%"}
_HINT = "Pass `device` as one of these has it; `footprint` alone does where only one is left."


class Product(NamedTuple):
    """A variant of a component in one technology."""

    component: str
    prefix: str
    takes_any_value: bool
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
        """{(number, unit)} of the volts, amperes, watts and percent that its attributes and its variant's name say.

        The latter has them as -1.8V, and -3.3 as in LM1117-3.3. Other bare numbers are lengths, as in AXIAL-0.3.
        """
        named = re.sub(r"^-(\d+\.\d+)(?![\w.])", r"\1V", self.device).replace("-", " ")
        return ratings_in(f"{named} {ratings_of(self.attributes)}")

    @property
    def volts(self):
        return limit(self.limits, "V")

    @property
    def attributes(self):
        return {} if self.technology is None else attributes_of(self.technology)

    @property
    def value(self):
        """What Fusion gives a part of it as its value. Generic resistors have a blank there."""
        return self.attributes.get("VALUE", "").strip()

    @property
    def bought_value(self):
        """The value of what its order numbers buy, or "". Some libraries have it as COMMENT, others only in a name."""
        comment = self.attributes.get("COMMENT", "")
        in_name = _QUANTITY.match(self.component) or _QUANTITY_WITHIN.search(self.device)
        return self.value or (comment if is_quantity(comment) else in_name[0] if in_name else "")

    @property
    def quantities(self):
        """All that its name and attributes tell, as RES_10K_0603 and INDUCTANCE do: 10K."""
        texts = [self.full_name, *(text for name, text in self.attributes.items() if not goes_with_part(name))]
        return " ".join(word for word in re.split(r"[\s_/-]+", " ".join(texts)) if is_quantity(word))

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

    @property
    def names(self):
        """All that tells it from others, in one text: its names, its rating, and its footprint."""
        return " ".join([self.component, self.full_name, self.device, self.form, *_ways_to_write(self.rating)])

    @property
    def form(self):
        """Its footprint, however written."""
        words = re.findall(r"\d+|[^\W\d_]+", self.footprint)
        return "; ".join([self.footprint, "".join(words), *words])  # 0402 M isn't 402 megohms

    @property
    def is_generic(self):
        """A resistor of any value, say: what it is called says what to buy."""
        return self.takes_any_value and self.is_blank

    def buys(self, value, attributes=None):
        """Whether its order numbers hold for a part of that value, with these attributes of its own.

        They do for a "100nF 25V" where the product is for 50 V.
        """
        own = self.not_borne(attributes or {})
        left = re.sub(r"(?:\b1/)?[^\s/,;]+", lambda word: "" if self._bears(word[0]) else word[0], value)
        return self.is_meant_by(value, own) or bool(left.strip()) and self.is_meant_by(left.strip(), own)

    def not_borne(self, attributes):
        """Those that it doesn't meet by a rating of its own."""
        return {name: text for name, text in attributes.items() if not self._bears(ratings_of({name: text}))}

    def _bears(self, text):
        """Whether that says ratings that it has, or more than has."""
        units, ratings = _MORE_WILL_DO.get(self.prefix.upper(), ""), ratings_in(text)
        has = {(limit(self.limits, unit), unit) for _, unit in ratings}
        return bool(ratings) and all(
            unit in units and number is not None and limit(ratings | {(number, unit)}, unit) == number
            for number, unit in has
        )

    def is_meant_by(self, value, attributes=None):
        """Whether a part so called is this very product, with these attributes of its own."""
        if self.is_its_own(value):
            value = ""
        elif self.is_generic:
            return False
        said = {**(attributes or {}), "VALUE": self.telling_words(value)}
        return not is_other(self.attributes | {"VALUE": self.bought_value or self.full_name}, said, self.names)

    def may_be_called(self, value):
        """Whether a part so called is this product: what is nothing by itself may have any value."""
        return self.is_blank or self.is_meant_by(value)

    def is_told_by(self, value, numbers):
        """Whether a part so called, with these order numbers, is no other product: DNP and REG don't say which."""
        librarys = order_numbers(self.attributes)
        has_librarys = bool(librarys) and librarys.items() <= numbers.items()
        is_its_own = not value if numbers else self.is_its_own(value)
        return has_librarys or is_its_own or says_all_of(value, self.bought_value or self.full_name)

    def bought_as(self, value):
        """What the order numbers of a part of that value buy."""
        value = self.bought_value if self.buys(value) else value
        return f"{self.full_name} {value}".strip()

    def telling_words(self, value):
        """The words of a value that tell the product: a connector or switch may be called by any short one."""
        if self.prefix.upper() not in _WITH_LABELS:
            return value
        return " ".join(word for word in value.split() if not _ANY_WORD.fullmatch(re.sub(r"[\W_]", "", word)))

    def says_nothing(self, value):
        """Whether a part is what it was when it is called so: DNP, or what a connector is for."""
        return same_value(self.telling_words(value), "") and not self.is_its_own(value)

    def is_its_own(self, value):
        """Whether that is exactly what the product is called, or its value; none is, too."""
        return not value or self.is_called(value) or same_value(value, self.bought_value or self.full_name)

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

    def attributes_with(self, value, given):
        """Of a new part that is given these: without those of the library's order numbers that buy another one."""
        numbers = order_numbers(self.attributes)
        lost = numbers_lost(numbers, order_numbers(given), "") if self.buys(value, given) else numbers
        return {name: text for name, text in self.attributes.items() if name not in lost} | given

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
        Product(deviceset.get("name"), deviceset.get("prefix", ""), takes_any_value(deviceset), variant, technology)
        for variant in deviceset.findall("devices/device")
        for technology in variant.findall("technologies/technology") or [None]
    ]


def product_of(lib, part):
    """What a part of the schematic is; None when a damaged file lacks it."""
    deviceset = lib.deviceset(part)
    products = [] if deviceset is None else products_of(deviceset)
    return next((one for one in products if is_product(part, one)), None)


def _product_of(lib, part):
    """The same, with all that a damaged file tells."""
    unknown = Product(part.get("deviceset", ""), "", False, Element("device", name=part.get("device", "")), None)
    return product_of(lib, part) or unknown


def the_product(deviceset, args, value, part, ratings=""):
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
        left = [one for one in left if one.footprint == own.footprint] or left  # the board is laid out for that
        own = None
    asked = f"{deviceset.get('name')} {args.get('footprint') or ''}".strip()
    if own is not None and not is_named:
        by_variant = args.get("device") is not None
        left = [one for one in left if one.stands_for(own, by_variant)]
        if not by_variant:
            limits = _limits_said(value, ratings)
            is_rated = deviceset.get("prefix") == "C" and limit(limits, "V") is not None
            left = is_rated and _within(limits, left) or _within(own.limits, left)
        if not left:
            error = f"{asked} has nothing with the rating and value of {part.get('name')}, which is a {own.full_name}."
            hint = "Pass `device` as one of these has it, if the part is to be that other product."
            raise Refused("ambiguous_part", error, candidates=[one.told() for one in fitting], _hint=hint)
    elif not is_named and any(one.volts is not None for one in left):
        left = _within(_limits_said(value, ratings), left) or left
    if part is None and not are_alike(left):
        left = _generic_ones(left, value) or left
    if are_alike(left):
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


def _within(limits, products):
    """Those for that voltage, or of a capacitor those for the next larger one; the one most like it comes first.

    Else those that tell none. Watts and percent mostly follow the footprint.
    """
    volts = limit(limits, "V")
    if volts is not None:
        known = [(one.volts, one.prefix) for one in products if one.volts is not None]
        nearest = min((has for has, prefix in known if has == volts or has > volts and prefix == "C"), default=None)
        products = [one for one in products if one.volts == nearest]
    return sorted(products, key=lambda one: -len(one.limits & limits))


def _limits_said(value, ratings):
    """Of several voltages, as in "5V to 3.3V", nobody knows which one is the product's."""
    limits = ratings_in(value if limit(ratings_in(value), "V") else f"{value} {ratings}")
    return limits if [unit for _, unit in limits].count("V") < 2 else set()


def limit(limits, unit):
    """The strictest one in that unit, or None: the highest one, but for percent."""
    strictest = min if unit == "%" else max
    return strictest((number for number, its_unit in limits if its_unit == unit), default=None)


def _of_value(products, value):
    """Those that the value names, or that have it; else those that it says more of, as 10uF/25V does of 10UF-25V.

    And else those whose numbers buy it, as BZT52C5V1-7-F does a BZT52C5V1.
    """
    if not value:
        return []
    # DNP is a value that says nothing.
    rated = [(one, f"{one.value} {one.rating}") for one in products]
    said = [one for one, has in rated if not same_value(has, "") and says_all_of(value, has)]
    meant = [one for one in products if not same_value(value, "") and one.is_meant_by(value)]
    return (
        [one for one in products if one.is_called(value) or same_value(one.bought_value, value)]
        or [one for one in said if one in meant]
        or said
        or meant
    )


def _generic_ones(products, value):
    """Those for a value that none of them has, as 22uH where the others are for 10uH."""
    return [one for one in products if value and one.is_generic and one.prefix.upper() not in _WITH_LABELS]


def are_alike(products):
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


def meant_value(component, text):
    """The value that a caller means. Reads have 78* as the `comment` of a part without one, which is no value."""
    has_signs = full_device_name(component, "", "") != component
    return "" if has_signs and text.startswith(component) else text


# Order numbers


def attributes_after(lib, part, wanted):
    """{name: text} of a part that is given these attributes; VALUE among them is its value, and no attribute.

    Order numbers hold as long as that says nothing new of the part. Else it has the library's if it is called exactly
    as its product, and none if not.
    """
    product, has, own = _product_of(lib, part), lib.attributes(part), attributes_of(part)
    numbers, of_product = order_numbers(has), order_numbers(product.attributes)
    value = lib.given_value(part)
    new = wanted.get("VALUE", value)
    if new and product.says_nothing(new):
        new = value
    has_librarys = numbers.items() <= of_product.items()
    holds_for = product.buys if has_librarys else product.is_meant_by  # of another number nobody knows more
    was_product = holds_for(value, own) and product.is_told_by(value, numbers)
    is_product = holds_for(new, own | wanted)
    if is_product and (was_product or numbers and has_librarys):
        lost = numbers_lost(numbers, order_numbers(wanted), "")
    else:
        was, known, called = product.telling_words(value), own | numbers, product.form
        if was_product or not was:
            was, known, called = product.full_name, has, product.names
        if was_product:
            was = product.bought_value or ("" if product.is_generic else was)
        says = wanted | {"VALUE": "" if new == value else product.telling_words(new) or product.full_name}
        lost = numbers_lost(known | {"VALUE": was}, says, called)
        is_new_number = not numbers_by_source(wanted) <= numbers_by_source(of_product)
        if is_new_number and bought_otherwise(lib, part):  # for what Fusion calls the part by now
            lost = {name: number for name, number in numbers.items() if name not in wanted}
    left = numbers
    if is_product and not was_product and (lost or not numbers) and product.is_told_by(new, {}):
        left, lost = of_product, numbers_lost(of_product, order_numbers(wanted), "")
    left = {name: number for name, number in left.items() if name not in lost}
    return has | dict.fromkeys(numbers, "") | left | {name: text for name, text in wanted.items() if name != "VALUE"}


def bought_as(lib, part):
    """What its order numbers buy, or "" for a part without any."""
    value = given_otherwise(lib, part).get("value")
    if value is None:
        value = "" if bought_otherwise(lib, part) else lib.given_value(part)
    attributes = lib.attributes(part)
    bought = f"{_product_of(lib, part).bought_as(value)} {ratings_of(attributes)}"
    return bought.strip() if order_numbers(attributes) else ""


def bought_otherwise(lib, part):
    """What a part's order numbers buy if they are the library's, and the part was called something else since, or "".

    Edits here drop such numbers; Fusion's own leave them behind. The part may have them itself, too. Who posted them
    back, which is noted, has only renamed the part, unless that makes a 47k of a 10k. A quantity says nothing of a type
    that tells none.
    """
    product, numbers, value = _product_of(lib, part), order_numbers(lib.attributes(part)), lib.given_value(part)
    typed = product.not_borne({name: text for name, text in attributes_of(part).items() if name != "VALUE"})
    if numbers_lost(product.attributes, typed, product.names).items() & numbers.items():
        ratings = ratings_of(product.attributes)
        return f"{product.bought_value or product.full_name} {ratings}" if ratings else product.full_name
    own, librarys = map(numbers_by_source, (attributes_of(part), product.attributes))
    is_other_quantity = is_quantity(value) and replaces_quantity(value, f"{product.bought_value} {product.quantities}")
    left = [number for _, number in own & librarys if is_other_quantity or number not in lib.noted_numbers]
    if not numbers or product.buys(value) or own and not left:
        return ""
    if is_quantity(value) and not product.rating:
        return product.bought_value or (product.quantities if replaces_quantity(value, product.quantities) else "")
    return product.bought_value or product.full_name


def given_otherwise(lib, part):
    """{value?, footprint?, pads?} that its own order numbers were given for, where they wouldn't have stayed here.

    Whoever changes a part in Fusion itself leaves them behind.
    """
    footprint, told = lib.package(part) or "", {}
    for number in order_numbers(attributes_of(part)).values():
        given = lib.noted_numbers.get(number.strip().upper(), [])
        if given and not any(_keeps_number(lib, part, number, was) for was, _ in given):
            told["value"] = given[-1][0]
        if given and footprint not in [was for _, was in given]:
            told |= {"footprint": given[-1][1], "pads": lib.pads(part, given[-1][1])}
    return told


def _keeps_number(lib, part, number, was):
    """Whether it would still have that one if an edit here had made its value of the old one."""
    old = Element(part.tag, {**part.attrib, "value": was})
    old.extend(part)
    return number in attributes_after(lib, old, {"VALUE": lib.label(part)}).values()


def takes_any_value(deviceset):
    """As a resistor does. 78* names its products by their ratings, whatever else one may call them.

    A TPS63900 is bought by its name, also where a library lets it have values. CONN_10X2 and LED0603 only tell a form.
    """
    if deviceset is None or "*" in deviceset.get("name"):
        return False
    prefix = deviceset.get("prefix", "").upper()
    if deviceset.get("uservalue") != "yes" and prefix not in ("R", "L", "C"):  # not all libraries say it of these
        return False
    is_type = re.search(r"[A-Z]((?!0\d0\d)\d\d|-\d(?![A-Z\d]))", deviceset.get("name").upper())
    return prefix in _NAMED_BY_FORM or not is_type


def dropped(has, due):
    """What an answer says of the order numbers that a part loses with these attributes."""
    lost = {name: number for name, number in order_numbers(has).items() if due.get(name) != number}
    return {"numbersDropped": lost} if lost else {}


# Changing


def give(edit, part, value, attributes):
    """Makes them those that the part is to have. What Fusion gives it, and leaves of another product, isn't known."""
    lib = edit.after.lib
    now = lib.parts[part]
    commands = _commands(lib, part, value, attributes)
    old = edit.before.lib.parts.get(part)
    stayed = set() if old is None else set(attributes_of(old).values())  # and are for what they were given
    known = lib.product_attributes(now)
    own = {name: text for name, text in attributes.items() if known.get(name) != text and text not in stayed}
    commands += note_commands(lib, [(now, value or lib.product_name(now))], own)
    if commands:
        edit.again(commands)
        if _commands(edit.after.lib, part, value, attributes):
            edit.undo(f"{part} did not read back with the value {value!r} and its product's attributes")


def _commands(lib, part, value, attributes):
    now = lib.parts[part]
    value = value or lib.product_name(now)  # what stands for none
    commands = attribute_commands(part, lib.attributes(now), attributes)
    return commands if lib.label(now) == value else [value_command(part, value), *commands]


def note_commands(lib, parts, attributes):
    """Which note for what the order numbers among these attributes are given to the parts [(part, value)]."""
    numbers = [number.strip() for number in order_numbers(attributes).values()]
    given = [[value, lib.package(part) or "", number] for part, value in parts for number in numbers]
    return [attribute_command("*", name, text) for name, text in notes_with(lib.notes, given).items()]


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
