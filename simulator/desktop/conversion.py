"""The service that turns a board's STEP model into a GLB file, with its footprint and its symbol beside it."""

import json
import re
import secrets
from dataclasses import dataclass, field
from email import message_from_bytes, policy
from xml.etree import ElementTree

import clock
import glb_files
import solids
import step_files
from desktop.cloud_services import Answer

START = "/step2glb"
_MARKERS = ("MP1", "MP2", "MP3", "MP4")


@dataclass
class Job:
    submitted_at: float
    status: dict  # what it answers when its time is over
    files: dict = field(default_factory=dict)


def route(request):
    """"convert" for /step2glb/convert, "status" for /step2glb/jobs/ID, "result" for /step2glb/jobs/ID/result."""
    steps = request.parts()
    return "status" if len(steps) == 3 else steps[-1]


def uploads(request):
    """{name: bytes} of a form's parts."""
    head = f"Content-Type: {request.headers.get('content-type', '')}\r\n\r\n".encode()
    parts = message_from_bytes(head + request.body, policy=policy.HTTP).iter_parts()
    return {part.get_param("name", header="content-disposition"): part.get_payload(decode=True) for part in parts}


class Conversion:
    def __init__(self):
        self._jobs = {}

    def answer(self, request, settings):
        wanted = route(request)
        if wanted == "convert" and request.method == "POST":
            return self._submit(request)
        steps = request.parts()
        job = self._jobs.get(steps[2]) if len(steps) > 2 else None
        if job is None:
            return Answer(404, {"error": "no such job"})
        seconds = settings["conversion_seconds"]
        done = seconds is not None and clock.now() >= job.submitted_at + seconds
        if wanted == "status":
            return Answer(200, job.status if done else {"status": "processing"})
        if not done or wanted not in job.files:
            return Answer(404, {"error": "no such file"})
        return Answer(200, job.files[wanted])

    def _submit(self, request):
        parts = uploads(request)
        if "step" not in parts:
            return Answer(400, {"error": "the part 'step' is missing"})
        job_id = secrets.token_hex(8)
        self._jobs[job_id] = _convert(parts, request.query)
        return Answer(202, {"job_id": job_id, "status": "queued"})


def _convert(parts, query):
    try:
        model = step_files.parse(parts["step"].decode("latin-1"), "The STEP file")
    except step_files.UnreadableModel as error:
        return Job(clock.now(), {"status": "error", "error": str(error)})
    warnings = []
    glb = glb_files.of(model)
    files = {"result": glb, "weblod": glb}
    pins = _pins(parts["board"], warnings) if "board" in parts else None
    if pins is not None:
        files["footprint"] = json.dumps({"units": "mm", "pins": pins}).encode()
        files["symbol"] = json.dumps({"pins": [{"name": pin["name"]} for pin in pins]}).encode()
    names = set(re.findall(r"\bMP\d+\b", " ".join(_names(model))))
    status = {
        "status": "complete",
        "meshes_before": len(list(model.walk())),
        "meshes_after": 1,
        "molecule_anchored": names.issuperset(_MARKERS),
        "silkscreen_applied": "silk_top" in parts or "silk_bottom" in parts,
        "footprint_applied": pins is not None if "board" in parts else None,
        "footprint_pins": pins and len(pins),
        "footprint_rebase": None,
        "pin_size": query.get("pin"),
        "pin_size_source": "request",
        "contact_z": round(10 * solids.box(model.walk())[0][2], 4),
        "warnings": warnings,
    }
    return Job(clock.now(), status, files)


def _names(component):
    for occurrence in component.occurrences:
        yield occurrence.name
        yield from _names(occurrence.component)


def _pins(board, warnings):
    """The markers and the contacts of a board; None when it can't be read."""
    try:
        elements = ElementTree.fromstring(board).iterfind("drawing/board/elements/element")
        return [
            {"name": element.get("name"), "x": float(element.get("x")), "y": float(element.get("y"))}
            for element in elements
            if re.fullmatch(r"M[PC]\d+", element.get("name"))
        ]
    except (ElementTree.ParseError, TypeError, ValueError) as error:
        warnings.append(f"the board file can't be read: {error}")
        return None
