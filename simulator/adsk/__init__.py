"""A stand-in for the `adsk` package that Fusion gives to its scripts and add-ins.

Names, argument order and answers follow Fusion's published Python interface. The objects here are thin: what is
open, saved or shown is in `session.py`, and two objects are equal when they stand for the same thing there.
"""

from adsk.base import session


def doEvents():
    """Lets Fusion's main thread handle what waits, in the middle of a script."""
    session().main_thread.run_pending()
