"""Components, and the bill of materials that they make."""

import collections

import adsk.fusion

from .. import models
from .inspection import component_row, describe
from .transactions import all_or_nothing


def create(model, args):
    parent = model.entity(args["parent"], adsk.fusion.Component) if "parent" in args else model.design.rootComponent
    place = args.get("placement", {})
    with all_or_nothing(model):
        matrix = models.placement(models.vector(place, "translation"), models.vector(place, "rotation"))
        component = parent.occurrences.addNewComponent(matrix).component
        component.name = args["name"]
    return describe(model.target(), component)


def set_metadata(model, args):
    component = model.entity(args["component"], adsk.fusion.Component)
    with all_or_nothing(model):
        for key in ("name", "partNumber", "description"):
            if key in args["changes"]:
                setattr(component, key, args["changes"][key])
    return describe(model.target(), component)


def bom(model, args):
    placed = [occurrence.component for occurrence in model.design.rootComponent.allOccurrences]
    quantities = collections.Counter(map(identity, placed))
    components = {identity(component): component for component in placed}
    return {"items": [{**component_row(one), "quantity": quantities[key]} for key, one in components.items()]}


def identity(component):
    """Components that come from copies of one file have the same id."""
    return component.id, component.name
