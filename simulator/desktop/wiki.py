"""The wiki's page on fabricators' design rules: the files in simulator/wiki/."""

import posixpath
from pathlib import Path

FILES = "/api/v1/pages/zurn/pcb-design-rules/files/"
_FOLDER = Path(__file__).resolve().parent.parent / "wiki"


def read(path):
    """(status, body, content type)"""
    file = _FOLDER / posixpath.normpath(f"/{path}").lstrip("/")
    if not file.is_file():
        return 404, b"no such file", "text/plain"
    return 200, file.read_bytes(), "application/json" if file.suffix == ".json" else "text/plain"
