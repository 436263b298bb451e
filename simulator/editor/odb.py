"""A board as an ODB++ tree. What Fusion calls the step and the layers is a guess."""

from editor import layers
from editor.geometry import signed_area
from editor.plots import Plots, strokes
from editor.shapes import Disc, drills


def files(editor):
    """{path in the tree: text}"""
    board, plots = editor.drawing.content, Plots(editor)
    names = {layers.TOP: "top", layers.bottom(board): "bottom"}
    rows = [("top_silk", "SILK_SCREEN", plots.of([21])), ("top_mask", "SOLDER_MASK", plots.of([29]))]
    for layer in layers.stack(board):
        rows.append((names.get(layer, f"inner_{layer}"), "SIGNAL", plots.of([layer, layers.PADS, layers.VIAS])))
    rows += [("bottom_mask", "SOLDER_MASK", plots.of([30])), ("bottom_silk", "SILK_SCREEN", plots.of([22]))]
    rows.append(("drill", "DRILL", [Disc(hole.centre, hole.diameter / 2, 0) for hole in drills(board)]))
    rows = [(name, kind, found) for name, kind, found in rows if found or kind != "SILK_SCREEN"]
    nets = [f"NET {signal.get('name')}" for signal in board.iterfind("signals/signal")]
    facts = ["ODB_VERSION_MAJOR=8", "ODB_VERSION_MINOR=1", "UNITS=MM", f"PRODUCT_MODEL_NAME={editor.name}"]
    return {
        **{f"steps/pcb/layers/{name}/features": _features(found) for name, _, found in rows},
        "steps/pcb/profile": _features(plots.of([layers.OUTLINE])),
        "steps/pcb/eda/data": "\n".join(["HDR Simulated Fusion", *nets]) + "\n",
        "steps/pcb/stephdr": "UNITS=MM\nX_DATUM=0\nY_DATUM=0\n",
        "matrix/matrix": _matrix(rows),
        "misc/info": "\n".join(facts) + "\n",
    }


def _matrix(rows):
    parts = ["STEP {\n   COL=1\n   NAME=PCB\n}\n"]
    for number, (name, kind, _) in enumerate(rows, 1):
        facts = [f"ROW={number}", "CONTEXT=BOARD", f"TYPE={kind}", f"NAME={name.upper()}", "POLARITY=POSITIVE"]
        parts.append("LAYER {\n" + "".join(f"   {fact}\n" for fact in facts) + "}\n")
    return "\n".join(parts)


def _features(found):
    """Surfaces, lines and round pads; a symbol r250 is round and 0.25 mm wide."""
    symbols, lines = {}, []
    for shape in found:
        if len(shape.points) > 2:
            holes = [line for hole in shape.holes for line in _contour(hole, "H")]
            lines += ["S P 0", *_contour(shape.points, "I"), *holes, "SE"]
        for points in strokes(shape):
            symbol = symbols.setdefault(f"r{max(2 * shape.radius, 0.001) * 1000:g}", len(symbols))
            places = " ".join(map(_place, points))
            lines.append(f"P {places} {symbol} P 0 0" if len(points) == 1 else f"L {places} {symbol} P 0")
    table = [f"${number} {symbol}" for symbol, number in symbols.items()]
    return "\n".join(["UNITS=MM", *table, *lines]) + "\n"


def _contour(ring, kind):
    """An island ("I") runs clockwise, a hole ("H") the other way."""
    ring = ring if (signed_area(ring) < 0) == (kind == "I") else ring[::-1]
    return [f"OB {_place(ring[-1])} {kind}", *(f"OS {_place(corner)}" for corner in ring), "OE"]


def _place(point):
    return f"{point[0]:.4f} {point[1]:.4f}"
