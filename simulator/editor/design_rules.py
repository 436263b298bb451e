"""The design rules of a board."""

from editor.command_line import length

_RINGS = ("PadTop", "PadInner", "ViaOuter", "ViaInner")

# What EAGLE starts with, in mm, for the rules that are read here.
_DEFAULTS = {"mdCopperDimension": 1.016, "msDrill": 0.35}
_DEFAULTS |= {f"rlMin{kind}": 0.254 if kind.startswith("Pad") else 0.2032 for kind in _RINGS}
_DEFAULTS |= {f"rlMax{kind}": 0.508 for kind in _RINGS}


def rule(board, name):
    """In mm."""
    for param in board.iterfind("designrules/param"):
        if param.get("name") == name:
            return length(param.get("value"), "mm")
    return _DEFAULTS.get(name, 0.1524)


def copper_round_hole(board, kind, drill, inner):
    """The diameter that the rules give a "Pad" or a "Via": a ring in proportion to the hole, within limits."""
    where = "Inner" if inner else "Top" if kind == "Pad" else "Outer"
    params = {param.get("name"): param.get("value") for param in board.iterfind("designrules/param")}
    ring = max(drill * float(params.get(f"rv{kind}{where}", 0.25)), rule(board, f"rlMin{kind}{where}"))
    return drill + 2 * min(ring, rule(board, f"rlMax{kind}{where}"))
