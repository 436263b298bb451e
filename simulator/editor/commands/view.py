"""What is shown and how the next commands work: WINDOW, SHOW, DISPLAY, LAYER, GRID, SET."""

from editor.command_line import MM_PER_UNIT, CommandError
from editor.geometry import number


def window(editor, words):
    """WINDOW FIT shows everything, two points a box, one point what lies around it, a number zooms."""
    points = [word for word in words if isinstance(word, tuple)]
    if len(points) >= 2:
        (x1, y1, *_), (x2, y2, *_) = points[:2]
        editor.window = (min(x1, x2), min(y1, y2), max(x1, x2), max(y1, y2))
    elif points:
        _zoom(editor, 1, points[0])
    elif words and words[0].upper() == "FIT":
        editor.window = None
    elif words:
        _zoom(editor, _positive(words[0]))


def _zoom(editor, factor, centre=None):
    x1, y1, x2, y2 = editor.visible_box()
    x, y = centre[:2] if centre else ((x1 + x2) / 2, (y1 + y2) / 2)
    half_width, half_height = (x2 - x1) / 2 / factor, (y2 - y1) / 2 / factor
    editor.window = (x - half_width, y - half_height, x + half_width, y + half_height)


def show(editor, words):
    editor.shown = [str(word) for word in words if isinstance(word, str)]


def display(editor, words):
    """DISPLAY NONE 1 17 -25 Names: the layers that are named become visible, those with a minus invisible."""
    layers = editor.drawing.root.findall("drawing/layers/layer")
    before = {layer: layer.get("visible", "yes") for layer in layers}
    for word in words:
        if word.upper() in ("ALL", "NONE"):
            chosen, visible = layers, word.upper() == "ALL"
        elif word.upper() == "LAST":
            for layer, was in editor.layers_before.items():
                layer.set("visible", was)
            continue
        else:
            chosen, visible = _layers(layers, word.lstrip("-")), not word.startswith("-")
        for layer in chosen:
            layer.set("visible", "yes" if visible else "no")
    editor.layers_before = before


def layer(editor, words):
    """That it takes a copper layer which the board's setup lacks, without a word, is a guess."""
    if len(words) != 1:
        raise CommandError("LAYER takes a number or a name")
    found = _layers(editor.drawing.root.findall("drawing/layers/layer"), words[0])
    editor.layer = int(found[0].get("number") if found else words[0])


def _layers(layers, name):
    """The layers of that number or name. Those below 100 always exist, also when the file doesn't list them."""
    found = [layer for layer in layers if name.lower() in (layer.get("number"), layer.get("name").lower())]
    if not found and not (name.isdigit() and 0 < int(name) < 100):
        raise CommandError(f"Unknown layer: {name}")
    return found


def grid(editor, words):
    """GRID MM 0.001, GRID LAST, GRID ON: a unit, the distance and how many of them make a line, the display."""
    grid = editor.grid
    settings = dict(grid.attrib)
    numbers = ["distance", "multiple"]
    for word in (word.lower() for word in words):
        if word == "last":
            settings = editor.grid_before or settings
        elif word == "default":
            settings |= {"distance": "0.1", "unitdist": "inch", "unit": "inch", "multiple": "1"}
        elif word in MM_PER_UNIT:
            settings |= {"unit": word, "unitdist": word}
        elif word in ("on", "off"):
            settings["display"] = "yes" if word == "on" else "no"
        elif word in ("dots", "lines"):
            settings["style"] = word
        elif numbers:
            settings[numbers.pop(0)] = number(_positive(word))
        else:
            raise CommandError(f"Invalid grid: {word}")
    editor.grid_before = dict(grid.attrib)
    grid.attrib.clear()
    grid.attrib.update(settings)


def set_option(editor, words):
    name, value = (words + ["", ""])[:2]
    if name.upper() == "CONFIRM" and value.upper() in ("YES", "NO", "OFF"):
        editor.confirm = {"YES": True, "NO": False, "OFF": None}[value.upper()]
    elif name.upper() == "WIRE_BEND" and value in ("0", "1", "2", "3", "4"):
        editor.wire_bend = int(value)
    else:
        raise CommandError(f"Invalid option: SET {' '.join(words)}")


def _positive(word):
    try:
        value = float(word)
    except ValueError:
        value = 0
    if value <= 0:
        raise CommandError(f"Invalid number: {word}")
    return value


COMMANDS = {
    "DISPLAY": display,
    "GRID": grid,
    "LAYER": layer,
    "SET": set_option,
    "SHOW": show,
    "WINDOW": window,
}
