"""What a product is bought by, and which values mean the same one. lbr/order_numbers.cpp does the same for libraries.

VALUE, the maker's number and the shops' numbers of a part are one set: whoever replaces one of them by another means
another product, which the rest doesn't buy.
"""

import re

from order_rules import (
    ORDER_NUMBER,
    LEFT_OUT,
    POWERS,
    QUANTITY,
    QUANTITY_AROUND_LETTER,
    RATING_ATTRIBUTES,
    RATINGS,
    SAME_SHOP,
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


def numbers_lost(has, wanted, called):
    """{name: number} that a product loses when it is given the attributes `wanted`.

    `has` are those of now, with the VALUE that it is bought as; what it is `called` can tell its ratings, and what a
    new value leaves out. Whatever was missing is only added, and a new number replaces the old one under whatever name
    a library has for it.
    """
    numbers = order_numbers(has)
    new_numbers = order_numbers(wanted)
    is_other_product = _is_other_value(has, wanted, called) or any(
        _is_other_number(name, number, numbers) for name, number in new_numbers.items()
    )
    if not is_other_product:
        return {}
    return {name: number for name, number in numbers.items() if name not in wanted and number not in wanted.values()}


def _is_other_value(has, wanted, called):
    old, new = _values(has, wanted)
    if not old or not new:
        return False
    return not means_the_same(new, old, called, description("", has))


def description(name, attributes):
    """All that a product says of itself. Links can say anything."""
    return " ".join([name, *(text for text in attributes.values() if not _is_link(text))])


def _is_other_number(name, number, old_numbers):
    """Whether the new number takes the place of another one: of that name, or else from the same source."""
    if name in old_numbers:
        replaced = [old_numbers[name]]
    else:
        replaced = [old for key, old in old_numbers.items() if source_of(key) == source_of(name) and not _is_link(old)]
    known = [old.strip().upper() for old in replaced]
    return bool(replaced) and number.strip().upper() not in known and not _is_link(number)


def _values(has, wanted):
    """The old value and the new one. Some libraries have them as COMMENT, which can also say something else."""
    old, new = has.get("VALUE", "").strip(), wanted.get("VALUE", "").strip()
    old_comment, new_comment = has.get("COMMENT", ""), wanted.get("COMMENT", "")
    comments_are_values = (
        is_quantity(old_comment)
        and is_quantity(new_comment)
        and (not old or same_value(old, old_comment))
        and (not new or same_value(new, old))
    )
    return (old_comment, new_comment) if comments_are_values else (old, new)


def _is_link(text):
    return "://" in text


# Values


def rated_value(value, attributes, known):
    """With the ratings behind it that the attributes have and those `known` don't: 10k 1%, for a TOLERANCE of 1%."""
    new = [_rating(name, text) for name, text in attributes.items() if known.get(name) != text]
    return " ".join(filter(None, [value, *new]))


def _rating(name, text):
    """What an attribute says as a value would, or "": 50V and X7R under any name. Some people leave its unit out."""
    units = [unit for pattern, unit in RATING_ATTRIBUTES.items() if re.fullmatch(pattern, _plain(name))]
    if not units:
        return text if _is_rating(text) else ""
    text = re.sub(r"^1/(?=\d)", "", text.strip())  # the 16W of 1/16W is what names of products have, too
    return text + (units[0] if re.fullmatch(r"[\d.]+", text) else "")


def same_value(one, other):
    """0.1uF, 100nF and 100 nF are one, as are 4k7 and "4.7 kΩ", or "red" and "Red". But 1m and 1M are worlds apart."""
    return _words(one) == _words(other)


def means_the_same(value, old, product="", attributes=""):
    """Whether what was bought as `old` is still right for another value, as for 10k in place of "10k 1%".

    What else differs must be said by the `product`, this text about it: 10uF/25V isn't 10UF-6.3V, nor BAT54S a BAT54.
    Its `attributes` may say what is added, but not what is left out, since they may be those of the old value.
    """
    says, had, known = _words(value), _words(old), _words(product)
    described = had | known | _words(attributes)

    def adds_nothing(word):
        text, unit = word
        if word in had:
            return True
        if _is_number(text) and any(_is_number(other) for other, rated in had if rated == unit):
            return False  # another one in its place
        return word in described or (not unit and any(_is_short_for(text, other) for other, _ in described))

    def can_lack(word):
        text, unit = word
        if word in known or re.fullmatch(LEFT_OUT, text + unit):
            return True
        if any(_is_short_for(text, other) for other, _ in says | known):
            return True
        return not unit and _is_number(text) and any(_is_amount(other) for other in says)  # as 0603 of "10k 0603"

    return all(map(adds_nothing, says)) and (not says or all(map(can_lack, had - says)))


def _is_short_for(type_name, other):
    """As LM358 is for LM358DR, but LM35 isn't."""
    return not _is_number(other) and re.match(re.escape(type_name) + r"(?!(?<=\d)\d)", other) is not None


def says_all_of(value, other):
    """Whether it says what the other one does, and maybe more: "5V, 1 A" and 5V."""
    return _words(other) <= _words(value)


def may_name_product(text):
    """As 2N2907 and 5 V do. Other words, Boot and SW2, say what a part is for."""
    return any(unit or re.search(r"\d[^\W_]", word) for word, unit in _words(text))


def is_quantity(text):
    """Whether it is one with a letter, as 4k7 and "100 nF" are, and nothing else."""
    words, has_letter = _words(text), re.search(r"[^\W\d_]", text) is not None
    return has_letter and bool(words) and all(_is_number(word) for word, _ in words)


def is_value(text):
    """Whether it is what parts are bought by, as 22k and AMS1117-5.0 are, and no note or mere rating."""
    is_type = may_name_product(text) and len(text.split()) == 1
    return (is_quantity(text) or is_type) and not _is_rating(text)


def _is_rating(text):
    """Whether it says nothing else, as "50V X7R"."""
    words = _words(text)
    return bool(words) and all(re.fullmatch(LEFT_OUT, "".join(word)) for word in words)


def ratings_in(text):
    """{(number, unit)} of the volts, watts, percent ... that it says."""
    return {(float(number), unit) for number, unit in _words(text) if unit}


def _is_amount(word):
    """Whether it is a quantity that a part is bought by, and no mere rating of it."""
    return _is_number(word[0]) and not re.fullmatch(LEFT_OUT, "".join(word))


def _is_number(word):
    return re.fullmatch(r"\d[\d.e+-]*", word) is not None


def _words(text):
    """{(word, unit)}: quantities as numbers, with the unit of a rating; all else in capitals."""
    for pattern, plain in SPELLINGS:
        text = re.sub(pattern, plain, text)
    letter, point = r"[^\W_]|%", r"(?<!\w)\.(?=\d)|(?<=\d)[.,](?=\d)"
    return {_word(word.replace(",", ".")) for word in re.findall(f"(?:{letter}|{point})+", text)}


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
