"""The simulated desktop: windows, dialogs and notices, the processes behind them, and the agent that works on them.

`Desktop` (desktop.py) is the one state that all of them share.
"""
