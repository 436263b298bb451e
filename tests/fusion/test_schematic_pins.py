"""Which pin a caller means, in a simulated Fusion."""

import unittest

from schematic_support import SCHEMATIC, SchematicTest


def library(devices):
    """Of {name: {gate: {pin: its pads}}}, with the parts' elements and the instances of all gates."""
    symbols, sets, parts, instances = "", "", "", ""
    for x, (name, gates) in enumerate(devices.items(), 1):
        rows, connects = "", ""
        for y, (gate, pins) in enumerate(gates.items(), 1):
            places = "".join(f'<pin name="{pin}" x="0" y="{2.54 * i}"/>' for i, pin in enumerate(pins))
            symbols += f'<symbol name="{name}{gate}">{places}</symbol>'
            rows += f'<gate name="{gate}" symbol="{name}{gate}" x="0" y="0"/>'
            connects += "".join(f'<connect gate="{gate}" pin="{pin}" pad="{pad}"/>' for pin, pad in pins.items())
            instances += f'<instance part="{name}" gate="{gate}" x="{25.4 * x}" y="{101.6 + 25.4 * y}"/>'
        sets += f"""<deviceset name="{name}"><gates>{rows}</gates><devices><device name="" package="P">
<connects>{connects}</connects><technologies><technology name=""/></technologies></device></devices></deviceset>"""
        parts += f'<part name="{name}" library="odd" deviceset="{name}" device=""/>'
    return (
        f'''<library name="odd"><packages><package name="P"/></packages><symbols>{symbols}</symbols>
<devicesets>{sets}</devicesets></library>''',
        parts,
        instances,
    )


LIBRARY, PARTS, INSTANCES = library(
    {
        "Q2": {"G$1": {"B": "1", "C": "2"}, "G$2": {"B": "3", "C": "4"}},  # two transistors
        "J1": {"1": {"GND": "SLEEVE", "SW": "GND", "PWR": "TIP"}},  # a jack: the pad GND is its switch
        "J2": {"1": {"1": "2", "2": "1"}},
        "U3": {"1": {"VIN": "1", "GND": "4 9", "3.3V": "5", "VSS@1": "6", "VSS@2": "7", "EN@X": "8"}},
        "U4": {"1": {"!RESET": "1", "PB1(SCK)": "2", "P$V+": "3", "RX/SDA": "4", "TX/SDA": "5", "INT/2": "6"}},
    }
)


class Pins(SchematicTest):
    source = (
        SCHEMATIC.replace("</libraries>", f"{LIBRARY}</libraries>")
        .replace("</parts>\n<sheets>", f"{PARTS}</parts>\n<sheets>")
        .replace('<instance part="R1"', f'{INSTANCES}<instance part="R1"')
    )

    def test_a_pin_of_the_same_name_that_stays_open_is_told(self):
        ground = {"designator": "U3", "pin": "VSS@1", "net": "GND"}
        other = {**ground, "pin": "VSS@2"}
        self.assertEqual(self.verb("sch_connect", connections=[ground])["stillOpen"], [other])
        for rows in ([other], [{**ground, "pin": "VIN"}], [{**ground, "designator": "Q2", "pin": "G$1.B"}]):
            self.assertNotIn("stillOpen", self.verb("sch_connect", connections=rows))

    def test_a_net_that_was_not_there_is_told(self):
        ground = {"designator": "U3", "pin": "GND", "net": "gnd"}
        misspelt = {"designator": "U3", "pin": "VIN", "net": "V_CC"}
        self.assertEqual(self.verb("sch_connect", connections=[ground, misspelt])["newNets"], ["V_CC"])
        self.assertNotIn("newNets", self.verb("sch_connect", connections=[{**misspelt, "pin": "3.3V"}]))

    def test_what_is_written_is_one_pin_or_refused(self):
        """Each row: what a caller writes, and the pin and the pad that the answer tells, or what it could mean."""
        cases = [
            ("Q2.G$2.B", "Q2.G$2.B", "3"),
            ("Q2.B", ["G$1.B", "G$2.B"]),
            ("Q2.4", "Q2.G$2.C", "4"),
            ("J1.GND", "J1.GND", "SLEEVE"),
            ("J1.tip", []),
            ("J1.TIP", "J1.PWR", "TIP"),
            ("J2.1", ["1.2", "1.1"]),
            ("J2.1.1", "J2.1.1", "2"),
            ("U3.4", "U3.GND", "4 9"),
            ("U3.9", "U3.GND", "4 9"),
            ("U3.4 9", "U3.GND", "4 9"),
            ("U3.4 5", []),
            ("U3.3.3V", "U3.3.3V", "5"),
            ("U3.vin", "U3.VIN", "1"),
            ("U3.VSS", ["VSS@1", "VSS@2"]),
            ("U3.VSS@2", "U3.VSS@2", "7"),
            ("U3.EN", "U3.EN@X", "8"),
            ("U4.reset", "U4.!RESET", "1"),
            ("U4.SCK", "U4.PB1(SCK)", "2"),
            ("U4.V+", "U4.P$V+", "3"),
            ("U4.SDA", ["RX/SDA", "TX/SDA"]),
            ("U4.2", "U4.PB1(SCK)", "2"),
            ("U4.7", []),
        ]
        for written, pin, *pad in cases:
            with self.subTest(written):
                pairs = [{"from": written, "to": "R1.1"}]
                reply = self.run_verb("sch_connect_pins", pairs=pairs, dryRun=True)
                if isinstance(pin, str):
                    self.assertEqual([reply["routes"][0][key] for key in ("fromPin", "fromPad")], [pin, *pad])
                else:
                    failed = reply["failed"][0]
                    self.assertEqual(failed["code"], "ambiguous_pin" if pin else "pin_not_found")
                    self.assertEqual([one["pin"] for one in failed.get("candidates", [])], pin)

    def test_a_pin_stands_for_its_pads(self):
        """But a pad stands for itself: J1.GND is the jack's switch."""
        meant = {"U3.GND": ["U3.4", "U3.9"], "U3.4": ["U3.4"], "U4.SCK": ["U4.2"], "J1.GND": ["J1.GND"]}
        self.assertEqual(self.verb("pads_of", pins=[*meant, "U4.SDA", "X9.1"])["pads"], meant)

    def test_the_answers_names_lead_back(self):
        for pin in self.verb("sch_pins")["pins"]:
            with self.subTest(pin["name"], ref=pin["ref"]):
                connection = {"designator": pin["ref"], "pin": pin["name"], "net": pin["net"] or "X"}
                row = self.verb("sch_connect", connections=[connection], dryRun=True)["results"][0]
                self.assertEqual((row["name"], row["pad"]), (pin["name"], pin["number"]))
        self.type("NET 'X' (25.4mm 127mm) (25.4mm 152.4mm);")
        pin = self.verb("sch_pins", refs=["Q2"])["pins"][0]
        self.assertEqual(pin["connectedPins"], ["Q2.G$2.B"])


if __name__ == "__main__":
    unittest.main()
