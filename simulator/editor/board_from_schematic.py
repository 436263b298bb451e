"""Keeps a board in step with its schematic: every part that has a package, and every net between their pads."""

import copy
from xml.etree.ElementTree import Element, SubElement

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


def part_names(schematic):
    """`schematic` is a drawing, as everywhere here."""
    return {part.get("name") for part in schematic.content.iterfind("parts/part")}


def update_board(board, schematic, names_before):
    """Brings the board up to date; `names_before` are the schematic's parts as the board knows them.

    One part gone and one new at the same time is a part that got another name. Parts that the board alone has stay.
    """
    placement = Placement(schematic.content)
    gone = names_before - set(placement.parts)
    new = set(placement.parts) - names_before
    if len(gone) == len(new) == 1:
        _rename(board.content, *gone, *new)
        gone = set()
    elements = board.content.find("elements")
    for element in list(elements):
        if element.get("name") in gone:
            elements.remove(element)
    for part in placement.parts.values():
        device = placement.device(part)
        if device.get("package"):
            _update_element(board.content, placement, part, device.get("package"))
    _update_signals(board.content, _contacts(schematic, placement), set(placement.parts) | gone)


def _rename(board, old, new):
    for element in board.iterfind("elements/element"):
        if element.get("name") == old:
            element.set("name", new)
    for contact in board.iter("contactref"):
        if contact.get("element") == old:
            contact.set("element", new)


def _update_element(board, placement, part, package):
    """A new part stands beside the outline, to the left: a guess, from EAGLE."""
    elements = board.find("elements")
    element = next((one for one in elements if one.get("name") == part.get("name")), None)
    if element is None:
        outside = sum(float(one.get("x")) < 0 for one in elements)
        element = SubElement(elements, "element", name=part.get("name"), x=str(-10 - 10 * (outside // 8)))
        element.set("y", str(10 * (outside % 8)))
    element.set("library", part.get("library"))
    element.set("package", package)
    element.set("value", placement.value(part))
    for attribute in part.iterfind("attribute"):
        known = next((one for one in element if one.get("name") == attribute.get("name")), None)
        if known is None:
            known = SubElement(element, "attribute", name=attribute.get("name"), x=element.get("x"), y=element.get("y"))
            known.attrib.update({"size": "1.778", "layer": "27", "display": "off"})
        known.set("value", attribute.get("value"))
    _copy_package(board.find("libraries"), placement.library(part), package)


def _copy_package(libraries, source, package):
    library = next((one for one in libraries if one.get("name") == source.get("name")), None)
    if library is None:
        library = SubElement(libraries, "library", name=source.get("name"))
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
    for signal in list(signals):
        contacts = {(ref.get("element"), ref.get("pad")): ref for ref in signal.iterfind("contactref")}
        nets = {wanted.get(contact, None if contact[0] in parts else signal.get("name")) for contact in contacts}
        if len(nets) == 1 and None not in nets and all(other.get("name") not in nets for other in signals):
            signal.set("name", *nets)
        for contact, ref in contacts.items():
            if contact[0] not in parts or wanted.get(contact) == signal.get("name"):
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
