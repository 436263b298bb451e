"""Small-outline packages: leads stand out at both long sides. Lengths are in cm."""

from ElectronicsPackageGenerator.Utilities.boxes import add_box

DEFAULTS = {
    "A": 0.175,  # height over all
    "A1": 0.025,  # below the body
    "b": 0.051,  # width of a lead
    "D": 0.49,  # length of the body
    "E": 0.6,  # width over the leads
    "E1": 0.39,  # width of the body
    "e": 0.127,  # from lead to lead
    "L": 0.084,  # length of a lead's foot
    "DPins": 8,
}


def runWithInput(params, design):
    size = {**DEFAULTS, **params}
    body, reach = size["E1"] / 2, size["E"] / 2
    add_box(design, "Body", (-body, -size["D"] / 2, size["A1"]), (body, size["D"] / 2, size["A"]))
    in_row = int(size["DPins"]) // 2
    for pin in range(2 * in_row):
        y = (pin % in_row - (in_row - 1) / 2) * size["e"]
        inner, outer = (body, reach) if pin >= in_row else (-reach, -body)
        low, high = (inner, y - size["b"] / 2, 0), (outer, y + size["b"] / 2, size["A"] / 3)
        add_box(design, f"Lead{pin + 1}", low, high)
