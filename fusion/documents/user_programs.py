"""Small programs in Fusion's user language, which see what its editors know and no copy of a document holds."""

import tempfile

from editor_commands import quoted, type_line


def ulp_output(app, prefix, statements):
    """What a small user-language program prints about the drawing in the editor."""
    with tempfile.TemporaryDirectory(prefix=prefix, ignore_cleanup_errors=True) as folder:
        folder = folder.replace("\\", "/")
        with open(f"{folder}/ask.ulp", "w", encoding="utf-8") as file:
            file.write(f'output("{folder}/answer.txt", "wt") {{ {statements} }}\n')
        type_line(app, f"RUN {quoted(folder + '/ask.ulp')};")
        with open(f"{folder}/answer.txt", encoding="utf-8", errors="replace") as file:
            return file.read()
