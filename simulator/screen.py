"""The inside of Fusion's main window: the canvas of the document in front, and a bar that tells what it is."""

from picture import Canvas

_TOP, _BOTTOM = (255, 255, 255), (150, 180, 215)
_BAR, _TEXT = (60, 66, 76), (255, 255, 255)
_BAR_HEIGHT = 26
_EDITORS = {"symbol": "Symbol", "package": "Footprint", "deviceset": "Component"}


def draw(session, width, height):
    canvas = Canvas(width, height)
    if session.active is None:
        return canvas
    if session.paints:
        canvas = session.draw(width, height)
        canvas.shade_background(_TOP, _BOTTOM)
    canvas.box(0, height - _BAR_HEIGHT, width, _BAR_HEIGHT, _BAR)
    canvas.text(10, height - _BAR_HEIGHT + 6, _status(session), _TEXT, 2)
    return canvas


def _status(session):
    editor = session.active.editor
    if editor and editor.edited:
        tag, name = editor.edited
        return f"{session.workspace.name} - {_EDITORS.get(tag, tag)} {name}"
    return session.workspace.name
