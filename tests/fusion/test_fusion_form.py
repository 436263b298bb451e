"""Designs as Fusion itself writes them, read and changed."""

import unittest

from board_support import BoardTest

from brd_to_input import Board
from zurn_bridge.eagle_form import parse


def ring(tag, x0, y0, x1, y1, closed=True):
    corners = [(x0, y0), (x1, y0), (x1, y1), (x0, y1), *[(x0, y0)] * closed]
    return f"<{tag}>" + "".join(f'<vertex x="{x}" y="{y}"/>' for x, y in corners) + f"</{tag}>"


def drawn(*box):
    return ring("polygonoutlineobjects", *box, closed=False)


def shape(*box):
    return drawn(*box) + ring("polygonoutlinesegments", *box)


def layerdef(kind, layer, thickness, more=""):
    return f'<layerdef type="{kind}" layer="{layer}"><material thickness="{thickness}mm" {more}/></layerdef>'


LAYERS = {1: "Top", 2: "GND", 16: "Route16", 17: "Pads", 18: "Vias", 19: "Unrouted", 20: "Dimension", 21: "tPlace"}
LAYERS |= {22: "bPlace", 26: "bNames", 303: "Power", 304: "Bottom"}
EDGES = ((0, 0, 30, 0), (30, 0, 30, 20), (30, 20, 0, 20), (0, 20, 0, 0))
STACKUP = f"""<layerstackup name="4 Layer Stack" version="V2">
<layerdef type="Solder Mask"><material thickness="0.02mm"/></layerdef>
{layerdef("Signal", 1, 0.035)}
{layerdef("Prepreg", 1, 0.06, 'dielectric_constant_1g="3"')}{layerdef("Prepreg", 2, 0.06, 'dielectric_constant_1g="6"')}
{layerdef("Signal", 2, 0.018)}{layerdef("Core", 3, 0.5, 'dielectric_constant_1g="4.3"')}
{layerdef("Signal", 303, 0.018)}{layerdef("Prepreg", 4, 0.12)}{layerdef("Signal", 304, 0.035)}
</layerstackup>"""

# Four layers of 64. GND runs from R1 on top through a stitched via and the plane on layer 303 to R2 at the bottom.
BOARD = f"""<?xml version="1.0" encoding="utf-8"?>
<eagle version="9.7.0"><drawing><settings><setting extendedlayers="yes"/></settings>
<grid distance="0.1" unitdist="mm" unit="mm"/>
<layers>{"".join('<layer number="%s" name="%s" visible="yes" active="yes"/>' % row for row in LAYERS.items())}</layers>
<board><plain>
{"".join('<wire x1="%s" y1="%s" x2="%s" y2="%s" width="0" layer="20"/>' % edge for edge in EDGES)}
<polygoncutout layer="303">{shape(24, 14, 26, 16)}</polygoncutout>
<polygonshape layer="1">{shape(1, 17, 2, 18)}</polygonshape></plain>
<libraries><library name="parts"><packages><package name="R">
<smd name="1" x="-1" y="0" dx="1" dy="1" layer="1" solderPaste="off"/>
<smd name="2" x="1" y="0" dx="1" dy="1" layer="1"/>
<polygonshape layer="21">{shape(-2, -1, 2, 1)}</polygonshape></package></packages></library></libraries>
<classes><class number="0" name="default" width="0" drill="0"/></classes>
<designrules name="mine" version="V2_ExtendedLayers"><param name="layerSetup" value="(1+2*63+64)"/>
<param name="mtCopper" value="{"0.035mm " * 14}0.017mm 0.07mm"/><param name="mtIsolate" value="1.6mm{" 0.15mm" * 14}"/>
<param name="mdWireWire" value="0.2mm"/><param name="msWidth" value="0.15mm"/>{STACKUP}</designrules>
<elements><element name="R1" library="parts" package="R" value="1k" x="5" y="10" override_package3d_urn="urn:body"/>
<element name="R2" library="parts" package="R" value="1k" x="15" y="10" rot="MR0"/></elements>
<signals><signal name="GND"><contactref element="R1" pad="2"/><contactref element="R2" pad="2"/>
<polygonpour layer="303" width="0.2" thermalwidth="0.2" hatchspacing="1.27">{drawn(1, 1, 29, 19)}
<polygonfilldetails><polygonshape layer="303">{shape(1, 1, 29, 19)}
<polygonholelist>{ring("polygonholesegments", 24, 14, 26, 16)}</polygonholelist></polygonshape></polygonfilldetails>
</polygonpour>
<wire x1="6" y1="10" x2="8" y2="10" width="0.2" layer="1"/>
<wire x1="12" y1="10" x2="14" y2="10" width="0.2" layer="304"/>
<teardrop type="v" layer="304" vx="12" vy="10" bl="0.5" tl="0.2" bx="12.25" by="10" tx="12.8" ty="10"/>
<viastitch stitchType="Area" offset="192000" spacing="576000"><template><via x="0" y="0" extent="1-64" drill="0.3"/>
</template><stitchwires/><vias><pos x="8" y="10"/><pos x="12" y="10"/></vias></viastitch></signal>
<signal name="IN"><contactref element="R1" pad="1"/><contactref element="R2" pad="1"/>
<via x="3" y="3" extent="63-64" drill="0.3" solderMask="auto"/></signal>
</signals></board></drawing></eagle>
"""


def inputs(board=BOARD):
    return Board(board).check_inputs()


class Reading(unittest.TestCase):
    def test_copper_lies_on_the_boards_own_layers(self):
        model = inputs()["board"]
        self.assertEqual(model["copperLayers"], ["F.Cu", "In1.Cu", "In2.Cu", "B.Cu"])
        self.assertEqual([(one["layer"], one["layerId"]) for one in model["tracks"]], [("F.Cu", 1), ("B.Cu", 304)])
        self.assertEqual([pad["layer"] for pad in model["pads"]], ["F.Cu", "F.Cu", "B.Cu", "B.Cu"])
        self.assertEqual(
            [(via["position"]["x"], *via["layers"]) for via in model["vias"]],
            [(8, "F.Cu", "B.Cu"), (12, "F.Cu", "B.Cu"), (3, "In2.Cu", "B.Cu")],
        )
        self.assertEqual([part["has3d"] for part in model["components"]], [True, False])
        self.assertNotIn("copperWarning", model)

    def test_layer_16_is_an_inner_one(self):
        board = BOARD.replace('width="0.2" layer="304"', 'width="0.2" layer="16"')
        self.assertIn("Copper on layer 16 is left out", inputs(board)["board"]["copperWarning"])
        self.assertEqual(inputs(board.replace("(1+2*", "(1+2+16*"))["board"]["tracks"][1]["layer"], "In2.Cu")

    def test_inner_rings_follow_the_rules_unless_they_are_removed(self):
        bare = '<annularRing><layer layer="2" remove="no"/><layer layer="303" remove="yes"/></annularRing>'
        board = BOARD.replace('solderMask="auto"/>', f'diameter="1">{bare}</via>')
        board = board.replace("</package>", '<pad name="3" x="0" y="3" drill="1" diameter="3" shape="long"/></package>')
        model = inputs(board.replace('"urn:body"/>', f'"urn:body"><pad name="3">{bare}</pad></element>'))["board"]
        vias = [via.get("innerSizes") for via in model["vias"]]
        self.assertEqual(vias, [None, None, {"In1.Cu": 0.808, "In2.Cu": 0.3}])
        pads = [list(pad["innerSizes"].values()) for pad in model["pads"] if pad["drill"]]
        self.assertEqual(pads, [[1.508, 1], [1.508, 1.508]])
        sparing = BOARD.replace("<param ", '<param name="removeAnnularRing" value="1"/><param ', 1)
        self.assertEqual(inputs(sparing)["board"]["vias"][0]["innerSizes"], {"In1.Cu": 0.3})  # stitched to In2.Cu

    def test_only_pours_are_poured(self):
        found = inputs()
        [zone] = found["pours"]["zones"]
        square = [[1, 1], [29, 1], [29, 19], [1, 19]]
        self.assertEqual((zone["net"], zone["layer"], zone["points"]), ("GND", "In2.Cu", square))
        self.assertEqual(zone["fills"], [{"outline": square, "holes": [[[24, 14], [26, 14], [26, 16], [24, 16]]]}])
        teardrop, loose = (area for area in found["board"]["polygons"] if area["kind"] == "copper")
        self.assertEqual(teardrop["points"], [[12, 10], [12.25, 10.25], [12.8, 10.1], [12.8, 9.9], [12.25, 9.75]])
        self.assertEqual((teardrop["net"], teardrop["layer"], loose["net"]), ("GND", "B.Cu", ""))
        self.assertEqual(found["silk"]["components"][0]["body"], [3, 9, 7, 11])

    def test_the_stack_of_materials_holds_before_the_lists(self):
        def stack(board):
            layers = inputs(board)["stack"]["layers"]
            return [(one["copperUm"], one.get("dielectricUm"), one.get("dk1000")) for one in layers]

        self.assertEqual(stack(BOARD), [(35, 120, 4000), (18, 500, 4300), (18, 120, None), (35, None, None)])
        listed = BOARD.replace(STACKUP, "")
        self.assertEqual(stack(listed), [(35, 1600, None), (35, 150, None), (17, 150, None), (70, None, None)])
        self.assertIsNone(inputs(listed.replace("mtCopper", "other"))["stack"]["totalUm"])

    def test_a_librarys_attributes_and_pads(self):
        def values(**named):
            return "".join(f'<att_value name="{name}" value="{value}"/>' for name, value in named.items())

        library = parse(
            f"""<eagle><drawing><library><packages><package name="P">
            <smd name="1" solderPaste="off"/><smd name="2" solderPaste="reduction"/><pad name="3" solderMask="off"/>
            </package></packages><devicesets><deviceset name="D"><att_values>{values(TYPE="LDO", MF="any")}</att_values>
            <devices><device name=""><att_values>{values(MPN="", TYPE="")}</att_values>
            <att_sets><att_set name="">{values(MPN="X1", MF="TI")}</att_set></att_sets>
            </device></devices></deviceset></devicesets></library></drawing></eagle>"""
        )
        attributes = library.findall(".//device/technologies/technology[@name='']/attribute")
        named = {one.get("name"): one.get("value") for one in attributes}
        self.assertEqual(named, {"TYPE": "LDO", "MF": "TI", "MPN": "X1"})
        pads = [(pad.get("stop"), pad.get("cream")) for pad in library.find(".//package")]
        self.assertEqual(pads, [(None, "no"), (None, None), ("no", None)])


class Changing(BoardTest):
    def setUp(self):
        super().setUp()
        self.open("amp.brd", BOARD)
        self.typed = []
        self.interfere(lambda line: self.typed.append(line) or line)

    def test_planes_and_stitched_vias_connect(self):
        self.assertEqual([one["net"] for one in self.read("routing_state")["splitNets"]], ["IN"])

    def test_a_route_goes_through_to_the_bottom(self):
        stops = [(4, 5, "F.Cu"), (4, 5, "B.Cu"), (16, 6, "B.Cu")]
        path = [{"pad": "R1.1"}, *({"x": x, "y": y, "layer": layer} for x, y, layer in stops), {"pad": "R2.1"}]
        self.read("route_net", net="IN", paths=[path])
        self.assertEqual(self.read("repour")["unconnected"], 0)
        source = self.read("board_source")["source"]
        self.assertNotIn('extent="1-16"', source)
        self.assertNotIn('layer="16"', source)

    def test_a_slanted_pour_lands_on_the_bottom_and_goes_whole(self):
        points = [[2, 2], [28, 4], [25, 18], [10, 19], [3, 15]]
        self.read("apply_pours", pours=[{"net": "GND", "layer": "B.Cu", "points": points}])
        self.read("repour")
        zone = next(zone for zone in self.read("pour_state")["zones"] if zone["layerId"] == 304)
        self.assertEqual((zone["points"], zone["filled"]), (points, True))
        self.assertEqual(self.read("remove_pours", net="GND", layer="Bottom")["removed"], 1)
        self.assertEqual([zone["layerId"] for zone in self.read("pour_state")["zones"]], [303])

    def test_fusions_own_teardrop_is_there(self):
        teardrop = {"net": "GND", "layer": "B.Cu", "points": [[12, 10.4], [12.7, 10.1], [12.7, 9.9], [12, 9.6]]}
        answer = self.read("place_teardrops", teardrops=[teardrop])
        self.assertEqual((answer["alreadyThere"], answer["mutated"]), (1, False))

    def test_pictures_show_the_boards_own_layers(self):
        cases = [
            ({"preset": "bottom"}, "304 17 18 20 22 26"),
            ({"preset": "copper"}, "1 2 303 304 17 18 20"),
            ({"layers": ["In2.Cu", 304, 20]}, "303 304 20"),
            ({"layers": ["Bottom", "20"]}, "304 20"),
        ]
        for args, shown in cases:
            self.ask("export_board_image", outputPath=f"{self.home}/b.png", dpi=50, **args)
            self.assertIn(f"Electron.run DISPLAY NONE {shown};", self.typed)
        self.assertEqual(self.refused("export_board_image", layers=["In3.Cu"])["errorCode"], "bad_args")


if __name__ == "__main__":
    unittest.main()
