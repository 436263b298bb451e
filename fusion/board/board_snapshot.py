"""An open board, read from a fresh copy."""

from functools import cached_property

from board_companions import pour_state
from board_connections import connections
from board_model import board_model
from board_rules import DesignRules
from eagle_copy import eagle_copy
from eagle_form import parse
from open_design import asked_design, design_key, told
from open_documents import file_of, identity, plain_name
from refusals import Refused


def find_board(app, args):
    """The board of the design that `expectDocument` names, wherever it is."""
    if not args.get("expectDocument"):
        raise Refused("wrong_document", "expectDocument is required: the name of the board's design", _hint=_open(app))
    board = asked_design(app, {"expectDocument": args["expectDocument"]}).get("board")
    if not board:
        hint = "fusion_show_2d_board opens it; with make true, Fusion makes one that is missing."
        raise Refused("wrong_document", f"{args['expectDocument']} has no board open", _hint=hint)
    return board


def _open(app):
    front = app.activeDocument
    return f"The document in front is named {plain_name(front)!r}." if front else "No document is open."


class OpenBoard:
    """One state of the board; reading it again gives another."""

    def __init__(self, app, document):
        self.app = app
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
        keys = {
            "boardId": file.id if file else f"unsaved:{self.document.name}:{identity(self.document)}",
            **told(self.document),
            "design": design_key(self.document),
            "revision": self.model["revision"],
        }
        if "copperWarning" in self.model:
            keys["copperWarning"] = self.model["copperWarning"]
        return keys
