"""What the user draws next looks as it would have without the verbs that ran before."""

import re
import unittest

from board_support import BoardTest
from schematic_support import SchematicTest


def settings(editor):
    shown = [layer.get("visible") for layer in editor.drawing.root.iterfind("drawing/layers/layer")]
    return dict(editor.style), editor.layer, editor.wire_bend, editor.confirm, dict(editor.grid.attrib), shown


class OnTheBoard(BoardTest):
    def test_every_change_leaves_them(self):
        drop = {"net": "IN", "layer": "F.Cu", "points": [[8, 9.9], [8, 10.1], [7, 10.4], [7, 9.6]]}
        pour = {"net": "GND", "layer": "B.Cu", "isolate": 0.4, "removeDead": False, "thermals": False}
        track = {"net": "IN", "layer": "F.Cu", "start": {"x": 5.85, "y": 10}, "end": {"x": 14.15, "y": 10}}
        cases = [
            ("place_teardrops", {"teardrops": [drop]}),
            ("apply_pours", {"pours": [pour]}),
            ("change_pours", {"pours": [{"net": "GND", "rank": 3, "thermals": False}]}),
            ("route_net", {"net": "GND", "layer": "B.Cu", "paths": [[{"x": 2, "y": 2}, {"x": 4, "y": 3}]]}),
            ("place_vias", {"vias": [{"net": "GND", "x": 3, "y": 15, "drill": 0.4, "size": 0.8}]}),
            ("set_track_width", {"net": "IN", "width": 0.6}),
            ("net_classes", {"name": "Power", "nets": ["IN"]}),
            ("apply_silkscreen", {"names": [{"ref": "R1", "x": 5, "y": 12, "size": 0.8}]}),
            ("remove_items", {"tracks": [track]}),
        ]
        editor = self.session.active.editor
        editor.run("LAYER 1")
        before = settings(editor)
        for refused in (True, False):
            for action, args in cases:
                with self.subTest(action, refused=refused):
                    if refused:  # the line's last command
                        self.interfere(lambda line: re.sub("[^;]+; SET CONFIRM OFF", "NONSENSE; SET CONFIRM OFF", line))
                    self.assertEqual(self.act(action, **args)["success"], not refused)
                    self.app.__dict__.pop("executeTextCommand", None)
                    self.assertEqual(settings(editor), before)


class OnTheSheet(SchematicTest):
    def test_every_change_leaves_them(self):
        text = {"text": "LAYER 1; hot", "at": [1, 1], "sizeMm": 3, "align": "center"}
        bus = {"points": [[120, 20], [130, 100]], "label": "A[0..3]"}
        editor = self.session.active.editor
        before = settings(editor)
        for refused in (True, False):
            for action, args in [("sch_text", text), ("sch_bus", bus)]:
                with self.subTest(action, refused=refused):
                    if refused:
                        self.tamper = lambda line: re.sub("(TEXT|BUS) '", "NONSENSE '", line)
                    self.assertEqual(self.run_verb(action, **args)["success"], not refused)
                    self.tamper = lambda line: line
                    self.assertEqual(settings(editor), before)


if __name__ == "__main__":
    unittest.main()
