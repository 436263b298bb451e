"""Time, on the clock that the program and the simulated Fusion share with the add-in and the modules sent to it.

ZURN_CLOCK_SPEED lets everybody's waits run many times faster; ZURN_CLOCK_START is the moment from which that counts.
"""

import os
import time

SPEED = float(os.environ.get("ZURN_CLOCK_SPEED") or 1)
START = float(os.environ.get("ZURN_CLOCK_START") or time.time())


def now():
    """Seconds since 1970."""
    return START + (time.time() - START) * SPEED


def sleep(seconds):
    time.sleep(real(seconds))


def real(seconds):
    """How long `seconds` of this clock last for the operating system's own time-outs."""
    return max(seconds, 0) / SPEED
