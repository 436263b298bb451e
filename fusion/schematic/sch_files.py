"""Files that Fusion's editor writes: pictures and netlists."""

from editor_commands import confirmed, quoted, type_line
from output_files import written_whole
from sch_reading import sfail


def export_file(app, command, path, code, problem):
    """Lets the editor in front write a file; `command` has {} where its path goes. Without one it ends in `code`."""
    try:
        with written_whole(path) as written:
            type_line(app, confirmed("YES", command.format(quoted(written))))
    except FileNotFoundError:
        sfail(code, problem)
    except (OSError, RuntimeError) as error:
        sfail(code, f"{problem}: {error}")
