"""The commands of Fusion's text-commands window, as far as the simulator knows them."""

from pathlib import Path

import fusion_commands
import package_3d
from editor.command_line import CommandError
from fusion_faults import carry_out


def run(session, command):
    """What the command prints; raises CommandError."""
    name, _, argument = command.strip().partition(" ")
    known = next((known for known in _COMMANDS if known.lower() == name.lower()), None)
    if known is None:
        raise CommandError(f"There is no command {name}")
    argument = argument.strip()
    return carry_out(session.windows, known, {"argument": argument}, lambda: _COMMANDS[known](session, argument)) or ""


def _active_workspace(session, argument):
    return session.workspace.name


def _start_command(session, argument):
    if not fusion_commands.start(session, argument):
        raise CommandError(f"There is no command definition {argument}")


def _list(session, argument):
    return "\n".join(_COMMANDS)


def _switch_to_tab(session, argument):
    if not argument.isdigit() or int(argument) >= len(session.tabs()):
        raise CommandError(f"Tab index {argument} is out of range")
    session.activate(session.tabs()[int(argument)])


def _new_design_from_local(session, argument):
    path = _path(argument)
    if not path.is_file():
        raise CommandError(f"File not found: {path}")
    session.open_file(path)


def _copy_to_desktop(session, argument):
    """Writes the document in front as a file of Fusion's own format, whatever the extension asked for."""
    document = session.active
    if document.drawing is None:
        raise CommandError(f"{document.name} can't be copied to the desktop")
    _path(argument).write_bytes(document.drawing.packed())


def _electron_run(session, argument):
    """A line of editor commands, for the electronics document in front."""
    if session.active.editor is None:
        raise CommandError("Please run the command in an electronics document")
    return session.active.editor.run(argument)


def _repaint(session, argument):
    """The simulated screen is always up to date."""


def _path(argument):
    """Text commands take blanks for the end of an argument, so a path with a blank is cut short there."""
    return Path(argument.split(" ")[0])


_COMMANDS = {
    "Commands.Start": _start_command,
    "DebugCommands.ActiveWorkspace": _active_workspace,
    "Document.CopyToDesktop": _copy_to_desktop,
    "Document.newDesignFromLocal": _new_design_from_local,
    "Electron.Create3DPackage": lambda session, argument: package_3d.create(session),
    "Electron.ImmediateRepaint": _repaint,
    "Electron.run": _electron_run,
    "PTransaction.Abort": lambda session, argument: session.transactions.abort(),
    "PTransaction.Commit": lambda session, argument: session.transactions.commit(),
    "PTransaction.Start": lambda session, argument: session.transactions.start(),
    "TextCommands.List": _list,
    "UI.SwitchToTab": _switch_to_tab,
}
