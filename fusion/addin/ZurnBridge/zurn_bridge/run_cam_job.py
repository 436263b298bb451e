"""Has Fusion's CAM processor carry out a job on the board in front.

No documented command runs a chosen job, so the one below is a guess, and callers look at what was written.
For the add-in and for the modules that are sent to it, which bring this file along.
"""

import json
import os

from .editor_commands import quoted, type_line
from .refusals import Refused

BY_HAND = (
    "By hand, in Fusion's board editor: type RATSNEST; to pour the planes, then MANUFACTURING EXPORT; for a zip of "
    "Gerber and drill files, or MANUFACTURING CAM; to choose the outputs. Look at every layer before ordering."
)


def pour(app):
    """Needed before a CAM job: a board just opened has no planes, and a via placed since the last pour is shorted into
    them."""
    try:
        type_line(app, "RATSNEST;")
    except RuntimeError as error:
        raise Refused("export_failed", f"Fusion did not pour the board: {error}", _hint=BY_HAND) from None


def run_cam_job(app, job, work):
    """The paths of the files written. `work` is an empty folder; raises RuntimeError when Fusion refuses."""
    work = work.replace("\\", "/")
    job_path, output = f"{work}/job.cam", f"{work}/out"
    os.mkdir(output)
    with open(job_path, "w", encoding="utf-8") as file:
        json.dump(job, file)
    type_line(app, f"CAM {quoted(job_path)} {quoted(output)};")
    return sorted(os.path.join(folder, name) for folder, _, names in os.walk(output) for name in names)
