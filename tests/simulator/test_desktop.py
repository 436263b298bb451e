"""The simulated desktop: its windows, its agent, and Fusion's processes on it."""

import http.client
import struct
import subprocess
import unittest
import urllib.error
from pathlib import Path

from simulation import SimulationTest, wait_until

PROMPT = "Save"


def is_running(pid):
    try:
        return Path(f"/proc/{pid}/stat").read_text().rsplit(")", 1)[1].split()[0] != "Z"
    except OSError:
        return False


class FusionsWindows(SimulationTest):
    def setUp(self):
        super().setUp()
        self.main = self.simulation.start_fusion()

    def modify_a_document(self):
        library = self.simulation.home / "parts.lbr"
        library.write_text('<eagle version="9.6.2"><drawing><library/></drawing></eagle>')
        opened = self.simulation.control("open_document", path=str(library), modified=True)
        self.assertTrue(opened["success"], opened)

    def test_closing_fusion_asks_before_work_is_lost(self):
        simulation = self.simulation
        self.modify_a_document()
        simulation.agent("desktop_close_window", hwnd=self.main)
        prompt = wait_until(lambda: simulation.find_window(PROMPT))
        found = simulation.agent("desktop_find_control", hwnd=prompt, name="Don't Save")
        self.assertEqual((found["best"]["name"], found["best"]["invokable"]), ("Don't Save", True))

        simulation.agent("desktop_ui_click", hwnd=prompt, name="Cancel")
        self.assertNotIn(PROMPT, simulation.titles())
        self.assertTrue(simulation.agent("process_list", name="Fusion")["processes"])

        simulation.agent("desktop_close_window", hwnd=self.main)
        prompt = wait_until(lambda: simulation.find_window(PROMPT))
        simulation.agent("desktop_ui_click", hwnd=prompt, name="Don't Save")
        wait_until(lambda: not simulation.agent("process_list", name="Fusion")["processes"])
        wait_until(lambda: not [title for title in simulation.titles() if "Fusion" in title])

    def test_a_killed_process_takes_its_windows_along(self):
        neighbour = self.start_simulation()
        neighbour.start_fusion()
        [process] = self.simulation.agent("process_list", name="fusion360")["processes"]
        refusal = neighbour.agent("process_kill", pid=process["pid"])
        self.assertEqual(refusal["errorCode"], "process_not_found")

        self.assertTrue(self.simulation.agent("process_kill", pid=process["pid"])["success"])
        self.assertFalse(is_running(process["pid"]))
        self.assertFalse([title for title in self.simulation.titles() if "Fusion" in title])
        self.assertTrue(neighbour.find_window("Untitled - Autodesk Fusion"))

    def test_after_a_crash_fusion_offers_the_unsaved_work(self):
        self.modify_a_document()
        self.simulation.control("crash_fusion")
        self.assertIn("Fusion Error Report", self.simulation.titles())
        self.assertFalse(self.simulation.agent("process_list")["processes"])
        [kept] = Path(self.simulation.env["LOCALAPPDATA"]).glob("Autodesk/*/*/CrashRecovery/*")
        self.assertEqual(kept.stem, "parts")
        for offered in (True, False):
            with self.subTest(offered=offered):
                self.simulation.start_fusion()
                self.assertEqual("Recovered Documents" in self.simulation.titles(), offered)
                self.simulation.control("kill_fusion")
                kept.unlink(missing_ok=True)

    def test_a_dialog_holds_fusion_up_until_it_is_answered(self):
        self.modify_a_document()
        dialog = self.simulation.control("dialog", category="upload_in_progress")["hwnd"]
        self.simulation.agent("desktop_close_window", hwnd=self.main)
        self.assertNotIn(PROMPT, self.simulation.titles())
        self.simulation.agent("desktop_ui_click", hwnd=dialog, name="No")
        wait_until(lambda: self.simulation.find_window(PROMPT))
        [answer] = self.simulation.control("state")["answers"]
        self.assertEqual((answer["category"], answer["answer"]), ("upload_in_progress", "No"))

    def test_a_frozen_fusion_neither_answers_nor_outlives_the_simulation(self):
        self.simulation.control("hang_fusion")
        self.assertTrue(self.simulation.window_facts(self.main)["hung"])
        self.assertIn("Untitled - Autodesk Fusion (Not Responding)", self.simulation.titles())
        click = self.simulation.agent("desktop_find_controls", hwnd=self.main)
        self.assertEqual(click["errorCode"], "window_not_responding")

        self.simulation.control("resume_fusion")
        self.assertFalse(self.simulation.window_facts(self.main)["hung"])

        self.simulation.control("hang_fusion")
        [process] = self.simulation.agent("process_list")["processes"]
        self.simulation.process.kill()
        wait_until(lambda: not is_running(process["pid"]))


class Launcher(SimulationTest):
    def launch(self):
        folder = Path(self.simulation.env["LOCALAPPDATA"], "Autodesk/webdeploy/production")
        [launcher] = folder.glob("*/FusionLauncher.exe")
        subprocess.run([launcher], env=self.simulation.env, timeout=30)
        return launcher

    def test_fusion_is_started_once_and_only_from_a_complete_installation(self):
        launcher = self.launch()
        wait_until(lambda: self.simulation.find_window("Autodesk Fusion"))
        self.launch()
        self.assertEqual(len(self.simulation.agent("process_list", name="Fusion360")["processes"]), 1)
        Path(f"{launcher}.ini").unlink()
        self.launch()
        dialogs = [window["category"] for window in self.simulation.control("state")["windows"] if window["category"]]
        self.assertCountEqual(dialogs, ["already_open", "launch_error"])


class Agent(SimulationTest):
    def test_only_who_knows_the_token_is_served(self):
        refusal = self.simulation.agent("desktop_list_windows", token="guessed")
        self.assertEqual(refusal["errorCode"], "unauthorized")

    def test_faults_are_made_as_often_as_asked(self):
        for kind, failure in {
            "drop": http.client.RemoteDisconnected,
            "refuse": http.client.RemoteDisconnected,
            "silent": http.client.RemoteDisconnected,
            "garbage": ValueError,
        }.items():
            with self.subTest(kind):
                dialog = self.simulation.control("dialog", category="unknown")["hwnd"]
                where = {"where": "agent", "command": "desktop_close_window"}
                self.simulation.control("fault", kind=kind, times=1, seconds=1, **where)
                self.assertTrue(self.simulation.agent("desktop_list_windows")["success"])
                with self.assertRaises((failure, urllib.error.URLError)):
                    self.simulation.agent("desktop_close_window", hwnd=dialog)
                carried_out = kind in ("drop", "garbage")
                self.assertEqual(self.simulation.agent("desktop_close_window", hwnd=dialog)["success"], not carried_out)
        asked = self.simulation.control("asked", command="desktop_close_window")["asked"]
        self.assertEqual(len(asked), 8)

    def test_touching_another_programs_window_shows(self):
        tab = self.simulation.control(
            "open_window", title="Help - Autodesk Fusion - Browser", image="chrome.exe", className="Chrome_WidgetWin_1"
        )["hwnd"]
        self.simulation.agent("desktop_screenshot_window", hwnd=tab)
        self.simulation.agent("desktop_find_controls", hwnd=tab)
        self.assertEqual(self.simulation.control("state")["touched"], [])
        self.simulation.agent("desktop_close_window", hwnd=tab)
        [touch] = self.simulation.control("state")["touched"]
        self.assertEqual((touch["hwnd"], touch["by"]), (tab, "desktop_close_window"))

    def test_the_second_of_two_equal_fields_is_filled(self):
        fields = [{"name": "Name", "role": "Edit", "value": value} for value in ("first", "second")]
        dialog = self.simulation.control("dialog", category="unknown", controls=fields)["hwnd"]
        self.simulation.agent("desktop_ui_set", hwnd=dialog, role="Edit", nth=1, text="new")
        found = self.simulation.agent("desktop_find_controls", hwnd=dialog, role="Edit")
        self.assertEqual([field["value"] for field in found["controls"]], ["first", "new"])

    def test_a_button_can_be_pressed_in_the_screenshot(self):
        dialog = self.simulation.control("dialog", category="save_changes")["hwnd"]
        shot = self.simulation.agent("desktop_screenshot_window", hwnd=dialog)
        header = Path(shot["fullPath"]).read_bytes()[:24]
        self.assertEqual(header[:8], b"\x89PNG\r\n\x1a\n")
        self.assertEqual(struct.unpack(">II", header[16:]), (shot["fullWidth"], shot["fullHeight"]))
        [button] = self.simulation.agent("desktop_find_controls", hwnd=dialog, name="Don't Save")["controls"]
        [window] = [w for w in self.simulation.agent("desktop_list_windows")["windows"] if w["hwnd"] == dialog]
        x = button["rect"]["centerX"] - window["rect"]["left"]
        y = button["rect"]["centerY"] - window["rect"]["top"]
        self.simulation.agent("desktop_click", space="image", shotId=shot["shotId"], x=x, y=y)
        [answer] = self.simulation.control("state")["answers"]
        self.assertEqual(answer["answer"], "Don't Save")


if __name__ == "__main__":
    unittest.main()
