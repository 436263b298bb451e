"""Scripts and Fusion's text commands.

    run_modeling_script   script, expectDocument? that it is meant for -> result: what the script left in its variable
                          `result`; beside data: output, the text that it printed. An exception: error, exception,
                          traceback, output. ownStepIn? (a documentId): the script is the program's own step in its
                          scratch, and no work. fromCaller? true: what the script closes
                          unsaved leaves a copy
    execute_text_command  command, expectDocument? that it is meant for, opens? (see safe_opening.py), fromCaller? as in
                          electronics.py -> output: the text that Fusion answered
    list_text_commands    filter? (text to look for) -> commands [text], count
"""

import contextlib
import io
import linecache
import re
import traceback

import adsk

from .. import arguments, documents, drawing_files, editor, safe_opening, unsaved_copies, unsaved_work
from ..meant import works_in_front
from ..open_documents import open_tabs
from ..opened_by_verbs import is_made
from ..replies import raised, success

SCRIPT_NAME = "<script>"
# Files are closed without an argument.
CLOSES_DOCUMENTS = re.compile(r"\.close\s*\(\s*[^)\s]")
EDITOR_LINE = re.compile(r"\s*Electron\.run\s(.*)", re.IGNORECASE | re.DOTALL)
STARTS_COMMAND = re.compile(r"\s*Commands\.Start\s", re.IGNORECASE)
# A script that goes through the open documents, or makes one, chooses for itself where it works.
GOES_TO_FRONT = re.compile(r"\bactive[A-Z]|Electron\.run|Commands\.Start|commandDefinitions")
CHOOSES_DOCUMENT = re.compile(r"\.documents\b|importToNewDocument")
CHANGES = re.compile(
    r"\.(?:add|close|copy|cut|delete|execute|import|move|paste|remove|save|set|transform|undo)\w*\s*\("
    r"|\.\w+\s*[-+*/]?=(?!=)"
)


def run_modeling_script(app, args):
    script = arguments.text(args, "script")
    if not args.get("ownStepIn"):
        may_close = args.get("fromCaller") is True and CLOSES_DOCUMENTS.search(script)
        with works_in_front(app, args, changes_front(app, script)):
            with unsaved_copies.leaving_copies(app, open_tabs(app) if may_close else []):
                return run(app, script)
    with unsaved_work.own_step(app, documents.identified(app, args["ownStepIn"])):
        return run(app, script)


def changes_front(app, script):
    """Whether a script seems to change what is in front, and not only to read it.

    The program's scratch doesn't count: a verb has left it there for its caller.
    """
    if not GOES_TO_FRONT.search(script) or CHOOSES_DOCUMENT.search(script) or not CHANGES.search(script):
        return False
    return not (app.activeDocument and is_made(app.activeDocument))


def run(app, script):
    names = {"__name__": "zurn_script", "app": app, "ui": app.userInterface, "adsk": adsk}
    linecache.cache[SCRIPT_NAME] = (len(script), None, script.splitlines(True), SCRIPT_NAME)  # for its traceback
    printed = io.StringIO()
    try:
        with contextlib.redirect_stdout(printed):
            exec(compile(script, SCRIPT_NAME, "exec"), names)
    except BaseException as error:  # sys.exit() in a script must not end Fusion
        return {**raised(error, script_traceback(error)), "output": printed.getvalue()}
    return success({"result": names.get("result")}, output=printed.getvalue())


def script_traceback(error):
    """The traceback from the script's own first line on."""
    frames = error.__traceback__
    while frames and frames.tb_frame.f_code.co_filename != SCRIPT_NAME:
        frames = frames.tb_next
    return "".join(traceback.format_exception(type(error), error, frames))


def execute_text_command(app, args):
    command = arguments.text(args, "command")
    if command.startswith(drawing_files.OPENING):
        drawing_files.refuse_unreadable(command[len(drawing_files.OPENING):].strip())
    with documents.named_in_front(app, args), safe_opening.opening(app, args.get("opens")) as opened:
        line = EDITOR_LINE.match(command)
        changes = editor.changes_design(line[1]) if line else STARTS_COMMAND.match(command)
        with works_in_front(app, args, changes):
            output = app.executeTextCommand(command)
    return success({"output": output or "", **opened})


def list_text_commands(app, args):
    wanted = arguments.text(args, "filter", default="").lower()
    listed = app.executeTextCommand("TextCommands.List").splitlines()
    found = [line.strip() for line in listed if line.strip() and wanted in line.lower()]
    return success({"commands": found, "count": len(found)})


COMMANDS = {
    "run_modeling_script": documents.in_its_document(run_modeling_script),
    "execute_text_command": execute_text_command,
    "list_text_commands": list_text_commands,
}
