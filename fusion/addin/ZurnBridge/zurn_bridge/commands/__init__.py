"""The add-in's commands: one module for each subject, each with a table COMMANDS of name and function.

A command is a function (app, args) that runs on Fusion's main thread. It returns success(...), or raises CommandFailed.
Each module's description lists its commands with what they take and what their `data` holds. Those that open documents
also take calledAs: what the caller calls the document, though Fusion may open a copy under another name.
"""

import contextlib
import traceback

from .. import callers_work, callers_work_file, front_tab, opened_by_verbs, verb_steps
from ..argument_values import telling_ignored
from ..design_documents import design_of
from ..files_on_disk import is_older_than_file, newer_than_disk, opened_from
from ..meant_without_name import other_one_meant
from ..open_documents import BOARD, SCHEMATIC, identified, identity, newer_version, open_tabs, plain_name
from ..replies import AnswerFirst, CommandFailed, Refused, raised
from . import (
    application,
    banner,
    board,
    cloud_files,
    earlier_copies,
    electronics,
    gerbers,
    mechanical,
    models,
    opening,
    scripts,
    sources,
)

COMMANDS = {
    **application.COMMANDS,
    **banner.COMMANDS,
    **board.COMMANDS,
    **cloud_files.COMMANDS,
    **earlier_copies.COMMANDS,
    **electronics.COMMANDS,
    **gerbers.COMMANDS,
    **mechanical.COMMANDS,
    **models.COMMANDS,
    **opening.COMMANDS,
    **scripts.COMMANDS,
    **sources.COMMANDS,
}

# What is in front counts for these where no name is given, so each says which document it was.
ON_A_DOCUMENT = {
    scripts.execute_text_command,
    *(command for module in (board, electronics, gerbers, models, sources) for command in module.COMMANDS.values()),
}

OPENS = {*opening.COMMANDS.values(), earlier_copies.replace_earlier, application.note_opened}
# Steps of verbs that come back to the user's tab use these, too.
SHOWS = {
    application.activate_document,
    electronics.show_schematic,
    electronics.show_2d_board,
    electronics.show_3d_board,
}

FILE_IS_NEWER = "{} was written anew after it was opened, and what is open lacks that."
NAMES = ("name", "documentName", "expectDocument", "documentId")


def run(app, main_thread, name, args, caller, caller_waits):
    """The answer of the command `name`; a failure is an answer too."""
    command = COMMANDS.get(name)
    try:
        if not command:
            raise CommandFailed(f"Unknown command '{name}'.", "unknown_command")
        return main_thread.run(name, lambda: answer(command, app, args, caller), caller_waits)
    except CommandFailed as failed:
        return failed.answer


def answer(command, app, args, caller=""):
    """`turn` tells of which verb the command is a step; every command takes it."""
    with verb_steps.step_of(args.get("turn")):
        before = app.activeDocument
        ends_fusion = command is application.close_all_documents or args.get("endsFusion") is True
        with noting(app, caller, ends_fusion):
            reply = outcome(command, app, args)
            if command in OPENS:
                note_shown(app, reply, called_as=args.get("calledAs"))
                note_failed(app, command, reply, args)
            elif command in SHOWS and not comes_back(args):
                note_shown(app, reply, is_named=any(map(args.get, NAMES)))
        goes_on = isinstance(reply, AnswerFirst)
        if not goes_on:
            tell_document(app, command, reply)
        verb_steps.note_front(before, app.activeDocument)
        front_tab.serve_the_user(app)
        if goes_on:
            return reply._replace(afterwards=lambda: finish(app, caller, reply.afterwards))
        if verb_steps.has_moved():
            reply["movedTab"] = True
        return reply


def comes_back(args):
    """Whether the user's tab does at the end of the verb."""
    turn = verb_steps.running_turn()
    return args.get("comesBack") is True or bool(turn and turn.keeps_tab)


def opened_document(app, reply):
    """The one that a command has opened or shown, else None."""
    return identified(app, reply["data"].get("documentId"))


def tell_document(app, command, reply):
    """Adds to the answer on which document the command worked, and whether the cloud has a newer version."""
    if reply["success"] and command in ON_A_DOCUMENT:
        document = opened_document(app, reply) or verb_steps.used_document(app)
        if document:
            reply.setdefault("documentName", plain_name(document))
            reply.setdefault("documentId", identity(document))
    warning = version_warning(app, command)
    if warning:
        reply["versionWarning"] = warning


def version_warning(app, command):
    """Once in a verb for each design on which it works: that the cloud or its file has a newer version. Else None."""
    turn, document = verb_steps.running_turn(), verb_steps.used_document(app)
    if not turn or not document or identity(document) in turn.known_versions:
        return None
    if not turn.asked and command not in ON_A_DOCUMENT:
        return None  # the verb has looked for no design so far
    if turn.known_versions and not verb_steps.has_looked():
        return None  # this one is only in front by now
    design = design_of(app, document)
    turn.known_versions |= {identity(one) for one in (document, *design.values())}
    drawings = [design[kind] for kind in (SCHEMATIC, BOARD) if kind in design]
    warnings = [FILE_IS_NEWER.format(opened_from(one)) for one in drawings if is_older_than_file(one)]
    with contextlib.suppress(RuntimeError):  # the cloud is out of reach
        versions = [(plain_name(one), newer_version(one) or newer_than_disk(app, one)) for one in drawings]
        if newer := [f"{name} is open, and version {version} is newer" for name, version in versions if version]:
            warnings.append(f"This is not the newest version in the cloud: {', '.join(newer)}.")
    return " ".join(warnings) or None


def finish(app, caller, work):
    with noting(app, caller):
        note_shown(app, work())


@contextlib.contextmanager
def noting(app, caller, ends_fusion=False):
    """Around a step: its caller means what comes up meanwhile, unless that is more than one design."""
    before = {identity(tab): tab for tab in open_tabs(app)}
    with callers_work.step_of(app, caller, ends_fusion):
        try:
            yield
        finally:
            new = [tab for tab in open_tabs(app) if identity(tab) not in before]
            design = design_of(app, new[0]).values() if new else []
            if new and not ends_fusion and all(tab in design for tab in new):
                opened_by_verbs.note_opened(new)
                is_view = len(design) > len(new)  # of what was open
                if not (is_view or opened_by_verbs.is_made(new[0])):
                    callers_work.note_work(app, new[0])
    callers_work_file.write()


def note_shown(app, reply, is_named=True, called_as=None):
    """What was asked for is meant from now on, also when it was in front before.

    Without a name, that is no sign when somebody else has brought it there. `called_as` is the name under which the
    caller has opened or made it, whatever Fusion calls it.
    """
    document = isinstance(reply, dict) and reply["success"] and opened_document(app, reply)
    if document and (is_named or not other_one_meant(app, document)):
        callers_work.note_work(app, document, called_as)


def note_failed(app, command, reply, args):
    if command in opening.COMMANDS.values() and isinstance(reply, dict) and not reply["success"]:
        names = map(args.get, ("copyOf", "filePath", "fileName", "name", "documentName", "fileId", "urn"))
        callers_work.note_missing(app, str(next(filter(None, names), "")), is_open="documentId" in reply)


@telling_ignored
def outcome(command, app, args):
    try:
        mechanical.session.announce_if_due()
        return command(app, args)
    except Refused as failed:
        return failed.answer
    except OSError as error:
        return CommandFailed(
            f"Fusion could not read or write {error.filename or 'a file'}: {error.strerror or error}.",
            "file_access_failed",
            "Name a path that the user may write to on the Fusion machine, and that no other program holds open.",
        ).answer
    except Exception as error:
        return raised(error, traceback.format_exc())
