"""What a 3D design holds, to tell whether it has changed."""

import hashlib
import json

import adsk.fusion


class DesignContents:
    def __init__(self, design):
        self.design = design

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
        """The same again once a change has been taken back."""
        return {
            "parameters": {one.name: [one.expression, one.unit, one.comment] for one in self.parameters()},
            "timeline": [[step.name, step.isSuppressed, step.healthState] for step in self.steps()],
            "components": [component_contents(component) for component in self.design.allComponents],
            "occurrences": [
                [one.fullPathName, [round(value, 9) for value in one.transform2.asArray()]]
                for one in self.design.rootComponent.allOccurrences
            ],
        }

    def revision(self):
        """Names the design as it is now. Fusion's revision ids tell of changes that the contents don't show."""
        state = [self.contents(), [component.revisionId for component in self.design.allComponents]]
        return hashlib.sha256(json.dumps(state, sort_keys=True).encode()).hexdigest()[:32]


def ungrouped(steps):
    for index in range(steps.count):
        step = steps.item(index)
        yield from ungrouped(step) if step.isGroup else [step]


def component_contents(component):
    bodies = [[body.name, corners(body.boundingBox)] for body in component.bRepBodies]
    sketches = [sketch.name for sketch in component.sketches]
    return [component.name, component.partNumber, component.description, bodies, sketches]


def corners(box):
    """To the micrometre."""
    return [round(value, 4) for point in (box.minPoint, box.maxPoint) for value in (point.x, point.y, point.z)]
