"""Fusion's user interface: workspaces, message boxes, palettes."""

from adsk.base import Base, Collection, member, session, wrap
from adsk.palettes import Palettes

import fusion_commands


class DialogResults:
    DialogError, DialogOK, DialogCancel, DialogYes, DialogNo = -1, 0, 1, 2, 3


class MessageBoxButtonTypes:
    OKButtonType, OKCancelButtonType, RetryCancelButtonType, YesNoButtonType, YesNoCancelButtonType = range(5)


_BUTTONS = {0: ["OK"], 1: ["OK", "Cancel"], 2: ["Retry", "Cancel"], 3: ["Yes", "No"], 4: ["Yes", "No", "Cancel"]}
_RESULTS = {
    "OK": DialogResults.DialogOK,
    "Retry": DialogResults.DialogOK,
    "Cancel": DialogResults.DialogCancel,
    "Yes": DialogResults.DialogYes,
    "No": DialogResults.DialogNo,
}


class Workspace(Base):
    id = member("id")
    name = member("name")
    productType = member("product_type")

    @property
    def isActive(self):
        return self._entity is session().workspace

    def activate(self):
        return session().activate_workspace(self._entity)


class Workspaces(Collection):
    def _items(self):
        return [Workspace(workspace) for workspace in self._entity.workspaces]

    def itemById(self, id):
        return self._find("id", id)


class CommandDefinition(Base):
    """`_entity` is the command's id."""

    def __eq__(self, other):
        return isinstance(other, CommandDefinition) and self._entity == other._entity

    @property
    def id(self):
        return self._entity

    @property
    def name(self):
        return fusion_commands.COMMANDS[self._entity][0]

    def execute(self):
        return fusion_commands.start(session(), self._entity)


class CommandDefinitions(Collection):
    def _items(self):
        return [CommandDefinition(id) for id in fusion_commands.COMMANDS]

    def itemById(self, id):
        return self._find("id", id)


class UserInterface(Base):
    _only = None

    activeCommand = member("active_command")

    @staticmethod
    def of(entity):
        if UserInterface._only is None or UserInterface._only._entity is not entity:
            UserInterface._only = UserInterface(entity)
        return UserInterface._only

    @property
    def activeWorkspace(self):
        return wrap(Workspace, self._entity.workspace)

    @property
    def workspaces(self):
        return Workspaces(self._entity)

    @property
    def palettes(self):
        return Palettes(self._entity)

    @property
    def commandDefinitions(self):
        return CommandDefinitions(self._entity)

    def messageBox(self, text, title="", buttons=0, icon=0):
        """Stays up, and holds the main thread, until somebody answers."""
        answer = self._entity.windows.ask(title or "Fusion", text, _BUTTONS[buttons])
        return _RESULTS[answer]
