"""A small board, open in a simulated Fusion, and the live board module run on it as the program runs it."""

from commands_support import CommandsTest

from bundle import bundle
from zurn_bridge.open_documents import identity

_MODULE = bundle("board/live_board.py")

_RESISTOR = """<package name="0603"><smd name="1" x="-0.85" y="0" dx="1" dy="1.1" layer="1"/>
<smd name="2" x="0.85" y="0" dx="1" dy="1.1" layer="1"/>
<wire x1="-0.4" y1="0.4" x2="0.4" y2="0.4" width="0.1" layer="21"/>
<text x="-1" y="1" size="1" layer="25">&gt;NAME</text></package>"""

_EDGES = ((0, 0, 30, 0), (30, 0, 30, 20), (30, 20, 0, 20), (0, 20, 0, 0))

_LAYERS = [(1, "Top"), (16, "Bottom"), (17, "Pads"), (18, "Vias"), (19, "Unrouted"), (20, "Dimension"), (21, "tPlace")]
_LAYERS += [(22, "bPlace"), (25, "tNames"), (26, "bNames"), (27, "tValues"), (28, "bValues")]
_LAYER = '<layer number="%s" name="%s" color="7" fill="1" visible="yes" active="yes"/>'

# R1 and R2 stand in a row on top, R3 lies at the bottom, J1 is a pin that goes through. IN is routed from R1 to R2.
BOARD = f"""<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE eagle SYSTEM "eagle.dtd">
<eagle version="9.6.2"><drawing><grid distance="0.1" unitdist="mm" unit="mm"/>
<layers>{"".join(_LAYER % row for row in _LAYERS)}</layers>
<board><plain>
{"".join('<wire x1="%s" y1="%s" x2="%s" y2="%s" width="0" layer="20"/>' % edge for edge in _EDGES)}
<text x="2" y="17" size="1.5" layer="21">AMP</text></plain>
<libraries><library name="parts"><packages>{_RESISTOR}
<package name="PIN"><pad name="1" x="0" y="0" drill="1" diameter="1.8"/></package><package name="LOGO"/></packages>
</library></libraries>
<classes><class number="0" name="default" width="0" drill="0"/>
<class number="1" name="Power" width="0.5" drill="0.4"><clearance class="1" value="0.3"/></class></classes>
<designrules name="mine"><param name="layerSetup" value="(1*16)"/><param name="mdWireWire" value="0.2mm"/>
<param name="msWidth" value="0.15mm"/><param name="msDrill" value="0.3mm"/></designrules>
<elements>
<element name="R1" library="parts" package="0603" value="10k" x="5" y="10">
<attribute name="MPN" value="RC10K"/></element>
<element name="R2" library="parts" package="0603" value="10k" x="15" y="10">
<attribute name="mpn" value="RC10K"/></element>
<element name="R3" library="parts" package="0603" value="22k" x="15" y="5" rot="MR0"/>
<element name="R10" library="parts" package="0603" value="1k" x="25" y="15" rot="R90" populate="no"/>
<element name="J1" library="parts" package="PIN" value="" x="25" y="5"/>
<element name="LOGO" library="parts" package="LOGO" value="" x="3" y="3"/>
</elements>
<signals>
<signal name="IN"><contactref element="R1" pad="2"/><contactref element="R2" pad="1"/>
<wire x1="5.85" y1="10" x2="14.15" y2="10" width="0.25" layer="1"/></signal>
<signal name="GND" class="1"><contactref element="R2" pad="2"/>
<contactref element="R3" pad="1"/><contactref element="J1" pad="1"/></signal>
<signal name="OUT_P"><contactref element="R1" pad="1"/></signal>
<signal name="OUT_N"><contactref element="R3" pad="2"/></signal>
</signals></board></drawing></eagle>
"""


class BoardTest(CommandsTest):
    def setUp(self):
        super().setUp()
        self.open("amp.brd", BOARD)

    def open(self, name, text):
        """A board that is opened is the one meant from then on."""
        document = super().open(name, text)
        if name.endswith(".brd"):
            self.board = identity(document)
        return document

    def act(self, action, **args):
        """Whatever the action answers."""
        args = {"expectDocument": self.board, **args}
        script = f"{_MODULE}\n\nresult = handle(app, {args!r}, {action!r})\n"
        return self.ask("run_modeling_script", script=script)["result"]

    def read(self, action, **args):
        answer = self.act(action, **args)
        self.assertTrue(answer["success"], answer)
        return answer

    def refuse(self, action, **args):
        """The error code of an action that must change nothing."""
        before = self.read("board_source")["source"]
        answer = self.act(action, **args)
        self.assertEqual(answer["success"], False, answer)
        self.assertEqual(self.read("board_source")["source"], before)
        return answer["errorCode"]

    def interfere(self, change):
        """`change(line)` gives the line that Fusion carries out instead."""
        run = type(self.app).executeTextCommand
        self.app.executeTextCommand = lambda line: run(self.app, change(line))
        self.addCleanup(self.app.__dict__.pop, "executeTextCommand", None)
