"""What the editor writes to disk: pictures, scripts and netlists."""

import struct

from support import LIBRARY_FILE, SCHEMATIC_FILE, FusionTest


def png_size(path):
    return struct.unpack(">II", path.read_bytes()[16:24])


class Exports(FusionTest):
    def run_line(self, line):
        return self.app.executeTextCommand("Electron.run " + line)

    def test_a_picture_has_the_size_of_what_it_shows(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        path = self.home / "sheet.png"
        self.run_line(f"EXPORT IMAGE '{path}' 254")
        width = png_size(path)[0]
        self.assertAlmostEqual(width, (55.88 - 15.24) * 10, delta=5)
        self.run_line(f"WINDOW (0mm 0mm) (20mm 10mm); SET CONFIRM YES; EXPORT IMAGE '{path}' WINDOW 254")
        self.assertEqual(png_size(path), (200, 100))
        self.run_line(f"EXPORT IMAGE '{path}' 254")
        self.assertIn("Overwrite?", self.desk.asked[0])
        self.assertEqual(png_size(path), (200, 100))
        self.run_line(f"WINDOW FIT; EXPORT IMAGE '{self.home}/huge.png' 60000")
        self.assertFalse((self.home / "huge.png").exists())

    def test_hidden_layers_are_not_drawn(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        pictures = []
        for number, layers in enumerate(["ALL", "NONE", "LAST"]):
            path = self.home / f"{number}.png"
            self.run_line(f"DISPLAY {layers}; EXPORT IMAGE '{path}' 100")
            pictures.append(path.read_bytes())
        self.assertNotEqual(pictures[0], pictures[1])
        self.assertEqual(pictures[0], pictures[2])

    def test_a_library_as_a_script(self):
        self.open("parts.lbr", LIBRARY_FILE)
        self.run_line(f"EXPORT SCRIPT '{self.home}/parts.scr'")
        script = (self.home / "parts.scr").read_text()
        for line in ["Edit 'R.sym';", "Edit '0603.pac';", "Edit 'GND.dev';", "Smd '1' 1 1.1 -0 R0 (-0.85 0);"]:
            self.assertIn(line + "\n", script)

    def test_a_program_reports_on_the_drawing(self):
        self.open("amp.sch", SCHEMATIC_FILE)
        self.run_line("SET CONFIRM YES; EDIT .s2; TEXT here (10mm 20mm)")
        report = self.home / "report.txt"
        cases = [
            ('if (sheet) sheet(SH) output("REPORT", "wt") printf("%d", SH.number);', "2"),
            (
                """#usage "Areas"
                // Each sheet with its right edge.
                string path = "REPORT"; int count = 0;
                output(path, "wt") { schematic(S) { S.sheets(SH) { count = count + 1;
                  if (SH.number > 1 && SH.area.x1 != 0)
                    printf("%d of %s: %.2f\\n", SH.number, S.name, u2mm(SH.area.x1));
                  else printf("one\\n"); } } printf("%d", count); }""",
                "one\n2 of amp: 10.00\n2",
            ),
            ('output("REPORT") if (board) printf("a board"); else printf("no " + "board");', "no board"),
        ]
        for program, expected in cases:
            (self.home / "report.ulp").write_text(program.replace("REPORT", str(report)))
            self.run_line(f"RUN '{self.home}/report.ulp';")
            self.assertEqual(report.read_text(), expected)
        for broken in ["printf(1);", "frobnicate();", "schematic(S) S.nonsense(N) ;", "int a = ;", "{"]:
            (self.home / "report.ulp").write_text(broken)
            with self.subTest(broken), self.assertRaises(RuntimeError):
                self.run_line(f"RUN '{self.home}/report.ulp';")

    def test_parts_without_a_model_stand_in_the_netlist_as_remarks(self):
        mapping = """<spice><pinmapping spiceprefix="R"><pinmap gate="G$1" pin="2" pinorder="2"/>
            <pinmap gate="G$1" pin="1" pinorder="1"/></pinmapping><model/></spice></deviceset>"""
        for text, expected in [
            (SCHEMATIC_FILE, ["_R1 MID 10k", "_R2 MID N$1 22k"]),
            (SCHEMATIC_FILE.replace("</deviceset>", mapping, 1), ["R_R1 NC_R1_1 MID 10k", "R_R2 MID N$1 22k"]),
        ]:
            self.open("amp.sch", text)
            self.run_line(f"SET CONFIRM YES; EXPORT SPICENETLIST '{self.home}/amp.cir'")
            self.assertEqual((self.home / "amp.cir").read_text().splitlines()[1:-1], expected)


if __name__ == "__main__":
    import unittest

    unittest.main()
