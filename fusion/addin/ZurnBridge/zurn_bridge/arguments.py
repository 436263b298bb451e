"""Reading a command's arguments. What can't be read as what it must be is ignored, but for a number with a unit."""

import os

from . import folders, host_files
from .argument_values import has_unit, ignore, number_in, text_in
from .replies import CommandFailed

REQUIRED = object()


def text(args, *keys, default=REQUIRED):
    """The first of the keys that holds a text which isn't empty."""
    for key in keys:
        given = _text(key, args.get(key))
        if given.strip():
            return given
    if default is REQUIRED:
        raise CommandFailed(f"{keys[0]} is required.", "bad_args")
    return default


def _text(key, value):
    if value is None:
        return ""
    found = text_in(value)
    if found is None:
        ignore(key)
    return found or ""


def texts(args, *keys):
    """The texts of a list, or one text as a list; at least one."""
    for key in keys:
        given = args.get(key)
        found = [_text(key, one) for one in (given if isinstance(given, list) else [given])]
        found = [one for one in found if one.strip()]
        if found:
            return found
    raise CommandFailed(f"{keys[0]} is required: a list of texts.", "bad_args")


def number(args, key, default):
    if args.get(key) is None:
        return default
    if has_unit(args[key]):
        raise CommandFailed(f"{key} must be a number, not {args[key]}.", "bad_args")
    value = number_in(args[key])
    if value is None:
        ignore(key)
    return default if value is None else value


def existing_file(args, *keys):
    """Path of a file that Fusion is to open, with forward slashes."""
    path = plain_path(text(args, *keys))
    if not os.path.isfile(path):
        raise CommandFailed(f"No file at {path} on the Fusion machine.", "file_not_found")
    return path


def output_path(args, default=None):
    """`outputPath` with forward slashes; its folder exists afterwards, and no file of that name does.

    So a file that is there afterwards is the new one, and Fusion never asks whether to replace it. Ask for it last: a
    command that can't be carried out must leave the old file alone. `default` is the name of a file in the temporary
    folder.
    """
    path = text(args, "outputPath", default=None if default else REQUIRED)
    path = plain_path(path or os.path.join(host_files.temp_folder(), "zurn-fusion", default))
    folders.make(os.path.dirname(path))
    if os.path.exists(path):
        os.remove(path)
    return path


def write_output(args, data):
    """Writes to `outputPath` what a user may work on: its path, and that of the old file if there was another."""
    path = plain_path(text(args, "outputPath"))
    folders.make(os.path.dirname(path))
    return {"path": path, "backup": host_files.write_keeping_old(path, data)}


def output_folder(args):
    return folders.make(plain_path(text(args, "outputDir")))


def plain_path(path):
    """A path that can't end the text command it is written into."""
    if any(ord(letter) < 32 for letter in path):
        raise CommandFailed("A path can't hold control characters.", "bad_args")
    return path.strip().replace("\\", "/")
