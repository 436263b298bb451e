"""Finds what an edit has connected, or cut, though nobody asked for it.

Where a new wire ends or bends on another one, Fusion asks whether to connect the two nets. The yes that lets a route
join its own two ends answers that question as well, and it holds for all sheets.
"""

import re

from sch_sheet import all_sheets, pin_key, pins_on


class Groups:
    """What belongs together: nets, by their names, and pins that are on no net, by their keys."""

    def __init__(self):
        self._leaders = {}

    def join(self, *members):
        """The group goes by a name that somebody gave, when it has one."""
        groups = list(dict.fromkeys(map(self.of, members)))
        leader = next(filter(is_given_name, groups), groups[0])
        self._leaders.update({one: leader for one in groups if one != leader})

    def join_pins(self, pins, *nets):
        """The pins of these rows, with the nets that they are on, and with those `nets`."""
        self.join(*nets, *map(pin_key, pins), *filter(None, map(net_at, pins)))

    def of(self, member):
        member = member.upper() if isinstance(member, str) else member
        while member in self._leaders:
            member = self._leaders[member]
        return member


def is_given_name(net):
    """False for the names that Fusion makes up, and for what is no name."""
    return isinstance(net, str) and net != "" and re.fullmatch(r"N\$\d+", net) is None


def supply_nets(snapshot):
    """The named nets, in capitals, with a pin that supplies or is supplied. Symbols count unwired as well."""
    nets = {
        pin["net"] or sheet.symbol_net(pin)
        for sheet in all_sheets(snapshot)
        for pin in sheet.pins
        if pin["electrical"] in ("power", "supply")
    }
    return {net.upper() for net in nets if is_given_name(net)}


def net_at(pin):
    """The net that a wire to the pin of this row is on; None when Fusion has yet to make up a name."""
    return pin["net"] or (pin["pin"] if pin["electrical"] == "supply" else None)


def shorts(before, after, meant, renamed):
    """Texts such as "GND and SDA", one for each net of the snapshot `after` that joins several groups of `meant`.

    `renamed` has {net of the snapshot `before`: its new name}.
    """
    net_before = {end: renamed.get(net, net) for net, ends in _nets(before).items() for end in ends}

    def group_of(end):
        part, _, pin = end
        return meant.of(net_before.get(end) or before.lib.shown_net(part, pin) or end)

    found = []
    for net, ends in _nets(after).items():
        groups = set(map(group_of, ends))
        if is_given_name(net):  # a made-up name that became free can be given out again
            groups.add(meant.of(net))
        if len(groups) > 1:
            names = [one if isinstance(one, str) else after.lib.pin_name(*one) for one in groups]
            found.append(" and ".join(sorted(names)))
    return found


def cuts(before, after):
    """The nets of the snapshot `before` that are in pieces now. A new name may have reached only one of them."""
    net_now = {end: net for net, ends in _nets(after).items() for end in ends}
    return [net for net, ends in _nets(before).items() if len({net_now.get(end) for end in ends}) > 1]


def disconnected(before, after):
    """Rows for the pins that have left the net on which they were; sch_connect takes them to bring a pin back."""
    net_now = {end: net for net, ends in _nets(after).items() for end in ends}
    return [
        {"pin": before.lib.pin_name(*end), "net": net}
        for net, ends in _nets(before).items()
        for end in ends
        if net_now.get(end) != net
    ]


def _nets(snapshot):
    """{net: the keys of its pins and of the ports of modules}, over all sheets."""
    nets = {}
    for net in snapshot.schematic.findall("sheets/sheet/nets/net"):
        ends = nets.setdefault(net.get("name"), [])
        ends += pins_on(net)
        ends += [(ref.get("moduleinst"), None, ref.get("port")) for ref in net.iter("portref")]
    return nets
