"""Files that Fusion writes for a caller."""

import contextlib
import os
import tempfile

from host_files import move_over


@contextlib.contextmanager
def written_whole(path, name=None):
    """Gives another path to write to, ending in `name` or in the same name; then that file takes the place of `path`.

    So an old file is neither asked about, nor taken for the new one, nor lost when nothing new comes. Raises OSError;
    FileNotFoundError when nothing was written.
    """
    with tempfile.TemporaryDirectory(prefix="zurn-export-", ignore_cleanup_errors=True) as folder:
        written = os.path.join(folder, name or os.path.basename(path)).replace("\\", "/")
        yield written
        with open(written, "rb") as file:
            data = file.read()
    os.makedirs(os.path.dirname(path) or ".", exist_ok=True)
    temporary = f"{path}.zurn-tmp"
    try:
        with open(temporary, "wb") as file:
            file.write(data)
        move_over(temporary, path)
    finally:
        with contextlib.suppress(OSError):
            os.remove(temporary)
