"""What matters of a part to those who assemble the board: is it fitted, and where does the machine take it.

The modules that are sent to Fusion bring this file along, so it imports nothing of the add-in.
"""

_UNFITTED = ("DNP", "DO NOT POPULATE", "DNF", "DO NOT FIT")
_YES = ("1", "true", "yes", "y", "dnp", "x")


def is_fitted(element, mark):
    """Whether a part of a board is soldered, by its assembly variant and its attributes.

    `mark` is the attribute that keeps it out of one kind of file. eda-checks/fabrication/bom_records.cpp has the same
    rule for the parts of a schematic; tests/support/fitted_parts.json holds the cases for both.
    """
    texts = {one.get("name", "").upper(): one.get("value", "").strip() for one in element.findall("attribute")}
    usable = {name: text.lower() for name, text in texts.items() if text and not text.startswith("=")}
    unfitted = next((usable[name] for name in _UNFITTED if name in usable), "")
    if element.get("populate") == "no" or usable.get("FITTED") == "false":
        return False
    return unfitted not in _YES and usable.get(mark) not in _YES


def middle_of_pads(package):
    """(x, y) in the package: the middle of the box round the centres of its pads; None when it has none.

    Fusion's own placement file has this point, not the part's origin, which may lie anywhere.
    """
    pads = [(float(pad.get("x", 0)), float(pad.get("y", 0))) for pad in package if pad.tag in ("pad", "smd")]
    return tuple((min(side) + max(side)) / 2 for side in zip(*pads)) or None


def table_cell(text):
    """Spreadsheets take what begins so for a formula."""
    return "'" + text if text.startswith(("=", "@")) else text
