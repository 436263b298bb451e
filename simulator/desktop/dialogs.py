"""Dialogs that Fusion is known to show, so that a test can raise any of them by its category."""

from dataclasses import dataclass, field

FUSION_CLASS = "Qt683QWindowIcon"


@dataclass(frozen=True)
class Dialog:
    title: str
    text: str = ""
    buttons: list = field(default_factory=lambda: ["OK"])
    size: tuple = (560, 240)
    class_name: str = FUSION_CLASS
    controls: list = field(default_factory=list)
    image: str = "Fusion360.exe"
    blocks: bool = True


DIALOGS = {
    "fusion_gpu_device_lost": Dialog(
        "Fusion Electronics", "SkiaWindowContextDx12: unrecoverable D3D12 device error. The canvas stopped drawing."
    ),
    "fusion_unexpected_condition": Dialog(
        "Fusion Electronics",
        "Fusion Electronics has detected an unexpected condition: pusher.cpp(2114), inLocator",
    ),
    "lbr_open_error": Dialog(
        "Fusion",
        "parts.lbr has errors and cannot be opened. Close the empty design file without saving.",
    ),
    "upload_in_progress": Dialog(
        "Fusion",
        "3D packages are being uploaded to your Fusion hub. If you close now, you lose these changes. "
        "Are you sure you want to close?",
        ["Yes", "No"],
    ),
    "save_blocked_by_upload": Dialog("Fusion", "The design cannot be saved while packages are on their way."),
    "update_nag": Dialog("Fusion", "A software update is available.", ["Update Now", "Later"]),
    "linked_design_picker": Dialog(
        "Select Electronics Design File", "The file is linked to multiple Electronics designs.", ["OK", "Cancel"]
    ),
    "recovery": Dialog("Recovered Documents", "Document recovery: Fusion kept unsaved work.", ["Open", "Close"]),
    "recovery_question": Dialog(
        "Open recovery document instead?", "A recovery document is newer than the saved one.", ["Yes", "No"]
    ),
    "recovery_popup": Dialog("Fusion360", "Document recovery", ["Close"], (400, 200)),
    "save_changes": Dialog("Save", "Do you want to save changes to 'Preamp v3'?", ["Save", "Don't Save", "Cancel"]),
    "what_to_design": Dialog("What do you want to design?", "Electronics, Part, Assembly", ["Create", "Cancel"]),
    "create_confirm": Dialog("Fusion", "R0805X doesn't exist. Create new footprint 'R0805X'?", ["Yes", "No"]),
    "crash_report": Dialog(
        "Fusion Error Report",
        "A software problem has caused Fusion to close unexpectedly.",
        ["Send Report", "Close"],
        image="Fusion360Helper.exe",
        blocks=False,
    ),
    "settings_dialog_cancel": Dialog("Grid", "Display Style Dots Lines. Size 0.1 inch, Finest", ["OK", "Cancel"]),
    "already_open": Dialog(
        "Fusion",
        "Fusion is already open. Multiple instances are not supported.",
        ["Launch", "Cancel"],
        image="FusionLauncher.exe",
        blocks=False,
    ),
    "signin_required": Dialog("Welcome to Fusion", "Sign in with your Autodesk account.", ["Sign In"]),
    "launch_error": Dialog(
        "Fusion",
        "Error launching streamed application: files are missing or incomplete. Please re-install the application.",
        image="FusionLauncher.exe",
        blocks=False,
    ),
    "operation_error": Dialog("Error", "The operation failed: invalid geometry."),
    # Its text is drawn by a web view, so that only the title can be read.
    "generic_modal_read_screenshot": Dialog("Fusion 360", "", []),
    "unknown": Dialog("Fusion", "Something happened."),
    "file_dialog": Dialog(
        "Open",
        "",
        ["Open", "Cancel"],
        (900, 560),
        "#32770",
        [{"name": "File name:", "role": "Edit", "automationId": "1148", "value": ""}],
    ),
    # Not a modal dialog: Fusion offers its update on a window of its own, and goes on working.
    "update_offer": Dialog("Fusion update", "A newer Fusion is ready.", ["Update Now"], blocks=False),
}

# Buttons that end Fusion and start it again with the new version.
RESTARTING_BUTTONS = {"Install Now", "Restart Now"}
