#!/usr/bin/env python3
"""Prints folders that include each other, though they stand side by side, test files that no CMakeLists.txt lists, and
names that Windows can't have.

core/base and core/system are below everything, so they count as folders of their own.
"""

import os
import re
import sys
from collections import defaultdict, deque
from pathlib import Path

TOP = Path(__file__).resolve().parents[1]
FOLDERS = ("bridge", "core", "designs", "eda-checks", "lbr", "os-win", "pdf")
BELOW_ALL = ("core/base/", "core/system/")


def includes():
    """{folder: {a folder beside it: a file that includes one of its files}}"""
    found = defaultdict(dict)
    files = [file for folder in FOLDERS for end in ("cpp", "h") for file in (TOP / folder).rglob(f"*.{end}")]
    for file in sorted(files):
        name = str(file.relative_to(TOP))
        for included in re.findall(r'^#include "([^"]+/[^"]+)"', file.read_text(), re.M):
            if included.startswith(BELOW_ALL) and not name.startswith("core/"):
                continue
            mine, other = Path(name).parent.parts, Path(included).parent.parts
            common = next((at for at, pair in enumerate(zip(mine, other)) if pair[0] != pair[1]), None)
            if common is not None:
                found["/".join(mine[: common + 1])].setdefault("/".join(other[: common + 1]), name)
    return found


def shortest_ring(uses, start):
    """The folders on the way from `start` back to itself; None without one."""
    ways, seen = deque([[start]]), set()
    while ways:
        way = ways.popleft()
        for other in uses.get(way[-1], ()):
            if other == start:
                return [*way, start]
            if other not in seen:
                seen.add(other)
                ways.append([*way, other])
    return None


def rings():
    uses, told = includes(), set()
    for folder in sorted(uses):
        ring = shortest_ring(uses, folder)
        if ring and frozenset(ring) not in told:
            told.add(frozenset(ring))
            steps = [f"{one} includes {other} ({uses[one][other]})" for one, other in zip(ring, ring[1:])]
            yield "These folders include each other: " + ", ".join(steps)


def unlisted_tests():
    listed = set()
    for lists in (TOP / "tests").rglob("CMakeLists.txt"):
        words = lists.read_text().replace("(", " ").replace(")", " ").split()
        listed |= {str(lists.parent / word) for word in words}
    for file in sorted([*(TOP / "tests").rglob("*_test.cpp"), *(TOP / "tests").rglob("test_*.py")]):
        of_any_platform = re.sub("_(posix|windows)_", "_${PLATFORM}_", str(file))
        if listed.isdisjoint((str(file), of_any_platform)):
            yield f"No CMakeLists.txt lists {file.relative_to(TOP)}"


def names_unfit_for_windows():
    """Git for Windows checks out nothing of a tree that holds one."""
    devices = r"(?i)(con|prn|aux|nul|com\d|lpt\d)(\..*)?"
    for folder, folders, files in os.walk(TOP):
        folders[:] = [name for name in folders if Path(folder) != TOP or not re.fullmatch(r"build(-.*)?|\.git", name)]
        for name in sorted(folders + files):
            if re.search(r'[<>:"|?*\\\x00-\x1f]|[. ]$', name) or re.fullmatch(devices, name):
                yield f"Windows can't have the name {Path(folder, name).relative_to(TOP)}"


if __name__ == "__main__":
    faults = [*rings(), *unlisted_tests(), *names_unfit_for_windows()]
    print("\n".join(faults), end="\n" * bool(faults))
    sys.exit(bool(faults))
