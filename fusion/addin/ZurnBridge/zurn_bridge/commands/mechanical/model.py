"""The design in front, and the guard that keeps an operation off a design that its caller hasn't seen."""

from .. import models
from ...design_contents import DesignContents
from ...open_documents import identity, plain_name
from ...replies import CommandFailed

LOOK_AGAIN = 'Look at the design again with {"op": "inspect"}; a write then needs a new operationId.'


class Model(DesignContents):
    def __init__(self, app):
        super().__init__(models.design(app))
        self.app = app
        self.document = self.design.parentDocument
        self.name = plain_name(self.document)

    def target(self):
        return {"documentId": identity(self.document), "revision": self.revision()}

    def require(self, seen):
        """Raises unless a target or reference names this design as it is now."""
        if not isinstance(seen, dict) or not all(isinstance(seen.get(key), str) for key in ("documentId", "revision")):
            raise CommandFailed("target must hold documentId and revision.", "invalid_input", LOOK_AGAIN)
        now = self.target()
        if seen["documentId"] != now["documentId"]:
            error = f"The design in front, '{self.name}', is not the one that was meant."
            raise CommandFailed(error, "document_mismatch", "fusion_activate_document brings that one forward.")
        if seen["revision"] != now["revision"]:
            raise CommandFailed(f"'{self.name}' has changed since it was seen.", "stale_revision", LOOK_AGAIN)

    def entity(self, reference, kind=None):
        """What a reference stands for; `kind` is the class that it must have."""
        self.require(reference)
        wanted = kind.classType() if kind else reference["objectType"]
        found = self.design.findEntityByToken(reference["token"]) if reference.get("token") else []
        found = [entity for entity in found if entity.objectType == wanted]
        if len(found) != 1:
            raise CommandFailed(f"The reference names no single {wanted}.", "entity_not_found", LOOK_AGAIN)
        return found[0]


def reference(target, entity):
    return {**target, "objectType": entity.objectType, "token": entity.entityToken}
