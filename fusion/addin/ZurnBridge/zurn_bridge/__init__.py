"""The add-in's code: bridge.py starts it, server.py answers HTTP, main_thread.py hands commands to Fusion's main
thread, and commands/ holds one file of commands for each subject."""
