"""The check engine's input, made from EAGLE boards of a few lines."""

import math
import unittest

import surroundings  # noqa: F401
from brd_to_input import Board

from zurn_bridge import board_geometry


def wires(*ends, layer=20):
    """Lines of (x1, y1, x2, y2) each; without another layer, on that of the board's edge."""
    line = '<wire x1="{}" y1="{}" x2="{}" y2="{}" width="0" layer="{}"/>'
    return "".join(line.format(*one, layer) for one in ends)


def box(x0, y0, x1, y1, layer=20):
    return wires((x0, y0, x1, y0), (x1, y0, x1, y1), (x1, y1, x0, y1), (x0, y1, x0, y0), layer=layer)


def polygon(*corners, more=""):
    vertices = "".join(f'<vertex x="{x}" y="{y}"/>' for x, y in corners)
    return f'<polygon width="0" layer="1"{more}>{vertices}</polygon>'


# In no order, and not all in one direction.
SQUARE = wires((0, 0, 20, 0), (20, 10, 20, 0), (20, 10, 0, 10), (0, 0, 0, 10))
PAD = '<smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/>'


def board(package="", element="", signals="", plain=SQUARE, rules="", classes=""):
    """The input of a board with one part U1, whose package is P."""
    return Board(
        f"""<eagle><drawing><layers><layer number="1" name="Top"/></layers><board><plain>{plain}</plain>
        <libraries><library name="L"><packages><package name="P">{package}</package></packages></library>
        </libraries><classes>{classes}</classes>
        <designrules><param name="layerSetup" value="(1+2*15+16)"/>{rules}</designrules>
        <elements><element name="U1" library="L" package="P" value="V" {element}/></elements>
        <signals>{signals}</signals></board></drawing></eagle>"""
    ).check_inputs()


def pad_of(**arguments):
    return board(**arguments)["board"]["pads"][0]


class Pads(unittest.TestCase):
    def test_stand_where_their_part_puts_them(self):
        smd = '<smd name="1" x="2" y="1" dx="1" dy="0.5" layer="1" rot="R30"/>'
        cases = {
            "": ([2, 1], 30, "F.Cu"),
            'x="10" y="5" rot="R90"': ([9, 7], 120, "F.Cu"),
            'x="10" y="5" rot="MR0"': ([8, 6], 330, "B.Cu"),
            'x="10" y="5" rot="MR90"': ([11, 7], 240, "B.Cu"),
            'x="10" y="5" rot="SR180"': ([8, 4], 210, "F.Cu"),
        }
        for element, (at, rotation, layer) in cases.items():
            with self.subTest(element):
                pad = pad_of(package=smd, element=element)
                self.assertEqual([pad["x"], pad["y"]], at)
                self.assertEqual((pad["rotation"], pad["layer"]), (rotation, layer))

    def test_have_the_slot_that_is_milled_round_their_hole(self):
        slot = box(0, 1, 4, 3, layer=46)
        pads = [f'<pad name="{x}" x="{x}" y="2" drill="1" diameter="5"/>' for x in (2, 9)]
        found = board(package="".join(pads) + slot, element='x="10" y="5" rot="R90"')["board"]["pads"]
        self.assertEqual(sorted(found[0]["slot"]), [[7, 5], [7, 9], [9, 5], [9, 9]])
        self.assertNotIn("slot", found[1])

    def test_have_the_copper_that_the_rules_give_them(self):
        rules = '<param name="rvPadTop" value="0.25"/><param name="rlMinPadTop" value="10mil"/>'
        cases = {
            'drill="1"': (1.508, 1.508, "round", 0),
            'drill="1" diameter="2"': (2, 2, "round", 0),
            'drill="1" diameter="1.2"': (1.508, 1.508, "round", 0),
            'drill="1" diameter="2" shape="square"': (2, 2, "rect", 0),
            'drill="1" diameter="2" shape="long"': (4, 2, "round", 0),
            'drill="1" diameter="2" shape="offset"': (4, 2, "round", 1),
        }
        for pad, (width, height, shape, offset) in cases.items():
            with self.subTest(pad):
                record = pad_of(package=f'<pad name="1" x="0" y="0" {pad}/>', rules=rules)
                self.assertEqual((record["sizeX"], record["sizeY"], record["shape"]), (width, height, shape))
                self.assertEqual((record["x"], record["at"], record["layer"]), (offset, [0, 0], "*.Cu"))

    def test_take_the_shape_that_is_drawn_over_them(self):
        def drawn(half):
            return PAD + polygon((-half, -half), (half, -half), (half, half), (-half, half))

        signal = '<signal name="A"><contactref element="U1" pad="1"/></signal>'
        larger = board(package=drawn(2), signals=signal)["board"]
        self.assertEqual(larger["pads"][0]["copperPoints"], [[-2, -2], [2, -2], [2, 2], [-2, 2]])
        self.assertEqual(larger["polygons"], [])
        smaller = board(package=drawn(0.2), signals=signal)["board"]
        self.assertNotIn("copperPoints", smaller["pads"][0])
        self.assertEqual([(p["net"], p["kind"]) for p in smaller["polygons"]], [("A", "copper")])

    def test_are_no_larger_for_what_runs_round_them(self):
        ring = '<circle x="0" y="0" radius="3" width="0.2" layer="1"/>'
        cutout = polygon((-3, -3), (3, -3), (3, 3), (-3, 3), more=' pour="cutout"')
        for drawn in (ring, cutout):
            with self.subTest(drawn):
                self.assertNotIn("copperPoints", pad_of(package=PAD + drawn))

    def test_that_go_through_have_what_is_drawn_on_one_layer_there_only(self):
        package = '<pad name="1" x="0" y="0" drill="1"/>' + polygon((-3, -3), (3, -3), (3, 3), (-3, 3))
        found = board(package=package, signals='<signal name="A"><contactref element="U1" pad="1"/></signal>')["board"]
        self.assertNotIn("copperPoints", found["pads"][0])
        self.assertEqual([(p["net"], p["layer"], p["kind"]) for p in found["polygons"]], [("A", "F.Cu", "copper")])

    def test_of_no_part_are_mounting_holes(self):
        hole = '<hole x="3" y="3" drill="3.2"/>'
        for arguments in ({"plain": SQUARE + hole}, {"package": hole}):
            pad = pad_of(**arguments)
            self.assertEqual((pad["ref"], pad["drill"], pad["x"]), ("", 3.2, 3))
        with_pads = board(package=hole + PAD)["board"]
        self.assertEqual([p["ref"] for p in with_pads["pads"]], ["U1"], "a part's own hole is no mounting hole")
        self.assertEqual(with_pads["holes"], [{"x": 3, "y": 3, "drill": 3.2, "ref": "U1"}])


class DrawnBodies(unittest.TestCase):
    def test_are_no_marks(self):
        row = "".join(f'<pad name="{i}" x="{5 * i}" y="0" drill="1.3"/>' for i in (1, 2))
        cases = {
            "the body on the other layer": box(2, -3, 13, 4, layer=21) + box(7, 3, 7.5, 3.5, layer=51),
            "the body beside the mark": box(2, -3, 13, 4, layer=51) + box(7, 3, 7.5, 3.5, layer=51),
        }
        for name, drawing in cases.items():
            with self.subTest(name):
                bodies = board(package=row + drawing)["board"]["drawnBodies"]
                self.assertEqual([sorted(body["points"]) for body in bodies], [[[2, -3], [2, 4], [13, -3], [13, 4]]])


class Copper(unittest.TestCase):
    def test_is_read_layer_by_layer(self):
        wire = '<wire x1="0" y1="0" x2="4" y2="0" width="0.2" layer="{}" {}/>'
        signals = (
            '<signal name="A">'
            + wire.format(15, "")
            + wire.format(19, "")
            + wire.format(1, 'curve="180"')
            + '<via x="1" y="1" extent="1-16" drill="0.3"/>'
            + '<polygon width="0.1" layer="2" pour="cutout"><vertex x="0" y="0"/></polygon></signal>'
        )
        model = board(signals=signals)["board"]
        self.assertEqual([(t["layer"], t["layerId"], t["net"]) for t in model["tracks"]], [("In2.Cu", 15, "A")])
        self.assertEqual(model["copperLayers"], ["F.Cu", "In1.Cu", "In2.Cu", "B.Cu"])
        arc = model["arcs"][0]
        self.assertEqual((arc["center"], arc["radius"]), ({"x": 2, "y": 0}, 2))
        self.assertEqual((arc["startAngle"], arc["endAngle"]), (180, 0), "below the chord, from left to right")
        self.assertEqual((model["vias"][0]["layers"], model["vias"][0]["size"]), (["F.Cu", "B.Cu"], 0.808))
        self.assertEqual(model["polygons"], [], "a cutout is no copper")

    def test_drawn_by_a_package_or_on_the_board_counts_too(self):
        antenna = '<wire x1="0" y1="0" x2="5" y2="0" width="0.3" layer="1"/>'
        ring = '<circle x="9" y="9" radius="1" width="{}" layer="16"/>'
        signals = '<signal name="RF"><contactref element="U1" pad="1"/></signal>'
        model = board(package=PAD + antenna, plain=ring.format(0.2) + ring.format(0), signals=signals)["board"]
        self.assertEqual([(t["net"], t["width"]) for t in model["tracks"]], [("", 2), ("RF", 0.3)])
        self.assertEqual([(a["startAngle"], a["endAngle"], a["layer"]) for a in model["arcs"]], [(0, 360, "B.Cu")])

    def test_drawn_by_a_package_belongs_to_the_pad_that_it_hangs_on(self):
        pad = '<smd name="1" x="0" y="0" dx="4" dy="1" layer="1"/>'
        across = '<rectangle x1="-0.5" y1="-3" x2="0.5" y2="3" layer="1"/>'  # no corner of one lies in the other
        further = '<wire x1="0" y1="2.5" x2="0" y2="6" width="0.3" layer="1"/>'
        apart = '<wire x1="9" y1="0" x2="9" y2="6" width="0.3" layer="1"/>'
        signals = '<signal name="RF"><contactref element="U1" pad="1"/></signal>'
        model = board(package=pad + apart + further + across, signals=signals)["board"]
        self.assertEqual([(t["net"], t["ref"]) for t in model["tracks"]], [("", "U1"), ("RF", "U1")])
        self.assertEqual([(p["net"], p["kind"], p["ref"]) for p in model["polygons"]], [("RF", "copper", "U1")])

    def test_areas_with_curved_sides_and_turned_ones(self):
        triangle = '<polygon width="0" layer="1"><vertex x="2" y="2" curve="{}"/><vertex x="6" y="2"/>'
        triangle += '<vertex x="4" y="6"/></polygon>'
        cases = [
            ("a side that curves out", triangle.format(180), [2, 0, 6, 6], 8 + 2 * math.pi),
            ("a side that curves in", triangle.format(-180), [2, 2, 6, 6], 8 - 2 * math.pi),
            ("turned", '<rectangle x1="2" y1="2" x2="6" y2="4" layer="1" rot="R90"/>', [3, 1, 5, 5], 8),
        ]
        for name, shape, box, size in cases:
            with self.subTest(name):
                points = board(signals=f'<signal name="A">{shape}</signal>')["board"]["polygons"][0]["points"]
                self.assertEqual(board_geometry.bounds(points), box)
                self.assertAlmostEqual(board_geometry.area(points), size, delta=0.01)

    def test_a_loose_rectangle_is_no_pour(self):
        loose = '<rectangle x1="1" y1="1" x2="3" y2="2" layer="1"/>'
        self.assertEqual([p["kind"] for p in board(plain=SQUARE + loose)["board"]["polygons"]], ["copper"])


class Outline(unittest.TestCase):
    def test_joins_lines_drawn_in_any_order(self):
        model = board()["board"]
        self.assertEqual(model["outline"], [[0, 0], [20, 0], [20, 10], [0, 10]])
        self.assertEqual((model["outlineClosed"], model["outlineProblem"]), (True, None))

    def test_tells_the_edge_from_cutouts_and_leftovers(self):
        spur = '<wire x1="20" y1="10" x2="25" y2="10" width="0.5" layer="20"/>'
        hole = '<circle x="5" y="5" radius="2" width="0" layer="20"/>'
        repeated = SQUARE + SQUARE
        model = board(plain=hole + spur + repeated)["board"]
        self.assertEqual(len(model["outlineEdges"]), 4)
        self.assertEqual(len(model["outlineCutouts"]), 1)
        self.assertEqual(model["outlineProblem"], "1 line(s) of the dimension layer end in nothing")
        loose = {"points": [[20, 10], [25, 10]], "width": 0.5}
        self.assertIn(loose, model["outlineLines"])
        self.assertEqual([line["width"] for line in model["looseLines"]], [0.5])

    def test_a_filled_area_is_cut_out(self):
        corners = "".join(f'<vertex x="{x}" y="{y}"/>' for x, y in ((8, 3), (12, 3), (12, 7), (8, 7)))
        for area in (
            '<rectangle x1="8" y1="3" x2="12" y2="7" layer="{}"/>',
            f'<polygon width="0" layer="{{}}">{corners}</polygon>',
        ):
            model = board(plain=SQUARE + area.format(20) + area.format(46) + area.format(21))["board"]
            self.assertEqual((model["outlineClosed"], model["outlineProblem"]), (True, None))
            self.assertEqual(model["outlineCutouts"], [[[8, 3], [12, 3], [12, 7], [8, 7]]])
            self.assertEqual(len(model["milledLines"]), 4)

    def test_gives_arcs_with_their_direction(self):
        arc = '<wire x1="20" y1="10" x2="0" y2="10" width="0" layer="20" curve="{}"/>'
        straight = SQUARE.replace('x1="20" y1="10" x2="0" y2="10"', 'x1="0" y1="0" x2="0" y2="0"')
        of_part = {"package": arc.format(180), "element": 'x="20" rot="MR0"'}
        cases = [
            ("to the left", {"plain": straight + arc.format(180)}, 20),
            ("to the right", {"plain": straight + arc.format(-180)}, 0),
            ("of a part at the bottom", {"plain": straight, **of_part}, 20),
        ]
        for name, drawn, top in cases:
            with self.subTest(name):
                edge = next(e for e in board(**drawn)["board"]["outlineEdges"] if e["kind"] == "arc")
                middle = math.radians(edge["angle1"] + (edge["angle2"] - edge["angle1"]) % 360 / 2)
                self.assertAlmostEqual(edge["center"][1] + edge["radius"] * math.sin(middle), top)

    def test_says_when_it_does_not_close(self):
        model = board(plain=SQUARE.rsplit("<", 1)[0])["board"]
        self.assertEqual((model["outlineClosed"], model["outlineCutouts"]), (False, []))
        ends = "the lines of the dimension layer do not close: they end at (0, 10) and (0, 0)"
        self.assertEqual(model["outlineProblem"], ends)

    def test_a_window_is_not_taken_for_the_board(self):
        window = '<circle x="10" y="5" radius="3" width="0" layer="20"/>'
        for gap, closed in ((0.05, False), (0.005, True)):
            edge = SQUARE.replace('x1="0" y1="0" x2="0"', f'x1="0" y1="{gap}" x2="0"')
            model = board(plain=edge + window)["board"]
            self.assertEqual(model["outlineClosed"], closed)
            if not closed:
                self.assertIn("they end at (0, 0.05) and (0, 0)", model["outlineProblem"])

    def test_boards_side_by_side_are_not_one(self):
        for name, x, closed in (("apart", 30, False), ("at its edge", 20, False), ("a window", 10, True)):
            with self.subTest(name):
                model = board(plain=SQUARE + box(x, 2, x + 5, 8))["board"]
                self.assertEqual((model["outlineClosed"], not model["outlineProblem"]), (closed, closed))

    def test_a_line_round_all_parts_is_no_cutout(self):
        for x0, y0, x1, y1 in ((-5, -5, 25, 15), (4, 3, 25, 14)):  # round the board, and a larger one across it
            with self.subTest(x0):
                model = board(plain=SQUARE + box(x0, y0, x1, y1), package=PAD, element='x="9" y="5"')["board"]
                self.assertFalse(model["outlineClosed"])
                both = f"one from ({x0}, {y0}) to ({x1}, {y1}), one from (0, 0) to (20, 10)"
                self.assertIn(both, model["outlineProblem"])

    def test_a_new_edge_over_the_old_one_is_not_closed(self):
        cases = [
            ("larger", box(0, 0, 30, 15), True),
            ("smaller", box(0, 0, 12, 10), True),
            ("three new sides", wires((0, 0, 30, 0), (30, 0, 30, 10), (30, 10, 20, 10)), True),
            ("a V-cut from a corner", wires((0, 0, 0, 13)), False),
        ]
        for name, drawn, over in cases:
            with self.subTest(name):
                model = board(plain=SQUARE + drawn)["board"]
                self.assertEqual(model["outlineClosed"], not over)
                self.assertEqual("two lines over each other, from (0, 0)" in model["outlineProblem"], over)

    def test_the_slot_of_a_part_beside_the_board_is_no_board(self):
        slot = '<circle x="0" y="3" radius="1" layer="20"/>'
        self.assertTrue(board(package=PAD + slot, element='x="-9" y="5"')["board"]["outlineClosed"])

    def test_boards_with_a_common_edge_are_one_outline(self):
        neighbour = wires((20, 0, 40, 0), (40, 0, 40, 10), (40, 10, 20, 10))
        cuts = [
            ("between two boards", neighbour + wires((20, 0, 20, 10)), 40, 1),
            ("over the edge", wires((10, -3, 10, 13)), 20, 1),
            ("two over the edge", wires((10, -3, 10, 13), (15, -3, 15, 13)), 20, 2),
        ]
        for name, drawn, width, loose in cuts:
            with self.subTest(name):
                model = board(plain=SQUARE + drawn)["board"]
                self.assertTrue(model["outlineClosed"])
                xs, ys = zip(*model["outline"])
                self.assertEqual((min(xs), max(xs), min(ys), max(ys)), (0, width, 0, 10))
                self.assertEqual(model["outlineCutouts"], [])
                self.assertEqual(model["outlineProblem"], f"{loose} line(s) of the dimension layer end in nothing")


class Companions(unittest.TestCase):
    def test_stack_follows_the_layer_setup(self):
        rules = '<param name="mtCopper" value="0.035mm 0.018mm"/><param name="mtIsolate" value="0.2mm 1mm 8mil"/>'
        stack = board(rules=rules)["stack"]
        self.assertEqual(stack["copperLayers"], 4)
        self.assertEqual([layer["copperUm"] for layer in stack["layers"]], [35, 18, None, None])
        self.assertEqual([layer.get("dielectricUm") for layer in stack["layers"]], [200, 1000, 203.2, None])
        self.assertEqual((stack["layers"][0]["name"], stack["totalUm"]), ("Top", None))
        self.assertEqual(board(rules=rules.replace("0.018mm", "0.018mm 0 0"))["stack"]["totalUm"], 1456.2)

    def test_whole_lists_of_thicknesses_go_by_layer_number(self):
        copper = " ".join(["0.07mm", "0.018mm", *["0.035mm"] * 12, "0.018mm", "0.07mm"])
        isolation = " ".join(["0.1mm", "1.2mm", *["0.2mm"] * 12, "0.1mm"])
        rules = f'<param name="mtCopper" value="{copper}"/><param name="mtIsolate" value="{isolation}"/>'
        layers = board(rules=rules)["stack"]["layers"]
        self.assertEqual([layer["copperUm"] for layer in layers], [70, 18, 18, 70])
        self.assertEqual([layer.get("dielectricUm") for layer in layers], [100, 1200, 100, None])

    def test_a_list_that_nobody_touched_tells_no_thickness(self):
        rules = f'<param name="mtIsolate" value="1.5mm{" 0.15mm 0.2mm" * 7}"/>'
        self.assertEqual([layer.get("dielectricUm") for layer in board(rules=rules)["stack"]["layers"]], [None] * 4)

    def test_texts_in_copper_take_room(self):
        texts = '<text x="9" y="2" size="1" layer="16" rot="MR0">v17</text>'
        texts += '<text x="1" y="1" size="1" layer="21">A</text>'
        self.assertEqual(
            board(plain=SQUARE + texts)["board"]["copperTexts"],
            [
                {
                    "layer": "B.Cu",
                    "text": "v17",
                    "points": [[9, 2], [6, 2], [6, 3], [9, 3]],
                    "letters": [[[9, 2.25], [6.6, 2.25], [6.6, 2.6], [9, 2.6]]],
                }
            ],
        )

    def test_rules_speak_of_clearance_vias_and_widths(self):
        rules = (
            '<param name="mdWireWire" value="6mil"/><param name="msDrill" value="0.3mm"/>'
            '<param name="msWidth" value="0.1mm"/><param name="mdCopperDimension" value="0.4mm"/>'
        )
        net_class = '<class number="1" name="HV"><clearance class="1" value="0.5"/></class>'
        inputs = board(rules=rules, classes=net_class)
        kinds = {rule["kind"]: rule for rule in inputs["rules"]["rules"]}
        self.assertEqual(inputs["rules"]["rules"][0]["clearanceMm"], 0.1524)
        self.assertEqual(kinds["clearance"]["scope1"], "HV")
        self.assertEqual((kinds["via"]["drillMm"], kinds["width"]["minMm"]), (0.3, 0.1))
        self.assertEqual(inputs["routeLimits"], {"clearanceMm": 0.5, "edgeClearanceMm": 0.4})
        self.assertEqual(inputs["rules"]["edgeMm"], 0.4)

    def test_a_class_keeps_its_distance_from_all_unless_it_tells_them_apart(self):
        wide = '<class number="0"/><class number="1" name="HV"><clearance class="1" value="0.5"/></class>'
        apart = '<class number="2" name="X"><clearance class="0" value="0.2"/><clearance class="1" value="8"/></class>'
        table = board(classes=wide + apart)["rules"]["classes"]
        self.assertEqual([row["apartMm"] for row in table], [[0, 0.5, 0.2], [0.5, 0.5, 8], [0.2, 8, 0]])

    def test_silk_knows_where_labels_stand(self):
        text = '<text x="1" y="2" size="1" layer="25" align="center">&gt;NAME</text>'
        outline = '<wire x1="-1" y1="-1" x2="1" y2="1" width="0.1" layer="21"/>'
        part = board(package=text + outline, element='x="5" y="5"')["silk"]["components"][0]
        self.assertEqual(part["body"], [4, 4, 6, 6])
        self.assertEqual((part["name"]["x"], part["name"]["y"]), (5.2, 6.5), "as if aligned at its lower left")
        self.assertEqual(part["name"]["box"], [5.2, 6.5, 6.8, 7.5])
        below = board(package=text, element='x="5" y="5" rot="MR90"')["silk"]["components"][0]
        self.assertEqual((below["name"]["side"], below["name"]["box"]), ("bottom", [6.5, 5.2, 7.5, 6.8]))
        self.assertTrue(part["name"]["shown"])
        self.assertFalse(part["comment"]["shown"])

    def test_loose_silk_outside_the_board_is_listed(self):
        cases = {  # the board reaches from 0 to 20 and 10
            '<wire x1="-5" y1="2" x2="-1" y2="4" width="0.1" layer="21"/>': True,
            '<wire x1="-5" y1="2" x2="1" y2="4" width="0.1" layer="21"/>': False,
            '<wire x1="-5" y1="5" x2="25" y2="5" width="0.1" layer="21"/>': False,
            '<circle x="22" y="5" radius="1" width="0.1" layer="22"/>': True,
            '<circle x="22" y="5" radius="3" width="0.1" layer="22"/>': False,
            '<text x="5" y="11" size="1" layer="21">A &lt;draft></text>': True,
            '<text x="5" y="11" size="1" layer="51">documentation</text>': False,
            '<rectangle x1="21" y1="11" x2="22" y2="12" layer="21"/>': True,
        }
        for shape, is_outside in cases.items():
            with self.subTest(shape):
                self.assertEqual(len(board(plain=SQUARE + shape)["silk"]["outsideBoard"]), is_outside)
        self.assertIsNone(board(plain="")["silk"]["outsideBoard"])

    def test_which_footprints_are_soldered(self):
        paste, bare = '<smd name="1" layer="1"/>', '<smd name="2" layer="1" cream="no"/>'
        jumper = "".join(f'<smd name="{x}" x="{x}" y="0" dx="0.6" dy="1.2" layer="1" cream="no"/>' for x in (-0.4, 0.4))
        jumper += '<rectangle x1="{}" y1="-0.5" x2="0.5" y2="0.5" layer="31"/>'
        for name, package, soldered in (
            ("a chip", paste + bare, True),
            ("a chip that draws its stencil", bare + '<rectangle x1="0" y1="0" x2="1" y2="1" layer="31"/>', True),
            ("a fiducial or test pad", bare, False),
            ("a solder jumper that paste closes", jumper.format(-0.5), False),
            ("a part that draws the paste of one end", jumper.format(0.2), True),
            ("a card's edge with holes for its screw", bare + '<pad name="3" x="0" y="0" drill="2.6"/>', False),
            ("a plug", '<pad name="1" x="0" y="0" drill="1"/><pad name="2" x="3" y="0" drill="1"/>', True),
            ("a wire's hole", '<pad name="1" x="0" y="0" drill="1"/>', True),
            ("a screw's hole", '<pad name="1" x="0" y="0" drill="2.5"/>', False),
        ):
            with self.subTest(name):
                self.assertEqual(board(package)["board"]["components"][0].get("soldered", True), soldered)

    def test_revision_changes_with_copper_only(self):
        wire = '<signal name="A"><wire x1="0" y1="0" x2="4" y2="0" width="{}" layer="1"/></signal>'
        silk = '<wire x1="0" y1="0" x2="4" y2="0" width="0.1" layer="21"/>'
        first = board(signals=wire.format(0.2))["board"]["revision"]
        self.assertEqual(board(signals=wire.format(0.2), plain=SQUARE + silk)["board"]["revision"], first)
        self.assertNotEqual(board(signals=wire.format(0.3))["board"]["revision"], first)


if __name__ == "__main__":
    unittest.main()
