"""The active workspace and the type of the active product; each is empty when Fusion doesn't tell."""

import adsk.core

app = adsk.core.Application.get()
try:
    ws = app.executeTextCommand("DebugCommands.ActiveWorkspace")
except Exception:
    ws = ""
try:
    pt = app.activeProduct.productType
except Exception:
    pt = ""
result = {"ws": ws, "pt": pt}
