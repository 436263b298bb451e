"""Reading a command's arguments. A value of another type counts as missing."""

from .replies import CommandFailed

REQUIRED = object()


def text(args, key, default=REQUIRED):
    value = args.get(key)
    if isinstance(value, str) and (value or default is not REQUIRED):
        return value
    return missing(key, default)


def missing(key, default):
    if default is REQUIRED:
        raise CommandFailed(f"{key} is required.", "bad_args")
    return default
