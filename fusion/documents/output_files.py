"""Files that Fusion writes for a caller."""

import contextlib
import hashlib
import os
import tempfile

from host_files import file_stem, move_over
from open_design import design_key, plain_name


def output_path(wanted, folder, document, ending):
    """Where a file about a document goes: where the caller wants it, else into the temporary folder, under its name.

    Documents share names, so there each has a folder of its own.
    """
    own = hashlib.sha1(design_key(document).encode()).hexdigest()[:8]
    path = str(wanted or os.path.join(tempfile.gettempdir(), folder, own, file_stem(plain_name(document)) + ending))
    return path.replace("\\", "/")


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
