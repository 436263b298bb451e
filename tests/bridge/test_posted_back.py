"""What answers call a thing can be posted back, and means that very thing."""

import json
import shutil
import unittest
from typing import NamedTuple

from running_program import TOP, ProgramTest


class Kind(NamedTuple):
    names: tuple  # of the arguments under which verbs take it, as answers have it too
    told: tuple  # where answers have its word: (verb, place in the answer)


# Of each kind one thing, which all these places name. Who adds a kind finds the verbs that take it in the catalogue.
KINDS = {
    "part": Kind(
        ("ref", "designator"),
        (
            ("routing_state", "components.0.ref"),
            ("board_summary", "summary.components.0.designator"),
            ("sch_pins", "pins.0.ref"),
        ),
    ),
    "parts": Kind(("refs", "references", "designators"), (("board_bom", "lines.0.designators"),)),
    "net": Kind(("net",), (("routing_state", "tracks.0.net"), ("sch_pins", "pins.0.net"))),
    "library": Kind(("libraryPath", "lbrPath", "library"), (("list_library", "libraryPath"),)),
    "component": Kind(
        ("symbolName", "symbol", "deviceset", "libref", "libReference"),
        (("list_library", "components.0"), ("library_parts", "devicesets.0.name")),
    ),
    "footprint": Kind(
        ("footprint", "footprintName", "packageName", "package", "pattern"),
        (("list_library", "footprints.0"),),
    ),
}

# What verbs need besides.
RESISTOR = {"library": "LIBRARY", "symbol": "RESISTOR"}
COPY = {"from": "R0603", "to": "COPY"}
PADS = {"name": "COPY", "pads": [{"number": "1", "at": [0, 0], "sizeMm": [1, 1]}]}
PATTERN = {"family": "chip", "span": 1.6, "padLength": 0.9, "padWidth": 0.95, "body": {"w": 1.6, "l": 0.8}}
PINS = {"name": "COPY", "pins": "1,A,left,300;2,B,right,300"}
BESIDE = {
    "add_models": {"symbolName": "RESISTOR", "footprint": "R0603"},
    "build_footprint": PADS,
    "clone_symbol": {"from": "RESISTOR", "to": "COPY"},
    "copy_footprint": COPY,
    "create_footprint": PADS,
    "create_symbol": PINS,
    "edit_footprint": {"name": "R0603", "metadata": {"description": "a resistor"}},
    "export_library_part": {"part": "RESISTOR"},
    "find_space": {"near": "J1"},
    "find_symbol": {"query": "R"},
    "footprint_from_land_pattern": {"name": "COPY", **PATTERN},
    "import_part": {"symbolName": "RESISTOR", "params": {"MPN": "X"}},
    "length_tune": {"targetMm": 60},
    "plan_route": {"from": "C1.1", "to": "J1.1"},
    "read_footprint": {"name": "R0603"},
    "read_symbol": {"symbolName": "RESISTOR"},
    "remove_footprint": {"footprintName": "R0603"},
    "remove_symbol": {"symbolName": "RESISTOR"},
    "rename_footprint": COPY,
    "rename_symbol": {"from": "RESISTOR", "to": "COPY"},
    "sch_place_part": RESISTOR,
    "sch_swap_part": {"designator": "C1", **RESISTOR},
    "sch_update_from_library": {"library": "LIBRARY"},
    "set_models": {"symbolName": "RESISTOR", "footprint": "R0603"},
    "set_params": {"symbolName": "RESISTOR", "params": {"MPN": "X"}},
    "set_visibility": {"symbolName": "RESISTOR", "parameter": "MPN", "visible": True},
    "sheet_params": {"params": {"MPN": "X"}},
    "symbol_prims": {"symbolName": "RESISTOR"},
    "xcopy_footprint": {"fromLib": "LIBRARY", "toLib": "LIBRARY", **COPY},
}

# They write, and have no dry run: of boards, test_lists_can_be_posted_back has them. Or they work with windows, models
# or files that aren't here.
LEFT_OUT = {
    *("add_body", "add_symbol_art", "attach_3d_package", "autoroute", "bind_library_3d", "build_board"),
    *("build_library_3d", "capture_library_views", "create_library", "install_library_bundle", "library_views"),
    *("make_3d_package", "make_showcase_project", "make_test_project", "net_classes", "open_lbr"),
    *("plan_library_import", "remove_parts", "remove_pours", "route_net", "set_track_width", "show_3d_package"),
    *("show_attributes", "show_footprint", "show_library", "show_symbol", "swap_footprint", "test_board"),
}

# A component whose products have names of their own: 7805T, 7812T.
REGULATOR = """<eagle version="9.6.2"><drawing><layers/><library><packages><package name="TO220">
<pad name="1" x="0" y="0" drill="1"/></package></packages><symbols><symbol name="REG"><pin name="IN" x="0" y="0"/>
</symbol></symbols><devicesets><deviceset name="78*" prefix="U"><gates><gate name="G" symbol="REG" x="0" y="0"/></gates>
<devices><device name="T" package="TO220"><connects><connect gate="G" pin="IN" pad="1"/></connects>
<technologies><technology name="05"/><technology name="12"/></technologies></device></devices></deviceset></devicesets>
</library></drawing></eagle>"""
PASSING = ("_timing", "roundtripMs")  # what differs each time


class PostedBack(ProgramTest):
    def setUp(self):
        super().setUp()
        for end, verb in (("sch", "open_schematic"), ("brd", "open_board")):
            self.done(verb, filePath=shutil.copy(TOP / f"simulator/samples/charger.{end}", self.folder))
        self.library = str(self.folder / "parts.lbr")
        self.done("footprint_from_land_pattern", libraryPath=self.library, name="R0603", **PATTERN)
        self.done("create_symbol", libraryPath=self.library, **{**PINS, "name": "RESISTOR"})
        self.done("set_models", libraryPath=self.library, symbolName="RESISTOR", footprint="R0603")

    def done(self, verb, **args):
        answer = self.ask(verb, **args)
        self.assertTrue(answer["success"], (verb, args, answer))
        return answer

    def told(self, verb, place):
        """What stands there in the verb's answer."""
        found = self.done(verb, expectDocument="charger", libraryPath=self.library)
        for step in place.split("."):
            found = found[int(step) if step.isdigit() else step]
        return found

    def test_all_verbs_take_all_words(self):
        """Whichever word and name they get, they answer the same."""
        files = (TOP / "catalog").glob("*.json")
        catalogue = [verb for file in files for verb in json.loads(file.read_text()).get("verbs", [])]
        for kind, (names, told) in KINDS.items():
            words = [self.told(*place) for place in told]
            for entry in catalogue:
                verb, own = entry["name"].removeprefix("fusion_"), [name for name in names if name in entry["input"]]
                if own and verb not in LEFT_OUT:
                    with self.subTest(f"{verb} takes a {kind}"):
                        self.check(verb, entry["input"], own[0], names, words)

    def check(self, verb, arguments, own, names, words):
        about = arguments[own]
        first_name = about.get("sameAs", own) if isinstance(about, dict) else own
        beside = {name: self.library if value == "LIBRARY" else value for name, value in BESIDE.get(verb, {}).items()}
        more = {"expectDocument": "charger", "libraryPath": self.library, "dryRun": True}
        beside = {name: value for name, value in more.items() if name in arguments} | beside
        beside = {name: value for name, value in beside.items() if name not in (first_name, *names)}
        answers = [self.answer(verb, beside, {own: word}) for word in words]
        answers += [self.answer(verb, beside, {name: words[0]}) for name in names if name != own]
        self.assertNotIn("required", answers[0].get("error") or "", "BESIDE lacks what the verb needs")
        for answer in answers:
            self.assertEqual(answer, answers[0])

    def answer(self, verb, beside, thing):
        answer = self.ask(verb, **beside, **thing)
        return {name: value for name, value in answer.items() if name not in PASSING}

    def test_all_verbs_take_all_words_for_a_product(self):
        library = self.folder / "regulators.lbr"
        library.write_text(REGULATOR)
        listed = self.done("library_parts", libraryPath=str(library))["devicesets"][0]["variants"][1]
        placing = {"expectDocument": "charger", "library": str(library), "symbol": "78*"}
        asked = self.ask("sch_place_part", **placing)["candidates"][1]
        self.done("sch_place_part", **placing, designator="A1", device=asked["device"], x=5000, y=5000)
        placed = self.done("schematic_data", expectDocument="charger")["components"][0]
        words = [listed["product"], listed["fullName"], asked["device"], placed["product"]]
        cases = {
            "sch_place_part": placing,
            "sch_swap_part": {**placing, "designator": "C1"},
            "set_params": {"libraryPath": str(library), "symbolName": "78*", "params": {"MPN": "X"}},
        }
        for verb, beside in cases.items():
            with self.subTest(verb):
                answers = [self.answer(verb, {**beside, "dryRun": True}, {"device": word}) for word in words]
                answers.append(self.answer(verb, {**beside, "dryRun": True}, {"product": words[0]}))
                self.assertTrue(answers[0]["success"], answers[0])
                for answer in answers:
                    self.assertEqual(answer, answers[0])
        rows = self.done("electronics_query", expectDocument="charger", entity="Instance")["items"]
        row = next(row for row in rows if row["name"] == "A1")
        again = self.done("sch_place_part", **{**row, **placing, "designator": "A2", "dryRun": True})
        self.assertEqual((again["device"], again["footprint"], again["atMil"]), ("7812T", "TO220", [5000, 5000]))
        copy = self.done("sch_place_part", **{**placed, "designator": "A2", "dryRun": True})  # names no document
        self.assertEqual(copy["device"], "7812T")

    def test_rows_of_libraries_are_taken_whole(self):
        library = {"libraryPath": self.library}
        listed = self.done("library_parts", **library)["devicesets"][0]
        components = [
            self.done("find_symbol", **library, query="RESISTOR")["best"],
            {**listed, **library},
            {**listed["variants"][0], **library},
            self.done("read_symbol", **library, symbolName="RESISTOR"),
        ]
        self.done("copy_footprint", **library, **{**COPY, "to": "FREE"})
        footprints = [
            self.done("find_symbol", **library, query="FREE", kind="footprint")["best"],
            self.done("read_footprint", **library, name="FREE"),
        ]
        placing = {"expectDocument": "charger", "designator": "R77"}
        cases = [
            (components, {"clone_symbol": {"to": "COPY"}, "remove_symbol": {}, "sch_place_part": placing}),
            (footprints, {"add_models": {"symbolName": "RESISTOR"}, "copy_footprint": {"to": "COPY"}}),
            (footprints, {"remove_footprint": {}, "xcopy_footprint": {"toLib": "other.lbr"}}),
        ]
        for rows, verbs in cases:
            for verb, more in verbs.items():
                with self.subTest(verb):
                    answers = [self.answer(verb, {**row, **more, "dryRun": True}, {}) for row in rows]
                    self.assertTrue(answers[0]["success"], answers[0])
                    for answer in answers:
                        self.assertEqual({**answer, "ignoredArguments": answers[0]["ignoredArguments"]}, answers[0])

    def test_checks_take_layers_and_pads(self):
        """By all that answers call them: F.Cu, 1 and Top; a pad's label, a route's stop, and a row of a list."""
        layers = [self.told("routing_state", f"tracks.0.{name}") for name in ("layer", "layerId")]
        layers += [self.told("impedance", "layers.0.layer"), self.told("layer_stack", "layers.0")]
        pad = self.told("routing_state", "pads.0")
        pads = [pad["key"], {"pad": pad["key"]}, pad]
        route = {"net": pad["net"], "from": pad["key"], "to": "J1.1"}
        pair = {"pos": "SW1", "neg": "SW2", "width": 0.2, "gap": 0.2, "to": {"pos": "L1.1", "neg": "L1.2"}}
        begin = [{"pos": label, "neg": "U1.3"} for label in ("U1.2", {"pad": "U1.2"}, {"key": "U1.2"})]
        cases = [
            ("impedance", {}, "layers", [[layer] for layer in layers]),
            ("board_dxf", {}, "layers", [[layer] for layer in layers]),
            ("export_board_image", {"outputPath": str(self.folder / "top.png")}, "layers", [[one] for one in layers]),
            ("plan_route", route, "layers", [[layer] for layer in layers]),
            ("route_pair", {**pair, "from": begin[0]}, "layer", layers),
            ("plan_route", route, "from", pads),
            ("route_pair", pair, "from", begin),
            ("thermal_vias", {"ref": pad["ref"], "dryRun": True}, "pad", pads),
        ]
        for verb, beside, name, words in cases:
            with self.subTest(f"{verb} {name}"):
                answers = [self.answer(verb, {"expectDocument": "charger"}, {**beside, name: word}) for word in words]
                self.assertNotIn(answers[0].get("errorCode"), ("bad_args", "no_such_pad"))
                for answer in answers:
                    self.assertEqual(answer, answers[0])

    def test_the_schematic_takes_its_rows(self):
        """Each edit plans the same, whether it gets a word or the row that lists the thing."""
        pin, other = self.told("sch_pins", "pins.0"), self.told("sch_pins", "pins.3")
        label, wire = f"{pin['ref']}.{pin['pin']}", self.told("sch_items", "wires.0")
        connection = {"designator": pin["ref"], "pin": pin["pin"], "net": pin["net"]}
        reviewed = {"pin": label, "name": pin["name"], "net": pin["net"]}
        turned = {"text": "5 V", "at": [10, 10]}
        cases = [
            ("sch_connect", "connections", [[connection], [pin], [reviewed]]),
            ("sch_connect_pins", "pairs", [[{"from": one, "to": other}] for one in (label, pin)]),
            ("sch_delete_wire", "wires", [wire["id"], [wire["id"]], [wire]]),
            ("sch_split_wire", "id", [wire["id"], wire]),
            ("sch_text", "texts", [[{**turned, "angle": 90}], [{**turned, "rotation": 90.0}]]),
        ]
        for verb, argument, words in cases:
            with self.subTest(verb):
                plans = [self.done(verb, expectDocument="charger", dryRun=True, **{argument: word}) for word in words]
                for plan in plans:
                    self.assertEqual(plan["commands"], plans[0]["commands"])

    def test_lists_can_be_posted_back(self):
        """Whole, as they were told, to the verbs that make such things: these find them there, and change nothing."""
        corners = [[1, 1], [6, 1], [6, 4]]
        pour = {"net": "GND", "layer": "B.Cu", "points": corners, "removeDead": False}
        self.done("apply_pours", expectDocument="charger", pours=[pour])
        cases = [
            ("a via", "routing_state", "vias.0", "place_vias", "vias"),
            ("a pour", "pour_state", "zones.0", "apply_pours", "pours"),
            ("a part", "routing_state", "components.0", "move_parts", "parts"),
            ("a part of the summary", "board_summary", "summary.components.0", "move_parts", "parts"),
            ("a part's label", "silk_state", "components.0", "apply_silkscreen", "names"),
        ]
        for kind, verb, place, taker, argument in cases:
            with self.subTest(kind):
                before = self.told(verb, place)
                self.done(taker, expectDocument="charger", **{argument: [before]})
                after = self.told(verb, place)
                self.assertEqual({**after, "smashed": None}, {**before, "smashed": None})
        track = self.told("routing_state", "tracks.0")
        pads = [pad for pad in self.told("routing_state", "pads") if pad["net"] == track["net"]]
        path = {"net": track["net"], "layer": track["layer"], "paths": [[pads[0], pads[0]["key"]]]}
        self.assertEqual(self.done("route_net", expectDocument="charger", **path)["tracks"], 0)
        count = self.told("routing_state", "counts.tracks")
        self.assertEqual(self.done("remove_items", expectDocument="charger", tracks=[track])["removed"], 1)
        self.assertEqual(self.told("routing_state", "counts.tracks"), count - 1)


if __name__ == "__main__":
    unittest.main()
