"""The files for a fab: made of the board as it is, and looked at before they are called done."""

import json
import re
import unittest
import unittest.mock
import zipfile
from pathlib import Path

from commands_support import CommandsTest
from zurn_bridge.commands import board, gerbers
from zurn_bridge.eagle_board import Board

OUTLINE = "".join(
    f'<wire x1="{x1}" y1="{y1}" x2="{x2}" y2="{y2}" width="0" layer="20"/>'
    for x1, y1, x2, y2 in ((0, 0, 20, 0), (20, 0, 20, 10), (20, 10, 0, 10), (0, 10, 0, 0))
)

# Four layers, of which the lower two are 303 and 304. The plane on layer 2 was never poured.
BOARD = f"""<eagle version="9.7.0"><drawing><settings><setting extendedlayers="yes"/></settings>
<layers><layer number="1" name="Top" fill="1"/></layers><board><plain>{OUTLINE}</plain>
<libraries><library name="parts"><packages><package name="PIN"><pad name="1" x="0" y="0" drill="1"/>
<smd name="2" x="2" y="0" dx="1" dy="1" layer="1"/></package></packages></library></libraries>
<designrules name="mine"><param name="layerSetup" value="(1+2*63+64)"/></designrules>
<elements><element name="J1" library="parts" package="PIN" value="" x="3" y="3"/></elements>
<signals><signal name="GND"><contactref element="J1" pad="1"/>
<polygonpour layer="2" width="0.2" rank="1"><polygonoutlineobjects><vertex x="1" y="1"/><vertex x="19" y="1"/>
<vertex x="19" y="9"/><vertex x="1" y="9"/></polygonoutlineobjects></polygonpour></signal>
<signal name="SIG"><via x="10" y="5" extent="1-64" drill="0.3"/>
<wire x1="10" y1="5" x2="13" y2="5" width="0.2" layer="303"/>
<wire x1="10" y1="5" x2="17" y2="5" width="0.2" layer="304"/>
</signal></signals></board></drawing></eagle>
"""


class Gerbers(CommandsTest):
    def export(self):
        return self.run_command("export_gerbers", outputDir=f"{self.home}/fab")

    def spoil_the_job(self, spoil):
        """Fusion understands the job otherwise than it was meant."""
        run = type(self.app).executeTextCommand

        def run_spoiled(line):
            if found := re.search(r"run CAM '([^']*)'", line):
                job = json.loads(Path(found[1]).read_text("utf-8"))
                spoil(job["outputs"])
                Path(found[1]).write_text(json.dumps(job), "utf-8")
            return run(self.app, line)

        self.app.executeTextCommand = run_spoiled
        self.addCleanup(self.app.__dict__.pop, "executeTextCommand", None)

    def test_each_layer_has_its_copper(self):
        self.open("amp.brd", BOARD)
        answer = self.export()["data"]
        self.assertEqual((Path(answer["zipPath"]).name, answer["camJob"]), ("amp-gerbers.zip", "jlcpcb-4layers.cam"))
        with zipfile.ZipFile(answer["zipPath"]) as archive:
            self.assertEqual((archive.namelist(), len(answer["files"])), (answer["files"], answer["fileCount"]))
            self.assertIn(b"G36*", archive.read("amp.G1"))
            self.assertIn(b"X130000Y50000D01*", archive.read("amp.G2"))
            self.assertIn(b"X170000Y50000D01*", archive.read("amp.GBL"))
            self.assertEqual(json.loads(archive.read("gerber_job.gbrjob"))["Overall"]["LayerNumber"], 4)

    def test_nobody_orders_the_persons_board_by_naming_none(self):
        files = {
            "export_gerbers": {"outputDir": f"{self.home}/fab"},
            "export_cpl": {"outputPath": f"{self.home}/placed.csv"},
            "export_eagle_source": {"outputPath": f"{self.home}/board.brd"},
        }

        def codes(**more):
            return {self.run_command(command, **args, **more).get("errorCode") for command, args in files.items()}

        self.open_by_hand("his.brd", BOARD)
        self.assertEqual(codes(fromCaller=True), {None}, "the only one")
        self.open("ours.brd", BOARD)
        self.assertEqual(codes(fromCaller=True), {None})
        self.open_by_hand("another.brd", BOARD)
        self.assertEqual(codes(fromCaller=True), {"document_not_named"})
        self.assertEqual(codes(fromCaller=True, expectDocument="another"), {None})
        self.assertEqual(codes(), {None}, "a step of a verb that has looked for its board")

    def test_the_job_has_the_boards_layers(self):
        for layers in ([1, 304], [1, 2, 16], [1, 2, 3, 16]):
            copper = gerbers.outputs_of(gerbers.job_for(board.bundled(layers, "cam"), layers), "Copper")
            self.assertEqual([output["layers"][0] for output in copper], layers)
            self.assertEqual(copper[-1]["name"], "Bottom Copper")

    def test_what_is_missing_is_refused(self):
        self.open("amp.brd", BOARD)
        for spoil, error in (
            (lambda groups: groups[0]["outputs"][3].update(layers=[16, 17, 18]), "the copper of B.Cu is missing"),
            (lambda groups: groups[0]["outputs"][1].update(layers=[17, 18]), "the copper of In1.Cu is missing"),
            (lambda groups: groups[0]["outputs"].pop(0), "the copper of F.Cu is missing"),
            (lambda groups: groups[0]["outputs"][5].update(layers=[46]), "the bottom solder mask has no openings"),
            (lambda groups: groups[0]["outputs"].pop(6), "the top solder paste has no openings"),
            (lambda groups: groups[0]["outputs"].pop(), "the outline is missing"),
            (lambda groups: groups.pop(), "the drill files have 0 of 2 holes"),
            (lambda groups: groups.clear(), "wrote no files"),
            (lambda groups: groups.append({"output_type": "gerber", "outputs": [{}]}), "did not run the CAM job"),
        ):
            with self.subTest(error):
                self.spoil_the_job(spoil)
                answer = self.export()
                self.assertIn(error, answer["error"])
                self.assertIn("MANUFACTURING EXPORT", answer["_hint"])
                self.assertEqual(list(Path(self.home, "fab").iterdir()), [])

    def test_pads_without_openings_are_missed(self):
        chips = "".join(
            f'<element name="J{n}" library="parts" package="PIN" value="" x="{3 * n}" y="7"/>' for n in range(2, 6)
        )
        self.open("amp.brd", BOARD.replace("</elements>", f"{chips}</elements>"))
        written = gerbers.written_files

        def without_some(app, job):
            files = written(app, job)
            mask = next(name for name in files if name.endswith(".GTS"))
            return {**files, mask: re.sub(rb"X[^\n]*D0?3\*\n", b"", files[mask], count=1)}

        with unittest.mock.patch.object(gerbers, "written_files", without_some):
            self.assertIn("the top solder mask has no openings for 1 of 10 pads", self.export()["error"])

    def test_every_place_is_drilled_once_at_least(self):
        # One via stands in the pad of J1.
        vias = "".join(f'<via x="{x}" y="3" extent="1-64" drill="0.3"/>' for x in (3, 6, 8))
        drawn = Board(BOARD.replace('<signal name="SIG">', f'<signal name="SIG">{vias}').encode())
        job = gerbers.job_for(board.bundled(drawn.copper_layers(), "cam"), drawn.copper_layers())
        for drilled, refused in ((5, False), (4, False), (3, True)):
            missing = gerbers.missing_cuts(drawn, job, {"a.xln": b"X1Y1\n" * drilled})
            self.assertEqual(f"the drill files have {drilled} of 4 holes" in missing, refused)

    def test_files_that_break_off_are_refused(self):
        whole = {"a.GTL": b"%FSLAX34Y34*%\nX1Y1D03*\nM02*\n", "a.xln": b"M48\nX1Y1\nM30", "a.gbrjob": b"{}"}
        self.assertEqual(list(gerbers.unfinished(whole)), [])
        short = {name: data[:-5] for name, data in whole.items()}
        self.assertEqual(list(gerbers.unfinished(short)), ["a.GTL breaks off", "a.xln breaks off"])

    def test_a_board_that_fusion_did_not_pour_is_refused(self):
        self.open("amp.brd", BOARD)
        with unittest.mock.patch.object(gerbers, "pour"):
            self.assertIn("none of the board's pours has copper", self.export()["error"])

    def test_a_pour_that_reaches_nothing_yet_stops_no_files(self):
        for what, old, new in (
            ("a pad beside it", 'x="3" y="3"', 'x="0.5" y="3"'),
            ("a pad on another layer", 'element="J1" pad="1"', 'element="J1" pad="2"'),
        ):
            with self.subTest(what):
                self.open("amp.brd", BOARD.replace(old, new))
                self.assertTrue(self.export()["success"])

    def test_copper_outside_the_stack_is_refused(self):
        self.open("amp.brd", BOARD.replace('layer="303"', 'layer="16"'))
        self.assertIn("layer 16 has copper", self.export()["error"])


if __name__ == "__main__":
    unittest.main()
