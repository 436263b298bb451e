"""adsk.fusion: the parameters and the timeline of a parametric design. `_entity` of a collection is the document."""

import contextlib

from adsk.base import Base, Collection, Entity, member, session

import parameters


@contextlib.contextmanager
def refusing_bad_expressions():
    try:
        yield
    except parameters.BadExpression as error:
        raise RuntimeError(f"3 : {error}") from None


def expression_of(value_input, unit):
    """A real value is in cm or radians, whatever the unit."""
    if value_input.stringValue:
        return value_input.stringValue
    size = parameters.UNITS.get(unit, parameters.UNITS[""]).value
    return f"{value_input.realValue / size:.12g} {unit}".strip()


class FeatureHealthStates:
    HealthyFeatureHealthState, WarningFeatureHealthState, ErrorFeatureHealthState = range(3)
    SuppressedFeatureHealthState, RolledBackFeatureHealthState, UnknownFeatureHealthState = 3, 4, 5


class Healthy(Base):
    """What stands for a step of the history."""

    name = member("name", settable=True)
    errorOrWarningMessage = member("error")

    @property
    def isSuppressed(self):
        return False

    @property
    def healthState(self):
        states = FeatureHealthStates
        return states.ErrorFeatureHealthState if self._entity.error else states.HealthyFeatureHealthState


class TimelineObject(Healthy):
    isGroup = isRolledBack = False

    entity = member("made")

    def __init__(self, entity, index):
        super().__init__(entity)
        self.index = index


class Timeline(Collection):
    def _items(self):
        return [TimelineObject(step, index) for index, step in enumerate(self._entity.history.steps)]


class Parameter(Entity):
    name = member("name")
    unit = member("unit")

    def __init__(self, entity, document):
        super().__init__(entity)
        self._document = document
        self._all = document.history.parameters

    @property
    def isValid(self):
        return self._entity in self._document.history.parameters.all

    @property
    def value(self):
        return self._all.value(self._entity)

    @property
    def expression(self):
        return self._entity.expression

    @expression.setter
    def expression(self, expression):
        with refusing_bad_expressions():
            self._all.set_expression(self._entity, expression)
        self._document.history.compute()
        session().mark_modified(self._document)

    @property
    def comment(self):
        return self._entity.comment

    @comment.setter
    def comment(self, comment):
        self._entity.comment = comment
        session().mark_modified(self._document)


class UserParameter(Parameter):
    def deleteMe(self):
        """False while another parameter uses it."""
        removed = self._all.remove(self._entity)
        if removed:
            session().mark_modified(self._document)
        return removed


class ModelParameter(Parameter):
    pass


class ParameterList(Collection):
    def _items(self):
        found = self._entity.history.parameters.all
        return [(ModelParameter if one.owner else UserParameter)(one, self._entity) for one in found]

    def itemByName(self, name):
        return self._find("name", name)


class UserParameters(ParameterList):
    def _items(self):
        return [parameter for parameter in super()._items() if isinstance(parameter, UserParameter)]

    def add(self, name, value, units, comment):
        parameter = parameters.Parameter(name, expression_of(value, units), units, comment)
        with refusing_bad_expressions():
            self._entity.history.parameters.add(parameter)
        session().mark_modified(self._entity)
        return UserParameter(parameter, self._entity)


class FusionUnitsManager(Base):
    defaultLengthUnits = "mm"
    internalUnits = "cm"

    def convert(self, valueInInputUnits, inputUnits, outputUnits):
        return valueInInputUnits * parameters.UNITS[inputUnits].value / parameters.UNITS[outputUnits].value
