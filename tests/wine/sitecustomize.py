"""Beside a test under Wine, Linux's Python knows what Windows' does: "Z:/folder" is an absolute path."""

import os

_is_absolute = os.path.isabs
os.path.isabs = lambda path: _is_absolute(path) or os.fsdecode(path).startswith("Z:/")
