"""The parts of a board: where their pads are, and what happens to their texts when they are moved or turned over."""

from editor import layers
from editor.geometry import Turn, at, put, set_turn
from editor.shapes import placed_packages


def pads(board):
    """{(element, pad): its middle on the board}"""
    return {
        (element.get("name"), pad.get("name")): frame.place(at(pad))
        for element, package, frame in placed_packages(board)
        for pad in package
        if pad.tag in ("pad", "smd")
    }


def place(board, element, position, turn):
    """Moves and turns a part, with its smashed texts and the track ends on its pads."""
    before = pads(board)
    old = Turn.read(element.get("rot"))
    for text in element.iterfind("attribute"):
        if text.get("x"):
            _place_text(text, at(element), old, position, turn, layers.bottom(board))
    put(element, position)
    set_turn(element, turn)
    after = pads(board)
    for signal in board.iterfind("signals/signal"):
        names = [(ref.get("element"), ref.get("pad")) for ref in signal.iterfind("contactref")]
        moved = {before[name]: after[name] for name in names if before.get(name) != after.get(name)}
        for wire in signal.iterfind("wire") if moved else []:
            for x, y in (("x1", "y1"), ("x2", "y2")):
                put(wire, _follow(at(wire, x, y), moved), x, y)


def _follow(point, moved):
    return next((new for old, new in moved.items() if abs(old[0] - point[0]) + abs(old[1] - point[1]) < 1e-3), point)


def _place_text(text, old_position, old, position, turn, bottom):
    """The text keeps its place as seen from the part; on the other side it has the other side's layer."""
    x, y = (a - b for a, b in zip(at(text), old_position))
    x, y = Turn(-old.angle).apply(-x if old.mirrored else x, y)
    x, y = turn.apply(x, y)
    put(text, (position[0] + x, position[1] + y))
    own = Turn.read(text.get("rot"))
    turned_over = old.mirrored != turn.mirrored
    set_turn(text, Turn((own.angle + turn.angle - old.angle) % 360, own.mirrored != turned_over, own.spin))
    if turned_over:
        text.set("layer", str(layers.other_side(int(text.get("layer")), bottom)))


def smash(board, element):
    """Makes the texts of a part movable: they stand where the package has them, until somebody moves them."""
    element.set("smashed", "yes")
    known = {attribute.get("name") for attribute in element.iterfind("attribute") if attribute.get("x")}
    texts = [
        (text, frame)
        for part, package, frame in placed_packages(board)
        if part is element
        for text in package.iterfind("text")
    ]
    for text, frame in texts:
        content = text.text or ""
        name = content[1:].upper()
        if not content.startswith(">") or name in known:
            continue
        attribute = next((one for one in element if one.get("name") == name), None)
        if attribute is None:
            attribute = element.makeelement("attribute", {"name": name})
            element.append(attribute)
        put(attribute, frame.place(at(text)))
        attribute.attrib.update({key: text.get(key) for key in ("size", "font", "ratio", "align") if text.get(key)})
        attribute.set("layer", str(frame.layer(text)))
        own = Turn.read(text.get("rot"))
        set_turn(attribute, Turn((own.angle + frame.turn.angle) % 360, own.mirrored != frame.flipped, own.spin))
