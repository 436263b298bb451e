"""Parts, pours and silkscreen, changed on the open board."""

import unittest

from board_support import BOARD, BoardTest


class Parts(BoardTest):
    def part(self, ref):
        parts = self.read("routing_state")["components"]
        return next(([p["x"], p["y"], p["rotation"], p["side"]] for p in parts if p["ref"] == ref), None)

    def test_move_turn_and_change_sides(self):
        cases = [
            ({"ref": "R1", "x": 4, "y": 12}, [4, 12, 0, "top"]),
            ({"ref": "R1", "rotation": 90}, [4, 12, 90, "top"]),
            ({"ref": "R1", "rotation": "MR180"}, [4, 12, 180, "bottom"]),
            ({"ref": "R1", "rotation": "270"}, [4, 12, 270, "bottom"]),
            ({"ref": "R1", "x": "5", "side": "top"}, [5, 12, 270, "top"]),
            ({"ref": "R1", "at": [4, 11]}, [4, 11, 270, "top"]),
            ({"ref": "R1", "position": {"x": 5, "y": 11}, "y": 12}, [5, 12, 270, "top"]),
            ({"name": "R1", "x": 4, "y": 12, "xMm": 4, "yMm": 12}, [4, 12, 270, "top"]),
        ]
        for row, place in cases:
            with self.subTest(row):
                state = self.read("routing_state")
                guards = {"boardId": state["boardId"], "expectedRevision": state["revision"]}
                answer = self.read("move_parts", parts=[row], **guards)
                self.assertEqual(answer["moved"], 1)
                self.assertIn("fusion_routing_drc", answer["_hint"])  # R1 takes its track along
                self.assertEqual(self.part("R1"), place)
        self.assertEqual(self.read("move_parts", parts=[{"ref": "R1"}])["mutated"], False)
        track = self.read("routing_state")["tracks"][0]
        self.assertNotEqual(track["start"], {"x": 5.85, "y": 10}, "the track follows the pad")

    def test_texts_that_may_stand_on_their_head_stay_so(self):
        for old, new in (("R90", "R180"), ("SR90", "SR180")):
            with self.subTest(old):
                self.open("amp.brd", BOARD.replace('rot="R90"', f'rot="{old}"'))
                self.read("move_parts", parts=[{"ref": "R10", "rotation": 180}])
                self.assertIn(f'x="25" y="15" rot="{new}"', self.read("board_source")["source"])

    def test_what_lies_in_the_way_is_told(self):
        """IN's track runs from R1 to R2 at y = 10, and follows them. H1 and H2 are for screws."""
        hole = '<element name="{}" library="parts" package="HOLE" value="" x="{}" y="15"/>'
        board = BOARD.replace("</packages>", '<package name="HOLE"><hole x="0" y="0" drill="2"/></package></packages>')
        board = board.replace("</elements>", hole.format("H1", 5) + hole.format("H2", 20) + "</elements>")
        cases = [
            ("on a track", [{"ref": "R10", "x": 10, "y": 10, "rotation": 0}], True),
            ("on a part", [{"ref": "R10", "x": 15, "y": 10}], True),
            ("on the other side of the board", [{"ref": "R10", "x": 10, "y": 10, "side": "bottom"}], False),
            ("over its own track", [{"ref": "R1", "x": 8}], False),
            ("two parts that change places", [{"ref": "R3", "x": 25, "y": 15}, {"ref": "R10", "x": 15, "y": 5}], False),
            ("holes", [{"ref": "H1", "x": 4}, {"ref": "H2", "x": 10}], False),
            ("a hole on a track", [{"ref": "H2", "x": 10, "y": 10}], True),
        ]
        for name, parts, in_the_way in cases:
            with self.subTest(name):
                self.open("amp.brd", board)
                answer = self.read("move_parts", parts=parts)
                self.assertEqual((answer["moved"], "conflicts" in answer), (len(parts), in_the_way), answer)

    def test_a_track_in_the_way_is_taken_away_as_it_is_told(self):
        told = self.read("move_parts", parts=[{"ref": "R2", "x": 25, "y": 5}])["conflicts"]
        track = next(conflict for conflict in told if conflict["kind"] == "wire")
        self.assertEqual(self.read("remove_items", tracks=[track])["removed"], 1)

    def test_parts_that_leave_the_board_are_told(self):
        answer = self.read("move_parts", parts=[{"ref": "R10", "x": -5}])
        self.assertEqual({one["with"] for one in answer["conflicts"]}, {"the board's edge"})

    def test_refusals(self):
        locked = BOARD.replace('name="J1" library', 'name="J1" locked="yes" library')
        self.open("amp.brd", locked)
        good = {"ref": "R1", "x": 4}
        cases = [
            ([good, {"ref": "r2", "x": 4}], "unknown_part"),
            ([good, {"ref": "J1", "x": 4}], "part_locked"),
            ([good, {"ref": "R2", "x": "4,5"}], "bad_args"),
            ([good, {"ref": "R2", "rotation": "90 degrees"}], "bad_args"),
            ([good, {"ref": ["R2"], "x": 4}], "bad_args"),
            ([good, {"ref": "R2", "colour": "red"}], "bad_args"),
            ([good, {"designator": "R2", "gates": [], "xMm": 4, "rotation": 90}], "bad_args"),  # a schematic's row
            ([good, {"name": "R2", "gate": "G$1", "sheet": 1, "x": 4, "xMm": 4}], "bad_args"),  # and another one's
            ([good, {"ref": "R2", "x": 5, "xMm": 4}], "bad_args"),
            ([], "bad_args"),
        ]
        for parts, code in cases:
            with self.subTest(parts):
                self.assertEqual(self.refuse("move_parts", parts=parts), code)

    def test_parts_leave_the_board(self):
        self.assertEqual(self.read("remove_parts", refs=["LOGO", "R10"])["removed"], ["LOGO", "R10"])
        self.assertEqual(self.part("LOGO"), None)
        self.assertEqual(self.refuse("remove_parts", refs=["LOGO"]), "unknown_part")


SQUARE = [[1, 1], [29, 1], [29, 19], [1, 19]]


class Pours(BoardTest):
    def ranks(self):
        return sorted((zone["net"], zone["rank"]) for zone in self.read("pour_state")["zones"])

    def test_pours_join_their_net(self):
        plane = {"net": "GND", "layer": "F.Cu", "points": SQUARE, "name": "Return 1", "removeDead": False}
        self.assertEqual(self.read("apply_pours", pours=[plane, {"net": "GND", "layer": "B.Cu"}])["applied"], 2)
        answer = self.read("repour")
        self.assertEqual((answer["poured"], answer["unconnected"], answer["splitNets"]), (2, 0, []))

    def test_without_a_width_a_pour_is_drawn_as_the_rules_ask(self):
        self.open("amp.brd", BOARD.replace('"0.15mm"', '"0.25mm"'))
        self.read("apply_pours", pours=[{"net": "GND", "layer": "F.Cu"}])
        self.assertEqual(self.read("run_drc")["violations"], [])

    def test_a_pour_over_another_takes_a_rank_of_its_own(self):
        self.read("apply_pours", pours=[{"net": "GND", "layer": "F.Cu"}])
        patch = {"net": "OUT_P", "layer": "F.Cu", "points": [[2, 2], [8, 2], [8, 8]]}
        self.read("apply_pours", pours=[patch, {**patch, "net": "OUT_N"}])
        self.assertEqual(self.ranks(), [("GND", 1), ("OUT_N", 3), ("OUT_P", 2)])
        self.assertEqual(self.refuse("apply_pours", pours=[{**patch, "net": "IN", "rank": 2}]), "no_free_rank")
        self.assertEqual(self.refuse("change_pours", pours=[{"net": "GND", "rank": 3}]), "no_free_rank")
        change = {"net": "GND", "layer": "F.Cu", "rank": 4, "isolate": 0.4, "thermals": "false"}
        self.assertEqual(self.refuse("change_pours", pours=[{**change, "thermals": "no"}]), "bad_args")
        self.read("change_pours", pours=[change])
        zone = self.read("pour_state")["zones"][0]
        self.assertEqual((zone["rank"], zone["isolate"], zone["thermals"]), (4, 0.4, False))

    def test_pours_only_change_where_they_are_not_as_asked_yet(self):
        whole, patch = {"net": "GND", "layer": "F.Cu", "isolate": 0.3}, {"net": "GND", "layer": "B.Cu"}
        small = [[2, 2], [3, 2], [3, 3], [2, 3]]  # without thermals and with orphans it could be a teardrop
        self.read("apply_pours", pours=[whole, {**patch, "points": small, "thermals": False}])
        cases = [
            ({"isolate": 0.3}, 1),
            ({"isolate": 0.3}, 0),
            ({"thermals": False}, 1),
            ({"removeDead": False}, 2),
            ({"removeDead": False, "thermals": True}, 2),
        ]
        for settings, changed in cases:
            with self.subTest(settings):
                answer = self.read("change_pours", pours=[{"net": "GND", **settings}])
                self.assertEqual((answer["changed"], answer["mutated"]), (changed, changed > 0))
        for zone in self.read("pour_state")["zones"]:
            self.assertEqual((zone["isolate"], zone["thermals"], zone["orphans"]), (0.3, True, True))

    def test_one_thing_may_have_several_rows(self):
        top = {"net": "GND", "layer": "Top"}
        drawn = self.read("apply_pours", pours=[top, {**top, "layer": "F.Cu"}])
        self.assertEqual((drawn["applied"], drawn["alreadyThere"]), (1, 1))
        self.read("change_pours", pours=[{"net": "GND", "isolate": 0.3}, {**top, "rank": 2}])
        zone = self.read("pour_state")["zones"][0]
        self.assertEqual((zone["isolate"], zone["rank"]), (0.3, 2))
        self.read("move_parts", parts=[{"ref": "R1", "x": 6}, {"ref": "R1", "y": 12}])
        part = self.read("routing_state")["components"][0]
        self.assertEqual((part["x"], part["y"]), (6, 12))
        via = {"net": "GND", "x": 20, "y": 15, "size": 0.8, "drill": 0.4}
        self.read("place_vias", vias=[via])
        self.assertEqual(self.read("remove_items", vias=[via, via])["removed"], 1)

    def test_a_listed_pour_is_that_one(self):
        """Not the others of its net and layer."""
        self.read("apply_pours", pours=[{"net": "GND", "layer": "F.Cu"}])
        patch = {"net": "GND", "layer": "F.Cu", "points": SQUARE, "rank": 2}
        for removed in (lambda row: row, lambda row: {"pours": [row]}):
            self.read("apply_pours", pours=[patch])
            [plane, row] = sorted(self.read("pour_state")["zones"], key=lambda zone: zone["rank"])
            self.assertEqual(self.read("change_pours", pours=[{**row, "isolate": 0.7}])["changed"], 1)
            self.assertEqual(self.read("remove_pours", **removed(row))["removed"], 1)
            self.assertEqual(self.read("pour_state")["zones"], [plane])
            self.assertEqual(self.refuse("remove_pours", **removed(row)), "no_such_item")
            self.assertEqual(self.refuse("change_pours", pours=[{**row, "isolate": 0.7}]), "no_such_item")

    def test_only_a_pour_without_a_shape_fills_the_board(self):
        pour, box = {"net": "GND", "layer": "F.Cu"}, [1, 1, 28, 18]
        for shape in ({"outline": SQUARE}, {"rect": box}, {"outline": {"rect": box}}, {"outline": {"points": SQUARE}}):
            with self.subTest(shape):
                self.read("apply_pours", pours=[{**pour, **shape}])
                self.assertEqual([zone["points"] for zone in self.read("pour_state")["zones"]], [SQUARE])
                self.read("remove_pours", net="GND")
        for shape in ({"polygon": SQUARE}, {"points": []}, {"outline": {}}, {"rect": [1, 1]}, {"fills": [{}]}):
            with self.subTest(shape):
                self.assertEqual(self.refuse("apply_pours", pours=[{**pour, **shape}]), "bad_args")

    def test_teardrops_go_before_the_plane_that_they_lie_in(self):
        like_theirs = {"removeDead": False, "thermals": False}
        self.read("apply_pours", pours=[{"net": "GND", "layer": "F.Cu", **like_theirs}])
        drop = {"net": "IN", "layer": "F.Cu", "points": [[6, 10.4], [6, 9.6], [7.5, 9.9], [7.5, 10.1]]}
        answer = self.read("place_teardrops", teardrops=[drop, {**drop, "net": "GND"}])
        self.assertEqual((answer["applied"], answer["ranksRaised"]), (2, 1))
        self.assertEqual(self.ranks(), [("GND", 1), ("GND", 2), ("IN", 1)])
        self.assertEqual(self.refuse("place_teardrops", teardrops=[{**drop, "points": [[1, 1]]}]), "bad_args")
        self.assertEqual(self.refuse("remove_pours", nets=["GND"]), "ambiguous")
        self.assertEqual(self.read("remove_pours", nets=["GND", "IN"], only="teardrops")["removed"], 2)
        self.assertEqual(self.read("remove_pours", net="GND")["removed"], 1)
        self.assertEqual(self.refuse("remove_pours", nets=["GND"]), "no_such_item")
        self.assertEqual(self.refuse("remove_pours", nets=7), "unknown_net")

    def test_a_pour_close_beside_a_teardrop_makes_room_too(self):
        """One line's width and the clearance must lie between them; the other pour of the layer has a rank to spare."""
        for net, rank, x in (("GND", 1, 20), ("IN", 6, 1)):
            corners = [[x, 15], [x + 5, 15], [x + 5, 18], [x, 18]]
            self.read("apply_pours", pours=[{"net": net, "layer": "F.Cu", "points": corners, "rank": rank}])
        drop = {"net": "OUT_P", "layer": "F.Cu", "width": 0.2, "points": [[19, 16], [19.7, 16], [19.7, 17], [19, 17]]}
        self.assertEqual(self.read("place_teardrops", teardrops=[drop])["ranksRaised"], 1)

    def test_corners_that_repeat_are_drawn_once(self):
        points = [[2, 2], [9, 2], [9.001, 2.001], [5, 8], [2, 2]]
        self.read("apply_pours", pours=[{"net": "GND", "layer": "F.Cu", "points": points}])
        self.assertEqual(self.read("pour_state")["zones"][0]["points"], [[2, 2], [9, 2], [5, 8]])

    def test_a_teardrop_is_drawn_once(self):
        def drop(*points):
            return {"net": "IN", "layer": "F.Cu", "points": list(points)}

        first = drop([6, 10.4], [6, 9.6], [7.5, 9.9], [7.5, 10.1])
        self.assertEqual(self.read("place_teardrops", teardrops=[first, first])["applied"], 1)
        cases = [
            ("the same", first, 0),
            ("a longer one", drop([6, 10.5], [6, 9.5], [8, 9.9], [8, 10.1]), 0),
            ("one that faces it", drop([8, 10.4], [8, 9.6], [6.5, 9.9], [6.5, 10.1]), 1),
            ("of another track there", drop([5.6, 10], [6.4, 10], [6.1, 11.5], [5.9, 11.5]), 1),
        ]
        for name, teardrop, drawn in cases:
            with self.subTest(name):
                answer = self.read("place_teardrops", teardrops=[teardrop])
                self.assertEqual((answer["applied"], answer["mutated"]), (drawn, bool(drawn)))


class Silkscreen(BoardTest):
    def label(self, ref):
        parts = self.read("silk_state")["components"]
        return next(part["name"] for part in parts if part["ref"] == ref)

    def test_designators_stand_where_asked(self):
        names = [
            {"ref": "R1", "x": 4, "y": 12, "size": 0.8, "rotation": 0},
            {"ref": "R3", "x": 16, "y": 7, "size": 1, "rotation": 0},
            {"ref": "R2", "x": 18, "y": 9, "size": 1, "rotation": 90},
        ]
        answer = self.read("apply_silkscreen", names=names)
        self.assertEqual((answer["applied"], answer["failed"], answer["smashed"]), (3, 0, ["R1", "R3", "R2"]))
        for name in names:
            label = self.label(name["ref"])
            self.assertEqual([label[key] for key in ("x", "y", "size")], [name[key] for key in ("x", "y", "size")])
        self.assertEqual([self.label(ref)["side"] for ref in ("R1", "R3")], ["top", "bottom"])
        again = self.read("apply_silkscreen", names=names)
        self.assertEqual(again["commands"], 0)
        self.assertEqual(self.read("apply_silkscreen", names=[])["mutated"], False)

    def test_refusals(self):
        good = {"ref": "R1", "x": 4, "y": 12}
        cases = [({"ref": "R4", "x": 1, "y": 1}, "unknown_part"), ({"ref": "J1", "x": 1, "y": 1}, "no_designator")]
        for bad, code in [*cases, ({"ref": "R2", "x": 1}, "bad_args")]:
            with self.subTest(code):
                self.assertEqual(self.refuse("apply_silkscreen", names=[good, bad]), code)

    def test_a_part_posted_back_stays_where_it_is(self):
        """Its label, too, though the row tells the part's own place beside that of the label."""
        self.assertEqual(self.read("move_parts", parts=[{"designator": "R1", "x": 5, "y": 10}])["moved"], 0)
        part = self.read("silk_state")["components"][0]
        self.assertEqual(self.read("move_parts", parts=[part])["moved"], 0)
        self.read("apply_silkscreen", names=[part])
        self.assertEqual(self.label("R1"), part["name"])

    def test_loose_drawing_is_removed(self):
        line = '<wire x1="-5" y1="1" x2="%s" y2="%s" width="0.1" layer="21"/>'
        stray = line % (-3, 1) + line % (-5, 4)
        self.open("amp.brd", BOARD.replace("<plain>", "<plain>" + stray))
        wire = {"kind": "wire", "x": -5, "y": 1}
        self.assertEqual(self.refuse("remove_graphics", items=[wire]), "ambiguous")
        self.assertEqual(self.refuse("remove_graphics", items=[{**wire, "kind": "text"}]), "no_such_item")
        text = {"kind": "text", "x": 2, "y": 17}
        self.assertEqual(self.read("remove_graphics", items=[wire, wire, text])["removed"], 3)
        silk = self.read("silk_state")
        self.assertEqual((silk["lines"], silk["texts"]), ([], []))

    def test_loose_drawing_is_removed_as_it_is_listed(self):
        loose = """<wire x1="-5" y1="1" x2="-3" y2="1" width="0.1" layer="21"/><wire x1="-5" y1="1" x2="-5" y2="4"
width="0.1" layer="21"/><text x="9" y="9" size="1" layer="25" align="center">A</text>"""
        self.open("amp.brd", BOARD.replace("<plain>", "<plain>" + loose))
        silk = self.read("silk_state")
        self.read("remove_graphics", items=[silk["lines"][1], *silk["texts"]])
        self.assertEqual(self.read("silk_state")["lines"], silk["lines"][:1])


if __name__ == "__main__":
    unittest.main()
