"""Files that Fusion's editor writes: pictures and netlists."""

import os
import re
import tempfile

from editor_lines import confirmed, quoted, type_line
from sch_reading import sfail


def output_path(wanted, folder, name):
    """Where a file goes: where the caller wants it, else into a folder of the temporary folder."""
    path = str(wanted or os.path.join(tempfile.gettempdir(), folder, name))
    return path.replace("\\", "/")


def safe_name(name):
    return re.sub(r"[^A-Za-z0-9_.-]", "_", name)


def export_file(app, command, path, code, problem):
    """Lets the editor in front write a file; `command` has {} where its path goes. Without a file it ends with `code`.

    The target is only replaced once the new file is there: so an old one is neither asked about, nor taken for the new
    one, nor lost when the export fails.
    """
    with tempfile.TemporaryDirectory(prefix="zurn-export-", ignore_cleanup_errors=True) as folder:
        written = os.path.join(folder, os.path.basename(path)).replace("\\", "/")
        try:
            type_line(app, confirmed("YES", command.format(quoted(written))))
            with open(written, "rb") as file:
                data = file.read()
        except FileNotFoundError:
            sfail(code, problem)
        except RuntimeError as error:
            sfail(code, f"{problem}: {error}")
    temporary = f"{path}.zurn-tmp"
    try:
        os.makedirs(os.path.dirname(path) or ".", exist_ok=True)
        with open(temporary, "wb") as file:
            file.write(data)
        os.replace(temporary, path)
    except OSError as error:
        sfail(code, f"{problem}: {error}")
