"""Fusion's Preferences dialog, worked by sight, and the MCP server that it switches on."""

import json
import unittest
import urllib.error
import urllib.request

from simulation import SimulationTest, wait_until


class PreferencesDialog(SimulationTest):
    def setUp(self):
        super().setUp()
        self.simulation.start_fusion()

    def open(self):
        self.simulation.control("text_command", command="Commands.Start PreferencesCommand")
        self.dialog = wait_until(lambda: self.simulation.find_window("Preferences"))

    def click(self, x, y):
        shot = self.simulation.agent("desktop_screenshot_window", hwnd=self.dialog)
        point = {"x": int(x * shot["width"]), "y": int(y * shot["height"])}
        self.simulation.agent("desktop_click", space="image", shotId=shot["shotId"], **point)

    def mcp(self, method, session=""):
        """The answer with its headers; None when nobody listens."""
        request = urllib.request.Request(
            f"http://127.0.0.1:{self.simulation.env['ZURN_FUSION_MCP_PORT']}/mcp",
            json.dumps({"jsonrpc": "2.0", "id": 1, "method": method}).encode(),
            {"Mcp-Session-Id": session},
        )
        try:
            with urllib.request.urlopen(request, timeout=30) as answer:
                return json.load(answer), answer.headers
        except urllib.error.URLError:
            return None

    def test_the_mcp_server_starts_when_the_change_is_saved(self):
        for button, position, runs in [("Cancel", 0.951, False), ("OK", 0.894, True)]:
            with self.subTest(button):
                self.open()
                self.click(0.071, 0.135)  # Not there yet: General is still closed.
                self.click(0.35, 0.2)
                self.click(0.029, 0.092)
                self.click(0.071, 0.135)
                self.click(0.35, 0.2)
                self.click(position, 0.948)
                self.assertIsNone(self.simulation.find_window("Preferences"))
                self.assertEqual(self.mcp("initialize") is not None, runs)
        _, headers = self.mcp("initialize")
        tools, _ = self.mcp("tools/list", headers["Mcp-Session-Id"])
        self.assertIn("list_open_documents", [tool["name"] for tool in tools["result"]["tools"]])


if __name__ == "__main__":
    unittest.main()
