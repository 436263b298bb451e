"""The parameters of a design, and what their expressions come to: lengths in cm, angles in radians."""

import ast
import math
import re
from typing import NamedTuple

import solids


class BadExpression(Exception):
    pass


class Quantity(NamedTuple):
    value: float
    powers: tuple = (0, 0)  # of length and of angle


_LENGTH, _ANGLE = (1, 0), (0, 1)
UNITS = {
    "": Quantity(1),
    **{name: Quantity(cm, _LENGTH) for name, cm in {"mm": 0.1, "cm": 1, "m": 100, "in": 2.54, "ft": 30.48}.items()},
    "deg": Quantity(math.pi / 180, _ANGLE),
    "rad": Quantity(1, _ANGLE),
}
_NAME = re.compile(r"[^\W\d]\w*")
_WITH_UNIT = re.compile(rf"(?<![\w.])((?:\d+\.?\d*|\.\d+)(?:[eE][-+]?\d+)?)\s*({'|'.join(filter(None, UNITS))})\b")


class Parameter:
    """`owner` is the feature that a model parameter belongs to; None for one of the user's."""

    def __init__(self, name, expression, unit, comment="", owner=None):
        self.token = solids.new_token()
        self.name, self.expression, self.unit, self.comment, self.owner = name, expression, unit, comment, owner

    def uses(self, other):
        return other.name in _NAME.findall(_WITH_UNIT.sub("", self.expression))


class Parameters:
    """What would leave one of them without a value raises BadExpression, and changes nothing."""

    def __init__(self):
        self.all = []

    def find(self, name):
        return next((parameter for parameter in self.all if parameter.name == name), None)

    def add(self, parameter):
        if not _NAME.fullmatch(parameter.name) or parameter.name in UNITS or self.find(parameter.name):
            raise BadExpression(f"The parameter name {parameter.name!r} is not valid, or is taken.")
        self.value(parameter)
        self.all.append(parameter)
        return parameter

    def next_model_name(self):
        return next(name for name in (f"d{number + 1}" for number in range(len(self.all) + 1)) if not self.find(name))

    def set_expression(self, parameter, expression):
        before, parameter.expression = parameter.expression, expression
        try:
            for one in self.all:
                self.value(one)
        except BadExpression:
            parameter.expression = before
            raise

    def remove(self, parameter):
        """False while another one uses it."""
        if any(other.uses(parameter) for other in self.all):
            return False
        self.all.remove(parameter)
        return True

    def value(self, parameter, asking=()):
        if parameter in asking:
            raise BadExpression(f"The expression of {parameter.name} refers to itself.")
        return self.evaluate(parameter.expression, parameter.unit, (*asking, parameter))

    def evaluate(self, expression, unit, asking=()):
        """A number without a unit is in `unit`."""
        if unit not in UNITS:
            raise BadExpression(f"Invalid unit: {unit}")
        try:
            # Units become texts, since "in" is a word of Python's own.
            tree = ast.parse(_WITH_UNIT.sub(r"(\1*'\2')", expression).strip(), mode="eval")
            result = _as_kind(self._quantity(tree.body, UNITS[unit], asking), UNITS[unit], UNITS[unit].powers)
        except (SyntaxError, ValueError, ArithmeticError):
            raise BadExpression(f"Invalid expression: {expression}") from None
        return result.value

    def _quantity(self, node, unit, asking):
        match node:
            case ast.Constant(value=str(name)) if name in UNITS:
                return UNITS[name]
            case ast.Constant(value=int() | float() as number) if math.isfinite(number):
                return Quantity(float(number))
            case ast.Name(id=name) if self.find(name):
                return Quantity(self.value(self.find(name), asking), UNITS[self.find(name).unit].powers)
            case ast.UnaryOp(op=ast.USub() | ast.UAdd() as sign):
                value, powers = self._quantity(node.operand, unit, asking)
                return Quantity(-value if isinstance(sign, ast.USub) else value, powers)
            case ast.BinOp():
                left, right = (self._quantity(side, unit, asking) for side in (node.left, node.right))
                return _combine(node.op, left, right, unit)
        raise ValueError


def _combine(operator, left, right, unit):
    match operator:
        case ast.Mult():
            return Quantity(left.value * right.value, tuple(a + b for a, b in zip(left.powers, right.powers)))
        case ast.Div():
            return Quantity(left.value / right.value, tuple(a - b for a, b in zip(left.powers, right.powers)))
        case ast.Add() | ast.Sub():
            powers = left.powers if any(left.powers) else right.powers
            first, second = (_as_kind(side, unit, powers).value for side in (left, right))
            return Quantity(first + second if isinstance(operator, ast.Add) else first - second, powers)
    raise ValueError


def _as_kind(quantity, unit, powers):
    if quantity.powers == powers:
        return quantity
    if any(quantity.powers) or unit.powers != powers:
        raise ValueError
    return Quantity(quantity.value * unit.value, powers)
