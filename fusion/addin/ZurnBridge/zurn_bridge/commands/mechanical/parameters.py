"""A design's parameters. Each change notes how it is undone, and finds its parameter anew for that."""

import adsk.core

from ...replies import CommandFailed
from .inspection import parameter_row
from .transactions import all_or_nothing


def require_timeline(model, args):
    if not model.has_timeline:
        raise CommandFailed(f"'{model.name}' is a direct design, which has no parameters.", "not_parametric")


def named(parameters, name, what="parameter"):
    found = parameters.itemByName(name)
    if not found:
        raise CommandFailed(f"The design has no {what} '{name}'.", "parameter_not_found", "inspect lists them.")
    return found


def add(design, name, expression, unit, comment):
    if not design.userParameters.add(name, adsk.core.ValueInput.createByString(expression), unit, comment):
        raise RuntimeError("Fusion did not create it")


def create(design, change, undo):
    name = change["name"]
    if design.allParameters.itemByName(name):
        raise CommandFailed(f"The design has a parameter '{name}' already.", "parameter_exists")
    add(design, name, change["expression"], change.get("unit", "mm"), change.get("comment", ""))
    undo.append(lambda: named(design.userParameters, name).deleteMe())


def set_expression(design, change, undo):
    parameter = named(design.allParameters, change["name"])
    before = parameter.expression
    undo.append(lambda: setattr(named(design.allParameters, change["name"]), "expression", before))
    parameter.expression = change["expression"]


def delete(design, change, undo):
    parameter = named(design.userParameters, change["name"], "user parameter")
    before = parameter.name, parameter.expression, parameter.unit, parameter.comment
    if not parameter.deleteMe():
        raise CommandFailed(f"'{change['name']}' is in use, and can't be deleted.", "parameter_in_use")
    undo.append(lambda: add(design, *before))


ACTIONS = {"create": create, "set": set_expression, "delete": delete}


def batch(model, args):
    undo = []
    with all_or_nothing(model, undo):
        for change in args["changes"]:
            try:
                ACTIONS[change["action"]](model.design, change, undo)
            except RuntimeError as error:
                raise CommandFailed(f"Parameter '{change['name']}': {error}", "parameter_refused") from None
        touched = {change["name"] for change in args["changes"]}
        rows = [parameter_row(parameter) for parameter in model.parameters() if parameter.name in touched]
    return {"parameters": rows}


def create_one(model, args):
    return batch(model, {"changes": [{**args, "action": "create"}]})


def set_one(model, args):
    return batch(model, {"changes": [{**args, "action": "set"}]})
