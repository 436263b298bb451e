"""Joins a module for Fusion with the neighbours that it imports, into one text that can be sent there.

    python3 fusion/bundle.py documents/save_document.py

The modules below fusion/ import each other by name, as editors and tests expect; in Fusion those files don't exist. So
the text first makes the modules that are needed, and ends with the module itself.

A file in fusion/data/ holds what the program's C++ reads as well. To modules it is one more neighbour, and each of its
keys a constant there.
"""

import ast
import json
import sys
from pathlib import Path

TOP = Path(__file__).resolve().parent
# Of the add-in's own files.
SHARED = [
    TOP / "addin/ZurnBridge/zurn_bridge" / name
    for name in (
        "argument_values.py",
        "assembly.py",
        "cam_job.py",
        "design_documents.py",
        "eagle_form.py",
        "front_tab.py",
        "host_files.py",
        "meant_documents.py",
        "named_documents.py",
        "open_documents.py",
        "opened_documents.py",
        "refusals.py",
        "verb_steps.py",
    )
]

LOADER = '''import sys, types

sys.modules.setdefault("neighbours", types.ModuleType("neighbours")).__path__ = []


def load_neighbour(name, source):
    module = sys.modules[name] = sys.modules["neighbours." + name] = types.ModuleType(name)
    module.__package__ = "neighbours"  # the add-in's files import each other as parts of one
    exec(compile(source, name + ".py", "exec"), module.__dict__)


'''


def bundle(path):
    """`path` is relative to fusion/."""
    module = TOP / path
    needed = neighbours(module)
    loads = [f"load_neighbour({file.stem!r}, {source(file)!r})\n" for file in needed]
    return (LOADER + "".join(loads) if loads else "") + module.read_text("utf-8")


def neighbours(module):
    """The files that it needs, each after those that it needs itself."""
    known = {file.stem: file for file in (*TOP.glob("*/*.py"), *TOP.glob("data/*.json"), *SHARED)}
    needed = []

    def add(file):
        for name in imported(file):
            if name in known and known[name] not in needed:
                add(known[name])
                needed.append(known[name])

    add(module)
    return needed


def source(file):
    text = file.read_text("utf-8")
    if file.suffix != ".json":
        return text
    return "".join(f"{name} = {value!r}\n" for name, value in json.loads(text).items())


def imported(file):
    for node in ast.walk(ast.parse(source(file))):
        if isinstance(node, ast.Import):
            yield from (alias.name for alias in node.names)
        elif isinstance(node, ast.ImportFrom):
            yield node.module


if __name__ == "__main__":
    sys.stdout.write(bundle(sys.argv[1]))
