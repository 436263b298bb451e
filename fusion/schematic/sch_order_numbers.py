"""What a part is bought by, and what its value says. lbr/order_numbers.cpp does the same for libraries.

Order numbers hold as long as a part's new value says nothing new of it. Whoever replaces one of them, or a rating, by
another means another product, which the rest doesn't buy.
"""

import re
from functools import lru_cache

from order_rules import (
    LEFT_OUT,
    MANUFACTURER,
    NOT_FITTED,
    ORDER_NUMBER,
    POWERS,
    QUANTITY,
    QUANTITY_AROUND_LETTER,
    RATING_ATTRIBUTES,
    RATINGS,
    SAME_SHOP,
    SHOP_PAGE,
    SPELLINGS,
)


def is_order_number(name):
    return source_of(name) is not None


def source_of(name):
    """Whose number an attribute holds: MAKER, STORE or a shop, as MOUSER; MOUSER2 is that of a second product.

    None for an attribute that holds no order number.
    """
    known = re.fullmatch(ORDER_NUMBER, _plain(name))
    if not known:
        return None
    shop, store, rank = known.groups()
    if shop:
        return SAME_SHOP.get(shop, shop) + rank
    return ("STORE" if store else "MAKER") + rank


def _plain(name):
    return re.sub("[^A-Z0-9]", "", name.upper())


def order_numbers(attributes):
    """Those of {name: value} that say what to buy."""
    return {name: value for name, value in attributes.items() if value.strip() and is_order_number(name)}


def numbers_by_source(attributes):
    """{(whose, number)}: the same, whatever the attributes are called. Some hold a link to the shop's page."""
    known = set()
    for name, text in order_numbers(attributes).items():
        page = re.search(SHOP_PAGE, text.strip())
        if page or not _is_link(text):
            known.add((source_of(name), (page[1] if page else text.strip()).upper()))
    return known


def goes_with_part(name):
    """Whether another part that takes its place has an attribute of its own there: an order number, or who makes it."""
    return is_order_number(name) or re.fullmatch(MANUFACTURER, _plain(name)) is not None


def numbers_left(numbers, wanted, hold=True):
    """Those that stay when a part is given the attributes `wanted`: all if they hold and none takes another's place.

    Else those that the call names.
    """
    old, new = numbers_by_source(numbers), numbers_by_source(wanted)
    if hold and not any(source in dict(old) for source, _ in new - old):
        return numbers
    return {name: number for name, number in numbers.items() if name in wanted or number in wanted.values()}


def is_other(has, wanted, called):
    """Whether the new VALUE or a new rating says something new of the part."""
    old, new = has.get("VALUE", ""), wanted.get("VALUE", "")
    known = [text for name, text in has.items() if name != "VALUE" and not _is_link(text)]
    is_its_number = new.strip().upper() in (number.strip().upper() for number in order_numbers(has).values())
    return (
        bool(old.strip()) and not is_its_number and says_new(new, old, " ".join([called, *known]))
        or replaces_quantity(ratings_of(wanted), f"{ratings_of(has)} {old} {called}")
        or replaces_quantity(_comment(wanted), f"{_comment(has)} {old}")
    )


def _is_link(text):
    return "://" in text


# Values


def says_new(value, old, known):
    """Whether it says something new of what was called `old`: they may differ in words of the text `known`.

    Quantities and dielectrics may also be left out, but never replaced.
    """
    says, had = _words(value), _words(old)
    new, gone = says - had, had - says
    types_gone = {word for word in gone if _measure(word) is None}
    return bool(says) and (replaces_quantity(value, old) or not new | types_gone <= _words(known))


def replaces_quantity(value, old):
    """Whether a quantity of it takes the place of another one of the same unit."""
    says, had = _words(value), _words(old)
    measures = {_measure(word) for word in had - says} - {None}
    return any(_measure(word) in measures for word in says - had)


def ratings_of(attributes):
    """What they say as a value would: 1% as TOLERANCE, also where its unit is left out."""
    said = []
    for name, text in attributes.items():
        units = [unit for pattern, unit in RATING_ATTRIBUTES.items() if re.fullmatch(pattern, _plain(name))]
        if units:
            text = text.strip()
            said.append(text + units[0] if re.fullmatch(r"[\d./]+", text) else text)
    return " ".join(said)


def _comment(attributes):
    """Some libraries have the value there, others a note."""
    text = attributes.get("COMMENT", "")
    return text if is_quantity(text) else ""


def _measure(word):
    """The unit of a rating, "" for what parts are bought by, as 10k and 100n; None for other words.

    A dielectric or a colour is like one: red in the place of green.
    """
    text, unit = word
    if _is_number(text):
        return unit
    return "word" if re.fullmatch(LEFT_OUT, text) else None


def same_value(one, other):
    """0.1uF, 100nF and 100 nF are one, as are 4k7 and "4.7 kΩ", or "red" and "Red". But 1m and 1M are worlds apart."""
    return _words(one) == _words(other)


def says_all_of(value, other):
    """Whether it says what the other one does, and maybe more: "5V, 1 A" and 5V."""
    return _words(other) <= _words(value)


def may_name_product(text):
    """As 2N2907 and 5 V do. Other words, Boot and SW2, say what a part is for."""
    return any(unit or re.search(r"\d[^\W_]", word) for word, unit in _words(text))


def says_unfitted(value):
    """Whether it says that the part isn't fitted, as "10k DNP" and "820pF(N.C.)"."""
    return any(re.search(pattern, value) for pattern, _ in NOT_FITTED)


def is_quantity(text):
    """Whether it is one with a letter, as 4k7 and "100 nF" are, and nothing else."""
    words, has_letter = _words(text), re.search(r"[^\W\d_]", text) is not None
    return has_letter and bool(words) and all(_is_number(word) for word, _ in words)


def ratings_in(text):
    """{(number, unit)} of the volts, watts, percent ... that it says: 0.0625 of 1/16W, whose 16W is a mere word."""
    text = re.sub(r"\b1/(\d+)(?= ?W\b)", lambda fraction: f"{1 / (int(fraction[1]) or 1):g}", text)
    return {(float(number), unit) for number, unit in _words(text) if unit}


def _is_number(word):
    return re.fullmatch(r"\d[\d.e+-]*", word) is not None


@lru_cache(10000)
def _words(text):
    """{(word, unit)}: quantities as numbers, with the unit of a rating; all else in capitals."""
    for pattern, plain in NOT_FITTED + SPELLINGS:
        text = re.sub(pattern, plain, text)
    letter, point = r"[^\W_]|%", r"(?<!\w)\.(?=\d)|(?<=\d)[.,](?=\d)"
    return frozenset(_word(word.replace(",", ".")) for word in re.findall(f"(?:{letter}|{point})+", text))


def _word(word):
    if split := re.fullmatch(QUANTITY_AROUND_LETTER, word):  # 4k7, 3V3
        word = f"{split[1]}.{split[3]}{split[2]}{split[4]}"
    quantity = re.fullmatch(QUANTITY, word)
    if not quantity:
        return word.upper(), ""
    number, prefix, unit = quantity.groups()
    power = POWERS.get(prefix if prefix == "m" else prefix.upper(), 0)
    unit = unit.upper()
    return f"{float(number) * 10**power:.6g}", unit if unit in RATINGS else ""
