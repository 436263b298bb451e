"""Files that the live board module writes."""

import tarfile
import unittest

from board_support import BOARD, BoardTest


def entities(text):
    """[(kind, {code: [values]})] of a DXF file; the vertices belong to their polyline."""
    lines = text.splitlines()
    found = []
    for code, value in zip(lines[::2], lines[1::2]):
        if code == "0" and value not in ("VERTEX", "SEQEND"):
            found.append((value, {}))
        elif found:
            found[-1][1].setdefault(int(code), []).append(value)
    return [(kind, facts) for kind, facts in found if kind not in ("SECTION", "ENDSEC", "EOF")]


class Dxf(BoardTest):
    def write(self, *layers, **more):
        answer = self.read("board_dxf", layers=list(layers), **more)
        return answer, [entities(file["text"]) for file in answer["files"]]

    def test_silkscreen_of_both_sides(self):
        answer, (top, bottom, user) = self.write("F.SilkS", "B.SilkS", "22", units="in")
        names = [file["name"] for file in answer["files"]]
        self.assertEqual(names, ["F_SilkS.dxf", "B_SilkS.dxf", "L22.dxf"])
        self.assertEqual(len(user), 1)
        texts = [facts for kind, facts in top if kind == "TEXT"]
        self.assertEqual([text[1][0] for text in texts], ["AMP", "R1", "R2", "R10"])
        self.assertEqual(texts[0][10][0], "0.078740")
        below = next(facts for kind, facts in bottom if kind == "TEXT")
        self.assertEqual((below[1][0], below[71], below[10][0]), ("R3", ["2"], f"{16 / 25.4:.6f}"), "read from below")

    def test_texts_never_stand_on_their_head(self):
        turned = BOARD.replace('size="1.5" layer="21">', 'size="1.5" layer="21" rot="{}">')
        for rot, angle, across in (("R90", "90.000000", "0"), ("R180", "0.000000", "2"), ("SR180", "180.000000", "0")):
            with self.subTest(rot):
                self.open("amp.brd", turned.format(rot))
                text = self.write("21")[1][0][0][1]
                self.assertEqual((text[50][0], text[72][0]), (angle, across))

    def test_the_lines_of_a_text_are_aligned_together(self):
        text = BOARD.replace('size="1.5" layer="21">AMP<', 'size="1.5" layer="21" align="{}">AMP\nv2<')
        for align, heights in (("bottom-left", [19.25, 17]), ("center", [18.125, 15.875]), ("top-left", [17, 14.75])):
            with self.subTest(align):
                self.open("amp.brd", text.format(align))
                self.assertEqual([float(facts[20][0]) for _, facts in self.write("21")[1][0][:2]], heights)

    def test_texts_keep_their_letters(self):
        """An R12 file has no letters beyond ASCII, only their codes."""
        self.open("amp.brd", BOARD.replace(">AMP<", ">10\u00b5F 5\u03a9<"))
        self.assertEqual(self.write("21")[1][0][0][1][1][0], "10\\U+00B5F 5\\U+03A9")

    def test_contours_join_lines(self):
        self.assertEqual(len(self.write("20")[1][0]), 4)
        ((kind, facts),) = self.write("20", contours=True)[1][0]
        self.assertEqual((kind, facts[70], len(facts[10])), ("POLYLINE", ["1"], 4))

    def test_refusals(self):
        self.assertEqual(self.act("board_dxf", layers=[])["errorCode"], "bad_args")
        self.assertEqual(self.act("board_dxf", layers=["F.SilkS", "F.Gold"])["errorCode"], "invalid_layer")


class Odb(BoardTest):
    def test_one_archive(self):
        answer = self.read("export_odb", outputDir=str(self.home / "odb"), compression="tgz")
        self.assertTrue(answer["path"].endswith("/odb/amp.odb.tgz"))
        with tarfile.open(answer["path"]) as archive:
            names = archive.getnames()
        self.assertIn("amp/matrix/matrix", names)
        self.assertEqual((answer["nets"], "TOP" in answer["layers"]), (4, True))

    def test_no_tree_is_a_failure(self):
        run = type(self.app).executeTextCommand
        self.app.executeTextCommand = lambda line: run(self.app, line) if "run CAM" not in line else ""
        self.addCleanup(self.app.__dict__.pop, "executeTextCommand", None)
        self.assertEqual(self.act("export_odb", outputDir=str(self.home))["errorCode"], "export_failed")


if __name__ == "__main__":
    unittest.main()
