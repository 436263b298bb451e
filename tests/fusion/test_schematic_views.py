"""The schematic beside its board, as a netlist and as pictures, in a simulated Fusion."""

import unittest
from pathlib import Path

from commands_support import BOARD_FILE
from schematic_support import SCHEMATIC
from test_schematic_wiring import WiringTest


class BesideTheBoard(WiringTest):
    def test_without_a_board_nothing_is_linked(self):
        answer = self.verb("cross_probe", refs=["R1", "XYZ", "GND1"])
        self.assertEqual([(row["ref"], row["linked"]) for row in answer["matches"]], [("R1", False), ("XYZ", False)])
        self.assertTrue(answer["_hint"].startswith("No part named XYZ in the schematic or on the board. "))
        self.assertTrue(answer["_hint"].endswith("every part reads linked:false."))
        self.assertEqual(self.refusal("cross_check"), "no_board")
        self.assertEqual(self.refusal("cross_probe", ref="XYZ"), "designator_not_found")

    def test_parts_are_paired_and_shown_in_both_editors(self):
        self.ask("show_2d_board", make=True)
        self.ask("save_to_cloud")
        answer = self.verb("cross_probe", path="/2/1", select=True)
        self.assertEqual((answer["schematic"], answer["board"]), ("amp", "amp"), "without the version of their tabs")
        self.assertEqual((answer["selected"], answer["matches"][0]["board"]["package"]), (["R3"], "0603"))
        self.assertEqual(self.typed.count("SHOW 'R3'"), 2)
        self.assertEqual(self.verb("cross_check")["matched"], 4)
        self.assertEqual(self.app.activeProduct.productType, "BoardProductType")

    def test_what_only_one_side_has(self):
        self.open("amp.brd", BOARD_FILE)
        check = self.verb("cross_check")
        self.assertEqual((check["onSheetNotOnBoard"], check["onBoardNotOnSheet"]), (["R3", "U1"], ["J1", "LOGO"]))


class Files(WiringTest):
    def test_a_netlist(self):
        path = self.home / "out" / "it's.net"
        answer = self.verb("export_spice", outputPath=str(path))
        self.assertEqual((answer["unmapped"], answer["elements"]), (["R1", "R2", "R3", "U1"], 0))
        self.assertEqual(answer["sizeBytes"], path.stat().st_size)

    def test_an_old_file_outlives_a_failed_export(self):
        path = self.home / "old"
        path.write_text("mine")
        self.tamper = lambda line: None if "EXPORT" in line else line
        self.assertEqual(self.refusal("export_spice", outputPath=str(path)), "export_failed")
        self.assertEqual(self.refusal("sch_render", png=str(path)), "render_failed")
        self.assertIsNone(self.verb("sch_zoom", ref="R1", outputPath=str(path))["image"])
        self.assertEqual(path.read_text(), "mine")

    def test_parts_are_framed(self):
        answer = self.verb("sch_zoom", refs=["R3", "R1"], outputPath=str(self.home / "r1.png"))
        self.assertEqual((answer["found"], answer["missing"]), (["R1"], ["R3"]))
        self.assertEqual(answer["rectMm"], [10.24, 45.8, 30.4, 55.8])
        self.assertTrue(Path(answer["image"]).read_bytes().startswith(b"\x89PNG"))
        self.assertEqual(self.refusal("sch_zoom", ref="R77"), "designator_not_found")

    def test_a_sheet_as_a_picture(self):
        """Fusion tells what it draws; else that is estimated from the file."""
        path = str(self.home / "sheet.png")
        answer = self.verb("sch_render", png=path, sheet="Power", width=800)
        self.assertAlmostEqual(answer["width"], 800, delta=20)
        date = '<text x="200" y="10" size="2">&gt;LAST_DATE_TIME</text>'
        self.open("dated.sch", SCHEMATIC.replace('<symbol name="LETTER">', f'<symbol name="LETTER">{date}'))
        self.assertEqual(self.verb("sch_render", png=path)["ignoredMm"], [[200.0, 10.0, 264.0, 12.0]])
        self.assertEqual(self.verb("sch_render", png=path, sheet=2)["ignoredMm"], [])
        self.tamper = lambda line: None if line.startswith("RUN") else line
        estimated = self.verb("sch_render", png=path, sheet=2, width=800)
        for told, guessed in zip(answer["extentMm"], estimated["extentMm"]):
            self.assertAlmostEqual(told, guessed, delta=12)
        cases = [{"png": None}, {"drawingSheet": False}, {"filePath": "/x.sch"}]
        codes = [self.refusal("sch_render", **{"png": path, **case}) for case in cases]
        self.assertEqual(codes, ["bad_args", "unsupported", "unsupported"])


if __name__ == "__main__":
    unittest.main()
