"""Writes a C++ file that holds text files: embed_files.py OUTPUT HEADER FUNCTION ROOT FILES...

A picture (.png) is held as its base64 text.
A bundle.py in ROOT prepares each text: its bundle(name) joins a module with what it imports.
"""

import base64
import importlib
import pathlib
import sys

PIECE = 15000  # some compilers take no longer literals


def literal(text):
    pieces = [text[i:i + PIECE] for i in range(0, len(text), PIECE)] or [""]
    return "\n".join(f'R"~zurn~({piece})~zurn~"' for piece in pieces)


def reader(root):
    if (root / "bundle.py").exists():
        sys.path.insert(0, str(root))
        return importlib.import_module("bundle").bundle
    return lambda name: text_of(root / name)


def text_of(path):
    return base64.b64encode(path.read_bytes()).decode() if path.suffix == ".png" else path.read_text(encoding="utf-8")


def main(output, header, function, root, *names):
    read = reader(pathlib.Path(root))
    rows = [f'    {{"{name}", {literal(read(name))}}},\n' for name in names]
    pathlib.Path(output).write_text(
        f'#include <array>\n\n#include "{header}"\n\n'
        f"std::span<const EmbeddedFile> {function}() {{\n"
        f"  static const std::array<EmbeddedFile, {len(rows)}> files{{{{\n{''.join(rows)}  }}}};\n"
        "  return files;\n}\n",
        encoding="utf-8",
    )


main(*sys.argv[1:])
