"""The board as a whole: DRC, CAM."""

from pathlib import Path
from xml.etree import ElementTree
from xml.etree.ElementTree import Element, SubElement

from editor import cam, checks
from editor.command_line import CommandError

# The rules that real files hold a second time, by their `builtin_ruleid`.
_DISTANCES = "WireWire WirePad WireVia PadPad PadVia ViaVia SmdPad SmdVia SmdSmd CopperDimension".split()
_BUILT_IN = {f"md{name}": id for id, name in enumerate(_DISTANCES)} | {"mdDrill": 12, "msWidth": 14, "msDrill": 15}


def drc(editor, words):
    """DRC checks the board. DRC LOAD 'file' replaces the rules by a file's, DRC MERGE 'file' those that it names.

    All three are from memory of EAGLE.
    """
    if not words:
        editor.change_beside_history()
        found = checks.check_board(editor.drawing.content)
        editor.keep_findings(found)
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
    if not merge:
        rules[:] = [] if loaded.tag == "lines" else loaded
    rules.set("name", name)
    for param in loaded.iterfind("param"):
        _set_rule(rules, param.get("name"), param.get("value"))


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
            SubElement(rules, "param", name=name.strip(), value=value.strip())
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
    if name == "layerSetup" and param.get("value", value) != value:
        rules[:] = [one for one in rules if one.tag != "layerstackup"]  # A guess: the stack goes with its setup.
    param.set("value", value)
    for rule in rules.iterfind(f"rules/rule[@builtin_ruleid='{_BUILT_IN.get(name)}']"):
        rule.attrib.update(value=value, preferredvalue=value)


def run_cam(editor, words):
    """CAM 'job.cam' 'folder'. The whole command is a guess: Fusion documents none that runs a chosen job."""
    if len(words) != 2:
        raise CommandError("CAM takes a job and a folder")
    cam.run(editor, *words)


COMMANDS = {"CAM": run_cam, "DRC": drc}
