"""A small schematic, open in a simulated Fusion, with the schematic module to read and edit it.

Sheet 1: R1 and R2 side by side, joined by MID; U1, whose output is on OUT and whose ground pin is on GND; two parts of
the dual amplifier U2; a bus D[0..3] with an entry for D0. Sheet 2, "Power": R3 alone, and a module instance.
"""

from commands_support import CommandsTest
from support import LIBRARY

from bundle import bundle
from zurn_bridge.open_documents import identity

MODULE = bundle("schematic/schematic.py")

CHIPS = """<library name="chips">
<packages><package name="SOT23-5"/><package name="SO8"/></packages>
<symbols>
<symbol name="AMP"><wire x1="-5.08" y1="5.08" x2="5.08" y2="0" width="0.254" layer="94"/>
<text x="2.54" y="5.08" size="1.778" layer="95">&gt;NAME</text>
<pin name="IN" x="-7.62" y="0" length="short" direction="in"/>
<pin name="OUT" x="7.62" y="0" length="short" direction="out" rot="R180"/></symbol>
<symbol name="POWER"><pin name="V+" x="0" y="7.62" length="middle" direction="pwr" rot="R270"/>
<pin name="GND@1" x="0" y="-7.62" length="middle" direction="pwr" rot="R90"/></symbol>
<symbol name="LETTER"><frame x1="0" y1="0" x2="280" y2="216" columns="6" rows="4" layer="94"/></symbol>
</symbols>
<devicesets>
<deviceset name="LMV321" prefix="U"><description>One amplifier</description>
<gates><gate name="A" symbol="AMP" x="0" y="0"/><gate name="P" symbol="POWER" x="20.32" y="0"/></gates>
<devices><device name="" package="SOT23-5"><connects><connect gate="A" pin="IN" pad="3"/>
<connect gate="A" pin="OUT" pad="4"/>
<connect gate="P" pin="V+" pad="5"/><connect gate="P" pin="GND@1" pad="1 2"/></connects>
<technologies><technology name=""><attribute name="MPN" value="LMV321"/><attribute name="ZURN_PINMAP" value="1"/>
</technology>
</technologies></device></devices></deviceset>
<deviceset name="SHEET_LETTER" prefix="FRAME"><gates><gate name="G$1" symbol="LETTER" x="0" y="0"/></gates>
<devices><device name=""><technologies><technology name=""/></technologies></device></devices></deviceset>
</devicesets></library>"""

SCHEMATIC = f"""<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE eagle SYSTEM "eagle.dtd">
<eagle version="9.6.2"><drawing>
<grid distance="0.1" unitdist="inch" unit="inch" style="lines" multiple="1" display="no"
 altdistance="0.01" altunitdist="inch" altunit="inch"/>
<layers><layer number="91" name="Nets" color="2" fill="1" visible="yes" active="yes"/>
<layer number="97" name="Info" color="7" fill="1" visible="yes" active="yes"/></layers>
<schematic><libraries>{LIBRARY}{CHIPS}</libraries>
<attributes><attribute name="REV" value="A"/></attributes>
<variantdefs><variantdef name="lite"/></variantdefs>
<classes><class number="0" name="default" width="0" drill="0"/></classes>
<modules><module name="SUPPLY" dx="30.48" dy="20.32"><ports><port name="VIN" side="left" coord="2.54" direction="in"/>
<port name="VOUT" side="right" coord="0" direction="out"/></ports><parts/><sheets><sheet><plain/><instances/><busses/>
<nets/></sheet></sheets>
</module></modules>
<parts>
<part name="R1" library="parts" deviceset="R" device="-0603" value="10k"><attribute name="MPN" value="RC0603"/>
<variant name="lite" populate="no"/></part>
<part name="R2" library="parts" deviceset="R" device="-0603" value="22k"><variant name="lite" value="33k"/></part>
<part name="R3" library="parts" deviceset="R" device="-0603" value="1k"/>
<part name="U1" library="chips" deviceset="LMV321" device=""/>
<part name="GND1" library="parts" deviceset="GND" device=""/>
<part name="FRAME1" library="chips" deviceset="SHEET_LETTER" device=""/>
</parts>
<sheets>
<sheet><plain><text x="10.16" y="101.6" size="2.54" layer="97">Input stage</text></plain>
<instances>
<instance part="R1" gate="G$1" x="20.32" y="50.8"/>
<instance part="R2" gate="G$1" x="40.64" y="50.8"/>
<instance part="U1" gate="A" x="63.5" y="76.2"/>
<instance part="U1" gate="P" x="88.9" y="76.2" rot="MR0"/>
<instance part="GND1" gate="1" x="88.9" y="60.96"/>
<instance part="FRAME1" gate="G$1" x="0" y="0"/>
</instances>
<busses><bus name="D[0..3]"><segment><wire x1="10.16" y1="20.32" x2="101.6" y2="20.32" width="0.762" layer="92"/>
</segment></bus></busses>
<nets>
<net name="MID" class="0"><segment><pinref part="R1" gate="G$1" pin="2"/><pinref part="R2" gate="G$1" pin="1"/>
<wire x1="25.4" y1="50.8" x2="35.56" y2="50.8" width="0.1524" layer="91"/></segment></net>
<net name="OUT" class="0"><segment><pinref part="U1" gate="A" pin="OUT"/>
<wire x1="71.12" y1="76.2" x2="78.74" y2="76.2" width="0.1524" layer="91"/>
<label x="78.74" y="76.2" size="1.778" layer="95" xref="yes"/></segment></net>
<net name="GND" class="0"><segment><pinref part="U1" gate="P" pin="GND@1"/><pinref part="GND1" gate="1" pin="GND"/>
<wire x1="88.9" y1="68.58" x2="88.9" y2="63.5" width="0.1524" layer="91"/></segment></net>
<net name="D0" class="0"><segment><wire x1="30.48" y1="20.32" x2="27.94" y2="22.86" width="0.1524" layer="91"/>
<wire x1="27.94" y1="22.86" x2="27.94" y2="35.56" width="0.1524" layer="91"/></segment></net>
</nets></sheet>
<sheet><description>Power</description><plain/>
<moduleinsts><moduleinst name="PSU1" module="SUPPLY" x="101.6" y="50.8"/></moduleinsts>
<instances><instance part="R3" gate="G$1" x="50.8" y="50.8" rot="R90"/></instances><busses/>
<nets><net name="GND" class="0"><segment><pinref part="R3" gate="G$1" pin="1"/>
<wire x1="50.8" y1="45.72" x2="50.8" y2="38.1" width="0.1524" layer="91"/></segment></net>
<net name="VIN" class="0"><segment><portref moduleinst="PSU1" port="VIN"/>
<wire x1="83.82" y1="53.34" x2="78.74" y2="53.34" width="0.1524" layer="91"/></segment></net></nets></sheet>
</sheets></schematic></drawing></eagle>
"""


class SchematicTest(CommandsTest):
    """`run_verb` answers the module's reply; `verb` expects a success, `refusal` a failure and answers its code: for a
    list of which nothing could be done, that of the first row.

    `typed` has the lines that the editor got. `tamper(line)` can make another line of each, or None to swallow it.
    `copies` counts how often the schematic was read.
    """

    source = SCHEMATIC

    def setUp(self):
        super().setUp()
        self.open("amp.sch", self.source)
        self.typed = []
        self.copies = 0
        self.tamper = lambda line: line
        run_command = self.app.executeTextCommand

        def watched(command):
            name, _, line = command.partition(" ")
            self.copies += name == "Document.CopyToDesktop"
            if name != "Electron.run":
                return run_command(command)
            self.typed.append(line)
            line = self.tamper(line)
            return run_command(f"{name} {line}") if line else ""

        self.app.executeTextCommand = watched
        self.addCleanup(self.app.__dict__.pop, "executeTextCommand")

    def open(self, name, text):
        """A schematic that is opened is the one meant from then on."""
        document = super().open(name, text)
        if name.endswith(".sch"):
            self.schematic = identity(document)
        return document

    def run_verb(self, action, /, **args):
        args = {"expectDocument": self.schematic, **args}
        script = f"{MODULE}\n\nresult = handle(app, {args!r}, {action!r})"
        answer = self.run_command("run_modeling_script", script=script)
        self.assertTrue(answer["success"], answer)
        return answer["data"]["result"]

    def verb(self, action, /, **args):
        reply = self.run_verb(action, **args)
        self.assertTrue(reply["success"], reply)
        return reply

    def revision(self):
        return self.verb("sch_page")["revision"]

    def type(self, line):
        """The user types a line."""
        self.app.executeTextCommand("Electron.run " + line)

    def refusal(self, action, /, **args):
        reply = self.run_verb(action, **args)
        self.assertFalse(reply["success"], reply)
        return reply["failed"][0]["code"] if "failed" in reply else reply["errorCode"]
