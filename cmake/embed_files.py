"""Writes a C++ file that holds text files: embed_files.py OUTPUT HEADER FUNCTION ROOT FILES..."""

import pathlib
import sys

PIECE = 15000  # some compilers take no longer literals


def literal(text):
    pieces = [text[i : i + PIECE] for i in range(0, len(text), PIECE)] or [""]
    return "\n".join(f'R"~zurn~({piece})~zurn~"' for piece in pieces)


def main(output, header, function, root, *names):
    rows = []
    for name in names:
        text = (pathlib.Path(root) / name).read_text(encoding="utf-8")
        rows.append(f'    {{"{name}", {literal(text)}}},\n')
    pathlib.Path(output).write_text(
        f'#include <array>\n\n#include "{header}"\n\n'
        f"std::span<const EmbeddedFile> {function}() {{\n"
        f"  static const std::array<EmbeddedFile, {len(rows)}> files{{{{\n{''.join(rows)}  }}}};\n"
        "  return files;\n}\n",
        encoding="utf-8",
    )


main(*sys.argv[1:])
