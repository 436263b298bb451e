"""Which product of a component is placed, and what a part is ordered by, in a simulated Fusion."""

import json
import re
import unittest
from xml.etree.ElementTree import Element

import surroundings
from bundle import bundle
from schematic_support import SCHEMATIC
from test_schematic_parts import PartsTest


def _device(name, package, *technologies):
    """A variant with three pins; `technologies` are (name, {attribute: value})."""
    sets = "".join(
        f'<technology name="{rating}">'
        + "".join(f'<attribute name="{key}" value="{value}" constant="no"/>' for key, value in attributes.items())
        + "</technology>"
        for rating, attributes in technologies
    )
    pins = "".join(f'<connect gate="G$1" pin="{pin}" pad="{pad}"/>' for pad, pin in enumerate(("IN", "GND", "OUT"), 1))
    return (
        f'<device name="{name}" package="{package}"><connects>{pins}</connects>'
        f"<technologies>{sets}</technologies></device>"
    )


def _regulator(volts, number):
    """Its technology."""
    return "", {"VALUE": volts, "PROD_ID": number}


def _of_any_value(name):
    """A component such as a resistor; the name ends with its prefix."""
    gates = '<gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates>'
    devices = f'<devices>{_device("", "SOT23", ("", {}))}</devices>'
    return f'<deviceset name="{name}" prefix="{name[-1]}" uservalue="yes">{gates}{devices}</deviceset>'


SUPPLIES = f"""<library name="supplies">
<packages>{"".join(f'<package name="{name}"/>' for name in ("SOT223", "DPAK", "SOT23", "TO92"))}</packages>
<symbols><symbol name="REG"><pin name="IN" x="-5.08" y="0"/><pin name="GND" x="0" y="-5.08" rot="R90"/>
<pin name="OUT" x="5.08" y="0" rot="R180"/></symbol></symbols>
<devicesets>
<deviceset name="REG" prefix="U"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("-3.3", "SOT223", _regulator("3.3V", "IC-33"))}
{_device("-5", "SOT223", _regulator("5V", "IC-50"))}
{_device("-5DPAK", "DPAK", _regulator("5V", "IC-51"))}
{_device("-1.8(SMALL)", "SOT23", _regulator("1.8V", "IC-18"))}
</devices></deviceset>
<deviceset name="78*05?" prefix="U"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("D", "DPAK", ("L", {}), ("M", {"MPN": "78M05"}))}
</devices></deviceset>
<deviceset name="78*" prefix="U"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("T", "SOT223", ("05", {}), ("12", {"MPN": "L7812"}), ("15", {}))}
{_device("DT", "DPAK", ("05", {}), ("12", {"MPN": "L7812D"}), ("15", {}))}
{_device("S", "SOT23", ("05", {}))}
{_device("-K", "TO92", ("05", {}), ("15", {}))}
</devices></deviceset>
<deviceset name="BEAD" prefix="L"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("-30R", "SOT223", ("", {"VALUE": "30Ω/1A"}))}
{_device("", "DPAK", ("", {}))}
{_device("-60R", "SOT23", ("", {"VALUE": "60Ω"}))}
</devices></deviceset>
<deviceset name="RES" prefix="R"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("", "SOT23", ("", {"COMMENT": "1k", "MPN": "RC-1K"}))}
</devices></deviceset>
<deviceset name="10UF" prefix="C"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("-6.3V", "SOT23", ("", {"VALUE": "10uF", "MPN": "C-6"}))}
{_device("-25V", "SOT23", ("", {"VALUE": "10uF", "MPN": "C-25"}))}
{_device("-DPAK-50V-20%", "DPAK", ("", {"VALUE": "10uF"}))}
{_device("-DPAK-50V-5%", "DPAK", ("", {}))}
{_device("-DPAK-10V", "DPAK", ("", {"VALUE": "10uF"}))}
{_device("-50V-5%", "SOT223", ("", {"VALUE": "10uF"}))}
</devices></deviceset>
<deviceset name="1UF" prefix="C"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("", "SOT23", ("", {"VALUE": "1uF", "VOLTAGE": "50V", "TOLERANCE": "5%", "MPN": "U-50"}))}
{_device("-D", "DPAK", ("", {"VALUE": "1uF", "VOLTAGE": "25", "TOLERANCE": "20%", "MPN": "U-25"}))}
{_device("-S", "SOT223", ("", {"VALUE": "1uF", "VOLTAGE": "50V", "TOLERANCE": "20%", "MPN": "U-20"}))}
{_device("-T", "TO92", ("", {"VALUE": "1uF"}))}
</devices></deviceset>
<deviceset name="LDO" prefix="U"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("-3.3V", "SOT223", ("", {"MPN": "LDO33"}))}
{_device("-1.8V", "SOT223", ("", {"MPN": "LDO18"}))}
{_device("-3.3", "DPAK", ("", {}))}
{_device("-1.8", "DPAK", ("", {}))}
{_device("-5V-0.3", "SOT23", ("", {}))}
</devices></deviceset>
<deviceset name="CHOKE" prefix="L"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("-2.2μH", "SOT223", ("", {"MPN": "CH-S"}))}
{_device("-1uH", "SOT23", ("", {"VALUE": "1uH", "MPN": "CH-1"}))}
{_device("-D", "DPAK", ("", {"VALUE": "2.2µH", "MPN": "CH-D"}))}
</devices></deviceset>
<deviceset name="CAP" prefix="C"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("", "SOT23", ("16V", {}), ("25V", {}))}
</devices></deviceset>
<deviceset name="PINS" prefix="J" uservalue="yes"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("", "SOT23", ("", {"MPN": "PINS-3"}))}
{_device("-DNP", "SOT23", ("", {}))}
</devices></deviceset>
<deviceset name="JACK" prefix="J"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("", "SOT23", ("", {"VALUE": "5.5x2.1mm Barrel", "MPN": "PJ"}))}
</devices></deviceset>
<deviceset name="ZENER" prefix="D"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("3V3", "SOT23", ("", {"VALUE": "3.3V", "MPN": "BZT52C3V3-7-F"}))}
{_device("5V1", "SOT23", ("", {"VALUE": "5.1V", "MPN": "BZT52C5V1-7-F"}))}
</devices></deviceset>
<deviceset name="COIL" prefix="L" uservalue="yes"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("10UH", "SOT23", ("", {"VALUE": "10uH", "MPN": "L10"}))}
{_device("4.7UH", "SOT23", ("", {"VALUE": "4.7uH", "MPN": "L47"}))}
{_device("", "SOT23", ("", {}))}
</devices></deviceset>
<deviceset name="RADIO-32" prefix="U"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("32D", "DPAK", ("", {"MPN": "R32D"}))}
</devices></deviceset>
<deviceset name="SS14" prefix="D"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("", "SOT23", ("", {"MPN": "SS14", "LCSC": "C2480", "VOLTAGE": "40V"}))}
</devices></deviceset>
<deviceset name="RES_10K_0603" prefix="R"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("", "SOT23", ("", {"LCSC": "C25804"}))}
</devices></deviceset>
<deviceset name="RES_22K" prefix="R"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("", "SOT23", ("", {"VALUE": "22k", "LCSC": "C-S"}))}
{_device("-D", "DPAK", ("", {"VALUE": "22k", "LCSC": "C-D"}))}
</devices></deviceset>
<deviceset name="SHUNT" prefix="R"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("", "SOT23", ("", {"VALUE": "10mR", "POWER": "1/4W", "CURRENT": "5A", "TOLERANCE": "1%", "MPN": "S-1"}))}
{_device("-D", "DPAK", ("", {"VALUE": "10mR", "POWER": "1W", "CURRENT": "10A", "TOLERANCE": "1%", "MPN": "S-4"}))}
</devices></deviceset>
<deviceset name="E24*" prefix="R"><gates><gate name="G$1" symbol="REG" x="0" y="0"/></gates><devices>
{_device("", "SOT23", ("1K", {"MPN": "R-1K"}), ("10K", {"MPN": "R-10K"}))}
{_device("-D", "DPAK", ("1K", {}), ("10K", {}))}
</devices></deviceset>
{"".join(_of_any_value(f"{name}_{prefix}") for name in ("ANY", "NEW") for prefix in "RCQDU")}
{"".join(map(_of_any_value, ("TPS63900_U", "MQ-3_U", "LED0603_D", "C0603_C")))}
</devicesets></library>"""


class ProductsTest(PartsTest):
    source = SCHEMATIC.replace("<libraries>", "<libraries>" + SUPPLIES + SUPPLIES.replace("supplies", "copies"))

    def bought_as(self, name):
        """A part's value as the board and its bill have it, and its order numbers that aren't empty."""
        part = self.part(name)
        values = ("VALUE", "COMMENT")
        attributes = {key: text for key, text in part["params"].items() if text.strip() and key not in values}
        return part["value"], attributes


class Choosing(ProductsTest):
    def test_what_fits_alone_is_placed_and_named(self):
        ic_50 = ("REG-5", "5V", {"PROD_ID": "IC-50"})
        cases = [
            ({}, "ambiguous_part"),
            ({"footprint": "SOT223"}, "ambiguous_part"),
            ({"footprint": "dpak"}, ("REG-5DPAK", "5V", {"PROD_ID": "IC-51"})),
            ({"device": "-5"}, ic_50),
            ({"device": "REG-5", "footprint": "SOT223"}, ic_50),
            ({"comment": "3.3v"}, ("REG-3.3", "3.3v", {"PROD_ID": "IC-33"})),
            ({"comment": "5V"}, ic_50),
            ({"comment": "IC-50, 5V", "device": "-5"}, ("REG-5", "IC-50, 5V", {"PROD_ID": "IC-50"})),
            ({"comment": "5V, 1 A", "footprint": "SOT223"}, ("REG-5", "5V, 1 A", {})),  # the library says no ampere
            ({"comment": "3.3V", "device": "-5"}, ("REG-5", "3.3V", {})),  # never ordered as one for 5 V
            ({"device": "-12"}, "unknown_device"),
            ({"device": "-5", "footprint": "DPAK"}, "unknown_device"),
            ({"symbol": "78*05?"}, "ambiguous_part"),
            ({"symbol": "78*05?", "device": "D"}, "ambiguous_part"),
            ({"symbol": "78*05?", "comment": "78*05?"}, "ambiguous_part"),
            ({"symbol": "78*05?", "device": "78L05D", "comment": "78*05?"}, ("78L05D", "", {})),  # as reads have it
            ({"symbol": "78*05?", "device": "78*05?DM"}, ("78M05D", "", {"MPN": "78M05"})),  # as lists of libraries do
            ({"symbol": "78*05?", "device": "78M05D", "comment": "7812"}, ("78M05D", "7812", {})),
            ({"symbol": "78*05?", "comment": "78M05"}, ("78M05D", "78M05", {"MPN": "78M05"})),
            ({"symbol": "78*", "device": "L7812"}, ("7812T", "", {"MPN": "L7812"})),
            ({"symbol": "78*", "comment": "12V", "footprint": "DPAK"}, ("7812DT", "12V", {"MPN": "L7812D"})),
            ({"symbol": "7812DT"}, ("7812DT", "", {"MPN": "L7812D"})),
            ({"symbol": "7812DT@supplies"}, ("7812DT", "", {"MPN": "L7812D"})),
            ({"symbol": "78*", "device": "T", "product": "7812T"}, ("7812T", "", {"MPN": "L7812"})),  # a read's row
            ({"symbol": "78*", "device": "DT", "product": "7812T"}, "ambiguous_part"),
            ({"symbol": "CAP", "comment": "10uF 25V"}, ("CAP25V", "10uF 25V", {})),
            ({"symbol": "RADIO-32", "comment": "RADIO-32"}, ("RADIO-3232D", "RADIO-32", {"MPN": "R32D"})),
            ({"symbol": "E24*", "comment": "10k"}, ("E2410K", "10k", {"MPN": "R-10K"})),
            ({"symbol": "LDO", "comment": "1V8"}, ("LDO-1.8V", "1V8", {"MPN": "LDO18"})),
            ({"symbol": "RES", "comment": "1 kOhm"}, ("RES", "1 kOhm", {"MPN": "RC-1K"})),
            ({"symbol": "RES", "comment": "4.7k"}, ("RES", "4.7k", {})),
            ({"symbol": "10UF", "comment": "10uF"}, ("10UF-6.3V", "10uF", {"MPN": "C-6"})),
            ({"symbol": "10UF", "comment": "C-25"}, ("10UF-25V", "C-25", {"MPN": "C-25"})),
            ({"symbol": "10UF", "comment": "10uF 25V"}, ("10UF-25V", "10uF 25V", {"MPN": "C-25"})),
            ({"symbol": "10UF", "comment": "10uF 16V"}, ("10UF-25V", "10uF 16V", {"MPN": "C-25"})),
            ({"symbol": "10UF", "comment": "10uF 16V", "footprint": "DPAK"}, ("10UF-DPAK-50V-20%", "10uF 16V", {})),
            ({"symbol": "10UF", "comment": "10uF 63V"}, ("10UF-6.3V", "10uF 63V", {})),
            ({"symbol": "LDO", "comment": "1.8V LDO"}, ("LDO-1.8V", "1.8V LDO", {"MPN": "LDO18"})),
            ({"symbol": "PINS", "comment": "MAIN 5V"}, ("PINS", "MAIN 5V", {"MPN": "PINS-3"})),
            ({"symbol": "LDO", "comment": "5V to 3.3V"}, ("LDO-3.3V", "5V to 3.3V", {})),
            ({"symbol": "ZENER", "comment": "BZT52C5V1"}, ("ZENER5V1", "BZT52C5V1", {"MPN": "BZT52C5V1-7-F"})),
            ({"symbol": "ZENER", "comment": "BZT52C12"}, "ambiguous_part"),
            ({"symbol": "COIL", "comment": "22uH"}, ("COIL", "22uH", {})),
            ({"symbol": "COIL", "comment": "10uH"}, ("COIL10UH", "10uH", {"MPN": "L10"})),
            ({"symbol": "COIL", "comment": "Filter"}, ("COIL", "Filter", {})),
        ]
        for row, (args, expected) in enumerate(cases):
            with self.subTest(args):
                args = {"library": "supplies", "symbol": "REG", "y": 4000, "x": 1000 * row, **args}
                answer = self.run_verb("sch_place_part", **args)
                if isinstance(expected, str):
                    self.assertEqual(answer.get("errorCode"), expected)
                    continue
                self.assertEqual((answer["device"], answer["value"], answer["numbers"]), expected)
                value, numbers = self.bought_as(answer["designator"])
                self.assertEqual((value, numbers), (expected[1] or expected[0], expected[2]))

    def test_each_one_listed_can_be_had_by_its_own_words(self):
        regulator = {"library": "supplies", "symbol": "REG"}
        candidates = self.run_verb("sch_place_part", **regulator)["candidates"]
        batch = self.run_verb("sch_batch", ops=[{"op": "sch_place_part", **regulator}])
        self.assertEqual((len(candidates), batch["opError"]["candidates"]), (4, candidates))
        for column, row in enumerate(candidates):
            with self.subTest(row):
                answer = self.verb("sch_place_part", **regulator, device=row["device"], x=1000 * column, y=4000)
                self.assertEqual((answer["footprint"], answer["numbers"]), (row["footprint"], row["numbers"]))

    def test_a_part_gets_its_other_gate_without_being_named_again(self):
        two = '<device name="" package="SO8"/>\n<device name="B" package="SOT23-5">'
        chip = SCHEMATIC.replace('<device name="" package="SOT23-5">', two)
        self.open("gates.sch", chip.replace('deviceset="LMV321" device=""', 'deviceset="LMV321" device="B"'))
        amplifier = {"library": "chips", "symbol": "LMV321", "designator": "U7"}
        self.verb("sch_place_part", **amplifier, device="B", x=5000)
        self.assertEqual(self.verb("sch_place_part", **amplifier, partId=2, x=6000)["device"], "LMV321B")

    def test_another_footprint_makes_no_other_product(self):
        cases = [  # what the part is, and is called; how it is replaced; what it is then
            ("7815T", "", {"footprint": "DPAK"}, ("7815DT", "7815DT")),
            ("7815T", "", {"device": "DT"}, ("7815DT", "7815DT")),
            ("7815T", "", {"footprint": "SOT23"}, "ambiguous_part"),  # which has one for 5 V alone
            ("7815T", "", {"device": "S"}, "ambiguous_part"),
            ("7815T", "", {"device": "K"}, ("7815-K", "7815-K")),
            ("7815T", "", {"device": "7805S"}, ("7805S", "7805S")),
            ("7815T", "MAIN", {"footprint": "DPAK"}, ("7815DT", "MAIN")),
            ("7812T", "7812", {"footprint": "DPAK"}, ("7812DT", "7812")),
            ("7812T", "7812", {"device": "7805T"}, ("7805T", "7805T")),
            ("7812T", "L7812", {"footprint": "DPAK"}, ("7812DT", "7812DT")),
            ("7812T", "7805", {"footprint": "DPAK"}, ("7805DT", "7805DT")),  # what it is called by now
            ("7812T", "7824", {"footprint": "DPAK"}, ("7812DT", "7824")),
            ("E241K", "10K", {"footprint": "DPAK"}, ("E2410K-D", "10K")),
            ("LDO-1.8V", "3.3V", {"footprint": "DPAK"}, ("LDO-3.3", "3.3V")),
            ("LDO-1.8V", "5V to 1.8V", {"footprint": "DPAK"}, ("LDO-1.8", "5V to 1.8V")),
            ("LDO-1.8V", "for 5V", {"footprint": "DPAK"}, ("LDO-1.8", "for 5V")),
            ("10UF-6.3V", "10uF 25V", {"footprint": "DPAK"}, ("10UF-DPAK-50V-20%", "10uF 25V")),
            ("10UF-6.3V", "10uF 63V", {"footprint": "DPAK"}, ("10UF-DPAK-10V", "10uF 63V")),
            ("BEAD-30R", "", {"footprint": "DPAK"}, ("BEAD", "30Ω/1A")),
            ("BEAD-30R", "", {"footprint": "SOT23"}, "ambiguous_part"),
            ("CHOKE-2.2μH", "", {"footprint": "DPAK"}, ("CHOKE-D", "2.2µH")),
            ("CHOKE-2.2μH", "2.2uH", {"footprint": "DPAK"}, ("CHOKE-D", "2.2uH")),
            ("CHOKE-2.2μH", "", {"footprint": "SOT23"}, "ambiguous_part"),
            # The voltage is in the variant's name. A capacitor may bear more.
            ("LDO-1.8V", "", {"footprint": "DPAK"}, ("LDO-1.8", "LDO-1.8")),
            ("LDO-1.8", "", {"footprint": "SOT223"}, ("LDO-1.8V", "LDO-1.8V")),
            ("LDO-1.8V", "", {"footprint": "SOT23"}, "ambiguous_part"),
            ("LDO-1.8V", "", {"device": "-5V-0.3"}, ("LDO-5V-0.3", "LDO-5V-0.3")),
            ("10UF-6.3V", "", {"footprint": "DPAK"}, ("10UF-DPAK-10V", "10uF")),
            ("10UF-25V", "", {"footprint": "DPAK"}, ("10UF-DPAK-50V-20%", "10uF")),
            ("10UF-50V-5%", "", {"footprint": "DPAK"}, ("10UF-DPAK-50V-5%", "10uF")),
            ("10UF-50V-5%", "", {"footprint": "SOT23"}, "ambiguous_part"),
            ("10UF-25V", "", {"footprint": "SOT23", "library": "copies"}, ("10UF-25V", "10uF")),
            ("10UF-25V", "", {"library": "copies"}, ("10UF-25V", "10uF")),
            ("BEAD", "", {"symbol": "RES_22K"}, ("RES_22K-D", "22k")),  # which is on DPAK, too
        ]
        for row, (device, value, args, expected) in enumerate(cases):
            with self.subTest(device=device, value=value, args=args):
                components = ("BEAD", "LDO", "10UF", "E24*", "CHOKE")
                component = next((one for one in components if device.startswith(one.strip("*"))), "78*")
                part = {"library": "supplies", "symbol": component, "designator": f"U{row + 20}"}
                self.verb("sch_place_part", **part, device=device, comment=value, x=1000 * row, y=4000)
                answer = self.run_verb("sch_swap_part", **{**part, **args})
                now = self.part(part["designator"])
                self.assertEqual(answer.get("errorCode") or (now["product"], now["value"]), expected)
                if "footprint" in args and expected == "ambiguous_part":
                    self.assertNotIn("footprint", answer["_hint"])  # which was passed, and doesn't do

    def test_a_rating_that_the_librarys_attributes_tell_stays_on_another_footprint(self):
        looser, unknown = {"was": 5, "now": 20}, {"was": 5, "now": None}
        cases = [  # what the part is called, how it is replaced; what it is then; the volts and percent that are told
            ("1uF 50V", {"footprint": "DPAK"}, "ambiguous_part", None, None),
            ("", {"footprint": "DPAK"}, "ambiguous_part", None, None),
            ("1uF 50V", {"footprint": "DPAK", "value": "1uF 50V"}, "ambiguous_part", None, None),
            ("1uF 50V", {"device": "-D"}, ("1uF", "25", "U-25"), {"was": 50, "now": 25}, looser),
            ("1uF 50V", {"footprint": "SOT223"}, ("1uF 50V", "50V", "U-20"), None, looser),
            ("1uF 5%", {"footprint": "SOT223"}, ("1uF 5%", "50V", None), None, looser),
            # Where nothing is bought yet, the part has the ratings itself.
            ("", {"footprint": "TO92"}, ("1uF", "50V", None), {"was": 50, "now": None}, unknown),
            ("1uF 50V", {"footprint": "TO92"}, ("1uF 50V", "50V", None), {"was": 50, "now": None}, unknown),
        ]
        for row, (value, args, expected, *told) in enumerate(cases):
            with self.subTest(value=value, args=args):
                part = {"library": "supplies", "symbol": "1UF", "designator": f"C{row + 20}"}
                self.verb("sch_place_part", **part, device="1UF", comment=value, x=1000 * row, y=4000)
                answer = self.run_verb("sch_swap_part", **part, **args)
                value, has = self.bought_as(part["designator"])
                is_now = value, has["VOLTAGE"], has.get("MPN")
                self.assertEqual(answer.get("errorCode") or is_now, expected)
                self.assertEqual([answer.get("ratedVolts"), answer.get("tolerancePercent")], told)

    def test_a_part_of_another_component_keeps_its_quantity_and_no_types_name(self):
        cases = [  # what the part is, and is called; what replaces it; what it is called then
            ("ANY_R", "10k", "NEW_R", "10k"),
            ("ANY_R", "330 1%", "NEW_R", "330 1%"),
            ("ANY_R", "10k", "NEW_C", "NEW_C"),
            ("ANY_R", "2R2", "NEW_C", "NEW_C"),
            ("ANY_R", "10k", "E24*", "10k"),
            ("E24*", "10k", "NEW_R", "10k"),
            ("ANY_R", "22k", "E24*", "ambiguous_part"),
            ("ANY_C", "100 nF X7R", "NEW_C", "100 nF X7R"),
            ("ANY_Q", "BC847B", "NEW_Q", "NEW_Q"),
            ("ANY_D", "1N914", "NEW_D", "NEW_D"),
            ("ANY_D", "5V1", "NEW_D", "5V1"),
            ("ANY_U", "7805", "NEW_U", "NEW_U"),
            ("ANY_Q", "SPARE", "NEW_D", "SPARE"),
        ]
        for row, (old, value, new, expected) in enumerate(cases):
            with self.subTest(old=old, value=value, new=new):
                part = {"library": "supplies", "designator": f"X{row}"}
                self.verb("sch_place_part", **part, symbol=old, comment=value, x=1000 * row, y=4000)
                answer = self.run_verb("sch_swap_part", **part, symbol=new)
                self.assertEqual(answer.get("errorCode") or self.part(f"X{row}")["value"], expected)

    def test_a_replacement_is_taken_back_with_the_answers_own_words(self):
        part = {"library": "supplies", "symbol": "78*", "designator": "U9"}
        self.verb("sch_place_part", **part, device="7812T", y=4000)
        was = self.verb("sch_swap_part", **part, device="7815DT")["was"]
        self.assertEqual(self.verb("sch_swap_part", **part, device=was["device"])["now"]["device"], "7812T")
        resistor = {"library": "supplies", "designator": "R9"}
        self.verb("sch_place_part", **resistor, symbol="ANY_R", comment="22k", y=5000)
        its_row = {"value": "22k", "comment": "22k"}  # which asks for nothing
        was = self.verb("sch_swap_part", **resistor, symbol="E24*", device="10K", **its_row)["was"]
        self.assertEqual(self.part("R9")["value"], "E2410K")
        now = self.verb("sch_swap_part", **resistor, symbol=was["deviceset"], device=was["device"], value=was["value"])
        self.assertEqual(now["now"]["value"], "22k")
        called_otherwise = {"library": "supplies", "symbol": "REG", "device": "-5", "designator": "U5"}
        self.verb("sch_place_part", **called_otherwise, comment="3.3V", y=6000)
        was = self.verb("sch_swap_part", **{**called_otherwise, "device": "-3.3"})["was"]
        again = {key: was[key] for key in ("device", "value", "numbers", "nets")}
        self.verb("sch_swap_part", **{**called_otherwise, **again})
        self.assertEqual(self.bought_as("U5"), ("3.3V", {}))

    def test_a_capacitor_is_replaced_by_one_for_its_volts(self):
        """Which its value may say, or an attribute."""
        old, new = ({"library": "supplies", "symbol": name, "designator": "C9"} for name in ("ANY_C", "10UF"))
        at_25 = {"comment": "10uF", "params": {"VOLTAGE": "25V"}}
        cases = [  # what the old one is, how it is replaced; the new one's numbers, and what is told
            (at_25, {}, {"MPN": "C-25"}, None),
            ({"comment": "10uF 25V"}, {}, {"MPN": "C-25"}, None),
            (at_25, {"device": "-6.3V"}, {"MPN": "C-6"}, {"was": 25, "now": 6.3}),
            ({"comment": "10uF"}, {}, {"MPN": "C-6"}, None),
        ]
        for part, args, numbers, told in cases:
            with self.subTest(part=part, args=args):
                self.verb("sch_place_part", **old, **part, y=4000)
                answer = self.verb("sch_swap_part", **new, **args)
                self.assertEqual((answer["now"]["numbers"], answer.get("ratedVolts")), (numbers, told))
                self.verb("sch_edit", edits=[{"designator": "C9", "action": "delete"}])

    def test_another_rating_than_the_part_had_or_was_to_have_is_told(self):
        cases = [  # what the part is, and is called; what is told of the one that replaces it
            ("SHUNT", "DPAK", "", {"ratedWatts": {"was": 1, "now": 0.25}, "ratedAmperes": {"was": 10, "now": 5}}),
            ("ANY_R", "SOT23", "10mR 1W", {"ratedWatts": {"was": 1, "now": 0.25}}),
            ("ANY_R", "SOT23", "10mR 0.1%", {"tolerancePercent": {"was": 0.1, "now": 1}}),
            ("ANY_R", "SOT23", "10mR 250mW 5A 1%", {}),
        ]
        for name, footprint, value, expected in cases:
            with self.subTest(name=name, value=value):
                part = {"library": "supplies", "designator": "R9"}
                self.verb("sch_place_part", **part, symbol=name, footprint=footprint, comment=value, y=4000)
                answer = self.verb("sch_swap_part", **part, symbol="SHUNT", footprint="SOT23")
                told = {key: text for key, text in answer.items() if key.startswith(("rated", "tolerance"))}
                self.assertEqual((answer["now"]["numbers"], told), ({"MPN": "S-1"}, expected))
                self.verb("sch_edit", edits=[{"designator": "R9", "action": "delete"}])

    def test_another_voltage_is_told(self):
        capacitor = {"library": "supplies", "symbol": "10UF", "designator": "C9"}
        placed = self.verb("sch_place_part", **capacitor, footprint="SOT23", comment="10uF", y=4000)
        self.assertEqual([row["device"] for row in placed["alsoFits"]], ["10UF-25V"])
        for footprint, told in [("DPAK", {"was": 6.3, "now": 10}), ("DPAK", None), ("SOT223", {"was": 10, "now": 50})]:
            answer = self.verb("sch_swap_part", **capacitor, footprint=footprint)
            self.assertEqual((answer.get("ratedVolts"), answer.get("alsoFits")), (told, None))


class Ordering(ProductsTest):
    def test_a_new_value_is_not_ordered_by_the_number_of_the_old_one(self):
        regulator = {"library": "supplies", "symbol": "REG", "device": "-5", "designator": "U5", "y": 4000}
        self.verb("sch_place_part", **regulator)
        rated = {"library": "supplies", "symbol": "78*", "device": "7812T", "designator": "U12"}
        self.verb("sch_place_part", **rated, y=4000, x=5000)
        self.verb("sch_place_part", library="supplies", symbol="RADIO-32", designator="U32", y=4000, x=6000)
        mpn = {"MPN": "RC0603"}
        cases = [
            ("R1", "10k", mpn, None),  # as it was
            ("R1", "10 kΩ", mpn, None),
            ("R1", "10K DNP", mpn, None),
            ("R1", "10k 1%", {}, mpn),
            ("U5", "REG", {"PROD_ID": "IC-50"}, None),
            ("U5", "REG 3.3V", {}, {"PROD_ID": "IC-50"}),
            ("U5", "REG SOT223", {"PROD_ID": "IC-50"}, {}),  # the library's is right again
            ("U5", "5V", {"PROD_ID": "IC-50"}, None),
            ("U12", "12V", {"MPN": "L7812"}, None),
            ("U12", "15V", {}, {"MPN": "L7812"}),
            # Its component has no value.
            ("U1", "TLV9001", {}, {"MPN": "LMV321"}),
            ("U1", "LMV321", {"MPN": "LMV321"}, {}),
            ("U1", "LMV321 SOT23-5", {"MPN": "LMV321"}, None),  # its own footprint
            ("U1", "UART", {}, {"MPN": "LMV321"}),  # nobody knows whether that is a chip
            ("U1", "LMV321", {"MPN": "LMV321"}, {}),
            ("U1", "DNP", {"MPN": "LMV321"}, None),
            ("U32", "RADIO-32", {"MPN": "R32D"}, None),  # the component's name, as reads have it
            ("U32", "RADIO-33", {}, {"MPN": "R32D"}),
            ("U32", "RADIO-32", {"MPN": "R32D"}, {}),
            ("U12", "12V", {"MPN": "L7812"}, {}),
            ("U12", "7812", {"MPN": "L7812"}, None),
            ("U12", "78-ADJ", {}, {"MPN": "L7812"}),
            ("R1", "10k", {}, None),
        ]
        for name, value, numbers, dropped in cases:
            with self.subTest(name=name, value=value):
                answer = self.verb("sch_edit", edits=[{"designator": name, "action": "comment", "text": value}])
                self.assertEqual(self.bought_as(name), (value, numbers))
                told = [row.get("numbersDropped", {}) for row in answer.get("orderedAnew", [])]
                self.assertEqual(told, [] if dropped is None else [dropped])

    def test_a_number_that_somebody_gave_goes_with_a_value_that_says_something_new(self):
        cases = [  # what a part that got a number is called one after the other; whether it has the number then
            (["UART", "Debug"], False),
            (["10k", "Sense"], False),
            (["10k", "Pull-up"], True),
            (["10k 1%", "1%"], True),
            (["600R@100MHz", "600R"], True),
            (["0.1uF", "100nF"], True),
            (["10pF NP0", "10pF C0G"], True),
            (["10pF NP0", "10pF X7R"], False),
            (["10k", "Pull-up", "4.7k"], False),
            (["10k", "1"], False),
            (["Red", "LED_GREEN"], False),
            (["NPN", "PNP"], False),
        ]
        for values, keeps in cases:
            with self.subTest(values):
                self.verb("sheet_params", designators="R1", params={"MPN": ""})
                self.verb("sheet_params", designators="R1", params={"VALUE": values[0], "MPN": "OWN"})
                for value in values[1:]:
                    self.verb("sheet_params", designators="R1", params={"VALUE": value})
                self.assertEqual(self.bought_as("R1")[1], {"MPN": "OWN"} if keeps else {})

    def test_a_part_that_is_called_another_product_is_not_bought_as_its_own(self):
        cases = [  # the component and its product, what a part that has a number is called, whether it keeps the number
            ("LDO", "LDO-3.3V", "LDO-ADJ", False),
            ("LDO", "LDO-3.3V", "adjustable", False),
            ("LDO", "LDO-3.3V", "LDO 3V3", True),
            # Whatever their parts may be called, these are bought by their names.
            ("TPS63900_U", None, "TPS63901", False),
            ("TPS63900_U", None, "LM2596", False),
            ("TPS63900_U", None, "TPS63900-MUR", False),
            ("TPS63900_U", None, "TPS63900", True),
            ("TPS63900_U", None, "Main supply", False),
            ("MQ-3_U", None, "MQ-4", False),
            ("MQ-3_U", None, "MQ-3", True),
            ("LED0603_D", None, "Green", True),
            ("C0603_C", None, "100nF", True),
        ]
        for row, (component, device, value, keeps) in enumerate(cases):
            with self.subTest(component=component, value=value):
                name, number = f"X{row}", {"MPN": f"OWN-{row}"}
                part = {"library": "supplies", "symbol": component, "device": device, "designator": name}
                self.verb("sch_place_part", **part, x=1000 * row, y=4000)
                self.verb("sheet_params", designators=name, params=number)
                self.verb("sch_edit", edits=[{"designator": name, "action": "comment", "text": value}])
                self.assertEqual(self.bought_as(name)[1], number if keeps else {})

    def test_a_part_that_is_called_exactly_its_product_again_has_the_librarys_numbers_and_no_others(self):
        self.verb("sch_place_part", library="supplies", symbol="REG", device="-5", designator="U9", y=4000)
        librarys = {"PROD_ID": "IC-50"}
        replaced, added = {"MPN": "OWN", "PROD_ID": "IC-33"}, {"MPN": "OWN", **librarys}
        cases = [  # the numbers that a part is given; what it is called one after the other; its numbers then
            (replaced, ["3.3V", "5V"], librarys),
            (replaced, ["3.3V", "REG"], librarys),
            (replaced, ["3.3V", ""], librarys),
            (replaced, ["3.3V", "DNP", "5V"], librarys),
            (replaced, ["3.3V", "3V3", "5V"], librarys),
            (replaced, ["REG 3.3V", "REG"], replaced),  # nothing new
            (replaced, ["REG 5V", "5V"], replaced),
            (replaced, ["REG 3.3V", "REG", "5V"], librarys),
            (replaced, ["ADJ", "REG SOT223"], librarys),
            (added, ["5V", "DNP", "5V"], added),
            (added, ["5V", "DNP", "3.3V"], {}),
        ]
        for own, (first, *values), numbers in cases:
            with self.subTest(own=own, values=[first, *values]):
                self.verb("sheet_params", designators="U9", params=dict.fromkeys(own, ""))
                self.verb("sheet_params", designators="U9", params={"VALUE": first, **own})
                for value in values:
                    self.assertEqual(self.bought_as("U9")[1], own)
                    answer = self.verb("sheet_params", designators="U9", params={"VALUE": value})
                self.assertEqual(self.bought_as("U9")[1], numbers)
                told = None if numbers == own else [{"designator": "U9", "numbersDropped": own}]
                self.assertEqual(answer.get("orderedAnew"), told)

    def test_a_part_that_stays_its_product_keeps_the_numbers_of_its_value_alone(self):
        part = {"library": "supplies", "symbol": "ANY_C", "designator": "C9"}
        self.verb("sch_place_part", **part, comment="1uF", y=4000)
        numbers = {"MPN": "CL10", "LCSC": "C15849"}
        self.verb("sheet_params", designators="C9", params=numbers)
        for value, left, told in [(None, numbers, None), ("1000nF", numbers, None), ("10uF", {}, numbers)]:
            with self.subTest(value):
                answer = self.verb("sch_swap_part", **part, value=value)
                self.assertEqual((self.bought_as("C9")[1], answer.get("numbersDropped")), (left, told))

    def test_a_rating_of_the_old_product_goes_with_it(self):
        capacitor = {"library": "supplies", "symbol": "10UF", "designator": "C9"}
        self.verb("sch_place_part", **capacitor, device="-6.3V", comment="10uF/6.3V", y=4000)
        self.verb("sch_swap_part", **capacitor, device="-25V")
        self.assertEqual(self.bought_as("C9"), ("10uF", {"MPN": "C-25"}))

    def test_the_bills_column_for_the_value_orders_nothing_by_the_old_ones_number(self):
        cases = [  # what R1, a 10k, is given; its value and numbers then
            ({"Comment": "10 kOhm"}, "10k", {"MPN": "OWN"}),
            ({"Comment": "see note 3"}, "10k", {"MPN": "OWN"}),
            ({"Comment": "16V"}, "10k", {"MPN": "OWN"}),  # of which nothing was known
            ({"Comment": "22k"}, "10k", {}),
            # JLCPCB's own columns
            ({"Comment": "22k", "LCSC": "C22"}, "22k", {"LCSC": "C22"}),
            ({"Comment": "22k", "LCSC Part #": "C22"}, "22k", {"LCSC": "C22"}),
            ({"Comment": "22k", "VALUE": "22k", "LCSC": "C22"}, "22k", {"LCSC": "C22"}),
            ({"Comment": "22k", "VALUE": "10k", "LCSC": "C22"}, "22k", {"LCSC": "C22"}),
            ({"Comment": "Sense", "VALUE": "10k", "LCSC": "C22"}, "10k", {"MPN": "OWN", "LCSC": "C22"}),
            ({"Comment": "22k", "JLCPCB Part #（optional）": "C22"}, "22k", {"LCSC": "C22"}),
            ({"Comment": "", "LCSC": "C22"}, "10k", {"MPN": "OWN", "LCSC": "C22"}),
            ({"Comment": "10k", "MFR PN": ""}, "10k", {}),  # a cell that was emptied
        ]
        for given, value, numbers in cases:
            with self.subTest(given):
                own = {"VALUE": "10k", "MPN": "OWN", "LCSC": "", "COMMENT": ""}
                self.verb("sheet_params", designators="R1", params=own)
                self.verb("sheet_params", designators="R1", params=given)
                self.assertEqual(self.bought_as("R1"), (value, numbers))
        self.verb("sch_place_part", library="supplies", symbol="RES", designator="R9", comment="4.7k", x=4000, y=4000)
        for numbers in {}, {"LCSC": "C47"}:
            self.verb("sheet_params", designators="R9", params={"Comment": "1k", **numbers})  # the library's
            self.assertEqual(self.bought_as("R9"), ("4.7k", numbers))

    def test_what_a_connector_is_called_says_nothing_of_it_but_for_a_type(self):
        self.verb("sch_place_part", library="supplies", symbol="PINS", designator="J9", y=4000)
        for value, keeps in [("5V", 1), ("I2C", 1), ("RESET", 1), ("+3V3 RS485", 1), ("PJ-320A", 0), ("Pins", 1)]:
            with self.subTest(value):
                self.verb("sch_edit", edits=[{"designator": "J9", "action": "comment", "text": value}])
                self.assertEqual(self.bought_as("J9")[1], {"MPN": "PINS-3"} if keeps else {})

    def test_a_rating_in_the_place_of_another_one_is_as_much_as_a_value(self):
        cases = [  # what R1 is and has; what it is given; whether it keeps its number then
            ("10k", {}, {"VALUE": "10K SOT23"}, False),
            ("10k", {}, {"TOLERANCE": "0.1%"}, True),  # it was missing
            ("10k", {"TOLERANCE": "1%"}, {"VALUE": "10k 1%"}, True),
            ("10k", {"TOLERANCE": "1%"}, {"TOLERANCE": "0.1%"}, False),
            ("4k7 1%", {}, {"TOLERANCE": "0.1%"}, False),
            ("1uF 16V", {}, {"VOLTAGE": "50V"}, False),
            ("1uF 16V", {}, {"VOLTAGE": "16"}, True),
            ("10k", {"POWER": "1/16W"}, {"POWER": "1/4W"}, False),
            ("10k", {"POWER": "0.1W"}, {"POWER": "0.1"}, True),
            ("10k", {"DIELECTRIC": "X7R"}, {"DIELECTRIC": "Y5V"}, False),
            ("10k", {}, {"COLOR": "green"}, True),
            ("PWR", {"COLOR": "Red"}, {"COLOR": "red"}, True),
            ("PWR", {"COLOR": "Red"}, {"COLOR": "Green"}, False),
            ("COIL", {"INDUCTANCE": "4.7uH"}, {"INDUCTANCE": "10uH"}, False),
            ("SHUNT", {"RESISTANCE": "10m"}, {"RESISTANCE": "20m"}, False),
        ]
        for value, has, given, keeps in cases:
            with self.subTest(value=value, has=has, given=given):
                none = dict.fromkeys(("TOLERANCE", "VOLTAGE", "POWER", "DIELECTRIC", "COLOR"), "")
                self.verb("sheet_params", designators="R1", params={"VALUE": value, "MPN": "OWN", **none, **has})
                self.verb("sheet_params", designators="R1", params=given)
                self.assertEqual(self.bought_as("R1")[1].get("MPN"), "OWN" if keeps else None)

    def test_another_rating_than_the_parts_own_drops_the_librarys_number(self):
        self.verb("sch_place_part", library="supplies", symbol="RES", designator="R9", x=4000, y=4000)
        for tolerance, has_number in [("1%", True), ("0.1%", False)]:
            self.verb("sheet_params", designators="R9", params={"TOLERANCE": tolerance})
            self.assertEqual("MPN" in self.bought_as("R9")[1], has_number, tolerance)

    def test_the_librarys_number_comes_back_with_its_rating(self):
        part = {"library": "supplies", "symbol": "10UF", "device": "-25V", "designator": "C9"}
        self.verb("sch_place_part", **part, y=4000)
        for volts, number in [("50V", None), ("25V", "C-25"), ("50V", None), ("", "C-25")]:
            self.verb("sheet_params", designators="C9", params={"VOLTAGE": volts})
            self.assertEqual(self.bought_as("C9")[1].get("MPN"), number)
        self.verb("sch_place_part", library="supplies", symbol="1UF", designator="C8", comment="1uF 50V", y=5000)
        for value, number in [("4.7uF 50V", None), ("1uF 50V", "U-50"), ("1uF 63V", None), ("1uF 16V 10%", "U-50")]:
            self.verb("sheet_params", designators="C8", params={"VALUE": value})
            self.assertEqual(self.bought_as("C8")[1].get("MPN"), number)
        self.verb("sheet_params", designators="C8", params={"VALUE": "1uF 16V", "MPN": "OWN-16"})
        self.verb("sheet_params", designators="C8", params={"VALUE": "1uF 50V"})
        self.assertNotEqual(self.bought_as("C8")[1].get("MPN"), "OWN-16")

    def test_what_fusion_itself_calls_a_part_may_leave_it_the_number_of_another(self):
        cases = [  # the component, its product, what the part is called, and what its number buys then
            ("RES", "RES", ["4.7k"], "1k"),
            ("RES", "RES", ["1 kOhm", "1k DNP", "Pull-up", "RES"], None),
            ("78*", "7812T", ["7805", "7805T", "5V", "MAIN"], "7812T"),
            ("78*", "7812T", ["7812", "12V"], None),
            ("LDO", "LDO-3.3V", ["LDO 3.3V", "68uH"], None),
            ("PINS", "PINS", ["5V", "I2C"], None),
            ("JACK", "JACK", ["5.5x2.1mm Barrel"], None),
            ("SS14", "SS14", ["20V"], "40V"),
            ("SS14", "SS14", ["40V", "10k"], None),
            ("RES_10K_0603", "RES_10K_0603", ["47k"], "10K"),
            ("RES_10K_0603", "RES_10K_0603", ["10k", "10 kOhm"], None),
        ]
        for row, (component, product, values, bought) in enumerate(cases):
            part = {"library": "supplies", "symbol": component, "device": product, "designator": f"X{row}"}
            self.verb("sch_place_part", **part, x=1000 * row, y=4000)
            for value in values:
                with self.subTest(product=product, value=value):
                    self.type(f"SET CONFIRM YES; VALUE X{row} '{value}'; SET CONFIRM OFF;")
                    self.assertEqual(self.part(f"X{row}").get("numbersFor"), bought)
        dropped = self.verb("sheet_params", designators="X0", params={"VALUE": "Sense"})["orderedAnew"][0]
        for numbers in dropped["numbersDropped"], {"MPN": "RC-4K7"}:
            self.verb("sheet_params", designators="X0", params=numbers)
            self.assertNotIn("numbersFor", self.part("X0"))

        self.verb("sch_place_part", library="supplies", symbol="10UF", device="-25V", designator="C9", x=9000, y=4000)
        self.type("ATTRIBUTE C9 VOLTAGE '50V';")
        self.assertEqual(self.part("C9")["numbersFor"], "10UF-25V")
        self.type("ATTRIBUTE C9 VOLTAGE '25V';")
        self.assertNotIn("numbersFor", self.part("C9"))
        self.verb("sheet_params", designators="C9", params=self.part("C9")["params"])  # the library's, now its own
        self.type("SET CONFIRM YES; VALUE C9 '22uF'; SET CONFIRM OFF;")
        self.assertEqual(self.part("C9")["numbersFor"], "10uF")
        self.verb("sheet_params", designators="C9", params={"MPN": "", "MFR PN": "C-25"})  # as a bill calls it
        self.assertEqual(self.part("C9")["numbersFor"], "10uF")

        # The part itself can have the library's numbers, too: once it was called otherwise, or as somebody typed them.
        diode = {"library": "supplies", "designator": "D9"}
        self.verb("sch_place_part", **diode, symbol="ANY_D", comment="SS34", y=6000)
        self.verb("sheet_params", designators="D9", params={"MPN": "SS34"})
        self.verb("sch_swap_part", **diode, symbol="SS14")
        for typed, bought in [("VALUE D9 'SS56'", "SS14"), ("VALUE D9 'SS14'", None), ("VALUE D9 'SS16'", "SS14")]:
            self.type(f"SET CONFIRM YES; {typed}; SET CONFIRM OFF; ATTRIBUTE D9 LCSC 'C2480';")
            self.assertEqual(self.part("D9").get("numbersFor"), bought)
        for numbers in {"LCSC PN": "C2480"}, {"MOUSER": "M-16"}:  # the library's own says nothing new
            told = self.verb("sheet_params", designators="D9", params=numbers).get("orderedAnew")
        self.assertEqual(told[0]["numbersDropped"], {"MPN": "SS14", "LCSC": "C2480"})
        self.assertEqual(self.bought_as("D9")[1], {"VOLTAGE": "40V", "MOUSER": "M-16"})

    def test_a_number_that_was_given_on_the_sheet_tells_for_what_once_fusion_calls_the_part_something_else(self):
        cases = [  # the component, what its part is called; what somebody then types in Fusion: what it tells each time
            ("ANY_R", "10k", {"47k": "10k", "10k DNP": None, "10 kOhm": None, "DNP": None}),
            ("TPS63900_U", "", {"TPS63901": "TPS63900_U", "TPS63900": None}),
            ("ANY_D", "PWR", {"STAT": "PWR", "PWR": None}),
            ("PINS", "Battery", {"I2C": None}),
        ]
        for row, (component, value, typed) in enumerate(cases):
            name, number = f"X{row}", {"LCSC": f"C10{row}", "MPN": f"OWN-{row}"}
            part = {"library": "supplies", "symbol": component, "designator": name, "x": 1000 * row, "y": 4000}
            for give in (
                lambda: self.verb("sch_place_part", **part, comment=value, params=number),
                lambda: self.verb("sheet_params", designators=name, params={"VALUE": value, **number}),
            ):
                give()
                for text, told in typed.items():
                    with self.subTest(component=component, typed=text):
                        self.type(f"SET CONFIRM YES; VALUE {name} '{text}'; SET CONFIRM OFF;")
                        self.assertEqual(self.part(name).get("numbersGivenFor"), told and {"value": told})

        self.type("SET CONFIRM YES; VALUE X0 '47k'; SET CONFIRM OFF;")
        self.assertEqual(self.part("X0")["boughtAs"], "ANY_R 10k")
        self.type("ATTRIBUTE X0 LCSC 'C47'; ATTRIBUTE X0 MPN '';")  # whoever types it knows what he buys
        self.assertNotIn("numbersGivenFor", self.part("X0"))
        self.verb("sheet_params", designators="X0,X2", params={"LCSC": "C9"})
        self.assertEqual([self.part(name).get("numbersGivenFor") for name in ("X0", "X2")], [None, None])
        self.verb("sheet_params", designators="X0", params={"VALUE": "22k", "LCSC": "C9"})  # a bill's row, posted back
        self.assertEqual(self.part("X0")["numbersGivenFor"], {"value": "47k"})

    def test_a_bills_line_confirms_no_number_that_was_there_before(self):
        """Nor when it is written back again. Who posts the number alone means it."""
        self.verb("sch_place_part", library="supplies", symbol="ANY_D", designator="D7", x=0, y=4000, comment="SS14")
        self.verb("sheet_params", designators="D7", params={"LCSC": "C2480", "MPN": "SS14"})
        line = {"Comment": "SS34", "Footprint": "SMA", "LCSC Part #": "C2480", "MPN": "SS34"}
        for kept in ([{"designator": "D7", "numbers": {"LCSC": "C2480"}}], None):
            answer = self.verb("sheet_params", designators="D7", params=line)
            self.assertEqual(answer.get("numbersKept"), kept)
            self.assertEqual(self.part("D7")["numbersGivenFor"], {"value": "SS14"})
        self.verb("sheet_params", designators="D7", params={"LCSC": "C2480"})
        self.assertNotIn("numbersGivenFor", self.part("D7"))

    def test_a_generic_part_that_gets_its_number_before_its_value_has_it_for_that_one(self):
        part = {"library": "supplies", "symbol": "ANY_R", "y": 4000}
        for number, name in enumerate(["R8", "R9"]):
            self.verb("sch_place_part", **part, designator=name, x=1000 * number)
            self.verb("sheet_params", designators=name, params={"LCSC": name})
        self.verb("sheet_params", designators="R8", params={"VALUE": "10k", "LCSC": "R8"})
        self.verb("sch_edit", edits=[{"designator": "R9", "action": "comment", "text": "10k"}])
        for told in None, {"value": "10k"}:
            self.assertEqual([self.part(name).get("numbersGivenFor") for name in ("R8", "R9")], [told, told])
            for name in "R8", "R9":
                self.verb("sheet_params", designators=name, params={"VALUE": "47k", "LCSC": name})

    def test_a_bills_line_whose_value_alone_is_another_tells_what_its_number_was_given_for(self):
        for case in range(4):
            names, number = [f"X{case}{row}" for row in range(3)], f"C{case}"
            with self.subTest(case=case):
                for row, name in enumerate(names):
                    part = {"library": "supplies", "symbol": "ANY_R", "designator": name, "comment": "10k"}
                    self.verb("sch_place_part", **part, x=1000 * row, y=4000 + 1000 * case)
                if case % 2:
                    self.type(f"ATTRIBUTE {names[0]} LCSC '{number}';")  # of which nothing is noted
                else:
                    self.verb("sheet_params", designators=names[0], params={"LCSC": number})
                for called in names if case < 2 else [names]:  # in several calls, or in one
                    self.verb("sheet_params", designators=called, params={"COMMENT": "47k", "LCSC": number})
                told = [self.part(name).get("numbersGivenFor") for name in names]
                self.assertEqual(told, [{"value": "10k"}] * 3)

    def test_what_is_noted_of_order_numbers_is_nobodys_attribute(self):
        before = self.verb("doc_params")["params"]
        self.verb("sheet_params", designators="R1", params={"LCSC": "C25804"})
        self.assertEqual(self.verb("doc_params")["params"], before)
        self.assertNotIn("ZURN", str([self.part("R1"), self.verb("sch_page")]))

    def test_a_number_tells_the_product_and_the_footprint_for_which_it_was_given(self):
        self.verb("sch_place_part", library="supplies", symbol="LDO", device="-3.3V", designator="U9", y=4000)
        self.verb("sheet_params", designators="U9", params={"LCSC": "C33"})
        self.type("SET CONFIRM YES; REPLACE U9 'LDO-1.8V@supplies'; SET CONFIRM OFF;")
        self.assertEqual(self.part("U9")["numbersGivenFor"], {"value": "LDO-3.3V"})
        self.type("SET CONFIRM YES; REPLACE U9 'LDO-3.3@supplies'; SET CONFIRM OFF;")
        self.assertEqual(self.part("U9")["numbersGivenFor"]["footprint"], "SOT223")
        self.verb("sheet_params", designators="U9", params={"LCSC": "C34"})
        self.assertNotIn("numbersGivenFor", self.part("U9"))

    def test_the_value_among_a_new_parts_attributes_is_the_parts(self):
        cases = [  # how a 10uF one is placed; its value and numbers then
            ({"params": {"VALUE": "22uF", "LCSC": "C22"}}, "22uF", {"LCSC": "C22"}),
            ({"params": "value=22uF;LCSC=C22"}, "22uF", {"LCSC": "C22"}),
            ({"params": {"VALUE": "22uF"}}, "22uF", {}),
            ({"params": {"COMMENT": "22uF", "LCSC": "C22"}}, "22uF", {"LCSC": "C22"}),
            ({"params": {"VALUE": "10uF", "TOLERANCE": "5%"}}, "10uF", {"MPN": "C-25", "TOLERANCE": "5%"}),
            ({"value": "22uF", "params": {"VALUE": "10uF", "MPN": "C-25"}}, "22uF", {}),
            ({"value": "10uF", "params": {"VALUE": "22uF", "LCSC": "C22"}}, "10uF", {"MPN": "C-25"}),
        ]
        for row, (args, value, numbers) in enumerate(cases):
            with self.subTest(args):
                part = {"library": "supplies", "symbol": "10UF", "device": "-25V", "designator": f"C{row + 10}"}
                self.verb("sch_place_part", **part, **args, x=1000 * row, y=4000)
                self.assertEqual(self.bought_as(part["designator"]), (value, numbers))

    def test_a_new_part_with_a_rating_or_number_of_its_own_is_not_bought_as_the_librarys(self):
        diode = {"MPN": "SS14", "LCSC": "C2480", "VOLTAGE": "40V"}
        cases = [  # the component, what its part is given; its product, what it has then, and what was dropped
            ("10UF", {"VOLTAGE": "25V"}, "10UF-25V", {"MPN": "C-25"}, None),
            ("10UF", {"VOLTAGE": "63V"}, "10UF-6.3V", {}, {"MPN": "C-6"}),
            ("SS14", {"VOLTAGE": "40"}, "SS14", diode, None),
            ("SS14", {"TOLERANCE": "5%"}, "SS14", diode, None),  # it was missing
            ("SS14", {"VOLTAGE": "60V"}, "SS14", {}, {"MPN": "SS14", "LCSC": "C2480"}),
            ("SS14", {"MPN": "SS34"}, "SS14", {"VOLTAGE": "40V"}, {"LCSC": "C2480"}),
            ("SS14", {"LCSC": "C8678"}, "SS14", {"VOLTAGE": "40V"}, {"MPN": "SS14"}),
            ("SS14", {"MOUSER": "1-SS14"}, "SS14", diode, None),
        ]
        for row, (component, params, product, has, dropped) in enumerate(cases):
            with self.subTest(component=component, params=params):
                part = {"library": "supplies", "symbol": component, "x": 1000 * row, "y": 4000}
                answer = self.verb("sch_place_part", **part, params=params)
                self.assertEqual((answer["device"], answer.get("numbersDropped")), (product, dropped))
                self.assertEqual(self.bought_as(answer["designator"])[1], {**has, **params})

    def test_a_listed_part_with_another_rating_or_number_has_none_of_the_old_ones(self):
        part = {"library": "supplies", "symbol": "SS14", "designator": "D8", "y": 4000}
        numbers = {"MPN": "SS14", "LCSC": "C2480"}
        cases = [  # what its row says otherwise, which numbers the new part has; whether the old one still stands
            ({}, numbers, True),
            ({}, numbers, False),
            ({"VOLTAGE": "60V"}, {}, True),
            ({"VOLTAGE": "60V"}, {}, False),
            ({"TOLERANCE": "5%"}, numbers, False),
            ({"MPN": "SS34"}, {"MPN": "SS34"}, True),
            ({"MPN": "SS34", "LCSC": "C8678"}, {"MPN": "SS34", "LCSC": "C8678"}, True),
        ]
        for own in {}, {"VOLTAGE": "100V", **numbers}:  # which somebody posted back
            for changed, left, stands in cases:
                with self.subTest(own=own, changed=changed, stands=stands):
                    self.verb("sch_place_part", **part, params=own)
                    row = self.part("D8")
                    if not stands:
                        self.verb("sch_edit", edits=[{"designator": "D8", "action": "delete"}])
                    again = {"symbol": "SS14", "designator": "D9", "params": {**row["params"], **changed}}
                    self.verb("sch_place_part", **{**row, **again})
                    has = {"VOLTAGE": "40V", **own, **changed}
                    others = {name: text for name, text in has.items() if name not in numbers}
                    self.assertEqual(self.bought_as("D9")[1], {**others, **left})
                    names = ["D8", "D9"] if stands else ["D9"]
                    self.verb("sch_edit", edits=[{"designator": name, "action": "delete"} for name in names])

        self.verb("sch_place_part", **part)
        anywhere = {name: text for name, text in self.part("D8").items() if name not in ("gates", "xMm", "yMm")}
        anywhere |= {"symbol": "SS14", "designator": "D9", "params": {**anywhere["params"], "MPN": "SS34"}}
        self.verb("sch_place_part", **anywhere)
        self.assertEqual(self.bought_as("D9")[1], {"VOLTAGE": "40V", "MPN": "SS34"})

    def test_a_replacement_has_the_numbers_that_its_own_ratings_and_those_kept_leave_it(self):
        old, new = ({"library": "supplies", "symbol": name, "designator": "D9"} for name in ("ANY_D", "SS14"))
        cases = [  # what the old part has, how it is replaced, what the new one has
            ({"VOLTAGE": "60V"}, {}, {"VOLTAGE": "60V"}),
            ({"VOLTAGE": "60V"}, {"device": "SS14"}, {"VOLTAGE": "40V", "MPN": "SS14", "LCSC": "C2480"}),
            ({"MPN": "SS34"}, {"keepParams": ["MPN"]}, {"VOLTAGE": "40V", "MPN": "SS34"}),
            ({}, {"numbers": {"MPN": "SS34"}}, {"VOLTAGE": "40V", "MPN": "SS34"}),  # it had no other one before
        ]
        for has, args, expected in cases:
            with self.subTest(has=has, args=args):
                self.verb("sch_place_part", **old, params=has, y=4000)
                self.verb("sch_swap_part", **new, **args)
                self.assertEqual(self.bought_as("D9")[1], expected)
                self.verb("sch_edit", edits=[{"designator": "D9", "action": "delete"}])

    def test_the_listed_attributes_of_a_part_change_nothing_when_they_are_posted_back(self):
        part = {"library": "supplies", "symbol": "10UF", "device": "-25V", "y": 4000}
        self.verb("sch_place_part", **part, designator="C8")
        self.verb("sch_place_part", **part, designator="C9", x=2000)
        self.verb("sheet_params", designators="C9", params={"VALUE": "22uF", "LCSC": "C22"})
        self.verb("sheet_params", designators="C9", params={"COMMENT": "by the fan"})
        for name in "C8", "C9":
            row = self.part(name)
            self.verb("sheet_params", designators=name, params={**row["params"], "TOLERANCE": "5%"})
            changed = {"params": {**row["params"], "TOLERANCE": "5%"}, "boughtAs": f"{row['boughtAs']} 5%"}
            self.assertEqual(self.part(name), {**row, **changed})

    def test_a_copy_of_a_listed_part_has_the_value_that_was_changed(self):
        self.verb("sheet_params", designators="R1", params={"LCSC": "C10", "MPN": ""})
        row = self.part("R1")
        new_number = {"params": {**row["params"], "LCSC": "C22"}}
        cases = [({"value": "22k"}, {}), ({"comment": "22k"}, {}), ({"value": "22k", **new_number}, {"LCSC": "C22"})]
        cases += [({"params": {**row["params"], "VALUE": "22k"}}, {})]
        for number, (changed, numbers) in enumerate(cases):
            with self.subTest(changed):
                self.verb("sch_place_part", **{**row, "symbol": "R", "designator": f"R{number + 10}", **changed})
                self.assertEqual(self.bought_as(f"R{number + 10}"), ("22k", numbers))

    def test_a_renamed_part_is_copied_under_its_components_own_name(self):
        self.verb("sch_place_part", library="supplies", symbol="RADIO-32", designator="U9", y=4000)
        self.verb("sheet_params", designators="U9", params={"VALUE": "RADIO-33", "LCSC": "C33"})
        for number, name in enumerate(["comment", "value"]):
            copy = {"symbol": "RADIO-32", "designator": f"U{number + 10}", name: "RADIO-32"}
            self.verb("sch_place_part", **{**self.part("U9"), **copy})
            self.assertEqual(self.bought_as(copy["designator"]), ("RADIO-32", {"MPN": "R32D"}))

    def test_a_part_without_order_numbers_is_copied_by_its_row_with_another_value(self):
        self.verb("sch_place_part", library="supplies", symbol="ANY_R", comment="1k", designator="R8", y=4000)
        row = {name: text for name, text in self.part("R8").items() if name != "gates"}
        for name, value in ("comment", "2k"), ("value", "3k"):
            self.verb("sch_place_part", **{**row, "symbol": "ANY_R", "designator": "R9", "yMm": 200, name: value})
            self.assertEqual(self.bought_as("R9"), (value, {}))
            self.verb("sch_edit", edits=[{"designator": "R9", "action": "delete"}])

    def test_a_listed_part_is_placed_as_what_was_changed_in_its_row(self):
        one_uf = {"VOLTAGE": "25", "TOLERANCE": "20%", "MPN": "U-25"}
        cases = [  # the part, what it is called, what is changed in its row; what the new one is, its value and numbers
            ("REG", "-5", "", {"product": "REG-3.3"}, ("REG-3.3", "3.3V", {"PROD_ID": "IC-33"})),
            ("REG", "-5", "", {"device": "REG-5DPAK"}, ("REG-5DPAK", "5V", {"PROD_ID": "IC-51"})),
            ("REG", "-5", "", {"footprint": "DPAK"}, ("REG-5DPAK", "5V", {"PROD_ID": "IC-51"})),
            ("REG", "-5", "4.5V", {"footprint": "DPAK"}, ("REG-5DPAK", "4.5V", {})),
            ("RES_10K_0603", None, "10k", {"symbol": "RES_22K"}, ("RES_22K", "22k", {"LCSC": "C-S"})),
            ("RES_10K_0603", None, "10k", {"symbol": "RES_22K", "gates": None}, ("RES_22K", "22k", {"LCSC": "C-S"})),
            ("RES", None, "1k", {"symbol": "ANY_R"}, ("ANY_R", "1k", {})),
            ("10UF", "-DPAK-10V", "", {"symbol": "1UF", "footprint": "DPAK"}, ("1UF-D", "1uF", one_uf)),
        ]
        for component, product, value, changed, expected in cases:
            with self.subTest(component=component, changed=changed):
                part = {"library": "supplies", "symbol": component, "device": product, "designator": "X8"}
                self.verb("sch_place_part", **part, comment=value, y=4000)
                row = {**self.part("X8"), "symbol": component, "designator": "X9", "yMm": 300, **changed}
                self.verb("sch_place_part", **row)
                self.assertEqual((self.part("X9")["product"], *self.bought_as("X9")), expected)
                self.verb("sch_edit", edits=[{"designator": name, "action": "delete"} for name in ("X8", "X9")])

    def test_a_listed_part_that_is_placed_again_as_another_one_has_no_numbers_of_the_old_one(self):
        self.verb("sch_place_part", library="supplies", symbol="REG", device="-5", designator="U9", y=4000)
        self.verb("sheet_params", designators="R1", params={"MPN": "OWN", "MANUFACTURER": "ACME", "DNP": "1"})
        whole = {"MPN": "OWN", "MANUFACTURER": "ACME", "DNP": "1"}
        as_3v3 = {"comment": "3.3V", "value": "3.3V"}
        cases = [  # the part, what is changed in its row, what the new one is bought by, and has
            ("R1", {}, whole),
            ("R1", {"comment": "10 kOhm", "value": "10 kOhm"}, whole),
            ("R1", {"comment": "47k", "value": "47k"}, {"DNP": "1"}),
            ("U9", {}, {"PROD_ID": "IC-50"}),
            ("U9", {"device": "-3.3", "product": "REG-3.3", **as_3v3}, {"PROD_ID": "IC-33"}),
            ("U9", {"device": "REG-3.3", "comment": "", "value": ""}, {"PROD_ID": "IC-33"}),
            ("U9", {"device": "-5DPAK", "product": "REG-5DPAK"}, {"PROD_ID": "IC-51"}),
            ("U9", as_3v3, {}),
        ]
        for number, (name, changed, attributes) in enumerate(cases):
            with self.subTest(name=name, changed=changed):
                row = self.part(name)
                place = {"symbol": row["libReference"], "designator": f"X{number}", "xMm": 50 * number, "yMm": 200}
                self.verb("sch_place_part", **{**row, **place, **changed})
                self.assertEqual(self.bought_as(f"X{number}")[1], attributes)

        self.verb("sch_place_part", library="supplies", symbol="1UF", device="1UF", designator="C9", y=5000)
        row = {name: text for name, text in self.part("C9").items() if name not in ("device", "product", "gates")}
        self.verb("sch_place_part", **{**row, "symbol": "1UF", "designator": "C10", "footprint": "DPAK", "yMm": 300})
        self.assertEqual(self.bought_as("C10")[1], {"VOLTAGE": "50V", "TOLERANCE": "5%"})  # which that one isn't

    def test_a_listed_part_that_is_placed_on_another_footprint_is_bought_for_that_one(self):
        for old, new, number in [("DPAK", "SOT23", "C-S"), ("SOT23", "DPAK", "C-D")]:
            self.verb("sch_place_part", library="supplies", symbol="RES_22K", footprint=old, designator="R8", y=5000)
            row = {**self.part("R8"), "symbol": "RES_22K", "designator": "R9"}
            placed = self.verb("sch_place_part", **{**row, "footprint": new, "yMm": 300})
            self.assertEqual((placed["footprint"], placed["numbers"]), (new, {"LCSC": number}))
            self.verb("sch_edit", edits=[{"designator": name, "action": "delete"} for name in ("R8", "R9")])

    def test_a_component_with_ratings_is_no_generic_one(self):
        rated = SUPPLIES.replace('name="78*05?"', 'name="78*05?" uservalue="yes"')
        self.open("rated.sch", SCHEMATIC.replace("<libraries>", f"<libraries>{rated}"))
        self.verb("sch_place_part", library="supplies", symbol="78*05?", device="78L05D", designator="U9", y=4000)
        self.verb("sheet_params", designators="U9", params={"MPN": "78L05ABD"})
        for value, numbers in [("78L05", {"MPN": "78L05ABD"}), ("78L12", {})]:
            self.verb("sheet_params", designators="U9", params={"VALUE": value})
            self.assertEqual(self.bought_as("U9"), (value, numbers))

    def test_the_maker_goes_with_the_numbers_of_a_replaced_part_and_comes_back_with_them(self):
        part, bought = {"library": "supplies", "designator": "R9"}, {"MPN": "RC", "MANUFACTURER": "ACME"}
        self.verb("sch_place_part", **part, symbol="ANY_R", comment="22k", y=4000)
        self.verb("sheet_params", designators="R9", params={**bought, "PART_STATUS": "Active"})
        was = self.verb("sch_swap_part", **part, symbol="NEW_R")["was"]
        self.assertEqual(self.bought_as("R9")[1], {"PART_STATUS": "Active"})
        self.verb("sch_swap_part", **part, symbol="ANY_R", device=was["device"], numbers=was["numbers"])
        self.assertEqual(self.bought_as("R9")[1], {**bought, "PART_STATUS": "Active"})

    def test_a_replaced_part_comes_back_with_the_rating_that_was_asked_of_it(self):
        part = {"library": "supplies", "designator": "C9"}
        self.verb("sch_place_part", **part, symbol="10UF", device="-25V", y=4000)
        self.verb("sheet_params", designators="C9", params={"VOLTAGE": "50V"})
        had = self.bought_as("C9")
        was = self.verb("sch_swap_part", **part, symbol="1UF", device="1UF")["was"]
        self.verb("sch_swap_part", **part, symbol="10UF", device=was["device"], numbers=was["numbers"])
        self.assertEqual(self.bought_as("C9"), had)

    def test_a_component_named_for_a_product_is_bought_by_its_name(self):
        """Whatever value its library lets it have."""
        free = SUPPLIES.replace('"RADIO-32" prefix="U"', '"TPS63900" prefix="U" uservalue="yes"').replace("R32D", "")
        self.open("free.sch", SCHEMATIC.replace("<libraries>", f"<libraries>{free}"))
        self.verb("sch_place_part", library="supplies", symbol="TPS63900", designator="U9", y=4000)
        for value, numbers in [("TPS63900", {"LCSC": "C9"}), ("TPS63901", {}), ("MAIN", {})]:
            self.verb("sheet_params", designators="U9", params={"LCSC": "C9"})
            self.verb("sheet_params", designators="U9", params={"VALUE": value})
            self.assertEqual(self.bought_as("U9"), (value, numbers))

    def test_a_component_called_by_its_value_is_bought_with_that_one(self):
        """Its variant on SOT223 has no VALUE, as some of a real library's."""
        named = SUPPLIES.replace('"REG" prefix="U"', '"10KOHM" prefix="R"').replace("5V", "10k")
        named = named.replace('<attribute name="VALUE" value="3.3V" constant="no"/>', "")
        self.open("named.sch", SCHEMATIC.replace("<libraries>", f"<libraries>{named}"))
        resistor = {"library": "supplies", "symbol": "10KOHM", "designator": "R9"}
        bought = {"PROD_ID": "IC-33"}
        self.verb("sch_place_part", **resistor, device="-3.3", y=4000)
        for value, numbers in [("10 kΩ", bought), ("4.7k", {}), ("10k", bought), ("4.7k", {})]:
            self.verb("sch_edit", edits=[{"designator": "R9", "action": "comment", "text": value}])
            self.assertEqual(self.bought_as("R9"), (value, numbers))
        for device, expected in [("-5DPAK", ("10k", {"PROD_ID": "IC-51"})), ("-3.3", ("10KOHM-3.3", bought))]:
            self.verb("sch_edit", edits=[{"designator": "R9", "action": "comment", "text": "4.7k"}])
            self.verb("sch_swap_part", **resistor, device=device)
            self.assertEqual(self.bought_as("R9"), expected)

    def test_a_generic_part_keeps_its_value_on_another_footprint(self):
        """Its products have a blank as VALUE and number."""
        generic = re.sub("5V|IC-5[01]", " ", SUPPLIES)
        self.open("generic.sch", SCHEMATIC.replace("<libraries>", f"<libraries>{generic}"))
        resistor = {"library": "supplies", "symbol": "REG", "designator": "R9"}
        self.verb("sch_place_part", **resistor, device="-5", comment="4k7", y=4000)
        self.assertEqual(self.verb("sch_swap_part", **resistor, device="-5DPAK")["kept"], {"value": "4k7"})
        self.assertEqual(self.bought_as("R9"), ("4k7", {}))

    def test_a_part_that_somebody_called_otherwise_than_its_product_stays_so_unless_that_is_asked_for_by_name(self):
        capacitor = {"library": "supplies", "symbol": "10UF", "designator": "C5"}
        fitted = {"footprint": "DPAK"}
        cases = [  # how the 10 uF one is replaced that somebody called 22uF, and bought so; what it is then
            ({}, ("10uF", {"MPN": "C-25"})),
            ({"device": "-6.3V"}, ("10uF", {"MPN": "C-6"})),
            ({"device": "-DPAK-10V"}, ("10uF", {})),
            ({"footprint": "SOT23"}, ("22uF", {})),
            (fitted, ("22uF", {})),
            ({**fitted, "value": "10uF"}, ("10uF", {})),
            ({"value": "22uF"}, ("22uF", {})),
        ]
        self.verb("sch_place_part", **capacitor, device="-25V", y=4000)
        for args, bought in cases:
            with self.subTest(args):
                self.verb("sch_swap_part", **capacitor, device="-25V")
                self.verb("sheet_params", designators="C5", params={"VALUE": "22uF", "LCSC": "C22"})
                for _ in range(2):  # a call that is posted again changes nothing more
                    answer = self.verb("sch_swap_part", **capacitor, **args)
                    self.assertEqual(self.bought_as("C5"), bought)
                    self.assertEqual("C5 is still called 22uF" in answer["_hint"], bought[0] == "22uF")
        self.verb("sheet_params", designators="C5", params={"LCSC": "C22"})
        answer = self.verb("sch_swap_part", **capacitor, footprint="SOT23")
        self.assertEqual(answer["numbersDropped"], {"LCSC": "C22"})
        regulator = {"library": "supplies", "symbol": "REG", "designator": "U5"}  # which says no voltage
        self.verb("sch_place_part", **regulator, device="-5", comment="4.5V", x=4000, y=4000)
        for args, bought in [({}, "4.5V"), ({"footprint": "DPAK"}, "4.5V"), ({"device": "-3.3"}, "3.3V")]:
            self.verb("sch_swap_part", **regulator, **args)
            self.assertEqual(self.bought_as("U5")[0], bought)

    def test_a_part_that_gets_another_value_stays_on_its_footprint(self):
        part = {"library": "supplies", "symbol": "LDO", "designator": "U9"}
        for product, other in (("-3.3V", "LDO-1.8V"), ("-3.3", "LDO-1.8")):
            self.verb("sch_place_part", **part, device=product, y=4000)
            answer = self.verb("sch_swap_part", **part, value="1.8V")
            self.assertEqual(answer["now"]["libReference"], f"{other}@supplies")
            self.verb("sch_edit", edits=[{"designator": "U9", "action": "delete"}])

    def test_a_part_that_is_taken_from_a_corrected_copy_of_its_library_stays_what_it_is(self):
        cases = [("C5", "10UF", "-25V", "22uF"), ("D5", "SS14", "SS14", "SS34"), ("R5", "ANY_R", "", "10k")]
        for row, (name, component, product, value) in enumerate(cases):
            part = {"symbol": component, "designator": name}
            self.verb("sch_place_part", **part, library="supplies", device=product, x=2000 * row, y=4000)
            self.verb("sheet_params", designators=name, params={"VALUE": value, "LCSC": "C22"})
            self.verb("sch_swap_part", **part, library="copies")
            self.assertEqual((self.bought_as(name)[0], self.part(name)["params"]["LCSC"]), (value, "C22"))
        self.type("SET CONFIRM YES; VALUE R5 '47k'; SET CONFIRM OFF;")
        self.verb("sch_swap_part", designator="R5", symbol="ANY_R", library="supplies")
        self.assertEqual(self.part("R5")["numbersGivenFor"], {"value": "10k"})

    def test_a_number_of_another_product_leaves_none_of_the_old_one(self):
        given = {"MPN": "OLD", "LCSC": "C1", "MANUFACTURER": "ACME", "DNP": "1"}
        page = "https://shop.example/OLD"
        drawn = {"MANUFACTURER_PART_NUMBER": "OLD", "MOUSER_PART_NUMBER": "1-OLD", "MOUSER_PRICE-STOCK": page}
        cases = [
            (given, {"MPN": "NEW"}, ["LCSC"]),
            (given, {"MPN": "NEW", "LCSC": "C2"}, []),
            (given, {"MPN": "OLD", "TOLERANCE": "1%"}, []),
            (given, {"LCSC": "C2"}, ["MPN"]),
            ({"MPN": "OLD"}, {"LCSC": "C2"}, []),  # it was missing
            # As libraries of real parts call them.
            (drawn, {"MPN": "NEW"}, list(drawn)),
            (drawn, {"MPN": "OLD", "LCSC": "C1"}, []),
            (drawn, {"MOUSER_PN": "1-NEW"}, list(drawn)),
            (drawn, {"MOUSER_DESCRIPTION": "a chip", "MOUSER": page}, []),
            ({"JLCPCB": "C1", "DIGI-KEY_PART_NUMBER_1": "D1"}, {"LCSC": "C2"}, ["JLCPCB", "DIGI-KEY_PART_NUMBER_1"]),
            ({"PROD_ID": "RES-1"}, {"PROD_ID_2": "RES-2"}, []),  # a second source
            ({"MP": "MBR0530", "LCSC": "C1"}, {"MPN": "MBR0530T1G"}, []),  # which no bill reads
        ]
        for has, params, dropped in cases:
            with self.subTest(has=has, params=params):
                others = {name: "" for name, text in self.bought_as("R1")[1].items() if text}
                self.verb("sheet_params", designators="R1", params=others or {"MPN": ""})
                self.verb("sheet_params", designators="R1", params=has)
                answer = self.verb("sheet_params", designators="R1", params=params)
                told = [row["numbersDropped"] for row in answer.get("orderedAnew", [])]
                self.assertEqual(told, [{name: has[name] for name in dropped}] if dropped else [])
                left = {name: text for name, text in {**has, **params}.items() if name not in dropped}
                self.assertEqual(self.bought_as("R1")[1], left)

    def test_a_bills_column_goes_into_the_attribute_that_the_part_has_for_it(self):
        cases = [  # what R1 has, the bill's row, what it has then
            ({"LCSC": "C1"}, {"LCSC Part #": "C1"}, {"LCSC": "C1"}),
            (
                {"LCSC": "C1", "MPN": "A"},
                {"LCSC Part #": "C2", "Manufacturer Part Number": "B"},
                {"LCSC": "C2", "MPN": "B"},
            ),
            ({"LCSC": "C1"}, {"LCSC Part #": ""}, {}),
            ({"MPN": "A"}, {"LCSC Part #": "C2"}, {"MPN": "A", "LCSC": "C2"}),  # which it had
            ({"MPN": "A"}, {"Mouser Part #": "M2"}, {"MPN": "A", "MOUSER PART #": "M2"}),
        ]
        for has, params, left in cases:
            with self.subTest(has=has, params=params):
                self.verb("sheet_params", designators="R1", params=dict.fromkeys(self.part("R1")["params"], ""))
                self.verb("sheet_params", designators="R1", params={"VALUE": "10k", **has})
                self.assertNotIn("orderedAnew", self.verb("sheet_params", designators="R1", params=params))
                self.assertEqual(self.bought_as("R1")[1], left)

    def test_a_bill_that_is_written_back_column_by_column_stays_whole(self):
        whole = {"VALUE": "22k", "LCSC": "C22", "MPN": "RC-22K"}
        self.verb("sheet_params", designators="R1", params={"LCSC": "C10", "MPN": "RC-10K"})
        for rows in [{"VALUE": "10.0k"}], [{"VALUE": "4.7k", "MPN": "RC-4K7"}], [{key: whole[key]} for key in whole]:
            told = [self.verb("sheet_params", designators="R1", params=row).get("orderedAnew") for row in rows]
        self.assertEqual(told, [[{"designator": "R1", "numbersDropped": {"MPN": "RC-4K7"}}], None, None])
        self.assertEqual(self.bought_as("R1"), (whole.pop("VALUE"), whole))

    def test_a_generic_part_without_a_value_has_no_numbers_for_its_next_one(self):
        numbers = {"LCSC": "C10", "MPN": "RC-10K"}
        self.verb("sheet_params", designators="R1", params=numbers)
        answer = self.verb("sheet_params", designators="R1", params={"VALUE": ""})
        self.assertEqual(answer["orderedAnew"], [{"designator": "R1", "numbersDropped": numbers}])
        self.verb("sheet_params", designators="R1", params={"VALUE": "470"})
        self.assertEqual(self.bought_as("R1"), ("470", {}))

    def test_a_value_that_the_library_has_as_comment(self):
        self.verb("sch_place_part", library="supplies", symbol="RES", designator="R9", x=4000, y=4000)
        for comment, numbers in ("1 kOhm", {"MPN": "RC-1K"}), ("4.7k", {}):
            answer = self.verb("sheet_params", designators="R9", params={"Comment": comment})
            self.assertEqual(self.bought_as("R9")[1], numbers)
            self.assertIn("VALUE", answer["_hint"])

    def test_all_that_the_bill_orders_by_counts_as_a_number(self):
        module = {}
        exec(bundle("schematic/sch_order_numbers.py"), module)
        rules = json.loads((surroundings.TOP / "fusion/data/order_rules.json").read_text("utf-8"))
        sellers = {member: {module["source_of"](name) for name in names} for member, names in rules["ON_BILL"].items()}
        shops = {"mouser": {"MOUSER"}, "digikey": {"DIGIKEY"}, "lcsc": {"LCSC"}}
        self.assertEqual(sellers, {"mpn": {"MAKER"}, "manufacturer": {None}, **shops})

    def test_libraries_lose_the_same_numbers(self):
        """The cases of the program's own tests, for a part of any value whose footprint is what it is `called`."""
        module = {}
        exec(bundle("schematic/sch_products.py"), module)
        for case in json.loads((surroundings.TOP / "tests/support/numbers_lost.json").read_text("utf-8")):
            with self.subTest(case):
                variant = Element("device", package=case.get("called", ""))
                product = module["Product"]("", "", True, variant, None)
                has = {name: text for name, text in case["has"].items() if name != "VALUE"}
                due = product.attributes_after(case["has"].get("VALUE", ""), has, case["given"])
                lost = [name for name in has if due[name] != has[name] and name not in case["given"]]
                self.assertEqual(lost, case["lost"])


if __name__ == "__main__":
    unittest.main()
