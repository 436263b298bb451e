"""The board's parts as its bill of materials needs them. Which of them are one line, and what they are called, is the
check engine's business (eda-checks/fabrication/bom.cpp).

    board_bom  -> parts [{designator, value, footprint, params {name: value}, populated, pads [[x, y]], soldered?}],
                  those with pads; of a panel also panel (panel_mark.py)
"""

from collections import defaultdict


def read_bill_parts(board, args):
    """Logos, and fiducial marks and holes without pads, are nothing to buy."""
    pads = defaultdict(list)
    for pad in board.model["pads"]:
        pads[pad["ref"]].append(pad["at"])
    unsoldered = {part["ref"] for part in board.model["components"] if part.get("soldered") is False}
    elements = [one for one in board.content.findall("elements/element") if one.get("name") in pads]
    parts = [_part(one, pads[one.get("name")], one.get("name") in unsoldered) for one in elements]
    panel = board.model.get("panel")
    return {"parts": parts, **({"panel": panel} if panel else {})}


def _part(element, pads, is_bare):
    return {
        "designator": element.get("name"),
        "value": element.get("value", ""),
        "footprint": element.get("package", ""),
        "params": {one.get("name", ""): one.get("value", "") for one in element.findall("attribute")},
        "populated": element.get("populate") != "no",
        "pads": pads,
        **({"soldered": False} if is_bare else {}),
    }
