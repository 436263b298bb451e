"""Keeps a board in step with its schematic: every part that has a package, and every net between their pads."""

import copy
from typing import NamedTuple
from xml.etree.ElementTree import Element, SubElement

from editor.geometry import set_or_remove
from editor.libraries import find_library
from editor.placement import Placement

_LAYERS = [
    (1, "Top", 4),
    (16, "Bottom", 1),
    (17, "Pads", 2),
    (18, "Vias", 2),
    (19, "Unrouted", 6),
    (20, "Dimension", 15),
    (21, "tPlace", 7),
    (22, "bPlace", 7),
    (25, "tNames", 7),
    (26, "bNames", 7),
    (27, "tValues", 7),
    (28, "bValues", 7),
    (91, "Nets", 2),
    (92, "Busses", 1),
    (94, "Symbols", 4),
    (95, "Names", 7),
    (96, "Values", 7),
    (97, "Info", 7),
]
_EMPTY = """<eagle version="9.6.2"><drawing>
<settings><setting alwaysvectorfont="no"/><setting verticaltext="up"/></settings>
<grid distance="{grid}" unitdist="{unit}" unit="{unit}" style="lines" multiple="1" display="no"
 altdistance="0.01" altunitdist="inch" altunit="inch"/>
<layers>{layers}</layers>
{content}
</drawing></eagle>"""
_LAYER_LINES = "\n".join(
    f'<layer number="{number}" name="{name}" color="{color}" fill="1" visible="yes" active="yes"/>'
    for number, name, color in _LAYERS
)
EMPTY_SCHEMATIC = _EMPTY.format(
    grid="0.1",
    unit="inch",
    layers=_LAYER_LINES,
    content="""<schematic><libraries/><attributes/><variantdefs/>
<classes><class number="0" name="default" width="0" drill="0"/></classes>
<parts/><sheets><sheet><plain/><instances/><busses/><nets/></sheet></sheets></schematic>""",
)
EMPTY_BOARD = _EMPTY.format(
    grid="1.27",
    unit="mm",
    layers=_LAYER_LINES,
    content="""<board><plain>
<wire x1="0" y1="0" x2="100" y2="0" width="0" layer="20"/><wire x1="100" y1="0" x2="100" y2="80" width="0" layer="20"/>
<wire x1="100" y1="80" x2="0" y2="80" width="0" layer="20"/><wire x1="0" y1="80" x2="0" y2="0" width="0" layer="20"/>
</plain><libraries/><attributes/><variantdefs/>
<classes><class number="0" name="default" width="0" drill="0"/></classes>
<elements/><signals/></board>""",
)


class BoardPart(NamedTuple):
    """What a board takes over of a part, as seen in the pairs of files that Fusion and EAGLE wrote."""

    properties: dict  # of the board's element; None where it has no such property
    attributes: dict


def board_parts(schematic):
    """{name: BoardPart} for all parts of the schematic, a drawing as everywhere here."""
    placement = Placement(schematic.content)
    return {name: _board_part(placement, part) for name, part in placement.parts.items()}


def _board_part(placement, part):
    library = placement.library(part)
    properties = {
        "library": library.get("name"),
        "library_urn": library.get("urn"),
        "package": placement.device(part).get("package"),
        "package3d_urn": part.get("package3d_urn"),
        "value": placement.value(part),
    }
    attributes = placement.attributes(part)
    attributes.pop("VALUE", None)
    return BoardPart(properties, attributes)


def update_board(board, schematic, before):
    """Brings the board up to date; `before` are the schematic's parts as the board knows them, from `board_parts`.

    One part gone and one new at the same time is a part that got another name. Parts that the board alone has stay, and
    so does what differed already.
    """
    placement = Placement(schematic.content)
    parts = board_parts(schematic)
    gone, new = before.keys() - parts.keys(), parts.keys() - before.keys()
    if len(gone) == len(new) == 1:
        [old_name], [new_name] = gone, new
        _rename(board.content, old_name, new_name)
        before = before | {new_name: before[old_name]}
        gone = set()
    elements = board.content.find("elements")
    for element in list(elements):
        if element.get("name") in gone:
            elements.remove(element)
    known = {element.get("name"): element for element in elements}
    for name, part in parts.items():
        package = part.properties["package"]
        if package and (name not in known or part != before.get(name)):
            element = known[name] if name in known else _new_element(elements, name)
            _update_element(element, part, before.get(name))
            _copy_package(board.content.find("libraries"), placement.library(placement.parts[name]), package)
    _update_signals(board.content, _contacts(schematic, placement), parts.keys() | gone)


def _rename(board, old, new):
    for element in board.iterfind("elements/element"):
        if element.get("name") == old:
            element.set("name", new)
    for contact in board.iter("contactref"):
        if contact.get("element") == old:
            contact.set("element", new)


def _new_element(elements, name):
    """A new part stands beside the outline, to the left: a guess, from EAGLE."""
    outside = sum(float(one.get("x")) < 0 for one in elements)
    return SubElement(elements, "element", name=name, x=str(-10 - 10 * (outside // 8)), y=str(10 * (outside % 8)))


def _update_element(element, part, before):
    """`before` is None for a part that the board doesn't know yet."""
    for key, value in part.properties.items():
        set_or_remove(element, key, value)
    known = {attribute.get("name"): attribute for attribute in element.iterfind("attribute")}
    for name in (before.attributes.keys() if before else set()) - part.attributes.keys():
        if name in known:
            element.remove(known[name])
    for name, value in part.attributes.items():
        attribute = known.get(name)
        if attribute is None:
            attribute = SubElement(element, "attribute", name=name, x=element.get("x"), y=element.get("y"))
            attribute.attrib.update({"size": "1.778", "layer": "27", "display": "off"})
        attribute.set("value", value)


def _copy_package(libraries, source, package):
    library = find_library(libraries, source)
    if library is None:
        library = SubElement(libraries, "library", source.attrib)
        SubElement(library, "packages")
    packages = library.find("packages")
    if all(known.get("name") != package for known in packages):
        packages.extend(copy.deepcopy(one) for one in source.iterfind("packages/package") if one.get("name") == package)


def _contacts(schematic, placement):
    """{(element, pad): its net}"""
    contacts = {}
    pads = {}
    for net in schematic.content.iterfind("sheets/sheet/nets/net"):
        for pin in net.iter("pinref"):
            name = pin.get("part")
            if name not in pads:
                connects = placement.device(placement.parts[name]).iterfind("connects/connect")
                pads[name] = {(one.get("gate"), one.get("pin")): one.get("pad").split() for one in connects}
            for pad in pads[name].get((pin.get("gate"), pin.get("pin")), []):
                contacts[name, pad] = net.get("name")
    return contacts


def _update_signals(board, wanted, parts):
    """Moves the contacts of these parts that changed their net; those of parts that the board alone has stay.

    A signal whose contacts all go to one new net takes its name, and so keeps its copper.
    """
    signals = board.find("signals")
    placed = set()

    def net_of(contact, signal):
        """None for a contact that the schematic has on no net."""
        return wanted.get(contact) if contact[0] in parts else signal.get("name")

    for signal in list(signals):
        contacts = {(ref.get("element"), ref.get("pad")): ref for ref in signal.iterfind("contactref")}
        nets = {net_of(contact, signal) for contact in contacts}
        if len(nets) == 1:
            [net] = nets
            if net is not None and all(other.get("name") != net for other in signals):
                signal.set("name", net)
        for contact, ref in contacts.items():
            if net_of(contact, signal) == signal.get("name"):
                placed.add(contact)
            else:
                signal.remove(ref)
        if contacts and not len(signal):
            signals.remove(signal)
    for contact, net in wanted.items():
        if contact not in placed:
            signal = next((one for one in signals if one.get("name") == net), None)
            if signal is None:
                signal = SubElement(signals, "signal", name=net)
            signal.insert(0, Element("contactref", element=contact[0], pad=contact[1]))
