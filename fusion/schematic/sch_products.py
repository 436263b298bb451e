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
    is_other,
    is_quantity,
    numbers_by_source,
    numbers_left,
    order_numbers,
    ratings_in,
    ratings_of,
    replaces_quantity,
    same_value,
    says_all_of,
)
from sch_reading import sfail

_WITH_LABELS = "J JP X CN CON CONN P HDR USB S SW BTN KEY PB SJ TP".split()  # connectors, switches, test points
_ANY_WORD = re.compile(r"\D*|(?!.*HZ).{1,5}", re.IGNORECASE)  # crystals may be called X1, too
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
    def short_name(self):
        """The same without the variant, as 7812."""
        return full_device_name(self.component, "", self.rating)

    def is_named(self, text):
        return text.lower() in (self.full_name.lower(), self.short_name.lower())

    @property
    def limits(self):
        """{(number, unit)} of the volts, amperes, watts and percent that its attributes and its names say.

        A variant has them as -1.8V, and -3.3 as in LM1117-3.3; 12 of a 7812 is 12V, too. Other bare numbers are
        lengths, as in AXIAL-0.3.
        """
        variant = re.sub(r"^-(\d+\.\d+)(?![\w.])", r"\1V", self.device).replace("-", " ")
        rating = re.sub(r"^[\d.]+$", r"\g<0>V", self.rating)
        return ratings_in(f"{variant} {rating} {ratings_of(self.attributes)}")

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
        """The value of what its order numbers buy, or "".

        Some libraries have it as COMMENT or INDUCTANCE, others only in a name, as 10KOHM and RES_10K_0603.
        """
        comment, texts = self.attributes.get("COMMENT", ""), [ratings_of(self.attributes)]
        if self.prefix.upper() in _MORE_WILL_DO:
            texts += self.component, self.device
        words = [word for word in re.split(r"[\s_/-]+", " ".join(texts)) if is_quantity(word) and not ratings_in(word)]
        return self.value or (comment if is_quantity(comment) else words[0] if words else "")

    @property
    def is_blank(self):
        """Whether it is nothing that one could buy until somebody gives it a value."""
        return not self.bought_value and not order_numbers(self.attributes)

    @property
    def names(self):
        """What people call it: by its value, 1N4148 by its variant, 12V by its rating; 78*T12 in lists of a library."""
        volts = "" if self.volts is None else f"{self.volts:g}V"
        names = [self.full_name, self.short_name, f"{self.component}{self.device}{self.rating}", self.told_by]
        names += self.device.strip("-_ "), self.rating, volts
        return [name for name in names if not same_value(name, "")]

    def is_called(self, text):
        """Whether that is exactly one of its names or order numbers, or nothing."""
        known = [*self.names, *order_numbers(self.attributes).values()]
        return not text or any(same_value(text, name) for name in known)

    @property
    def form(self):
        """Its footprint, however written."""
        words = re.findall(r"\d+|[^\W\d_]+", self.footprint)
        return "; ".join([self.footprint, "".join(words), *words])  # 0402 M isn't 402 megohms

    @property
    def is_generic(self):
        """A resistor of any value, say: what it is called says what to buy."""
        return self.takes_any_value and self.is_blank

    @property
    def told_by(self):
        """What a part's value says if it is this one and no other."""
        return self.bought_value or self.full_name

    def buys(self, value, attributes=None):
        """Whether its order numbers are for a part so called, with these attributes of its own.

        They are where that says nothing new, or asks for less: "100nF 25V" where the product is for 50 V.
        """
        said = {name: text for name, text in (attributes or {}).items() if not self._bears(ratings_of({name: text}))}
        if self.is_generic:
            return True
        if self.is_called(value):
            value = ""
        left = re.sub(r"(?:\b1/)?[^\s/,;]+", lambda word: "" if self._bears(word[0]) else word[0], value)
        said["VALUE"] = self.telling_words(left)
        return not is_other(self.attributes | {"VALUE": self.told_by}, said, " ".join([*self.names, self.form]))

    def _bears(self, text):
        """Whether that says ratings that it has, or more than has."""
        units, ratings = _MORE_WILL_DO.get(self.prefix.upper(), ""), ratings_in(text)
        return bool(ratings) and all(
            unit in units and limit(self.limits, unit) == limit(self.limits | {(number, unit)}, unit)
            for number, unit in ratings
        )

    def telling_words(self, value):
        """The words of a value that tell the product: a connector or switch may be called by any short one."""
        if self.prefix.upper() not in _WITH_LABELS:
            return value
        return " ".join(word for word in value.split() if not _ANY_WORD.fullmatch(re.sub(r"[\W_]", "", word)))

    def _is_told(self, value, numbers):
        """Whether a part so called, with these order numbers, is this one and no other. REG and DNP don't say which."""
        librarys = order_numbers(self.attributes)
        has_librarys = bool(librarys) and librarys.items() <= numbers.items()
        return has_librarys or not self.telling_words(value) or says_all_of(value, self.told_by)

    def attributes_after(self, value, own, wanted):
        """{name: text} of a part of that value, with these attributes of its `own`, that is given others.

        VALUE among them is its new value, and no attribute. Its order numbers stay as long as that says nothing new of
        it. Once it is called as its product again, it has the library's.
        """
        has, new = self.attributes | own, wanted.get("VALUE", value)
        if same_value(self.telling_words(new), "") and not self.is_called(new):
            new = value  # DNP says nothing, nor does what a connector is for
        numbers, librarys = order_numbers(has), order_numbers(self.attributes)
        was_bought, is_bought = self.buys(value, own), self.buys(new, own | wanted)
        is_other_rating = bool(numbers) and is_other(own | {"VALUE": ""}, wanted | {"VALUE": ""}, self.form)
        if is_bought and numbers.items() <= librarys.items():
            hold = not is_other_rating  # than the part's own, where the library tells none
        elif was_bought and not self.is_generic and self._is_told(value, numbers):
            hold = is_bought and not replaces_quantity(new, value)
        else:  # all that is known of the part is what its sheet says
            was = self.telling_words(value) or value or ("" if self.is_generic else self.told_by)
            says = "" if new == value else self.telling_words(new) or self.full_name
            hold = not is_other(own | numbers | {"VALUE": was}, wanted | {"VALUE": says}, self.form)
        left = numbers_left(numbers, wanted, hold)
        if is_bought and not is_other_rating and (left != numbers or not numbers and not was_bought):
            left = numbers_left(librarys, wanted)
        rest = {name: text for name, text in wanted.items() if name != "VALUE"}
        return has | dict.fromkeys(numbers, "") | left | rest

    def stands_for(self, other, by_variant):
        """Whether a part that was the `other` one keeps its rating, and its value unless a variant is named."""
        is_one = self.buys(other.bought_value) or other.buys(self.bought_value)
        return self.rating.lower() == other.rating.lower() and (by_variant or is_one)

    def attributes_with(self, value, given):
        """Of a new part that is given these: without those of the library's order numbers that buy another one."""
        return self.attributes_after("", {}, {"VALUE": value} | given)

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
    """What a part of the schematic is, with all that a damaged file tells."""
    deviceset = lib.deviceset(part)
    known = [] if deviceset is None else products_of(deviceset)
    unknown = Product(part.get("deviceset", ""), "", False, Element("device", name=part.get("device", "")), None)
    return next((one for one in known if is_product(part, one)), unknown)


def the_product(deviceset, args, value, part, ratings="", own_footprint=None):
    """Of those that `device`, `footprint` and the value name: what `part`, if there is one, is already; else the first.

    Those on `own_footprint`, for which the board is laid out, come before the others.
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
    if part is None and value and not are_alike(left):  # 22uH, where the others are for 10uH
        left = [one for one in left if one.is_generic] or left
    if are_alike(left):
        left = sorted(left, key=lambda one: one.footprint != own_footprint)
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
    for signs in "", "-_ ":
        if named := [one for one in found if one.device.strip(signs).lower() == device.strip(signs).lower()]:
            rated = [one for one in named if one.full_name == product]
            return rated or named, bool(rated)
    if named := [one for one in found if one.is_called(device)]:
        return [one for one in named if one.full_name.lower() == device.lower()] or named, True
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
    """Those that the value names; else those whose numbers buy it; else those of which it says more than they have."""
    if same_value(value, ""):  # as DNP
        return [one for one in products if value and one.is_called(value)]
    return (
        [one for one in products if one.is_called(value)]
        or [one for one in products if not one.is_generic and one.buys(value)]
        or [one for one in products if (has := f"{one.value} {one.rating}").strip() and says_all_of(value, has)]
    )


def are_alike(products):
    """Whether they differ neither in their rating nor in their value, where they have one."""
    values = [one.bought_value for one in products if one.bought_value]
    ratings = {one.rating.lower() for one in products}
    return len(ratings) == 1 and all(same_value(value, values[0]) for value in values)


def is_product(part, product):
    """Whether a part of that component is this variant of it, in this technology."""
    has = part.get("device") or "", part.get("technology") or ""
    return [one.lower() for one in has] == [product.device.lower(), product.rating.lower()]


def meant_value(component, text):
    """The value that a caller means. Reads have 78* as the `comment` of a part without one, which is no value."""
    has_signs = full_device_name(component, "", "") != component
    return "" if has_signs and text.startswith(component) else text


# Order numbers


def attributes_after(lib, part, wanted):
    """{name: text} of a part that is given these attributes; VALUE among them is its value, and no attribute."""
    product, value = product_of(lib, part), lib.given_value(part)
    is_new = wanted.get("VALUE", value) != value or numbers_by_source(wanted) - numbers_by_source(product.attributes)
    was = called_when_bought(lib, part) if is_new else value
    return product.attributes_after(was, attributes_of(part), {"VALUE": value} | wanted)


def bought_as(lib, part):
    """What its order numbers buy, or "" for a part without any."""
    product, value, attributes = product_of(lib, part), called_when_bought(lib, part), lib.attributes(part)
    if product.buys(value) and not product.is_generic:
        value = product.bought_value
    bought = product.full_name, value, ratings_of(attributes)
    return " ".join(filter(None, bought)) if order_numbers(attributes) else ""


def called_when_bought(lib, part):
    """The value for which a part has its order numbers: Fusion's own edits leave them behind."""
    value = "" if bought_otherwise(lib, part) else lib.given_value(part)
    return given_otherwise(lib, part).get("value", value)


def bought_otherwise(lib, part):
    """What a part's order numbers buy if they are the library's, and the part was called something else since, or "".

    Edits here drop such numbers; Fusion's own leave them behind. The part may have them itself, too. Who posted them
    back, which is noted, has only renamed the part, unless that makes a 47k of a 10k. A quantity says nothing of a type
    that tells none.
    """
    product, own, value = product_of(lib, part), attributes_of(part), lib.given_value(part)
    librarys, ratings = order_numbers(product.attributes), ratings_of(product.attributes)
    typed = {name: text for name, text in own.items() if name != "VALUE"}
    if librarys.items() & lib.attributes(part).items() - product.attributes_with("", typed).items():
        return f"{product.told_by} {ratings}" if ratings else product.full_name
    known = f"{product.bought_value} {ratings}".strip()
    is_other_quantity = is_quantity(value) and replaces_quantity(value, known)
    numbers = (numbers_by_source(own) or numbers_by_source(lib.attributes(part))) & numbers_by_source(librarys)
    if all(number in lib.noted_numbers and not is_other_quantity for _, number in numbers) or product.buys(value):
        return ""
    if is_other_quantity:
        return known
    return "" if is_quantity(value) and not product.rating + product.bought_value else product.told_by


def given_otherwise(lib, part):
    """{value?, footprint?, pads?} that its own order numbers were given for, where they wouldn't have stayed here.

    Whoever changes a part in Fusion itself leaves them behind.
    """
    footprint, own, told = lib.package(part) or "", attributes_of(part), {}
    numbers = {name: lib.noted_numbers.get(text.strip().upper(), []) for name, text in order_numbers(own).items()}
    for name, given in numbers.items():
        now = []
        for was, _ in given:  # what was given since says nothing of it
            since = [other for other, of_it in numbers.items() if of_it and was not in [value for value, _ in of_it]]
            had = {key: text for key, text in own.items() if key not in since}
            now.append(product_of(lib, part).attributes_after(was, had, {"VALUE": lib.label(part)}))
        if given and not any(own[name] in one.values() for one in now):
            told["value"] = given[-1][0]
        if given and footprint not in [was for _, was in given]:
            told |= {"footprint": given[-1][1], "pads": lib.pads(part, given[-1][1])}
    return told


def takes_any_value(deviceset):
    """As a resistor does, also where its library doesn't say so. Connectors don't, nor 78*, which has ratings.

    A TPS63900 is bought by its name, also where a library lets it have values. LED0603 only tells a form.
    """
    prefix, name = deviceset.get("prefix", "").upper(), deviceset.get("name").upper()
    if "*" in name or prefix in _WITH_LABELS:
        return False
    is_type = re.search(r"[A-Z]((?!0\d0\d)\d\d|-\d(?![A-Z\d]))", name)
    return prefix in ("R", "L", "C") or deviceset.get("uservalue") == "yes" and not is_type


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
    stayed = attributes_of(edit.before.lib.parts.get(part, Element("part"))).values()  # for what they were given
    known = lib.product_attributes(now)
    own = {name: text for name, text in attributes.items() if known.get(name) != text and text not in stayed}
    commands += note_commands(lib, [(now, value or lib.product_name(now), own)])
    if commands:
        edit.again(commands)
        if _commands(edit.after.lib, part, value, attributes):
            edit.undo(f"{part} did not read back with the value {value!r} and its product's attributes")


def _commands(lib, part, value, attributes):
    now = lib.parts[part]
    value = value or lib.product_name(now)  # what stands for none
    commands = attribute_commands(part, lib.attributes(now), attributes)
    return commands if lib.label(now) == value else [value_command(part, value), *commands]


def note_commands(lib, given):
    """Which note for what order numbers are given to parts, [(part, value, attributes)], if any."""
    rows = []
    for part, value, attributes in given:
        if value != lib.product_name(part) or not product_of(lib, part).is_generic:
            rows += [[value, lib.package(part) or "", one.strip()] for one in order_numbers(attributes).values()]
    return [attribute_command("*", name, text) for name, text in notes_with(lib.notes, rows).items()]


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
