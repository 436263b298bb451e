"""Texts that are written in copper. They belong to no net, and join whatever they lie across."""

from board_copper import Copper, touch
from board_geometry import Placement, rounded_point
from eagle_form import number

# Of a letter's height. Fusion draws most of them 0.9 wide and small ones 0.7 high; none stands on its head.
_LETTER_WIDTH, _LETTER_LOW, _LETTER_HIGH = 0.8, 0.25, 0.6
_SHARES = {"left": 0.0, "bottom": 0.0, "right": 1.0, "top": 1.0}


def copper_texts(board, rules):
    """{layer, text, points, letters} of each text.

    `points` go round the room that it takes at most: no letter is wider than it is high. What reaches into the box
    of a line in `letters` lies on them.
    """
    records = []
    for text in board.findall("plain/text"):
        layer, lines = rules.copper_layer(int(number(text, "layer"))), (text.text or "").splitlines()
        if not layer or not lines:
            continue
        placement, size = Placement.of(text), number(text, "size")
        up, _, across = text.get("align", "bottom-left").partition("-")
        up, across = _SHARES.get(up, 0.5), _SHARES.get(across, 0.5)
        pitch = size * (1 + number(text, "distance", 50) / 100)
        height = size + (len(lines) - 1) * pitch

        def box(width, low, high):
            xs, ys = (-across * width, (1 - across) * width), (low - up * height, high - up * height)
            return [rounded_point(placement.point((xs[i], ys[k]))) for i, k in ((0, 0), (1, 0), (1, 1), (0, 1))]

        feet = [(line.strip(), height - size - i * pitch) for i, line in enumerate(lines)]
        letters = [
            box(_LETTER_WIDTH * size * len(line), foot + _LETTER_LOW * size, foot + _LETTER_HIGH * size)
            for line, foot in feet
            if line
        ]
        points = box(size * max(map(len, lines)), 0, height)
        records.append({"layer": layer, "text": text.text, "points": points, "letters": letters})
    return records


def texts_across_nets(texts, copper):
    """{layer, at, text, objects} of each text that joins nets, with a piece of each."""
    found = []
    for text in texts:
        nets = {}
        for letters in text["letters"]:
            line = Copper("text", "", frozenset([text["layer"]]), [tuple(point) for point in letters], filled=True)
            for piece in copper:
                if piece.net and piece.net not in nets and touch(line, piece):
                    nets[piece.net] = str(piece)
        if len(nets) > 1:
            at = rounded_point([sum(values) / 4 for values in zip(*text["letters"][0])])
            found.append({"layer": text["layer"], "at": at, "text": text["text"], "objects": list(nets.values())})
    return found
