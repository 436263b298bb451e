"""A board as it was at one moment, open in Fusion or in a file."""

from functools import cached_property

from board_companions import copper_rules, design_rules, layer_stack, netlist, route_limits, silk_outside, silk_state
from board_connections import connections
from board_geometry import Placement
from board_model import DrawnCopper, board_model
from board_parts import read_parts
from board_rules import DesignRules, NetClasses
from eagle_copy import eagle_copy
from eagle_form import number, parse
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


def read_board(app, document):
    """From a fresh copy."""
    return Board(eagle_copy(app, document).decode("utf-8"), document)


class Board:
    """Each thing is read once; what has changed since is in another reading."""

    def __init__(self, source, document=None):
        self.source = source
        self.document = document
        root = parse(source)
        self.drawing = root.find("drawing")
        self.content = root.find("drawing/board")

    @cached_property
    def rules(self):
        return DesignRules(self.content)

    @cached_property
    def classes(self):
        return NetClasses(self.content)

    @cached_property
    def layer_names(self):
        """{number: what the board itself calls the layer}"""
        return {int(number(layer, "number")): layer.get("name") for layer in self.drawing.findall("layers/layer")}

    def name_of_layer(self, layer):
        """F.Cu ... for copper."""
        return self.rules.copper_layer(layer) or self.layer_names.get(layer, "")

    @cached_property
    def parts(self):
        return read_parts(self.content)

    @cached_property
    def drawings(self):
        """(shapes, where they stand, designator) of the board itself, which has none, and of each part."""
        own = (self.content.findall("plain/*"), Placement(), "")
        return [own, *((part.package, part.placement, part.ref) for part in self.parts)]

    def shapes(self):
        """(shape, the number of its layer on the board) of all that is drawn, but for what goes through all layers."""
        for shape in (*self.content.findall("plain/*[@layer]"), *self.content.findall("signals/signal/*[@layer]")):
            yield shape, int(number(shape, "layer"))
        for part in self.parts:
            yield from ((shape, part.layer(shape)) for shape in part.package.findall("*[@layer]"))

    @cached_property
    def net_of_pad(self):
        """{(designator, pad): net}"""
        return {
            (contact.get("element"), contact.get("pad")): signal.get("name", "")
            for signal in self.content.findall("signals/signal")
            for contact in signal.findall("contactref")
        }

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
