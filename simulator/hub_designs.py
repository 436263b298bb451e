"""Electronics designs that lie in the user's hub from the beginning."""

from pathlib import Path

from cloud import DEFAULT_PROJECT, Cloud
from editor.drawing import Drawing

SAMPLE = "BQ25792"  # the board that the tour looks for
_SAMPLE_FILES = Path(__file__).resolve().parent / "samples/charger"


def put(cloud_folder, name, project=DEFAULT_PROJECT, folder="Boards", schematic=None, board=None):
    """Of these two EAGLE files, or of the sample's. Answers the design's file; one that is there already stays."""
    place = Cloud(cloud_folder).places()[0].make(project)
    folder = place.make(folder) if folder else place
    if not folder.file(name, "fprj"):
        for kind, path in (("sch", schematic), ("brd", board)):
            drawing = Drawing(Path(path or f"{_SAMPLE_FILES}.{kind}").read_bytes())
            folder.save(name, f"f{kind}", drawing.packed())
        folder.save(name, "fprj", b"{}")
    return folder.file(name, "fprj")
