"""Chip resistors and capacitors: a body between two terminals. Lengths are in cm."""

from ElectronicsPackageGenerator.Utilities.boxes import add_box

DEFAULTS = {"D": 0.16, "E": 0.08, "A": 0.045, "L": 0.03}  # length, width, height, length of a terminal


def runWithInput(params, design):
    length, width, height, terminal = ({**DEFAULTS, **params}[name] for name in "DEAL")
    end, side = length / 2, width / 2
    add_box(design, "Body", (terminal - end, -side, 0), (end - terminal, side, height))
    add_box(design, "Terminal1", (-end, -side, 0), (terminal - end, side, height))
    add_box(design, "Terminal2", (end - terminal, -side, 0), (end, side, height))
