"""The agent on the desktop: a service that reads and moves windows, presses buttons and shows notices for others."""
