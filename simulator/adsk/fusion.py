"""adsk.fusion: designs."""
