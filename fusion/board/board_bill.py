"""The board's own bill of materials.

    board_bom  outputDir? -> lines [{quantity, designators, value, package, mpn, manufacturer, mouser, digikey, lcsc}],
               excluded (the parts that are left out), files {name: path} when there is a folder to write them to
"""

import csv
import io
import os
import re

from board_parts import is_left_out
from open_design import Refused

# The attributes that hold a part's number, as libraries name them; the first that has a value counts.
_ATTRIBUTES = {
    "mpn": """MPN; Manufacturer Part Number; Manufacturer Part Number 1; Mfr Part #; Mfr. Part Number; MFR PN; MFR_PN;
        MANUFACTURER_PART_NUMBER; MANUFACTURER_PN; Part Number; PartNumber; Part_Number""",
    "manufacturer": "Manufacturer; Manufacturer 1; Manufacturer Name; Mfr; MANUFACTURER_NAME",
    "mouser": "Mouser Part #; Mouser Part Number; Mouser PN; MOUSER_PN; Mouser",
    "digikey": """DigiKey Part #; Digi-Key Part Number; DigiKey Part Number; Digikey PN; DIGIKEY_PN; DigiKey;
        Digi-Key_PN""",
    "lcsc": "LCSC Part #; LCSC; LCSC Part; LCSC_PN; JLCPCB Part #; JLC Part #; JLCPCB",
}
_ATTRIBUTES = {field: [name.strip().upper() for name in names.split(";")] for field, names in _ATTRIBUTES.items()}
_ORDER_NUMBERS = ("lcsc", "mouser", "digikey")

_FILES = {
    "bom.csv": {
        "Quantity": "quantity",
        "Designators": "designators",
        "Value": "value",
        "Package": "package",
        "MPN": "mpn",
        "Manufacturer": "manufacturer",
        "Mouser Part #": "mouser",
        "DigiKey Part #": "digikey",
        "LCSC Part #": "lcsc",
    },
    "bom-jlcpcb.csv": {
        "Comment": "value",
        "Designator": "designators",
        "Footprint": "package",
        "LCSC Part #": "lcsc",
    },
}


def read_bill(board, args):
    fitted, excluded = [], []
    for element in board.content.findall("elements/element"):
        if is_left_out(element, "EXCLUDE_FROM_BOM") or _is_nothing_to_buy(element):
            excluded.append(element.get("name"))
        elif _is_soldered(board, element):
            fitted.append(element)
    lines = _lines(fitted)
    answer = {"lines": lines, "lineCount": len(lines), "excluded": excluded}
    if isinstance(args.get("outputDir"), str):
        answer["files"] = _write_files(args["outputDir"].replace("\\", "/"), lines)
    return answer


def _is_nothing_to_buy(element):
    """Libraries mark plated mounting holes and the like so."""
    return any(
        (attribute.get("name", "").upper(), attribute.get("value", "").upper()) == ("BOM", "EXCLUDE")
        for attribute in element.findall("attribute")
    )


def _is_soldered(board, element):
    """Logos, fiducial marks without pads and holes are nothing to buy."""
    return element.get("name") in {pad["ref"] for pad in board.model["pads"]}


def _lines(elements):
    """One for each part number, or for each value and package where parts have no number."""
    kinds = {}
    for element in elements:
        part = _part(element)
        key = (part["mpn"], part["manufacturer"]) if part["mpn"] else ("", part["value"], part["package"])
        if not part["mpn"] and not part["value"]:  # D1 and Q1 may share a package, and nothing else tells them apart
            key += _in_reading_order(element.get("name"))[:1]
        lines = kinds.setdefault(tuple(text.upper() for text in key), [])
        line = next((line for line in lines if _is_ordered_alike(line, part)), None)
        if line is None:
            line = {"quantity": 0, "designators": [], **part}
            lines.append(line)
        line.update({field: line[field] or part[field] for field in _ORDER_NUMBERS})
        line["quantity"] += 1
        line["designators"].append(element.get("name"))
    lines = [line for lines in kinds.values() for line in lines]
    for line in lines:
        line["designators"].sort(key=_in_reading_order)
    return sorted(lines, key=lambda line: _in_reading_order(line["designators"][0]))


def _part(element):
    attributes = {one.get("name", "").upper(): one.get("value", "").strip() for one in element.findall("attribute")}
    numbers = {
        field: next((attributes[name] for name in names if attributes.get(name)), "")
        for field, names in _ATTRIBUTES.items()
    }
    return {"value": element.get("value", ""), "package": element.get("package", ""), **numbers}


def _is_ordered_alike(line, part):
    """A part number may be a whole series', and two "10uF" of one size may be for 6 V and for 50 V.

    Only a part of the same number, value and package may go without the order number that its line has.
    """
    if any(line[field].upper() != part[field].upper() for field in ("value", "package")):
        return any(part[field] for field in _ORDER_NUMBERS) and _same_order_numbers(line, part, _ORDER_NUMBERS)
    known = [field for field in _ORDER_NUMBERS if not part["mpn"] or (line[field] and part[field])]
    return _same_order_numbers(line, part, known)


def _same_order_numbers(line, part, fields):
    return all(line[field].upper() == part[field].upper() for field in fields)


def _in_reading_order(designator):
    """R2 before R10."""
    prefix, digits, rest = re.fullmatch(r"(\D*)(\d*)(.*)", designator, re.S).groups()
    return (prefix.upper(), int(digits or 0), rest)


def _write_files(folder, lines):
    files = {}
    try:
        os.makedirs(folder, exist_ok=True)
        for name, columns in _FILES.items():
            text = io.StringIO()
            writer = csv.writer(text, lineterminator="\r\n")
            writer.writerow(columns)
            for line in lines:
                row = {**line, "designators": ",".join(line["designators"])}
                writer.writerow(row[field] for field in columns.values())
            files[name] = f"{folder}/{name}"
            with open(files[name], "w", encoding="utf-8", newline="") as file:
                file.write(text.getvalue())
    except OSError as error:
        raise Refused("write_failed", f"Could not write the bill of materials to {folder}: {error.strerror}") from None
    return files
