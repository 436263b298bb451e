"""The add-in's commands, and the modules that are sent to it, run in a simulated Fusion of the test's own process."""

import surroundings  # noqa: F401
from support import FusionTest

from bundle import bundle
from zurn_bridge import commands, files_on_disk, meant
from zurn_bridge.replies import AnswerFirst

# R1 lies on top, R2 at the bottom, J1 is not populated, LOGO has nothing to solder. Four copper layers.
BOARD_FILE = """<eagle version="9.6.2"><drawing><layers><layer number="1" name="Top" color="4" fill="1"/></layers>
<board>
<libraries><library name="parts"><packages>
<package name="0603"><smd name="1" x="-0.85" y="0" dx="1" dy="1.1" layer="1"/></package><package name="LOGO"/>
</packages></library></libraries>
<designrules name="mine"><description language="en">&lt;b&gt;My "rules"&lt;/b&gt;</description>
<param name="layerSetup" value="(1*2+3*16)"/><param name="msWidth" value="0.15mm"/></designrules>
<elements>
<element name="R2" library="parts" package="0603" value="22k" x="20" y="5.5" rot="MR90.5"/>
<element name="R1" library="parts" package="0603" value="10k" x="10" y="5"/>
<element name="J1" library="parts" package="0603" value="" x="0" y="0" populate="no"/>
<element name="LOGO" library="parts" package="LOGO" value="" x="0" y="0"/>
</elements>
<signals><signal name="GND"/></signals>
</board></drawing></eagle>
"""


class CommandsTest(FusionTest):
    caller = ""  # the agent for whom commands run

    def setUp(self):
        super().setUp()
        meant._known.callers.clear()  # as in a Fusion that has just started
        files_on_disk._known.in_cloud.clear()

    def open(self, name, text):
        """As a step of a verb, though nobody notes what it holds."""
        with commands.noting(self.app, self.caller):
            return super().open(name, text)

    def open_by_hand(self, name, text):
        return super().open(name, text)

    def run_command(self, command, /, **args):
        """The answer; what the command does after it has answered is done too."""
        answer = commands.answer(commands.COMMANDS[command], self.app, args, self.caller)
        if isinstance(answer, AnswerFirst):
            answer.afterwards()
            answer = answer.answer
        return answer

    def ask(self, command, /, **args):
        answer = self.run_command(command, **args)
        self.assertTrue(answer["success"], answer)
        return answer["data"]

    def refused(self, command, /, **args):
        answer = self.run_command(command, **args)
        self.assertFalse(answer["success"])
        return answer

    def id_in_front(self):
        return self.ask("get_app_state")["documentId"]

    def names(self):
        return [document.name for document in self.app.documents]


class ModulesTest(CommandsTest):
    def run_module(self, name, last_line):
        """What the program gets when it sends a module with that line at its end."""
        return self.ask("run_modeling_script", script=bundle(name) + last_line)["result"]
