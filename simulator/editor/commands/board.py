"""The board as a whole: DRC, CAM."""

from pathlib import Path
from xml.etree import ElementTree
from xml.etree.ElementTree import Element, SubElement

from editor import cam, checks
from editor.command_line import CommandError


def drc(editor, words):
    """DRC checks the board. DRC LOAD 'file' replaces the rules by a file's, DRC MERGE 'file' those that it names."""
    if not words:
        editor.change_beside_history()
        found = checks.check_board(editor.drawing.content)
        editor.keep_findings(found)
        checks.store(editor.drawing.content, found)
        return f"DRC: {len(found)} errors"
    if len(words) != 2 or words[0].upper() not in ("LOAD", "MERGE"):
        raise CommandError("DRC takes LOAD or MERGE, and a path")
    try:
        text = Path(words[1]).read_text("utf-8-sig")
        loaded = _from_xml(text) if text.lstrip().startswith("<") else _from_lines(text)
    except (OSError, ValueError, ElementTree.ParseError):
        raise CommandError(f"Can't load design rules {words[1]}") from None
    editor.change()
    _take_over(editor.drawing.content, loaded, Path(words[1]).stem, words[0].upper() == "MERGE")
    return None


def _take_over(board, loaded, name, merge):
    rules = board.find("designrules")
    if rules is None:
        rules = Element("designrules")
        elements = board.find("elements")
        board.insert(len(board) if elements is None else list(board).index(elements), rules)
    if loaded.tag == "designrules" and not merge:
        rules[:] = loaded
    rules.set("name", name)
    for line in [*loaded.iterfind("line"), *loaded.iterfind("param")]:
        _set_rule(rules, line.get("name"), line.get("value"))


def _from_xml(text):
    root = ElementTree.fromstring(text)
    rules = root if root.tag == "designrules" else root.find(".//designrules")
    if rules is None:
        raise ValueError("no design rules in it")
    return rules


def _from_lines(text):
    """name = value, one a line."""
    rules = Element("lines")
    for line in text.splitlines():
        name, equals, value = line.partition("=")
        if equals:
            SubElement(rules, "line", name=name.strip(), value=value.strip())
    if not len(rules):
        raise ValueError("no design rules in it")
    return rules


def _set_rule(rules, name, value):
    if name.startswith("description"):
        description = rules.find("description")
        if description is None:
            description = Element("description", language="en")
            rules.insert(0, description)
        description.text = value.strip('"')
        return
    param = next((param for param in rules.iterfind("param") if param.get("name") == name), None)
    if param is None:
        param = SubElement(rules, "param", name=name)
    param.set("value", value)


def run_cam(editor, words):
    """CAM 'job.cam' 'folder'"""
    if len(words) != 2:
        raise CommandError("CAM takes a job and a folder")
    cam.run(editor, *words, editor.name)


COMMANDS = {"CAM": run_cam, "DRC": drc}
