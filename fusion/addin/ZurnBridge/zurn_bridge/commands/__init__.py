"""The add-in's commands: one module for each subject, each with a table COMMANDS of name and function.

A command is a function (app, args) that runs on Fusion's main thread. It returns success(...), or raises CommandFailed.
Each module's description lists its commands with what they take and what their `data` holds.
"""

import traceback

from .. import documents, front_tab, own_documents, verb_steps
from ..argument_values import telling_ignored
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


def run(app, main_thread, name, args, caller_waits):
    """The answer of the command `name`; a failure is an answer too."""
    command = COMMANDS.get(name)
    try:
        if not command:
            raise CommandFailed(f"Unknown command '{name}'.", "unknown_command")
        return main_thread.run(name, lambda: answer(command, app, args), caller_waits)
    except CommandFailed as failed:
        return failed.answer


def answer(command, app, args):
    """`turn` tells of which verb the command is a step; every command takes it."""
    with verb_steps.step_of(args.get("turn")):
        before = app.activeDocument
        with own_documents.noting_own(app):
            reply = telling_ignored(outcome(command, app, args))
        if isinstance(reply, dict) and reply["success"] and command in ON_A_DOCUMENT:
            tell_document(reply, verb_steps.used_document(app))
        verb_steps.note_front(before, app.activeDocument)
        front_tab.serve_the_user(app)
        if isinstance(reply, AnswerFirst):
            return reply._replace(afterwards=lambda: finish(app, reply.afterwards))
        if isinstance(reply, dict) and verb_steps.has_moved():
            reply["movedTab"] = True
        return reply


def tell_document(reply, document):
    if document:
        reply.setdefault("documentName", documents.plain_name(document))
        reply.setdefault("documentId", documents.identity(document))


def finish(app, work):
    with own_documents.noting_own(app):
        work()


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
