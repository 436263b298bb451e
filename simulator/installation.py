"""A home with a simulated Fusion installed in it."""

import json
import os
import shlex
import shutil
import socket
import sys
from pathlib import Path

from options import USER_ID, Options

_LAUNCHER_FOLDER = "6a0c9611291d45bb9226980209917c3d"  # it stays the same, and its .ini names the newest build
_BUILD_FOLDER = "4f1d0b7e9a3c5826d0e4b1f7a92c6d3e8b5f1d5a"
_MACHINE_OPTIONS = """<?xml version="1.0" encoding="UTF-8"?>
<OptionGroups><BootstrapOptionsGroup>
<driverOptionId ToolTip="" UserName="" Value="VirtualDeviceDx11"/>
<IndirectDisplayAdapterDetected ToolTip="" UserName="" Value="0"/>
</BootstrapOptionsGroup></OptionGroups>
"""
# Stands where Fusion's program would. The process bears the name of this file.
_SCRIPT = """#!{python}
import sys

sys.path[0] = {simulator!r}
{body}
"""
_FUSION = "from fusion360 import main\n\nmain()"
_LAUNCHER = "from launcher import main\n\nmain({control!r}, {path!r})"
_POWERSHELL = "from clip_player import main\n\nmain({control!r})"
_AGENT_TOOL = "from agent_tool import main\n\nmain({control!r})"


class Installation:
    """`environment` holds what the program, the add-in and Fusion need to know."""

    def __init__(self, home):
        self.home = Path(home).resolve()
        self._local = self.home / "AppData/Local"
        self._roaming = self.home / "AppData/Roaming"
        self.temp = self._local / "Temp"
        deployed = self._local / "Autodesk/webdeploy/production"
        self.fusion = deployed / _BUILD_FOLDER / "Fusion360.exe"
        self._launcher = deployed / _LAUNCHER_FOLDER / "FusionLauncher.exe"
        self._powershell = self.home / "WindowsPowerShell/powershell"
        self._ports = [reserve_port(), reserve_port()]
        addin, mcp = (str(port.getsockname()[1]) for port in self._ports)
        self.environment = {
            "USERPROFILE": str(self.home),
            "APPDATA": str(self._roaming),
            "LOCALAPPDATA": str(self._local),
            "TEMP": str(self.temp),
            "PATH": os.pathsep.join([str(self._powershell.parent), os.environ.get("PATH", os.defpath)]),
            "ZURN_ADDIN_PORT": addin,
            "ZURN_FUSION_MCP_PORT": mcp,
            "ZURN_SIM_CLOUD": str(self.home / "cloud"),
        }

    def set_option(self, name, value):
        """One of the user's, which a running Fusion reads too."""
        options = Options(USER_ID, self._roaming)
        options.write(options.read() | {name: value})

    def write(self, control):
        """`control` is the address that the launcher asks to start Fusion. What exists already stays.

        The answer lists the scripts that stand for programs which our program starts.
        """
        self.temp.mkdir(parents=True, exist_ok=True)
        for folder in ("Autodesk Fusion 360/API/AddIns", "FusionAddins"):
            (self._roaming / "Autodesk" / folder).mkdir(parents=True, exist_ok=True)
        options = self._roaming / "Autodesk/Neutron Platform/Options"
        _write_new(options / "NMachineSpecificOptions.xml", _MACHINE_OPTIONS)
        user_options = Options(USER_ID, self._roaming)
        user_options.write(user_options.read())
        _write_new(Path(f"{self._launcher}.ini"), f'[Launcher]\nstream = production\ncmd = ""{self.fusion}""\n')
        _write_script(self.fusion, _FUSION)
        install_package_generator(self.fusion.parent)
        agent_tool = self._local / "Zurn Bridge/zurn-bridge-cli.exe"
        scripts = {self._launcher: _LAUNCHER, self._powershell: _POWERSHELL, agent_tool: _AGENT_TOOL}
        for path, body in scripts.items():
            _write_script(path, body.format(control=control, path=str(path)))
        return [*scripts, *install_ngspice(self.fusion.parent)]

    def leave_recovery_file(self, document):
        """As a crash does: Fusion offers it at its next start."""
        folder = self._recovery_root() / USER_ID / "CrashRecovery"
        folder.mkdir(parents=True, exist_ok=True)
        (folder / f"{document}.f3d").write_text(json.dumps({"document": document}))

    def recovery_files(self):
        return sorted(self._recovery_root().glob("*/CrashRecovery/*"))

    def install_addin(self):
        """What an earlier run of the program has left behind: Fusion loads add-ins only when it starts."""
        source = Path(__file__).resolve().parent.parent / "fusion/addin/ZurnBridge"
        target = self._roaming / "Autodesk/Autodesk Fusion 360/API/AddIns/ZurnBridge"
        if source.exists() and not target.exists():
            shutil.copytree(source, target, ignore=shutil.ignore_patterns("__pycache__"))

    def _recovery_root(self):
        return self._local / "Autodesk/Autodesk Fusion 360"


def install_package_generator(build):
    """Fusion's own, which makes the bodies of a few kinds of packages."""
    source = Path(__file__).resolve().parent / "package_generator"
    target = build / "Api/InternalAddins/ElectronicsPackageGenerator"
    shutil.copytree(source, target, ignore=shutil.ignore_patterns("__pycache__"), dirs_exist_ok=True)


def install_ngspice(build):
    """Fusion's own circuit simulator, for which this machine's stands in; without that one Fusion has none."""
    ngspice = shutil.which("ngspice")
    program = build / "Applications/Electron/LibEagle/ngspice/bin/ngspice_con.exe"
    if not ngspice:
        return []
    # No link: a program under Wine that removes this home would remove what a link leads to.
    program.unlink(missing_ok=True)
    _write_new(program, f'#!/bin/sh\nexec {shlex.quote(ngspice)} "$@"\n')
    program.chmod(0o755)
    return [program]


def reserve_port():
    """Bound but not listening, so that nobody else gets the port; Fusion can still listen there (SO_REUSEADDR)."""
    port = socket.socket()
    port.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    port.bind(("127.0.0.1", 0))
    return port


def _write_new(path, text):
    path.parent.mkdir(parents=True, exist_ok=True)
    if not path.exists():
        path.write_text(text, "utf-8")


def _write_script(path, body):
    simulator = str(Path(__file__).resolve().parent)
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_text(_SCRIPT.format(python=os.path.realpath(sys.executable), simulator=simulator, body=body), "utf-8")
    path.chmod(0o755)
