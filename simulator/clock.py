"""The clock that the program, the add-in and the simulator share: real time, or many times faster.

Everybody counts from the same moment, so that a time stamp in Fusion's log means the same to the program that reads it.
"""

import os
import time

SPEED = float(os.environ.get("ZURN_CLOCK_SPEED") or 1)
START = float(os.environ.get("ZURN_CLOCK_START") or time.time())


def now():
    """Seconds since 1970 on the shared clock."""
    return START + (time.time() - START) * SPEED


def sleep(seconds):
    """Sleeps for that long on the shared clock."""
    time.sleep(real(seconds))


def real(seconds):
    """How long `seconds` of the shared clock really last: for time-outs of sockets, events and locks."""
    return max(seconds, 0) / SPEED
