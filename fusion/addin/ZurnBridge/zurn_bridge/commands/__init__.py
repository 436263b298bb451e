"""The add-in's commands: one module for each subject, each with a table COMMANDS of name and function.

A command is a function (app, args) that runs on Fusion's main thread. It returns success(...), or raises CommandFailed.
Each module's description lists its commands with what they take and what their `data` holds. Those that open documents
also take calledAs: the name of their file, though Fusion may open a copy under another one.
"""

import contextlib
import traceback

from .. import documents, front_tab, kept_notes, meant, opened_by_verbs, unsaved_work, verb_steps
from ..argument_values import telling_ignored
from ..design_documents import design_of
from ..files_on_disk import cloud_file, is_older_than_file, newer_than_disk, opened_from
from ..open_documents import BOARD, SCHEMATIC, identified, identity, newer_version, note_name, open_tabs, plain_name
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

NAMESAKES = "'{}' is the name of other open designs, too ({}): name each by its documentId."
CHANGES_GONE = "'{}' was closed with unsaved changes of yours, which this one lacks: make them again."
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
        with noting(app, caller):
            reply = outcome(command, app, args)
            if command in OPENS and not note_shown(app, reply, called_as=args.get("calledAs")):
                meant.note_awaited()
            if command in OPENS or command is cloud_files.save_to_cloud:
                tell_namesakes(app, reply)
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
        files = {file.id for one in drawings if (file := one.isSaved and cloud_file(app, one))}
        for tab in open_tabs(app):
            if tab not in design.values() and not tab.isSaved and (file := cloud_file(app, tab)) and file.id in files:
                warnings.append(f"A correction of it is open, which isn't saved: {opened_from(tab)} ({identity(tab)}).")
    return " ".join(warnings) or None


def finish(app, caller, work):
    with noting(app, caller):
        note_shown(app, work())


@contextlib.contextmanager
def noting(app, caller):
    """Around a step: its caller means what comes up meanwhile, unless that is more than one design."""
    before = {identity(tab): tab for tab in open_tabs(app)}
    with meant.step_of(caller):
        try:
            yield
        finally:
            new = [tab for tab in open_tabs(app) if identity(tab) not in before]
            design = design_of(app, new[0]).values() if new else []
            if new and all(tab in design for tab in new):
                opened_by_verbs.note_opened(new)
                is_view = len(design) > len(new)  # of what was open
                if not (is_view or opened_by_verbs.is_made(new[0]) or meant.is_fusions_own(app, new[0])):
                    meant.note_work(app, new[0])
    kept_notes.write()


def note_shown(app, reply, is_named=True, called_as=None):
    """What was asked for is meant from now on, also when it was in front before. None where it isn't open.

    Without a name, that is no sign when somebody else has brought it there. `called_as` is the name of its file.
    """
    document = isinstance(reply, dict) and reply["success"] and opened_document(app, reply)
    if document and called_as and not document.isSaved:
        for one in design_of(app, document).values():
            note_name(one, called_as)
        reply["data"].update(documents.state(app, document))
    if document and (is_named or meant.is_meant(app, document)):
        if meant.has_lost_changes(app, document):
            reply["warnings"] = [*reply.get("warnings", []), CHANGES_GONE.format(plain_name(document))]
        meant.note_work(app, document)
    return document or None


def tell_namesakes(app, reply):
    told = isinstance(reply, dict) and reply["success"] and {**reply, **reply["data"]}.get("documentId")
    document = told and identified(app, told)
    if document and (others := meant.namesakes(app, document)):
        told = NAMESAKES.format(plain_name(document), ", ".join(map(identity, others)))
        if changed := [identity(one) for one in others if unsaved_work.is_changed(app, one)]:
            told += f" {', '.join(changed)} has unsaved changes, which this one may lack."
        reply["warnings"] = [*reply.get("warnings", []), told]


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
