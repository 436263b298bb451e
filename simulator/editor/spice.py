"""The design as a SPICE netlist, by the mapping that a part's deviceset carries."""

from editor.placement import Placement


def netlist(schematic):
    """One line for each part. A part without a mapping stands there with a "_" in front, as a remark."""
    placement = Placement(schematic)
    nets = {}
    for net in schematic.iterfind("sheets/sheet/nets/net"):
        for pin in net.iter("pinref"):
            nets[pin.get("part"), pin.get("gate"), pin.get("pin")] = _node(net.get("name"))
    lines = ["* Written by the simulated Fusion."]
    models = {}
    for name, part in placement.parts.items():
        spice = placement.deviceset(part).find("spice")
        is_drawn_only = spice is None and placement.device(part).get("package") is None
        if is_drawn_only or placement.supplies(part):
            continue
        if spice is None:
            pins = [node for (owner, _, _), node in nets.items() if owner == name]
            lines.append(" ".join([f"_{name}", *pins, part.get("value") or ""]).strip())
            continue
        mapping, model = spice.find("pinmapping"), spice.find("model")
        pins = sorted(mapping.iterfind("pinmap"), key=lambda pin: int(pin.get("pinorder")))
        nodes = [nets.get((name, pin.get("gate"), pin.get("pin")), f"NC_{name}_{pin.get('pin')}") for pin in pins]
        prefix = mapping.get("spiceprefix")
        value = part.get("value") or "0"
        if model is not None and model.get("name"):
            models[model.get("name")] = model.text or ""
            value = model.get("name")
        lines.append(" ".join([f"{prefix}_{name}", *nodes, value]))
    return "\n".join([*lines, *(text.strip() for text in models.values()), ".end"]) + "\n"


def _node(net):
    return "0" if net.upper() in ("GND", "0") else net
