"""Fusion's options, in the file where it keeps them for each user."""

import os
import re
from pathlib import Path

USER_ID = "SIM0ALEX0001"  # of Alex Sample, who lives in every simulated home
_OPTION = re.compile(r'<(\w+)\b[^>]*\bValue="([^"]*)"')
_DEFAULTS = {"sceneUpOptionId": "1", "mcpServerOptionId": "0", "userLanguage": "EnglishLanguage"}


class Options:
    def __init__(self, user_id, roaming=None):
        """`roaming` is the user's roaming application data."""
        folder = Path(roaming or os.environ["APPDATA"], "Autodesk/Neutron Platform/Options")
        self._path = folder / user_id / "NGlobalOptions.xml"

    def read(self):
        """{name: value}"""
        try:
            return _DEFAULTS | dict(_OPTION.findall(self._path.read_text("utf-8")))
        except OSError:
            return dict(_DEFAULTS)

    def write(self, options):
        lines = [f'<{name} ToolTip="" UserName="" Value="{value}"/>' for name, value in options.items()]
        groups = ["<OptionGroups><GeneralOptionsGroup>", *lines, "</GeneralOptionsGroup></OptionGroups>"]
        self._path.parent.mkdir(parents=True, exist_ok=True)
        self._path.write_text('<?xml version="1.0" encoding="UTF-8"?>\n' + "\n".join(groups) + "\n", "utf-8")
