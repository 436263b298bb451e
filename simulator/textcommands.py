"""The commands of Fusion's text-commands window, as far as the simulator knows them."""


class CommandError(Exception):
    """A command that Fusion refuses; the text is what its window prints."""


def run(session, command):
    """What the command prints; raises CommandError."""
    name, _, argument = command.strip().partition(" ")
    handler = _COMMANDS.get(name.lower())
    if handler is None:
        raise CommandError(f"There is no command {name}")
    return handler(session, argument.strip()) or ""


def _active_workspace(session, argument):
    return session.workspace.name


def _switch_to_tab(session, argument):
    if not argument.isdigit() or int(argument) >= len(session.documents):
        raise CommandError(f"Tab index {argument} is out of range")
    session.activate(session.documents[int(argument)])


# Fusion doesn't mind the case of a command's name.
_COMMANDS = {
    "debugcommands.activeworkspace": _active_workspace,
    "ui.switchtotab": _switch_to_tab,
}
