"""Joins a module for Fusion with the neighbours that it imports, into one text that can be sent there.

    python3 fusion/bundle.py documents/save_document.py

The modules below fusion/ import each other, and the add-in's own files, by name, as editors and tests expect. Fusion's
Python is shared with other add-ins and with users' scripts, so there they are parts of the package zurn_velquin, below
a name that has their hash. They stay until Fusion ends, so the text's last line is enough from the second time on.

A file in fusion/data/ holds what the program's C++ reads as well. To modules it is one more neighbour, and each of its
keys a constant there. Those in fusion/scripts/ are scripts, which are sent as they are.
"""

import ast
import hashlib
import json
import sys
from pathlib import Path

TOP = Path(__file__).resolve().parent
ADDIN = TOP / "addin/ZurnBridge/zurn_bridge"

LOADER = '''import linecache
import sys
import types


def load(package, sources):
    names = [package, *(f"{package}.{name}" for name in sources)]
    try:
        sys.modules[package] = types.ModuleType(package)
        for name, source in zip(names[1:], sources.values()):
            module = sys.modules[name] = types.ModuleType(name)
            module.__package__ = package
            file = name.replace(".", "/") + ".py"
            linecache.cache[file] = (len(source), None, source.splitlines(True), file)  # for tracebacks
            exec(compile(source, file, "exec"), module.__dict__)
    except BaseException:
        for name in names:
            sys.modules.pop(name, None)
        raise


'''


def bundle(path):
    """`path` is relative to fusion/."""
    module = TOP / path
    if module.parent.name == "scripts":
        return module.read_text("utf-8")
    files = [*neighbours(module), module]
    names = {file.stem for file in files}
    sources = {file.stem: as_part(source(file), names) for file in files}
    package = f"zurn_velquin.{module.stem}_{hashlib.sha256(repr(sources).encode()).hexdigest()[:12]}"
    return (
        f"{LOADER}if {package!r} not in sys.modules:\n    load({package!r}, {sources!r})\n"
        f"from {package}.{module.stem} import *\n"
    )


def as_part(text, names):
    """The module's text, which imports its neighbours as the parts of a package do."""
    lines = text.splitlines(True)
    for node in ast.walk(ast.parse(text)):
        if isinstance(node, ast.Import) and node.names[0].name in names:
            lines[node.lineno - 1] = lines[node.lineno - 1].replace("import ", "from . import ", 1)
        elif isinstance(node, ast.ImportFrom) and not node.level and node.module in names:
            lines[node.lineno - 1] = lines[node.lineno - 1].replace("from ", "from .", 1)
    return "".join(lines)


def neighbours(module):
    """The files that it needs, each after those that it needs itself."""
    known = {file.stem: file for file in (*ADDIN.glob("*.py"), *TOP.glob("*/*.py"), *TOP.glob("data/*.json"))}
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
            yield from [node.module] if node.module else (alias.name for alias in node.names)


if __name__ == "__main__":
    sys.stdout.write(bundle(sys.argv[1]))
