"""The board that is in front in Fusion, read from a fresh copy."""

from functools import cached_property

from board_companions import pour_state
from board_connections import connections
from board_model import board_model
from board_rules import DesignRules
from eagle_copy import eagle_copy
from eagle_form import parse
from open_design import Refused, file_of, is_named, kind_of, plain_name, same_design, show_tab


def find_board(app, args):
    """The document that `expectDocument` names, which must be the board of the design in front."""
    expected, front = args.get("expectDocument"), app.activeDocument
    board = front if front and kind_of(front) == "board" else None
    if front and not board:
        board = same_design(app, front).get("board")
    # Each file of a design has its own version in its name.
    if not board or not any(is_named(document, expected) for document in same_design(app, board).values()):
        hint = f"The board in front is named {board.name!r}." if board else "No board is open in front."
        raise Refused("wrong_document", "expectDocument must match the active board name exactly", _hint=hint)
    if board != front:
        show_tab(app, board)
    return board


class OpenBoard:
    """One state of the board; reading it again gives another."""

    def __init__(self, app, document):
        self.document = document
        self.source = eagle_copy(app, document).decode("utf-8")
        self.drawing = parse(self.source).find("drawing")
        self.content = self.drawing.find("board")

    @cached_property
    def model(self):
        return board_model(self.content)

    @cached_property
    def rules(self):
        return DesignRules(self.content)

    @cached_property
    def zones(self):
        """The pours, with the copper that Fusion computed for them."""
        return pour_state(self.content)["zones"]

    @cached_property
    def connections(self):
        return connections(self.model, self.zones)

    @property
    def keys(self):
        """What every answer says of the board."""
        file = file_of(self.document)
        return {
            "boardId": file.id if file else f"unsaved:{self.document.name}",
            "documentName": plain_name(self.document),
            "revision": self.model["revision"],
            **{name: self.model[name] for name in ("copperWarning",) if name in self.model},
        }
