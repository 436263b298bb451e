"""The box round all that is drawn on a sheet, estimated from the file for when Fusion doesn't tell."""

from board_geometry import Placement, anchor_in_text, bounds
from sch_geometry import at, ends, shifted
from sch_library import named, transform
from sch_reading import sfail

TEXT_SIZE = 1.778
_LETTER_WIDTH = 0.8  # of the text's size
_OF_SAVING = (">DRAWING_NAME", ">LAST_DATE_TIME", ">PLOT_DATE_TIME")
_LONGEST_NAME = 40  # letters


def drawn_extent(sheet):
    """[x1, y1, x2, y2] in mm."""
    points = [end for wire in sheet.all_wires for end in (wire.start, wire.end)]
    points += [label.at for label in sheet.labels]
    for text in sheet.texts:
        points += text_corners(text.element, text.text)
    for instance in sheet.instances:
        points += _symbol_points(sheet.lib, instance)
    if not points:
        sfail("empty_sheet", "The sheet has nothing drawn on it")
    return bounds(points)


def text_length(text, size):
    return max(1, len(text)) * size * _LETTER_WIDTH


def text_corners(element, text):
    """The corners of the box that a text takes."""
    size = float(element.get("size", TEXT_SIZE))
    length = text_length(text, size)
    across, up = anchor_in_text(element)
    x, y = -across * length, -up * size
    placement = Placement.of(element)
    return [placement.point(corner) for corner in ((x, y), (x + length, y), (x + length, y + size), (x, y + size))]


def part_texts(lib, instance):
    """(what is written in the library, corners) of the smashed texts of a placed gate, and of its symbol's others."""
    part, symbol = lib.parts.get(instance.get("part")), lib.symbol_of(instance)
    shown = {">NAME": part.get("name"), ">VALUE": lib.label(part)}
    texts = []
    for attribute in instance.findall("attribute"):
        if attribute.get("x") is not None and attribute.get("display") != "off":
            written = f">{attribute.get('name')}"
            text = shown.get(written) or attribute.get("value") or attribute.get("name")
            texts.append((written, text_corners(attribute, text)))
    for text in symbol.findall("text"):
        written = text.text or ""
        is_smashed = named(instance, "attribute", written.lstrip(">")) is not None
        if not is_smashed:
            corners = text_corners(text, shown.get(written.upper(), written))
            texts.append((written, [transform(instance, corner) for corner in corners]))
    return texts


def texts_of_saving(sheet):
    """The boxes in which the frame tells the design's name, with its version, and when it was saved."""
    instances = [instance for instance in sheet.instances if sheet.lib.symbol_of(instance) is not None]
    boxes = []
    for written, corners in (text for instance in instances for text in part_texts(sheet.lib, instance)):
        if written.upper() in _OF_SAVING:
            # Longer than it is in the library: there stands ">DRAWING_NAME", say, in place of the name.
            start, end, top, _ = corners
            longest = shifted(start, (end[0] - start[0], end[1] - start[1]), _LONGEST_NAME / len(written))
            boxes.append(bounds([start, longest, top]))
    return boxes


def _symbol_points(lib, instance):
    """The texts of a placed gate, and its symbol's pins and lines."""
    symbol = lib.symbol_of(instance)
    if symbol is None:
        return []
    inside = [at(pin) for pin in symbol.findall("pin")]
    inside += [end for line in symbol.findall("wire") + symbol.findall("rectangle") for end in ends(line)]
    texts = [point for _, corners in part_texts(lib, instance) for point in corners]
    return texts + [transform(instance, point) for point in inside]
