"""Fusion's import of an EAGLE schematic with its board: it asks for the two files, one after the other."""

from pathlib import Path

from documents import OpenDocument
from editor.drawing import UnreadableDrawing

_FILE_DIALOG_CLASS = "#32770"  # Windows' own, not one of Fusion's


def start(session):
    _ask(session, "sch", lambda schematic: _ask(session, "brd", lambda board: _import(session, schematic, board)))


def _ask(session, extension, chosen):
    """Fusion goes on working while its Open dialog waits. A name that is no such file leaves the dialog open."""
    controls = [
        {"name": "File name:", "role": "Edit", "automationId": "1148", "value": ""},
        {"name": "Open", "role": "Button"},
        {"name": "Cancel", "role": "Button"},
    ]
    typed = ""

    def on_input(kind, detail):
        nonlocal typed
        if kind == "set" and detail["name"] == "File name:":
            typed = detail["value"]
        elif kind == "close" or detail == "Cancel":
            session.windows.close_dialog(dialog)
        elif detail == "Open":
            path = Path(typed.strip('"').replace("\\", "/"))
            if path.is_file() and path.suffix.lower() == f".{extension}":
                session.windows.close_dialog(dialog)
                session.main_thread.post(lambda: chosen(path))

    dialog = session.windows.open_dialog("Open", controls, (900, 560), on_input, _FILE_DIALOG_CLASS)


def _import(session, schematic, board):
    """One design, named Untitled until it is saved, with the board in front."""
    try:
        parts = [OpenDocument.from_data("", path.read_bytes()) for path in (schematic, board)]
    except UnreadableDrawing as error:
        session.windows.ask("Error", f"The EAGLE files cannot be opened: {error}", ["OK"])
        return
    name = session.untitled()
    for document in [OpenDocument(name, "EcadDesignProductType"), *parts]:
        document.name = name
        document.modified = True
        session.add(document)
