"""What a design holds, and whether its features compute."""

import math

import adsk.fusion

from ..models import MM, body_row, millimetres
from .model import reference

LENGTH_UNITS = ("mm", "cm", "m", "um", "micron", "in", "ft", "yd", "mil")
ANGLE_UNITS = ("deg", "rad", "grad")


def parameter_row(parameter):
    row = {"name": parameter.name, "expression": parameter.expression, "unit": parameter.unit}
    if parameter.unit in LENGTH_UNITS:
        row["valueMm"] = round(parameter.value * MM, 9)
    elif parameter.unit in ANGLE_UNITS:
        row["valueDeg"] = round(math.degrees(parameter.value), 9)
    elif not parameter.unit:
        row["value"] = parameter.value
    return {**row, "comment": parameter.comment}


def component_row(component):
    return {"name": component.name, "partNumber": component.partNumber, "description": component.description}


def occurrence_row(occurrence):
    return {
        "name": occurrence.fullPathName,
        "component": occurrence.component.name,
        "translationMm": millimetres(occurrence.transform2.translation),
        "visible": occurrence.isVisible,
    }


ROWS = {
    "adsk::fusion::UserParameter": parameter_row,
    "adsk::fusion::ModelParameter": parameter_row,
    "adsk::fusion::Component": component_row,
    "adsk::fusion::Occurrence": occurrence_row,
    "adsk::fusion::BRepBody": lambda body: body_row(body.parentComponent.name, body),
}


def describe(target, entity):
    row = ROWS.get(entity.objectType, lambda entity: {"name": getattr(entity, "name", None)})
    return {**row(entity), "entity": reference(target, entity)}


def inspect(model, args):
    components = list(model.design.allComponents)
    lists = {
        "parameters": model.parameters(),
        "components": components,
        "occurrences": list(model.design.rootComponent.allOccurrences),
        "bodies": [body for component in components for body in component.bRepBodies],
        "sketches": [sketch for component in components for sketch in component.sketches],
    }
    target, limit = model.target(), args.get("limit", 200)
    return {
        "name": model.name,
        "isSaved": model.document.isSaved,
        "isModified": model.document.isModified,
        "parametric": model.has_timeline,
        "counts": {name: len(entities) for name, entities in lists.items()},
        **{name: [describe(target, entity) for entity in entities[:limit]] for name, entities in lists.items()},
    }


def inspect_entity(model, args):
    return describe(model.target(), model.entity(args["entity"]))


def problems(model):
    states = adsk.fusion.FeatureHealthStates
    severities = {states.WarningFeatureHealthState: "warning", states.ErrorFeatureHealthState: "error"}
    return [
        {
            "index": index,
            "name": step.name,
            "severity": severities[step.healthState],
            "message": step.errorOrWarningMessage,
        }
        for index, step in enumerate(model.steps())
        if step.healthState in severities
    ]


def health(model, args):
    recompute = bool(args.get("recompute")) and model.has_timeline
    if recompute:
        model.design.computeAll()
    found = problems(model)
    return {"healthy": not found, "recomputed": recompute, "features": len(model.steps()), "problems": found}
