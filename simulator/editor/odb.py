"""Writes a board as an ODB++ tree."""

from editor.shapes import Disc, Line, drills, shapes

# Layers of the board -> name and type in the product's matrix, from the top down.
_LAYERS = {
    21: ("top_silk", "SILK_SCREEN"),
    29: ("top_mask", "SOLDER_MASK"),
    1: ("top", "SIGNAL"),
    **{number: (f"inner_{number}", "SIGNAL") for number in range(2, 16)},
    16: ("bottom", "SIGNAL"),
    30: ("bottom_mask", "SOLDER_MASK"),
    22: ("bottom_silk", "SILK_SCREEN"),
}


def write(editor, folder, layers):
    """`layers` answers the shapes on some layers of the board, pads included."""
    board = editor.drawing.content
    step = folder / "steps/pcb"
    used = {shape.layer for shape in shapes(editor)} | {1, 16, 29, 30}
    rows = []
    for number, (name, kind) in _LAYERS.items():
        if number in used:
            rows.append((name, kind))
            numbers = [number, 17, 18] if kind == "SIGNAL" else [number]
            _write(step / f"layers/{name}/features", _features(layers(editor, numbers)))
    rows.append(("drill", "DRILL"))
    holes = [Disc(centre, diameter / 2, 0) for centre, diameter, _ in drills(board)]
    _write(step / "layers/drill/features", _features(holes))
    _write(step / "profile", _features([shape for shape in shapes(editor) if shape.layer == 20]))
    nets = [f"NET {signal.get('name')}" for signal in board.iterfind("signals/signal")]
    _write(step / "eda/data", "\n".join(["HDR Simulated Fusion", *nets]) + "\n")
    _write(step / "stephdr", "UNITS=MM\nX_DATUM=0\nY_DATUM=0\n")
    _write(folder / "matrix/matrix", _matrix(rows))
    facts = ["ODB_VERSION_MAJOR=8", "ODB_VERSION_MINOR=1", "UNITS=MM", f"PRODUCT_MODEL_NAME={editor.name}"]
    _write(folder / "misc/info", "\n".join(facts) + "\n")


def _write(path, text):
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_text(text, "utf-8")


def _matrix(rows):
    parts = ["STEP {\n   COL=1\n   NAME=PCB\n}\n"]
    for number, (name, kind) in enumerate(rows, 1):
        facts = [f"ROW={number}", "CONTEXT=BOARD", f"TYPE={kind}", f"NAME={name.upper()}", "POLARITY=POSITIVE"]
        parts.append("LAYER {\n" + "".join(f"   {fact}\n" for fact in facts) + "}\n")
    return "\n".join(parts)


def _features(found):
    """Lines and round pads; a symbol r250 is round and 0.25 mm wide."""
    symbols, lines = {}, []
    for shape in found:
        if isinstance(shape, (Line, Disc)):
            width = shape.width if isinstance(shape, Line) else 2 * shape.radius
            symbol = symbols.setdefault(f"r{max(width, 0.001) * 1000:g}", len(symbols))
            points = [shape.centre] if isinstance(shape, Disc) else [shape.start, shape.end]
            places = " ".join(f"{x:.4f} {y:.4f}" for x, y in points)
            lines.append(f"P {places} {symbol} P 0 0" if isinstance(shape, Disc) else f"L {places} {symbol} P 0")
    table = [f"${number} {symbol}" for symbol, number in symbols.items()]
    return "\n".join(["UNITS=MM", *table, *lines]) + "\n"
