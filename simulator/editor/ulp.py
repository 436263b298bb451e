"""Runs user-language programs (ULPs): small reports about a drawing, in a language like C.

Known are variables, expressions, if, output(), printf() and loops over what a drawing holds, such as

    if (schematic) schematic(S) S.sheets(SH) output("sheets.txt", "at") printf("%d %f\\n", SH.number, u2mm(SH.area.x2));
"""

import operator
import re

from editor.command_line import CommandError
from editor.geometry import UNITS_PER_MM, Turn, at, units
from editor.shapes import extent

_TOKEN = re.compile(
    r"""\s*(?:
        //[^\n]* | /\*.*?\*/ | \#[^\n]*  # remarks, and directives such as #usage
        | (?P<number>\d+\.?\d*)
        | "(?P<string>(?:[^"\\]|\\.)*)"
        | '(?P<char>[^'\\]|\\.)'
        | (?P<name>[A-Za-z_]\w*)
        | (?P<sign>==|!=|<=|>=|&&|\|\||[-+*/%<>=!(){},;.?:\[\]])
    )""",
    re.S | re.X,
)
_ESCAPES = {"n": "\n", "t": "\t", "r": "\r"}


def _divide(a, b):
    return a // b if isinstance(a, int) and isinstance(b, int) else a / b


# The binary operators, those that bind least first.
_LEVELS = [
    {"||": lambda a, b: int(bool(a) or bool(b))},
    {"&&": lambda a, b: int(bool(a) and bool(b))},
    {"==": operator.eq, "!=": operator.ne, "<": operator.lt, ">": operator.gt, "<=": operator.le, ">=": operator.ge},
    {"+": operator.add, "-": operator.sub},
    {"*": operator.mul, "/": _divide, "%": operator.mod},
]
_TYPES = ("int", "real", "string", "char")
# The names are documented; the numbers behind them are a guess.
_CONSTANTS = {f"ERROR_STATE_{name}": value for value, name in enumerate(("ACTIVE", "PROCESSED", "APPROVED"), 1)}
_CONSTANTS |= {f"ERROR_TYPE_{name}": value for value, name in enumerate(("NONE", "WARNING", "ERROR", "CONSISTENCY"))}
_CONTEXTS = ("schematic", "sheet", "board", "library")


def run(editor, path):
    try:
        with open(path, encoding="utf-8") as file:
            program = _Parser(file.read()).program()
    except (OSError, UnicodeDecodeError):
        raise CommandError(f"Can't read {path}") from None
    program(_Run(editor))


class _Run:
    """One run: the variables, the drawing's objects, and where printf() writes."""

    def __init__(self, editor):
        self.variables = dict(_CONSTANTS)
        self.contexts = _objects(editor)
        self.output = None

    def printf(self, text, *values):
        if self.output is None:
            raise CommandError("printf() works inside output() only")
        self.output.write(text % values)


class _Parser:
    """Turns the text into functions that take the run."""

    def __init__(self, text):
        self._tokens = []
        at = 0
        text = text.rstrip()
        while at < len(text):
            match = _TOKEN.match(text, at)
            if not match:
                raise CommandError(f"Error in the ULP: {text[at:at + 20].strip()}")
            if match.lastgroup:
                self._tokens.append((match.lastgroup, match[match.lastgroup]))
            at = match.end()
        self._next = 0

    def program(self):
        return self._until(None)

    def _peek(self, ahead=0):
        index = self._next + ahead
        return self._tokens[index] if index < len(self._tokens) else (None, None)

    def _take(self, expected=None):
        kind, text = self._peek()
        if expected is not None and text != expected or kind is None:
            raise CommandError(f"Error in the ULP: {expected or 'more'} expected, not {text}")
        self._next += 1
        return text

    def _accept(self, text):
        if self._peek() == ("sign", text):
            self._next += 1
            return True
        return False

    # Statements

    def _until(self, end):
        steps = []
        while self._peek()[1] != end:
            steps.append(self._statement())
        return lambda run: [step(run) for step in steps]

    def _statement(self):
        if self._accept("{"):
            block = self._until("}")
            self._take("}")
            return block
        if self._accept(";"):
            return lambda run: None
        kind, text = self._peek()
        if kind == "name" and text in ("if", "output") + _TYPES:
            return getattr(self, "_" + ("declaration" if text in _TYPES else text))()
        if text in _CONTEXTS and self._peek(1)[1] == "(":
            return self._loop(self._context())
        value = self._expression()
        if isinstance(value, _Members):
            return self._loop(value)
        self._take(";")
        return value

    def _context(self):
        name = self._take()
        self._take("(")
        variable = self._take()
        self._take(")")
        return _Members(lambda run: run.contexts.get(name, []), variable)

    def _loop(self, members):
        body = self._statement()

        def loop(run):
            for member in members.source(run):
                run.variables[members.variable] = member
                body(run)

        return loop

    def _if(self):
        self._take()
        self._take("(")
        condition = self._expression()
        self._take(")")
        then, otherwise = self._statement(), None
        if self._peek() == ("name", "else"):
            self._take()
            otherwise = self._statement()

        def choose(run):
            if condition(run):
                then(run)
            elif otherwise:
                otherwise(run)

        return choose

    def _output(self):
        self._take()
        self._take("(")
        path = self._expression()
        mode = self._expression() if self._accept(",") else lambda run: "wt"
        self._take(")")
        body = self._statement()

        def output(run):
            outer = run.output
            with open(path(run), mode(run).replace("t", "")[:1] or "w", encoding="utf-8") as run.output:
                body(run)
            run.output = outer

        return output

    def _declaration(self):
        default = "" if self._take() in ("string", "char") else 0
        steps = []
        while True:
            name = self._take()
            value = self._expression() if self._accept("=") else lambda run: default
            steps.append((name, value))
            if not self._accept(","):
                break
        self._take(";")
        return lambda run: run.variables.update((name, value(run)) for name, value in steps)

    # Expressions

    def _expression(self):
        condition = self._binary()
        if not self._accept("?"):
            return condition
        then = self._expression()
        self._take(":")
        otherwise = self._expression()
        return lambda run: then(run) if condition(run) else otherwise(run)

    def _binary(self, level=0):
        if level == len(_LEVELS):
            return self._unary()
        left = self._binary(level + 1)
        while self._peek()[0] == "sign" and self._peek()[1] in _LEVELS[level]:
            left = _apply(_LEVELS[level][self._take()], left, self._binary(level + 1))
        return left

    def _unary(self):
        if self._accept("!"):
            value = self._unary()
            return lambda run: int(not value(run))
        if self._accept("-"):
            value = self._unary()
            return lambda run: -value(run)
        return self._member(self._primary())

    def _primary(self):
        kind, text = self._peek()
        if self._accept("("):
            value = self._expression()
            self._take(")")
            return value
        self._take()
        if kind == "number":
            number = float(text) if "." in text else int(text)
            return lambda run: number
        if kind in ("string", "char"):
            content = re.sub(r"\\(.)", lambda match: _ESCAPES.get(match[1], match[1]), text)
            return lambda run: content
        if kind != "name":
            raise CommandError(f"Error in the ULP: {text}")
        if self._accept("("):
            return self._call(text)
        if self._accept("="):
            value = self._expression()
            return lambda run: run.variables.update({text: value(run)})
        return lambda run: _variable(run, text)

    def _call(self, name):
        arguments = []
        while not self._accept(")"):
            arguments.append(self._expression())
            self._accept(",")
        if name != "printf" and name not in _FUNCTIONS:
            raise CommandError(f"The simulated ULPs have no {name}()")
        return lambda run: (run.printf if name == "printf" else _FUNCTIONS[name])(*(one(run) for one in arguments))

    def _member(self, value):
        while self._accept("."):
            value = _get(value, self._take())
            if self._accept("("):
                variable = self._take()
                self._take(")")
                return _Members(value, variable)
        return value


class _Members:
    """What a loop such as S.sheets(SH) goes through."""

    def __init__(self, source, variable):
        self.source = source
        self.variable = variable


def _apply(function, left, right):
    return lambda run: function(left(run), right(run))


def _get(value, name):
    def get(run):
        owner = value(run)
        if name not in owner:
            raise CommandError(f"The simulated ULPs have no member {name}")
        found = owner[name]
        return found() if callable(found) else found

    return get


def _variable(run, name):
    """The name of a context tells whether the editor shows such a drawing."""
    if name in run.variables:
        return run.variables[name]
    if name in _CONTEXTS:
        return int(name in run.contexts)
    raise CommandError(f"Unknown name in the ULP: {name}")


_FUNCTIONS = {
    "u2mm": lambda length: length / UNITS_PER_MM,
    "u2mil": lambda length: length / UNITS_PER_MM / 0.0254,
    "u2inch": lambda length: length / UNITS_PER_MM / 25.4,
    "strlen": len,
    "strupr": str.upper,
    "strlwr": str.lower,
}


def _objects(editor):
    """The contexts that the editor is in, each with its object."""
    content = editor.drawing.content
    if editor.drawing.kind == "sch":
        sheets = [_sheet(editor, number) for number in range(1, len(editor.sheets()) + 1)]
        parts = [_part(part) for part in content.iterfind("parts/part")]
        schematic = {"name": editor.name, "sheets": sheets, "allsheets": sheets, "parts": parts, "allparts": parts}
        return {"schematic": [schematic | _check(editor)], "sheet": [sheets[editor.sheet_number - 1]]}
    if editor.drawing.kind == "brd":
        elements = [_element(element) for element in content.iterfind("elements/element")]
        signals = [{"name": signal.get("name")} for signal in content.iterfind("signals/signal")]
        board = {"name": editor.name, "area": lambda: _area(extent(editor)), "elements": elements, "signals": signals}
        return {"board": [board | _check(editor)]}
    return {"library": [{"name": editor.name}]}


def _check(editor):
    return {"checked": int(editor.checked), "errors": lambda: [_error(editor, one) for one in editor.findings]}


def _error(editor, finding):
    """No type is documented for an airwire; that it comes as an error is a guess."""
    x, y = map(units, finding.point)
    area = _area((*finding.point, *finding.point))
    error = {"code": finding.code, "description": finding.description, "signature": finding.signature, "x": x, "y": y}
    error["type"] = _CONSTANTS["ERROR_TYPE_WARNING" if finding.severity == "warning" else "ERROR_TYPE_ERROR"]
    approved = finding.is_approved(editor.drawing.content)
    error["state"] = _CONSTANTS["ERROR_STATE_APPROVED" if approved else "ERROR_STATE_ACTIVE"]
    if editor.drawing.kind == "brd":
        return error | {"area": area, "layer": finding.layer, "contours": []}
    return error | {"area": area, "area2": area, "sheet": finding.sheet, "modulename": "", **finding.strings}


def _sheet(editor, number):
    sheet = editor.sheets()[number - 1]
    names = {instance.get("part") for instance in sheet.iterfind("instances/instance")}
    parts = [_part(part) for part in editor.drawing.content.iterfind("parts/part") if part.get("name") in names]
    nets = [{"name": net.get("name")} for net in sheet.iterfind("nets/net")]
    return {
        "number": number,
        "description": sheet.findtext("description") or "",
        "area": lambda: _area(extent(editor, sheet)),
        "parts": parts,
        "nets": nets,
    }


def _part(part):
    return {"name": part.get("name"), "value": part.get("value") or ""}


def _element(element):
    turn = Turn.read(element.get("rot"))
    x, y = map(units, at(element))
    place = {"x": x, "y": y, "angle": turn.angle, "mirror": int(turn.mirrored)}
    return {"name": element.get("name"), "value": element.get("value") or "", **place}


def _area(box):
    return {key: units(value) for key, value in zip(("x1", "y1", "x2", "y2"), box)}
