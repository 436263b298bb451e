"""Another design of the same name stands behind each of a test's, and whoever touches it is noted."""

import os
from unittest import mock

from support import SCHEMATIC_FILE, FusionTest


class InCompany(FusionTest):
    def setUp(self):
        os.environ["ZURN_SIM_COMPANY"] = "1"
        self.addCleanup(os.environ.pop, "ZURN_SIM_COMPANY")
        super().setUp()
        self.session.started = True
        self.open("amp.sch", SCHEMATIC_FILE)

    def step(self, command="run", turn=None):
        """What the add-in's port does before each command."""
        with mock.patch.object(self.session.main_thread, "post", lambda task: task()):
            self.session.company.before_step(command, turn)
        return self.session.active.is_namesake

    def test_the_user_goes_to_the_namesake_and_back_while_a_verb_works(self):
        verb = {"id": "1"}
        self.assertEqual([self.step(turn=verb) for _ in range(4)], [False, True, False, False])
        self.assertEqual([document.name for document in self.app.documents], ["Untitled", "amp", "amp"])
        self.assertEqual([self.step(turn={"id": "2"}) for _ in range(2)], [False, True])
        self.assertFalse(self.step(), "the next verb begins where the test was")

    def test_what_is_done_to_a_namesake_is_told(self):
        self.step()
        namesake = self.session.documents[-1]
        self.app.executeTextCommand("Electron.run VALUE R1 1k")
        self.session.activate(namesake)
        self.step("edit", {"id": "1"})
        self.session.activate(namesake)
        self.app.executeTextCommand("Electron.run VALUE R1 1k")
        self.session.close(namesake)
        told = (self.home / "local/company.txt").read_text().splitlines()
        amp = "another amp (SchematicProductType)"
        self.assertEqual(told, [f"edit changed {amp}", f"edit closed {amp}"])


if __name__ == "__main__":
    import unittest

    unittest.main()
