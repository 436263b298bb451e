"""EXPORT: pictures, scripts and netlists of the drawing."""

from pathlib import Path

from editor import library_script, render, spice
from editor.command_line import CommandError


def export(editor, words):
    """EXPORT IMAGE 'a.png' MONOCHROME WINDOW 300, EXPORT SCRIPT 'a.scr', EXPORT SPICENETLIST 'a.cir'."""
    if len(words) < 2:
        raise CommandError("EXPORT takes a kind and a path")
    kind, path, *options = words
    exporter = _EXPORTERS.get((editor.drawing.kind, kind.upper())) or _EXPORTERS.get(kind.upper())
    if exporter is None:
        raise CommandError(f"Can't export {kind}")
    path = Path(path)
    if path.exists() and not editor.yes(f"{path} exists. Overwrite?"):
        return None
    content = exporter(editor, options)
    if content is None:
        return "The image is too large"
    try:
        path.write_bytes(content)
    except OSError as error:
        raise CommandError(f"Can't write {path}: {error.strerror}") from None


def _image(editor, options):
    options = [option.upper() for option in options]
    resolution = next((int(option) for option in options if option.isdigit()), 150)
    box = editor.visible_box() if "WINDOW" in options else None
    picture = render.picture(editor, resolution, box, "MONOCHROME" in options)
    return picture and picture.png()


_EXPORTERS = {
    "IMAGE": _image,
    ("lbr", "SCRIPT"): lambda editor, options: library_script.write(editor.drawing.content).encode(),
    ("sch", "SPICENETLIST"): lambda editor, options: spice.netlist(editor.drawing.content).encode(),
}

COMMANDS = {"EXPORT": export}
