"""Quad packages without leads: pads at the lower edge of all four sides. Lengths are in cm."""

from ElectronicsPackageGenerator.Utilities.boxes import add_box

DEFAULTS = {
    "A": 0.1,  # height
    "b": 0.03,  # width of a pad
    "D": 0.5,
    "E": 0.5,
    "e": 0.05,  # from pad to pad
    "L": 0.05,  # length of a pad
    "DPins": 8,  # on each side along E
    "EPins": 8,  # on each side along D
}
THICKNESS = 0.02  # of the pads, which the body stands on


def runWithInput(params, design):
    size = {**DEFAULTS, **params}
    x, y = size["D"] / 2, size["E"] / 2
    add_box(design, "Body", (-x, -y, THICKNESS), (x, y, size["A"]))
    number = 0
    for across, along, pins in ((x, (1, 0), size["DPins"]), (y, (0, 1), size["EPins"])):
        for edge in (-across, across - size["L"]):
            for pin in range(int(pins)):
                number += 1
                start = (pin - (pins - 1) / 2) * size["e"] - size["b"] / 2
                low, extent = (edge, start), (size["L"], size["b"])
                if along == (0, 1):
                    low, extent = low[::-1], extent[::-1]
                add_box(design, f"Pad{number}", (*low, 0), (low[0] + extent[0], low[1] + extent[1], THICKNESS))
