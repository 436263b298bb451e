"""The board's parts as its bill of materials needs them. Which of them are one line, and what they are called, is the
check engine's business (eda-checks/fabrication/bom.cpp).

    board_bom  -> parts [{designator, value, footprint, params {name: value}, populated}], those with pads
"""


def read_bill_parts(board, args):
    """Logos, and fiducial marks and holes without pads, are nothing to buy."""
    soldered = {pad["ref"] for pad in board.model["pads"]}
    return {"parts": [_part(one) for one in board.content.findall("elements/element") if one.get("name") in soldered]}


def _part(element):
    return {
        "designator": element.get("name"),
        "value": element.get("value", ""),
        "footprint": element.get("package", ""),
        "params": {one.get("name", ""): one.get("value", "") for one in element.findall("attribute")},
        "populated": element.get("populate") != "no",
    }
