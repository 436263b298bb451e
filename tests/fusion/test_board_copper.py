"""Tracks and vias, drawn and removed on the open board: all of a set or none of it."""

import math
import unittest

from board_support import BOARD, BoardTest


def route(*path, net="GND", **more):
    return {"net": net, "layer": "F.Cu", "width": 0.3, "viaSize": 0.8, "viaDrill": 0.4, "paths": [list(path)], **more}


def at(x, y, layer="F.Cu"):
    return {"x": x, "y": y, "layer": layer}


class RouteNet(BoardTest):
    def test_draws_tracks_and_vias(self):
        before = self.read("routing_state")
        plan = route({"pad": "R2.2"}, at(19, 10), at(19, 10, "B.Cu"), at(19, 5, "B.Cu"), {"pad": "j1.1"})
        answer = self.read("route_net", expectedRevision=before["revision"], boardId=before["boardId"], **plan)
        self.assertEqual((answer["tracks"], answer["vias"], answer["unconnected"]), (3, 1, 1))
        after = self.read("routing_state")
        self.assertEqual(after["revision"], answer["revision"])
        self.assertEqual([track["layer"] for track in after["tracks"][1:]], ["F.Cu", "B.Cu", "B.Cu"])
        self.assertEqual(after["vias"][0]["size"], 0.908, "the rules' ring")
        self.assertEqual(self.act("route_net", expectedRevision=before["revision"], **plan)["errorCode"], "stale_board")

    def test_without_a_width_it_is_at_least_that_of_the_class(self):
        self.read("route_net", **route({"pad": "R2.2"}, at(19, 10), width=None))
        self.assertEqual(self.read("routing_state")["tracks"][1]["width"], 0.5)

    def test_begins_exactly_where_another_track_ends(self):
        """Real boards have such places; lines that miss each other by a hair may not count as joined."""
        self.open("amp.brd", BOARD.replace('x2="14.15" y2="10" width', 'x2="10.934475" y2="10.3175" width'))
        end = self.read("routing_state")["tracks"][0]["end"]
        self.read("route_net", **route({**end, "layer": "F.Cu"}, {"pad": "R2.1"}, net="IN"))
        self.assertEqual(self.read("routing_state")["tracks"][1]["start"], end)

    def test_refuses_what_would_not_pass(self):
        pad, via = {"pad": "R2.2"}, (at(20, 10), at(20, 10, "B.Cu"))
        cases = [
            ("another board", route(pad, at(19, 10), boardId="x"), "board_mismatch"),
            ("no such net", route(pad, at(19, 10), net="VCC"), "unknown_net"),
            ("no such pad", route(pad, {"pad": "R2.3"}), "unknown_pad"),
            ("a pad of another net", route(pad, {"pad": "R1.1"}), "wrong_net"),
            ("a layer change on the way", route(pad, at(19, 10, "B.Cu")), "bad_args"),
            ("no such layer", route(pad, at(19, 10, "In1.Cu")), "invalid_layer"),
            ("nowhere to go", route(pad), "bad_args"),
            ("across a track", route(pad, at(15.85, 13), at(10, 13), at(10, 7)), "too_close"),
            ("a via beside a track", route(at(10, 10.6), at(10, 10.6, "B.Cu")), "too_close"),
            ("over the edge", route(pad, at(29.7, 10)), "too_close"),
            ("a via into another one", route(*via, at(20.3, 10, "B.Cu"), at(20.3, 10)), "too_close"),
        ]
        for name, args, code in cases:
            with self.subTest(name):
                self.assertEqual(self.refuse("route_net", **args), code)

    def test_names_that_differ_only_in_case_are_asked_for(self):
        pads = '<contactref element="R10" pad="{}"/></signal>'
        nets = '<signal name="Sda">' + pads.format(1) + '<signal name="SDA">' + pads.format(2) + "</signals>"
        self.open("amp.brd", BOARD.replace("</signals>", nets))
        refusal = self.act("route_net", **route(at(20, 16), at(22, 16), net="sda"))
        self.assertEqual(refusal["errorCode"], "ambiguous_net")
        self.assertEqual(refusal["candidates"], [{"net": "SDA"}, {"net": "Sda"}])

    def test_what_is_in_the_way(self):
        """The track would run through (20, 10). A peg's hole is drawn by R2's footprint."""
        cases = [
            ("a line of no net", "</plain>", '<wire x1="20" y1="8" x2="20" y2="12" width="0.2" layer="1"/>'),
            ("an arc", "</plain>", '<wire x1="20" y1="8" x2="20" y2="12" width="0.2" layer="1" curve="90"/>'),
            ("an area", "</plain>", '<rectangle x1="19" y1="9" x2="21" y2="11" layer="1"/>'),
            ("a text", "</plain>", '<text x="19" y="9.5" size="1" layer="1">V2</text>'),
            ("a window all round it", "</plain>", '<circle x="20" y="10" radius="4" width="0" layer="20"/>'),
            ("a peg", "</package>", '<hole x="5" y="0" drill="1"/>'),
        ]
        for name, end, drawn in cases:
            with self.subTest(name):
                self.open("amp.brd", BOARD.replace(end, drawn + end))
                self.assertEqual(self.refuse("route_net", **route(at(18, 10), at(22, 10))), "too_close")

    def test_the_rim_of_a_line_on_the_edge_layer_is_an_edge(self):
        slot = '<wire x1="20" y1="8" x2="20" y2="12" width="1" layer="20"/>'
        self.open("amp.brd", BOARD.replace("</plain>", slot + "</plain>"))
        self.assertEqual(self.refuse("route_net", **route(at(18, 10), at(22, 10))), "too_close")
        # 0.5 mm from the slot's rim, and half of each width
        self.assertEqual(self.refuse("route_net", **route(at(21.1, 9), at(21.1, 11))), "too_close")
        self.read("route_net", **route(at(21.15, 9), at(21.15, 11)))

    def test_beside_a_pad_the_track_may_be_as_close_as_the_pad(self):
        below = ('x="15" y="5" rot="MR0"', 'x="15" y="8.75"')  # R3.2 lies 0.15 mm below R2.2
        under = ('x="15" y="5" rot="MR0"', 'x="15" y="10" rot="MR0"')  # R3 lies on the other side of R2
        at_edge = ('x="15" y="10"', 'x="28.6" y="10"')  # 0.05 mm lie between R2.2 and the edge
        at_bottom = [at(13.4, 10, "B.Cu"), at(12, 10, "B.Cu"), at(12, 10)]
        cases = [
            ("to the pad", below, route({"pad": "R2.2"}, at(18, 10), width=1), None),
            ("from a pad with more room", below, route({"pad": "J1.1"}, at(25, 10), {"pad": "R2.2"}, width=1), None),
            ("to no pad", below, route(at(15.85, 10), at(18, 10), width=1), "too_close"),
            ("a via", below, route({"pad": "R2.2"}, at(15.85, 9.93), at(15.85, 9.93, "B.Cu")), "too_close"),
            ("on the pad's other side", under, route(*at_bottom, {"pad": "R2.1"}, net="IN"), "too_close"),
            ("to a pad at the edge", at_edge, route({"pad": "R2.2"}, at(29.45, 8)), None),
            ("to no pad at the edge", at_edge, route(at(29.45, 7), at(29.45, 8)), "too_close"),
        ]
        for name, moved, args, code in cases:
            with self.subTest(name):
                self.open("amp.brd", BOARD.replace(*moved))
                self.assertEqual(self.act("route_net", **args).get("errorCode"), code)

    def test_each_pair_of_kinds_keeps_its_own_distance_and_no_hair_less(self):
        rules = '<param name="mdWireVia" value="0.4mm"/><param name="mdViaVia" value="0.8mm"/>'
        self.open("amp.brd", BOARD.replace("</designrules>", rules + "</designrules>"))
        for y, code in ((10.449, "too_close"), (10.45, None)):  # 0.2 mm from IN's track, which is 0.25 mm wide too
            with self.subTest(y):
                track = route(at(8, y), at(12, y), net="OUT_P", width=0.25)
                self.assertEqual(self.act("route_net", **track).get("errorCode"), code)
        hair = self.act("route_net", **route(at(8, 9.5504), at(12, 9.5504), net="OUT_P", width=0.25))
        self.assertIn("would be 0.199 mm from a wire of IN, less than 0.2 mm", hair["error"])
        via = {"net": "OUT_N", "x": 10, "size": 0.6, "drill": 0.3}
        self.assertEqual(self.refuse("place_vias", vias=[{**via, "y": 11.1}]), "too_close")

    def test_an_octagon_has_no_corners_of_a_square(self):
        """A slanted track passes J1, whose sides are 1.5 mm from its middle, and whose net keeps 0.3 mm away."""
        self.open("amp.brd", BOARD.replace('diameter="1.8"', 'diameter="3" shape="octagon"'))
        for apart, code in ((1.9, "too_close"), (2, None)):
            with self.subTest(apart):
                x = 25 + apart * math.sqrt(2)
                slanted = route(at(x - 3, 8), at(x + 1, 4), net="OUT_P", width=0.25)
                self.assertEqual(self.act("route_net", **slanted).get("errorCode"), code)

    def test_inside_the_board_a_pad_is_a_ring_whatever_it_is_outside(self):
        """J1 is 3.6 mm long outside, and a ring of 1.5 mm inside. A removed one comes back with the next track."""
        long_pad = BOARD.replace('diameter="1.8"', 'diameter="1.8" shape="long"').replace("(1*16)", "(1*2+15*16)")
        bare = '<pad name="1"><annularRing><layer layer="2" remove="yes"/></annularRing></pad>'
        removed = long_pad.replace('x="25" y="5"/>', f'x="25" y="5">{bare}</element>')
        cases = [
            ("outside", long_pad, "F.Cu", 26.3, "too_close"),
            ("inside", long_pad, "In1.Cu", 26.3, None),
            ("a removed ring", removed, "In1.Cu", 26.1, "too_close"),
        ]
        for name, board, on_layer, x, code in cases:
            with self.subTest(name):
                self.open("amp.brd", board)
                beside = route(at(x, 3, on_layer), at(x, 7, on_layer), net="OUT_P")
                self.assertEqual(self.act("route_net", **beside).get("errorCode"), code)
        self.open("amp.brd", long_pad)
        before = self.read("routing_state")["unconnected"]
        beside_the_ring = [at(23.4, 5, "In1.Cu"), at(23.4, 10, "In1.Cu"), at(23.4, 10), {"pad": "R2.2"}]
        for path, joined in ((beside_the_ring, 0), ([{"pad": "J1.1"}, beside_the_ring[0]], 1)):
            with self.subTest(joined):
                self.assertEqual(before - self.read("route_net", **route(*path))["unconnected"], joined)

    def test_a_route_is_not_blamed_for_a_cut_that_was_there(self):
        """The user's track came after the pour was poured last."""
        self.read("apply_pours", pours=[{"net": "GND", "layer": "F.Cu"}])
        self.read("repour")
        self.app.executeTextCommand("Electron.run LAYER 1; LINE 'OUT_N' 0.3mm (20mm 0.5mm) (20mm 19.5mm);")
        self.read("route_net", **route(at(8, 15), at(12, 15), net="OUT_P"))

    def test_a_route_that_cuts_a_pour_in_two_is_undone(self):
        corners = "".join(f'<vertex x="{x}" y="{y}"/>' for x, y in ((1, 1), (29, 1), (29, 19), (1, 19)))
        pour = f'<polygon width="0.2" layer="1" isolate="0.3">{corners}</polygon>'
        self.open("amp.brd", BOARD.replace('<signal name="GND" class="1">', '<signal name="GND" class="1">' + pour))
        cut = route(at(20, 1), at(20, 19), net="OUT_P")
        answer = self.act("route_net", **cut)
        self.assertEqual((answer["errorCode"], answer["mutated"]), ("readback_mismatch", False), answer)
        self.assertIn("splits the pour of GND", answer["error"])
        self.assertIn('fusion_plan_route {"net": "GND", "from": ', answer["_hint"])
        self.assertEqual(len(self.read("routing_state")["tracks"]), 1)
        self.read("route_net", **route(at(20, 1), at(20, 15), net="OUT_P"))
        self.read("apply_pours", pours=[{"net": "GND", "layer": "B.Cu"}])
        self.assertIn("a via", self.act("route_net", **cut)["_hint"])


CHANNEL = """<element name="R{0}" library="parts" package="0603" value="" x="{1}" y="{2}" rot="{3}"/>
<element name="R{0}B" library="parts" package="0603" value="" x="{4}" y="{5}" rot="{3}"/>"""
CHANNEL_NETS = """<signal name="MID{0}"><contactref element="R{0}" pad="2"/><contactref element="R{0}B" pad="1"/>
{1}</signal>
<signal name="VCC"><contactref element="R{0}" pad="1"/></signal>"""


class CopyRouting(BoardTest):
    """Two parts in a row, joined by a bent track, and the same turned by a quarter."""

    def setUp(self):
        super().setUp()
        bent = "".join(
            f'<wire x1="{x1}" y1="{y1}" x2="{x2}" y2="{y2}" width="0.35" layer="1"/>'
            for x1, y1, x2, y2 in ((3.85, 15, 4.5, 16), (4.5, 16, 5.15, 15))
        )
        bent += '<via x="4.5" y="16" extent="1-16" drill="0.5"/>'
        parts = CHANNEL.format(7, 3, 15, "R0", 6, 15) + CHANNEL.format(8, 20, 14, "R90", 20, 17)
        nets = CHANNEL_NETS.format(7, bent) + CHANNEL_NETS.format(8, "").replace("VCC", "VDD")
        with_parts = BOARD.replace("</elements>", parts + "</elements>")
        self.open("amp.brd", with_parts.replace("</signals>", nets + "</signals>"))

    def test_channels_are_routed_like_the_first(self):
        before = self.read("routing_state")["unconnected"]
        channels = {"source": ["R7", "r7b"], "targets": [["R8", "R8B"]]}
        answer = self.read("copy_routing", **channels)
        self.assertEqual(answer["copied"], [{"target": ["R8", "R8B"], "tracks": 2, "vias": 1}])
        self.assertEqual(answer["unconnected"], before - 1)
        state = self.read("routing_state")
        track, via = (next(one for one in state[kind] if one["net"] == "MID8") for kind in ("tracks", "vias"))
        self.assertEqual((track["end"], track["width"]), ({"x": 19, "y": 15.5}, 0.35))
        self.assertEqual((via["position"], via["drill"]), ({"x": 19, "y": 15.5}, 0.5))
        self.assertEqual(self.read("copy_routing", **channels)["mutated"], False)

    def test_a_channel_on_the_other_side_is_the_mirror_image(self):
        source = self.read("board_source")["source"].replace('x="20" y="14" rot="R90"', 'x="20" y="14" rot="MR90"')
        channels = {"source": ["R7", "R7B"], "targets": [["R8", "R8B"]]}
        self.open("amp.brd", source)
        self.assertEqual(self.refuse("copy_routing", **channels), "layout_differs", "R8B is still at the top")
        self.open("amp.brd", source.replace('x="20" y="17" rot="R90"', 'x="20" y="17" rot="MR90"'))
        before = self.read("routing_state")["unconnected"]
        self.assertEqual(self.read("copy_routing", **channels)["unconnected"], before - 1)
        track = next(t for t in self.read("routing_state")["tracks"] if t["net"] == "MID8")
        self.assertEqual((track["layer"], track["end"]), ("B.Cu", {"x": 21, "y": 15.5}))

    def test_what_is_not_copied_is_told(self):
        source = self.read("board_source")["source"]
        self.open("amp.brd", source.replace('x2="5.15" y2="15"', 'x2="5.15" y2="15" curve="20"'))
        answer = self.read("copy_routing", source=["R7", "R7B"], targets=[["R8", "R8B"]])
        self.assertEqual(answer["copied"][0]["tracks"], 1)
        self.assertIn("1 arcs", answer["_hint"])

    def test_refusals(self):
        cases = [
            ({"source": ["R7", "R7B"], "targets": [["R8B", "R8"]]}, "layout_differs"),
            ({"source": ["R7"], "targets": [["R8", "R8B"]]}, "bad_args"),
            ({"source": ["R7"], "targets": [["R9"]]}, "bad_args"),
            ({"source": ["R7"], "targets": [["R8"]], "anchor": "R1"}, "bad_args"),
        ]
        for args, code in cases:
            with self.subTest(args):
                self.assertEqual(self.refuse("copy_routing", **args), code)


class UndoingAnEdit(BoardTest):
    """Fusion's editor does something else than asked."""

    def test_everything_is_taken_back_and_nothing_of_the_user(self):
        self.app.executeTextCommand("Electron.run MOVE 'R1' (4mm 10mm);")
        before = self.read("board_source")["source"]
        cases = [
            ("one via misses", lambda line: line.replace("VIA 'OUT_P'", "VIA 'IN'"), "every command was undone"),
            ("Fusion does nothing", lambda line: line.replace("VIA", "SHOW"), "made no change"),
            ("Fusion refuses one", lambda line: line.replace("VIA 'OUT_P'", "VIA 1-16"), "every command was undone"),
        ]
        vias = [{"net": net, "x": 3, "y": y, "size": 0.6, "drill": 0.3} for net, y in (("GND", 3), ("OUT_P", 6))]
        for name, change, outcome in cases:
            with self.subTest(name):
                self.interfere(change)
                answer = self.act("place_planned_vias", vias=vias)
                self.assertEqual((answer["errorCode"], answer["mutated"]), ("readback_mismatch", False))
                self.assertIn(outcome, answer["error"])
                self.assertEqual(self.read("board_source")["source"], before)

    def test_no_edit_stays_that_did_something_else(self):
        track = {"net": "GND", "layer": "F.Cu", "start": {"x": 18, "y": 10}, "end": {"x": 22, "y": 10}}
        drawn = '<wire x1="18" y1="10" x2="22" y2="10" width="0.3" layer="1"/><polygon width="0.2" layer="1">'
        drawn += '<vertex x="1" y="1"/><vertex x="29" y="1"/><vertex x="29" y="19"/></polygon>'
        self.open("amp.brd", BOARD.replace('<signal name="GND" class="1">', '<signal name="GND" class="1">' + drawn))
        revision = self.read("routing_state")["revision"]
        move_r1 = {"parts": [{"ref": "R1", "x": 6}]}
        cases = [
            ("route_net", route(at(18, 15), at(22, 15)), "LINE 'GND' 0.3", "LINE 'GND' 0.2"),
            ("remove_items", {"tracks": [track]}, "RIPUP (20.0000mm", "RIPUP (10.0000mm"),
            ("set_track_width", {"net": "IN", "width": 0.6}, "WIDTH 0.6", "WIDTH 0.4"),
            ("autoroute", {}, "AUTO", "RIPUP 'IN'"),
            ("move_parts", move_r1, "MOVE 'R1' (6", "MOVE 'R1' (7"),
            ("move_parts", move_r1, "MOVE", "MOVE 'R10' (26mm 15mm); MOVE"),
            ("remove_parts", {"refs": ["R10"]}, "DELETE", "DELETE 'R2'; DELETE"),
            ("apply_pours", {"pours": [{"net": "GND", "layer": "B.Cu"}]}, "POLYGON 'GND'", "POLYGON 'IN'"),
            ("change_pours", {"pours": [{"net": "GND", "thermals": False}]}, "THERMALS OFF", "THERMALS ON"),
            ("remove_pours", {"net": "GND"}, "DELETE", "SHOW"),
        ]
        for action, args, asked, done in cases:
            with self.subTest(action, done=done):
                self.interfere(lambda line: line.replace(asked, done))
                answer = self.act(action, **args)
                self.assertEqual((answer["errorCode"], answer["mutated"]), ("readback_mismatch", False))
                self.assertEqual(self.read("routing_state")["revision"], revision)

    def test_a_refused_command_leaves_the_layers_as_they_were(self):
        before = self.read("board_source")["source"]
        self.interfere(lambda line: line.replace("RIPUP (", "RIPUP 'nothing' ("))
        track = {"net": "IN", "layer": "F.Cu", "start": {"x": 5.85, "y": 10}, "end": {"x": 14.15, "y": 10}}
        self.assertIn("Fusion refused", self.act("remove_items", tracks=[track])["error"])
        self.assertEqual(self.read("board_source")["source"], before)

    def test_when_undo_fails_the_edit_stays_and_is_named(self):
        self.interfere(lambda line: line.replace("'GND'", "'IN'").replace("UNDO", "SHOW").replace("REDO", "SHOW"))
        answer = self.act("place_vias", vias=[{"net": "GND", "x": 3, "y": 3}])
        self.assertEqual((answer["errorCode"], answer["mutated"]), ("readback_mismatch", True))
        self.assertIn("left in place", answer["error"])

    def test_an_edit_that_cannot_be_read_back_is_in_an_unknown_state(self):
        typed = []

        def no_copy_after_the_via(line):
            typed.append(line)
            if "CopyToDesktop" in line and any("VIA" in one for one in typed):
                raise RuntimeError("3 : busy")
            return line

        self.interfere(no_copy_after_the_via)
        answer = self.act("place_vias", vias=[{"net": "GND", "x": 3, "y": 3}])
        self.assertEqual((answer["errorCode"], answer["mutated"]), ("readback_mismatch", True))
        self.assertIn("unknown state", answer["error"])


class ViasAndTracks(BoardTest):
    def test_vias_land_as_a_set(self):
        via = {"net": "GND", "x": 20, "y": 3, "size": 0.6, "drill": 0.3}
        answer = self.read("place_planned_vias", vias=[via, {**via, "y": 4.5}, {**via, "net": "OUT_P", "x": 3}])
        self.assertEqual((answer["applied"], answer["failed"]), (3, 0))
        self.assertEqual(len(self.read("routing_state")["vias"]), 3)

    def test_without_sizes_vias_are_as_the_rules_ask(self):
        cases = [
            ("the board's", "0.5mm", "OUT_P", {}, (1.008, 0.5)),
            ("the net's class, which asks for more", "0.3mm", "GND", {}, (0.908, 0.4)),
            ("no rule", "0mm", "OUT_P", {}, (0.808, 0.3)),
            ("only a drill", "0.3mm", "OUT_P", {"drill": 0.7}, (1.208, 0.7)),
            ("a size that the rule's drill fills", "0.7mm", "OUT_P", {"size": 0.6}, (1.208, 0.7)),
        ]
        for name, least, net, given, expected in cases:
            routed = {"via" + key.title(): value for key, value in given.items()}
            stops = [at(3, 3), at(3, 3, "B.Cu")]
            for verb, args in (
                ("place_vias", {"vias": [{"net": net, "x": 3, "y": 3, **given}]}),
                ("route_net", {"net": net, "paths": [stops], **routed}),
            ):
                with self.subTest(name, verb=verb):
                    self.open("amp.brd", BOARD.replace('"msDrill" value="0.3mm"', f'"msDrill" value="{least}"'))
                    self.read(verb, **args)
                    via = self.read("routing_state")["vias"][0]
                    self.assertEqual((via["size"], via["drill"]), expected)

    def test_no_hole_is_drilled_twice(self):
        via = {"net": "GND", "x": 20, "y": 3, "size": 0.6, "drill": 0.3}
        self.read("place_vias", vias=[via])
        again = self.read("place_vias", vias=[via, {**via, "y": 6}, {**via, "y": 6}])
        self.assertEqual((again["applied"], again["alreadyThere"]), (1, 2))
        self.assertEqual(self.read("place_vias", vias=[via])["mutated"], False)
        for other in ({"drill": 0.4}, {"size": 1.2}):
            self.assertEqual(self.refuse("place_vias", vias=[{**via, **other}]), "place_taken")

    def test_no_via_is_drilled_into_a_pin(self):
        """J1's hole is 1 mm wide."""
        for x, vias in ((25, 0), (25.6, 0), (25.8, 1)):
            with self.subTest(x):
                self.open("amp.brd", BOARD)
                placed = self.read("place_vias", vias=[{"net": "GND", "x": x, "y": 5, "drill": 0.4}])
                self.assertEqual((placed["applied"], placed["alreadyThere"]), (vias, 1 - vias))
                self.open("amp.brd", BOARD)
                self.assertEqual(self.read("route_net", **route(at(x, 9), at(x, 5), at(x, 5, "B.Cu")))["vias"], vias)

    def test_vias_that_can_not_be(self):
        via = {"net": "GND", "x": 20, "y": 3, "size": 0.6, "drill": 0.3}
        cases = [
            ([], "invalid_args"),
            ([{**via, "drill": 0.6}], "invalid_args"),
            ([{**via, "net": "VCC"}], "unknown_net"),
            ([via, {**via, "x": 10, "y": 10}], "short_circuit"),
            ([via, {**via, "net": "OUT_P", "x": 20.5}], "short_circuit"),
            ([via, {**via, "net": "OUT_P", "x": 21}], "too_close"),
            ([via, {**via, "x": 20.2}], "too_close"),
        ]
        for vias, code in cases:
            with self.subTest(code):
                self.assertEqual(self.refuse("place_vias", vias=vias), code)

    def test_vias_keep_their_distance_with_the_rings_that_they_get_inside(self):
        """The via stands 1 mm from a track on an inner layer, where it is 0.6 mm larger than outside."""
        rules = '<param name="rlMinViaInner" value="0.5mm"/><param name="mdWireVia" value="0.2mm"/>'
        wire = '<signal name="X"><wire x1="5" y1="{}" x2="15" y2="{}" width="0.2" layer="2"/></signal></signals>'
        via = {"net": "OUT_N", "x": 10, "y": 14, "size": 0.7, "drill": 0.3}
        for y, code in ((14.7, "short_circuit"), (14.9, "too_close"), (15, None)):
            with self.subTest(y):
                inner = BOARD.replace("(1*16)", "(1*2+15*16)").replace("</designrules>", rules + "</designrules>")
                self.open("amp.brd", inner.replace("</signals>", wire.format(y, y)))
                if code:
                    self.assertEqual(self.refuse("place_vias", vias=[via]), code)
                else:
                    self.assertEqual(self.read("place_vias", vias=[via])["applied"], 1)

    def test_what_no_board_can_hold_is_refused(self):
        far = 1e308
        cases = [
            ("place_vias", {"vias": [{"net": "GND", "x": 3, "y": far}]}),
            ("place_vias", {"vias": [{"net": "GND", "x": 3, "y": 3, "size": far}]}),
            ("route_net", {"net": "IN", "layer": "F.Cu", "paths": [[{"x": 3, "y": 3}, {"x": 3, "y": far}]]}),
            ("set_track_width", {"net": "IN", "width": far}),
            ("apply_pours", {"pours": [{"net": "GND", "layer": "F.Cu", "points": [[0, 0], [5, 0], [far, far]]}]}),
            ("move_parts", {"parts": [{"ref": "R1", "x": far}]}),
            ("apply_silkscreen", {"names": [{"ref": "R1", "x": far, "y": 0}]}),
            ("net_classes", {"name": "Wide", "width": far}),
            ("net_classes", {"name": "A\uffff"}),
        ]
        for action, args in cases:
            with self.subTest(ascii(args)):
                self.assertEqual(self.refuse(action, **args), "bad_args")

    def test_a_misspelt_member_is_refused(self):
        """It would be left out without a word, and a default taken in its place."""
        via, pour = {"net": "GND", "x": 20, "y": 3}, {"net": "GND", "layer": "F.Cu"}
        self.read("apply_pours", pours=[pour])
        cases = [
            ("place_vias", {"vias": [{**via, "dril": 0.5}]}),
            ("place_vias", {"vias": [{"nte": "GND", "x": 20, "y": 3}]}),
            ("route_net", route({"pad": "R2.2"}, {"x": 19, "y": 10, "lyer": "F.Cu"})),
            ("apply_pours", {"pours": [{**pour, "layer": "B.Cu", "isolat": 0.5}]}),
            ("change_pours", {"pours": [{**pour, "width": 0.3, "isolat": 0.5}]}),
            ("place_teardrops", {"teardrops": [{**pour, "points": [[3, 3], [4, 3], [4, 4]], "widht": 0.2}]}),
            ("move_parts", {"parts": [{"ref": "R1", "x": 4, "rotatio": 90}]}),
            ("apply_silkscreen", {"names": [{"ref": "R1", "x": 4, "y": 12, "siz": 2}]}),
        ]
        for action, args in cases:
            with self.subTest(action):
                answer = self.act(action, **args)
                self.assertEqual(answer["errorCode"], "bad_args")
                self.assertIn("isn't known here. Did you mean", answer["error"])

    def test_an_unknown_member_is_ignored_and_told(self):
        answer = self.act("place_vias", vias=[{"net": "GND", "x": 20, "y": 3, "colour": "red"}])
        self.assertEqual((answer["success"], answer["ignoredArguments"]), (True, ["vias[0].colour"]))

    def test_a_pour_without_points_needs_a_closed_edge(self):
        self.open("open.brd", BOARD.replace('layer="20"', 'layer="21"'))
        answer = self.act("apply_pours", pours=[{"net": "GND", "layer": "F.Cu"}])
        self.assertEqual(answer["errorCode"], "no_outline")
        self.assertIn("Give it points", answer["_hint"])

    def test_one_track_is_taken_away(self):
        track = {"net": "IN", "layer": "F.Cu", "start": {"x": 14.15, "y": 10}, "end": {"x": 5.85, "y": 10}}
        self.assertEqual(self.refuse("remove_items", tracks=[{**track, "layer": "B.Cu"}]), "no_such_item")
        self.assertEqual(self.refuse("remove_items"), "bad_args")
        answer = self.read("remove_items", tracks=[track])
        self.assertEqual((answer["removed"], answer["unconnected"]), (1, 3))

    def test_vias_are_taken_away_as_they_are_listed(self):
        self.read("place_vias", vias=[{"net": "GND", "x": 10, "y": 14}])
        self.assertEqual(self.read("remove_items", vias=self.read("routing_state")["vias"])["removed"], 1)

    def test_tracks_that_lie_on_each_other_are_taken_away(self):
        """As the autorouter leaves them. The short one lies in both, so no click can mean it alone."""
        wire = '<wire x1="5.85" y1="10" x2="14.15" y2="10" width="0.25" layer="1"/>'
        long = {"net": "IN", "layer": "F.Cu", "start": {"x": 5.85, "y": 10}, "end": {"x": 14.15, "y": 10}}
        short = {**long, "end": {"x": 8, "y": 10}}
        for named, left in (([long], [8]), ([short], [14.15, 14.15]), ([short, long, long], [])):
            with self.subTest(left):
                self.open("amp.brd", BOARD.replace(wire, wire + wire.replace("14.15", "8") + wire))
                self.assertEqual(self.read("remove_items", tracks=named)["removed"], 3 - len(left))
                tracks = self.read("routing_state")["tracks"]
                self.assertEqual([track["end"]["x"] for track in tracks], left)

    def test_what_is_there_is_not_drawn_again(self):
        """Lists post back what they told."""
        self.read("place_vias", vias=[{"net": "GND", "x": 10, "y": 14}])
        corners = [[1, 1], [9, 1], [9, 5]]
        self.read("apply_pours", pours=[{"net": "GND", "layer": "Top", "points": corners, "removeDead": False}])
        track = [{"pad": "R1.2"}, {"pad": "R2.1"}]
        via, zone = self.read("routing_state")["vias"][0], self.read("pour_state")["zones"][0]
        cases = [
            ("route_net", {"net": "IN", "paths": [track]}),
            ("route_net", {"net": "IN", "paths": [track], "width": 0.2}),
            ("place_vias", {"vias": [via]}),
            ("apply_pours", {"pours": [zone]}),
        ]
        for action, args in cases:
            with self.subTest(action):
                answer = self.read(action, **args)
                self.assertEqual((answer["alreadyThere"], answer["mutated"]), (1, False))
        other = {"net": "OUT_P", "paths": [[at(8, 10), at(12, 10)]]}
        self.assertEqual(self.refuse("route_net", **other), "too_close", "the track that lies there is IN's")
        for wanted in ({"paths": [track], "width": 0.6}, {"paths": [[at(8, 10, "B.Cu"), at(12, 10, "B.Cu")]]}):
            with self.subTest(wanted):
                drawn = self.read("route_net", net="IN", **wanted)
                self.assertEqual((drawn["tracks"], drawn["alreadyThere"]), (1, 0))
        self.assertEqual(self.refuse("apply_pours", pours=[{**zone, "orphans": False}]), "place_taken")
        self.assertEqual(self.refuse("place_vias", vias=[{**via, "layers": ["F.Cu", "In1.Cu"]}]), "invalid_args")
        self.read("remove_pours", nets=["GND"])
        self.read("apply_pours", pours=[zone])
        self.assertEqual(self.read("pour_state")["zones"][0], zone)

    def test_tracks_are_widened_where_there_is_room(self):
        self.assertEqual(self.read("set_track_width", net="IN", width=0.6)["changed"], 1)
        self.assertEqual(self.read("set_track_width", nets=["IN"], width=0.6)["mutated"], False)
        self.assertEqual(self.read("routing_state")["tracks"][0]["width"], 0.6)
        self.read("place_vias", vias=[{"net": "GND", "x": 10, "y": 11.1}])
        self.assertEqual(self.refuse("set_track_width", net="IN", width=1.5), "too_close")

    def test_two_tracks_are_not_widened_into_each_other(self):
        """0.6 mm lie between them: enough for one."""
        other = '<signal name="X"><wire x1="8" y1="9.15" x2="12" y2="9.15" width="0.25" layer="1"/></signal></signals>'
        self.open("amp.brd", BOARD.replace("</signals>", other))
        answer = self.read("set_track_width", nets=["IN", "X"], width=0.8)
        self.assertEqual((answer["changed"], len(answer["noRoom"])), (1, 1))

    def test_tracks_too_close_to_others_get_no_closer(self):
        other = '<signal name="X"><wire x1="8" y1="9.7" x2="12" y2="9.7" width="0.1" layer="1"/></signal></signals>'
        self.open("amp.brd", BOARD.replace("</signals>", other))
        self.assertEqual(self.refuse("set_track_width", net="IN", width=0.3), "too_close")
        self.assertEqual(self.read("set_track_width", net="IN", width=0.2)["changed"], 1)

    def test_tracks_that_share_a_place_are_told_apart(self):
        """Real boards have such: one track lies in the other, which a third meets in its middle."""
        wire = '<wire x1="5.85" y1="10" x2="14.15" y2="10" width="0.25" layer="1"/>'
        within = wire.replace("14.15", "8")
        third = '<wire x1="10" y1="10" x2="10" y2="12" width="0.25" layer="1"/>'
        self.open("amp.brd", BOARD.replace(wire, within + third + wire))
        self.assertEqual(self.read("set_track_width", net="IN", width=0.4)["changed"], 3)
        self.assertEqual(self.read("set_track_width", net="IN", width=0.4)["changed"], 0)
        track = {"net": "IN", "layer": "F.Cu", "start": {"x": 5.85, "y": 10}, "end": {"x": 14.15, "y": 10}}
        self.read("remove_items", tracks=[track])

    def test_arcs_get_their_net_s_width(self):
        self.open("amp.brd", BOARD.replace('y2="10" width="0.25"', 'y2="10" width="0.25" curve="10"'))
        self.assertEqual(self.read("set_track_width", net="IN", width=0.6)["changed"], 1)
        self.assertEqual(self.read("routing_state")["arcs"][0]["width"], 0.6)

    def test_a_net_s_pads_let_no_other_net_s_track_come_near(self):
        """Its track runs 0.175 mm below R2's pad of IN."""
        track = '<wire x1="12" y1="9.175" x2="14" y2="9.175" width="0.2" layer="1"/>'
        self.open("amp.brd", BOARD.replace("</signals>", f'<signal name="X">{track}</signal></signals>'))
        answer = self.read("set_track_width", nets=["IN", "X"], width=0.3)
        self.assertEqual((answer["changed"], [one["with"] for one in answer["noRoom"]]), (1, ["pad R2.1"]))
        self.assertEqual(sorted(track["width"] for track in self.read("routing_state")["tracks"]), [0.2, 0.3])
        self.assertEqual(self.refuse("set_track_width", nets=["IN", "X"], width=0.3), "too_close")

    def test_the_autorouter_joins_what_is_left(self):
        self.assertEqual(self.refuse("autoroute", nets=["VCC"]), "unknown_net")
        self.assertEqual(self.refuse("autoroute", nets=[]), "bad_args", "no net isn't every net")
        answer = self.read("autoroute", nets=["GND"])
        self.assertEqual((answer["before"], answer["unconnected"]), (2, 0))


if __name__ == "__main__":
    unittest.main()
