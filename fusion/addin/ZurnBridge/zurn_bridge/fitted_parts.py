"""What matters of a part to those who assemble the board: is it soldered, and is it fitted.

For the add-in and for the modules that are sent to it, which bring this file along.
"""

import re

_UNFITTED = ("DNP", "DO NOT POPULATE", "DNF", "DO NOT FIT")
_YES = ("1", "true", "yes", "y", "dnp", "x")
# Many say it in the value: "10k DNP", "820pF(N.C.)". Of a switch, N.C. says that it is normally closed.
_DNP = re.compile(
    r"(?i)(?:^|[\s(,;/_-])(?:DN[PFIMS]|NO ?POP|NOT (?:FIT(?:TED)?|POPULATED?|PLACED?|MOUNT(?:ED)?)|"
    r"UN(?:FITTED|POPULATED|PLACED|MOUNTED))(?:$|[\s),;/_-])"
)
_AMOUNT_AND_NC = re.compile(
    r"(?i)\d[\d.,]*\s?(?:[pnuµmkgr]\d*(?:[fhΩ]|ohms?)?|[fhΩ]|ohms?)"
    r"(?:[\s(,;/_-]|[\s(,;/_-].*[\s(,;/_-])N\.?C\.?\)?"
)
_NC = re.compile(r"(?i)N\.?C\.?|N/C")
_CAPACITOR_COIL_OR_RESISTOR = re.compile(r"(?i)[CLR]\d.*")
_PASTE_LAYERS = ("31", "32")
_SCREW_MM = 2


def has_solder(package):
    """Whether a part of this footprint is soldered to the board.

    Not so fiducials, test pads, solder jumpers and a card's edge, which get no paste, and single holes for a screw.
    """
    surface = [pad for pad in package if pad.tag == "smd"]
    if surface:
        is_printed = any(shape.get("layer") in _PASTE_LAYERS for shape in package if shape.tag != "text")
        return is_printed or any(pad.get("cream") != "no" for pad in surface)
    drills = [float(pad.get("drill", 0)) for pad in package if pad.tag == "pad"]
    return len(drills) > 1 or any(drill < _SCREW_MM for drill in drills)


def is_fitted(element):
    """Whether a machine places this part of a board, by its assembly variant, its attributes and its value.

    eda-checks/fabrication/bom_records.cpp has the same rule for the parts of a schematic; tests/support/
    fitted_parts.json holds the cases for both.
    """
    texts = {one.get("name", "").upper(): one.get("value", "").strip() for one in element.findall("attribute")}
    usable = {name: text.lower() for name, text in texts.items() if text and not text.startswith("=")}
    unfitted = next((usable[name] for name in _UNFITTED if name in usable), "")
    if element.get("populate") == "no" or usable.get("FITTED") == "false":
        return False
    if _is_unfitted_value(element.get("value", "").strip(), element.get("name", "")):
        return False
    return unfitted not in _YES and usable.get("EXCLUDE_FROM_POS") not in _YES


def _is_unfitted_value(value, designator):
    if _DNP.search(value) or _AMOUNT_AND_NC.fullmatch(value):
        return True
    return bool(_NC.fullmatch(value) and _CAPACITOR_COIL_OR_RESISTOR.fullmatch(designator))
