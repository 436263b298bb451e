"""A part that takes another's place: its nets, its value and its order numbers, in a simulated Fusion."""

import itertools
import unittest

from schematic_support import SCHEMATIC
from support import LIBRARY
from test_schematic_parts import PartsTest
from test_schematic_products import SUPPLIES, ProductsTest

from bundle import bundle

PACKAGE = """<package name="0402"><smd name="1" x="-0.5" y="0" dx="0.5" dy="0.5" layer="1"/>
<smd name="2" x="0.5" y="0" dx="0.5" dy="0.5" layer="1"/></package>"""
SMALLER = """<device name="-0402" package="0402"><connects><connect gate="G$1" pin="1" pad="2"/>
<connect gate="G$1" pin="2" pad="1"/></connects><technologies><technology name=""/></technologies></device>"""


class Replacing(PartsTest):
    def test_name_value_and_connections_are_kept(self):
        """The new resistor's pins stand closer together, and its prefix is another."""
        path = self.library("short.lbr", ('"5.08"', '"2.54"'), ('"-5.08"', '"-2.54"'), ('prefix="R"', 'prefix="RN"'))
        answer = self.verb("sch_swap_part", library=path, symbol="R", designator="R2", keepComment=True)
        self.assertEqual((self.part("R2")["library"], self.part("R2")["comment"]), ("short", "22k"))
        joined = [{"pin": "1", "from": [35.56, 50.8], "to": [38.1, 50.8], "net": "MID"}]
        self.assertEqual((answer["pinsJoined"], answer["lostConnections"]), (joined, []))
        self.assertEqual(self.net("R2.1"), "MID")

    def test_a_resistor_without_a_value_of_its_own_keeps_the_old_ones(self):
        path = self.library("house.lbr", ('"R" prefix="R" uservalue="yes"', '"RES" prefix="R"'))
        self.verb("sch_swap_part", library=path, symbol="RES", designator="R2")
        self.assertEqual((self.part("R2")["library"], self.part("R2")["comment"]), ("house", "22k"))

    def test_another_variant_of_the_same_component(self):
        both = LIBRARY.replace("</devices>", f"{SMALLER}</devices>", 1)
        both = both.replace("</packages>", f"{PACKAGE}</packages>", 1)
        self.open("variants.sch", SCHEMATIC.replace(LIBRARY, both))
        swap = {"library": "parts", "symbol": "R", "designator": "R2", "footprint": "0402"}
        self.tamper = lambda line: None if "REPLACE" in line else line
        error = self.run_verb("sch_swap_part", **swap)["error"]
        self.assertIn("R2 did not read back as R-0402; Fusion made no change", error)
        self.tamper = lambda line: line
        self.verb("sch_swap_part", **swap)
        self.assertEqual((self.part("R2")["device"], self.net("R2.1")), ("-0402", "MID"))  # whichever pad that is now

    def test_a_wire_to_another_part_is_cut_in_front_of_it(self):
        """The new pin 2 stands on the wire from R1 to the old pin 1. Another net's crosses it where it would end."""
        pins = ('name="2" x="5.08"', 'name="2" x="-10.16"'), ('name="1" x="-5.08"', 'name="1" x="5.08"')
        crossing = """<net name="OTHER" class="0"><segment>
<wire x1="27.94" y1="40.64" x2="27.94" y2="60.96" width="0.1524" layer="91"/></segment></net>
<net name="GND" class="0">"""
        for source in SCHEMATIC, SCHEMATIC.replace('<net name="GND" class="0">', crossing, 1):
            self.open("wired.sch", source)
            answer = self.verb("sch_swap_part", library=self.library("turned.lbr", *pins), symbol="R", designator="R2")
            self.assertEqual((answer["wiresCut"], answer["lostConnections"]), (["MID"], []))
            self.assertEqual([self.net(pin) for pin in ("R1.2", "R2.1", "R2.2")], ["MID", "MID", None])

    def test_a_pin_on_another_parts_pin_is_told(self):
        """The new pin 2 stands where pin 2 of R1 is."""
        path = self.library("wide.lbr", ('name="2" x="5.08"', 'name="2" x="-15.24"'))
        answer = self.verb("sch_swap_part", library=path, symbol="R", designator="R2")
        self.assertEqual((answer["pinsOnPins"], answer["wiresCut"]), ([{"pin": "2", "on": "R1.2"}], []))
        self.assertEqual([self.net(pin) for pin in ("R1.2", "R2.1", "R2.2")], ["MID", "MID", None])

    def test_a_wire_that_ends_on_another_net_is_not_drawn_again(self):
        """It isn't connected there, and would be."""
        loose = """<net name="OPEN" class="0"><segment><pinref part="R2" gate="G$1" pin="2"/>
<wire x1="45.72" y1="50.8" x2="88.9" y2="50.8" width="0.1524" layer="91"/></segment></net><net name="GND" class="0">
<segment><wire x1="88.9" y1="45.72" x2="88.9" y2="55.88" width="0.1524" layer="91"/></segment>"""
        self.open("loose.sch", SCHEMATIC.replace('<net name="GND" class="0">', loose, 1))
        diode = [('prefix="R"', 'prefix="D"'), ('name="1" x', 'name="A" x'), ('name="2" x', 'name="K" x')]
        diode += [('pin="1"', 'pin="A"'), ('pin="2"', 'pin="K"')]
        answer = self.verb("sch_swap_part", library=self.library("diode.lbr", *diode), symbol="R", designator="R2")
        self.assertEqual([row["net"] for row in answer["lostConnections"]], ["MID", "OPEN"])
        self.assertEqual([self.net(pin) for pin in ("R1.2", "R2.A", "R2.K", "U1.GND@1")], ["MID", None, None, "GND"])

    def test_resistors_work_either_way_round(self):
        pads = [(f'{what}="{pad}"', f'{what}="P${pad}"') for what in ("smd name", "pad") for pad in (1, 2)]
        answer = self.verb("sch_swap_part", library=self.library("kit.lbr", *pads), symbol="R", designator="R2")
        self.assertEqual((answer["lostConnections"], self.net("R2.1")), ([], "MID"))

    def test_a_long_value_is_kept(self):
        long = "100 nF, X7R, 50 V, 10 %, for the supply of the analogue part"
        self.verb("sch_edit", edits=[{"designator": "R2", "action": "comment", "text": long}])
        self.verb("sch_swap_part", library=self.library("new.lbr"), symbol="R", designator="R2", keepComment=True)
        self.assertEqual(self.part("R2")["comment"], long)

    def test_what_is_refused(self):
        cases = [
            ("designator_not_found", {"designator": "R77"}),
            ("designator_not_found", {"designator": "R3", "sheet": 1}),  # on the second sheet
            ("not_supported", {"designator": "U1"}),
            ("not_supported", {"library": "chips", "symbol": "LMV321"}),
        ]
        for code, change in cases:
            args = {"library": "parts", "symbol": "R", "designator": "R1", **change}
            self.assertEqual(self.refusal("sch_swap_part", **args), code)


class Heirs(unittest.TestCase):
    def test_a_pads_number_counts_where_no_name_tells_more(self):
        """Pins as texts: the names in the order of their pads, or NAME=PAD."""
        module = {}
        exec(bundle("schematic/sch_heirs.py"), module)

        def pins(names):
            rows = [(*name.split("="), str(pad)) for pad, name in enumerate(names.split(), 1)]
            return [{"pin": name, "number": pad, "net": name.replace("@2", "@1")} for name, pad, *_ in rows]

        cases = [
            ("a symbol with mere numbers", "1 2 3", "IN GND OUT", "- - -"),
            ("mere numbers on both", "1 2 3", "1 2 3", "1 2 3"),
            ("a ground in the middle alone", "IN GND OUT", "VO GND VI", "- GND -"),
            ("one name many times", "IN GND@1 GND@2 OUT", "VO GND@1 GND@2 VI", "- GND@1 GND@1 -"),
            ("of two pins the other one", "A=1 C=2", "K=1 A=2", "C A"),
            ("of two, none is known", "+ -", "A K", "- -"),
            ("a drop-in with other names", "IN GND EN NC OUT", "VIN GND CE NC VOUT", "- GND - NC -"),
            ("a common anode, then a cathode", "RED ANODE GREEN BLUE", "RED CATHODE GREEN BLUE", "RED - GREEN BLUE"),
            ("a ground in the same place", "IO1 GND IO2 IO3 VBUS", "SCL GND ALERT ADD0 V+", "- GND - - -"),
            ("pads before the names", "1-SCL 2-VDD 3-GND", "VDD GND SCL", "2-VDD 3-GND 1-SCL"),
            ("and a bus named otherwise", "1-SCK 2-SDI 3-VDD 4-GND", "VDD SDA/SDI SCL/SCK GND", "3-VDD - - 4-GND"),
            ("a name that is part of another", "SCL SDA VCC VSS", "VDD SCL/SPC SDA/SDI GND", "- - - -"),
            ("not one name in common", "B E C", "G S D", "- - -"),
            ("a battery's plug", "1=P$1 2=P$2", "1 2", "- -"),
            ("one numbered the other way", "1=P$1 2=P$2", "1=2 2=1", "- -"),
            ("with the same pads", "P$1 P$2", "1=2 2=1", "- -"),
            ("one whose pads tell", "1 2", "1=VCC 2=GND", "- -"),
            ("a crystal with grounded corners", "1 2", "1 2 3 4", "- - - -"),
            ("and one without", "1 2 3 4", "A B", "- -"),
            ("a header with one contact more", "1 2 3", "1 2 3 4", "- - - -"),
        ]
        for name, old, new, expected in cases:
            with self.subTest(name):
                found = module["heirs"](pins(old), pins(new), numbers_are_names=False)
                self.assertEqual(" ".join(net or "-" for net in found.nets.values()), expected)


class Regulators(ProductsTest):
    """U9 is a regulator with IN on pad 1 and on the net VIN, GND on 2 and on GND, OUT on 3 and on V5."""

    def regulator(self):
        self.open("supply.sch", self.source)
        self.verb("sch_place_part", library="supplies", symbol="REG", device="-5", designator="U9", x=4000, y=4000)
        nets = {"IN": "VIN", "GND": "GND", "OUT": "V5"}
        rows = [{"designator": "U9", "pin": pin, "net": net} for pin, net in nets.items()]
        self.verb("sch_connect", connections=rows)

    def others(self, *changes):
        """A library file with the regulators, and what differs in it."""
        text = SUPPLIES.replace(' name="supplies"', "")
        for old, new in changes:
            self.assertIn(old, text)
            text = text.replace(old, new)
        return self.library("others.lbr", (LIBRARY.replace(' name="parts"', ""), text))

    def test_nets_follow_the_names_of_the_pins(self):
        pads = [('pin="IN" pad="1"', 'pin="IN" pad="3"'), ('pin="OUT" pad="3"', 'pin="OUT" pad="1"')]
        turned = [('"IN" x="-5.08" y="0"', '"IN" x="5.08" y="0" rot="R180"'), ('"OUT" x="5.08"', '"OUT" x="-5.08"')]
        out = '<pin name="OUT" x="5.08" y='
        sense = (f'{out}"0"', f'<pin name="SENSE" x="5.08" y="0" rot="R180"/>{out}"2.54"')
        other_names = [('"IN"', '"VI"'), ('"OUT"', '"VO"')]
        same = {"IN": "VIN", "GND": "GND", "OUT": "V5"}
        cases = [
            ("the same", [], "name", same),
            ("pads in another order", pads, "name", same),
            ("pins in each other's place", turned, "name", same),
            ("another pin where a wire ends", [sense], "name", {**same, "SENSE": None}),
            ("one other name", other_names[:1], "name", {"VI": None, "GND": "GND", "OUT": "V5"}),
            ("other names", other_names, "name", {"VI": None, "GND": "GND", "VO": None}),
        ]
        # What stays of the wires isn't known of Fusion.
        for wires, (name, changes, joined_by, nets) in itertools.product(("place", "none"), cases):
            with self.subTest(name, kept_by=wires):
                self.regulator()
                self.session.guesses.replace_keeps_wires_by = wires
                swap = {"designator": "U9", "library": self.others(*changes), "symbol": "REG", "device": "-5"}
                plan, answer = self.verb("sch_swap_part", **swap, dryRun=True), self.verb("sch_swap_part", **swap)
                now = {row["pin"]: row["net"] for row in self.verb("sch_pins", refs="U9")["pins"]}
                self.assertEqual((answer["joinedBy"], now), (joined_by, nets))
                self.assertEqual(plan["pins"], answer["pins"])
                self.assertEqual({row["pin"]: row["net"] for row in answer["pins"]}, nets)
                left = {"VIN", "GND", "V5"} - set(nets.values())
                self.assertEqual({row["net"] for row in answer["lostConnections"]}, left)
                self.assertTrue(all(row["pin"] == row["oldPin"] for row in answer["lostConnections"]))
                # What is left can be wired as told.
                rows = [{"designator": "U9", "pin": pin, "net": f"V{pin}"} for pin, net in nets.items() if not net]
                if rows:
                    self.verb("sch_connect", connections=rows)

    def test_a_replacement_is_taken_back_with_its_nets_and_numbers(self):
        self.regulator()
        self.verb("sheet_params", designators="U9", params={"LCSC": "C1"})
        pins, bought = self.verb("sch_pins", refs="U9", connections=False)["pins"], self.bought_as("U9")
        names = [('"IN"', '"VI"'), ('"OUT"', '"VO"')]
        swap = {"designator": "U9", "library": self.others(*names), "symbol": "REG", "device": "-5"}
        was = self.verb("sch_swap_part", **swap)["was"]
        answer = self.verb("sch_swap_part", designator="U9", symbol=was["deviceset"], **was)
        self.assertEqual(answer["lostConnections"], [])
        self.assertEqual(self.verb("sch_pins", refs="U9", connections=False)["pins"], pins)
        self.assertEqual(self.bought_as("U9"), bought)

    def test_the_new_product_has_its_own_value_and_numbers(self):
        attributes = {"LCSC": "C1", "DNP": "1"}
        own = {"PROD_ID": "IC-33", "DNP": "1"}
        cases = [
            ({"device": "-3.3"}, "3.3V", own, {}),
            ({"device": "-3.3", "keepParams": ["LCSC"]}, "3.3V", {**own, "LCSC": "C1"}, {"LCSC": "C1"}),
            ({"device": "-3.3", "keepComment": True}, "5V", {"DNP": "1"}, {"value": "5V"}),
            ({"device": "-3.3", "keepParams": ["VALUE"]}, "5V", {"DNP": "1"}, {"value": "5V"}),
            ({"device": "-1.8(SMALL)"}, "1.8V", {"PROD_ID": "IC-18", "DNP": "1"}, {}),
            ({"library": "parts", "symbol": "R"}, "R-0603", {"DNP": "1"}, {}),
        ]
        for keeps, (args, value, bought_as, kept) in itertools.product((True, False), cases):
            with self.subTest(args, keeps=keeps):
                self.regulator()
                self.session.guesses.replace_keeps_value = self.session.guesses.replace_keeps_attributes = keeps
                self.verb("sheet_params", designators="U9", params=attributes)
                args = {"library": "supplies", "symbol": "REG", "designator": "U9", **args}
                answer = self.verb("sch_swap_part", **args)
                self.assertEqual((self.bought_as("U9"), answer["kept"]), ((value, bought_as), kept))

    def test_the_same_product_again_keeps_what_the_part_has(self):
        for given in {"MPN": "L-5", "LCSC": "C5"}, {"PROD_ID": "IC-99", "MPN": "L-9"}, {"PROD_ID": "", "MPN": "L-9"}:
            with self.subTest(given):
                self.regulator()
                self.verb("sheet_params", designators="U9", params=given)
                has = self.bought_as("U9")
                regulator = {"library": "supplies", "symbol": "REG", "designator": "U9"}
                answer = self.verb("sch_swap_part", **regulator, device="-5")
                self.assertEqual((self.bought_as("U9"), answer["now"]["numbers"]), (has, has[1]))
                self.verb("sch_swap_part", **regulator, device="-5DPAK")
                self.assertEqual(self.bought_as("U9"), ("5V", {"PROD_ID": "IC-51"}))

    def test_the_same_product_with_another_value_has_no_numbers_of_the_old_one(self):
        numbers = {"MPN": "RC0603"}
        answer = self.verb("sch_swap_part", library="parts", symbol="R", designator="R1", value="22k")
        self.assertEqual((self.bought_as("R1"), answer["numbersDropped"]), (("22k", {}), numbers))
        for change in "value", "comment":  # of its own row
            row = {**self.part("R1"), change: f"{change}7k"}
            self.verb("sch_swap_part", **row, symbol="R")
            self.assertEqual(self.part("R1")["value"], row[change])

    def test_where_products_differ_in_their_value_the_caller_is_asked(self):
        """But not where the part is one of them: it stays what it is, so that a call can be posted again."""
        self.regulator()
        regulator, has = {"library": "supplies", "symbol": "REG"}, self.bought_as("U9")
        self.assertEqual(self.refusal("sch_swap_part", **regulator, designator="R1"), "ambiguous_part")
        self.verb("sch_swap_part", **regulator, designator="U9")
        self.assertEqual(self.bought_as("U9"), has)
        capacitor = {"library": "supplies", "symbol": "10UF", "designator": "C9"}
        self.verb("sch_place_part", **capacitor, device="-25V", x=6000, y=4000)
        for args in {}, {"footprint": "SOT23"}:
            self.verb("sch_swap_part", **capacitor, **args)
            self.assertEqual(self.bought_as("C9"), ("10uF", {"MPN": "C-25"}))

    def test_a_part_without_a_value_is_called_by_its_new_product(self):
        self.regulator()
        for device in ("78L05D", "78M05D"):
            answer = self.verb("sch_swap_part", library="supplies", symbol="78*05?", designator="U9", device=device)
            self.assertEqual((self.part("U9")["value"], answer["kept"]), (device, {}))

    def test_a_part_that_is_not_fitted_stays_so(self):
        self.verb("sch_place_part", library="supplies", symbol="RES", designator="C9", x=6000, y=4000)
        capacitor = {"library": "supplies", "symbol": "10UF", "designator": "C9", "device": "-25V"}
        for was, args, value in (
            ("22uF DNP", {}, "10uF DNP"),
            ("DNP", {}, "10uF DNP"),
            ("820pF(N.C.)", {}, "10uF DNP"),
            ("22uF", {}, "10uF"),
            ("22uF DNP", {"value": "10uF"}, "10uF"),
        ):
            with self.subTest(was, **args):
                self.verb("sch_edit", edits=[{"designator": "C9", "action": "comment", "text": was}])
                answer = self.verb("sch_swap_part", **capacitor, **args)
                self.assertEqual(self.bought_as("C9"), (value, {"MPN": "C-25"}))
                self.assertEqual("is to be fitted now" in answer["_hint"], "value" in args)
                self.verb("sch_swap_part", library="supplies", symbol="RES", designator="C9", value="1k")

    def test_a_generic_part_keeps_its_value(self):
        generic = {"library": "parts", "symbol": "R", "designator": "R2"}
        self.assertEqual(self.verb("sch_swap_part", **generic)["kept"], {"value": "22k"})


if __name__ == "__main__":
    unittest.main()
