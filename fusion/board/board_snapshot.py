"""A board as it was at one moment, open in Fusion or in a file."""

from functools import cached_property

import eagle_board
from board_companions import copper_rules, design_rules, layer_stack, netlist, route_limits, silk_outside, silk_state
from board_connections import connections
from board_model import DrawnCopper, board_model
from board_rules import DesignRules, NetClasses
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


class Board(eagle_board.Board):
    """With all that the check engine reads of it."""

    @cached_property
    def rules(self):
        return DesignRules(self)

    @cached_property
    def classes(self):
        return NetClasses(self)

    @cached_property
    def model(self):
        return board_model(self)

    @cached_property
    def copper(self):
        return DrawnCopper(self)

    @cached_property
    def zones(self):
        """The pours, with the copper that Fusion computed for them."""
        return self.copper.zones()

    @cached_property
    def connections(self):
        return connections(self.model, self.zones)

    def check_inputs(self):
        """All that the check engine reads."""
        return {
            "board": self.model,
            "stack": layer_stack(self),
            "pours": {"zones": self.zones},
            "rules": {**design_rules(self), **copper_rules(self)},
            "routeLimits": route_limits(self),
            "silk": {**silk_state(self), "outsideBoard": silk_outside(self)},
            "netlist": {"nets": netlist(self)},
        }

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

    def answer(self, added):
        return {"success": True, "mutated": False, **self.keys, **added}
