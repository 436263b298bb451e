"""Reads of the open schematic, in a simulated Fusion."""

import unittest
import unittest.mock
import zipfile

from schematic_support import SCHEMATIC, SchematicTest


class FindingTheSchematic(SchematicTest):
    def test_it_is_found_from_every_document_of_the_design(self):
        self.ask("show_2d_board", make=True)
        self.assertEqual(self.app.activeDocument.products.item(0).productType, "BoardProductType")
        self.assertEqual(self.verb("sch_page")["documentName"], "amp")
        self.assertEqual(self.app.activeDocument.products.item(0).productType, "BoardProductType")
        self.open("other.sch", SCHEMATIC.replace('value="10k"', 'value="47k"'))
        self.assertEqual(self.verb("schematic_data", designator=["R1"])["components"][0]["comment"], "47k")
        named = self.verb("schematic_data", designator="R1", expectDocument="amp")
        self.assertEqual(named["components"][0]["comment"], "10k")

    def test_it_is_found_behind_a_3d_board_that_has_no_file_yet(self):
        self.ask("show_2d_board", make=True)
        self.ask("save_to_cloud", name="amp")
        self.ask("show_3d_board")
        front = self.app.activeDocument
        self.assertEqual((front.products.item(0).productType, front.isSaved), ("DesignProductType", False))
        for args in ({}, {"expectDocument": "amp"}):
            self.assertEqual(self.verb("sch_page", **args)["documentName"], "amp")

    def test_a_user_whose_name_has_a_blank(self):
        folder = self.home / "Jo Doe"
        folder.mkdir()
        (self.home / "local").mkdir(exist_ok=True)
        with unittest.mock.patch("tempfile.tempdir", str(folder)):
            self.assertEqual(self.verb("sch_page")["documentName"], "amp")

    def test_what_is_refused(self):
        broken = self.home / "broken.sch"
        broken.write_text("<eagle>")
        board = self.home / "a.brd"
        board.write_text("<eagle><drawing><board/></drawing></eagle>")
        swollen = self.home / "swollen.fsch"
        with zipfile.ZipFile(swollen, "w", zipfile.ZIP_DEFLATED) as archive:
            archive.writestr("a.sch", SCHEMATIC + " " * 50_000_000)
        cases = [
            ("wrong_document", {"expectDocument": "nobody"}),
            ("file_not_found", {"filePath": "/nowhere.sch"}),
            ("invalid_file", {"filePath": str(broken)}),
            ("invalid_file", {"filePath": str(board)}),
            ("invalid_file", {"filePath": str(swollen)}),
            ("no_sheet", {"sheet": 3}),
            ("no_sheet", {"sheet": True}),
            ("no_sheet", {"sheet": 1.5}),
            ("no_sheet", {"sheet": "Pow"}),
        ]
        for code, args in cases:
            with self.subTest(args):
                self.assertEqual(self.refusal("sch_page", **args), code)
        self.assertEqual(self.refusal("sch_frobnicate"), "unknown_action")

    def test_a_sheet_by_number_or_description(self):
        for sheet in (2, "2", " 2 ", "power"):
            self.assertEqual(self.verb("sch_items", sheet=sheet, kinds=[])["sheet"], 2)

    def test_the_revision_follows_the_wiring_only(self):
        first = self.revision()
        self.type("ATTRIBUTE * 'REV' 'B';")
        self.assertEqual(self.revision(), first)
        self.type("VALUE 'R1' '1k';")
        self.assertNotEqual(self.revision(), first)


class SheetReads(SchematicTest):
    def test_the_items_of_a_sheet_are_counted(self):
        items = self.verb("sch_items")
        self.assertEqual(
            items["counts"],
            {
                "wires": 5,
                "buses": 1,
                "busEntries": 1,
                "labels": 1,
                "powerPorts": 1,
                "junctions": 0,
                "noConnects": 0,
                "texts": 1,
                "sheets": 0,
            },
        )

    def test_wires_buses_and_labels(self):
        items = self.verb("sch_items")
        self.assertEqual(items["wires"][0]["id"], "wire:25.4,50.8,35.56,50.8")
        self.assertEqual(items["buses"][0]["bus"], "D[0..3]")
        entry = {"id": "entry:27.94,22.86,30.48,20.32", "net": "D0", "at": [30.48, 20.32], "end": [27.94, 22.86]}
        self.assertEqual(items["busEntries"], [{**entry, "sheet": 1}])
        self.assertEqual((items["labels"][0]["text"], items["labels"][0]["kind"]), ("OUT", "global"))

    def test_a_supply_symbol_tells_its_net_and_what_it_says(self):
        ground = {"id": "power:GND1", "ref": "GND1", "net": "GND", "text": "GND", "at": [88.9, 63.5], "sheet": 1}
        self.assertEqual(self.verb("sch_items", kinds=["powerPorts"])["powerPorts"], [ground])
        self.type("NAME 'AGND' (88.9mm 66mm);")  # the symbol goes on saying GND
        self.assertEqual(self.verb("sch_items", kinds=["powerPorts"])["powerPorts"], [{**ground, "net": "AGND"}])

    def test_modules_and_their_wired_ports(self):
        second = self.verb("sch_items", sheet=2, kinds=["labels", "sheets"])
        self.assertEqual(second["labels"][0]["id"], "port:PSU1:VIN")
        self.assertEqual(second["sheets"][0]["sizeMm"], [30.48, 20.32])
        self.assertNotIn("wires", second)

    def test_pins_and_what_they_are_wired_to(self):
        pins = {f"{pin['ref']}.{pin['pin']}": pin for pin in self.verb("sch_pins", refs=["U1", "R1", "R77"])["pins"]}
        self.assertEqual(len(pins), 6)
        ground = pins["U1.GND@1"]
        self.assertEqual((ground["number"], ground["at"], ground["side"]), ("1 2", [88.9, 68.58], "bottom"))
        self.assertEqual((ground["net"], ground["connectedPins"]), ("GND", ["GND1.GND"]))
        self.assertEqual((pins["U1.OUT"]["labels"], pins["U1.OUT"]["side"]), (["OUT"], "right"))
        self.assertEqual(pins["R1.2"]["wires"], ["wire:25.4,50.8,35.56,50.8"])
        self.assertEqual((pins["U1.IN"]["net"], pins["U1.IN"]["wires"]), (None, []))
        self.assertEqual(self.refusal("sch_pins", references="R77"), "designator_not_found")
        frame = self.verb("sch_pins", refs=["FRAME1", "R77"])
        self.assertEqual((frame["pins"], frame["withoutPins"], frame["notOnThisSheet"]), ([], ["FRAME1"], ["R77"]))

    def test_a_mirrored_gate_has_its_pins_on_the_other_side(self):
        self.type("ROTATE =MR0 'U1A';")
        sides = {pin["pin"]: (pin["side"], pin["at"]) for pin in self.verb("sch_pins", refs="U1")["pins"]}
        self.assertEqual(sides["IN"], ("right", [71.12, 76.2]))

    def test_what_is_joined_at_a_point(self):
        self.type("SET CONFIRM NO; NET 'A''s' (30mm 60mm) (30mm 40mm); SET CONFIRM OFF;")
        crossing = self.verb("sch_trace_point", at=[30, 50.8])
        self.assertTrue(crossing["crossingWithoutJunction"])
        self.assertEqual([(net["name"], net["sheets"]) for net in crossing["nets"]], [("A'S", [1]), ("MID", [1])])
        pin = self.verb("sch_trace_point", at={"x": 88.9, "y": 63.5})
        self.assertEqual([item["kind"] for item in pin["items"]], ["wire", "pin"])
        self.assertEqual((pin["nets"][0]["pins"], pin["nets"][0]["sheets"]), (["U1.GND@1", "GND1.GND"], [1, 2]))
        nothing = self.verb("sch_trace_point", at=[25, 52.8])
        self.assertEqual((nothing["items"], nothing["nearest"]["id"]), ([], "R1.2"))
        self.assertEqual(self.refusal("sch_trace_point", at="25, 52"), "bad_args")

    def test_the_page(self):
        page = self.verb("sch_page")
        self.assertEqual((page["paper"], page["orientation"], page["frame"]["ref"]), ("A", "landscape", "FRAME1"))
        self.assertEqual(page["titleBlock"]["rev"], "A")
        self.assertEqual([self.verb("sch_page", sheet=2)[key] for key in ("paper", "widthMm", "frame")], [None] * 3)
        self.assertEqual(self.refusal("sch_page", title=None), "unsupported")

    def test_module_instances(self):
        answer = self.verb("sch_sheet_pins", sheet="Power", validate=True)
        connected = {pin["id"]: pin["connected"] for pin in answer["pins"]}
        self.assertEqual(connected, {"port:PSU1:VIN": True, "port:PSU1:VOUT": False})
        self.assertEqual(answer["problems"], [{"sheetSymbol": "PSU1", "pin": "VOUT", "problem": "not_wired"}])
        self.assertEqual(self.refusal("sch_sheet_pins", action="add"), "unsupported")


class DesignReads(SchematicTest):
    def test_the_tree_of_sheets(self):
        answer = self.verb("sch_hierarchy")
        self.assertEqual((answer["sheet"], answer["modules"]), (None, ["SUPPLY"]))
        first, second = answer["tree"]["sheets"]
        self.assertEqual((first["page"], first["description"], first["children"]), (1, None, []))
        self.assertEqual((second["description"], second["children"][0]["path"]), ("Power", ["PSU1"]))

    def test_a_module_within_itself_ends_somewhere(self):
        inner = (
            '<moduleinsts><moduleinst name="X" module="SUPPLY" x="0" y="0"/>'
            '<moduleinst name="Y" module="GONE" x="0" y="0"/></moduleinsts>'
        )
        path = self.home / "loop.sch"
        path.write_text(SCHEMATIC.replace("<plain/><instances/>", f"<plain/>{inner}<instances/>"))
        problems = self.verb("sch_hierarchy", filePath=str(path))["problems"]
        self.assertIn("module SUPPLY nests deeper than 16 levels (a loop?)", problems)
        self.assertIn("module instance Y names a module GONE that is not in the design", problems)

    def test_parts(self):
        answer = self.verb("schematic_data", params=True, limit=2)
        self.assertEqual((answer["count"], len(answer["components"]), answer["truncated"]), (6, 2, True))
        (chip,) = self.verb("schematic_data", designator="U1", params=True)["components"]
        self.assertEqual((chip["description"], chip["params"]), ("One amplifier", {"MPN": "LMV321"}))
        self.assertEqual([gate["mirrored"] for gate in chip["gates"]], [False, True])
        ground = {"number": "1 2", "name": "GND", "pin": "GND@1", "gate": "P", "electrical": 7}
        self.assertEqual(chip["pins"][3], ground)
        on_second = self.verb("schematic_data", sheet="Power", pins=False)["components"]
        self.assertEqual([part["designator"] for part in on_second], ["R3"])
        self.assertNotIn("pins", on_second[0])
        self.assertEqual(self.refusal("schematic_data", sheet=9), "no_sheet")

    def test_a_description_that_two_sheets_have(self):
        first, description = "<sheet><plain><text", "<description>power</description>"
        self.open("twins.sch", SCHEMATIC.replace(first, first.replace("<plain>", f"{description}<plain>")))
        answer = self.run_verb("sch_pins", sheet="Power")
        self.assertEqual((answer["errorCode"], len(answer["candidates"])), ("ambiguous_sheet", 2))

    def test_a_product_is_called_as_fusion_does_and_so_is_a_part_without_a_value(self):
        path = self.home / "names.sch"
        chip = '<part name="U1" library="chips" deviceset="LMV321" device=""'
        for part, name in [
            ('deviceset="V_SUPERVISOR" device="_BD48K24G_2.4V"', "V_SUPERVISOR_BD48K24G_2.4V"),
            ('deviceset="74*4052" device="D" technology="HC"', "74HC4052D"),
            ('deviceset="LM?" device="317"', "LM317"),
        ]:
            with self.subTest(part):
                for own_value, value in (("", name), (' value="3 V"', "3 V")):
                    path.write_text(SCHEMATIC.replace(chip, f'<part name="U1" library="chips" {part}{own_value}'))
                    rows = self.verb("schematic_data", filePath=str(path), designator="U1")["components"]
                    self.assertEqual((rows[0]["product"], rows[0]["value"]), (name, value))

    def test_a_supply_pin_whose_symbol_is_on_no_sheet_is_on_the_net_of_its_name(self):
        path = self.home / "hidden.sch"
        symbol = '<instance part="U1" gate="P" x="88.9" y="76.2" rot="MR0"/>'
        pin = '<pinref part="U1" gate="P" pin="GND@1"/>'
        for hidden in ([], [pin], [pin, symbol]):
            source = SCHEMATIC
            for text in hidden:
                source = source.replace(text, "")
            path.write_text(source)
            nets = self.verb("schematic_data", filePath=str(path), nets=True)["nets"]
            self.assertEqual("U1.2" in nets["GND"], len(hidden) != 1, "one that is drawn has to be wired")

    def test_parts_in_modules_as_the_board_calls_them(self):
        self.assertNotIn("moduleParts", self.verb("schematic_data"))
        path = self.home / "modules.sch"
        inner = '<moduleinsts><moduleinst name="X" module="SUPPLY" x="0" y="0"/></moduleinsts>'  # a loop
        parts = f'<parts><part name="C1"/></parts><sheets><sheet><plain/>{inner}'
        source = SCHEMATIC.replace("<parts/><sheets><sheet><plain/>", parts)
        named = '<part_path_ref_des_mapping board_ref_des="{}" logical_identifier="{}"/>'
        mapped = f'<sch_hier_ref_des_map>{named.format("R1", "R1")}{named.format("C7", "?")}</sch_hier_ref_des_map>'
        for file, parts in ((source, ["PSU1:C1"]), (source.replace("</schematic>", mapped + "</schematic>"), ["C7"])):
            path.write_text(file)
            self.assertEqual(self.verb("schematic_data", filePath=str(path))["moduleParts"], parts)

    def test_two_libraries_of_one_name_stay_apart(self):
        newer = SCHEMATIC.replace('<library name="chips">', '<library name="parts" urn="urn:2">').replace(
            'library="chips"', 'library="parts" library_urn="urn:2"'
        )
        path = self.home / "urns.sch"
        path.write_text(newer)
        parts = {part["designator"]: part for part in self.verb("schematic_data", filePath=str(path))["components"]}
        self.assertEqual((len(parts["U1"]["pins"]), len(parts["R1"]["pins"])), (4, 2))

    def test_the_drawing_points_down(self):
        first, _ = self.verb("schematic_data", drawing=True)["sheetDrawing"]
        self.assertIn({"a": [25.4, -50.8], "b": [35.56, -50.8]}, first["wires"])
        self.assertEqual([label["kind"] for label in first["labels"]], ["global", "power"])
        self.assertIn({"ref": "R1", "number": "2", "at": [25.4, -50.8]}, first["pins"])
        boxes = {symbol["ref"]: symbol["box"] for symbol in first["symbols"]}
        self.assertEqual(
            boxes,
            {
                "R1": [15.24, -50.8, 25.4, -50.8],
                "R2": [35.56, -50.8, 45.72, -50.8],
                "U1.A": [55.88, -81.28, 71.12, -76.2],
                "U1.P": [88.9, -83.82, 88.9, -68.58],
            },
        )

    def test_parameters(self):
        self.assertEqual(self.verb("part_parameters")["names"], [{"name": "MPN", "parts": 2}])
        values = self.verb("part_parameters", name="mpn")["values"]
        self.assertEqual(values[0], {"designator": "R1", "value": "RC0603", "sheet": 1})


if __name__ == "__main__":
    unittest.main()
