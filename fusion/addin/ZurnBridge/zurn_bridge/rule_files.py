"""Files of design rules: EAGLE's .dru, lines of name = value, and Fusion's .edru, the XML of a board's rules.

A file changes the rules that it names and no others. Most files also hold a stack of layers, which is the board's
build and no rule: it is taken only where the board keeps all the copper layers that it has.
"""

import difflib
import math
import os
import re
import tempfile
from xml.etree import ElementTree

from . import eagle_form, editor, folders
from .eagle_board import Board
from .editor_commands import quoted
from .front_tab import in_front
from .host_files import file_stem, written_once
from .open_documents import plain_name
from .replies import CommandFailed

_STACK = ("layerSetup", "mtCopper", "mtIsolate")
# All that EAGLE's files and Fusion's boards hold. A board has those that its own Fusion knows.
_RULES = """
    layerSetup mtCopper mtIsolate mdWireWire mdWirePad mdWireVia mdPadPad mdPadVia mdViaVia mdSmdPad mdSmdVia
    mdSmdSmd mdViaViaSameLayer mnLayersViaInSmd mdCopperDimension mdDrill mdSmdStop msWidth msDrill msMicroVia
    msBlindViaRatio rvPadTop rvPadInner rvPadBottom rvViaOuter rvViaInner rvMicroViaOuter rvMicroViaInner
    rlMinPadTop rlMaxPadTop rlMinPadInner rlMaxPadInner rlMinPadBottom rlMaxPadBottom rlMinViaOuter
    rlMaxViaOuter rlMinViaInner rlMaxViaInner rlMinMicroViaOuter rlMaxMicroViaOuter rlMinMicroViaInner
    rlMaxMicroViaInner psTop psBottom psFirst psElongationLong psElongationOffset mvStopFrame mvCreamFrame
    mlMinStopFrame mlMaxStopFrame mlMinCreamFrame mlMaxCreamFrame mlViaStopLimit srRoundness srMinRoundness
    srMaxRoundness slThermalIsolate slThermalsForVias dpMaxLengthDifference dpGapFactor checkAngle checkFont
    checkRestrict checkStop checkValues checkNames checkWireStubs checkPolygonWidth useDiameter maxErrors
    removeAnnularRing flattenRefDes
""".split()
_STACK_KEPT = "The file's stack lacks copper layers of the board, so the board keeps its own stack."


def values(rules):
    """{name: value} of an element `designrules`."""
    return {} if rules is None else {param.get("name"): param.get("value", "") for param in rules.findall("param")}


def as_text(rules):
    """As a .dru file has them."""
    lines = [f"description[en] = {description(rules)}"]
    lines += [f"{name} = {value}" for name, value in values(rules).items()]
    return "\n".join(lines) + "\n"


def description(rules):
    """The rules' own text about themselves, on one line."""
    if rules is None:
        return ""
    text = re.sub(r"<[^>]*>", " ", rules.findtext("description") or rules.get("name", ""))
    return " ".join(text.replace('"', "'").split())


def _keep(document, rules):
    """Writes the board's rules to a file before others take their place."""
    path = os.path.join(folders.make(folders.replaced_rules()), f"{file_stem(plain_name(document))}.dru")
    return written_once(path, as_text(rules).encode()).replace("\\", "/")


def apply(app, document, path):
    """Loads the file into the board and reads the rules back. Answers what there is to say beyond that it worked."""
    before, file = Board.read(app, document), _read(path)
    kept = {"previousRules": _keep(document, before.designrules)}
    strange = _strange_names(file.values, {*_RULES, *values(before.designrules)})
    layers = _copper_layers(file.values) or before.copper_layers()
    keeps_stack = not _holds(layers, before.copper_layers())
    if keeps_stack:
        file.drop_stack()
        layers = before.copper_layers()
    wanted = dict(file.values)
    _load(app, document, os.path.basename(path), file.content(before.designrules), file.command)

    after = Board.read(app, document)
    was, now = values(before.designrules), values(after.designrules)
    unknown = [name for name in wanted if name not in now or name in strange]
    wrong = [name for name in wanted if name in now and not _same(wanted[name], now[name])]
    wrong += file.missing_rules(after.designrules)
    if after.copper_layers() != layers:
        wrong.append("the copper layers")
    if wrong or wanted and len(unknown) == len(wanted):
        raise CommandFailed(
            f"The board's rules did not read back as {os.path.basename(path)} has them: {', '.join(wrong or unknown)}.",
            "readback_mismatch",
            'fusion_set_design_rules {"action": "show"} tells the rules in force, and fusion_alerts {"sinceSec": 60} '
            "what Fusion said of the file.",
            mutated=_text(after.designrules) != _text(before.designrules),
            **kept,
        )
    others = [name for name in was if name not in wanted and not _same(was[name], now.get(name))]
    notes = [_STACK_KEPT] if keeps_stack else []
    if after.copper_layers() != before.copper_layers():
        notes.append(f"The board has the file's stack now, with {len(layers)} copper layers.")
    notes += [f"Fusion knows no rule {', '.join(unknown)}."] if unknown else []
    notes += [f"Fusion changed {', '.join(others)} as well."] if others else []
    return {**kept, "notes": notes} if notes else kept


def _load(app, document, name, content, command):
    with tempfile.TemporaryDirectory(prefix="zurn-rules-", ignore_cleanup_errors=True) as folder:
        path = os.path.join(folder, name).replace("\\", "/")  # the rules are named after the file
        with open(path, "wb") as file:
            file.write(content)
        with in_front(app, document):
            editor.run(app, f"DRC {command} {quoted(path)};")


def _strange_names(wanted, known):
    """Names that Fusion passes over. Files of other versions have some; one that is misspelt is refused."""
    strange = [name for name in wanted if name not in known]
    spelt = {name.lower(): name for name in known if name not in wanted}
    alike = {name: difflib.get_close_matches(name.lower(), spelt, 1, 0.8) for name in strange}
    misspelt = [f"{name} (is it {spelt[found[0]]}?)" for name, found in alike.items() if found]
    if misspelt or strange and len(strange) == len(wanted):
        raise CommandFailed(
            f"There is no design rule {', '.join(misspelt or strange)}. The board keeps its rules.",
            "unknown_rule",
            'fusion_set_design_rules {"action": "show"} tells the names.',
            mutated=False,
        )
    return strange


def _copper_layers(named):
    """Those of a file's setup, from the top; none when it has no setup."""
    places = sorted({int(place) for place in re.findall(r"\d+", named.get("layerSetup", ""))})
    return [eagle_form.layer_at_place(place) for place in places]


def _holds(layers, of_board):
    """Whether a stack with these layers has all that the board has, and the same one at the bottom."""
    return set(of_board) <= set(layers) and of_board[-1] == layers[-1]


def _same(one, other):
    """Fusion may write a length in another unit."""
    words = [(text or "").split() for text in (one, other)]
    return len(words[0]) == len(words[1]) and all(
        a == b or abs(eagle_form.millimetres(a, math.inf) - eagle_form.millimetres(b, -math.inf)) < 1e-4
        for a, b in zip(*words)
    )


def _text(rules):
    return b"" if rules is None else ElementTree.tostring(rules)


def _read(path):
    with open(path, "rb") as file:
        content = file.read().removeprefix(b"\xef\xbb\xbf")
    try:
        return _XmlFile(content) if content.lstrip().startswith(b"<") else _LinesFile(content)
    except (ElementTree.ParseError, ValueError, LookupError) as error:
        raise CommandFailed(f"{path} holds no design rules: {error}.", "dru_not_rules") from None


class _LinesFile:
    command = "MERGE"  # LOAD would reset every rule that the file doesn't name

    def __init__(self, content):
        self._lines = content.splitlines(keepends=True)
        if not self.values:
            raise ValueError("no line of name = value")

    @property
    def values(self):
        found = (re.fullmatch(r"\s*(\w+)\s*=(.*)", line.decode("latin-1"), re.S) for line in self._lines)
        return {match[1]: match[2].strip() for match in found if match and match[1] != "description"}

    def drop_stack(self):
        self._lines = [line for line in self._lines if line.partition(b"=")[0].strip().decode("latin-1") not in _STACK]

    def content(self, of_board):
        return b"".join(self._lines)

    def missing_rules(self, of_board):
        return []


class _XmlFile:
    command = "LOAD"  # so the board's own values are put in where the file has none

    def __init__(self, content):
        self._content = content.lstrip()
        self._root = ElementTree.fromstring(self._content)
        self._rules = next(self._root.iter("designrules"), None)
        if self._rules is None:
            raise ValueError("no element designrules")
        self._as_read = _text(self._rules)

    @property
    def values(self):
        return values(self._rules)

    def drop_stack(self):
        for part in list(self._rules):
            if part.tag == "layerstackup" or part.tag == "param" and part.get("name") in _STACK:
                self._rules.remove(part)

    def content(self, of_board):
        named = self.values
        for part in () if of_board is None else of_board:
            if part.tag == "param" and part.get("name") not in named:
                self._rules.append(part)
            elif part.tag == "layerstackup" and "layerSetup" not in named and self._rules.find(part.tag) is None:
                self._rules.append(part)
        if _text(self._rules) == self._as_read:
            return self._content
        return b'<?xml version="1.0" encoding="utf-8"?>\n' + ElementTree.tostring(self._root, "unicode").encode()

    def missing_rules(self, of_board):
        """Of the newer rules, which stand beside the named values: those that the board has none like."""
        there = [] if of_board is None else [(one.get("type"), one.get("value")) for one in of_board.iter("rule")]
        return [
            rule.get("name", "a rule")
            for rule in self._rules.iter("rule")
            if not any(kind == rule.get("type") and _same(value, rule.get("value")) for kind, value in there)
        ]
