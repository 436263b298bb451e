"""The design in front, and the guard that keeps an operation off a design that its caller hasn't seen."""

import hashlib
import json

import adsk.fusion

from ...replies import CommandFailed
from .. import models
from . import session

LOOK_AGAIN = 'Look at the design again with {"op": "inspect"}; a write then needs a new operationId.'


class Model:
    def __init__(self, app):
        self.app = app
        self.design = models.design(app)
        self.document = self.design.parentDocument

    @property
    def has_timeline(self):
        """Fusion raises when a direct design is asked for its timeline or its parameters."""
        return self.design.designType == adsk.fusion.DesignTypes.ParametricDesignType

    def parameters(self):
        return list(self.design.allParameters) if self.has_timeline else []

    def steps(self):
        """The timeline, with the members of groups in their place."""
        return list(ungrouped(self.design.timeline)) if self.has_timeline else []

    def contents(self):
        """What the design holds: the same again once a change has been taken back."""
        return {
            "parameters": {one.name: [one.expression, one.unit, one.comment] for one in self.parameters()},
            "timeline": [[step.name, step.isSuppressed, step.healthState] for step in self.steps()],
            "components": [component_contents(component) for component in self.design.allComponents],
            "occurrences": [
                [one.fullPathName, [round(value, 9) for value in one.transform2.asArray()]]
                for one in self.design.rootComponent.allOccurrences
            ],
        }

    def target(self):
        """Names the design as it is now. Fusion's revision ids tell of changes that the contents don't show."""
        state = [self.contents(), [component.revisionId for component in self.design.allComponents]]
        revision = hashlib.sha256(json.dumps(state, sort_keys=True).encode()).hexdigest()[:32]
        return {"documentId": session.document_id(self.document), "revision": revision}

    def require(self, seen):
        """Raises unless a target or reference names this design as it is now."""
        if not isinstance(seen, dict) or not all(isinstance(seen.get(key), str) for key in ("documentId", "revision")):
            raise CommandFailed("target must hold documentId and revision.", "invalid_input", LOOK_AGAIN)
        now = self.target()
        if seen["documentId"] != now["documentId"]:
            error = f"The design in front, '{self.document.name}', is not the one that was meant."
            raise CommandFailed(error, "document_mismatch", "fusion_activate_document brings that one forward.")
        if seen["revision"] != now["revision"]:
            raise CommandFailed(f"'{self.document.name}' has changed since it was seen.", "stale_revision", LOOK_AGAIN)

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


def ungrouped(steps):
    for index in range(steps.count):
        step = steps.item(index)
        yield from ungrouped(step) if step.isGroup else [step]


def component_contents(component):
    boxes = [(body.name, body.boundingBox) for body in component.bRepBodies]
    bodies = [[name, models.millimetres(box.minPoint), models.millimetres(box.maxPoint)] for name, box in boxes]
    sketches = [sketch.name for sketch in component.sketches]
    return [component.name, component.partNumber, component.description, bodies, sketches]
