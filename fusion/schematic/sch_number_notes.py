"""What order numbers were given for on the sheets: Fusion's own VALUE, and its other ways to make a part another one,
leave them behind.

The schematic notes it in attributes of its own, which no part, board or bill has. A note is by number: copied parts
have it, too, and who types a new value with a new number is asked nothing. What is noted is spread over several
attributes, as nobody knows how long a text may be that is typed into Fusion.
"""

import json

_NAME = "ZURN_NUMBERS_"
_ATTRIBUTES = 16


def is_note(name):
    return name.startswith(_NAME)


def noted(attributes):
    """{number in capitals: [(value, footprint)]}: all that it was given for."""
    given = {}
    for name, text in attributes.items():
        for value, footprint, number in _rows(text) if is_note(name) else []:
            given.setdefault(number.upper(), []).append((value, footprint))
    return given


def notes_with(attributes, given):
    """{name: text} of the notes that become others with these [value, footprint, number]."""
    notes = {}
    for row in given:
        name = f"{_NAME}{sum(row[0].encode()) % _ATTRIBUTES}"
        rows = notes.setdefault(name, _rows(attributes.get(name, "")))
        if row not in rows:
            rows.append(row)
    texts = {name: json.dumps(rows, ensure_ascii=False, separators=(",", ":")) for name, rows in notes.items()}
    return {name: text for name, text in texts.items() if text != attributes.get(name)}


def _rows(text):
    try:
        return json.loads(text)
    except ValueError:  # emptied by hand
        return []
