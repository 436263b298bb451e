"""What is drawn on a board, as one word that is another when anything of it has changed.

For the add-in and for the modules that are sent to it, which bring this file along.
"""

import hashlib
from collections import Counter
from xml.etree import ElementTree

PADS, VIAS, AIRWIRES = 17, 18, 19  # layers of the editor's own


def board_drawing(board):
    """Tells the board from itself as it was before. `board` is the element of that name, as eagle_form gives it.

    It stays the same while Fusion checks the board, pours it, shows it in 3D or saves it, and with what shapes nothing
    on it, such as order numbers. Design rules and net classes do: copper and mask go by them.
    """
    state = Counter()
    for section in board:
        if section.tag == "signals":
            state.update(drawn_signals(section))
        elif section.tag == "elements":
            state.update(map(_drawn_part, section))
        elif section.tag == "libraries":
            for package in section.iterfind("library/packages/package"):
                state[f"{package.get('name')} {[xml_of(one) for one in package if one.tag != 'description']}"] += 1
        elif section.tag in ("plain", "attributes", "classes", "designrules"):
            state.update(map(xml_of, section))
    return digest(state).hexdigest()


def digest(state):
    return hashlib.sha256(repr(sorted(state.items())).encode())


def drawn_signals(signals):
    for signal in signals:
        for shape in signal:
            if shape.get("layer") != str(AIRWIRES):
                yield f"{sorted(signal.items())} {_drawn(shape)}"


def _drawn_part(part):
    """Where it is, what it is called, and its texts and pads of its own; its body and Fusion's marks aren't drawn.

    Where its name and value stand makes no other board: exports move designators off pads by themselves, and SMASH,
    which makes them movable, lists both.
    """
    place = [part.get(name) for name in ("name", "library", "package", "value", "x", "y", "rot", "populate")]
    drawn = [one for one in part if one.tag != "attribute" or (one.get("layer") and one.get("display") != "off")]
    shows_name = part.get("smashed") != "yes" or any(one.get("name") == "NAME" for one in drawn)
    return f"{place} {shows_name} {[xml_of(one) for one in drawn if one.get('name') not in ('NAME', 'VALUE')]}"


def _drawn(shape):
    if shape.tag == "polygon":
        return f"{sorted(shape.items())} {[sorted(vertex.items()) for vertex in shape.findall('vertex')]}"
    return xml_of(shape)


def xml_of(element):
    return ElementTree.tostring(element, "unicode").strip()
