"""Chip resistors and capacitors: a body between two terminals. Lengths are in cm."""

from ElectronicsPackageGenerator.Utilities.boxes import add_box

DEFAULTS = {
    "A": 0.045,  # height
    "D": 0.16,  # length
    "E": 0.08,  # width
    "L": 0.03,  # length of a terminal
}


def runWithInput(params, design):
    size = {**DEFAULTS, **params}
    end, side = size["D"] / 2, size["E"] / 2
    height, terminal = size["A"], size["L"]
    add_box(design, "Body", (terminal - end, -side, 0), (end - terminal, side, height))
    add_box(design, "Terminal1", (-end, -side, 0), (terminal - end, side, height))
    add_box(design, "Terminal2", (end - terminal, -side, 0), (end, side, height))
