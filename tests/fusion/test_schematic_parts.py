"""Edits of parts, attributes and sheets, in a simulated Fusion."""

import unittest

from schematic_support import SCHEMATIC
from support import LIBRARY_FILE
from test_schematic_wiring import WiringTest


# What is corrected in a library, and how the plan of an update tells it.
CORRECTIONS = {
    "pads on its pins": (
        [('pad="1"', 'pad="7"'), ('pad="2"', 'pad="1"'), ('pad="7"', 'pad="2"')],
        {"pinPads": {"1": {"held": "1", "library": "2"}, "2": {"held": "2", "library": "1"}}},
    ),
    "pads": (
        [('name="1" x="-0.85"', 'name="1" x="-0.80"'), ('<smd name="2"', '<hole x="0" y="3" drill="1"/><smd name="2"')],
        {"pads": {"added": ["hole at 0, 3"], "removed": [], "changed": ["1"]}},
    ),
    "attributes": (
        [('<technology name=""/>\n', '<technology name=""><attribute name="MPN" value="RC0603"/></technology>')],
        {"attributes": {"MPN": {"held": None, "library": "RC0603"}}},
    ),
}


class PartsTest(WiringTest):
    def part(self, name):
        rows = self.verb("schematic_data", designator=name, params=True)["components"]
        return rows[0] if rows else None

    def library(self, name="more parts.lbr", *changes):
        """A library file with the devices R and GND."""
        text = LIBRARY_FILE
        for old, new in changes:
            text = text.replace(old, new)
        path = self.home / name
        path.write_text(text, "utf-8")
        return str(path)


class Placing(PartsTest):
    def test_the_next_free_designator(self):
        for wanted, expected in [(None, "R4"), ("RN?", "RN1"), ("TP_3.3V", "TP_3.3V")]:
            answer = self.verb("sch_place_part", library="parts", symbol="r", designator=wanted, x=3000)
            self.assertEqual(answer["designator"], expected)
        value = "a; DELETE 'R1', and all of what follows"
        self.verb("sch_place_part", library="chips", symbol="LMV321", partId=2, rotation=90, comment=value, x=5000)
        chip = self.part("U2")
        self.assertEqual((chip["comment"], chip["gates"][0]["gate"], chip["xMm"]), (value, "P", 127.0))

    def test_the_gates_of_a_part_one_by_one(self):
        amplifier = {"library": "chips", "symbol": "LMV321", "designator": "U7"}
        first = self.verb("sch_place_part", **amplifier, x=5000)
        self.assertEqual(first["gatesToPlace"], [{"partId": 2, "gate": "P"}])
        self.assertEqual(self.refusal("sch_place_part", **amplifier), "designator_taken")
        second = self.verb("sch_place_part", **amplifier, gate="P", x=6000)
        self.assertNotIn("gatesToPlace", second)
        self.assertEqual([gate["gate"] for gate in self.part("U7")["gates"]], ["A", "P"])
        self.verb("sch_connect", connections=[{"designator": "U7", "pin": "V+", "net": "VCC"}])
        self.assertEqual(self.refusal("sch_place_part", **amplifier, partId=2), "designator_taken")

    def test_gates_that_come_on_request_are_the_last(self):
        gates = '<gate name="P" symbol="R" addlevel="request" x="0" y="0"/><gate name="A" symbol="R" x="0" y="0"/>'
        device = '<device name="" package="R0603"><technologies><technology name=""/></technologies></device>'
        component = f'<deviceset name="OPA" prefix="U"><gates>{gates}</gates><devices>{device}</devices></deviceset>'
        library = self.library("opa.lbr", ("<devicesets>", f"<devicesets>{component}"))
        amplifier = {"libraryPath": library, "symbol": "OPA", "designator": "U7"}
        self.assertEqual(self.verb("sch_place_part", **amplifier)["gatesToPlace"], [{"partId": 2, "gate": "P"}])
        self.verb("sch_place_part", **amplifier, partId=2)
        self.assertEqual([gate["gate"] for gate in self.part("U7")["gates"]], ["A", "P"])

    def test_a_deleted_part_comes_back_as_it_was_listed(self):
        """Gate by gate: U1 has a mirrored one. R3 is on the second sheet."""
        for name, times in ("U1", 2), ("R1", 1), ("R3", 1):
            with self.subTest(name):
                row, pins = self.part(name), self.verb("sch_pins", refs=name)["pins"]
                self.verb("sch_edit", edits=[{"designator": name, "action": "delete"}])
                for _ in range(times):
                    answer = self.verb("sch_place_part", **row, symbol=row["libReference"])
                    self.assertNotIn("pinsOnOtherNets", answer)
                self.assertEqual((self.part(name), self.verb("sch_pins", refs=name)["pins"]), (row, pins))

    def test_a_copy_of_a_listed_part_stands_beside_it(self):
        for name, copy, times in ("U1", "U8", 2), ("R1", "R8", 1):
            row = self.part(name)
            for _ in range(times):
                answer = self.verb("sch_place_part", **{**row, "symbol": row["libReference"], "designator": copy})
                self.assertNotIn("pinsOnOtherNets", answer)
            self.assertEqual({pin["net"] for pin in self.verb("sch_pins", refs=copy)["pins"]}, {None})

    def test_a_listed_part_with_something_changed(self):
        row = self.part("R1")
        place = {**row, "symbol": "R", "designator": "R9", "xMm": 76.2, "yMm": 15.24, "rotation": 90, "value": "47k"}
        self.verb("sch_place_part", **place)  # its comment still says 10k
        now = self.part("R9")
        self.assertEqual([now[key] for key in ("xMm", "yMm", "rotation", "value")], [76.2, 15.24, 90, "47k"])
        amplifier = {**self.part("U1"), "symbol": "LMV321", "designator": "U9", "yMm": 127, "comment": "TLV9001"}
        answer = self.verb("sch_place_part", **amplifier)
        self.assertEqual((answer["value"], answer["numbersDropped"]), ("TLV9001", {"MPN": "LMV321"}))
        for name, params in ("R7", {"MPN": "OWN"}), ("R8", [{"name": "MPN", "value": "OWN"}]):  # new ones
            self.verb("sch_place_part", library="parts", symbol="R", designator=name, value="47k", params=params)
            self.assertEqual(self.part(name)["params"]["MPN"], "OWN")

    def test_the_call_for_a_gate_posted_again_for_the_other(self):
        """Both look the same."""
        twins = SCHEMATIC.replace('name="P" symbol="POWER"', 'name="P" symbol="AMP"')
        self.open("twins.sch", twins.replace('pin="V+"', 'pin="IN"').replace('pin="GND@1"', 'pin="OUT"'))
        amplifier = {"library": "chips", "symbol": "LMV321", "designator": "U7", "x": 5000, "y": 4000}
        first, second = (self.verb("sch_place_part", **amplifier, partId=gate) for gate in (1, 2))
        self.assertNotEqual(first["atMil"], second["atMil"])

    def test_what_is_refused_before_fusion_hears_of_it(self):
        brackets = self.library("brackets.lbr", ('device name="-0603"', 'device name="-0603(1608)"'))
        cases = [
            ("library_missing", {"library": "nowhere.lbr"}),
            ("unknown_device", {"symbol": "X"}),
            ("unknown_footprint", {"footprint": "0402"}),
            ("not_supported", {"library": brackets}),
            ("designator_taken", {"designator": "r1"}),
            ("bad_args", {"designator": "R1'; DELETE 'R2"}),
            ("bad_args", {"rotation": 45}),
            ("bad_args", {"partId": 2}),
            ("bad_args", {"comment": "10k", "value": "22k"}),
            ("off_the_sheet", {"x": 80000}),
            ("library_unreadable", {"library": self.library("broken.lbr", ("</library>", ""))}),
        ]
        for code, change in cases:
            with self.subTest(change):
                self.assertEqual(self.refusal("sch_place_part", **{"library": "parts", "symbol": "R", **change}), code)
        self.assertEqual(self.typed, [])

    def test_a_library_file_is_loaded_first(self):
        path = self.library()
        self.verb("sch_place_part", libraryPath=path, symbol="R", y=4000)
        self.assertEqual(self.part("R4")["library"], "more parts")
        self.tamper = lambda line: None if line.startswith("USE") else line
        answer = self.run_verb("sch_place_part", library=self.library("other.lbr"), symbol="R", y=5000)
        self.assertEqual(answer["errorCode"], "library_not_loaded")

    def test_two_libraries_of_one_name(self):
        twins = SCHEMATIC.replace('<library name="chips"', '<library name="parts" urn="urn:2"')
        self.open("twins.sch", twins.replace('library="chips"', 'library="parts" library_urn="urn:2"'))
        plan = self.verb("sch_place_part", library="parts", symbol="LMV321", dryRun=True)
        self.assertEqual(plan["footprints"], ["SOT23-5"])

    def test_a_pin_on_a_wire_is_reported(self):
        for name, place in ("R4", {"x": 1200, "y": 2200}), ("R5", {"xMm": 30.48, "yMm": 55.88}):
            self.open("amp.sch", SCHEMATIC)
            answer = self.verb("sch_place_part", library="parts", symbol="R", designator=name, rotation=90, **place)
            self.assertEqual(answer["pinsOnOtherNets"], [f"{name}.1"])

    def test_a_ground_symbol_names_the_wire_that_it_stands_on(self):
        self.type("NET (50.8mm 10.16mm) (45.72mm 10.16mm) (45.72mm 50.8mm); LABEL (45.72mm 20mm) (45.72mm 20mm);")
        on_wire = {"library": "parts", "symbol": "GND", "x": 2000, "y": 300}
        self.assertEqual(self.verb("sch_place_part", **on_wire)["pinsOnOtherNets"], ["GND2.GND"])
        self.assertEqual((self.net("R2.2"), self.net("U1.GND@1")), ("GND", "GND"))
        # On a wire that has a name, the yes to ADD could join both.
        self.tamper = lambda line: f"{line} SET CONFIRM YES; NAME 'MID' 'GND';" if "ADD" in line else line
        error = self.run_verb("sch_place_part", **on_wire | {"x": 1200, "y": 1900})["error"]
        self.assertIn("would short GND and MID; every command was undone", error)

    def test_the_name_is_answered_as_fusion_writes_it(self):
        self.tamper = lambda line: line.replace("r9", "R9")
        answer = self.verb("sch_place_part", library="parts", symbol="R", designator="r9", y=4000)
        self.assertEqual(answer["designator"], "R9")

    def test_the_designs_own_older_copy_is_no_substitute(self):
        path = self.library()
        self.verb("sch_place_part", library=path, symbol="R", y=4000)
        for what, (changes, diff) in CORRECTIONS.items():
            with self.subTest(what):
                self.library("more parts.lbr", *changes)
                answer = self.run_verb("sch_place_part", library=path, symbol="R", y=5000)
                if what == "attributes":  # the part gets the file's
                    self.assertEqual((answer["success"], self.part("R5")["params"]["MPN"]), (True, "RC0603"))
                else:
                    self.assertIn(f"R5 came with other {what} than R has in ", answer["error"])
                    self.assertIn("the design holds another version of the library more parts", answer["error"])
                    self.assertIsNone(self.part("R5"))
                    renamed = self.library(f"{what}.lbr", *changes)  # the way that the refusal names
                    self.verb("sch_place_part", library=renamed, symbol="R", designator="R5", y=5000)
                    self.verb("sch_edit", edits=[{"designator": "R5", "action": "delete"}])
                rows = self.verb("sch_update_from_library", library=path)["parts"]
                self.assertEqual([row["diff"] for row in rows if row["designator"] == "R4"], [diff])

    def test_a_footprint_that_the_designs_older_copy_lacks_needs_an_update(self):
        resistor = {"library": self.library(), "symbol": "R", "y": 4000}
        self.verb("sch_place_part", **resistor)
        self.library("more parts.lbr", ("</devices>", '<device name="-0805" package="0805"/></devices>'))
        for verb, part in ("sch_place_part", {}), ("sch_swap_part", {"designator": "R4"}):
            answer = self.run_verb(verb, **resistor, **part, footprint="0805")
            self.assertEqual(answer["errorCode"], "library_not_loaded")
            self.assertIn("its R has no R-0805. Update it in Fusion", answer["error"])
        rows = self.verb("sch_update_from_library", library=resistor["library"])["parts"]
        diff = [row["diff"] for row in rows if row["designator"] == "R4"]
        self.assertEqual(diff, [{"products": {"added": ["R-0805"]}}])


class Comparing(PartsTest):
    def test_a_plan_of_what_differs_from_the_libraries(self):
        path = self.library("new.lbr", ('x="5.08"', 'x="7.62"'), ('<pin name="GND"', '<pin name="VSS"'))
        rows = {row["designator"]: row for row in self.verb("sch_update_from_library", library=path)["parts"]}
        self.assertEqual(rows["R1"]["diff"]["symbols"]["G$1"]["pinsChanged"], ["2"])
        self.assertEqual((rows["GND1"]["droppedWiredPins"], rows["U1"]["status"]), (["GND"], "library_not_found"))
        self.assertEqual(self.verb("sch_update_from_library", library=self.library("same.lbr"))["differs"], 0)
        laid_out = self.library("other.lbr", ('width="0.254" layer="94"', 'layer="94" width="0.254"'))
        self.assertEqual(self.verb("sch_update_from_library", library=laid_out)["differs"], 0)
        for libraries, status in [([path, laid_out], "differs"), ([laid_out, path], "up_to_date")]:
            parts = self.verb("sch_update_from_library", libraries=libraries, symbols=["R"])["parts"]
            self.assertEqual({(row["status"], row["library"]) for row in parts}, {(status, libraries[0])})
        refused = self.run_verb("sch_update_from_library", library=path, symbols=["r"], apply=True)
        self.assertEqual((refused["errorCode"], refused["differs"]), ("not_supported", 3))


class Parts(PartsTest):
    def test_several_edits_in_one_go(self):
        """The second gate of U1 is mirrored, and stays so."""
        edits = [
            {"designator": "R1", "action": "move", "x": 1000, "y": 500},
            {"designator": "R2", "action": "designator", "to": "R9"},
            {"designator": "R2", "action": "comment", "text": "it's 4k7"},
            {"designator": "R9", "action": "rotate", "degrees": -90},
            {"designator": "GND1", "action": "delete"},
        ]
        answer = self.verb("sch_edit", edits=edits)
        self.assertEqual((answer["applied"], {row["result"] for row in answer["results"]}), (5, {"ok"}))
        moved, renamed = self.part("R1"), self.part("R9")
        self.assertEqual((moved["xMm"], moved["yMm"]), (25.4, 12.7))
        self.assertEqual((renamed["rotation"], renamed["comment"]), (270.0, "it's 4k7"))
        self.assertIsNone(self.part("GND1"))
        self.assertNotIn("pinsOnOtherNets", answer)

    def test_parts_without_a_place_get_a_free_one(self):
        """The first place tried lies on the bus."""
        self.type("MOVE 'FRAME1' (12.7mm 2.54mm);")
        names = [self.verb("sch_place_part", library="parts", symbol="R", rotation=90)["designator"] for _ in range(6)]
        drawing = self.verb("schematic_data", drawing=True)["sheetDrawing"][0]
        boxes = {one["ref"]: one["box"] for one in drawing["symbols"]}
        for name in names:
            x1, y1, x2, y2 = boxes[name]
            self.assertGreater(x1, 12.7)
            lines = [(*line["a"], *line["b"]) for line in drawing["wires"] + drawing["buses"]]
            for ax, ay, bx, by in [*lines, *(box for ref, box in boxes.items() if ref != name)]:
                apart = max(ax, bx) < x1 or x2 < min(ax, bx) or max(ay, by) < y1 or y2 < min(ay, by)
                self.assertTrue(apart, (name, boxes[name], (ax, ay, bx, by)))

    def test_the_first_part_comes_into_a_frame_of_mere_lines(self):
        frame = SCHEMATIC[SCHEMATIC.index("<frame "):].partition(">")[0] + ">"
        corners = [(0, 0), (280, 0), (280, 216), (0, 216), (0, 0)]
        sides = [
            f'<wire x1="{x1}" y1="{y1}" x2="{x2}" y2="{y2}" width="0.4" layer="94"/>'
            for (x1, y1), (x2, y2) in zip(corners, corners[1:])
        ]
        self.open("small.sch", SCHEMATIC.replace(frame, "".join(sides)))
        self.verb("sch_create")
        self.verb("sch_place_part", sheet=3, library="chips", symbol="SHEET_LETTER", x=0, y=0)
        x, y = self.verb("sch_place_part", sheet=3, library="parts", symbol="R")["atMil"]
        self.assertTrue(x * 0.0254 < 280 and y * 0.0254 < 216, (x, y))

    def test_a_part_gets_room_for_its_name(self):
        self.verb("sch_create")
        self.verb("sch_place_part", sheet=3, library="parts", symbol="R", x=2500, y=800)
        short, long = (
            self.verb("sch_place_part", sheet=3, library="chips", symbol="LMV321", designator=name, dryRun=True)
            for name in ("U7", "AMPLIFIER_OF_THE_FIRST_STAGE")
        )
        self.assertNotEqual(short["atMil"], long["atMil"])

    def test_a_part_for_which_the_frame_has_no_place_comes_beside_it(self):
        self.open("small.sch", SCHEMATIC.replace('x2="280" y2="216"', 'x2="15" y2="15"'))
        self.assertGreater(self.verb("sch_place_part", library="parts", symbol="R")["atMil"][0] * 0.0254, 15)

    def test_a_sheet_without_a_frame_has_room_beyond_what_is_full(self):
        frame = SCHEMATIC[SCHEMATIC.index("<frame "):].partition(">")[0] + ">"
        text = 'x="10.16" y="101.6" size="2.54"'
        self.open("full.sch", SCHEMATIC.replace(frame, "").replace(text, 'x="400" y="0" size="400" rot="R90"'))
        self.assertGreater(self.verb("sch_place_part", library="parts", symbol="R")["atMil"][0] * 0.0254, 400)

    def test_a_frame_may_lie_far_from_the_origin(self):
        """With room in it, and without."""
        for size, left in ('x2="280" y2="216"', -700), ('x2="15" y2="15"', -685):
            self.open("far.sch", SCHEMATIC.replace('x2="280" y2="216"', size))
            self.type("MOVE 'FRAME1' (-700mm -900mm);")
            x, y = (length * 0.0254 for length in self.verb("sch_place_part", library="parts", symbol="R")["atMil"])
            self.assertTrue(left < x < -420 and -900 < y < -684, (x, y))

    def test_of_a_listed_part_the_value_that_was_changed_counts(self):
        for change, value in ({"value": "1k"}, "1k"), ({"comment": "2k"}, "2k"), ({}, "2k"), ({"value": ""}, "R"):
            with self.subTest(change):
                self.verb("sch_edit", edits=[{**self.part("R1"), **change, "action": "comment"}])
                self.assertEqual(self.part("R1")["comment"], value)
        both = {**self.part("R1"), "value": "3k", "comment": "4k", "action": "comment"}
        self.assertEqual(self.refusal("sch_edit", edits=[both]), "bad_args")

    def test_a_value_is_only_taken_away_on_request(self):
        self.assertEqual(self.refusal("sch_edit", edits=[{"designator": "R2", "action": "comment"}]), "bad_args")
        self.verb("sch_edit", edits=[{"designator": "R1", "action": "comment", "text": 0}])
        self.verb("sch_place_part", library="parts", symbol="R", designator="R7", comment=0)
        self.assertEqual([self.part(name)["comment"] for name in ("R1", "R2", "R7")], ["0", "22k", "0"])

    def test_a_mirrored_part_stays_mirrored_when_turned(self):
        self.type("ROTATE =MR0 'R1';")
        self.verb("sch_edit", edits=[{"designator": "R1", "action": "rotate", "degrees": 90}])
        gate = self.part("R1")["gates"][0]
        self.assertEqual((gate["rotation"], gate["mirrored"]), (90.0, True))

    def test_a_part_moves_whole_and_a_gate_alone(self):
        """Each row: the edit, and where the gates A and P of U1 are after it."""
        cases = [
            ({"designator": "U1", "action": "moveBy", "dx": 100, "dy": 1000}, [66.04, 101.6], [91.44, 101.6]),
            ({"designator": "U1", "action": "move", "x": 2500, "y": 3000}, [63.5, 76.2], [88.9, 76.2]),
            ({"designator": "U1", "action": "moveBy", "dxMm": 2.54}, [66.04, 76.2], [91.44, 76.2]),
            # as the sheet's parts are listed, in mm
            (
                {"name": "U1", "action": "move", "x": 63.5, "xMm": 63.5, "y": 76.2, "yMm": 76.2, "rotation": 0.0},
                [63.5, 76.2],
                [88.9, 76.2],
            ),
            ({"designator": "U1.A", "action": "moveBy", "dy": 1000}, [63.5, 101.6], [88.9, 76.2]),
            ({"designator": "U1.A", "action": "rotate", "degrees": 180}, [63.5, 101.6], [88.9, 76.2]),
        ]
        for edit, *places in cases:
            with self.subTest(edit):
                self.verb("sch_edit", edits=[edit])
                self.assertEqual([gate["at"] for gate in self.part("U1")["gates"]], places)
        self.assertEqual([gate["rotation"] for gate in self.part("U1")["gates"]], [180.0, 0.0])
        changed = {"designator": "U1", "action": "move", "x": 70, "xMm": 63.5, "yMm": 76.2}
        self.assertIn("x and xMm", self.run_verb("sch_edit", edits=[changed])["error"])
        refused = self.run_verb("sch_edit", edits=[{"designator": "U1", "action": "rotate", "degrees": 90}])
        self.assertEqual([one["designator"] for one in refused["failed"][0]["candidates"]], ["U1.A", "U1.P"])
        askew = {"designator": "R1", "action": "rotate", "degrees": 45}
        self.assertEqual(self.refusal("sch_edit", edits=[askew]), "bad_args")

    def test_designators_change_places(self):
        """Each row: new names, and the values of R1, R2 and R3 after them."""
        cases = [
            ({"R1": "R2", "R2": "R1"}, ["22k", "10k", "1k"]),
            ({"R1": "R9", "R2": "R1", "R9": "R2"}, ["10k", "22k", "1k"]),  # the long way
            ({"R1": "R3"}, None),
            ({"R1": "r2"}, None),
            ({"R1": "R7", "R2": "R1"}, ["22k", None, "1k"]),
        ]
        for names, values in cases:
            with self.subTest(names):
                edits = [{"designator": old, "action": "designator", "to": new} for old, new in names.items()]
                if values is None:
                    self.assertEqual(self.refusal("sch_edit", edits=edits), "designator_taken")
                    continue
                self.verb("sch_edit", edits=edits)
                parts = {row["designator"]: row["comment"] for row in self.verb("schematic_data")["components"]}
                self.assertEqual([parts.get(name) for name in ("R1", "R2", "R3")], values)

    def test_a_name_belongs_to_the_part_that_has_it_on_whatever_sheet(self):
        """R3 is on sheet 2, with the value 1k; R1 has 10k."""
        edits = [{"designator": old, "action": "designator", "to": new} for old, new in (("R1", "R3"), ("R3", "R1"))]
        self.verb("sch_edit", edits=edits)
        self.assertEqual([self.part(name)["comment"] for name in ("R1", "R3")], ["1k", "10k"])
        moves = [{"designator": name, "action": "moveBy", "dy": 200} for name in ("R1", "R3")]
        self.assertEqual(self.verb("sch_edit", edits=moves)["applied"], 2)
        self.assertEqual([self.part(name)["yMm"] for name in ("R1", "R3")], [55.88, 55.88])
        self.verb("sch_edit", edits=[edits[0], {"designator": "R3", "action": "delete"}])
        self.assertEqual((self.part("R3")["comment"], self.part("R1")), ("1k", None))

    def test_a_name_that_stays_taken_is_not_given(self):
        """R2 keeps its name since R3 is there, so R1 can't have it. Of two who want a new one, the first gets it."""
        names = [("R2", "R3"), ("R1", "R2"), ("U1", "U7"), ("GND1", "U7")]
        edits = [{"designator": old, "action": "designator", "to": new} for old, new in names]
        answer = self.verb("sch_edit", edits=edits)
        errors = {row["error"] for row in answer["failed"]}
        self.assertEqual((answer["applied"], errors), (1, {"R3 is taken", "R2 is taken", "U7 is taken"}))
        parts = {row["designator"]: row["comment"] for row in self.verb("schematic_data")["components"]}
        self.assertEqual([parts.get(name) for name in ("R1", "R2", "R3")], ["10k", "22k", "1k"])

    def test_labels_go_along_with_their_part(self):
        """So do the far ends of their wires; what leads to another part stays."""
        self.type("NET 'A' (15.24mm 50.8mm) (12.7mm 50.8mm) (12.7mm 58.42mm);")
        self.type("LABEL R90 (12.7mm 55mm) (12.7mm 58.42mm);")
        down, turned = {"action": "moveBy", "dy": -400}, {"action": "rotate", "degrees": 90}
        for action, label, ends in [
            (down, [12.7, 48.26], ["12.7,40.64,12.7,48.26", "12.7,40.64,15.24,40.64"]),
            (turned, [12.7, 33.02], ["12.7,33.02,20.32,33.02", "20.32,33.02,20.32,35.56"]),
        ]:
            self.verb("sch_edit", edits=[{"designator": "R1", **action}])
            items = self.verb("sch_items", kinds=["labels", "wires"])
            self.assertIn(label, [one["at"] for one in items["labels"]])
            self.assertTrue({f"wire:{one}" for one in ends} <= {one["id"] for one in items["wires"]}, items["wires"])
        self.assertEqual((self.net("R1.1"), self.net("R1.2"), self.net("R2.1")), ("A", "MID", "MID"))

    def test_a_part_moves_by_just_the_length_of_its_stub(self):
        """Its pin comes to where the stub ended, or the stub's end to where the pin was. MID gets out of the way."""
        self.type("NET 'A' (15.24mm 50.8mm) (10.16mm 50.8mm) (5.08mm 50.8mm);")
        self.type("LABEL (10.16mm 50.8mm) (5.08mm 50.8mm);")
        for by, far_end in (-200, 0), (200, 5.08), (-400, -5.08):
            self.verb("sch_edit", edits=[{"designator": "R1", "action": "moveBy", "dx": by}])
            items = self.verb("sch_items", kinds=["labels", "wires"])
            self.assertIn([far_end, 50.8], [one["at"] for one in items["labels"]])
            ends = {f"wire:{far_end + 5.08 * n:g},50.8,{far_end + 5.08 * (n + 1):g},50.8" for n in (0, 1)}
            self.assertTrue(ends <= {one["id"] for one in items["wires"]}, items["wires"])
            self.assertEqual((self.net("R1.1"), self.net("R1.2")), ("A", "MID"))

    def test_what_a_part_comes_to_stand_on_is_told(self):
        """The label of OUT ends at (78.74, 76.2)."""
        place = {"x": 3200, "y": 3040}
        lies_on = ["label OUT"]
        self.assertEqual(self.verb("sch_place_part", library="parts", symbol="R", **place)["liesOn"], lies_on)
        self.type("UNDO;")
        aside = {"designator": "R2", "action": "moveBy", "dy": -100}
        self.assertNotIn("liesOn", self.verb("sch_edit", edits=[aside])["results"][0])
        moved = self.verb("sch_edit", edits=[{"designator": "R1", "action": "move", **place}])["results"][0]
        self.assertEqual(moved["liesOn"], ["label OUT", "a wire of MID"])  # which follows it across the sheet

    def test_a_turn_that_would_join_nets_asks_nobody(self):
        self.type("NET 'X' (15.24mm 55.88mm) (25.4mm 55.88mm);")
        start = self.revision()
        edits = [{"designator": "R1", "action": "rotate", "degrees": 90}]
        self.assertIn("would land on another net", self.run_verb("sch_edit", edits=edits)["error"])
        self.assertEqual((self.desk.asked, self.revision()), ([], start))

    def test_a_pin_that_comes_onto_a_wire_is_reported(self):
        edits = [{"designator": "R1", "action": "moveBy", "dx": 2300, "dy": 1000}]  # R1.1 comes to the wire of OUT
        answer = self.verb("sch_edit", edits=edits)
        self.assertEqual(answer["pinsOnOtherNets"], ["R1.1"])

    def test_open_designators_are_numbered_from_the_top(self):
        names = SCHEMATIC.replace('"R2"', '"R??"').replace('"R1"', '"R?"').replace('"R3"', '"R1"').replace("GND1", "R3")
        self.open("open.sch", names.replace('x="20.32" y="50.8"', 'x="20.32" y="48.26"'))
        rows = self.verb("annotate")["renamed"]
        self.assertEqual([(row["from"], row["to"]) for row in rows], [("R??", "R2"), ("R?", "R4")])
        self.assertFalse(self.verb("annotate")["mutated"])

    def test_smashed_texts_go_home(self):
        smashed = """<instance part="R2" gate="G$1" x="40.64" y="50.8" smashed="yes" rot="R90">
<attribute name="NAME" x="60" y="50" size="1.778" layer="95"/>
<attribute name="VALUE" x="43.18" y="48.26" size="1.778" layer="96" rot="R90" align="center"/></instance>"""
        self.open("smashed.sch", SCHEMATIC.replace('<instance part="R2" gate="G$1" x="40.64" y="50.8"/>', smashed))
        answer = self.verb("sch_reset_fields", references=["R1", "R2"])
        self.assertEqual([row["field"] for row in answer["reset"]], ["NAME", "VALUE"])
        self.assertEqual([row["ref"] for row in answer["untouched"]], ["R1", "R1"])
        fields = self.copy().content.findall("sheets/sheet/instances/instance[@part='R2']/attribute")
        places = [(one.get("x"), one.get("y"), one.get("rot")) for one in fields]
        self.assertEqual(places, [("39.37", "48.26", "R90"), ("43.18", "48.26", "R90")])
        self.assertEqual(self.refusal("sch_reset_fields"), "bad_args")
        self.assertEqual(self.refusal("sch_reset_fields", references="R77"), "designator_not_found")

    def test_texts_that_stand_in_each_others_place(self):
        swapped = """<instance part="R2" gate="G$1" x="40.64" y="50.8" smashed="yes">
<attribute name="NAME" x="38.1" y="48.26" size="1.778" layer="95"/>
<attribute name="VALUE" x="38.1" y="52.07" size="1.778" layer="96"/></instance>"""
        self.open("swapped.sch", SCHEMATIC.replace('<instance part="R2" gate="G$1" x="40.64" y="50.8"/>', swapped))
        self.assertEqual(len(self.verb("sch_reset_fields", references="R2")["reset"]), 2)


class Design(PartsTest):
    def test_global_attributes(self):
        self.assertEqual(self.verb("doc_params")["params"], [{"name": "REV", "value": "A"}])
        answer = self.verb("doc_params", set={"rev": "it's B; UNDO", "Pages": 2})
        self.assertEqual(answer["params"], [{"name": "PAGES", "value": "2"}, {"name": "REV", "value": "it's B; UNDO"}])
        self.assertEqual(self.refusal("doc_params", set={"REV": ["B"]}), "bad_args")

    def test_parameters_of_parts(self):
        answer = self.verb("sheet_params", designators="R1, R3", params="mpn=ABC;LCSC=C123")
        rows = [{"sheet": sheet, "designators": [part], "paramsSet": 2} for sheet, part in [(1, "R1"), (2, "R3")]]
        self.assertEqual(answer["sheets"], rows)
        self.assertEqual(self.part("R3")["params"], {"MPN": "ABC", "LCSC": "C123"})

    def test_a_new_sheet(self):
        self.assertEqual(self.refusal("sch_create", sheet=5), "bad_args")
        self.assertEqual(self.refusal("sch_create", title="x"), "unsupported")
        self.assertEqual(self.verb("sch_create", sheet=3)["page"], 3)
        start = self.revision()
        self.type("VALUE 'R1' '1k';")
        text = {"op": "sch_text", "text": "new", "at": [1, 1], "sheet": 4}
        ops = [{"op": "sch_create"}, text, {"op": "sch_create", "sheet": 9}]
        self.assertEqual(self.refusal("sch_batch", ops=ops), "batch_failed")
        self.assertEqual(self.part("R1")["comment"], "1k")
        self.type("UNDO;")
        self.assertEqual(self.revision(), start)

    def test_a_number_is_for_the_parts_own_value_whatever_variant_is_current(self):
        self.open("lite.sch", SCHEMATIC.replace('<variantdef name="lite"', '<variantdef name="lite" current="yes"'))
        for part, is_told in (("R2", True), ("R3", False)):
            given = self.verb("sheet_params", expectDocument="lite", designators=part, params={"LCSC": "C33"})
            self.assertEqual("other values in the assembly variant lite" in given.get("_hint", ""), is_told, given)

    def test_assembly_variants(self):
        alternates = [{"designator": "R2", "value": "33k", "technology": None}]
        row = {"name": "lite", "current": False, "notFitted": ["R1"], "alternates": alternates}
        self.assertEqual(self.verb("variants")["variants"], [row])
        self.assertEqual(self.refusal("variants", name="full"), "not_supported")
        self.open("lite.sch", SCHEMATIC.replace('<variantdef name="lite"', '<variantdef name="lite" current="yes"'))
        self.assertTrue(self.verb("variants")["variants"][0]["current"])
        changed = self.run_verb("sch_edit", edits=[{"designator": "R1", "action": "comment", "text": "1k"}])
        self.assertIn("in place of lite", changed["error"])
        self.open("rated.sch", SCHEMATIC.replace('value="33k"/>', 'technology="1%"/>'))
        rated = {"designator": "R2", "value": None, "technology": "1%", "product": "R1%-0603", "attributes": {}}
        self.assertEqual(self.verb("variants")["variants"][0]["alternates"], [rated])


if __name__ == "__main__":
    unittest.main()
