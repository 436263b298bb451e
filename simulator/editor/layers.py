"""The copper layers of a board.

A board with extended layers has 64 places for copper: 1 to 16 are the layers 1 to 16, 17 to 64 the layers 257 to 304.
Its layer setup and its vias count places; all else uses the layers' numbers. Other boards have 16 places.
"""

import re

from editor.design_rules import Rules

TOP = 1
PADS, VIAS, AIRWIRES, OUTLINE = 17, 18, 19, 20
_BY_PLACE = (*range(1, 17), *range(257, 305))
COPPER = frozenset(_BY_PLACE)


def place_of(layer):
    return _BY_PLACE.index(layer) + 1


def stack(board):
    """The numbers of the copper layers that the board has, from the top down."""
    # The depth of a blind via stands beside a colon, as in [2:1+(2*15)+16:15].
    places = re.findall(r"(?<![:\d])\d+(?![:\d])", Rules(board).text("layerSetup"))
    return [_BY_PLACE[int(place) - 1] for place in places if 0 < int(place) <= len(_BY_PLACE)] or [TOP]


def bottom(board):
    return max(stack(board)[-1], 16)


def through(board):
    """The extent of a via from the top to the bottom."""
    return f"1-{place_of(bottom(board))}"


def span(extent):
    """The layers that a via of that extent goes through."""
    first, last = sorted(int(place) for place in extent.split("-"))
    return frozenset(_BY_PLACE[first - 1:last])


def other_side(layer, bottom_layer):
    """Top copper becomes bottom copper, and 21 becomes 22; layers that belong to no side stay.

    That inner copper stays as well is a guess.
    """
    if layer in (TOP, bottom_layer):
        return TOP + bottom_layer - layer
    if 21 <= layer <= 42 or layer in (51, 52):
        return layer + (1 if layer % 2 else -1)
    return layer
