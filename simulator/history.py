"""How a design came about: its parameters and its timeline, and transactions that can be taken back."""

import copy

import solids
from editor.command_line import CommandError
from parameters import Parameter, Parameters


class Step:
    """One entry of the timeline."""

    def __init__(self, name, made=None):
        self.name = name
        self.made = made  # the sketch or the feature, as the interface gives it
        self.error = ""

    def compute(self, parameters):
        """Most steps depend on no parameter."""


class Extrusion(Step):
    """A box on a rectangle of a sketch; box_of(cm) answers its two corners."""

    def __init__(self, name, box_of):
        super().__init__(name)
        self.bodies = [solids.Body("", *box_of(0))]
        self.distance = None
        self._box_of = box_of

    def compute(self, parameters):
        """A feature that fails keeps its last body."""
        distance = parameters.value(self.distance)
        self.error = "" if distance else f"{self.name}: The distance of the extrusion is zero."
        if distance:
            self.bodies[0].low, self.bodies[0].high = self._box_of(distance)


class History:
    def __init__(self):
        self.is_kept = True  # False in a direct design
        self.parameters = Parameters()
        self.steps = []

    def keep(self, is_kept):
        if not is_kept:
            self.parameters, self.steps = Parameters(), []
        self.is_kept = is_kept

    def next_name(self, kind):
        return f"{kind}{sum(step.name.startswith(kind) for step in self.steps) + 1}"

    def add(self, step):
        if self.is_kept:
            self.steps.append(step)

    def extrude(self, box_of, expression):
        """Raises BadExpression."""
        extrusion = Extrusion(self.next_name("Extrude"), box_of)
        extrusion.distance = Parameter(self.parameters.next_model_name(), expression, "mm", owner=extrusion)
        extrusion.compute(self.parameters)
        if self.is_kept:
            self.parameters.add(extrusion.distance)
        self.add(extrusion)
        return extrusion

    def compute(self):
        for step in self.steps:
            step.compute(self.parameters)


class Transactions:
    """Fusion's text commands PTransaction.Start, .Commit and .Abort."""

    def __init__(self, session):
        self._session = session
        self._open = None  # (document, whether it had changes, [(thing, its members)])

    def start(self):
        document = self._session.active
        if self._open:
            raise CommandError("A transaction is already open")
        if document.model is None:
            raise CommandError("The active document is no design")
        history = document.history
        things = [history, history.parameters, *history.parameters.all, *history.steps, *document.model.entities()]
        self._open = document, document.modified, [(thing, _members(thing)) for thing in things]
        return "1"

    def commit(self):
        self._end()
        return "1"

    def abort(self):
        """In place, so that what a script got before the start still stands for the same things."""
        document, was_modified, things = self._end()
        document.modified = was_modified
        for thing, members in things:
            vars(thing).update(members)
        self._session.show_title()
        return "1"

    def _end(self):
        if not self._open:
            raise CommandError("No transaction is open")
        ended, self._open = self._open, None
        return ended


def _members(thing):
    return {name: copy.copy(value) if isinstance(value, list) else value for name, value in vars(thing).items()}
