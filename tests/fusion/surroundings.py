"""Imported first, it lets a test import the code for Fusion and the simulator by name, on a fast clock."""

import os
import sys
from pathlib import Path

TOP = Path(__file__).resolve().parents[2]

for folder in ("tests/simulator", "fusion", "fusion/addin/ZurnBridge", "fusion/board", "fusion/packages3d"):
    sys.path.append(str(TOP / folder))
os.environ["ZURN_CLOCK_SPEED"] = "50"
