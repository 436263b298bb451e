"""What the Python side does about the ways of Windows' files, with those ways played by stand-ins."""

import os
import tempfile
import unittest
from unittest import mock

import surroundings  # noqa: F401
from zurn_bridge import host_files

HELD = PermissionError(13, "Access is denied")


@mock.patch("time.sleep", lambda seconds: None)
class HostFiles(unittest.TestCase):
    def test_a_file_that_is_held_briefly_is_replaced(self):
        with mock.patch("os.replace", side_effect=[HELD, HELD, None]) as replace:
            host_files.move_over("new", "old")
        self.assertEqual(replace.call_count, 3)

    def test_a_file_that_stays_held_is_named(self):
        with mock.patch("os.replace", side_effect=HELD), self.assertRaisesRegex(OSError, "another program.*board.step"):
            host_files.move_over("new", "board.step")

    def test_a_folder_that_only_seems_writable_is_passed_over(self):
        with tempfile.TemporaryDirectory() as folder, mock.patch("os.access", return_value=True):
            with mock.patch.dict(os.environ, TEMP=os.path.join(folder, "missing"), LOCALAPPDATA=folder):
                self.assertEqual(host_files.plain_temp_folder(), folder)
            self.assertEqual(os.listdir(folder), [])


if __name__ == "__main__":
    unittest.main()
