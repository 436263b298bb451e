"""The main program of the simulated PowerShell. It knows one script: the one that plays a sound file to its end."""

import os
import re
import sys
from pathlib import Path

import clock
from control_client import ask

_OPEN = re.compile(r"System\.Windows\.Media\.MediaPlayer;.*?\.Open\(\[uri\]'((?:[^']|'')*)'\);")
_LONGEST_SECONDS = 40
_BYTES_PER_SECOND = 16_000  # of an MP3 file at 128 kbit/s


def main(control):
    opened = _OPEN.search(sys.argv[-1])
    if not opened:
        sys.exit("The simulated PowerShell only plays sound files.")
    clip = Path(opened[1].replace("''", "'"))
    ask(control, "clip_plays", file=str(clip), pid=os.getpid())
    # The player never learns the length of a file that it can't open.
    seconds = clip.stat().st_size / _BYTES_PER_SECOND if clip.is_file() else _LONGEST_SECONDS
    clock.sleep(0.5 + min(seconds, _LONGEST_SECONDS))
