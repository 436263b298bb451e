"""adsk.electron: the part of Fusion's preview of an electronics interface that tells what the rule checks found.

A guess: the findings stay after a change, and only `checked` tells that they are old.
"""

from adsk.base import Base, Collection, session
from adsk.documents import Product

import electronics_design
from editor.geometry import units

_ERROR_TYPES = {"warning": 0, "error": 1, "airwire": 3}
_ACTIVE, _APPROVED = 0, 2


class Error(Base):
    def __init__(self, finding, index, content):
        super().__init__(finding)
        self.id = index
        self.code = finding.code
        self.description = finding.description
        self.errorType = _ERROR_TYPES[finding.severity]
        self.state = _APPROVED if finding.is_approved(content) else _ACTIVE
        self.signature = finding.signature
        self.x, self.y = map(units, finding.point)
        self.layer = finding.layer
        self.sheet = finding.sheet
        self.moduleName = ""
        vars(self).update(finding.strings)


class Errors(Collection):
    """`_entity` is the editor."""

    def _items(self):
        content = self._entity.drawing.content
        return [Error(finding, index, content) for index, finding in enumerate(self._entity.findings)]


def _linked(product_type):
    """The product of that type in the same design, or None."""

    def linked(self):
        told = session().guesses.links_are_told
        return Product.of(electronics_design.member(session(), self._entity, product_type) if told else None)

    return property(linked)


class _Checked(Product):
    parentDesign = _linked("EcadDesignProductType")

    @property
    def checked(self):
        return self._entity.editor.checked

    @property
    def errors(self):
        return Errors(self._entity.editor)


class Board(_Checked):
    linkedSchematic = _linked("SchematicProductType")


class Schematic(_Checked):
    linkedBoard = _linked("BoardProductType")


class Library(Product):
    pass


class EcadDesign(Product):
    schematic = _linked("SchematicProductType")
    board = _linked("BoardProductType")


Product.kinds |= {
    "BoardProductType": Board,
    "EcadDesignProductType": EcadDesign,
    "ElectronLibraryProductType": Library,
    "SchematicProductType": Schematic,
}
