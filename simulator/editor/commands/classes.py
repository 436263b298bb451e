"""Net classes, which schematic and board share: CLASS, CHANGE CLASS."""

from xml.etree.ElementTree import SubElement

from editor.command_line import CommandError
from editor.commands.copper import signal_at
from editor.geometry import number
from editor.picking import pick


def define(editor, words):
    """CLASS 3 'Power' 0.5mm 0.2mm 0.3mm: number, name, width, clearance, drill."""
    if len(words) != 5 or not words[0].isdigit():
        raise CommandError("CLASS takes a number, a name, a width, a clearance and a drill")
    width, clearance, drill = (number(editor.length(word)) for word in words[2:])

    def write(drawing):
        classes = drawing.content.find("classes")
        if classes is None:
            classes = SubElement(drawing.content, "classes")
        known = _find(classes, words[0])
        entry = SubElement(classes, "class", number=words[0]) if known is None else known
        entry[:] = []
        entry.attrib.update(name=words[1], width=width, drill=drill)
        if clearance != "0":
            SubElement(entry, "clearance", {"class": words[0], "value": clearance})
        classes[:] = sorted(classes, key=lambda one: int(one.get("number")))
        for rules in drawing.content.iterfind("designrules/rules"):
            _show_as_rule(rules, words[0], width)

    _on_both(editor, write)


def _show_as_rule(rules, class_number, width):
    """A class's width also stands among the rules."""
    kind = {"type": "Minimum Copper Width", "onescope": f"classes={class_number}"}
    rules[:] = [rule for rule in rules if not kind.items() <= rule.attrib.items()]
    if width != "0":
        SubElement(rules, "rule", kind, enabled="yes", priority="0", value=f"{width}mm", preferredvalue=f"{width}mm")


def change_class(editor, value, points):
    """CHANGE CLASS 3 (on the net)"""
    classes = editor.drawing.content.find("classes")
    if classes is None or _find(classes, value) is None:
        raise CommandError(f"There is no net class {value}")
    for point in points:
        if editor.drawing.kind == "brd":
            name = signal_at(editor, point).get("name")
        else:
            segment = pick(editor, point, ["wire", "label"]).owner
            name = next(net.get("name") for net in editor.sheet.iterfind("nets/net") if segment in list(net))
        _on_both(editor, lambda drawing, name=name: _set_class(drawing, name, value))


def _set_class(drawing, name, value):
    for net in drawing.content.iterfind("signals/signal" if drawing.kind == "brd" else "sheets/sheet/nets/net"):
        if net.get("name") == name:
            net.set("class", value)


def _on_both(editor, write):
    editor.change()
    write(editor.drawing)
    partner = editor.partner()
    if partner:
        partner.apply(lambda: write(partner.drawing))


def _find(classes, number):
    return next((one for one in classes if one.get("number") == number), None)


COMMANDS = {"CLASS": define}
