"""What a product is bought by, and which values mean the same one. lbr/order_numbers.cpp does the same for libraries.

VALUE, the maker's number and the shops' numbers of a part are one set: whoever replaces one of them by another means
another product, which the rest doesn't buy.
"""

import re

from order_rules import (
    ORDER_NUMBER,
    POWERS,
    QUANTITY,
    QUANTITY_AROUND_LETTER,
    RATINGS,
    SAME_SHOP,
    SPACE_IN_QUANTITY,
)


def is_order_number(name):
    return _source(name) is not None


def _source(name):
    """Whose number an attribute holds: MAKER, STORE or a shop, as MOUSER; MOUSER2 is that of a second product."""
    known = re.fullmatch(ORDER_NUMBER, re.sub("[^A-Z0-9]", "", name.upper()))
    return known and (SAME_SHOP.get(known[1], known[1]) or known[2] and "STORE" or "MAKER") + known[3]


def order_numbers(attributes):
    """Those of {name: value} that say what to buy."""
    return {name: value for name, value in attributes.items() if value.strip() and is_order_number(name)}


def numbers_lost(has, wanted, called=""):
    """{name: number} that a product loses when it is given the attributes `wanted`.

    `has` are those of now, with the VALUE that it is bought as; what it is `called` can tell its ratings. Whatever was
    missing is only added, and a new number replaces the old one under whatever name a library has for it.
    """
    old, new = _values(has, wanted)
    told = [called, *(text for name, text in has.items() if not is_order_number(name) and not _is_link(text))]
    is_other = bool(old and new) and not means_the_same(new, old, " ".join(told))
    numbers = order_numbers(has)
    for name, number in order_numbers(wanted).items():
        same = [text for other, text in numbers.items() if _source(other) == _source(name) and not _is_link(text)]
        replaced = [numbers[name]] if name in numbers else same
        is_other |= bool(replaced) and number not in replaced and not _is_link(number)
    left = {name: number for name, number in numbers.items() if name not in wanted and number not in wanted.values()}
    return left if is_other else {}


def _values(has, wanted):
    """The old one and the new one. Some libraries have them as COMMENT, which can also say something else."""
    old, new = (each.get("VALUE", "").strip() for each in (has, wanted))
    comments = has.get("COMMENT", ""), wanted.get("COMMENT", "")
    is_value = all(map(is_quantity, comments)) and (not old or same_value(old, comments[0]))
    return comments if is_value and (not new or same_value(new, old)) else (old, new)


def _is_link(text):
    return "://" in text


# Values


def same_value(one, other):
    """0.1uF, 100nF and 100 nF are one, as are 4k7 and "4.7 kΩ", or "red" and "Red". But 1m and 1M are worlds apart."""
    return _words(one) == _words(other)


def means_the_same(value, old, product=""):
    """Whether what was bought as `old` is still right for another value, as 10k is for "10k 1%".

    A rating that is added must be that of the `product`, where this text about it tells one: 10uF/25V isn't 10UF-6.3V.
    """
    new, old, known = _words(value), _words(old), _words(product)
    rated = {unit for _, unit in known if unit}
    return new <= old or old <= new and all(word in known for word in new - old if word[1] in rated)


def is_quantity(text):
    """Whether it is one with a letter, as 4k7 and "100 nF" are, and nothing else."""
    return bool(re.search(r"[^\W\d_]", text)) and all(re.fullmatch(r"\d[\d.e+-]*", word) for word, _ in _words(text))


def _words(text):
    """{(word, unit)}: quantities as numbers, with the unit of a rating; all else in capitals."""
    text = re.sub("[ΩΩ]", "ohm", re.sub("[µμ]", "u", text))
    text = re.sub(SPACE_IN_QUANTITY, r"\1\2", text)
    words = re.findall(r"(?:[^\W_]|%|(?<!\w)\.(?=\d)|(?<=\d)[.,](?=\d))+", text)
    return {_word(word.replace(",", ".")) for word in words}


def _word(word):
    if split := re.fullmatch(QUANTITY_AROUND_LETTER, word):  # 4k7, 3V3
        word = f"{split[1]}.{split[3]}{split[2]}"
    quantity = re.fullmatch(QUANTITY, word)
    if not quantity:
        return word.upper(), ""
    power = POWERS.get(quantity[2] if quantity[2] in "mM" else quantity[2].upper(), 0)
    unit = quantity[3].upper()
    return f"{float(quantity[1]) * 10**power:.6g}", unit if unit in RATINGS else ""
