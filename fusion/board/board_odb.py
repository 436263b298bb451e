"""Exports the board as ODB++, which a CAM job of Fusion writes.

    export_odb  outputDir, compression "tgz" -> path, format, compression, layers, files, nets, camJob, panelOf? (see
                panel_mark.py)
"""

import os
import re
import tarfile
import tempfile
import zipfile
from pathlib import Path

from board_arguments import bad_args
from board_snapshot import Board
from host_files import file_stem
from panel_mark import told_panel
from refusals import Refused
from run_cam_job import BY_HAND, pour, run_cam_job

_JOB = {
    "type": "EAGLE CAM job",
    "version": "9.2.0",
    "units": "metric",
    "description": {"EN": "The whole board as ODB++"},
    "output_type": "directory",
    "outputs": [{"output_type": "odb", "filename_prefix": "CAMOutputs/ODBFiles"}],
}
_JOB_NAME = "odb.cam"


def export_odb(app, document, args):
    board = Board.read(app, document)
    folder = args.get("outputDir")
    if not isinstance(folder, str) or not folder:
        raise bad_args("outputDir is the folder to write into")
    if args.get("compression") not in (None, "tgz"):
        raise bad_args("compression is tgz")
    name = file_stem(board.keys["documentName"])
    path = f"{folder}/{name}.odb.tgz"
    with tempfile.TemporaryDirectory(prefix="zurn-odb-", ignore_cleanup_errors=True) as work:
        tree = _write_tree(app, work)
        layers = _layers(tree)
        try:
            os.makedirs(folder, exist_ok=True)
            with tarfile.open(path, "w:gz") as archive:
                archive.add(tree, name.lower())
        except OSError as error:
            raise Refused("write_failed", f"{path}: {error.strerror}") from None
        files = sum(len(names) for _, _, names in os.walk(tree))
    return board.answer(
        {
            "path": path,
            "format": "ODB++",
            "compression": "tgz",
            "layers": layers,
            "files": files,
            "nets": len(board.model["nets"]),
            "camJob": _JOB_NAME,
            "_hint": "One archive with layers, drills, nets and parts, which most fabs take in place of Gerbers.",
            **told_panel(board),
        }
    )


def _write_tree(app, work):
    """The folder of the tree, which Fusion may put into one of its own, or into a zip."""
    pour(app)
    problem = "its CAM job wrote no ODB++ tree"
    try:
        for path in run_cam_job(app, _JOB, work):
            if path.lower().endswith(".zip"):
                with zipfile.ZipFile(path) as archive:
                    archive.extractall(os.path.join(work, "unpacked"))
    except (RuntimeError, zipfile.BadZipFile) as error:
        problem = str(error)
    for matrix in Path(work).rglob("matrix/matrix"):
        return str(matrix.parent.parent)
    raise Refused("export_failed", f"Fusion did not export the board: {problem}", _hint=BY_HAND)


def _layers(tree):
    with open(os.path.join(tree, "matrix", "matrix"), encoding="utf-8", errors="replace") as file:
        return re.findall(r"LAYER\s*\{[^}]*?\bNAME=(\S+)", file.read())
