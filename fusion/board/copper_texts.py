"""Texts that are written in copper. They belong to no net, and join whatever they lie across."""

from board_copper import Copper, touch
from board_geometry import Placement, anchor_in_text, line_pitch, rounded_point
from eagle_form import number

# Of a letter's height. Fusion draws most of them 0.9 wide and small ones 0.7 high; none stands on its head.
_LETTER_WIDTH, _LETTER_LOW, _LETTER_HIGH = 0.8, 0.25, 0.6


def copper_texts(board):
    """{layer, text, points, letters} of each text.

    `points` go round the room that it takes at most: no letter is wider than it is high. What reaches into the box
    of a line in `letters` lies on them.
    """
    records = []
    for text in board.content.findall("plain/text"):
        layer = board.copper_names.get(int(number(text, "layer")))
        if layer and text.text:
            records.append({"layer": layer, "text": text.text, **_boxes(text)})
    return records


def _boxes(text):
    lines = text.text.splitlines()
    size = number(text, "size")
    pitch = line_pitch(text, size)
    height = size + (len(lines) - 1) * pitch
    letters = []
    for index, line in enumerate(lines):
        foot = height - size - index * pitch
        width = _LETTER_WIDTH * size * len(line.strip())
        if width:
            letters.append(_box(text, width, height, foot + _LETTER_LOW * size, foot + _LETTER_HIGH * size))
    return {"points": _box(text, size * max(map(len, lines)), height, 0, height), "letters": letters}


def _box(text, width, height, low, high):
    """The corners on the board of what lies between `low` and `high` in a text of that height."""
    across, up = anchor_in_text(text)
    left, right = -across * width, (1 - across) * width
    low, high = low - up * height, high - up * height
    place = Placement.of(text)
    return [rounded_point(place.point(corner)) for corner in ((left, low), (right, low), (right, high), (left, high))]


def texts_across_nets(texts, copper):
    """{layer, at, text, objects} of each text that joins nets: `objects` names a piece of each net."""
    found = []
    for text in texts:
        piece_of = {}  # by net
        for letters in text["letters"]:
            line = Copper("text", "", [text["layer"]], letters, filled=True)
            for piece in copper:
                if piece.net and piece.net not in piece_of and touch(line, piece):
                    piece_of[piece.net] = str(piece)
        if len(piece_of) > 1:
            middle_of_first_line = rounded_point([sum(values) / 4 for values in zip(*text["letters"][0])])
            objects = list(piece_of.values())
            found.append({"layer": text["layer"], "at": middle_of_first_line, "text": text["text"], "objects": objects})
    return found
