"""A simulated Fusion inside the test's own process, with small EAGLE files to open."""

import os
import tempfile
import unittest
from pathlib import Path

import import_paths  # noqa: F401
import adsk.core
from adsk.base import use_session
from main_thread import MainThread
from session import Session, UserInfo

LIBRARY = """<library name="parts">
<packages>
<package name="0603"><smd name="1" x="-0.85" y="0" dx="1" dy="1.1" layer="1"/>
<smd name="2" x="0.85" y="0" dx="1" dy="1.1" layer="1"/></package>
</packages>
<symbols>
<symbol name="R"><wire x1="-2.54" y1="0" x2="2.54" y2="0" width="0.254" layer="94"/>
<text x="-2.54" y="1.27" size="1.778" layer="95">&gt;NAME</text>
<text x="-2.54" y="-2.54" size="1.778" layer="96">&gt;VALUE</text>
<pin name="1" x="-5.08" y="0" visible="off" length="short" direction="pas"/>
<pin name="2" x="5.08" y="0" visible="off" length="short" direction="pas" rot="R180"/></symbol>
<symbol name="GND"><pin name="GND" x="0" y="2.54" visible="off" length="short" direction="sup" rot="R270"/></symbol>
</symbols>
<devicesets>
<deviceset name="R" prefix="R" uservalue="yes"><gates><gate name="G$1" symbol="R" x="0" y="0"/></gates>
<devices><device name="-0603" package="0603"><connects><connect gate="G$1" pin="1" pad="1"/>
<connect gate="G$1" pin="2" pad="2"/></connects><technologies><technology name=""/>
</technologies></device></devices></deviceset>
<deviceset name="GND" prefix="GND"><gates><gate name="1" symbol="GND" x="0" y="0"/></gates>
<devices><device name=""><technologies><technology name=""/></technologies></device></devices></deviceset>
</devicesets>
</library>"""

_FILE = """<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE eagle SYSTEM "eagle.dtd">
<eagle version="9.6.2"><drawing>
<grid distance="0.1" unitdist="inch" unit="inch" style="lines" multiple="1" display="no"
 altdistance="0.01" altunitdist="inch" altunit="inch"/>
<layers><layer number="91" name="Nets" color="2" fill="1" visible="yes" active="yes"/>
<layer number="94" name="Symbols" color="4" fill="1" visible="yes" active="yes"/>
<layer number="97" name="Info" color="7" fill="1" visible="yes" active="yes"/></layers>
{}
</drawing></eagle>
"""

LIBRARY_FILE = _FILE.format(LIBRARY.replace(' name="parts"', "", 1))

# Two resistors in a row, joined by a wire of the net MID; a wire leaves the second one.
SCHEMATIC_FILE = _FILE.format(
    f"""<schematic><libraries>{LIBRARY}</libraries><attributes/><variantdefs/>
<classes><class number="0" name="default" width="0" drill="0"/></classes>
<parts><part name="R1" library="parts" deviceset="R" device="-0603" value="10k"/>
<part name="R2" library="parts" deviceset="R" device="-0603" value="22k"/></parts>
<sheets><sheet><plain/><instances><instance part="R1" gate="G$1" x="20.32" y="50.8"/>
<instance part="R2" gate="G$1" x="40.64" y="50.8"/></instances><busses/>
<nets><net name="MID" class="0"><segment><pinref part="R1" gate="G$1" pin="2"/><pinref part="R2" gate="G$1" pin="1"/>
<wire x1="25.4" y1="50.8" x2="35.56" y2="50.8" width="0.1524" layer="91"/></segment></net>
<net name="N$1" class="0"><segment><pinref part="R2" gate="G$1" pin="2"/>
<wire x1="45.72" y1="50.8" x2="55.88" y2="50.8" width="0.1524" layer="91"/></segment></net></nets></sheet></sheets>
</schematic>"""
)


class Desk:
    """In place of Fusion's windows: keeps what was shown, and gives the answers that the test prepared."""

    def __init__(self):
        self.title = ""
        self.main = None  # no window, and so nothing on its ribbon
        self.faults = {}
        self.dialogs = []  # what hears of the input to each open dialog
        self.palette = None
        self.asked = []
        self.answers = []

    def show_main(self, title):
        self.title = title

    def show_palette(self, title, texts, width, height):
        self.palette = texts
        return "palette"

    def change(self, window, texts):
        self.palette = texts

    def close(self, window):
        self.palette = None

    def open_dialog(self, title, controls, size, on_input, class_name=None):
        self.dialogs.append(on_input)
        return on_input

    def close_dialog(self, dialog):
        self.dialogs.remove(dialog)

    def fault(self, command, args):
        return self.faults.get(command)

    def ask(self, title, text, buttons):
        self.asked.append(text)
        return self.answers.pop(0) if self.answers else buttons[-1]


class FusionTest(unittest.TestCase):
    """`app` is Fusion's application object, `desk` what the user sees of it, `home` a folder for files."""

    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.home = Path(folder.name)
        os.environ["ZURN_SIM_CLOUD"] = str(self.home / "cloud")
        os.environ["LOCALAPPDATA"] = str(self.home / "local")
        os.environ["APPDATA"] = str(self.home / "roaming")
        os.environ["USERPROFILE"] = str(self.home)
        self.desk = Desk()
        self.session = Session(MainThread(lambda: None), self.desk, UserInfo())
        use_session(self.session)
        self.app = adsk.core.Application.get()
        self.session.new_design()

    def open(self, name, text):
        """Writes a file and opens it, as the program does; answers the document in front."""
        path = self.home / name
        path.write_text(text, "utf-8")
        self.app.executeTextCommand(f"Document.newDesignFromLocal {path}")
        return self.app.activeDocument

    def found(self):
        """What the last rule check of the drawing in front says."""
        return [error.description for error in self.app.activeProduct.errors]

    def copy(self):
        """The drawing in front, read back the way the program reads it."""
        from editor.drawing import Drawing

        self.app.executeTextCommand(f"Document.CopyToDesktop {self.home}/copy")
        return Drawing((self.home / "copy").read_bytes())
