"""Fusion's own commands, as its buttons and menus start them; each has an id."""

import eagle_import
import electronics_design
import package_3d

SELECT = "SelectCommand"  # what runs while no other command does

COMMANDS = {
    "ImportSCHAndBRDCmd": ("Import EAGLE schematic and board", eagle_import.start),
    "Package3DStop": ("Finish 3D package", package_3d.finish),
    "PreferencesCommand": ("Preferences", lambda session: session.preferences.open()),
    SELECT: ("Select", lambda session: None),
    # A guess: no such command is documented, and Fusion is said to ask in a dialog the first time.
    "Switch3DPcbDocCmd": ("Switch to 3D PCB", lambda session: electronics_design.show(session, "DesignProductType")),
    "SwitchPcbDocCmd": ("Switch to PCB document", lambda session: electronics_design.show(session, "BoardProductType")),
    "SwitchSchDocCmd": (
        "Switch to schematic document",
        lambda session: electronics_design.show(session, "SchematicProductType"),
    ),
}


def start(session, command_id):
    """False when there is no such command. It runs when the main thread is free again, after what started it.

    The command that the user is in ends at once.
    """
    if command_id not in COMMANDS:
        return False
    session.active_command = SELECT
    session.main_thread.post(lambda: COMMANDS[command_id][1](session))
    return True
