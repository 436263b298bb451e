"""Finds the schematic of the open design, and reads it from a fresh copy."""

import hashlib
import json
import os
import zipfile
from functools import cached_property
from xml.etree import ElementTree

from design_documents import design_to_read, is_electronics
from eagle_copy import eagle_copy
from eagle_form import parse
from files_on_disk import cloud_file
from meant import not_called_so, refuse_if_another_is_meant, verbs_design
from open_design import asked_name, told
from open_documents import SCHEMATIC, plain_name
from refusals import Refused
from sch_library import Lib
from user_programs import ulp_output


# Some forty times the largest that was seen. Once read, a schematic takes eleven times its size, of the memory in which
# Fusion keeps unsaved work, and a small archive can unpack to any size.
LARGEST = 50_000_000


class SchError(Refused):
    """Ends an action of this module with a failure answer."""


def sfail(code, message):
    raise SchError(code, message)


def sch_doc(app, args):
    """The schematic of the design that the arguments name, else of the one in front."""
    expected = asked_name(args)
    anchor = verbs_design(app, expected)
    if expected and not anchor:
        raise SchError("wrong_document", f"No open document is named {expected}", **not_called_so(app, expected))
    anchor = anchor or app.activeDocument
    if not anchor:
        sfail("no_document", "No document is open: open the electronics design first")
    found = design_to_read(app, anchor).get(SCHEMATIC)
    if not found:
        if not expected:
            refuse_if_another_is_meant(app, anchor)
        name = plain_name(anchor)
        opens = f"fusion_open_cloud_file {json.dumps({'fileName': name})} opens it from the cloud."
        raise SchError(
            "no_schematic",
            f"{name} has no schematic open beside it: open the electronics design (its project document)",
            **({"_hint": opens} if is_electronics(app, anchor) and cloud_file(app, anchor) else {}),
        )
    return found


class Snapshot:
    """A schematic as it was at one moment. `keys` is what every answer says of it."""

    def __init__(self, root, document=None, path=None):
        self.root = root
        self.document = document
        self.schematic = root.find("drawing/schematic")
        self.revision = _stamp(self.schematic, "parts", "sheets", "modules")
        if path:
            source = {"source": "file", "filePath": path}
        else:
            source = {"source": "live", **told(document)}
        self.keys = {**source, "revision": self.revision}

    @cached_property
    def state(self):
        """Changes with everything that an edit can change, also where the revision stays the same."""
        return _stamp(self.schematic, "attributes", "variantdefs", "classes", "parts", "sheets", "modules")

    @cached_property
    def lib(self):
        return Lib(self.schematic)

    @property
    def variant(self):
        """The assembly variant that is chosen; None for the default one."""
        chosen = self.schematic.find("variantdefs/variantdef[@current='yes']")
        return None if chosen is None else chosen.get("name")

    @property
    def sheets(self):
        return self.schematic.findall("sheets/sheet")

    @cached_property
    def net_names(self):
        """Of all sheets, in capitals, which are all the same to the editor."""
        return {net.get("name").upper() for net in self.schematic.findall("sheets/sheet/nets/net")}


def _stamp(schematic, *tags):
    found = (schematic.find(tag) for tag in tags)
    text = b"".join(ElementTree.tostring(element) for element in found if element is not None)
    return hashlib.sha256(text).hexdigest()[:16]


def sch_snapshot(app, args):
    """Of the open design, or of the file that `filePath` names."""
    path = args.get("filePath")
    if path and not isinstance(path, str):
        sfail("bad_args", "filePath is the path of a schematic file, as a text")
    if path:
        return Snapshot(sch_root_from_file(path), path=path)
    return read_document(app, sch_doc(app, args))


def read_document(app, document):
    return Snapshot(_parsed(eagle_copy(app, document), plain_name(document)), document)


def sch_root_from_file(path):
    """Of EAGLE's own format, or of Fusion's, which is an archive around it."""
    if not os.path.isfile(path):
        sfail("file_not_found", f"No file at {path} on the Fusion machine")
    if not zipfile.is_zipfile(path):
        with open(path, "rb") as file:
            return _parsed(_content(file, path), path)
    with zipfile.ZipFile(path) as archive:
        names = [name for name in archive.namelist() if name.lower().endswith(".sch")]
        if len(names) != 1:
            sfail("invalid_file", f"Expected one schematic inside {path}, found {len(names)}")
        with archive.open(names[0]) as file:
            return _parsed(_content(file, path), path)


def _content(file, path):
    data = file.read(LARGEST + 1)
    if len(data) > LARGEST:
        sfail("invalid_file", f"{path} holds more than {LARGEST // 1_000_000} MB, which no schematic needs")
    return data


def _parsed(data, where):
    try:
        root = parse(data)
    except (ElementTree.ParseError, ValueError, LookupError) as error:  # also for encodings that it doesn't know
        sfail("invalid_file", f"Not a schematic file: {error}")
    if root.find("drawing/schematic") is None:
        sfail("invalid_file", f"{where} holds no schematic")
    return root


def current_sheet(app):
    """The number of the sheet that the schematic editor shows; None when Fusion doesn't tell."""
    try:
        printed = ulp_output(app, "zurn-sch-cur-", 'if (sheet) sheet(S) printf("%d", S.number);')
        return int(printed)
    except (OSError, RuntimeError, ValueError):
        return None
